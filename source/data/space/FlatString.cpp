/*
 * Flattens data into strings and handles, and unflattens it from strings. FlattenInLStrCore has
 * short ways for a single string and for plain numbers; other data is measured by a writer without
 * a buffer, then written by the same writer into a block of exactly that size. In the other
 * direction UnflattenPlain is tried first and a stream reader second. Array and string sizes at
 * the start can be left out of the text. Flattening then cuts them off after writing, and
 * unflattening computes them from the text and puts them in front before it reads.
 */
#include "data/space/FlatString.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatSizes.h"
#include "data/space/PlainData.h"
#include "data/space/TempDatum.h"
#include "text/strings/LString.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/DataContent.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/DataCopy.h"
#include <algorithm>

uint32_t BytesOfLeadingSizes(const TDR& type)
{
    if (!type.DataShapeZero())
        return 0;
    // A two-dimensional array gives 8.
    return type.IsArray() ? 4 * TDRNumDims(type) : type.IsString() ? kLStrHeader : 0;
}

bool HasFixedSize(const TDR& type) { return !type.DataShapeOne() && type.IsFlatDataFixedSize(); }

static uint32_t FlatSize(const TDR& type, OrNull<const void*> datum, uint32_t version, const Endianizer* order)
{
    JQDataWriter writer(nullptr, version, order);
    return type.FlatDataSize(&writer, datum);
}

int32_t FlatSizeOfDefault(const TDR& type, uint32_t version, const Endianizer* order)
{
    alignas(8) static constexpr uint8_t kZeros[256] = {};  // default value of most types
    // The value doesn't matter for such types, so no datum is needed.
    if (HasFixedSize(type))
        return int32_t(FlatSize(type, nullptr, version, order));
    // Zeros are null handles and zero numbers, which serve as a default value. Bounded or fixed
    // data needs a real default value, and a type of more than 256 bytes would be read beyond
    // kZeros; both use the TempDatum below.
    if (!TDContainsBoundedOrFixedData(type) && uint32_t(type.DataSize()) <= sizeof kZeros)
        return int32_t(FlatSize(type, kZeros, version, order));
    TempDatum value;
    value.Init(type);
    // Without memory for the value the size is 0, which CountElements takes as a sign that it
    // can't count.
    return value.GetData() ? FlatSize(type, value.GetData(), version, order) : 0;
}

// Call after the writer has measured the datum.
static MgErr WriteTo(void* block, uint32_t size, const TDR& type, OrNull<const void*> datum, JQDataWriter* writer)
{
    StaticOutputBuf output(block, size);
    writer->SetBuffer(&output);
    writer->WriteData(type, datum, 1);
    const MgErr err = writer->GetError();
    // The writer outlives `output`, so it must not keep a pointer to it.
    writer->SetBuffer(nullptr);
    return err;
}

// Flattening

// A faster way for strings, the type that programs flatten most.
static MgErr FlattenText(LStrHandle* string, OrNull<LStrHandle> text, const Endianizer* order)
{
    const int32_t length = LHStrLen(text);
    // Leaves room for two length words below INT32_MAX. As an unsigned number, a negative length
    // is too large as well and is refused.
    if (uint32_t(length) > INT32_MAX - 2 * kLStrHeader)
        return kMemErr;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(string, 2 * kLStrHeader + length))
        return err;
    LStr* const flat = **string;
    MoveBlock(LHStrBuf(text), flat->str + kLStrHeader, length);  // before the lengths are written, because `text` may be the string itself
    // The flattened text starts with its own length, in the requested byte order, and the string
    // around it counts that word too: "abc" gives a word with 3, the three letters, and a cnt of
    // 7.
    order->Write(length, flat->str);
    flat->cnt = kLStrHeader + length;
    return kNoErr;
}

// A faster way for numbers.
static MgErr FlattenNumbers(LStrHandle* string, const TDR& type, const void* datum, uint32_t size, const Endianizer* order)
{
    // `size` must come from PlainFlatSize for the same type, because FlattenPlain isn't told how
    // much room there is.
    if (const MgErr err = DSSetHandleSizeOrNewHandle(string, kLStrHeader + size))
        return err;
    LStr* const flat = **string;
    flat->cnt = size;
    FlattenPlain(type, datum, flat->str, order);
    return kNoErr;
}

