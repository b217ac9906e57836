// Converts values of any type.
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/FlexData.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDSubArray.h"
#include "variables/streams/DataConverters.h"
#include "variables/streams/P2PStream.h"
#include <algorithm>
#include <cstring>

namespace fq::variable {

namespace {

using namespace nwstreams;

constexpr uint32_t kLengthSize = 4;  // bytes of the length before each value

// Lets the flattening code write straight into an element, which is resized through SetSize. It
// keeps a reference, so it must not outlive the element.
class P2PBufferAdaptor final : public UncountedBlob {
public:
    explicit P2PBufferAdaptor(IElement& element) : m_element(element) {}
    const void* GetReadPtr() const override { return m_element.bytes(); }
    int32_t GetSize() const override { return int32_t(m_element.size()); }
    void* GetWritePtr() override { return m_element.bytes(); }
    int32_t SetSize(int32_t size, bool shrink) override { return m_element.setSize(uint32_t(size), shrink); }

private:
    IElement& m_element;
};

MgErr WriteValue(const TDR& type, OrNull<const void*> value, IElement& element)
{
    P2PBufferAdaptor bytes(element);
    return JqVariantFlattenHelper(&bytes, type, value, kFlexData | kFlexStream);
}

// Handles streams of single values and of arrays. For a stream of one-dimensional arrays of
// doubles, m_dimensions is 1, m_valueSize is 8 and m_values is a two-dimensional array with one
// row per element. For a stream of doubles, m_dimensions is 0 and m_values has one dimension.
// Later members are computed from earlier ones, in the order of declaration, so keep that order.
class P2PFlexDataConverter final : public IDataConverter {
public:
    P2PFlexDataConverter(const TDR& type, const hyx::BufferWrapper& flattenedType)
        : m_flattenedType(flattenedType.data, flattenedType.data + flattenedType.size), m_type(type), m_element(type), m_dimensions(m_element.GetNumDims()),
          m_value(m_element ? m_element.GetEltTD() : type), m_valueSize(uint32_t(m_value.DataSize())), m_values(int32_t(m_dimensions + 1), m_value)
    {
        if (m_element)
            m_view = TDRSubArray(int32_t(m_dimensions), m_value);
    }
    uint32_t getFixedDataSize() override { return 0; }
    // Works only for objects made with new, as those of MakeFlexConverter are.
    void release() override { delete this; }

    MgErr convertToNetwork(const void* data, IElement& element) override { return WriteValue(m_type, data, element); }
    MgErr convertMultipleToNetwork(unsigned long count, const void* valueArray, IOutputIterator& elements) override;
    MgErr convertToNative(const IElement& element, void* data) override;
    MgErr convertMultipleToNative(IInputIterator& elements, void* valueArray) override;
    MgErr convertMultipleContiguousToNetwork(unsigned long, const void*, uint8_t*, uint8_t*, const uint8_t*) override { return RefuseContiguous(); }
    MgErr convertMultipleContiguousToNative(unsigned long, const uint8_t*, const uint8_t*, const uint8_t*, void*) override { return RefuseContiguous(); }

private:
    MgErr ReadValue(const IElement& element, void** block) const;
    MgErr ReadSizes(IInputIterator& elements, std::vector<int32_t>* sizes) const;
    MgErr ReadRow(const IElement& element, uint8_t* row, uint32_t length) const;

