// The interface to probes for execution, for units, and for the protocol of development hosts.
#pragma once
#include "components/IProbeRuntime.h"

IProbeRuntime* GetProbeRuntime();
