/*
 * Packs data into a string of bits and reads it back, by walking the type and the datum together.
 * Flatten and Unflatten recurse through clusters and arrays and share a Bits object, whose
 * position only moves forward, so both must handle the parts of a type in the same order.
 * FlattenInto and UnflattenFrom deal with the word count and with short values at the low end of
 * their word. The exported functions check arguments and provide memory, and errors thrown on the
 * way become return codes in CodeOf.
 */
#include "data/space/BitwiseOps.h"
#include "core/DebugStream.h"
#include "core/FloatingPointSupport.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/arrays/ArrayEdit.h"
#include "data/space/TempDatum.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/BitSize.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/TDIOBaseDAZu.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <algorithm>
#include <cstring>
#include <string_view>

static constexpr int32_t kWordBits = 32;

namespace {

// Reads and writes bits in an array of words, which must be zeroed before the first write.
class Bits {
public:
    Bits(uint32_t* words, uint32_t count) : m_words(words), m_end(uint64_t(count) * kWordBits) {}
    uint64_t Position() const { return m_position; }

    // Appends the low count bits of value, highest first. With 28 bits already written, Put(0xABC,
    // 12) places 0xA in the last 4 bits of the first word and 0xBC in the top 8 bits of the next.
    // It only sets bits, which is why the words must start as zeros.
    void Put(uint64_t value, int32_t count)
    {
        Piece(count, [&](uint32_t& word, int32_t bits, int32_t unused, int32_t left) {
            word |= uint32_t(value >> left & LowBits64(bits)) << unused;
        });
    }
    uint64_t Get(int32_t count)
    {
        uint64_t value = 0;
        Piece(count, [&](uint32_t& word, int32_t bits, int32_t unused, int32_t) { value = value << bits | (word >> unused & LowBits64(bits)); });
        return value;
    }

private:
    // Splits a run of bits at the word borders and calls use for each piece with its word, its
    // length, the bits free below it in that word and the bits of the run still to come.
    template <class Use> void Piece(int32_t count, Use use)
    {
        // Checked for the whole run before the first piece, so a value that doesn't fit leaves the
        // words and the position unchanged.
        if (m_position + count > m_end)
            OrThrow(kArgErr);
        while (count) {
            const int32_t room = kWordBits - int32_t(m_position % kWordBits), bits = std::min(room, count);
            count -= bits;
            use(m_words[m_position / kWordBits], bits, room - bits, count);
            m_position += bits;
        }
    }

