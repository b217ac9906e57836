#include "exec/dataspace/DSTables.h"
#include "types/core/descriptors/TDUtilities.h"
#include <algorithm>

namespace {
class EngineRanges {
public:
    explicit EngineRanges(DSHeader* header) : m_header(header), m_init(DSInitBlock(header)) {}

    std::vector<DSRange> Find()
    {
        m_ranges.push_back({0, int32_t(sizeof(DSHeader) + sizeof(DSInit))});
        for (const DSTableKind& kind : {kDebugTable, kDebugIndex, kStartNodes, kSignals, kClumps, kCharts, kNodeFlags, kListH, kProfilerResults})
            (void)Add(m_init->*kind.place, m_init->*kind.count, kind.recordSize);
        (void)Add(m_init->listsPlace, WordsOfLists(*m_init), 4);
        if (m_init->paramTable > 0)
            (void)Add(m_init->paramTablePlace, 1, sizeof(KQParamTable) + std::max<int64_t>(m_init->paramCount, 0) * sizeof(KQParam));
        if (const int32_t elements = Add(m_init->fpElementTablePlace, m_init->fpElementCount, kPanelElements.recordSize))
            for (int32_t i = 0; i < m_init->fpElementCount; i++)
                AddPartsOf(DSDatum<FPDCOInfoTableEntry>(m_header, elements)[i]);
        return std::move(m_ranges);
    }

private:
    int32_t Add(int32_t place, int64_t count, int64_t recordSize)  // its offset; 0: there is none
    {
        const DSTM& map = *m_header->typeMap;
        if (place <= 0 || uint32_t(place) >= map.GetSize() || count <= 0)
            return 0;
        const int32_t offset = map.GetDSOffset(uint32_t(place));
        return AddAt(offset, count * recordSize) ? offset : 0;
    }
    bool AddAt(int32_t offset, int64_t size)
    {
        const bool fits = size <= INT32_MAX && DSOffsetInBounds(m_header->owner, offset, int32_t(size));
        if (fits)
            m_ranges.push_back({offset, offset + int32_t(size)});
        return fits;
    }
    // Where the engine notes its state, and the pointers through which the code finds the value.
    void AddPartsOf(const FPDCOInfoTableEntry& element)
    {
        (void)AddAt(element.statusOffset, sizeof(FPDCOStatus));
        if (element.valueSlot > 0)
            (void)AddAt(element.valueSlot, sizeof(void*));
        if (element.arrayView)
            (void)AddAt(element.arrayView, int32_t(sizeof(void*) + element.nDims * sizeof(StridedDimension)));
    }

    DSHeader* const m_header;
    const DSInit* const m_init;
    std::vector<DSRange> m_ranges;
};
}  // namespace

int64_t WordsOfLists(const DSInit& init)
{
    int64_t total = 0;
    for (const int32_t count : {init.countA, init.countB, init.countC, init.countD, init.countE, init.countF})
        total += count;
    return total;
}

static bool HasInitBlock(const DSHeader* header) { return header->typeMap && DSOffsetInBounds(header->owner, sizeof(DSHeader), sizeof(DSInit)); }

DSRange RangeOfCalls(DSHeader* header)
{
    if (!HasInitBlock(header))
        return {};
    const DSInit& init = *DSInitBlock(header);
    const bool hasCalls = init.callOffsetsPlace > 0 && uint32_t(init.callOffsetsPlace) < header->typeMap->GetSize() && init.callOffsetCount > 0 &&
                          init.callOffsetCount <= INT32_MAX / kCallOffsets.recordSize;
    const int32_t begin = hasCalls ? header->typeMap->GetDSOffset(uint32_t(init.callOffsetsPlace)) : 0;
    const int32_t size = hasCalls ? init.callOffsetCount * kCallOffsets.recordSize : 0;
    return DSOffsetInBounds(header->owner, begin, size) ? DSRange{begin, begin + size} : DSRange{};
}

std::vector<DSRange> RangesOfEngine(DSHeader* header)
{
    return HasInitBlock(header) ? EngineRanges(header).Find() : std::vector<DSRange>{{0, int32_t(sizeof(DSHeader))}};
}
