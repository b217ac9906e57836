#include "exec/charts/StripChart.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"

static DSInit* InitBlockOf(OrNull<DSHeader*> header) { return header && header->initialized ? DSInitBlock(header) : nullptr; }

ChartGroups::ChartGroups(DSHeader* header) : m_header(header), m_left(0), m_offset(0)
{
    if (const DSInit* const init = InitBlockOf(header)) {
        m_left = init->charts ? init->chartCount : 0;
        m_offset = init->charts;
    }
}

ChartGroup* ChartGroups::Next()
{
    if (m_left <= 0 || !DSOffsetInBounds(m_header->owner, m_offset, sizeof(ChartGroup)))
        return nullptr;
    ChartGroup* const group = DSDatum<ChartGroup>(m_header, m_offset);
    if (group->count < 0 || !DSOffsetInBounds(m_header->owner, m_offset, group->Size()))
        return nullptr;
    m_left--;
    m_offset += group->Size();
    return group;
}

ChartGroup* FindChartGroup(DSHeader* header, int32_t element)
{
    ChartGroups groups(header);
    ChartGroup* group = groups.Next();
    while (group && group->element != element)
        group = groups.Next();
    return group;
}

StripChart* ChartAt(DSHeader* header, int32_t offset)
{
    const bool fits = offset % 4 == 0 && DSOffsetInBounds(header->owner, offset, sizeof(StripChart));
    return fits ? DSDatum<StripChart>(header, offset) : nullptr;
}

std::optional<ChartName> NameOfChart(DSHeader* header, int32_t offset)
{
    ChartGroups groups(header);
    while (ChartGroup* const group = groups.Next())
        for (int32_t i = 0; i < group->count; i++)
            if (group->Entries()[i].offset == offset)
                return ChartName{group->element, i};
    DBG_REPORT(kDPrintf, "HJQInitDisposeProtectedStripChartRec: bad hbo " << DbgFmtHex(uint32_t(offset)));
    return std::nullopt;
}