    uint32_t* m_words;
    uint64_t m_end, m_position = 0;
};

// Returns whether the flattened form contains bits for the refnum. The hardware doesn't use them.
bool HasRefnumBits(const TDR& type)
{
    constexpr std::string_view kResources[] = {"FPGA Clock", "FPGA FIFO", "FPGA I/O", "FPGA Memory", "Async Wire"};
    const char* const name = TDRIOBaseDAZu(TDRRefnum(type).GetDAZu()).GetIOClassName();
    return type.IsOccurrenceRef() || (name && std::ranges::find(kResources, name) != std::end(kResources));
}

int32_t PartBits(TDTypeCode code) { return NumSize(code) * 4; }  // size in bits of a complex number's real or imaginary part

template <class Unsigned> uint64_t LoadAs(const void* datum)
{
    Unsigned value;
    memcpy(&value, datum, sizeof value);
    return value;
}
uint64_t Load(const void* datum, int32_t bits)
{
    switch (bits) {
    case 8: return LoadAs<uint8_t>(datum);
    case 16: return LoadAs<uint16_t>(datum);
    case 32: return LoadAs<uint32_t>(datum);
    }
    return LoadAs<uint64_t>(datum);
}
template <class Unsigned> void StoreAs(uint64_t value, void* datum)
{
    const auto number = Unsigned(value);
    memcpy(datum, &number, sizeof number);
}
void Store(uint64_t value, void* datum, int32_t bits)
{
    switch (bits) {
    case 8: return StoreAs<uint8_t>(value, datum);
    case 16: return StoreAs<uint16_t>(value, datum);
    case 32: return StoreAs<uint32_t>(value, datum);
    }
    StoreAs<uint64_t>(value, datum);
}

void FlattenExtended(OrNull<const void*> datum, Bits* bits)
{
    // The number passes through a double, so digits beyond a double's precision are lost. The
    // result takes 128 bits.
    double value;
    uint64_t extended[2];
    ConvertNum(kTCFloatExt, datum, kTCFloat64, &value);
    Float64ToFloatExt(&value, extended);
    bits->Put(extended[0], 64);
    bits->Put(extended[1], 64);
}

void FlattenNumber(TDTypeCode code, const void* datum, Bits* bits)
{
    const auto* const second = static_cast<const uint8_t*>(datum) + NumSize(code) / 2;
    if (code == kTCFloatExt)
        return FlattenExtended(datum, bits);
    if (code == kTCComplexExt)
        return FlattenExtended(datum, bits), FlattenExtended(second, bits);
    // Relies on the order of the type codes: those below kTCComplex64 are single numbers, the rest
    // have two parts of equal size. The extended types are handled before this because they take
    // 128 bits per number.
    if (code < kTCComplex64)
        return bits->Put(Load(datum, NumSize(code) * 8), NumSize(code) * 8);
    bits->Put(Load(datum, PartBits(code)), PartBits(code));
    bits->Put(Load(second, PartBits(code)), PartBits(code));
}

void Flatten(const TDR& type, const void* datum, Bits* bits);

void FlattenElements(const StridedData& array, int32_t dimension, const uint8_t* at, Bits* bits)
{
    // Runs through the last dimension fastest: a 2 by 3 array gives [0][0], [0][1], [0][2], then
    // [1][0].
    if (dimension == array.numDims)
        return Flatten(TDR(array.element), at, bits);
    for (int32_t i = 0; i < array.dims[dimension].size; i++)
        FlattenElements(array, dimension + 1, at + i * array.dims[dimension].stride, bits);
}

// count is in bits. With 12, the first byte goes in whole and the second gives its upper 4 bits.
void FlattenBytes(const uint8_t* bytes, int32_t count, Bits* bits)
{
    for (; count >= 8; count -= 8)
        bits->Put(*bytes++, 8);
    if (count)
        bits->Put(*bytes >> (8 - count), count);
}

void Flatten(const TDR& type, const void* datum, Bits* bits)
{
    const TDTypeCode code = type.GetTypeCode();
    if (IsBasicNumericCode(code))
        return FlattenNumber(PlainTypeCode(code), datum, bits);
    switch (int32_t(code)) {
    case kTCBoolean: return bits->Put(*static_cast<const uint8_t*>(datum) != 0, 1);
    case kTCBooleanU16: DBG_REPORT(kDWarnInternal, "can't flatten old-style boolean"); return;
    case kTCFixedPoint: {
        const TDRFixedPoint fixedPoint(type);
        // The status bit comes before the number, and Unflatten reads them in this order.
        if (fixedPoint.IncludesOverflowStatus())
            bits->Put(fixedPoint.GetOverflowStatus(datum), 1);
        return bits->Put(fixedPoint.Imp()->Value(datum).Bits(), fixedPoint.WordLength());
    }
    case kTCRefnum:
        if (HasRefnumBits(type))
            return bits->Put(0, 32);
        break;
    case kTCCluster: {
        const TDRCluster cluster(type);
        for (uint32_t i = 0; i < cluster.GetNumElts(); i++)
            Flatten(cluster.GetEltTD(i), cluster.GetEltDataPtr(i, datum), bits);
        return;
    }
    case kTCArray: case kTCSubArray:
        if (BitAccurateDataSize(type)) {
            const StridedData array(static_cast<const TDArrayBaseImp&>(*type.GetTDImpPtr()), datum);
            FlattenElements(array, 0, array.data, bits);
        }
        return;
    case kTCString: case kTCPict: case kTCTag: case kTCSubString: return;
    case kTCPath: case kTCPath - 1: case kTCJqVariant: case kTCMeasureData: case kTCExtData: case kTCFunction: case kTCPolyKQ: break;
    default: return FlattenBytes(static_cast<const uint8_t*>(datum), BitAccurateDataSize(type), bits);
    }
    DBG_REPORT(kDWarn, "Unsupported type in flatten to bit compacted vector.");
}

// And back

void Unflatten(const TDR& type, Bits* bits, void* datum);

void UnflattenNumber(TDTypeCode code, Bits* bits, void* datum)
{
    if (code < kTCComplex64)
        return Store(bits->Get(NumSize(code) * 8), datum, NumSize(code) * 8);
    // The first Get is complete before the second starts, which keeps the real part first. As two
    // arguments of one call their order would be open.
    const uint64_t first = bits->Get(PartBits(code)), second = bits->Get(PartBits(code));
    Store(first, datum, PartBits(code));
    Store(second, static_cast<uint8_t*>(datum) + NumSize(code) / 2, PartBits(code));
}

bool HasRoomFor(const ArrayBlock& block, OrNull<UHandle> array, int32_t count)
{
    return array && block.Fits(count) && DSGetHandleSize(array) >= block.BlockSize(count);
}

bool HasDeclaredSizes(const TDArrayBaseImp& td, UHandle array)
{
    const auto* const sizes = reinterpret_cast<const int32_t*>(*array);
    for (uint32_t i = 0; i < td.NumDims(); i++)
        if (sizes[i] != DeclaredCapacity(td.GetDimSize(i)))
            return false;
    return true;
}

// Does nothing for arrays without a fixed size. The array must already have its elements.
void UnflattenArray(const TDR& type, Bits* bits, void* datum)
{
    const int32_t declared = GetFixedArrayEltCount(type), count = DeclaredCapacity(declared);
    // Only a negative count other than kVariableSize stands for a fixed size, and DeclaredCapacity
    // turns it into the number of elements. Returning here reads no bits, as arrays of variable
    // size have none.
    if (declared == kVariableSize || declared >= 0)
        return;
    const auto& td = static_cast<const TDArrayBaseImp&>(*type.GetTDImpPtr());
    const ArrayBlock block(td);
    const UHandle array = *static_cast<UHandle*>(datum);
    if (!count || !HasRoomFor(block, array, count)) {
        DBG_REPORT(kDWarnInternal, "BitwiseUnflattenArrayTDR called on array that does not seem to be prealloced correctly");
        OrThrow(kArgErr);
    }
    for (int32_t i = 0; i < count; i++)
        Unflatten(TDR(block.td), bits, block.At(array, i));
    // The room alone doesn't prove the shape: a 3 by 2 array has room for the 6 elements of a 2 by
    // 3 one.
    if (!HasDeclaredSizes(td, array)) {
        DBG_REPORT(kDWarnInternal, "Data Size does match type descriptor");
        OrThrow(kArgErr);
    }
}

void Unflatten(const TDR& type, Bits* bits, void* datum)
{
    const TDTypeCode code = type.GetTypeCode(), plain = PlainTypeCode(code);
    // The extended types are left to the default case below, which throws. Flatten can write them,
    // but they can't be read back.
    if (IsBasicNumericCode(code) && plain != kTCFloatExt && plain != kTCComplexExt)
        return UnflattenNumber(plain, bits, datum);
    switch (code) {
    case kTCBoolean: *static_cast<uint8_t*>(datum) = bits->Get(1); return;
    case kTCFixedPoint: {
        const TDRFixedPoint fixedPoint(type);
        if (fixedPoint.IncludesOverflowStatus())
            fixedPoint.SetOverflowStatus(datum, bits->Get(1));
        // Extend fills the bits above the word length, as the datum is stored in 64 bits. For a
        // signed number of 4 bits, 1110 becomes -2.
        return Store(fixedPoint.Imp()->Format().Extend(bits->Get(fixedPoint.WordLength())), datum, 64);
    }
    case kTCRefnum:
        if (!HasRefnumBits(type))
            break;
        // The bits are read and dropped to keep the position right for whatever follows.
        bits->Get(32);
        return Store(0, datum, 32);
    case kTCCluster: {
        const TDRCluster cluster(type);
        for (uint32_t i = 0; i < cluster.GetNumElts(); i++)
            Unflatten(cluster.GetEltTD(i), bits, cluster.GetEltDataPtr(i, datum));
        return;
    }
    case kTCArray: return UnflattenArray(type, bits, datum);
    // Texts have no bits to read, so they get their default instead of keeping what the datum held
    // before.
    case kTCString: case kTCPict: case kTCTag: case kTCSubString: return OrThrow(type.ResetToDefaultData(datum));
    default: break;
    }
    DBG_REPORT(kDWarnInternal, "Invalid Type for BitwiseOps::UnflattenData");
    OrThrow(kArgErr);
}

uint32_t* WordsOf(UHandle bits) { return reinterpret_cast<uint32_t*>(*bits); }

// Stores the number of words, followed by the flattened data. The words behind the first must be zeroed.
MgErr FlattenInto(UHandle bits, uint32_t capacity, const TDR& type, const void* datum)
{
    uint32_t* const words = WordsOf(bits);
    Bits packed(words + 1, capacity);
    const MgErr err = CodeOf([&] { Flatten(type, datum, &packed); });
    // Counts the words really used, rounded up: 40 bits give 2. This can be less than the
    // capacity, and it is set after an error too.
    words[0] = (packed.Position() + kWordBits - 1) / kWordBits;
    // Fewer than 32 bits move from the top of the word to its low end, so 5 bits shift by 27. Zero
    // is left out because a shift by 32 is undefined.
    if (packed.Position() && packed.Position() < kWordBits)
        words[1] >>= kWordBits - packed.Position();
    return err;
}

uint32_t WordsFor(const TDR& type) { return (uint32_t(BitAccurateDataSize(type)) + kWordBits - 1) / kWordBits; }

MgErr UnflattenFrom(const UHandle* bits, const TDR& type, void* datum)
{
    const int32_t size = BitAccurateDataSize(type);
    if (!bits || !*bits || !datum)
        return size ? kArgErr : kNoErr;
    const uint32_t bytes = DSGetHandleSize(*bits);
    // The count comes from the caller's data and must fit the handle: 12 bytes hold at most 2
    // words after it. Below 4 bytes there is no count to read, and the unsigned subtraction would
    // wrap.
    if (bytes < 4 || WordsOf(*bits)[0] > bytes / 4 - 1)
        return kArgErr;
    uint32_t* const words = WordsOf(*bits);
    if (words[0] == 0)
        return kNoErr;
    // Undoes the shift of FlattenInto on a copy, so the caller's bits stay unchanged. Reading
    // words[1] is allowed because the count is at least 1 here.
    uint32_t single = words[1];
    if (0 < size && size < kWordBits)
        single <<= kWordBits - size;
    Bits packed(words[0] == 1 ? &single : words + 1, words[0]);
    return CodeOf([&] { Unflatten(type, &packed, datum); });
}

}  // namespace

