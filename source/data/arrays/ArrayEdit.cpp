/*
 * Fills, reshapes, inserts into and deletes from arrays whose block begins with one 32-bit size
 * per dimension, followed by the elements, the last dimension running fastest. Reshaping builds a
 * complete new block through NewArray and only then gives up the old one, whereas insertion and
 * deletion shift bytes, using Slices to find the parts. Elements that own other data are either
 * copied one by one or moved as bytes. After a move, just one of the two places may be released,
 * and the order of many steps below depends on that.
 */
#include "data/arrays/ArrayEdit.h"
#include "core/DebugStream.h"
#include "core/ExportedInline.h"
#include "core/memory/HandleData.h"
#include "core/memory/MemoryManager.h"
#include "data/arrays/ArrayResize.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <cstring>

static ArrayBlock BlockOf(const TDR& element, int32_t dimensions) { return ArrayBlock(element.GetTDImpPtr().Get(), dimensions); }

namespace {
struct NewSizes {
    // Overwrites the caller's sizes, setting negative ones to 0, so that the same numbers can
    // later be copied into the block. Sizes 3 and -1 become 3 and 0: any is true, count is 0.
    NewSizes(int32_t* sizes, int32_t dimensions)
    {
        std::transform(sizes, sizes + dimensions, sizes, [](int32_t size) { return std::max(size, 0); });
        any = std::any_of(sizes, sizes + dimensions, std::identity());
        count = NArrayElts(dimensions, sizes, &tooMany);
    }
    bool any;  // whether any size isn't 0; an empty array may have such sizes, too
    int32_t count, tooMany;
};
}

// From one value

template <class T> static void FillWith(uint8_t* first, const void* value, uint32_t count)
{
    std::fill_n(reinterpret_cast<T*>(first), count, *static_cast<const T*>(value));
}

// Needs a size and a count of at least 1, which Fill ensures: the general path divides by size and
// writes the first element without looking at the count.
static void FillPlain(uint8_t* first, const void* value, uint32_t size, uint32_t count)
{
    const uintptr_t addresses = reinterpret_cast<uintptr_t>(first) | reinterpret_cast<uintptr_t>(value);
    if (size == 1)
        return FillWith<uint8_t>(first, value, count);
    if (size == 4 && addresses % 4 == 0)
        return FillWith<uint32_t>(first, value, count);
    if (size == 8 && addresses % 8 == 0)
        return FillWith<double>(first, value, count);  // for all values of 8 bytes: the processor stores a double at once
    const uint32_t end = size * count, piece = std::max(8192 / size * size, size);  // copies pieces that remain in the cache
    MoveBlock(value, first, size);
    // Copies what is already filled, so the filled part doubles until a piece reaches its limit.
    // Five elements of 12 bytes: 12 bytes go to offset 12, 24 to offset 24 and the last 12 to
    // offset 48. The lengths are multiples of size, so each copy begins with a whole element.
    for (uint32_t done = size, next; done < end; done += next) {
        next = std::min({done, end - done, piece});
        MoveBlock(first, first + done, next);
    }
}

static MgErr Fill(const TDR& valueTD, const void* value, const TDR& element, uint8_t* first, uint32_t count)
{
    const uint32_t size = element.DataSize();
    if (!count || !size)
        return kNoErr;
    if (!element.DataShapeOne())
        return FillPlain(first, value, size, count), kNoErr;
    // Elements that own data need a copy each, or they would share it. A failure stops the loop;
    // InitArray returns the error and leaves the array with its new sizes.
    for (uint32_t i = 0; i < count; i++)
        if (const MgErr err = valueTD.IsSubType() ? valueTD.CopyDataConvert(element, value, first + i * size, 0)
                                                  : element.CopyData(value, first + i * size, nullptr, 0))
            return err;
    return kNoErr;
}

static MgErr MakeRoom(const ArrayBlock& block, UHandle* array, uint32_t count, bool keep)
{
    if (!block.Fits(count))
        return kMemErr;
    // With keep, an empty array such as 3 by 0 still gets a block, since its sizes are stored
    // there. Otherwise the caller's handle becomes null, so that it doesn't refer to the disposed
    // block.
    if (!count && !keep)
        return DSDisposeHandle(std::exchange(*array, nullptr));
    return DSSetHandleSizeOrNewHandle(array, block.BlockSize(count));
}

