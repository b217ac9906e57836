// How many points of each chart have been sent to the other side, such as the development host. A unit is added when the first of its
// charts is sent. Any thread that writes to a chart may reset its entry; all other functions are for the main loop only.
#pragma once
#include "components/Forward.h"
#include "core/threads/Lock.h"
#include "exec/charts/ChartPrevXValue.h"
#include "objects/remote/RemoteObj.h"
#include <map>

class EJQExtraDCOInfoList {
public:
    // Returns, for each chart of the element, the x value of the newest point sent, which the sender has to update. Empty if
    // the element has no charts. If the other side also follows the unit's changes through `channel`, the points that it got that way
    // are included. Throws std::bad_alloc.
    std::span<uint32_t> GetPreviousXValues(DataSpace* dataSpace, int32_t element, OrNull<fq::jq::remoteobject::RChannel*> channel = nullptr);
    MgErr ResetPreviousXValue(const DataSpace* dataSpace, int32_t element, int32_t chart);  // returns kArgErr if there is no such chart
    // Call when the other side is told to empty a chart: points that it got after the chart was emptied here are sent again. Throws
    // std::bad_alloc.
    void SendAllOf(DataSpace* dataSpace, int32_t element, int32_t chartOrAll, OrNull<fq::jq::remoteobject::RChannel*> channel);
    // Call when the unit is sent again, since the other side has then forgotten all its charts. Throws std::bad_alloc.
    void SendAllCharts(DataSpace* dataSpace, OrNull<fq::jq::remoteobject::RChannel*> channel);
    void Remove(const Gexon* unit);

private:
    Lock<"ExtraDCOInfo"> m_lock;
    std::map<const DataSpace*, ChartPrevXValue> m_charts;
};

// Empties one chart of an element, here and at all viewers. A viewer is told when the other messages that wait for it have been sent.
void ClearChartHistory(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chart);
// Works like ClearChartHistory, but doesn't tell development hosts. Returns kArgErr if there is no such chart.
MgErr ClearChartHistoryOfDCO(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chart);
