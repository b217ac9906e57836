#include "types/kinds/containers/StridedData.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/TDCompare.h"
#include <algorithm>

static void FillFromArray(StridedData& elements, const ArrayBlock& elts, UHandle array)
{
    elements.data = elts.At(array, 0);
    uint32_t stride = elts.size;  // may overflow if a later dimension has no elements
    for (int32_t i = elements.numDims - 1; i >= 0; i--) {
        elements.dims[i] = {GetDimensionSize(*array, i), int32_t(stride)};
        stride *= elements.dims[i].size;
    }
}

StridedData::StridedData(const TDArrayBaseImp& td, OrNull<const void*> datum) : numDims(td.NumDims())
{
    const ArrayBlock elts(td);
    element = elts.td;
    if (td.IsSubArrayOnly()) {
        const auto* const view = static_cast<const SubArray*>(datum);
        data = view ? view->dataPtr : nullptr;
        if (data)
            std::copy_n(view->dimensions, numDims, dims);
    } else if (const UHandle array = datum ? *static_cast<const UHandle*>(datum) : nullptr) {
        FillFromArray(*this, elts, array);
    }
    if (!data)
        std::fill_n(dims, numDims, StridedDimension{});
}

int32_t StridedData::DenseFrom() const
{
    uint32_t stride = element->DataSizeCore(nullptr);
    int32_t first = numDims;
    while (first > 0 && uint32_t(dims[first - 1].stride) == stride)
        stride *= dims[--first].size;
    return first;
}

bool IsFlatArrayTD(const TDImp* td, OrNull<const void*> datum)
{
    if (!td->IsArrayOnly() && !td->IsSubArrayOnly())
        return false;
    const auto& array = static_cast<const TDArrayBaseImp&>(*td);
    const bool isDense = td->IsArrayOnly() || StridedData(array, datum).DenseFrom() == 0;
    return isDense && array.GetEltTDImpPtr() && IsFlatNumericTD(array.GetEltTDImpPtr().Get());
}

// Writing

static void WritePackedRow(JQDataWriter* writer, const uint8_t* data, const StridedDimension& row)
{
    uint16_t word = 0;
    for (int32_t i = 0; i < row.size; i++, data += row.stride) {
        word |= (*data != 0) << (15 - i % 16);
        if (i % 16 == 15 || i == row.size - 1)
            writer->WriteU16(std::exchange(word, 0));
    }
}

// Writes the elements of all dimensions from `dimension` on. From dimension `blocksFrom` on the elements lie in one block.
static void WriteElts(JQDataWriter* writer, const StridedData& from, const uint8_t* data, int32_t dimension, int32_t blocksFrom)
{
    if (dimension >= blocksFrom)
        return from.element->WriteRun(writer, data, from.CountFrom(dimension));
    const StridedDimension& all = from.dims[dimension];
    for (int32_t i = 0; i < all.size && !writer->GetError(); i++)
        WriteElts(writer, from, data + i * all.stride, dimension + 1, blocksFrom);
}

static void WritePackedRows(JQDataWriter* writer, const StridedData& from, const uint8_t* data, int32_t dimension)
{
    const StridedDimension& all = from.dims[dimension];
    if (dimension == from.numDims - 1)
        WritePackedRow(writer, data, all);
    else
        for (int32_t i = 0; i < all.size; i++)
            WritePackedRows(writer, from, data + i * all.stride, dimension + 1);
}

void WriteStrided(JQDataWriter* writer, const StridedData& from)
{
    int32_t overflow;
    const int32_t count = NSubArrayElts(from.numDims, from.dims, &overflow);
    if (overflow)
        DBG_REPORT(kDWarn, "Array number of elements overflowed");
    for (int32_t i = 0; i < from.numDims; i++)
        writer->WriteI32(overflow ? 0 : from.dims[i].size);
    if (!count || !from.data || !from.HasElementData())
        return;
    if (from.numDims && PacksBooleans(writer, from.element))
        return WritePackedRows(writer, from, from.data, 0);
    return WriteElts(writer, from, from.data, 0, from.DenseFrom());
}

bool HasOneFlatSize(const TDImp& element) { return !element.DataShape(kShapeHoldsHandles) && element.IsFlatDataFixedSize(); }

int32_t FlatSizeOfStrided(JQDataWriter* writer, const StridedData& from)
{
    const int32_t header = 4 * from.numDims;
    const int32_t count = from.data && from.HasElementData() ? from.CountFrom(0) : 0;
    if (!count)
        return header;
    if (from.numDims && PacksBooleans(writer, from.element)) {
        const int32_t rowLength = from.dims[from.numDims - 1].size;
        return header + 2 * (count / rowLength) * ((rowLength + 15) / 16);
    }
    if (HasOneFlatSize(*from.element))
        return header + count * from.element->FlatDataSize(writer, nullptr);
    return header + FlatDataSizeOfStridedBlock(writer, from.element, from.data, from.numDims, from.dims);
}

