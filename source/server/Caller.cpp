#include "server/Caller.h"
#include "context/JQContext.h"
#include "linker/graph/LinkIdentity.h"
#include "server/AccessSettings.h"
#include "server/members/Member.h"

// The application where he came in may have ended since. Then nothing says what he may do.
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