MgErr FlattenInLStrCore(OrNull<LStrHandle*> string, const TDR& type, OrNull<const void*> datum, uint32_t version, uint32_t dropSize,
                        const Endianizer* order)
{
    if (!string)
        return kNoErr;
    // The two short ways write the complete form and can't cut anything off, so they are used only
    // if dropSize is 0. A null datum is left to the writer.
    if (!dropSize && datum && type.IsStringOnly())
        return FlattenText(string, *static_cast<const LStrHandle*>(datum), order);
    if (const uint32_t plainSize = !dropSize && datum ? PlainFlatSize(type, version, order) : 0)
        return FlattenNumbers(string, type, datum, plainSize, order);
    JQDataWriter writer(nullptr, version, order);
    const uint32_t size = type.FlatDataSize(&writer, datum);
    if (size > INT32_MAX - kLStrHeader)
        return kMemErr;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(string, kLStrHeader + size))
        return err;
    LStr* const text = **string;
    text->cnt = size;
    if (const MgErr err = WriteTo(text->str, size, type, datum, &writer)) {
        text->cnt = 0;  // the block contains no valid data
        return err;
    }
    if (!size || !dropSize)
        return kNoErr;
    // The writer has written the sizes as well. For an array of three 4-byte numbers, 16 bytes
    // become 12: the numbers move to the front over the length word, and the block shrinks. Source
    // and target overlap here.
    text->cnt = size - dropSize;
    MoveBlock(text->str + dropSize, text->str, text->cnt);
    return DSSetHandleSize(*string, kLStrHeader + text->cnt);
}

// The caller owns the result: the given handle with a new size, or a new handle if none was given.
UHandle FlattenInHandle(OrNull<UHandle> handle, const TDR& type, OrNull<const void*> datum, uint32_t version, const Endianizer* order)
{
    JQDataWriter writer(nullptr, version, order);
    const uint32_t size = type.FlatDataSize(&writer, datum);
    if (!handle)
        handle = DSNewHClr(size);
    else if (DSSetHandleSize(handle, size))
        return handle;
    if (handle)
        (void)WriteTo(*handle, size, type, datum, &writer);  // the writer keeps the error
    return handle;
}

// Unflattening

namespace {
// Only refers to the bytes. The string must neither be resized nor released while this is in use.
struct FlatBytes {
    const uint8_t* data;
    uint32_t length;
};
}

// Counts the elements in the text. A rest shorter than any element is ignored. An element that is cut off
// counts, so that reading it reports the damage.
static int32_t CountElements(const TDR& element, const FlatBytes& text, OrNull<const JQContext*> context, uint32_t version, const Endianizer* order)
{
    const int32_t shortest = HoldsClasses(*element.GetTDImpPtr()) ? kShortestClassValue : FlatSizeOfDefault(element, version, order);
    // With a fixed size a division is enough: 10 bytes hold two elements of 4, and 2 bytes remain.
    // A size of 0 or less must end here, since it can't be a divisor or limit the loop below.
    if (shortest <= 0 || HasFixedSize(element))
        return shortest > 0 ? int32_t(text.length / shortest) : 0;
    MemInputBuf buffer(text.data, text.length);
    JQDataReader reader(&buffer, version, context, order, 0);
    int32_t count = 0;
    // Reads without storing, only to find where each element ends. For strings the shortest
    // element is 4 bytes: a text with "ab" and an empty string has 6 + 4 bytes and gives 2. The
    // count rises after each read, even a failed one, and the error then ends the loop.
    for (; !reader.GetError() && text.length - buffer.GetBytesRead() >= uint32_t(shortest); count++)
        reader.ReadData(element, nullptr, 1);
    return count;
}

