/*
 * Manages the memory of array data. A datum is a slot with a handle to one block, which holds one
 * int32 size per dimension, followed by the elements at an aligned offset that ArrayBlock
 * computes. GetCapacity decides how a method proceeds: variable arrays resize their block to the
 * sizes they take, while bounded and fixed ones keep a block for their full capacity and change
 * only the sizes in it. Reading checks the sizes from the input before it takes memory for them,
 * and then fills the block. Writing and conversion describe the block as StridedData instead.
 */
#include "types/kinds/containers/TDArray.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/DataContent.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/numbers/PlainWord.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include <algorithm>

static UHandle& Slot(void* datum) { return *static_cast<UHandle*>(datum); }
static UHandle Slot(const void* datum) { return *static_cast<const UHandle*>(datum); }
// Points into the block itself, so it must be fetched again after a call that may resize the
// array.
static int32_t* Sizes(UHandle array) { return reinterpret_cast<int32_t*>(*array); }

// The default value: null for a variable array. Bounded and fixed arrays have memory for all elements from the start.

void TDArrayImp::StoreDefaultSizes(UHandle array) const
{
    // A fixed dimension of 3 and a bounded one of up to 5 get the sizes 3 and 0: no element counts
    // as in use yet, although there is room for 15.
    std::ranges::transform(GetDims(), Sizes(array), [](int32_t declared) { return IsFixedSize(declared) ? DeclaredCapacity(declared) : 0; });
}

// Gives a datum its default value. With `keep`, an existing block stays as it is, a missing one is
// allocated, and only the elements that the stored sizes count are inflated, not the whole
// capacity.
MgErr TDArrayImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    if (!keep)
        ClearDatumIfRequested(datum, this, clear);
    const ArrayBlock elts(*this);
    const ArrayCapacity capacity = GetCapacity();
    if (capacity.kind == ArrayCapacity::kTooLarge || !elts.Fits(capacity.count))
        return kMemErr;
    if (!keep && IsNullByDefault())
        return kNoErr;
    UHandle& array = Slot(datum);
    if (!keep || !array) {
        array = DSNewHClr(elts.BlockSize(capacity.count));
        if (!array)
            return kMemErr;
        StoreDefaultSizes(array);
    }
    // The allocation cleared the block, and zeros are the default value of elements without
    // handles.
    if (!elts.holdHandles)
        return kNoErr;
    return InflateElements(*elts.td, elts.At(array, 0), keep ? NArrayElts(NumDims(), Sizes(array), nullptr) : capacity.count, keep);
}

// Resets an array in place. If the type has a capacity, the block is reused and must exist
// already; otherwise it is released and the datum starts anew.
MgErr TDArrayImp::ResetToDefaultData(void* datum) const
{
    if (!datum)
        return kArgErr;
    const ArrayBlock elts(*this);
    const ArrayCapacity capacity = GetCapacity();
    if (capacity.kind == ArrayCapacity::kTooLarge || !elts.Fits(capacity.count))
        return kMemErr;
    UHandle& array = Slot(datum);
    if (!capacity.count) {
        // DeflateData ignores a datum that isn't before its end, so the end passed here is one
        // slot further.
        DeflateData(datum, &array + 1, true);
        return InflateDefData(datum, kForNewDatum, kIsClear);
    }
    if (!array) {
        DBG_REPORT(kDWarn, "ResetToDefaultArrayData?");
        return kArgErr;
    }
    // Every element of the capacity is reset below, not only those in use, so the block must have
    // room for all of them.
    if (!elts.HasRoomFor(array, capacity.count))
        return kMemErr;
    StoreDefaultSizes(array);
    if (!elts.holdHandles)
        ClearMem(elts.At(array, 0), capacity.count * elts.size);
    MgErr err = kNoErr;
    // Elements with handles reset themselves one by one, since clearing their memory would lose
    // the handles they own. The first error ends the loop.
    for (int32_t i = 0; elts.holdHandles && i < capacity.count && !err; i++)
        err = elts.td->ResetToDefaultData(elts.At(array, i));
    return err;
}

// Release

