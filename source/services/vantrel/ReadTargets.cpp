#include "services/vantrel/ReadTargets.h"
#include "core/JQExcept.h"
#include "services/vantrel/Properties.h"
#include "services/vantrel/VantrelLibrary.h"
#include "text/numbers/NumericSupport.h"
#include "types/kinds/containers/DataCopy.h"
#include <algorithm>
#include <cstring>

static AutoDSPtr<uint8_t*> NewBuffer(uint32_t count, int32_t storedType)
{
    const uint64_t bytes = uint64_t(count) * VntDataTypeSize(TDTypeCode(storedType)) + 4;
    if (bytes > UINT32_MAX)
        throw vntException(kArgErr);
    return AutoDSPtr<uint8_t*>(static_cast<uint8_t*>(OrThrow(DSNewPtr(uint32_t(bytes)))));
}

VantrelReadTarget::VantrelReadTarget(VntObject itsObject, void* itsDestination, uint32_t itsCount, const TDR& itsElement, VntStoredType type)
    : object(itsObject), destination(static_cast<uint8_t*>(itsDestination)), place(destination), count(itsCount), element(itsElement), storedType(type)
{
    const TDTypeCode elementType = TDTypeCode(element.GetTypeCode() & ~kTCWithAttribute);
    const bool isSame = elementType == storedType && !(element.IsFixedPoint() && element.DataSize() != VntDataTypeSize(TDTypeCode(storedType)));
    if (isSame || (element.IsBool() && !element.IsBoolU16() && storedType == kVntUInt8))
        return;
    if (!element.IsNumeric() || storedType <= kVntNoData || storedType > kTCUnitFloatExt)
        throw vntException(kVntOtherTypeErr);
    const int32_t growth = element.DataSize() - VntDataTypeSize(TDTypeCode(storedType));
    if (element.IsBasicNumeric() && growth > 0) {
        place = destination + count * growth;
    } else {
        buffer = NewBuffer(count, storedType);
        place = buffer;
    }
}

// Converts values in place. Those that are smaller than an element lie at the end of the memory, so that no element overwrites values that
// aren't converted yet.
void VantrelReadTarget::Spread() const
{
    alignas(8) uint8_t part[4096];
    const uint32_t from = VntDataTypeSize(TDTypeCode(storedType)), to = element.DataSize(), most = sizeof part / from;
    for (uint32_t i = 0; i < count; i += most) {
        const uint32_t taken = std::min(count - i, most);
        std::memcpy(part, place + i * from, taken * from);
        ConvertNumRun(storedType, part, element.GetTypeCode(), destination + i * to, int32_t(taken));
    }
}

void VantrelReadTarget::Convert() const
{
    if (place == destination)
        return;
    if (!buffer)
        return Spread();
    if (element.IsBasicNumeric())
        return ConvertNumRun(storedType, buffer, element.GetTypeCode(), destination, int32_t(count));
    const TDR& storedTD = MapVNTDataTypeToTDR(storedType);
    const int32_t from = VntDataTypeSize(TDTypeCode(storedType)), to = element.DataSize();
    for (uint32_t i = 0; i < count; i++)
        ConvertNumericData(storedTD, buffer + i * from, element, destination + i * to, 0);
}

void VantrelReadTargets::Add(VntFile file, VntObject object, const VantrelRange& range, void* destination, uint32_t maxCount, const TDR& element)
{
    const auto count = uint32_t(std::min<uint64_t>(CountVantrelValues(file, object, range), maxCount));
    if (!count)
        return ClearMem(destination, maxCount * element.DataSize());
    const int32_t storedType = VantrelStoredType(file, object);
    if (storedType != kVntString || !element.IsStringOnly()) {
        m_targets.emplace_back(object, destination, count, element, storedType);
        return ClearMem(static_cast<uint8_t*>(destination) + count * element.DataSize(), (maxCount - count) * element.DataSize());
    }
    ReadVantrelStrings(file, object, range.offset, count, static_cast<LStrHandle*>(destination));
}

// The module reads all channels of its buffer at once, and needs memory for each one except those with strings. Channels that the caller
// doesn't want are read into temporary memory.
void VantrelReadTargets::Read(VntFile file, const VantrelRange& range)
{
    if (m_targets.empty())
        return;
    std::vector<void*> places;
    std::vector<AutoDSPtr<uint8_t*>> unwanted;
    auto target = m_targets.begin();
    for (const int32_t object : ListVantrelChannels(file)) {
        if (target != m_targets.end() && target->object == object) {
            places.push_back(target->place);
            ++target;
            continue;
        }
        const uint64_t count = CountVantrelValues(file, object, range);
        const int32_t type = count ? VantrelStoredType(file, object) : int32_t(kVntString);
        if (type == kVntString)
            continue;
        if (count > UINT32_MAX)
            throw vntException(kVntTooLargeErr);
        unwanted.push_back(NewBuffer(uint32_t(count), type));
        places.push_back(unwanted.back());
    }
    const uint64_t count = range.count ? *range.count : UINT64_MAX;
    gVantrel.VntFileBufReadMulti(places.data(), 0, range.offset, uint32_t(std::min<uint64_t>(count, UINT32_MAX)), file);
    for (const VantrelReadTarget& each : m_targets)
        each.Convert();
    m_targets.clear();
}

void ReadVantrelChannel(VntFile file, VntObject object, const TDRArray& type, void* array, const VantrelRange& range, VantrelReadTargets* targets,
                        bool* isEndInOut)
{
    const uint64_t count = CountVantrelValues(file, object, range);
    if (void* const first = ResizeVantrelOutput(array, type, count))
        targets->Add(file, object, range, first, uint32_t(count), type.GetEltTD());
    IsVantrelEndOfData(isEndInOut, range, file, object);
}

void ReadVantrelRows(VntFile file, const std::vector<int32_t>& channels, const TDRArray& type, void* array, const VantrelRange& range,
                     VantrelReadTargets* targets, bool* isEndInOut)
{
    uint64_t longest = 0;
    for (const int32_t channel : channels)
        longest = std::max(longest, CountVantrelValues(file, channel, range));
    auto* row = static_cast<uint8_t*>(ResizeVantrelOutput2D(array, type, channels.size(), longest));
    for (const int32_t channel : channels) {
        if (row) {
            targets->Add(file, channel, range, row, uint32_t(longest), type.GetEltTD());
            row += longest * type.GetEltTD().DataSize();
        }
        IsVantrelEndOfData(isEndInOut, range, file, channel);
    }
}
