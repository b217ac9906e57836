/*
 * Copies the values of a unit's elements, for example from its data space to the record of a call.
 * Each element carries an index into gDCOCopyRoutines; CopyDCOValue has GetDCOCopyRoutine turn it
 * into a routine and calls that, and CopyConnectorDCOs does so for the outputs that a caller
 * wants. The special routines rely on the layout of the type, which FitsDCOCopyRoutine can test
 * beforehand, while NormalKQDCOCopyProcCore leaves the work to the type itself and also serves as
 * the fallback. Routines for fixed bounds never resize the destination but shorten the value
 * instead.
 */
#include "exec/panel/DCOCopy.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "data/space/WholeCopy.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/interfaces/IDataObjects.h"
#include "types/core/DSTM.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/MeasureDataServices.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <cstring>
#include <utility>

using Element = FPDCOInfoTableEntry;

// Gives null both for a missing datum and for a datum that holds a null handle, so callers need
// just one test. It also serves to test whether an array object's pointer is null.
static UHandle HandleAt(OrNull<const void*> datum) { return datum ? *static_cast<const UHandle*>(datum) : nullptr; }

static TDR FieldOfRecord(const DSHeader* header, const Element* element)
{
    constexpr uint32_t kValueField = 1;
    return TDRCluster(header->typeMap->GetTME(element->tmi).GetTD()).GetEltTD(kValueField);
}

TDR DCOValueType(const DSHeader* header, const Element* element)
{
    // An index of -1 means that the value has no type map entry of its own; it is then field 1 of
    // the element's record.
    return element->valueTmi == -1 ? FieldOfRecord(header, element) : header->typeMap->GetTME(element->valueTmi).GetTD();
}

MgErr NormalKQDCOCopyProcCore(DSHeader* header, const Element* element, const uint8_t* source, uint8_t* destination)
{
    const TDR type = DCOValueType(header, element);
    // CopyWhole decides where the type's copy is written, so the lambda must use the address it is
    // given and not destination.
    return CopyWhole(type, source, destination, [&](void* value) { return type.CopyData(source, value, DSGetKQContext(header), 0); });
}

template <size_t kSize> static MgErr CopyBytes(DSHeader*, const Element*, const uint8_t* source, uint8_t* destination)
{
    std::memcpy(destination, source, kSize);
    return kNoErr;
}

static MgErr CopyFlatBytes(DSHeader*, const Element* element, const uint8_t* source, uint8_t* destination)
{
    MoveBlock(source, destination, element->flatSize);
    return kNoErr;
}

static MgErr CopyStringData(DSHeader*, const Element*, OrNull<const uint8_t*> source, uint8_t* destination)
{
    return CopyLStr(LStrHandle(HandleAt(source)), reinterpret_cast<LStrHandle*>(destination));
}

static MgErr CopyPathData(DSHeader*, const Element*, const uint8_t* source, uint8_t* destination)
{
    return CopyPath(*reinterpret_cast<const Path*>(source), reinterpret_cast<Path*>(destination));
}

// -- Arrays

// Returns whether the array is an object, which has a handle of its own.
static bool HoldsArrayObject(const DSHeader* header, const Element* element) { return FieldOfRecord(header, element).IsArrayInterface(); }

static MgErr HandleOfObject(const void* datum, UHandle** handle)
{
    return Component<IDataObjects>::Get().GetUHandleFromJQArrayHack(*static_cast<IJQArray* const*>(datum), handle);
}

static MgErr CopyFlatArrayData(DSHeader* header, const Element* element, const uint8_t* source, uint8_t* destination)
{
    UHandle from = nullptr;
    UHandle* to = reinterpret_cast<UHandle*>(destination);
    if (!HoldsArrayObject(header, element)) {
        from = HandleAt(source);
    } else {
        // No object is created here, so the destination must already hold one. A null source
        // object is accepted: from then stays null and is passed to CopyFlatArray like a null
        // handle.
        if (!HandleAt(destination)) {
            DBG_REPORT(kDWarnInternal, "CopyFlatArrayData : NULL interface not handled");
            return kFailureErr;
        }
        if (HandleAt(source)) {
            UHandle* slot = nullptr;
            if (const MgErr err = HandleOfObject(source, &slot))
                return err;
            from = *slot;
        }
        if (const MgErr err = HandleOfObject(destination, &to))
            return err;
    }
    return CopyFlatArray(element->hdrSize, from, to, element->nDims, element->eltSize);
}

