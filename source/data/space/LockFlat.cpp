/*
 * Walks a datum along its type to swap handles for element addresses, to swap them back, or to
 * count them. LockFlat and UnlockUnflat run the same recursion in HandleList and differ only in
 * direction, so both meet the handles in the same order and a handle is found again by its
 * position in the list alone. CountDSHandlesDSTM has a walk of its own. CopyArrayFixedSizeDSTM
 * stands apart: it checks two types and passes the copy on.
 */
#include "data/space/LockFlat.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"

// Calls visit(type, offset) for each direct part of a datum that holds handles. Returns false if it has no
// parts.
template <class Visit> static bool ForEachPart(const TDR& type, Visit visit)
{
    if (type.IsMDT())
        return ForEachPart(TDRMeasureData(type).GetMDTElement(), visit);
    const TDRCluster cluster(type);
    for (uint32_t i = 0; i < cluster.GetNumElts(); i++)
        visit(cluster.GetEltTD(i), cluster.GetEltOffset(i));
    const TDRRepeatedBlock block(type);
    const TDR element = block.GetEltTD();
    for (uint32_t i = 0; i < block.GetRepeatCount(); i++)
        visit(element, i * element.DataSize());
    return cluster || block;
}

static int32_t CountElts(const TDR& type, OrNull<UHandle> array)
{
    return array ? NArrayElts(TDRNumDims(type), reinterpret_cast<int32_t*>(*array), nullptr) : 0;
}

// The elements follow one 4-byte size per dimension, at the next offset that suits their
// alignment: with one dimension and elements aligned to 8 bytes, offset 4 becomes 8. The array
// must not be null.
static uint8_t* FirstElt(const TDR& type, UHandle array) { return *array + TDRArrayBase(type).GetEltTD().AlignDatum(4 * TDRNumDims(type)); }

namespace {
// Keeps a pointer into the block of the list, so that block must not move or be resized while a
// conversion runs.
class HandleList {
public:
    HandleList(UHandle list, bool lock) : m_lock(lock), m_words(reinterpret_cast<uint32_t*>(*list)) {}

    void Convert(const TDR& type, uint8_t* datum, OrNull<uint8_t*> copy)
    {
        const TDTypeCode code = type.GetTypeCode();
        if (code == kTCPath || code == kTCPict || code == kTCJqVariant || code == kTCArrayInterface) {
            DBG_REPORT(kDWarn, (m_lock ? "LockFlat: bad type=" : "UnlockUnflat: bad type=") << DbgFmtHex(code, "0x%04x"));
            return;
        }
        if (code == kTCArray || code == kTCString || code == kTCTag)
            return ConvertHandle(type, reinterpret_cast<void**>(datum), reinterpret_cast<void**>(copy));
        const auto part = [&](const TDR& partTD, int32_t offset) { Convert(partTD, datum + offset, copy ? copy + offset : nullptr); };
        // If the type is split into parts, the recursion copies each part; otherwise the datum is
        // copied as one block.
        if ((!type.DataShapeOne() || !ForEachPart(type, part)) && copy)
            MoveBlock(datum, copy, type.DataSize());
    }

private:
    // Raises the count first and then uses it as the index: with count 0 the next handle belongs
    // to word 1, and the count becomes 1.
    uint32_t& Next() { return m_words[++m_words[0]]; }

    // Null handles take a place in the list too, otherwise the positions would shift when they are
    // read back. When restoring, the address in datum is ignored: the handle from the list leads
    // to the sizes and elements.
    void ConvertHandle(const TDR& type, void** datum, OrNull<void**> copy)
    {
        UHandle handle = static_cast<UHandle>(*datum);
        if (m_lock)
            Next() = reinterpret_cast<uintptr_t>(handle);
        else
            handle = reinterpret_cast<UHandle>(Next());
        const int32_t count = type.IsArray() ? CountElts(type, handle) : LHStrLen(reinterpret_cast<LStrHandle>(handle));
        // An empty array or string gives a null address instead of one that points past its
        // header.
        void* const first = !count ? nullptr : type.IsArray() ? FirstElt(type, handle) : *handle + kLStrHeader;
        *datum = m_lock ? first : handle;
        if (copy)
            *copy = *datum;
        // Elements are converted inside the array's own block. They need no copy, because the
        // copied address leads to the same block.
        if (type.IsArray())
            ConvertElts(TDRArrayBase(type).GetEltTD(), static_cast<uint8_t*>(first), count);
    }

