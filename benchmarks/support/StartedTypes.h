// The type manager, started once for all benchmarks that need it.
#pragma once
#include "types/core/TypeManager.h"

inline const MgErr gStarted = TypeManagerService()->Init();
