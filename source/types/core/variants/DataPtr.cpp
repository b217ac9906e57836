/*
 * Reads, writes and converts data whose type is known only at run time, by pairing a type
 * descriptor with an address. Single numbers go through ConvertNumericData, while timestamps are
 * accessed directly. An array is reached through the address of its handle, so it can be resized
 * in place; GetElements and SetElements convert its elements in runs through ConvertNumbers.
 * DataNodeIter offers elements and cluster fields alike by position. Plain pairs don't own their
 * data; the Owned classes release theirs when they are destroyed.
 */
#include "types/core/variants/DataPtr.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeManager.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include <algorithm>

// Numbers

double JQDataPtr::GetDatumAsDouble() const
{
    if (m_type.IsTimestamp())
        return double(*static_cast<const ATime128*>(m_data));
    double value = 0;
    ConvertNumTo(GetfD(), &value);
    return value;
}

void JQDataPtr::GetDatumAsTimestamp(ATime128* time) const
{
    if (!time)
        DBG_REPORT(kDWarnInternal, "Bad Arg");
    else
        *time = m_type.IsTimestamp() ? *static_cast<const ATime128*>(m_data) : ATime128(GetDatumAsDouble());
}

void JQDataPtr::SetDatumFromDouble(double value) const
{
    if (m_type.IsTimestamp())
        *static_cast<ATime128*>(m_data) = ATime128(value);
    else
        ConvertNumFrom(GetfD(), &value);
}

void JQDataPtr::SetDatumFromTimestamp(const ATime128& time) const
{
    // A timestamp is copied whole, because a double can't hold all of its 128 bits.
    if (m_type.IsTimestamp())
        *static_cast<ATime128*>(m_data) = time;
    else
        SetDatumFromDouble(double(time));
}

void JQDataPtr::ConvertNumTo(const TDR& numericType, void* datum) const { ConvertNumericData(m_type, m_data, numericType, datum, 0); }
void JQDataPtr::ConvertNumFrom(const TDR& numericType, const void* datum) const { ConvertNumericData(numericType, datum, m_type, m_data, 0); }

MgErr JQDataPtr::CopyConvertFrom(const JQDataPtr& source, ConvertFlags flags) const
{
    return source.m_type.CopyDataConvert(m_type, source.m_data, m_data, flags);
}

int32_t JQDataPtr::Deflate() const { return m_data ? m_type.DeflateDatum(m_data, true) : 0; }

int32_t JQDataPtr::NumElts() const
{
    if (m_type.IsSubArrayOnly())
        return NSubArrayElts(TDRNumDims(m_type), static_cast<SubArray*>(m_data)->dimensions, nullptr);
    if (m_type.IsArrayOnly()) {
        // The block of an array starts with its dimension sizes. Sizes 3 and 4 give 12 elements; a
        // null handle gives 0.
        const UHandle array = *static_cast<UHandle*>(m_data);
        return array && *array ? NArrayElts(TDRNumDims(m_type), reinterpret_cast<int32_t*>(*array), nullptr) : 0;
    }
    return m_type.IsClust() ? TDRCluster(m_type).GetNumElts() : 1;
}

// Arrays

DataEltPtr& DataEltPtr::operator+=(int32_t elements)
{
    m_data = static_cast<uint8_t*>(m_data) + elements * m_stride;
    return *this;
}

DataPtr::DataPtr(UHandle* array, const TDR& arrayType) : JQDataPtr(arrayType, array)
{
    if (!arrayType.IsArrayOnly())
        DBG_REPORT(kDWarn, "Type descriptor needs to be of Array type.");
}

MgErr DataPtr::ResizeArray(int32_t count)
{
    const MgErr err = TDRArray(m_type).SetArraySize(&Array(), count);
    // An empty array is kept as a null handle, so Array() can be null after a successful call.
    if (!err && !count)
        DSDisposeHandleAndClear(&Array());
    return err;
}

MgErr DataPtr::SetNumElts(int32_t count)
{
    if (TDRNumDims(m_type) != 1) {
        DBG_REPORT(kDAbort, "SetNumElts needs an array with one dimension");
        return kArgErr;
    }
    const MgErr err = ResizeArray(count);
    // The size goes in front of the elements only once the block has room for them. After a resize
    // to 0 there is no block to write to.
    if (!err && Array())
        *reinterpret_cast<int32_t*>(*Array()) = count;
    return err;
}

DataEltPtr DataPtr::Begin() const
{
    const TDRArray type(m_type);
    if (!type)
        DBG_REPORT(kDAbort, "Only arrays have elements in a row");
    return DataEltPtr(type.GetEltTD(), type && Array() ? type.GetFirstEltPtr(Array()) : nullptr);
}