// Writes the array sizes that the text lacks at its start.
static void WriteLeadingSizes(uint8_t* sizes, const TDR& type, const FlatBytes& text, OrNull<const JQContext*> context, uint32_t version,
                              const Endianizer* order)
{
    const int32_t last = BytesOfLeadingSizes(type) / 4 - 1;
    // All dimensions but the last get the size 1. For three dimensions and 48 bytes of 4-byte
    // numbers, the sizes are 1, 1 and 12. A string has only the last word, which receives the
    // number of its bytes.
    for (int32_t i = 0; i < last; i++)
        order->Write(1, sizes + 4 * i);
    const int32_t count = type.IsArray() ? CountElements(TDRArrayBase(type).GetEltTD(), text, context, version, order) : int32_t(text.length);
    order->Write(count, sizes + 4 * last);
}

static MgErr KeepRemaining(const FlatBytes& text, uint32_t left, void* remaining, int32_t asView)
{
    // The rest is the end of the text. As a view it points into the string and is valid only as
    // long as that block stays in place; otherwise `remaining` is a string handle that receives a
    // copy.
    const SString view{left ? text.data + text.length - left : nullptr, int32_t(left), 1};
    if (!asView)
        return CopySString(&view, static_cast<LStrHandle*>(remaining));
    *static_cast<SString*>(remaining) = view;
    return kNoErr;
}

static MgErr UnflattenByStream(const FlatBytes& text, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context, uint32_t version,
                               int32_t sizesIncluded, const Endianizer* order, OrNull<void*> remaining, int32_t asView, int32_t options)
{
    FlatBytes input = text;
    AutoDSPtr<uint8_t*> withSizes;
    // The reader needs the sizes and the data in one piece, so both go to a temporary block, which
    // is released on return.
    if (const uint32_t sizes = sizesIncluded ? 0 : BytesOfLeadingSizes(type)) {
        withSizes.Reset(static_cast<uint8_t*>(DSNewPtr(sizes + text.length)));
        if (!withSizes) {
            EmptyDatum(type, datum);
            return kMemErr;
        }
        WriteLeadingSizes(withSizes, type, text, context, version, order);
        MoveBlock(text.data, withSizes + sizes, text.length);
        input = {withSizes, sizes + text.length};
    }
    MgErr err;
    // This is the function from FlatBuffer.h with plain pointers, not a recursion.
    const uint32_t read = UnflattenByStream(input.data, input.length, type, datum, context, &err, version, order, options);
    if (err || !remaining)
        return err;
    // Takes the rest from `text`, because a view into the temporary block would not survive the
    // return. The bytes left are the same at the end of both: with 4 bytes of sizes before 10 of
    // text and 12 read, 2 are left, which start at byte 8 of the text.
    return KeepRemaining(text, input.length - read, remaining, asView);
}

MgErr UnFlattenFromLStrCore(OrNull<LStrHandle> string, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context, uint32_t version,
                            Bool32 sizesIncluded, const Endianizer* order, OrNull<void*> remaining, Bool32 asView, bool setReaderOption)
{
    const FlatBytes text{LHStrBuf(string), uint32_t(LHStrLen(string))};
    // The length in the string must fit its block before any byte is read. The datum is emptied,
    // so that the caller doesn't go on with an old value.
    if (string && text.length > DSGetHandleSize(string) - kLStrHeader) {
        EmptyDatum(type, datum);
        return kFlattenedDataErr;
    }
    // sizesIncluded isn't passed on, so this way must accept only types that have no sizes at
    // their start.
    const uint32_t read = datum ? UnflattenPlain(type, text.data, text.length, datum, version, order) : 0;
    if (!read)
        return UnflattenByStream(text, type, datum, context, version, sizesIncluded, order, remaining, asView, setReaderOption ? 2 : 0);
    return remaining ? KeepRemaining(text, text.length - read, remaining, asView) : kNoErr;
}

MgErr UnFlattenFromLStr(OrNull<LStrHandle> string, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context, uint32_t version,
                        Bool32 sizesIncluded, const Endianizer* order, OrNull<void*> remaining, Bool32 asView)
{
    return UnFlattenFromLStrCore(string, type, datum, context, version, sizesIncluded, order, remaining, asView, true);
}
