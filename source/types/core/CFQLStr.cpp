#include "types/core/CFQLStr.h"
#include "core/MemoryManager.h"

CFQLStr::~CFQLStr() { DSDisposeHandle(m_text); }