// Reduces the number of rows, so that the sizes never promise more elements than the handle holds.
static void CutRows(int32_t* sizes, const Element* element, uint32_t room)
{
    const uint32_t rowSize = NArrayElts(element->nDims - 1, sizes + 1, nullptr) * element->eltSize;
    // Whole rows only: with sizes 10 and 4, elements of 4 bytes, a header of 8 and room for 100, a
    // row takes 16 bytes, and (100 - 8) / 16 leaves 5 rows. The caller has checked that room
    // covers the header, so the subtraction can't wrap.
    sizes[0] = rowSize ? (room - element->hdrSize) / rowSize : 0;
}

static MgErr CopyFixBndFlatArrayData(DSHeader* header, const Element* element, OrNull<const uint8_t*> source, OrNull<uint8_t*> destination)
{
    if (HoldsArrayObject(header, element)) {
        DBG_REPORT(kDWarnInternal, "CopyFixBndFlatArrayData : Unhandled array interface");
        return kFailureErr;
    }
    const UHandle from = HandleAt(source), to = HandleAt(destination);
    if (!from) {
        DBG_REPORT(kDPrintf, "CopyFixBndFlatArrayData : NULL source handle ??? why");
        return kNoErr;
    }
    const uint32_t room = to ? DSGetHandleSize(to) : 0;
    // A null destination counts as having no room. The header must fit completely, because the
    // sizes in it are copied and perhaps corrected afterwards.
    if (room < element->hdrSize || element->nDims == 0)
        return kArgErr;
    int32_t overflow;
    const uint64_t elements = uint32_t(NArrayElts(element->nDims, reinterpret_cast<int32_t*>(*from), &overflow));
    if (overflow)
        return kArgErr;
    // Calculated in 64 bits, because the number of elements may fit in 32 bits when the number of
    // bytes doesn't: 0x20000000 elements of 8 bytes would give 0, and the limit below would not
    // take effect.
    const uint64_t size = element->hdrSize + elements * uint32_t(element->eltSize);
    MoveBlock(*from, *to, uint32_t(std::min<uint64_t>(size, room)));
    // The sizes just copied are still those of the source, so they must be reduced to what was
    // really moved.
    if (size > room)
        CutRows(reinterpret_cast<int32_t*>(*to), element, room);
    return kNoErr;
}

static MgErr CopyFixBndStringData(DSHeader*, const Element*, OrNull<const uint8_t*> source, OrNull<uint8_t*> destination)
{
    const LStrHandle from = LStrHandle(HandleAt(source)), to = LStrHandle(HandleAt(destination));
    if (!from)
        return kNoErr;
    const uint32_t room = to ? DSGetHandleSize(to) : 0;
    // A negative length has to be rejected here, since the unsigned comparison below would take it
    // for a huge one and copy as much as there is room for.
    if (room < kLStrHeader || (*from)->cnt < 0)
        return kArgErr;
    // A destination with room for 10 characters takes the first 10 of a text of 25, and its count
    // becomes 10.
    const int32_t length = std::min<uint32_t>((*from)->cnt, room - kLStrHeader);
    MoveBlock((*from)->str, (*to)->str, length);
    (*to)->cnt = length;
    return kNoErr;
}

