// What all are told who show a unit from another machine. Any thread; without viewers it costs a look at their number.
#pragma once
#include "components/Forward.h"

void FPPUpdateFPDCO(OrNull<DataSpace*> dataSpace, int32_t element);  // the code has written a value
void FPPUpdateFPControl(OrNull<DataSpace*> dataSpace, int32_t element);  // a person has, and knows it. Main loop
void FPPDrawSetKQReserved(Gexon* unit, bool runs);
void ChartHistoryChanged(const Gexon* unit, int32_t element, int32_t chart);  // somebody has emptied it
void FPServerClearChartHistoryXValues(OrNull<const Gexon*> unit, int32_t element, int32_t chart);  // they get all of its points again
void FPPInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, bool init);  // the code has made that chart ready, or is done with it
void SetRemoteKQState(OrNull<DataSpace*> dataSpace);             // the development host, too: see MirrorNotices.h
