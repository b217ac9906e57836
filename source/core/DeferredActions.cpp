#include "core/DeferredActions.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include <utility>

void DeferredActionAgent::Finish()
{
    if (--m_count < 0) {
        DBG_REPORT(kDWarn, "DeferredActionAgent count is negative");
        m_count = 0;
    }
    if (m_count)
        return;
    for (const auto& action : std::exchange(m_actions, {}))
        if (const MgErr err = CodeOf(action))
            DBG_REPORT(kDWarn, "A deferred action failed, error " << err);
}

DeferredActionAgent& DeferKQCalls::Agent()
{
    static DeferredActionAgent agent;
    return agent;
}
