// Converts plain numbers, and arrays of them.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/kinds/containers/ArrayData.h"
#include "variables/streams/DataConverters.h"
#include "variables/streams/P2PStream.h"
#include <algorithm>
#include <cstring>

namespace fq::variable {

namespace {

using namespace nwstreams;

uint8_t Reversed(uint8_t value) { return value; }
uint16_t Reversed(uint16_t value) { return __builtin_bswap16(value); }
uint32_t Reversed(uint32_t value) { return __builtin_bswap32(value); }
uint64_t Reversed(uint64_t value) { return __builtin_bswap64(value); }

// Reverses the bytes within each value, not the order of the values: two uint16_t stored as 01 02
// 03 04 become 02 01 04 03.
template <class Word> void CopyReversed(const uint8_t* from, uint8_t* to, uint32_t count)
{
#pragma GCC unroll 8  // a step costs less than the loop around it
    for (; count; count--, from += sizeof(Word), to += sizeof(Word)) {
        // memcpy makes no demand on alignment. The values of an array element start 4 bytes in,
        // which needn't suit a uint64_t.
        Word word;
        std::memcpy(&word, from, sizeof word);
        word = Reversed(word);
        std::memcpy(to, &word, sizeof word);
    }
}

void P2PCopyReversed(const uint8_t* from, uint8_t* to, uint32_t count, uint32_t size)
{
    switch (size) {
    case 2: return CopyReversed<uint16_t>(from, to, count);
    case 4: return CopyReversed<uint32_t>(from, to, count);
    case 8: return CopyReversed<uint64_t>(from, to, count);
    // Copies count single bytes, which is right for size 1. A value of another size than 1, 2, 4
    // or 8 must not get here.
    default: return CopyReversed<uint8_t>(from, to, count);
    }
}

template <bool reverses> void CopyValues(const uint8_t* from, uint8_t* to, uint32_t count, uint32_t size)
{
    // The test of count matters because WriteRow passes null values for an empty row, and memcpy
    // must not get null even for 0 bytes. The size_t product can't wrap at 32 bits.
    if (reverses)
        P2PCopyReversed(from, to, count, size);
    else if (count)
        std::memcpy(to, from, size_t(count) * size);
}

// data points to a variable that holds the array handle. This form returns a reference, because
// resizing may replace the handle.
UHandle& ArrayAt(void* data) { return *static_cast<UHandle*>(data); }
UHandle ArrayAt(const void* data) { return *static_cast<const UHandle*>(data); }
const uint8_t* FirstValue(const TDRArray& type, OrNull<UHandle> array) { return static_cast<const uint8_t*>(type.GetFirstEltPtr(array)); }
uint8_t* FirstValue(const TDRArray& type, UHandle* array) { return static_cast<uint8_t*>(type.GetFirstEltPtr(*array)); }

// Converts values of one fixed size, with no header around them. Whether bytes are reversed is a
// template parameter, so the copy loops don't test it for each value. m_values serves the calls
// that move several values.
template <bool reverses> class P2PRawScalarConverter final : public IDataConverter {
public:
    explicit P2PRawScalarConverter(const TDR& type) : m_size(uint32_t(type.DataSize())), m_values(1, type)
    {
        if (!P2PIsRawType(type))
            throw JQExcept(kFailureErr, "Type is not simple enough for use with raw format", __FILE__, __LINE__);
    }
    uint32_t getFixedDataSize() override { return m_size; }
    // The object deletes itself, so a unique_ptr that holds it must give it up before this is
    // called.
    void release() override { delete this; }

    MgErr convertToNetwork(const void* data, IElement& element) override
    {
        const MgErr err = element.setSize(m_size, true);
        if (!err)
            CopyValues<reverses>(static_cast<const uint8_t*>(data), element.bytes(), 1, m_size);
        return err;
    }
    MgErr convertMultipleToNetwork(unsigned long count, const void* valueArray, IOutputIterator& elements) override
    {
        const UHandle array = ArrayAt(valueArray);
        const uint8_t* value = array ? FirstValue(m_values, array) : nullptr;
        // At most as many values as the array has: a count of 10 with an array of 3 sends 3, and a
        // null array sends none.
        count = array ? std::min<unsigned long>(count, GetDimensionSize(*array, 0)) : 0;
        MgErr err = kNoErr;
        // An element is committed only after its conversion succeeded. After an error the earlier
        // ones stay committed.
        for (; count && !err; count--, value += m_size)
            if (!(err = convertToNetwork(value, elements.element())))
                elements.commit();
        return err;
    }
    MgErr convertToNative(const IElement& element, void* data) override
    {
        if (element.size() < m_size)
            return kMemErr;
        CopyValues<reverses>(element.bytes(), static_cast<uint8_t*>(data), 1, m_size);
        return kNoErr;
    }
    MgErr convertMultipleToNative(IInputIterator& elements, void* valueArray) override
    {
        const uint32_t count = elements.count();
        if (const MgErr err = Resize(valueArray, count))
            return err;
        // Taken after Resize, which may move the array. An empty input still resizes it, to length
        // 0.
        uint8_t* value = count ? FirstValue(m_values, &ArrayAt(valueArray)) : nullptr;
        MgErr err = kNoErr;
        for (uint32_t i = 0; i < count && !err; i++, value += m_size)
            err = convertToNative(elements.next(), value);
        return err;
    }

    MgErr convertMultipleContiguousToNetwork(unsigned long count, const void* valueArray, uint8_t* at, uint8_t* ringStart, const uint8_t* ringEnd) override
    {
        const UHandle array = ArrayAt(valueArray);
        if (!array)
            return kNoErr;
        count = std::min<unsigned long>(count, GetDimensionSize(*array, 0));
        const uint8_t* const values = FirstValue(m_values, array);
        // Splits the values where the ring ends. With m_size 4, at 8 bytes before ringEnd and a
        // count of 5, first is min(5, 8 / 4) = 2, and the other 3 go to ringStart. The caller must
        // have made sure that count values fit.
        const uint32_t first = std::min<uint32_t>(count, uint32_t(ringEnd - at) / m_size);
        CopyValues<reverses>(values, at, first, m_size);
        CopyValues<reverses>(values + first * m_size, ringStart, count - first, m_size);
        return kNoErr;
    }
    MgErr convertMultipleContiguousToNative(unsigned long count, const uint8_t* at, const uint8_t* ringStart, const uint8_t* ringEnd, void* valueArray) override
    {
        const MgErr err = Resize(valueArray, count);
        if (err || !count)
            return err;
        uint8_t* const values = FirstValue(m_values, &ArrayAt(valueArray));
        // Mirrors the split in convertMultipleContiguousToNetwork: the values up to ringEnd come
        // first, then the rest from ringStart.
        const uint32_t first = std::min<uint32_t>(count, uint32_t(ringEnd - at) / m_size);
        CopyValues<reverses>(at, values, first, m_size);
        CopyValues<reverses>(ringStart, values + first * m_size, count - first, m_size);
        return kNoErr;
    }

private:
    MgErr Resize(void* data, uint32_t count) const { return Set1DArraySizeFromTDR(m_values.GetEltTD(), &ArrayAt(data), count); }

    const uint32_t m_size;
    const TDRArray m_values;
};

// Converts one-dimensional arrays of raw values. An element is a 4-byte size, which counts itself,
// and then the values: 3 values of 2 bytes give size 4 + 6 = 10. m_row is the type of one such
// array. m_rows is two-dimensional, with a row for each element, for the calls that move several.
template <bool reverses> class P2PRawArrayConverter final : public IDataConverter {
    static constexpr uint32_t kLengthSize = 4;

public:
    explicit P2PRawArrayConverter(const TDRArray& type)
        : m_size(uint32_t(type.GetEltTD().DataSize())), m_row(type), m_rows(2, type.GetEltTD())
    {
        if (type.GetNumDims() == 1 && P2PIsRawType(type.GetEltTD()))
            return;
        DBG_REPORT(kDWarn, "Tried to create P2PRawArrayConverter with invalid type.  There is an error with the caller.");
        throw JQExcept(kFailureErr, "Type is not a valid type", __FILE__, __LINE__);
    }
    uint32_t getFixedDataSize() override { return 0; }
    void release() override { delete this; }

    MgErr convertToNetwork(const void* data, IElement& element) override
    {
        const UHandle array = ArrayAt(data);
        return array ? WriteRow(FirstValue(m_row, array), GetDimensionSize(*array, 0), element) : WriteRow(nullptr, 0, element);
    }
    MgErr convertMultipleToNetwork(unsigned long count, const void* valueArray, IOutputIterator& elements) override
    {
        const UHandle array = ArrayAt(valueArray);
        if (!array)
            return kNoErr;
        // Dimension 0 counts the elements and dimension 1 the values in each. An array of 2 by 3
        // values of 4 bytes gives 2 elements of 4 + 12 = 16 bytes, and row advances by 12.
        const uint32_t length = GetDimensionSize(*array, 1);
        const uint8_t* row = FirstValue(m_rows, array);
        count = std::min<unsigned long>(count, GetDimensionSize(*array, 0));
        MgErr err = kNoErr;
        for (; count && !err; count--, row += length * m_size)
            if (!(err = WriteRow(row, length, elements.element())))
                elements.commit();
        return err;
    }
    MgErr convertToNative(const IElement& element, void* data) override
    {
        uint32_t length;
        MgErr err = ReadLength(element, &length);
        if (!err)
            err = Set1DArraySizeFromTDR(m_row.GetEltTD(), &ArrayAt(data), length);
        if (!err && length)
            CopyValues<reverses>(element.bytes() + kLengthSize, FirstValue(m_row, &ArrayAt(data)), length, m_size);
        return err;
    }
    // Stores nothing unless all elements have the same length.
    MgErr convertMultipleToNative(IInputIterator& elements, void* valueArray) override
    {
        const uint32_t count = elements.count();
        uint32_t length = 0;
        for (uint32_t i = 0; i < count; i++) {
            uint32_t own;
            if (const MgErr err = ReadLength(elements.next(), &own))
                return err;
            if (i && own != length)
                return kStreamElementsDifferErr;
            length = own;
        }
        const int32_t sizes[] = {int32_t(count), int32_t(length)};
        if (const MgErr err = SetArraySizes(m_rows.Imp(), 2, &ArrayAt(valueArray), sizes))
            return err;
        if (!count || !length)
            return kNoErr;
        uint8_t* row = FirstValue(m_rows, &ArrayAt(valueArray));
        // The first pass has used up the iterator. The second copies without checks, since
        // ReadLength has accepted each element.
        elements.rewind();
        for (uint32_t i = 0; i < count; i++, row += length * m_size)
            CopyValues<reverses>(elements.next().bytes() + kLengthSize, row, length, m_size);
        return kNoErr;
    }
    // Elements here have no fixed size, so their places in a ring can't be found by multiplying.
    MgErr convertMultipleContiguousToNetwork(unsigned long, const void*, uint8_t*, uint8_t*, const uint8_t*) override { return RefuseContiguous(); }
    MgErr convertMultipleContiguousToNative(unsigned long, const uint8_t*, const uint8_t*, const uint8_t*, void*) override { return RefuseContiguous(); }

private:
    MgErr WriteRow(OrNull<const uint8_t*> values, uint32_t length, IElement& element) const
    {
        uint32_t size;
        // The sum must fit into the 4-byte size. With m_size 4, a length of 0x40000000 would wrap
        // to 0, and the element would be made far too small.
        if (__builtin_mul_overflow(length, m_size, &size) || __builtin_add_overflow(size, kLengthSize, &size))
            return kMemErr;
        if (const MgErr err = element.setSize(size, true))
            return err;
        CopyValues<reverses>(reinterpret_cast<const uint8_t*>(&size), element.bytes(), 1, kLengthSize);
        CopyValues<reverses>(values, element.bytes() + kLengthSize, length, m_size);
        return kNoErr;
    }
    // Reads the length of an element, and checks it: a peer may send any number.
    MgErr ReadLength(const IElement& element, uint32_t* length) const
    {
        uint32_t size = 0;
        if (element.size() >= kLengthSize)
            CopyValues<reverses>(element.bytes(), reinterpret_cast<uint8_t*>(&size), 1, kLengthSize);
        // An element too short for the size leaves 0 in it and fails the first test; the second
        // keeps reads inside the element. Below, the division rounds down: size 11 with m_size 2
        // gives (11 - 4) / 2 = 3 values, and the last byte is ignored.
        if (size < kLengthSize || size > element.size())
            return kMemErr;
        *length = (size - kLengthSize) / m_size;
        return kNoErr;
    }

    const uint32_t m_size;
    const TDRArray m_row, m_rows;
};

template <bool reverses> std::unique_ptr<IDataConverter> Make(const TDR& type)
{
    if (type.IsArray())
        return std::make_unique<P2PRawArrayConverter<reverses>>(TDRArray(type));
    return std::make_unique<P2PRawScalarConverter<reverses>>(type);
}

}  // namespace

// The choice is made once, here. An unsuitable type makes the converter's constructor throw, so
// there is no null result to test for.
std::unique_ptr<IDataConverter> MakeRawConverter(const TDR& type, bool reverses) { return reverses ? Make<true>(type) : Make<false>(type); }

}  // namespace fq::variable