static int64_t PackedWordsOf(const std::vector<int32_t>& declared)
{
    std::vector<int32_t> sizes(declared.size());
    std::ranges::transform(declared, sizes.begin(), DeclaredCapacity);
    return NPackedBoolWords(int32_t(sizes.size()), sizes.data(), nullptr);
}

int32_t FlatSizeOfArrayType(JQDataWriter* writer, const TDArrayBaseImp& td)
{
    const ArrayCapacity capacity = td.GetCapacity();
    if (capacity.kind == ArrayCapacity::kTooLarge)
        return -1;
    const int64_t count = capacity.kind == ArrayCapacity::kFixed ? capacity.count : 0;
    int64_t size = 4 * td.NumDims();
    if (count && PacksBooleans(writer, ArrayBlock(td).td))
        size += 2 * PackedWordsOf(td.GetDims());
    else if (count)
        size += count * ArrayBlock(td).td->FlatDataSize(writer, nullptr);
    return size <= INT32_MAX ? int32_t(size) : -1;
}

// Default values

// Resets the elements of one dimension, beginning with `first`. There may be millions of them,
// so elements without handles are cleared as a block.
static MgErr ResetElts(const StridedData& to, uint8_t* data, int32_t dimension, int32_t first)
{
    if (dimension == to.numDims)
        return to.element->ResetToDefaultData(data);
    const StridedDimension& all = to.dims[dimension];
    if (first < all.size && dimension >= to.DenseFrom() && !to.element->DataShape(kShapeHoldsHandles)) {
        const uint32_t bytes = (all.size - first) * all.stride;
        ClearMem(data + first * all.stride, bytes);
        return InflateElements(*to.element, data + first * all.stride, bytes / to.element->DataSizeCore(nullptr), kForNewDatum);
    }
    MgErr err = kNoErr;
    for (int32_t i = first; i < all.size && !err; i++)
        err = ResetElts(to, data + i * all.stride, dimension + 1, 0);
    return err;
}

// Reading. Without a destination the elements are skipped.

static MgErr ReadElts(JQDataReader* reader, const int32_t* sizes, const StridedData& to, bool isNew, OrNull<uint8_t*> data, int32_t dimension)
{
    if (dimension == to.numDims) {
        reader->ReadData(TDR(to.element), data, 1);
        return reader->GetError();
    }
    MgErr err = kNoErr;
    const int32_t size = data ? to.dims[dimension].size : 0;
    for (int32_t i = 0; i < sizes[dimension] && !err; i++)
        err = ReadElts(reader, sizes, to, isNew, i < size ? data + i * to.dims[dimension].stride : nullptr, dimension + 1);
    return err || !data || isNew ? err : ResetElts(to, data, dimension, sizes[dimension]);
}

// If one size is 0 there are no elements, but looping over the other sizes could still take very long. So all sizes are then replaced by 0.
MgErr ReadStrided(JQDataReader* reader, const int32_t* sizes, const StridedData& to, bool isNew)
{
    if (!to.HasElementData())
        return reader->GetError();
    const bool hasElements = NArrayElts(to.numDims, sizes, nullptr);
    return ReadElts(reader, hasElements ? sizes : kNoSizes, to, isNew, to.CountFrom(0) ? to.data : nullptr, 0);
}

// Copies

namespace {
class StridedCopy {
public:
    StridedCopy(const StridedData& from, const StridedData& to, ConvertFlags flags)
        : m_from(from), m_to(to), m_flags(flags), m_blocksFrom(CanMoveElements() ? FirstEqualDimension() : to.numDims + 1),
          m_numbersFrom(AreNumbers() ? FirstEqualDimension() : to.numDims + 1)
    {
    }

    MgErr Copy(const uint8_t* from, uint8_t* to, int32_t dimension) const
    {
        if (dimension >= m_blocksFrom)
            return MoveBlock(from, to, m_to.CountFrom(dimension) * m_to.element->DataSizeCore(nullptr)), kNoErr;
        if (dimension >= m_numbersFrom)
            return ConvertNumRun(m_from.element->GetTypeCode(), from, m_to.element->GetTypeCode(), to, m_to.CountFrom(dimension)), kNoErr;
        if (dimension == m_to.numDims)
            return m_from.element->CopyDataConvert(m_to.element, from, to, m_flags);
        const StridedDimension &source = m_from.dims[dimension], &all = m_to.dims[dimension];
        MgErr err = kNoErr;
        for (int32_t i = 0; i < std::min(source.size, all.size) && !err; i++)
            err = Copy(from + i * source.stride, to + i * all.stride, dimension + 1);
        return err ? err : ResetElts(m_to, to, dimension, source.size);
    }

private:
    bool CanMoveElements() const
    {
        return !m_to.element->DataShape(kShapeHoldsHandles) &&
               (m_from.element == m_to.element || CmpTDImp(m_to.element, m_from.element, kCmpAnyTypedef) <= kDiffSlight);
    }
    bool AreNumbers() const { return m_from.element->IsBasicNumeric() && m_to.element->IsBasicNumeric() && !m_to.element->HasEnum(); }
    // Returns the first dimension from which the sizes of both sides are equal and their
    // elements lie in one block. Such elements can be moved or converted together.
    int32_t FirstEqualDimension() const
    {
        int32_t first = m_to.numDims;
        while (first > 0 && m_from.dims[first - 1].size == m_to.dims[first - 1].size)
            first--;
        return std::max({first, m_from.DenseFrom(), m_to.DenseFrom()});
    }

