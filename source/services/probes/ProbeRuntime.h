// Probes, as execution, units and the development host's protocol ask for them.
#pragma once
#include "components/IProbeRuntime.h"

IProbeRuntime* GetProbeRuntime();