MgErr InitArray(const DSTM* map, int32_t valueTmi, OrNull<const void*> value, UHandle* array, int32_t dimensions, int32_t* sizes)
{
    // A negative count asks only for the room: -2 sizes a block for two dimensions and stores the
    // sizes, but value isn't read and the elements aren't filled.
    const bool onlyRoom = dimensions < 0;
    dimensions = std::abs(dimensions);
    if (!IsDimensionCount(dimensions))
        return kArgErr;
    const NewSizes wanted(sizes, dimensions);
    if (wanted.tooMany)
        return kMemErr;
    const TDR& valueTD = map->GetTME(valueTmi).GetTD();
    const TDR element = valueTD.IsSubStringOnly() ? GetStringTD() : valueTD;  // arrays can't hold views
    const ArrayBlock block = BlockOf(element, dimensions);
    const MgErr err = onlyRoom ? MakeRoom(block, array, wanted.count, wanted.any)
                               : SetArraySizeFromTDR(element, dimensions, array, wanted.count, wanted.any);
    if (err || !*array)
        return err;
    MoveBlock(sizes, **array, 4 * dimensions);
    return onlyRoom ? kNoErr : Fill(valueTD, value, element, block.At(*array, 0), wanted.count);
}

// Resizes the array in a new block, so that a failure leaves the old one unchanged.

static void ReleaseElts(const ArrayBlock& block, UHandle array, uint32_t from, uint32_t to)
{
    if (from < to)
        (void)ReleaseData(*block.td, block.At(array, from), to - from);
}

static MgErr InflateElts(const ArrayBlock& block, UHandle array, uint32_t from, uint32_t to)
{
    if (!block.holdHandles && !EltNeedsInflate(TDR(block.td)))
        return kNoErr;
    // If this fails partway, the whole range is released. NewArray zeroed the memory before, so
    // the release finds zeros where nothing was set up.
    const MgErr err = InflateElements(*block.td, block.At(array, from), to - from, kForNewDatum);
    if (err)
        ReleaseElts(block, array, from, to);
    return err;
}

// Makes an array. take(first element) fills the first `taken` elements, whose memory is zeroed. All other
// elements get their default value.
template <class Take>
static MgErr NewArray(const ArrayBlock& block, const int32_t* sizes, int32_t dimensions, uint32_t taken, uint32_t count, UHandle* array, Take take)
{
    *array = DSNewHClr(block.BlockSize(count));
    if (!*array)
        return kMemErr;
    MoveBlock(sizes, **array, 4 * dimensions);
    // The default values come first because they can fail. Once an in-place reshape has moved
    // elements in take, nothing may fail any more: the release below would free data that the old
    // array still refers to.
    MgErr err = InflateElts(block, *array, taken, count);
    if (!err) {
        err = take(block.At(*array, 0));
        if (err)
            ReleaseElts(block, *array, 0, count);
    }
    if (err)
        DSDisposeHandle(std::exchange(*array, nullptr));
    return err;
}

static uint32_t CountIn(OrNull<UHandle> array, int32_t dimensions, int32_t* tooMany)
{
    *tooMany = 0;
    return array ? NArrayElts(dimensions, SizesIn(array), tooMany) : 0;
}

static MgErr Dispose(const ArrayBlock& block, OrNull<UHandle> array, uint32_t from, uint32_t count)
{
    if (array)
        ReleaseElts(block, array, from, count);
    return DSDisposeHandle(array);
}

static MgErr CopyElts(const ArrayBlock& block, const uint8_t* from, uint8_t* to, uint32_t count)
{
    if (!block.holdHandles)
        return MoveBlock(from, to, count * block.size), kNoErr;
    MgErr err = kNoErr;
    for (uint32_t i = 0; !err && i < count; i++)
        err = block.td->CopyData(from + i * block.size, to + i * block.size, 0, nullptr);
    return err;
}