    void ConvertElts(const TDR& element, uint8_t* first, int32_t count)
    {
        const int32_t size = element.DataSize();
        for (int32_t i = 0; element.DataShapeOne() && i < count; i++)
            Convert(element, first + i * size, nullptr);
    }

    bool m_lock;
    uint32_t* m_words;
};
}

void LockFlat(void* datum, OrNull<void*> copy, const DSTM* map, int32_t tmi, UHandle list)
{
    HandleList(list, true).Convert(map->GetTME(tmi).GetTD(), static_cast<uint8_t*>(datum), static_cast<uint8_t*>(copy));
}

void UnlockUnflat(void* datum, OrNull<void*> copy, const DSTM* map, int32_t tmi, UHandle list)
{
    HandleList(list, false).Convert(map->GetTME(tmi).GetTD(), static_cast<uint8_t*>(datum), static_cast<uint8_t*>(copy));
}

static int32_t CountHandles(const TDR& type, OrNull<const uint8_t*> datum, int32_t* count)
{
    if (!type.DataShapeOne() || type.IsSubType() || type.IsRefnum())
        return 0;
    int32_t mayHaveMore = 0;
    if (ForEachPart(type, [&](const TDR& part, int32_t offset) { mayHaveMore |= CountHandles(part, datum ? datum + offset : nullptr, count); }))
        return mayHaveMore;
    // Counts null handles as well, as LockFlat lists them. An array of 3 strings counts 1 + 3 = 4;
    // without a datum only the array itself is counted, and the result 1 tells that there may be
    // more.
    ++*count;
    const TDR element = TDRArrayBase(type).GetEltTD();
    if (!element.DataShapeOne())
        return 0;
    const void* const value = datum ? *reinterpret_cast<void* const*>(datum) : nullptr;
    const UHandle array = value && type.IsArrayInterface() ? *OwnedArray(static_cast<IUnknown*>(const_cast<void*>(value))).GetSlot()
                                                           : static_cast<UHandle>(const_cast<void*>(value));
    for (int32_t i = 0; i < CountElts(type, array); i++)
        CountHandles(element, FirstElt(type, array) + i * element.DataSize(), count);
    return 1;
}

int32_t CountDSHandlesDSTM(const DSTM* map, int32_t tmi, OrNull<const void*> datum, int32_t* count)
{
    *count = 0;
    return CountHandles(map->GetTME(tmi).GetTD(), static_cast<const uint8_t*>(datum), count);
}

static MgErr MustBeArray(const TDR& type, const char* complaint)
{
    if (type.IsArray())
        return kNoErr;
    DBG_REPORT(kDWarnInternal, "CopyArrayFixedSizeDSTM: " << complaint << " must be array. Got = " << DbgFmtHex(type.GetTypeCode(), "0x%04x"));
    return kArgErr;
}

MgErr CopyArrayFixedSizeDSTM(const DSTM* map, int32_t destinationArrayTmi, void* destination, int32_t sourceArrayTmi, const void* source)
{
    const TDR &to = map->GetTME(destinationArrayTmi).GetTD(), &from = map->GetTME(sourceArrayTmi).GetTD();
    // Stops at the first type that isn't an array, so a wrong source is only reported if the
    // destination is an array.
    if (MustBeArray(to, "Destination") || MustBeArray(from, "Source"))
        return kArgErr;
    return CopyFixedSizeArrayData(to, from, source, destination);
}
