#include "app/interfaces/HardwareToolExports.h"

#define HARDWARE_TOOL_EXPORT(name, answer) int32_t name(...) { return answer; }
HARDWARE_TOOL_EXPORTS(HARDWARE_TOOL_EXPORT)