// Keeps the elements in storage order, not at their row and column: elements 0 to 5 of a 2 by 3
// array, reshaped to 2 by 2, give the rows 0, 1 and 2, 3. If more are wanted than the source has,
// the rest get default values. If source and destination hold the same handle, elements are moved
// instead of copied.
MgErr ReshapeArrayTDR(const TDR& element, OrNull<UHandle*> source, UHandle* destination, int32_t sourceDimensions, int32_t dimensions,
                      int32_t* sizes)
{
    if (!destination || !IsDimensionCount(sourceDimensions) || !IsDimensionCount(dimensions))
        return kArgErr;
    const UHandle from = source ? *source : nullptr, old = *destination;
    const bool inPlace = from && from == old;
    const ArrayBlock sourceBlock = BlockOf(element, sourceDimensions), block = BlockOf(element, dimensions);
    const NewSizes wanted(sizes, dimensions);
    int32_t tooManyInSource, tooManyInOld;
    const uint32_t available = CountIn(from, sourceDimensions, &tooManyInSource);
    // In place, the old array still has the source's number of dimensions. Reading its sizes with
    // the new number would take elements for sizes or miss a size.
    const uint32_t oldCount = CountIn(old, inPlace ? sourceDimensions : dimensions, &tooManyInOld);
    if (wanted.tooMany || tooManyInSource || tooManyInOld || !block.Fits(wanted.count))
        return kMemErr;
    const uint32_t taken = std::min<uint32_t>(available, wanted.count);
    UHandle array = nullptr;
    if (wanted.count) {
        const MgErr err = NewArray(block, sizes, dimensions, taken, wanted.count, &array, [&](uint8_t* first) -> MgErr {
            if (!inPlace)
                return taken ? CopyElts(block, sourceBlock.At(from, 0), first, taken) : kNoErr;
            return MoveBlock(sourceBlock.At(from, 0), first, taken * block.size), kNoErr;
        });
        if (err)
            return err;
    }
    *destination = array;
    // In place, the new block has taken over the first elements, so releasing starts behind them:
    // going from 6 elements to 4, only elements 4 and 5 are released. Otherwise the destination's
    // old array is released completely.
    return Dispose(inPlace ? sourceBlock : block, old, inPlace ? taken : 0, oldCount);
}

MgErr ReshapeArray(const DSTM* map, int32_t elementTmi, OrNull<UHandle*> source, UHandle* destination, int32_t sourceDimensions,
                   int32_t dimensions, int32_t* sizes)
{
    return ReshapeArrayTDR(map->GetTME(elementTmi).GetTD(), source, destination, sourceDimensions, dimensions, sizes);
}

namespace {
// Copies elements of a view, one row after the other, until there are enough.
struct Gathering {
    const ArrayBlock& block;
    const StridedDimension* view;
    int32_t dimensions;
    uint8_t* next;
    uint32_t left;

    // Goes one dimension deeper per call and copies an element at the innermost level, so the last
    // dimension runs fastest. left ends the loops of all levels: for a 2 by 3 view and 4 elements,
    // it takes the first row and one element of the second.
    MgErr Gather(const uint8_t* from, int32_t dimension)
    {
        if (dimension == dimensions) {
            const MgErr err = CopyElts(block, from, next, 1);
            next += block.size;
            left--;
            return err;
        }
        MgErr err = kNoErr;
        for (int32_t i = 0; !err && left && i < view[dimension].size; i++)
            err = Gather(from + i * view[dimension].stride, dimension + 1);
        return err;
    }
};
}

MgErr ReshapeSubArray(const DSTM* map, int32_t elementTmi, const SubArray* source, UHandle* destination, int32_t sourceDimensions,
                      int32_t dimensions, int32_t* sizes)
{
    if (!source || !destination) {
        DBG_REPORT(kDWarnInternal, "ReshapeSubArray: sp=" << static_cast<const void*>(source) << ", dp=" << static_cast<const void*>(destination));
        return kArgErr;
    }
    if (!IsDimensionCount(sourceDimensions) || !IsDimensionCount(dimensions))
        return kArgErr;
    const ArrayBlock block = BlockOf(map->GetTME(elementTmi).GetTD(), dimensions);
    const NewSizes wanted(sizes, dimensions);
    int32_t tooManyInSource = 0, tooManyInOld;
    const uint32_t available = source->dataPtr ? NSubArrayElts(sourceDimensions, source->dimensions, &tooManyInSource) : 0;
    const uint32_t oldCount = CountIn(*destination, dimensions, &tooManyInOld);
    if (wanted.tooMany || tooManyInSource || tooManyInOld || !block.Fits(wanted.count))
        return kMemErr;
    const uint32_t taken = std::min<uint32_t>(available, wanted.count);
    UHandle array = nullptr;
    if (wanted.any) {
        const MgErr err = NewArray(block, sizes, dimensions, taken, wanted.count, &array, [&](uint8_t* first) {
            return taken ? Gathering{block, source->dimensions, sourceDimensions, first, taken}.Gather(source->dataPtr, 0) : kNoErr;
        });
        if (err)
            return err;
    }
    // The old array goes last, so a view into it can still be read while NewArray copies its
    // elements.
    return Dispose(block, std::exchange(*destination, array), 0, oldCount);
}

