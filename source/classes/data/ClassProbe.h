// How probes show values of classes: as a cluster with the class's name and, ancestors first, the data of those levels that
// show theirs.
#pragma once
#include "classes/objects/OMUDClass.h"

// A cluster with elements: what a probe shows of a class.
using ProbeCluster = TDR;

[[nodiscard]] bool IsProbeOfClass(OMUDClass* cls, const TDR& cluster);
// kFailureErr, reported: it is no cluster, or an empty one. Else the error of the first level that could not be converted.
[[nodiscard]] MgErr CopyToClassProbe(const UDClassInstPtr& value, const ProbeCluster& probe, void* destination);