// Empties an array that keeps its handle. Returns the size of the memory that it keeps.
static int32_t EmptyBlock(UHandle array, const ArrayBlock& elts, ArrayCapacity::Kind kind)
{
    const uint32_t size = DSGetHandleSize(array);
    // The sizes of a fixed array stay valid when it is emptied, so only the bytes after them are
    // cleared.
    if (kind == ArrayCapacity::kFixed)
        ClearMem(elts.At(array, 0), size - elts.offset);
    if (kind == ArrayCapacity::kFixed || kind == ArrayCapacity::kBounded)
        return size;
    ClearMem(*array, elts.offset);
    // A variable array shrinks to its sizes, which are now 0. If that fails, the block still has
    // its former size, which is then the amount kept.
    return DSSetHandleSize(array, elts.offset) ? size : elts.offset;
}

// Limits `count` to what the block can hold: programs may have overwritten the sizes in the array.
static int32_t CountWithin(uint32_t blockSize, const ArrayBlock& elts, int32_t count)
{
    // With a block of 20 bytes, an offset of 4 and elements of 4 bytes there is room for 4, so a
    // count of 10 becomes 4. As an unsigned number, a negative count is huge and is limited in the
    // same way. The element size must not be 0.
    const uint32_t room = blockSize > elts.offset ? (blockSize - elts.offset) / elts.size : 0;
    return int32_t(std::min(uint32_t(count), room));
}

// Releases what the elements own, then the block, and returns the number of bytes released. With
// `dispose` the handle goes too and the slot becomes null; otherwise an empty array remains, and
// the bytes it keeps are subtracted.
int32_t TDArrayImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    if (!datum || datum >= datumEnd || !Slot(datum))
        return 0;
    UHandle& array = Slot(datum);
    const ArrayBlock elts(*this);
    const ArrayCapacity capacity = GetCapacity();
    const uint32_t blockSize = DSGetHandleSize(array);
    int32_t released = 0;
    if (elts.holdHandles && blockSize) {  // 0 if `array` isn't a valid handle
        int32_t overflow;
        int32_t count = NArrayElts(NumDims(), Sizes(array), &overflow);
        if (overflow) {
            DBG_REPORT(kDWarn, "Allocated array too large, ne = " << uint32_t(count));
            return 0;
        }
        // TakeSizesIntoRoom can lower the sizes without releasing the elements beyond them. Those
        // may still own handles, which would leak if only the current count were released.
        if (capacity.kind == ArrayCapacity::kBounded && elts.HasRoomFor(array, capacity.count))
            count = capacity.count;  // includes elements that aren't in use
        released += ReleaseData(*elts.td, elts.At(array, 0), uint32_t(CountWithin(blockSize, elts, count)));
    }
    released += int32_t(blockSize);
    if (!dispose) {
        const int32_t kept = EmptyBlock(array, elts, capacity.kind);
        if (capacity.kind != ArrayCapacity::kFixed)
            StoreDefaultSizes(array);
        return released - kept;
    }
    // The slot is null before the handle is disposed of, so it never refers to a released block.
    DSDisposeHandle(std::exchange(array, nullptr));
    return released;
}

// Gives back memory that the array can do without. Only a variable array whose elements needn't be
// kept loses its block; in other cases the block stays and the elements in use shrink themselves.
int32_t TDArrayImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    UHandle& array = Slot(datum);
    if (!array)
        return 0;
    const bool isVariable = GetDimSize(0) == kVariableSize;
    if (isVariable && !keepElements) {
        const int32_t released = DeflateData(datum, &array + 1, true);
        return released ? released + 4 : 0;  // 4 more for the handle itself
    }
    const ArrayBlock elts(*this);
    int32_t released = 0;
    if (elts.holdHandles) {
        int32_t overflow;
        const int32_t count = NArrayElts(NumDims(), Sizes(array), &overflow);
        if (overflow) {
            DBG_REPORT(kDWarn, "allocated array too large");
            return 0;
        }
        // The start of the next element serves as the end of this one.
        for (int32_t i = 0; i < count; i++)
            released += elts.td->ShrinkData(elts.At(array, i), elts.At(array, i + 1), keepElements);
    }
    // Variable arrays have returned above, so this concerns a bounded first dimension. The array
    // becomes empty but keeps its memory.
    if (!keepElements && !IsFixedSize(GetDimSize(0)))
        StoreDefaultSizes(array);
    return released;
}