// Inserting and deleting

namespace {
// An array, cut along one dimension into blocks of consecutive slices.
struct Slices {
    // Sizes 2, 3 and 4, cut along dimension 1 with 8-byte elements, give 2 blocks of 3 slices,
    // each 4 * 8 = 32 bytes. The size of the cut dimension itself goes into unused, as count
    // already holds it.
    Slices(const int32_t* sizes, int32_t dimensions, int32_t dimension, int32_t eltSize) : count(sizes[dimension]), size(eltSize)
    {
        for (int32_t i = 0; i < dimensions; i++)
            (i < dimension ? blocks : i > dimension ? size : unused) *= sizes[i];
    }
    uint32_t blocks = 1, count, size;

private:
    uint32_t unused = 1;
};
}

static bool IsDimensionOf(int32_t dimension, int32_t dimensions)
{
    return IsDimensionCount(dimensions) && dimension >= 0 && dimension < dimensions;
}

// Enlarges the block first and then spreads the elements out in place, as bytes. The new elements
// are left as zero bytes. A null array counts as one whose sizes are all 0, so position must be 0
// for it. Errors are returned before any element is moved.
MgErr InsertSlices(UHandle* array, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position, int32_t count)
{
    if (!array || !IsDimensionOf(dimension, dimensions) || count < 1 || position < 0)
        return kArgErr;
    int32_t sizes[kMaxDimensions];
    if (*array)
        MoveBlock(SizesIn(*array), sizes, 4 * dimensions);
    else
        ClearMem(sizes, 4 * dimensions);
    if (position > sizes[dimension])
        return kArgErr;
    const Slices old(sizes, dimensions, dimension, eltSize);
    if (count > INT32_MAX - sizes[dimension])
        return kMemErr;
    sizes[dimension] += count;
    int32_t tooMany;
    const uint32_t newCount = NArrayElts(dimensions, sizes, &tooMany);
    // Keeps the elements below 2^30 bytes, so that the 32-bit products can't wrap; with 8-byte
    // elements, 2^27 of them are already too many. eltSize is tested first because of the
    // division.
    if (tooMany || (eltSize && newCount >= 0x40000000u / eltSize))
        return kMemErr;
    const uint32_t size = headerSize + newCount * eltSize;
    if (const MgErr err = *array ? DSSetHandleSize(*array, size) : DSResizeHandleClr(array, size))
        return err;

    // Begins with the last block, because the elements move towards the end.
    const uint32_t gap = count * old.size, head = position * old.size, tail = (old.count - position) * old.size;
    uint8_t* const first = **array + headerSize;
    for (uint32_t i = old.blocks; newCount && i-- > 0;) {
        const uint8_t* const from = first + i * (head + tail);
        uint8_t* const to = first + i * (head + gap + tail);
        // The tail goes first, because the new place of the head can overlap the old place of the
        // tail. Inserting a column at position 1 into a b / c d moves d from 3 to 5, c from 2 to
        // 3, then b from 1 to 2, which gives a 0 b / c 0 d.
        if (tail)
            MoveBlock(from + head, to + head + gap, tail);
        if (i)
            MoveBlock(from, to, head);
        ClearMem(to + head, gap);
    }
    MoveBlock(sizes, **array, 4 * dimensions);
    return kNoErr;
}

namespace {
// Receives the deleted elements.
struct DeletedPart {
    uint8_t* next = nullptr;  // null if the caller doesn't want them
    TDR element;              // used to release them if the caller doesn't want them; null if they hold nothing

    void Take(uint8_t* from, uint32_t size)
    {
        if (next) {
            MoveBlock(from, next, size);
            next += size;
        } else if (element.DataShapeOne()) {
            (void)ReleaseData(element, from, size / uint32_t(element.DataSize()));
        }
    }
};
}

