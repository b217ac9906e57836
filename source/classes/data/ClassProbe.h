// How probes show class values: as a cluster with the class's name and the data of the levels that may be shown,
// ancestors first.
#pragma once
#include "classes/objects/OMUDClass.h"

// A cluster with at least one element, which a probe shows for a class.
using ProbeCluster = TDR;

[[nodiscard]] bool IsProbeOfClass(OMUDClass* cls, const TDR& cluster);
// Returns kFailureErr, and reports it, if `probe` is no cluster or an empty one. Otherwise returns the error of the
// first level that couldn't be converted.
[[nodiscard]] MgErr CopyToClassProbe(const UDClassInstPtr& value, const ProbeCluster& probe, void* destination);
