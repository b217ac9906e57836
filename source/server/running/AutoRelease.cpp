#include "server/running/AutoRelease.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "linker/graph/LinkObj.h"
#include "server/running/RunKQMethod.h"
#include "units/Gexon.h"
#include <algorithm>
#include <vector>

static std::vector<uint32_t> gWaiting;  // references to release; main thread only

static void Release(uint32_t ref)
{
    DBG_REPORT(kDPrintf, "\nAuto releasing kqRef " << DbgFmtHex(ref));
    std::erase(gWaiting, ref);
    (void)KQRefRelease(ref);  // the reference may have been released since
}

static void AutoKQRefReleaseProc(uint32_t ref)
{
    if (std::ranges::count(gWaiting, ref))
        Release(ref);
}

void PostAutoRelease(uint32_t ref)
{
    const LettingGo reserve;
    gWaiting.push_back(ref);
    if (PostWork<AutoKQRefReleaseProc>({.unique = true, .disturbs = Disturbs::kEvents}, ref))
        Release(ref);
}

void CallAllAutoKQRefReleaseProcs()
{
    const LettingGo reserve;
    for (const uint32_t ref : std::vector(gWaiting)) {
        const Gexon* const unit = KQRefIsARefNum(ref) ? TargetKQ(ref) : nullptr;
        if (unit && unit->m_linkObj && unit->m_linkObj->HasFlags(kObjBeingRemoved))
            Release(ref);
    }
}