static void ClampRange(int32_t size, int32_t* index, int32_t* length)
{
    // Adds in 64 bits, because index + length may not fit in 32. With size 5, index -1 and length
    // 3 become 0 and 2; index 4 and length 3 become 4 and 1. A range with nothing inside becomes 0
    // and 0.
    const int64_t end = std::min<int64_t>(int64_t(*index) + *length, size), start = std::max(*index, 0);
    *index = end > start ? start : 0;
    *length = end > start ? end - start : 0;
}

// Makes the array for deleted elements. Its sizes lack the dimension of which only one slice is taken. A
// bounded array gets its whole capacity at once; `capacity` is 0 for others.
static MgErr MakeDeletedArray(const int32_t* sizes, int32_t dimensions, int32_t dropped, uint32_t headerSize, uint32_t bytes, uint32_t capacity,
                              UHandle* array)
{
    if (!bytes && (!capacity || !*array))
        return DSDisposeHandle(std::exchange(*array, nullptr));
    if (capacity && *array && DSGetHandleSize(*array) < headerSize + bytes)
        return kArgErr;
    if (!capacity || !*array)  // filled with zeros, because a bounded array releases all elements up to its capacity
        if (const MgErr err = DSResizeHandleClr(array, headerSize + std::max(bytes, capacity)))
            return err;
    int32_t* to = SizesIn(*array);
    for (int32_t i = 0; i < dimensions; i++)
        if (i != dropped)
            *to++ = sizes[i];
    return kNoErr;
}

// Closes the gap of the deleted elements. If the type fixes the size, zeros are added at the end.
static void Compact(const Slices& slices, uint32_t index, uint32_t length, uint8_t* from, OrNull<uint8_t*> to, bool keepsSize, DeletedPart part)
{
    const uint32_t head = index * slices.size, gap = length * slices.size, tail = slices.count * slices.size - head - gap;
    for (uint32_t i = 0; i < slices.blocks; i++, from += head + gap + tail) {
        if (to)
            MoveBlock(from, to, head);
        // Must come before the tail is moved: if the output is the source itself, the tail can
        // land on the deleted elements. Deleting column 1 of a b c / d e f moves c to 1, then d to
        // 2 and f to 3.
        part.Take(from + head, gap);
        if (!to)
            continue;
        MoveBlock(from + head + gap, to + head, tail);
        to += head + tail;
        if (keepsSize) {
            ClearMem(to, gap);
            to += gap;
        }
    }
}

// Stores the new size after elements were deleted, and shrinks the block unless the type fixes its size.
static MgErr FinishOutput(const int32_t* sizes, int32_t dimensions, int32_t eltSize, int32_t headerSize, const TDRArrayBase& type, bool isFixed,
                          UHandle* array)
{
    for (int32_t i = 0; i < dimensions; i++)
        if (!type || !IsFixedSize(type.GetDimSize(i)))
            SizesIn(*array)[i] = sizes[i];
    sizes = SizesIn(*array);
    const uint32_t bytes = NArrayElts(dimensions, sizes, nullptr) * eltSize, room = DSGetHandleSize(*array) - headerSize;
    if (isFixed) {  // the elements behind the end were moved, so clear their old places: they must not be released twice
        if (bytes < room)
            ClearMem(**array + headerSize + bytes, room - bytes);
        return kNoErr;
    }
    // Only an array whose sizes are all 0 loses its block; 3 by 0 keeps it. The elements cut off
    // were moved or taken before, so they aren't released here.
    if (std::all_of(sizes, sizes + dimensions, [](int32_t size) { return size == 0; }))
        return DSDisposeHandle(std::exchange(*array, nullptr));
    return DSSetHSzClr(*array, headerSize + bytes);
}

