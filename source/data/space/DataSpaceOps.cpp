/*
 * Carries out what compiled code asks for on entries of its data space: creating, releasing,
 * copying and flattening data. The caller passes an index into a type map and, separately, an
 * address, so each function with a map first looks up the type and then hands the work to it or to
 * the flattening code. Where data is created, reset, copied or flattened, the type's size is
 * compared with the room in the stack frame if the address lies in one. Releasing relies on the
 * range that the caller gives instead. The copies at the end need no map.
 */
#include "data/space/DataSpaceOps.h"
#include "components/IGexon.h"
#include "core/memory/MemoryManager.h"
#include "data/DataImports.h"
#include "data/space/FlatSizes.h"
#include "data/space/FlatString.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "platform/StackFrames.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>

static const TDR& TypeAt(const DSTM* map, int32_t index) { return map->GetTME(index).GetTD(); }

static MgErr RefuseWrongData()
{
    Component<IRunningCode>::Get().TellOfWrongData();
    return kArgErr;
}

// Returns the type with that number for the given place. Code passes both separately, and nothing in a unit's
// file proves that they fit for the local variables of functions. A datum that is too large would overwrite
// the return address, so no type is returned then.
static const TDR& TypeFor(const DSTM* map, int32_t index, OrNull<const void*> place)
{
    const TDR& type = TypeAt(map, index);
    // A place outside of the frames has no limit to compare with, so the type is returned at once.
    // In a frame with 8 bytes of room, a type of 16 bytes is refused. The cast turns a negative
    // size into a huge one, which is refused too.
    const uint32_t room = RoomInFrame(place);
    if (room == kOutsideOfFrames || uint32_t(type.DataSize()) <= room)
        return type;
    (void)RefuseWrongData();
    // Callers don't test for this type. They run their operation on it, and the result of that is
    // what compiled code receives.
    return GNullTD();
}

MgErr InflateDefDataDSTM(const DSTM* map, int32_t tmi, void* datum)
{
    const TDR& type = TypeFor(map, tmi, datum);
    // The old handles must go first, because the datum is then filled as a new one and they would
    // be lost. The datum must therefore hold a valid value on entry.
    if (type.DataShapeOne())
        type.DeflateDatum(datum, true);
    return type.InflateDefData(datum, kForNewDatum, kClearsFirst);
}

MgErr InflateDefDataForCINDSTM(const DSTM* map, int32_t tmi, void* datum)
{
    return TypeFor(map, tmi, datum).InflateDefData(datum, kKeepsContent, kClearsFirst);
}

// The caller bounds the data with `end`, so the type comes from TypeAt, without the comparison
// with a frame.
int32_t DeflateDataDSTM(const DSTM* map, int32_t tmi, OrNull<void*> start, void* end) { return TypeAt(map, tmi).DeflateData(start, end, true); }

int32_t DeflateSubDataDSTM(const DSTM* map, int32_t tmi, OrNull<void*> start, void* end) { return TypeAt(map, tmi).DeflateData(start,
    end, false); }

MgErr ResetToDefaultDataDSTM(const DSTM* map, int32_t tmi, void* datum) { return TypeFor(map, tmi, datum).ResetToDefaultData(datum); }

// Returns whether the datum's handles are valid and can be followed. A view is copied unchanged, whatever the
// target holds.
static bool HasSoundHandles(const TDR& type, OrNull<const void*> datum, OrNull<const JQContext*> context)
{
    constexpr int32_t kUsable = kArrayNotBounded | kArrayWrongCount;  // faults that a copy repairs
    // Only bits outside kUsable count. A result of kArrayWrongCount alone becomes 0 and passes;
    // together with another fault it doesn't.
    return !datum || !type.DataShapeOne() || type.IsSubStringOnly() || !(type.VerifyData(datum, context) & ~kUsable);
}

// This is a separate function, so that copies within the data space remain fast.
[[gnu::noinline]] static MgErr CopyAFunctionsData(const TDR& type, const void* source, void* destination,
                                                  OrNull<const JQContext*> context, CopyFlags options)
{
    // The smaller room limits the copy. The test for kOutsideOfFrames below works after std::min
    // only as long as this constant is larger than any real room.
    const uint32_t room = std::min(RoomInFrame(source), RoomInFrame(destination));
    // With kCopyToBooleanU16 the destination isn't treated as data of `type`, so its handles can't
    // be verified by that type.
    const bool keepsType = !(options & kCopyToBooleanU16);
    // The size is compared before the handles are verified, because verifying already reads the
    // datum as `type`.
    const bool isSound = room == kOutsideOfFrames ||  // a data space may lie right behind the stack
                         (uint32_t(type.DataSize()) <= room && HasSoundHandles(type, source, context) &&
                          (!keepsType || HasSoundHandles(type, destination, context)));
    return isSound ? type.CopyData(source, destination, context, options) : RefuseWrongData();
}

MgErr CopyDataDSTM(const DSTM* map, int32_t tmi, const void* source, void* destination, CopyFlags options)
{
    const TDR& type = TypeAt(map, tmi);
    const JQContext* const context = Component<IRunningCode>::Get().GetContextOfRunningClump();
    // This is only a first test that keeps the usual copy short. It may also hold for a place
    // outside of the frames, which CopyAFunctionsData then sorts out with RoomInFrame.
    const bool isAFunctions = IsNearEndOfStack(source) || IsNearEndOfStack(destination);
    return isAFunctions ? CopyAFunctionsData(type, source, destination, context, options) : type.CopyData(source, destination, context, options);
}