// Verification

int32_t TDArrayImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    const UHandle array = Slot(datum);
    if (!array)
        return 0;
    const ArrayBlock elts(*this);
    // The sizes may be read only after this check, because a shorter block would end before them.
    if (!DSIsValidHandle(array) || DSGetHandleSize(array) < 4 * NumDims())
        return ReportProblem(kArrayBadHandle, datum, 0);
    int32_t overflow;  // old booleans are packed, so the words that hold them are counted
    const int32_t count = (elts.td->IsBoolU16() ? NPackedBoolWords : NArrayElts)(NumDims(), Sizes(array), &overflow);
    // Elements can't be visited if this fails, so it returns at once, whereas the problems found
    // later are collected. An empty array may have a block that ends before the offset of the
    // elements.
    if (overflow || !elts.Fits(count) || (count && DSGetHandleSize(array) < elts.BlockSize(count)))
        return ReportProblem(kArrayBadHandle, datum, 0);

    ArrayProblems problems = kArrayIsSound;
    const ArrayCapacity capacity = GetCapacity();
    if (capacity.kind != ArrayCapacity::kVariable && NArrayElts(NumDims(), Sizes(array), nullptr) != capacity.count)
        problems |= kArrayWrongCount;
    if (capacity.kind == ArrayCapacity::kBounded)
        problems |= kArrayNotBounded;
    int32_t at = elts.offset, bad = 0;
    // Stops at the first bad element, so that `at` is its offset from the start of the block when
    // the problem is reported.
    for (int32_t i = 0; elts.holdHandles && i < count && !bad; i++) {
        at = elts.offset + i * elts.size;
        bad = elts.td->VerifyData(*array + at, context);
    }
    problems |= ArrayProblems(bad);
    return problems ? ReportProblem(problems, datum, at) : 0;
}

// Flattened data

int32_t TDArrayImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return datum ? FlatSizeOfStrided(writer, StridedData(*this, datum)) : FlatSizeOfArrayType(writer, *this);
}

bool TDArrayImp::IsFlatDataFixedSize() const
{
    // The flat size of other arrays changes with their current sizes. A fixed array still depends
    // on its elements.
    return GetCapacity().kind == ArrayCapacity::kFixed && ArrayBlock(*this).td->IsFlatDataFixedSize();
}

void TDArrayImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const { WriteStrided(writer, StridedData(*this, datum)); }

void TDArrayImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    reader->SetError(CodeOf([&] { return ReadArray(reader, static_cast<UHandle*>(datum)); }));
}

// Returns true if the rest of the input can hold `count` elements. The check takes time, so it is left out for small counts.
static bool InputCanHold(JQDataReader* reader, const TDImp* element, const int32_t* sizes, int32_t dimensions, int32_t count)
{
    constexpr int32_t kSmallEnough = 0x20000;
    // Elements without data take up no input, so the length of the input says nothing about their
    // count.
    if (count <= kSmallEnough || element->DataSizeCore(nullptr) == 0)
        return true;
    const uint64_t left = reader->GetBuffer()->GetSize() - reader->GetBuffer()->GetBytesRead();
    if (PacksBooleans(reader, element))
        return left >= 2ull * NPackedBoolWords(dimensions, sizes, nullptr);
    if (HoldsClasses(*element))
        return left >= uint64_t(count) * kShortestClassValue;
    PreflightOutputBuf buffer;
    JQDataWriter writer(&buffer, reader->GetVersion(), reader->GetEndianizer());
    // The product is computed in 64 bits so that it can't overflow: 300,000 elements of 4 bytes
    // need 1,200,000 bytes. The size can be 0, or -1 for an array type that is too large, so at
    // least one byte is assumed.
    return left >= uint64_t(count) * std::max(element->FlatDataSize(&writer, nullptr), 1);
}

