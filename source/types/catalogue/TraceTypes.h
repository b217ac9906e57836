// The types of trace data for tracing clients: events of running units, and the information needed to interpret them.
#pragma once
#include "types/core/descriptors/StaticTD.h"

const TDR& GetdttCallChainClusterTD();     // a data space and its callers
const TDR& GetdttLegendClusterTD();        // tells which unit a data space belongs to
const TDR& GetdttTraceClusterTD();         // one event
const TDR& GetdttMasterClusterTD();        // a whole trace
const TDR& GetDTTCallChainArrayTD();
const TDR& GetDTTDSLegendArrayTD();
const TDR& GetDTTTraceArrayTD();
const TDR& GetDTTMasterClusterArrayTD();
const TDR& GetDTTEventGroupsClusterTD();   // selects the events to trace
