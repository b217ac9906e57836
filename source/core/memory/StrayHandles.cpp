#include "core/memory/StrayHandles.h"

static constinit thread_local StrayHandles* gStrays = nullptr;  // innermost scope of this thread

StrayHandles::StrayHandles() : m_outer(gStrays) { gStrays = this; }
StrayHandles::~StrayHandles() { gStrays = m_outer; }

bool StrayHandles::MeetOne()
{
    if (gStrays)
        gStrays->m_wereMet = true;
    return gStrays;
}