MgErr BitwiseFlattenTDR(int32_t, JqVariant* const* filledValue, UHandle* bits)
{
    if (!filledValue || !*filledValue)
        return kArgErr;
    const TDR& type = (*filledValue)->GetType();
    const uint32_t words = WordsFor(type);
    if (!words)
        return kNoErr;
    if (!bits || !(*filledValue)->GetData())
        return kArgErr;
    const uint32_t size = 4 + 4 * words;
    if (*bits && DSGetHandleSize(*bits) < size)
        DSDisposeHandleAndClear(bits);
    if (!*bits && !(*bits = DSNewHClr(size)))
        return kMemErr;
    ClearMem(**bits, size);
    return FlattenInto(*bits, words, type, (*filledValue)->GetData());
}

MgErr BitwiseFlattenRTTDR(int32_t, JqVariant* const* filledType, const void* datum, UHandle* bits)
{
    if (!filledType || !*filledType || !datum || !bits)
        return kArgErr;
    const TDR& datumTD = (*filledType)->GetType();
    const uint32_t size = *bits ? DSGetHandleSize(*bits) : 4 + 4 * WordsFor(datumTD);
    // Less than 8 bytes can't hold the count and one word. That is an error only for an existing
    // handle and a type with bits. Without a handle it means that the type takes none.
    if (size < 8)
        return *bits && WordsFor(datumTD) ? kArgErr : kNoErr;
    if (!*bits && !(*bits = DSNewHClr(size)))
        return kMemErr;
    ClearMem(**bits, size);
    return FlattenInto(*bits, size / 4 - 1, datumTD, datum);
}

