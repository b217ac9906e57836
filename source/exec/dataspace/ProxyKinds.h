// The kinds of units that have no compiled code of their own: they pass a call on.
#pragma once
#include <cstdint>

constexpr int32_t kProxyCaller = 8, kProxyCallee = 9;  // of DSUnitKind
