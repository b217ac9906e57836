#include "exec/dataspace/DataPlaces.h"
#include "types/kinds/containers/TDCluster.h"
#include <algorithm>
#include <ranges>

// Returns the last entry that begins at the offset or before it. The data lie in the order of their entries.
static uint32_t EntryBefore(const DSTM& map, int32_t offset)
{
    const auto entries = std::views::iota(0u, map.GetSize());
    const auto next = std::ranges::partition_point(entries, [&](uint32_t i) { return map.GetDSOffset(i) <= offset; });
    return next == entries.begin() ? 0 : uint32_t(next - entries.begin()) - 1;
}

// Returns whether that part of a datum holds no handle. Compilers describe places for addresses as blocks, numbers or
// pointers.
static bool IsPlain(const TDR& type, int32_t begin, int32_t end)
{
    if (type.IsSizedBlock() || type.IsTypeBlock() || (!type.DataShapeOne() && !type.DataShapeZero()))
        return true;
    const TDRCluster record(type);
    for (uint32_t i = 0; i < record.GetNumElts(); i++) {
        const TDR field = record.GetEltTD(i);
        const int32_t place = record.GetEltOffset(i);
        if (begin < place + field.DataSize() && place < end && !IsPlain(field, begin - place, end - place))
            return false;
    }
    return record.GetNumElts() != 0;
}

bool IsPlainBlockAt(const DataSpace* dataSpace, int32_t offset, int64_t size)
{
    const DSTM& map = *dataSpace->Header()->typeMap;
    uint32_t i = EntryBefore(map, offset);
    if (i == 0 || size < 0 || size > INT32_MAX || !DSOffsetInBounds(dataSpace, offset, int32_t(size)))
        return false;
    if (!map.GetTME(i).HasStorage() || offset >= map.GetDSOffset(i) + map.GetTME(i).GetTD().DataSize())
        return false;  // the offset lies between two data
    for (; i < map.GetSize() && map.GetDSOffset(i) < offset + size; i++) {
        const int32_t begin = offset - map.GetDSOffset(i);
        if (map.GetTME(i).HasStorage() && !IsPlain(map.GetTME(i).GetTD(), begin, begin + int32_t(size)))
            return false;
    }
    return true;
}

bool HasSameData(const TDR& a, const TDR& b)
{
    constexpr uint32_t kSameData = kDiffSlight | kDiffEnumItems | kDiffUnits | kDiffLabel;
    if (a == b)
        return true;
    if (a.DataSize() != b.DataSize() || a.DataShapeOne() != b.DataShapeOne())
        return false;
    return !a.DataShapeOne() || !(a.CmpTD(b, kCmpNoTypedefs) & ~kSameData);
}

static bool HasDatumIn(const TDR& whole, int32_t offset, const TDR& type)
{
    if (offset == 0 && HasSameData(whole, type))
        return true;
    const TDRCluster cluster(whole);
    for (uint32_t field = cluster.GetNumElts(); field-- > 0;)
        if (const int32_t begin = cluster.GetEltOffset(field); begin <= offset)
            return HasDatumIn(cluster.GetEltTD(field), offset - begin, type);
    return false;
}

bool HasDatumAt(const DataSpace* dataSpace, int32_t offset, const TDR& type)
{
    if (type && type.DataSize() == 0)
        return DSOffsetInBounds(dataSpace, offset, 0);  // such data take no room, so other data may begin there as well
    const DSTM& map = *dataSpace->Header()->typeMap;
    for (uint32_t i = EntryBefore(map, offset); i > 0; i--) {  // entries without a datum of their own may begin at the same offset
        const TypeMapEntry& entry = map.GetTME(i);
        if (HasDatum(entry))
            return HasDatumIn(entry.GetTD(), offset - entry.GetDSOffset(), type);
    }
    return false;
}