MgErr CopyDataTDRPtr(const TDR* type, const void* source, void* destination)
{
    return type ? type->CopyData(source, destination, nullptr, 0) : kFailureErr;
}

// Flattened strings

MgErr FlattenInLStrDSTM(OrNull<LStrHandle*> string, const DSTM* map, int32_t tmi, OrNull<const void*> datum, uint32_t version,
                        Bool32 removeTypedefs, OrNull<UHandle*> type, Bool32 includeSizes, int16_t order)
{
    const TDR& datumTD = TypeFor(map, tmi, datum);
    // A failure here is kept until the end, so that the string is still written. An error from
    // flattening takes precedence over it.
    const MgErr typeErr = type && Component<ITypeStrings>::Get().GetTypeDescForDiagram(datumTD, type, removeTypedefs) ? kXMLUnreadableErr : kNoErr;
    const uint32_t drop = includeSizes ? 0 : BytesOfLeadingSizes(datumTD);
    const MgErr err = FlattenInLStrCore(string, datumTD, datum, version, drop, EndianizerFromSelector(order));
    return err ? err : typeErr;
}

MgErr UnFlattenFromLStrDSTM(OrNull<LStrHandle> string, const DSTM* map, int32_t tmi, OrNull<void*> datum, int32_t options,
                            OrNull<Gexon*> caller, Bool32 sizesIncluded, int32_t order, OrNull<void*> remaining, Bool32 asView)
{
    return UnFlattenFromLStr(string, TypeFor(map, tmi, datum), datum, caller ? Component<IGexon>::Get().GetContext(caller) : nullptr,
                             options & kUseOldFlatData ? kOldFlatDataVersion : kFlatDataVersion, sizesIncluded, EndianizerFromSelector(order),
                             remaining, asView);
}

MgErr FlattenJQXMLDSTM(OrNull<LStrHandle*> text, const DSTM* map, int32_t tmi, const void* datum)
{
    return FlattenJQXML(text, TypeFor(map, tmi, datum), datum);
}

MgErr UnFlattenJQXMLDSTM(LStrHandle text, const DSTM* map, int32_t tmi, OrNull<void*> datum, OrNull<const void*> variantTemplate,
                         OrNull<Gexon*> caller)
{
    return UnFlattenJQXML(text, TypeFor(map, tmi, datum), datum, variantTemplate, caller ? Component<IGexon>::Get().GetContext(caller) : nullptr);
}

// Plain copies

MgErr CopyString(OrNull<LStrHandle> source, LStrHandle* destination)
{
    if (!destination)
        return kArgErr;
    const int32_t length = LHStrLen(source);
    // A destination of equal length keeps its block, which saves a call to the memory manager.
    // This also covers a string copied to itself.
    if (!*destination || LHStrLen(*destination) != length)
        if (const MgErr err = DSSetHandleSizeOrNewHandle(destination, kLStrHeader + length))
            return err;
    (**destination)->cnt = length;
    MoveBlock(LHStrBuf(source), (**destination)->str, length);
    return kNoErr;
}

MgErr CopyHandle(OrNull<UHandle> source, UHandle* destination)
{
    if (!destination)
        return kArgErr;
    // A null source counts as 0 bytes, so the destination becomes an empty block instead of
    // staying null.
    const uint32_t size = source ? DSGetHandleSize(source) : 0;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(destination, size))
        return err;
    MoveBlock(source ? *source : nullptr, **destination, size);
    return kNoErr;
}

// Returns how many bytes of the block are in use. The result exceeds any capacity if the array's sizes are
// wrong.
static int64_t UsedBytes(OrNull<UHandle> source, int32_t headerSize, int32_t dimensions, int32_t eltSize)
{
    int32_t overflow = 0;
    const int32_t count = source ? NArrayElts(dimensions, reinterpret_cast<int32_t*>(*source), &overflow) : 0;
    // Sizes of 3 and 4 with elements of 8 bytes and a header of 8 give 8 + 12 * 8 = 104. A null
    // source uses the header alone. The product is formed in 64 bits, so it can't wrap to a small
    // value that would pass the capacity test.
    return overflow ? INT64_MAX : headerSize + int64_t(count) * eltSize;
}

MgErr CopyFlatPreallocArray(int32_t capacityInBytes, int32_t headerSize, OrNull<UHandle> source, UHandle* destination, int32_t dimensions,
                            int32_t eltSize, Bool32 allocate)
{
    if (!destination)
        return kArgErr;
    const int64_t size = UsedBytes(source, headerSize, dimensions, eltSize);
    if (size > capacityInBytes)
        return kArgErr;
    if (allocate > 0 && source && !*destination) {
        const int64_t room = std::max(int64_t(eltSize) * capacityInBytes + 4, size);
        *destination = room <= INT32_MAX ? DSNewHandle(room) : nullptr;
        // Reached both when the block would exceed INT32_MAX and when the memory manager has no
        // room.
        if (!*destination)
            return kMemErr;
    }
    // Without a source there is nothing to store, so a missing destination is then no error.
    if (!*destination)
        return source ? kArgErr : kNoErr;
    // For a null source, `size` is just the header. Clearing it sets the array's sizes to 0 and
    // leaves the old elements in the block, where they no longer count.
    if (source)
        MoveBlock(*source, **destination, size);
    else
        ClearMem(**destination, size);
    return kNoErr;
}