// The highest bit of a word is the first boolean. A row of 20 takes two words: 16 bits of the
// first and the top 4 of the second, whose other bits are ignored. `rowLength` must be above 0 or
// the outer loop wouldn't end; ReadArray ensures this by handling empty arrays before.
static void ReadPackedBooleans(JQDataReader* reader, uint8_t* bytes, int32_t count, int32_t rowLength)
{
    for (int32_t row = 0; row < count; row += rowLength)
        for (int32_t i = 0; i < rowLength; i += 16) {
            const uint16_t word = reader->ReadU16();
            for (int32_t bit = 0; bit < std::min(16, rowLength - i); bit++)
                bytes[row + i + bit] = word >> (15 - bit) & 1;
        }
}

MgErr TDArrayImp::ReadArray(JQDataReader* reader, OrNull<UHandle*> slot) const
{
    int32_t sizes[kMaxDimensions];
    const int32_t dimensions = NumDims();
    for (int32_t i = 0; i < dimensions; i++)
        sizes[i] = reader->ReadI32();
    if (const MgErr err = reader->GetError())
        return err;
    int32_t overflow;
    const int32_t count = NArrayElts(dimensions, sizes, &overflow);
    // Two negative sizes can have a positive product, as -2 and -3 give 6, so the count alone
    // doesn't reveal them.
    const bool negative = std::any_of(sizes, sizes + dimensions, [](int32_t size) { return size < 0; });
    const TDImp* const element = ArrayBlock(*this).td;
    // This comes before any allocation, so that damaged sizes can't request memory for elements
    // that the input doesn't have.
    if (overflow || negative || !InputCanHold(reader, element, sizes, dimensions, count))
        return kFlattenedDataErr;
    // Without dimensions there is no last size to serve as the row length.
    if (!count || !dimensions || !PacksBooleans(reader, element))
        return ReadElements(reader, slot, sizes, count);

    // Old versions packed the booleans into words. They are unpacked into a buffer, and then read like those of newer versions.
    std::vector<uint8_t> booleans(count);
    ReadPackedBooleans(reader, booleans.data(), count, sizes[dimensions - 1]);
    if (const MgErr err = reader->GetError())
        return err;
    MemInputBuf buffer(booleans.data(), count);
    // With a version just above the last one that packs, PacksBooleans returns false for this
    // reader, and each boolean is read from one byte.
    JQDataReader unpacked(&buffer, kLastBooleanU16Version + 1, reader->GetContext(), reader->GetEndianizer(), reader->GetOptions());
    // An error in `unpacked` isn't set in `reader`. It has to be returned, so that ReadDatum can
    // set it there.
    return ReadElements(&unpacked, slot, sizes, count);
}

// Sets the sizes of a bounded or fixed array, limited to the declared ones. Memory for all elements exists already. An array
// without elements can have sizes, too.
MgErr TDArrayImp::TakeSizesIntoRoom(const int32_t* sizes, UHandle* array) const
{
    const ArrayCapacity capacity = GetCapacity();
    if (!*array && !IsNullByDefault())
        if (const MgErr err = InflateDefData(array, kForNewDatum, kClearsFirst))
            return err;
    if (capacity.kind == ArrayCapacity::kTooLarge || !ArrayBlock(*this).HasRoomFor(*array, capacity.count))
        return kMemErr;
    for (uint32_t i = 0; *array && i < NumDims(); i++) {
        int32_t& size = Sizes(*array)[i];
        const int32_t limit = DeclaredCapacity(GetDimSize(i)), former = size;
        // With a bound of 5, a size of 8 becomes 5 and a size of 3 stays 3. A fixed dimension of 5
        // becomes 5 in both cases. Elements that fall outside the new sizes are neither released
        // nor cleared.
        size = IsFixedSize(GetDimSize(i)) ? limit : std::min(sizes[i], limit);
        if (IsFixedSize(GetDimSize(i)) && former != limit)
            DBG_REPORT(kDWarn, "fixed size array prealloc'd wrong?");
    }
    return kNoErr;
}

MgErr TDArrayImp::TakeSizes(const int32_t* sizes, UHandle* array) const
{
    return GetCapacity().kind == ArrayCapacity::kVariable ? SetArraySizes(this, NumDims(), array, sizes) : TakeSizesIntoRoom(sizes, array);
}