static MgErr CopyArrayOfLStrsProc(DSHeader* header, const Element* element, const uint8_t* source, uint8_t* destination)
{
    if (HoldsArrayObject(header, element)) {
        DBG_REPORT(kDWarnInternal, "CopyArrayOfLStrsProc : Unhandled array interface");
        return kFailureErr;
    }
    if (const UHandle from = HandleAt(source); from && GetDimensionSize(*from, 0))
        return NormalKQDCOCopyProcCore(header, element, source, destination);
    // A null or empty source leaves a null handle in the destination. The array is reduced to 0
    // strings while its handle still exists; if that fails, the handle is kept and the error
    // returned.
    const MgErr err = SetArraySizeFromTDR(GetStringTD(), 1, reinterpret_cast<UHandle*>(destination), 0, 0);
    return err ? err : DSDisposeHandleAndClear(destination);
}

// -- Records and refnums

static MgErr CopyErrorCluster(DSHeader* header, const Element* element, const uint8_t* source, uint8_t* destination)
{
    constexpr uint32_t kText = 8;  // the text follows status and code
    // The text is copied first because there may be no memory for it.
    const MgErr err = CopyStringData(header, element, source + kText, destination + kText);
    // Copies the 8 bytes before the text. If the text has failed, the destination keeps its former
    // status and code.
    return err ? err : CopyBytes<kText>(header, element, source, destination);
}

static MgErr CopyRufnumByVal(DSHeader* header, const Element* element, OrNull<const uint8_t*> source, OrNull<uint8_t*> destination)
{
    const TDR type = DCOValueType(header, element);
    if (!type.IsAnyUserDefinedRefKind())
        return kFailureErr;
    // A missing source or destination means that there is nothing to copy, which is a success. The
    // type is checked before that, so a wrong type fails in either case.
    return source && destination ? Component<IDataObjects>::Get().GMCopyRufnumByVal(type, source, destination) : kNoErr;
}

bool HasCallableCode(const DSHeader* header)
{
    const auto* const code = reinterpret_cast<const CodeEntry*>(header->codeBase);
    return code && code->platform == kThisPlatform;
}

static MgErr CallCustomCopy(DSHeader* header, const Element* element, const uint8_t* source, uint8_t* destination)
{
    if (!HasCallableCode(header))
        return NormalKQDCOCopyProcCore(header, element, source, destination);
    // The offset is relative to the unit's code, so it may be used only after HasCallableCode has
    // found code for this platform.
    const auto copy = reinterpret_cast<DCOCopyRoutine>(header->codeBase + element->customCopyOffset);
    return CopyWhole(DCOValueType(header, element), source, destination,
                     [&](void* value) { return copy(header, element, source, static_cast<uint8_t*>(value)); });
}

// Compiled units name these routines by their index, so the order never changes.
const DCOCopyRoutine gDCOCopyRoutines[kDCOCopyRoutines] = {
    NormalKQDCOCopyProcCore,
    CopyBytes<1>, CopyBytes<2>, CopyBytes<4>, CopyBytes<8>, CopyBytes<16>,
    CopyFlatBytes,
    CopyStringData, CopyPathData,
    CopyFlatArrayData, CopyFixBndFlatArrayData,
    NormalKQDCOCopyProcCore,  // for measurement data, whose types do the copying
    CopyErrorCluster,
    CopyFixBndStringData, CopyArrayOfLStrsProc,
    CallCustomCopy,
    CopyRufnumByVal,
};
// This ties the two constants to the last two rows of the table, but it can't see the rows
// themselves. Whoever changes the table must also keep the case numbers in FitsDCOCopyRoutine in
// step.
static_assert(kCustomCopyProc == 15 && kSessionCopyProc == 16);

static bool IsArrayOf(const TDR& type, bool (*fits)(const TDR& element))
{
    // An array object is accepted without a look at its elements; the array routines test for
    // objects themselves when they run.
    return type.IsArrayInterface() || (type.IsArrayOnly() && fits(TDRArrayBase(type).GetEltTD()));
}

