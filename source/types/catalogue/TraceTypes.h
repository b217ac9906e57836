// What a tracing client gets: the events of running units, and what it takes to read them.
#pragma once
#include "types/core/descriptors/StaticTD.h"

const TDR& GetdttCallChainClusterTD();     // a data space, and who called it
const TDR& GetdttLegendClusterTD();        // which unit a data space belongs to
const TDR& GetdttTraceClusterTD();         // one event
const TDR& GetdttMasterClusterTD();        // a whole trace
const TDR& GetDTTCallChainArrayTD();
const TDR& GetDTTDSLegendArrayTD();
const TDR& GetDTTTraceArrayTD();
const TDR& GetDTTMasterClusterArrayTD();
const TDR& GetDTTEventGroupsClusterTD();   // which events are wanted
