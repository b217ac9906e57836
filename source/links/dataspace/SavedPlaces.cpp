#include "links/dataspace/SavedPlaces.h"
#include "exec/dataspace/DSTables.h"
#include "links/dataspace/DSToDSLinkRef.h"
#include "links/external/DSToExtFuncLinkRef.h"
#include "units/graph/DSLinkObj.h"
#include <algorithm>

namespace {

enum PartUse { kOnlyRead, kWritten, kCallRecord };

struct Part : DSRange {
    int32_t offset;  // offset of the place
    PartUse use;
};

class PlacesOf {
public:
    explicit PlacesOf(DataSpace* dataSpace) : m_dataSpace(dataSpace) {}

    // Returns true as soon as one part passes the test.
    template <class Test> bool AnyPart(QuadChar kind, const GenericList<int32_t>& offsets, Test test) const
    {
        return std::ranges::any_of(offsets, [&](int32_t offset) { return AnyPartAt(kind, offset, test); });
    }
    bool IsSound(const Part& part) const
    {
        const int32_t size = part.end - part.begin;
        if (part.begin % 4 != 0)
            return false;
        switch (part.use) {
        case kOnlyRead: return DSOffsetInBounds(m_dataSpace, part.begin, size);
        case kWritten: return IsPlainBlockAt(m_dataSpace, part.begin, size);
        case kCallRecord: return DSToExtFuncLinkRef::IsRecordAt(m_dataSpace, part.begin);
        }
        return false;
    }

private:
    template <class Test> bool AnyPartAt(QuadChar kind, int32_t offset, Test test) const
    {
        const auto passes = [&](int32_t begin, int64_t size, PartUse use) {
            return test(Part{{begin, int32_t(std::min<int64_t>(begin + size, INT32_MAX))}, offset, use});
        };
        if (kind != DSToExtFuncLinkRef::kType)
            return passes(offset, kind == DSToDSLinkRef::kType ? 8 : sizeof(void*), kWritten);
        using Place = DSToExtFuncLinkRef::Place;  // used only to tell where the record lies
        const int32_t record = DSOffsetInBounds(m_dataSpace, offset, sizeof(Place)) ? DSDatum<Place>(m_dataSpace->Header(), offset)->record : 0;
        return passes(offset, sizeof(Place), kOnlyRead) || (record && passes(record, sizeof(DSToExtFuncLinkRef::Record), kCallRecord));
    }

    DataSpace* const m_dataSpace;
};

// The parts, sorted, so that searches stay fast with thousands.
class OwnParts {
public:
    OwnParts(const PlacesOf& places, QuadChar kind, const GenericList<int32_t>& offsets)
    {
        (void)places.AnyPart(kind, offsets, [&](const Part& part) { return m_parts.push_back(part), false; });
        const auto asNumbers = [](const Part& part) { return std::pair(part.begin, part.end); };
        std::ranges::sort(m_parts, {}, asNumbers);
        const auto twice = std::ranges::unique(m_parts, {}, [](const Part& part) { return std::tuple(part.begin, part.end, part.offset); });
        m_parts.erase(twice.begin(), twice.end());
    }
    const std::vector<Part>& All() const { return m_parts; }
    bool OverlapEachOther() const
    {
        return std::ranges::adjacent_find(m_parts, [](const Part& a, const Part& b) { return a.Overlaps(b); }) != m_parts.end();
    }
    const Part* At(const DSRange& range) const  // returns the first part in that range, or null
    {
        const auto found = std::ranges::partition_point(m_parts, [&](const Part& part) { return part.end <= range.begin; });
        return found != m_parts.end() && found->Overlaps(range) ? &*found : nullptr;
    }

private:
    std::vector<Part> m_parts;
};

// What the engine uses of a data space: ranges in their order, with a gap between any two.
class EngineParts {
public:
    // The references of a data space are read one after the other, and a large panel has a hundred thousand ranges, so they are kept
    // for the next reference.
    static const EngineParts& Of(DataSpace* dataSpace, LinkObj* refer)
    {
        static constinit EngineParts last;
        const bool isFirst = refer->GetRefs().Count() == 0;
        if (isFirst || last.m_dataSpace != dataSpace)
            last.Collect(dataSpace);
        return last;
    }
    bool Overlap(const DSRange& range) const
    {
        const auto found = std::ranges::partition_point(m_ranges, [&](const DSRange& own) { return own.end <= range.begin; });
        return found != m_ranges.end() && found->Overlaps(range);
    }

private:
    void Collect(DataSpace* dataSpace)
    {
        m_dataSpace = nullptr;  // until all ranges are there
        m_ranges = RangesOfEngine(dataSpace->Header());
        std::erase_if(m_ranges, [](const DSRange& range) { return range.begin >= range.end; });
        std::ranges::sort(m_ranges, {}, &DSRange::begin);
        size_t count = 0;
        for (const DSRange& range : m_ranges)
            if (count && range.begin <= m_ranges[count - 1].end)
                m_ranges[count - 1].end = std::max(m_ranges[count - 1].end, range.end);
            else
                m_ranges[count++] = range;
        m_ranges.resize(count);
        m_ranges.shrink_to_fit();  // they stay after the load, and those of a large panel have mostly become one
        m_dataSpace = dataSpace;
    }

    const DataSpace* m_dataSpace = nullptr;
    std::vector<DSRange> m_ranges;
};

}  // namespace

static bool LieOverOthers(const OwnParts& own, QuadChar kind, const QualifiedName& refee, const PlacesOf& places, LinkObj* refer)
{
    return std::ranges::any_of(refer->GetRefs(), [&](LinkRef* ref) {
        const auto hasSameRefee = [&] { return ref->GetType() == kind && ref->Identity().GetName().Equals(refee); };
        return places.AnyPart(ref->GetType(), static_cast<DataSpaceLinkRef*>(ref)->GetOffsets(), [&](const Part& other) {
            const Part* const part = own.At(other);
            return part && !(part->offset == other.offset && hasSameRefee());
        });
    });
}

// Tells whether the parts suit the table of calls, where compiled code has one record of 8 bytes for each call.
static bool SuitsCalls(const OwnParts& own, QuadChar kind, const DSRange& calls)
{
    return std::ranges::all_of(own.All(), [&](const Part& part) {
        return !part.Overlaps(calls) || (kind == DSToDSLinkRef::kType && (part.begin - calls.begin) % 8 == 0);
    });
}

MgErr CheckPlaces(QuadChar kind, const QualifiedName& refee, const GenericList<int32_t>& offsets, LinkObj* dataSpaceRefer)
{
    DataSpace* const dataSpace = static_cast<DSLinkObj*>(dataSpaceRefer)->GetDS();
    const PlacesOf places(dataSpace);
    const OwnParts own(places, kind, offsets);
    const EngineParts& engines = EngineParts::Of(dataSpace, dataSpaceRefer);
    const bool areSound = std::ranges::all_of(own.All(), [&](const Part& part) { return places.IsSound(part); }) && !own.OverlapEachOther() &&
                          SuitsCalls(own, kind, RangeOfCalls(dataSpace->Header())) &&
                          std::ranges::none_of(own.All(), [&](const Part& part) { return engines.Overlap(part); });
    return areSound && !LieOverOthers(own, kind, refee, places, dataSpaceRefer) ? kNoErr : kCorruptErr;
}
