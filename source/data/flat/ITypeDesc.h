// Functions on type descriptors for components that don't know their layout. Components call them by their position
// in the table, so the order must not change.
#pragma once
#include "text/numbers/KCode.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/TDR.h"

class JQContext;
class ObjectHeap;
class TDRNumeric;
class TDROMId;
struct Int16Array;  // a count followed by that many words, such as a flat type in a unit's diagram

class ITypeDesc {
public:
    virtual int32_t GetNumTDTableEntriesHack() = 0;
    virtual const TDR& GetOldTDTableEntryHack(int32_t number) = 0;
    virtual const TDR& GetCStrTD() = 0;
    virtual const TDR& GetPStrTD() = 0;
    virtual const TDR& GetGenClassTagRefTD() = 0;
    virtual const TDR& GetGenClassRefTD() = 0;
    virtual const TDR& GetVoidC1DTD() = 0;
    virtual const TDR& GetSparseRingStrsAndValsTD() = 0;
    virtual const TDR& GetEventRegRefTD() = 0;
    virtual const TDR& GetJQLibraryVersionTD() = 0;
    virtual const TDR& GetDCOOpDataFlagsDiagTD() = 0;
    virtual TDR GetCompileTDTableEntry(int32_t unused) = 0;
    virtual MgErr ConvertTDROMIdToMenuDAZu(const TDROMId& id, int32_t* menuDAZu) = 0;

    virtual int32_t TypeManagerChgToSrcFromTDW(ObjectHeap* heap, uint32_t unused, const TDW& td) = 0;  // not supported in this engine
    virtual const TDR& TypeManagerTDRFromID(ObjectHeap* heap, uint32_t unused) = 0;                // not supported in this engine
    virtual TDR CreateArrayInterfaceTDR(int32_t dimensions, const TDR& element, OrNull<ConstPStr> label) = 0;

    // Functions on flat types (FlatWalk.h).
    virtual MgErr TDStandardize(int16_t* flat, Bool32 toStandard, uint32_t version) = 0;  // in place
    virtual TDR TDIterReadWrite_UnflattenTD(OrNull<const int16_t*> flat, OrNull<const JQContext*> context, uint32_t version) = 0;
    virtual int16_t* TDIterReadWrite_FlattenTD(const TDR& td, uint32_t version) = 0;  // release the result with DSDisposePtr

    virtual TDR GetClusterForClustUDClassOrMeasData(const TDR& td) = 0;
    virtual bool TDContainsRefnumTagTD(const TDR& td) = 0;

    // Convert numbers to text and back, in a format of text/numbers/KCode.h.
    virtual bool TDFromText(const TDRNumeric& td, const uint8_t* text, int32_t length, void* value, const KCode& kCode, uint8_t decimalPoint,
                            int32_t* unused, OrNull<const uint8_t**> endOfFixedPoint) = 0;
    virtual int32_t TDToText(const TDRNumeric& td, const void* value, const KCode& kCode, UPtr buffer, int32_t size, uint8_t decimalPoint,
                             OrNull<int32_t*> length) = 0;

    virtual MgErr GetTypeDescFromDiagram(Int16Array** diagram, TDR* td, OrNull<const JQContext*> context) = 0;
    virtual MgErr GetTypeDescForDiagram(const TDR& td, Int16Array*** diagram, Bool32 removeTypedefs) = 0;

    virtual void DeferGarbageCollectDictionariesOnKQDispose(bool defer) = 0;
    virtual void GarbageCollectDictionariesOnKQDispose() = 0;

    virtual const TDR& GetVariableObjectRefTD() = 0;  // not supported in this engine
    virtual int32_t CompareDataTDRExtData(const TDR& td, const void* a, const void* b, Bool32 forInequality) = 0;

protected:
    ~ITypeDesc() = default;
};