bool FitsDCOCopyRoutine(int32_t index, const TDR& type)
{
    constexpr int32_t kBytes[] = {0, 1, 2, 4, 8, 16}, kErrorClusterSize = 12;
    const auto isFlat = [](const TDR& td) { return !td.DataShapeOne(); };
    // Pictures and tags are stored as texts, too.
    const auto isText = [](const TDR& td) { return td.IsStringBase() && !td.IsSubStringOnly(); };
    switch (index) {
    // The type may be larger than the bytes copied, but never smaller, or the copy would run past
    // its end. Index 4 copies 8 bytes, so a flat type of 8 or 16 bytes fits and one of 4 doesn't.
    case 1: case 2: case 3: case 4: case 5: return isFlat(type) && type.DataSize() >= kBytes[index];
    case 6: return isFlat(type);
    case 7: case 13: return isText(type);
    case 8: return type.IsPath();
    case 9: case 10: return IsArrayOf(type, isFlat);
    case 11: return type.IsMDT();
    // CopyErrorCluster expects the text at offset 8, so the exact size is required as well: 8
    // bytes before the text and 4 for its handle.
    case 12: return type.IsErrorCluster(1) && type.DataSize() == kErrorClusterSize;
    case 14: return IsArrayOf(type, isText);
    // An index outside the table gets here too, so true doesn't mean that a routine exists;
    // GetDCOCopyRoutine checks the range.
    default: return true;  // these routines check the type themselves
    }
}

DCOCopyRoutine GetDCOCopyRoutine(int32_t index, OrNull<DSHeader*> header)
{
    if (index < 0 || index >= kDCOCopyRoutines) {
        DBG_REPORT(kDWarn, "copyProcIdx is out of range fpe->copyProcIdx:" << index);
        return nullptr;
    }
    // Only the custom routine depends on the unit's own code. If that was compiled for a different
    // code ID, routine 0 takes its place; without a header this can't be determined, and the index
    // is used unchanged.
    const IKQExecutionState* const state = index == kCustomCopyProc && header ? DSExecutionState(header) : nullptr;
    return gDCOCopyRoutines[state && state->IsKQCompiledForDifferentCodeID() ? 0 : index];
}

MgErr CopyDCOValue(DSHeader* header, const Element* element, const void* source, void* destination)
{
    const DCOCopyRoutine copy = GetDCOCopyRoutine(element->copyProcIdx, header);
    return copy ? copy(header, element, static_cast<const uint8_t*>(source), static_cast<uint8_t*>(destination)) : kArgErr;
}

// -- Calls

// Returns the call's slot for the element's value; null if the caller doesn't want the value.
static KQParam* SlotOf(const Element& element, KQParamTable* call)
{
    // A negative connNum means that the element belongs to no terminal, and a size other than 0
    // that the caller passes no place for the value.
    if (element.connNum < 0 || call->Params()[element.connNum].size)
        return nullptr;
    KQParam* slot = &call->Params()[element.connNum];
    const int32_t bound = element.flags & kFPDCOBoundSlot;
    // A bound element is stored in the slot of another terminal, but only if the caller has left
    // that one out. With connNum 2 bound to 0, the value goes to slot 0 if its size isn't 0;
    // otherwise slot 0 holds the caller's own value, and nothing is copied.
    if (element.flags & kFPDCOBound && bound != element.connNum) {
        slot = &call->Params()[bound];
        if (!slot->size)
            return nullptr;
    }
    return slot->value ? slot : nullptr;
}

MgErr CopyConnectorDCOs(DSHeader* header, KQParamTable* call)
{
    const DSInit* const init = DSInitBlock(header);
    const uint32_t* const list = DSDatum<uint32_t>(header, init->listD);
    for (int32_t i = 0; i < init->countD; i++) {
        // The list entry is an index combined with a flag, which has to be removed before the
        // lookup.
        const Element* const element = DSFPElement(header, list[i] & ~kConditionalElement);
        KQParam* const slot = element ? SlotOf(*element, call) : nullptr;
        if (!slot)
            continue;
        // The first error ends the loop, and outputs copied before it stay in the caller's slots.
        if (const MgErr err = CopyDCOValue(header, element, DSData(header, element->dataOffset), slot->value))
            return err;
    }
    return kNoErr;
}