MgErr BitwiseUnflattenTDR(int32_t, const UHandle* bits, JqVariant* const* filledType, JqVariant** value)
{
    if (!filledType || !*filledType || !value)
        return kArgErr;
    TempDatum datum;
    datum.Init((*filledType)->GetType());
    if (!datum.GetData())
        return kMemErr;
    // The data goes to a temporary datum first, so *value is set only after everything was read.
    const MgErr err = UnflattenFrom(bits, (*filledType)->GetType(), datum.GetData());
    return err ? err : SetJqVariantSlotContents(value, datum.GetData(), (*filledType)->GetType());
}

MgErr BitwiseUnflattenRTTDR(int32_t, const UHandle* bits, JqVariant* const* filledType, void* datum)
{
    return filledType && *filledType ? UnflattenFrom(bits, (*filledType)->GetType(), datum) : kArgErr;
}

void FXPFlattenToU32(const int64_t* value, uint32_t* word) { *word = uint32_t(*value); }

// Takes the low wordLength bits as a signed number: with 4 bits, 14 becomes -2 in *value and
// 0xFFFFFFFE in *wordInOut. Lengths outside 1 to 32 are clamped.
void U32UnflattenToSignedFXP(uint32_t* wordInOut, int32_t wordLength, int64_t* value)
{
    *value = FXP(std::clamp(wordLength, 1, kWordBits), 0, true).Extend(*wordInOut);
    *wordInOut = uint32_t(*value);
}

void U32UnflattenToUnsignedFXP(const uint32_t* word, int64_t* value) { *value = *word; }