// Resizes an array whose elements are read next. They aren't given their default value first, since that can be large.
MgErr TDArrayImp::MakeRoomToRead(JQDataReader* reader, UHandle* array, const int32_t* sizes, int32_t count) const
{
    if (count && !reader->TakeRoomFor(*ArrayBlock(*this).td, count)) {
        reader->SetError(kFlattenedDataErr);
        return reader->GetError();
    }
    // The new elements have no valid value until they are read, so ReadElements must release the
    // array if reading fails.
    return SetArraySizes(this, NumDims(), array, sizes, ArrayBlock::kToBeRead) ? kCorruptErr : kNoErr;
}

// Reads the elements. Without a slot they are skipped.
MgErr TDArrayImp::ReadElements(JQDataReader* reader, OrNull<UHandle*> slot, const int32_t* sizes, int32_t count) const
{
    // The option makes bounded and fixed arrays take the sizes of the input, as variable ones do.
    const bool isVariable = (reader->GetOptions() & kReadAnySize) || GetCapacity().kind == ArrayCapacity::kVariable;
    if (slot && isVariable)
        if (const MgErr err = MakeRoomToRead(reader, slot, sizes, count))
            return err;
    if (slot && !isVariable) {
        // Must be noted before TakeSizesIntoRoom, which may allocate the block. ReadStrided uses
        // it to leave out defaults that are already there.
        const bool isNew = !*slot;
        if (const MgErr err = TakeSizesIntoRoom(sizes, slot))
            return err;
        // If the sizes differ, so do the positions of the elements. When 2 x 5 elements are read
        // into 2 x 3, the sixth one in the input starts the second row, but it is the fourth in
        // the block.
        if (*slot && !std::equal(sizes, sizes + NumDims(), Sizes(*slot)))
            return ReadStrided(reader, sizes, StridedData(*this, slot), isNew);
    }
    const ArrayBlock elts(*this);
    if (count && elts.size)
        reader->ReadData(TDR(elts.td), slot && *slot ? elts.At(*slot, 0) : nullptr, count);
    if (reader->GetError() && slot && isVariable && EltNeedsInflate(TDR(elts.td)))
        DeflateData(slot, slot + 1, true);  // some elements may lack even their default value
    return reader->GetError();
}

// Copies

// Converts between booleans of one byte and booleans packed as bits.
MgErr TDArrayImp::CopyBooleans(OrNull<UHandle> from, UHandle* to) const
{
    if (!from)
        return DSDisposeHandle(std::exchange(*to, nullptr));
    const int32_t dimensions = NumDims(), header = 4 * dimensions;
    int32_t tooMany, tooManyWords;
    const int32_t count = NArrayElts(dimensions, Sizes(from), &tooMany);
    // One of the two blocks holds bytes and the other words, so neither count may overflow.
    const int32_t words = NPackedBoolWords(dimensions, Sizes(from), &tooManyWords);
    if (tooMany || tooManyWords)
        return kMemErr;
    // The type's own elements decide the direction: packed booleans are unpacked, and those of one
    // byte are packed.
    const bool unpack = ArrayBlock(*this).td->IsBoolU16();
    // For 2 x 20 booleans, the elements take 40 bytes unpacked. Packed, each row needs 2 words,
    // which makes 4 words or 8 bytes.
    if (const MgErr err = DSResizeHandleClr(to, header + (unpack ? count : 2 * words)))
        return err;
    // The sizes count booleans, not words, in both forms, so they are copied unchanged.
    MoveBlock(*from, **to, header);
    const int32_t rowLength = dimensions ? Sizes(from)[dimensions - 1] : 1;
    // Both pointers are taken after the resizing, which may move the destination's block.
    uint8_t *const source = *from + header, *const destination = **to + header;
    return unpack ? ConvertBoolArrayElts(reinterpret_cast<uint16_t*>(source), destination, count, rowLength, kTCBoolean)
                  : ConvertBoolArrayElts(reinterpret_cast<uint16_t*>(destination), source, count, rowLength, kTCBooleanU16);
}

