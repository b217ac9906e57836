/*
 * Keeps track of how far each chart has been sent, and empties charts. GetPreviousXValues gives
 * the sender a span that it updates in place, and the functions that cause points to be sent again
 * write 0 into the same values. They are held either by the unit, for a channel that observes it,
 * or in m_charts, whose lookups are guarded by m_lock. Clearing a chart empties its history first
 * and then tells the viewers.
 */
#include "panels/updates/ExtraDCOInfo.h"
#include "components/IRTProtocol.h"
#include "core/JQExcept.h"
#include "exec/charts/ChartHistory.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "panels/units/DSPackage.h"
#include "panels/viewers/PanelNews.h"
#include "units/Gexon.h"
#include <algorithm>

std::span<uint32_t> EJQExtraDCOInfoList::GetPreviousXValues(DataSpace* dataSpace, int32_t element, OrNull<fq::jq::remoteobject::RChannel*> channel)
{
    Gexon* const unit = dataSpace->Header()->unit;
    // Both ways of sending to such a channel share the unit's values, so a point sent one way
    // isn't sent again the other way.
    if (channel && unit && unit->m_execution.ObservedByRChannel(channel))
        return unit->m_execution.PreviousXValues(channel, element);
    const ChartGroup* const group = FindChartGroup(dataSpace->Header(), element);
    if (!group)
        return {};
    const std::lock_guard lock(m_lock);
    ChartPrevXValue& charts = m_charts[dataSpace];
    // A record just added by the line above doesn't cover the element's charts yet, so Init
    // prepares it. Later calls find the right size and keep the values.
    if (int32_t(charts.GetPreviousXValues(element).size()) != group->count)
        OrThrow(charts.Init(dataSpace->Header()));
    return charts.GetPreviousXValues(element);
}

MgErr EJQExtraDCOInfoList::ResetPreviousXValue(const DataSpace* dataSpace, int32_t element, int32_t chart)
{
    const std::lock_guard lock(m_lock);
    const auto found = m_charts.find(dataSpace);
    return found == m_charts.end() ? kArgErr : found->second.ResetPreviousXValue(element, chart);
}

void EJQExtraDCOInfoList::SendAllOf(DataSpace* dataSpace, int32_t element, int32_t chartOrAll, OrNull<fq::jq::remoteobject::RChannel*> channel)
{
    const std::span<uint32_t> sent = GetPreviousXValues(dataSpace, element, channel);
    if (chartOrAll >= 0 && uint32_t(chartOrAll) < sent.size())
        sent[chartOrAll] = 0;
}

void EJQExtraDCOInfoList::SendAllCharts(DataSpace* dataSpace, OrNull<fq::jq::remoteobject::RChannel*> channel)
{
    ChartGroups groups(dataSpace->Header());
    // Goes through the groups of the data space, not through m_charts, so values that the unit
    // holds for the channel are reset too.
    while (const ChartGroup* const group = groups.Next())
        std::ranges::fill(GetPreviousXValues(dataSpace, group->element, channel), 0u);
}

void EJQExtraDCOInfoList::Remove(const Gexon* unit)
{
    const std::lock_guard lock(m_lock);
    for (const DataSpace* each = unit->m_execution.dataBlock; each; each = unit->IsClone() ? nullptr : each->Header()->nextClone)
        m_charts.erase(each);  // the data spaces that follow a clone's own belong to other clones
}

MgErr ClearChartHistoryOfDCO(OrNull<DataSpace*> dataSpace, int32_t element, int32_t index)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    const std::span<ChartEntry> charts = header ? FindDCOExtraData(header, element) : std::span<ChartEntry>();
    // Without a data space or charts the span is empty, so every index fails here and the result
    // is kArgErr.
    StripChart* const chart = index >= 0 && uint32_t(index) < charts.size() ? ChartAt(header, charts[uint32_t(index)].offset) : nullptr;
    if (!chart)
        return kArgErr;
    {
        const ThMutexHolder lock(chart->lock);
        // Points still waiting in the update are dropped with the history; otherwise they would
        // turn up in the emptied chart. The lock ends with this block, before viewers are told.
        chart->update.total = chart->update.filled = chart->update.next = 0;
        ResetChartHistory(&chart->history, {nullptr, 0, header->unit, element, index});
    }
    if (ExecUnits().KQHasRemoteClients(header->unit))
        ChartHistoryChanged(header->unit, element, index);
    return kNoErr;
}

void ClearChartHistory(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chart)
{
    // kNoErr is 0, so the message is sent only if the chart was emptied here.
    if (!ClearChartHistoryOfDCO(dataSpace, element, chart))  // errors are ignored, since the caller expects no result
        Component<IRTProtocol>::Get().SendClearChartHistory(dataSpace, element, chart);
}