DataEltPtr DataPtr::End() const { return Begin() += NumElts(); }

// Tries the cheapest way first: one block move for equal type codes, then a conversion of the
// whole run, then one element at a time. Returns the position after the last element written, or
// `to` itself if `count` is not positive.
static DataEltPtr ConvertNumbers(DataEltPtr from, DataEltPtr to, int32_t count)
{
    const TDTypeCode code = PlainTypeCode(from.GetTD().GetTypeCode());
    if (count > 0 && IsBasicNumericCode(code) && code == PlainTypeCode(to.GetTD().GetTypeCode())) {
        MoveBlock(from.GetData(), to.GetData(), count * NumSize(code));
        return to += count;
    }
    if (count > 0 && from.GetTD().IsBasicNumeric() && to.GetTD().IsBasicNumeric()) {
        ConvertNumRun(code, from.GetData(), to.GetTD().GetTypeCode(), to.GetData(), count);
        return to += count;
    }
    for (; count > 0; --count, ++from, ++to)
        from.ConvertNumTo(to.GetTD(), to.GetData());
    return to;
}

void DataPtr::GetElements(NumberTypeCode typeCode, OrNull<void*> numbers, int32_t capacity, int32_t* count) const
{
    *count = NumElts();
    if (!numbers)
        return;
    const TDR type(MakeDefault(typeCode));
    // With 12 elements and a capacity of 10, ten are converted and *count still says 12, so the
    // caller can see that some are missing. With 4 elements, the last six places are cleared.
    const int32_t converted = std::min(*count, capacity);
    const DataEltPtr rest = ConvertNumbers(Begin(), DataEltPtr(type, numbers), converted);
    ClearMem(rest.GetData(), (capacity - converted) * type.DataSize());
}

MgErr DataPtr::SetElements(NumberTypeCode typeCode, const void* numbers, int32_t count)
{
    // Resizing may move the block, so Begin is called only afterwards.
    const MgErr err = SetNumElts(count);
    if (!err)
        ConvertNumbers(DataEltPtr(TDR(MakeDefault(typeCode)), const_cast<void*>(numbers)), Begin(), count);
    return err;
}

// Data of their own

OwnedDatum::OwnedDatum(const TDR& type) : JQDataPtr(type, DSNewPClr(type.DataSize()))
{
    if (m_type.InflateDefData(m_data, kForNewDatum, kIsClear))
        DBG_REPORT(kDAbort, "No memory for a datum of type " << DbgFmtHex(type.GetTypeCode()));
}

void OwnedDatum::Dispose()
{
    // The handles lie in the block, so they must be released before it. The null left behind keeps
    // the destructor from releasing twice after an explicit call.
    Deflate();
    DSDisposePtr(std::exchange(m_data, nullptr));
}

// The base is constructed before m_array gets its null, so the constructor of DataPtr must only
// store the address and not read the handle.
OwnedArrayDataPtr::OwnedArrayDataPtr(NumberTypeCode typeCode) : DataPtr(&m_array, TDRArray(1, TDR(MakeDefault(typeCode)))) {}

// Places in data

DataNodeIter::DataNodeIter(const JQDataPtr& container) : JQDataPtr(container)
{
    if (m_type.IsMDT())
        m_type = TDRMeasureData(m_type).GetMDTElement();
    if (m_type.IsClust()) {
        // The whole cluster must be saved first, because Advance finds fields through m_cluster
        // and its result overwrites this datum.
        m_cluster = *this;
        *this = Advance(0);
    } else if (m_type.IsArrayOnly()) {
        static_cast<JQDataPtr&>(*this) = DataPtr(static_cast<UHandle*>(m_data), m_type).Begin();
        m_inArray = true;
    }
}

DataNodeIter DataNodeIter::Advance(int32_t count) const
{
    DataNodeIter next = *this;
    if (m_cluster.GetTD()) {
        const TDRCluster cluster(m_cluster.GetTD());
        // Fields differ in type and size, so each step looks the field up by its index instead of
        // adding a stride.
        next.m_index += count;
        next.m_type = cluster.GetEltTD(next.m_index);
        next.m_data = cluster.GetEltDataPtr(next.m_index, m_cluster.GetData());
    } else if (m_inArray) {
        next.m_data = (DataEltPtr(m_type, m_data) += count).GetData();
    } else if (count) {
        DBG_REPORT(kDAbort, "A single datum has no others beside it");
    }
    return next;
}

JQDataPtr GetElementDatum(const JQDataPtr& container, int32_t index) { return DataNodeIter(container).Advance(index); }

DataNodeIter GetClusterFieldsBegin(const JQDataPtr& cluster)
{
    return DataNodeIter(cluster.GetTD().IsClust() ? cluster : JQDataPtr());
}