MgErr TDArrayImp::CopyElements(const TDArrayImp& destinationTD, OrNull<UHandle> from, UHandle* to, CopyFlags flags,
                               OrNull<const JQContext*> context) const
{
    const ArrayBlock source(*this), destination(destinationTD);
    const ArrayCapacity capacity = GetCapacity();
    if (capacity.kind != ArrayCapacity::kVariable && !source.HasRoomFor(from, capacity.count))
        return kMemErr;
    // Without a source, the destination takes sizes of 0 where its type allows that.
    if (const MgErr err = destinationTD.TakeSizes(from ? Sizes(from) : kNoSizes, to))
        return err;
    // The count comes from the destination because TakeSizes may have limited the sizes there.
    const int32_t count = source.size && from && *to ? NArrayElts(NumDims(), Sizes(*to), nullptr) : 0;
    // Elements without handles are copied as one piece of memory, unless booleans within them
    // change their width.
    if (!source.holdHandles && !(flags & kCopyToBooleanU16)) {
        if (count)
            MoveBlock(source.At(from, 0), destination.At(*to, 0), count * source.size);
        return kNoErr;
    }
    MgErr err = kNoErr;
    for (int32_t i = 0; i < count && !err; i++)
        err = source.td->CopyData(source.At(from, i), destination.At(*to, i), flags, context);
    return err;
}

MgErr TDArrayImp::CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const
{
    if (!destination)
        return kArgErr;
    const UHandle from = Slot(source);
    UHandle* const to = static_cast<UHandle*>(destination);
    const ArrayBlock elts(*this);
    if (!(flags & kCopyToBooleanU16)) {
        // CopyFlatArray is left to variable arrays. Bounded and fixed ones must keep their room,
        // which CopyElements respects through TakeSizes.
        const bool isFlat = !elts.holdHandles && GetCapacity().kind == ArrayCapacity::kVariable;
        return isFlat ? CopyFlatArray(elts.offset, from, to, NumDims(), elts.size) : CopyElements(*this, from, to, flags, context);
    }
    if (elts.td->IsBool() || elts.td->IsBoolU16())
        return CopyBooleans(from, to);
    // The booleans lie deeper within the elements, so the destination needs a type of its own,
    // whose element size and offset can differ from those of the source.
    const TDImpPtr mutated = CloneWithOtherBooleans(*this);
    return mutated ? CopyElements(static_cast<const TDArrayImp&>(*mutated), from, to, flags, context) : kMemErr;
}

MgErr TDArrayImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    return ConvertArrayData(*this, source, destinationTD, destination, flags, kDPrintf);
}

// Sizes and visits, also of the kind for an array's data pointer

int32_t TDArrayImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }
int32_t TDArrayDataPtrImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }
void TDArrayDataPtrImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const { ReadNoAddress(reader, datum); }
// An address has no meaning outside the running program, so 0 takes its place.
void TDArrayDataPtrImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const { writer->WriteU32(0); }
void TDArrayImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRArray, TDWArray>(this, visitor); }
void TDArrayDataPtrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRArrayDataPtr, TDWArrayDataPtr>(this, visitor); }

void* TDRArray::GetFirstEltPtr(OrNull<UHandle> array, OrNull<ITargetPlatformAlignment*> target) const
{
    // The sizes of 3 dimensions take 12 bytes, so elements aligned to 8 start at 16. The pointer
    // is valid only until the array is resized.
    return m_td && array ? *array + GetEltTD().AlignDatum(4 * GetNumDims(), target) : nullptr;
}

MgErr TDRArray::SetArraySize(UHandle* array, uint32_t count) const
{
    return m_td ? SetArraySizeFromTDPtr(Imp(), GetNumDims(), array, count, false) : kFailureErr;
}

TDWArray::TDWArray(int32_t dimensions, const TDR& element, OrNull<const char*> label) : TDWArray(label)
{
    // As an unsigned number, a negative dimension count also exceeds the maximum. Bad arguments
    // leave a null type, whereas a failure while building the type throws.
    if (!element || uint32_t(dimensions) > kMaxDimensions)
        m_td = nullptr;
    else if (SetNumDims(dimensions) || SetEltTD(element))
        throw std::bad_alloc();
}

// The copy is made into a new TDArrayImp, so a source of another array kind becomes a plain array
// type.
TDWArray::TDWArray(const TDRArrayBase& source) : TDWOfKind(source ? source.Imp()->CopyAs(new TDArrayImp) : nullptr) {}

const TDR& GetVoid1DTD()
{
    // The holder is initialized at compile time, so this can be called even while other static
    // objects are being constructed.
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRArray(1, GetVoidTD()); });
}
