// Notifies all remote viewers of a unit's panel. Any thread may call these functions. If there are no viewers, they only check their
// number.
#pragma once
#include "components/Forward.h"

// The code has written a value. Returns whether the unit is mirrored: then debuggers aren't notified, as they get the value with the unit's
// other changes.
bool FPPUpdateFPDCO(OrNull<DataSpace*> dataSpace, int32_t element);
void FPPUpdateFPControl(OrNull<DataSpace*> dataSpace, int32_t element);  // a user of the panel has set a value. Main loop only
void FPPDrawSetKQReserved(Gexon* unit, bool runs);
void ChartHistoryChanged(const Gexon* unit, int32_t element, int32_t chart);  // the chart has been emptied
void FPServerClearChartHistoryXValues(OrNull<const Gexon*> unit, int32_t element, int32_t chart);  // all points of the chart are sent again
// The code has initialised a chart's data, or disposed of them.
void FPPInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, bool init);
void SetRemoteKQState(OrNull<DataSpace*> dataSpace);             // also notifies the development host: see MirrorNotices.h
