/*
 * Writes and reads typed data as flattened bytes. A single number given by refnum first tries a
 * short way through the stream's buffer; if that fails, and for other data, a FileArgument stands
 * for the path or refnum. Writing then chooses between strings, arrays copied straight from
 * memory, and a flattened copy. Reading chooses between characters, counted arrays and one datum;
 * its ReadingPlace is left with the result before the FileArgument is closed.
 */
#include "core/DebugStream.h"
#include "data/space/FlatSizes.h"
#include "data/space/FlatString.h"
#include "services/files/ByteStreams.h"
#include "services/files/Characters.h"
#include "services/files/FileArgument.h"
#include "services/files/FileData.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/StridedData.h"
#include <algorithm>

// -- Numbers. Programs read and write them one by one, in loops.

// Returns the size of a number whose bytes in a file are those in memory, except for their order. Returns 0 for all other types.
static uint32_t SizeOfNumber(const TDR& type, OrNull<const void*> data)
{
    const TDTypeCode code = type && data ? type.GetTDImpPtr()->GetTypeCode() : kTCVoid;
    return code >= kTCInt8 && code <= kTCFloat64 ? uint32_t(NumSize(code)) : 0;
}

static bool IsReversed(int32_t byteOrder) { return EndianizerFromSelector(int16_t(byteOrder))->IsSwapping(); }

// Returns true only if the number was written here. False isn't reported as an error:
// FPWriteBinary then goes the general way.
static bool WriteHeldNumber(uint32_t refnum, const TDR& type, OrNull<const void*> data, int32_t byteOrder)
{
    const uint32_t size = SizeOfNumber(type, data);
    uint8_t reversed[8];
    // reverse_copy returns the end of its output, so subtracting `size` gives the start of
    // `reversed`. The caller's number stays as it was. An int32 of 1, held as 01 00 00 00, is
    // written as 00 00 00 01.
    if (size && IsReversed(byteOrder))
        data = std::reverse_copy(static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size, reversed) - size;
    return size && UseBuffer(refnum, [=](FileStream& stream) { return stream.WriteHeld(data, size); });
}

static bool ReadHeldNumber(uint32_t refnum, const TDR& type, OrNull<void*> data, int32_t byteOrder)
{
    const uint32_t size = SizeOfNumber(type, data);
    if (!size || !UseBuffer(refnum, [=](FileStream& stream) { return stream.ReadHeld(data, size); }))
        return false;
    // The bytes arrive in the order of the file, so they are turned around in place, and only
    // after a successful read.
    if (IsReversed(byteOrder))
        std::reverse(static_cast<uint8_t*>(data), static_cast<uint8_t*>(data) + size);
    return true;
}

// -- Writing

// Short strings are written together with their size, so that no other writer's data can come between the two.
static MgErr WriteString(FileArgument* file, const uint8_t* text, int32_t length, const DataFormat& format, bool withSize)
{
    constexpr int32_t kShort = 512;
    if (!withSize)
        return file->Write(text, length);
    // Room for the size and 512 characters: a string of 512 goes out in one write of 516 bytes,
    // one of 513 in two writes.
    uint8_t bytes[4 + kShort];
    format.order->Write(length, bytes);
    if (length > kShort) {
        const MgErr err = file->Write(bytes, 4);
        return err ? err : file->Write(text, length);
    }
    std::copy_n(text, length, bytes + 4);
    return file->Write(bytes, 4 + length);
}

// Writes elements that have the same form in memory and in the file.
static MgErr WriteStraight(FileArgument* file, const TDR& type, OrNull<const void*> data, bool withSizes)
{
    const StridedData array(*TDRArrayBase(type).Imp(), data);
    int32_t sizes[kMaxDimensions];
    // An array without data counts as empty: its sizes are written as 0, and no elements follow.
    for (int32_t i = 0; i < array.numDims; i++)
        sizes[i] = array.data ? array.dims[i].size : 0;
    // The sizes go out as they are in memory, 4 bytes each. That is right only because WriteDatum
    // comes here just for formats that are as in memory.
    const MgErr err = withSizes ? file->Write(sizes, 4 * array.numDims) : kNoErr;
    return err ? err : file->Write(array.data, array.data ? array.CountFrom(0) * array.element->DataSizeCore(nullptr) : 0);
}

static MgErr WriteFlattened(FileArgument* file, const TDR& type, OrNull<const void*> data, const DataFormat& format, bool withSizes)
{
    FlattenBuffer buffer;
    auto* const flat = reinterpret_cast<LStrHandle*>(buffer.Slot());
    if (const MgErr err = FlattenInLStrCore(flat, type, data, format.version, 0, format.order))
        return err;
    // A flattened array begins with 4 bytes per dimension, so 8 bytes are skipped for two
    // dimensions. Sizes inside the elements stay, and data other than arrays are written whole.
    const int32_t start = withSizes || !type.IsArray() ? 0 : 4 * TDRNumDims(type);
    return file->Write(LHStrBuf(*flat) + start, LHStrLen(*flat) - start);
}

