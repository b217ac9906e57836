#include "server/Caller.h"
#include "context/JQContext.h"
#include "linker/graph/LinkIdentity.h"
#include "server/AccessSettings.h"
#include "server/members/Member.h"

// Both the application that is asked and the one through which the caller came in must allow it. If the latter has ended, nothing is
// allowed.
template <class Allows> static bool BothAllow(const JQContext& there, OrNull<const JQContext*> cameBy, Allows allows)
{
    const bool isElsewhere = cameBy && cameBy != &there;
    return allows(there.Config()) && (!isElsewhere || (JQContext::IsValidContext(cameBy) && allows(cameBy->Config())));
}

bool Caller::May(int32_t ContextConfig::*what, const JQContext& there) const
{
    return isLocal || BothAllow(there, cameBy, [=](const ContextConfig& config) { return config.*what != 0; });
}

bool Caller::MayUse(MemberFlags memberFlags, bool changes) const
{
    return isLocal || (!(memberFlags & kLocalOnly) && (!changes || mayBeHost || !(memberFlags & kOnlyFromHosts)));
}

bool Caller::MayOpen(const LinkIdentity& unit) const
{
    return BothAllow(*unit.GetContext(), cameBy, [&](const ContextConfig& config) { return MayAccessKQ(config, unit); });
}
