// Probes, as execution, units and the development host's protocol ask for them.
#pragma once
#include "headless/interfaces/IProbeRuntime.h"

IProbeRuntime* GetProbeRuntime();