static MgErr WriteDatum(FileArgument* file, const TDR& type, const void* data, const DataFormat& format, bool withSizes)
{
    if (type.IsStringOnly()) {
        const LStrHandle text = *static_cast<const LStrHandle*>(data);
        return WriteString(file, LHStrBuf(text), LHStrLen(text), format, withSizes);
    }
    if (type.IsSubStringOnly()) {
        const auto& view = *static_cast<const SString*>(data);
        // WriteString takes adjoining characters, so the stride must be 1. Without characters it
        // doesn't matter.
        if (view.stride == 1 || !view.length)
            return WriteString(file, view.text, view.length, format, withSizes);
        DBG_REPORT(kDWarn, "substring has stride==" << view.stride);
        return kArgErr;
    }
    return format.IsAsInMemory() && IsFlatArrayTD(type, data) ? WriteStraight(file, type, data, withSizes) : WriteFlattened(file, type, data, format, withSizes);
}

MgErr FPWriteBinary(uintptr_t file, Bool32 isPath, const void* data, const DSTM* map, int32_t typeIndex,
                    OrNull<uint32_t*> refnumOut, WriteBinaryFlags flags, int32_t byteOrder)
{
    const TDR& type = TypeAt(map, typeIndex);
    // The short way makes no FileArgument, so the refnum has to be passed on here.
    if (!isPath && WriteHeldNumber(uint32_t(file), type, data, byteOrder)) {
        if (refnumOut)
            *refnumOut = uint32_t(file);
        return kNoErr;
    }
    FileArgument to(file, isPath, kReplaceOrCreateFile, kFMReadWrite, refnumOut);
    if (to.Error())
        return to.Error();
    // Checked after the file, so an error of the file is returned in preference to this one.
    if (!type || !data)
        return kArgErr;
    const DataFormat format{flags & kWriteOldFormat ? kOldFlatDataVersion : kFlatDataVersion, nullptr, EndianizerFromSelector(int16_t(byteOrder))};
    return to.Close(WriteDatum(&to, type, data, format, flags & kWriteSizes));
}

// -- Reading

static MgErr ReadCounted(const UsedFile& file, int32_t* count, const TDR& countType, const TDR& type, void* data, const DataFormat& format)
{
    // Kept before the read, since ReadBinaryArray gets the pointer to the count.
    const bool wantsAll = *count == -1;
    const TDRMultiContainer cluster(countType);
    const ArrayToRead to{file, type, count, cluster ? cluster.GetNumElts() : 1, static_cast<UHandle*>(data), false};
    const MgErr err = ReadBinaryArray(to, format);
    // At the end of the file the elements read so far are kept.
    if (err && err != kEndOfFileErr)
        EmptyDatum(type, data);
    return err == kEndOfFileErr && wantsAll ? kNoErr : err;
}

static MgErr ReadText(File file, OrNull<const int32_t*> count, const TDR& type, OrNull<void*> data)
{
    // Data may be null: ReadChars then skips the characters.
    if (data && !type.IsStringOnly())
        return kArgErr;
    const int32_t wanted = count ? *count : 1;
    const MgErr err = wanted < -1 ? kArgErr : ReadChars(file, wanted, static_cast<LStrHandle*>(data));
    if (err && err != kEndOfFileErr)
        EmptyDatum(type, data);
    // ReadChars returns kEndOfFileErr for -1 even when all went well, so it is dropped here. A
    // request for 10 characters that finds 4 still returns it.
    return err == kEndOfFileErr && wanted == -1 ? kNoErr : err;
}

MgErr FPReadBinary(uintptr_t file, Bool32 isPath, OrNull<uint32_t*> refnumOut, OrNull<int32_t*> countsInOut, OrNull<void*> data,
                   OrNull<const DSTM*> map, int32_t countTypeIndex, int32_t dataTypeIndex, int32_t outTypeIndex, int32_t byteOrder,
                   int32_t flags, OrNull<const DSHeader*> dataSpace)
{
    const bool isText = dataTypeIndex < 0;
    // dataTypeIndex describes the output only when a single datum is read; arrays and text have
    // their type in outTypeIndex.
    const TDR& type = TypeAt(map, countsInOut || isText ? outTypeIndex : dataTypeIndex);
    if (!isPath && !countsInOut && !isText && ReadHeldNumber(uint32_t(file), type, data, byteOrder)) {
        if (refnumOut)
            *refnumOut = uint32_t(file);
        return kNoErr;
    }
    FileArgument from(file, isPath, kOpenFile, kFMReadOnly, refnumOut);
    if (from.Error()) {
        EmptyDatum(type, data);
        return from.Error();
    }
    ReadingPlace place(from.Used());
    // Characters come before the check below, as they may be read without a type or data.
    if (isText)
        return from.Close(CheckUnbufferedIOSize(place.Leave(ReadText(from.Stream(), countsInOut, type, data)), from.Refnum(), 0, true));
    if (!type || !data)
        return place.Leave(kArgErr);
    const DataFormat format{flags & kUseOldFlatData ? kOldFlatDataVersion : kFlatDataVersion, ContextOf(dataSpace),
                            EndianizerFromSelector(int16_t(byteOrder))};
    const MgErr err = place.Leave(countsInOut ? ReadCounted(from.Used(), countsInOut, TypeAt(map, countTypeIndex), type, data, format)
                                        : ReadFileDatum(from.Stream(), type, data, format));
    return from.Close(CheckUnbufferedIOSize(err, from.Refnum(), 0, true));
}
