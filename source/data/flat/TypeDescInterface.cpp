/*
 * Gives components that don't know the layout of a TDR a table of functions on types, and passes
 * the calls on to free functions of the type system. Where the two sides differ, the method adapts
 * the arguments, for example by working out the size of a flat type or by handing a result back
 * twice. Requests that this engine doesn't support are reported to the debug stream and answered
 * with an error code or the null type. The class has no fields, so its methods can be called in
 * any order, and components reach its one object through GetTypeDescInterface.
 */
#include "data/flat/TypeDescInterface.h"
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "data/flat/DiagramTypes.h"
#include "data/space/CompareData.h"
#include "data/variants/NumericText.h"
#include "data/waveforms/MeasureClasses.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/UnusedTypes.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatStandardize.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/refnums/TDOMId.h"

// Returns whether td or one of the parts that Traverse visits is a refnum tag. The search ends at
// the first hit.
static bool ContainsRefnumTag(const TDR& td)
{
    bool isFound = false;
    const auto visit = [](const TDR& part, void* found) {
        *static_cast<bool*>(found) = part.IsRefnumTag();
        // The visitor overwrites the result for each part, so the traversal has to end at a hit.
        // If it went on, the next part that isn't a tag would set the result back to false.
        return part.IsRefnumTag() ? TDTraverseValue(1) : kTDTraverseOn;
    };
    td.Traverse(visit, &isFound, [](const TDR&) { return true; });
    return isFound;
}

// The order of the overrides here has no effect on the table, because the positions follow from
// the declarations in ITypeDesc.
class TypeDescInterface final : public ITypeDesc {
public:
    int32_t GetNumTDTableEntriesHack() override { return ::GetNumTDTableEntriesHack(); }
    const TDR& GetOldTDTableEntryHack(int32_t number) override { return ::GetOldTDTableEntryHack(number); }
    const TDR& GetCStrTD() override { return ::GetCStrTD(); }
    const TDR& GetPStrTD() override { return ::GetPStrTD(); }
    // Callers get the null type here and no error, so they have to test the result before they use
    // it.
    const TDR& GetGenClassTagRefTD() override { return GNullTD(); }
    const TDR& GetGenClassRefTD() override { return GNullTD(); }
    const TDR& GetVoidC1DTD() override { return GNullTD(); }
    const TDR& GetSparseRingStrsAndValsTD() override { return ::GetSparseRingStrsAndValsTD(); }
    const TDR& GetEventRegRefTD() override { return ::GetEventRegRefTD(); }
    const TDR& GetJQLibraryVersionTD() override { return ::GetJQLibraryVersionTD(); }
    const TDR& GetDCOOpDataFlagsDiagTD() override { return ::GetDCOOpDataFlagsDiagTD(); }
    // The number is ignored, so each entry gives the same kind of result, a new cluster built from
    // nullptr.
    TDR GetCompileTDTableEntry(int32_t) override { return TDRCluster(TDWCluster(nullptr)); }
    // The object's address serves as its number: menus only compare it.
    MgErr ConvertTDROMIdToMenuDAZu(const TDROMId& id, int32_t* menuDAZu) override
    {
        // After kArgErr, the caller's variable still has its old value.
        if (!id || !menuDAZu)
            return kArgErr;
        *menuDAZu = int32_t(reinterpret_cast<intptr_t>(id.GetDAZuImpPtr().Get()));
        return kNoErr;
    }

