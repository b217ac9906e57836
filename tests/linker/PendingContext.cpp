// Answers for contexts until their folder has its own; those then take precedence.
#include "context/JQContext.h"

namespace ContextInterface {
__attribute__((weak)) const DirChain* TargetLibChain(const JQContext*) { return nullptr; }
__attribute__((weak)) MgErr GetBoundFilePath(const JQContext*, Path*) { return kArgErr; }
__attribute__((weak)) int32_t GetBoundFile(const JQContext*) { return 0; }
}