MgErr DeleteFromArray(UHandle* filledSource, int32_t arrayIndexOrNone, OrNull<UHandle*> output, uint32_t dimensionCounts, int32_t eltSize,
                      int32_t headerSize, int32_t dimension, int32_t index, int32_t length, int32_t deletedHeaderSize, OrNull<void*> deleted,
                      const DSTM* map, int32_t outputIndexOrNone)
{
    // The upper 16 bits count the array's dimensions and the lower ones those of the deleted part:
    // 0x00020001 takes a single row or column out of a 2D array.
    const int32_t dimensions = dimensionCounts >> 16, deletedDimensions = deleted ? dimensionCounts & 0xFFFF : dimensions;
    if (!map || outputIndexOrNone < -1 || !filledSource || !*filledSource || !IsDimensionOf(dimension, dimensions) || !SizesIn(*filledSource)[0])
        return kArgErr;
    int32_t sizes[kMaxDimensions], tooMany;
    std::copy_n(SizesIn(*filledSource), dimensions, sizes);
    ClampRange(sizes[dimension], &index, &length);
    const bool isSlice = deletedDimensions == dimensions - 1;
    if (NArrayElts(dimensions, sizes, &tooMany), tooMany || (!isSlice && deletedDimensions != dimensions) || (isSlice && length > 1))
        return kArgErr;
    const TDRArrayBase outputTD(outputIndexOrNone >= 0 ? map->GetTME(outputIndexOrNone).GetTD() : TDR());
    const int32_t capacity = outputTD ? GetFixedArrayEltCount(outputTD) : kVariableSize;
    const bool isFixed = capacity != kVariableSize;
    const bool keepsSize = outputTD && IsFixedSize(outputTD.GetDimSize(dimension));
    const Slices slices(sizes, dimensions, dimension, eltSize);
    const uint32_t deletedBytes = slices.blocks * length * slices.size,
                   keptBytes = slices.blocks * (slices.count - (keepsSize ? 0 : length)) * slices.size;
    const bool hasOutput = output && *output;
    // The output isn't enlarged here, so it must already have room for what is kept. Without a
    // header, deleted is room for a single element.
    if ((hasOutput && DSGetHandleSize(*output) < headerSize + keptBytes) || (deleted && !deletedHeaderSize && int32_t(deletedBytes) > eltSize))
        return kArgErr;

    DeletedPart part{static_cast<uint8_t*>(deleted), arrayIndexOrNone >= 0 ? TDRArrayBase(map->GetTME(arrayIndexOrNone).GetTD()).GetEltTD() : TDR()};
    if (deleted && deletedHeaderSize) {
        auto* const array = static_cast<UHandle*>(deleted);
        int32_t deletedSizes[kMaxDimensions];
        std::copy_n(sizes, dimensions, deletedSizes);
        deletedSizes[dimension] = length;
        // At least one element, because a capacity of 0 would mark the array as unbounded.
        if (const MgErr err = MakeDeletedArray(deletedSizes, dimensions, isSlice ? dimension : -1, deletedHeaderSize, deletedBytes,
                                               isFixed ? std::max(DeclaredCapacity(capacity), 1) * eltSize : 0, array))
            return err;
        part.next = *array ? **array + deletedHeaderSize : nullptr;
    }
    // With an empty range and the source as output, everything is in place already. A separate
    // output gets the kept elements as bytes, not as copies, so source and output must not both
    // release them.
    if (length || (hasOutput && *output != *filledSource))
        Compact(slices, index, length, *filledSource ? **filledSource + headerSize : nullptr, hasOutput ? **output + headerSize : nullptr, keepsSize, part);
    sizes[dimension] -= keepsSize ? 0 : length;
    const MgErr err = hasOutput ? FinishOutput(sizes, dimensions, eltSize, headerSize, outputTD, isFixed, output) : kNoErr;
    // A deleted part without dimensions has no size that could show it is empty, so an empty range
    // is reported as an error there, after the output has been finished.
    return err || length || deletedDimensions ? err : kArgErr;
}

// A single variable dimension makes the whole result kVariableSize. Otherwise the capacities are
// multiplied: 3 by 4 gives FixedSize(12) if both dimensions are fixed, but plain 12 if one is only
// bounded. INT32_MIN means that the product is too large.
int32_t GetFixedArrayEltCount(const TDR& array)
{
    const TDRArrayBase td(array);
    if (!td)
        DBG_REPORT(kDWarn, "Bad array");
    bool allFixed = td.GetNumDims() > 0;
    int32_t sizes[kMaxDimensions];
    for (uint32_t i = 0; i < td.GetNumDims(); i++) {
        if (td.GetDimSize(i) == kVariableSize)
            return kVariableSize;
        allFixed &= IsFixedSize(td.GetDimSize(i));
        sizes[i] = DeclaredCapacity(td.GetDimSize(i));
    }
    int32_t tooMany;
    const int32_t count = NArrayElts(td.GetNumDims(), sizes, &tooMany);
    return tooMany ? INT32_MIN : count && allFixed ? FixedSize(count) : count;
}

// External code calls these by name, too.
[[gnu::used]] static const ExportedInline kExported[] = {
    FlatVectorResize, LStrHandleResize, InsertIntoArray,
};