    const StridedData& m_from;
    const StridedData& m_to;
    int32_t m_flags;
    int32_t m_blocksFrom;
    int32_t m_numbersFrom;
};
}  // namespace

MgErr CopyStrided(const StridedData& from, const StridedData& to, ConvertFlags flags)
{
    return to.HasElementData() && to.CountFrom(0) ? StridedCopy(from, to, flags).Copy(from.data, to.data, 0) : kNoErr;
}

MgErr CopyFixedSizeArrayData(const TDR& destinationArrayTD, const TDR& sourceArrayTD, const void* source, void* destination)
{
    const TDRArrayBase from(sourceArrayTD), to(destinationArrayTD);
    if (from.GetNumDims() != to.GetNumDims() || !source || !destination)
        return kArgErr;
    if (!to.GetNumDims())
        return kNoErr;
    const StridedData target(*to.Imp(), destination);
    return target.data ? CopyStrided(StridedData(*from.Imp(), source), target, 0) : kNoErr;
}

// Conversion

static MgErr MakeView(const StridedData& from, const TDArrayBaseImp& viewTD, OrNull<SubArray*> view, const char* caller)
{
    if (!view)
        return kNoErr;
    if (!from.data) {
        ClearMem(view, viewTD.DataSizeCore(nullptr));
        return kNoErr;
    }
    constexpr uint32_t kNeedsCopy = kDiffType | kDiffConvert | kDiffDims | kDiffFields;
    const TDImp* const element = ArrayBlock(viewTD).td;
    if (element != from.element && (CmpTDImp(element, from.element, 0) & kNeedsCopy))
        return kArgErr;
    view->dataPtr = from.data;
    for (int32_t i = 0; i < from.numDims; i++) {
        const int32_t declared = viewTD.GetDimSize(i), size = from.dims[i].size;
        if (IsFixedSize(declared) && DeclaredCapacity(declared) > size) {
            DBG_REPORT(kDWarn, caller << " dim=" << DeclaredCapacity(declared) << " dimsrc=" << size);
            return kArgErr;
        }
        view->dimensions[i] = {std::min(size, DeclaredCapacity(declared)), from.dims[i].stride};
    }
    return kNoErr;
}

static bool LiesIn(const StridedData& elements, OrNull<UHandle> array)
{
    return array && elements.data >= *array && elements.data < *array + DSGetHandleSize(array) && elements.CountFrom(0);
}

static MgErr MakeArray(const StridedData& from, const TDArrayImp& arrayTD, UHandle* array, ConvertFlags flags)
{
    if (!array)
        return kArgErr;
    if (LiesIn(from, *array)) {  // the source must remain valid until everything is copied
        UHandle copy = nullptr;
        MgErr err = MakeArray(from, arrayTD, &copy, flags);
        if (!err)
            err = DSSwapHandles(copy, *array);
        arrayTD.DeflateData(&copy, &copy + 1, true);
        return err;
    }
    int32_t sizes[kMaxDimensions];
    std::transform(from.dims, from.dims + from.numDims, sizes, [](const StridedDimension& dimension) { return dimension.size; });
    if (const MgErr err = arrayTD.TakeSizes(sizes, array))
        return err;
    return *array ? CopyStrided(from, StridedData(arrayTD, array), flags) : kNoErr;
}

MgErr ConvertArrayData(const TDArrayBaseImp& td, OrNull<const void*> source, const TDImp* destinationTD, void* destination, ConvertFlags flags,
                       _DebugOutputLevel severity)
{
    if (!destinationTD->IsArrayOnly() && !destinationTD->IsSubArrayOnly()) {
        DBG_REPORT(severity, "CopyDataConvert tcDst=" << DbgFmtHex(destinationTD->GetTypeCode()) << ", tcSrc=" << DbgFmtHex(td.GetTypeCode()));
        return kArgErr;
    }
    const auto& arrayTD = static_cast<const TDArrayBaseImp&>(*destinationTD);
    if (arrayTD.NumDims() != td.NumDims()) {
        DBG_REPORT(severity, "CopyDataConvert dims=" << arrayTD.NumDims() << ", dimsSrc=" << td.NumDims());
        return kArgErr;
    }
    const StridedData from(td, source);
    if (arrayTD.IsSubArrayOnly())
        return MakeView(from, arrayTD, static_cast<SubArray*>(destination), td.IsSubArrayOnly() ? "CopySubArrayToSubArray" : "CopyArrayToSubArray");
    return MakeArray(from, static_cast<const TDArrayImp&>(arrayTD), static_cast<UHandle*>(destination), flags);
}
