// How much of each chart of the units here has gone to the development host. Units enter when the first of their charts is
// sent. Threads that write to charts reset them; all else is for the main loop.
#pragma once
#include "components/Forward.h"
#include "core/threads/Lock.h"
#include "exec/charts/ChartPrevXValue.h"
#include "objects/remote/RemoteObj.h"
#include <map>

class EJQExtraDCOInfoList {
public:
    // One for each chart of the element, which the sender moves on. None: it has no charts. std::bad_alloc
    // By that channel the same side may follow the unit's changes, and has got points, too.
    std::span<uint32_t> GetPreviousXValues(DataSpace* dataSpace, int32_t element, OrNull<fq::jq::remoteobject::RChannel*> channel = nullptr);
    MgErr ResetPreviousXValue(const DataSpace* dataSpace, int32_t element, int32_t chart);  // kArgErr: there is none
    // The other side is just told to empty the chart: also what it got since it was emptied here comes again. std::bad_alloc
    void SendAllOf(DataSpace* dataSpace, int32_t element, int32_t chartOrAll, OrNull<fq::jq::remoteobject::RChannel*> channel);
    // The other side gets the unit anew, and has forgotten all charts of it. std::bad_alloc
    void SendAllCharts(DataSpace* dataSpace, OrNull<fq::jq::remoteobject::RChannel*> channel);
    void Remove(const Gexon* unit);

private:
    Lock<"ExtraDCOInfo"> m_lock;
    std::map<const DataSpace*, ChartPrevXValue> m_charts;
};

// Empties one chart of an element here, and wherever it is shown once its turn comes there.
void ClearChartHistory(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chart);
// The same, but for development hosts. kArgErr: there is none.
MgErr ClearChartHistoryOfDCO(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chart);