    // A copy, because each read needs these bytes, when the constructor's argument may be long
    // gone.
    const std::vector<uint8_t> m_flattenedType;
    const TDR m_type;
    const TDRArray m_element;  // m_type as an array; null if it isn't one
    const uint32_t m_dimensions;
    const TDR m_value;  // type of a single value in the arrays
    const uint32_t m_valueSize;
    const TDRArray m_values;  // array of several stream elements
    TDRSubArray m_view;       // view of one element in m_values
};

// -- To the network

// Sends each row as an element: one value, or an array with all dimensions but the first.
MgErr P2PFlexDataConverter::convertMultipleToNetwork(unsigned long count, const void* valueArray, IOutputIterator& elements)
{
    // A null handle is an empty array, so there is nothing to send.
    const UHandle array = *static_cast<const UHandle*>(valueArray);
    if (!array)
        return kNoErr;
    return CodeOf([&] {
        std::vector<uint32_t> view(1 + 2 * m_dimensions);  // has the layout of a SubArray
        auto* const dimensions = reinterpret_cast<StridedDimension*>(view.data() + 1);
        uint32_t rowSize = m_valueSize;
        // Goes from the last dimension to the first, because each stride is the size of everything
        // inside it. For a 10 x 3 x 4 array of doubles this gives size 4 with stride 8, then size
        // 3 with stride 32, and leaves rowSize at 96. Dimension 0 counts the elements, hence i +
        // 1.
        for (uint32_t i = m_dimensions; i-- > 0; rowSize *= uint32_t(dimensions[i].size))
            dimensions[i] = {.size = GetDimensionSize(*array, i + 1), .stride = int32_t(rowSize)};
        auto* row = static_cast<uint8_t*>(m_values.GetFirstEltPtr(array));
        // The array may have fewer rows than the module asks for.
        count = std::min<unsigned long>(count, GetDimensionSize(*array, 0));
        MgErr err = kNoErr;
        for (; count && !err; count--, row += rowSize) {
            view[0] = uint32_t(uintptr_t(row));
            // Only a completely written element is committed. After an error the earlier rows stay
            // committed.
            err = m_element ? WriteValue(m_view, view.data(), elements.element()) : WriteValue(m_value, row, elements.element());
            if (!err)
                elements.commit();
        }
        return err;
    });
}

// -- From the network

// Reads the value into a new block, which belongs to the caller.
MgErr P2PFlexDataConverter::ReadValue(const IElement& element, void** block) const
{
    // Without this test the subtractions below would wrap around for an element of fewer than 4
    // bytes.
    if (element.size() < kLengthSize)
        return kMemErr;
    *block = nullptr;
    return UnFlattenFromKQFlexData(nullptr, block,
                                   {m_flattenedType.data(), int32_t(m_flattenedType.size()), element.bytes() + kLengthSize, int32_t(element.size() - kLengthSize)},
                                   kFlexReadAll, nullptr);
}

MgErr P2PFlexDataConverter::convertToNative(const IElement& element, void* data)
{
    void* block;
    // The new value is read first, so a failed read leaves the old one intact. Then the old
    // value's memory is released and the new bytes are moved in. At the end only the block itself
    // is disposed of, since the handles in it now belong to data.
    if (const MgErr err = ReadValue(element, &block))
        return err;
    (void)m_type.DeflateDatum(data, 1);
    std::memcpy(data, block, uint32_t(m_type.DataSize()));
    DSDisposePtr(block);
    return kNoErr;
}

// Reads the sizes of an array. A peer may claim any size, so the element must have at least a byte for each value: otherwise memory for all
// of them would be requested.
static MgErr SizesOf(const IElement& element, bool hasBytes, std::vector<int32_t>* sizes)
{
    // Two dimensions need 4 + 2 * 4 = 12 bytes.
    if (element.size() < kLengthSize || (element.size() - kLengthSize) / 4 < sizes->size())
        return kMemErr;
    for (size_t i = 0; i < sizes->size(); i++) {
        uint32_t size;
        // Copied bytewise, so the element's bytes need no alignment.
        std::memcpy(&size, element.bytes() + kLengthSize + 4 * i, 4);
        (*sizes)[i] = int32_t(__builtin_bswap32(size));
    }
    int32_t overflow = 0;
    const uint32_t count = uint32_t(NArrayElts(int32_t(sizes->size()), sizes->data(), &overflow));
    // NArrayElts reports no overflow if another size is 0.
    const bool isNegative = std::ranges::any_of(*sizes, [](int32_t size) { return size < 0; });
    // Without the last test a 16-byte element could claim 1000 x 1000 values. Values of size 0 are
    // exempt, because they need no memory.
    return overflow || isNegative || (hasBytes && count > element.size()) ? kMemErr : kNoErr;
}

// First pass over the elements, which looks only at their sizes. These must agree, because the
// rows of one array have equal lengths: two elements of length 3 give sizes {2, 3}, where the
// caller has set the 2, but lengths 3 and 4 give kStreamElementsDifferErr. The rewind lets the
// caller go through the elements again.
MgErr P2PFlexDataConverter::ReadSizes(IInputIterator& elements, std::vector<int32_t>* sizes) const
{
    const uint32_t count = elements.count();
    std::vector<int32_t> own(m_dimensions);
    for (uint32_t i = 0; i < count && m_dimensions; i++) {
        if (const MgErr err = SizesOf(elements.next(), m_valueSize, &own))
            return err;
        if (i && !std::equal(own.begin(), own.end(), sizes->begin() + 1))
            return kStreamElementsDifferErr;
        std::ranges::copy(own, sizes->begin() + 1);
    }
    elements.rewind();
    return kNoErr;
}

// Moves the values into the row. Afterwards the row owns the memory that belongs to them.
MgErr P2PFlexDataConverter::ReadRow(const IElement& element, uint8_t* row, uint32_t length) const
{
    void* block;
    if (const MgErr err = ReadValue(element, &block))
        return err;
    // For an array the block contains its handle, which may be null; otherwise the block is the
    // value itself.
    const UHandle array = m_element ? *static_cast<UHandle*>(block) : nullptr;
    const void* const values = m_element ? array ? m_element.GetFirstEltPtr(array) : nullptr : block;
    (void)ReleaseData(m_value, row, length);
    // The length fits the source, because ReadSizes has found the same sizes in each element. The
    // copy moves the handles in the values too, so only the containers are freed below.
    if (values)
        std::memcpy(row, values, length * m_valueSize);
    DSDisposeHandle(array);
    DSDisposePtr(block);
    return kNoErr;
}

MgErr P2PFlexDataConverter::convertMultipleToNative(IInputIterator& elements, void* valueArray)
{
    return CodeOf([&]() -> MgErr {
        std::vector<int32_t> sizes(1 + m_dimensions);
        sizes[0] = int32_t(elements.count());
        MgErr err = ReadSizes(elements, &sizes);
        UHandle* const array = static_cast<UHandle*>(valueArray);
        if (!err)
            err = SetArraySizes(m_values.Imp(), int32_t(sizes.size()), array, sizes.data());
        const int32_t length = NArrayElts(int32_t(m_dimensions), sizes.data() + 1, nullptr);
        if (err || !*array || !length)
            return err;
        // Second pass. With rows of 3 doubles, row 2 begins 2 * 3 * 8 = 48 bytes after the first
        // value. An error ends the loop with the earlier rows already replaced.
        for (int32_t i = 0; i < sizes[0] && !err; i++)
            err = ReadRow(elements.next(), static_cast<uint8_t*>(m_values.GetFirstEltPtr(*array)) + uint32_t(i) * length * m_valueSize, uint32_t(length));
        return err;
    });
}

}  // namespace

std::unique_ptr<IDataConverter> MakeFlexConverter(const TDR& type, const hyx::BufferWrapper& flattenedType)
{
    return std::make_unique<P2PFlexDataConverter>(type, flattenedType);
}

}  // namespace fq::variable