    int32_t TypeManagerChgToSrcFromTDW(ObjectHeap*, uint32_t, const TDW&) override
    {
        DBG_REPORT(kDWarn, "TypeDescInterface::TypeManagerChgToSrcFromTDW : Should not be called this version of JQ.");
        return kNotInThisSystemErr;
    }
    const TDR& TypeManagerTDRFromID(ObjectHeap*, uint32_t) override
    {
        // The signature has no room for an error code, so the null type is what tells the caller
        // about the failure.
        DBG_REPORT(kDWarn, "TypeDescInterface::TypeManagerTDRFromID : Should not be called this version of JQ.");
        return GNullTD();
    }
    TDR CreateArrayInterfaceTDR(int32_t dimensions, const TDR& element, OrNull<ConstPStr> label) override
    {
        TDWArrayInterface td(dimensions, element);
        // A null TDR means that the name couldn't be set. Without a label, SetName isn't called
        // and the array has no name.
        return label && td.SetName(label) ? TDR() : TDR(td);
    }

    MgErr TDStandardize(int16_t* flat, Bool32 toStandard, uint32_t version) override
    {
        // The caller passes no length, so it is read from the flat type itself. This happens
        // before TDStandardize starts to change the same memory.
        return ::TDStandardize(reinterpret_cast<uint8_t*>(flat), FlatTD(flat).Size(), toStandard, version);
    }
    TDR TDIterReadWrite_UnflattenTD(OrNull<const int16_t*> flat, OrNull<const JQContext*> context, uint32_t version) override
    {
        return TDIterReadWrite::UnflattenTD(flat, context, version);
    }
    int16_t* TDIterReadWrite_FlattenTD(const TDR& td, uint32_t version) override { return TDIterReadWrite::FlattenTD(td, version); }

    TDR GetClusterForClustUDClassOrMeasData(const TDR& td) override { return ::GetClusterForClustUDClassOrMeasData(td); }
    bool TDContainsRefnumTagTD(const TDR& td) override { return ContainsRefnumTag(td); }

    bool TDFromText(const TDRNumeric& td, const uint8_t* text, int32_t length, void* value, const KCode& kCode, uint8_t decimalPoint, int32_t*,
                    OrNull<const uint8_t**> endOfFixedPoint) override
    {
        // The unnamed int32_t* parameter isn't written, so its variable keeps the value it had
        // before the call.
        return ::TDFromText(td, text, length, value, kCode, decimalPoint, endOfFixedPoint);
    }
    int32_t TDToText(const TDRNumeric& td, const void* value, const KCode& kCode, UPtr buffer, int32_t size, uint8_t decimalPoint,
                     OrNull<int32_t*> length) override
    {
        const int32_t written = ::TDToText(td, value, kCode, reinterpret_cast<char*>(buffer), size, decimalPoint);
        // The same count is returned and stored, so a caller that uses the return value can pass
        // null.
        if (length)
            *length = written;
        return written;
    }

    MgErr GetTypeDescFromDiagram(Int16Array** diagram, TDR* td, OrNull<const JQContext*> context) override
    {
        return ::GetTypeDescFromDiagram(diagram, td, context);
    }
    MgErr GetTypeDescForDiagram(const TDR& td, Int16Array*** diagram, Bool32 removeTypedefs) override
    {
        return ::GetTypeDescForDiagram(td, diagram, removeTypedefs);
    }

    void DeferGarbageCollectDictionariesOnKQDispose(bool defer) override { ::DeferGarbageCollectDictionariesOnKQDispose(defer); }
    void GarbageCollectDictionariesOnKQDispose() override { ::GarbageCollectDictionariesOnKQDispose(); }

    const TDR& GetVariableObjectRefTD() override
    {
        DBG_REPORT(kDWarn, "Should never call GetVariableObjectRefTD in JQInDark");
        return GNullTD();
    }
    int32_t CompareDataTDRExtData(const TDR& td, const void* a, const void* b, Bool32 forInequality) override
    {
        // The fourth argument is fixed at 0, so callers of the table can't choose it.
        return CompareDataTDR(td, a, b, 0, forInequality);
    }
};

// Callers can't delete the result through the ITypeDesc pointer, because the destructor of
// ITypeDesc is protected.
ITypeDesc* GetTypeDescInterface() { return GetModularizationInterface<TypeDescInterface>(); }
