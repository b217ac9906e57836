#include "types/core/CFQLStr.h"
#include "core/memory/MemoryManager.h"

CFQLStr::~CFQLStr() { DSDisposeHandle(m_text); }
