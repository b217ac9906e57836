#include "host/downloads/SupersededUnits.h"
#include "components/IAppServerExec.h"
#include "core/DebugStream.h"
#include "core/digests/Digest.h"
#include "host/commands/ClosedUnits.h"
#include "host/commands/StopInTime.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "libraries/JQLibrary.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include <algorithm>
#include <cstring>

bool HasSignature(LinkObj* object, const JQGuidType& signature)
{
    JQGuidType own = gNullJQGuid;
    if (object->InheritsFrom(kAnyKQLinkObjType))
        own = GetKQSignature(GetKQFromLinkObj(object), 0);
    else if (object->InheritsFrom(JQLibrary::kType))
        RevealScrambledDigest(&static_cast<JQLibrary*>(object)->FileDigest(), reinterpret_cast<uint8_t*>(&own));
    else
        DBG_REPORT(kDWarn, object->Identity() << " does not have a signature.");
    return !std::memcmp(&own, &signature, sizeof own);
}

// -- Before the image has come

static bool IsOfHosts(const Gexon* unit)
{
    const auto* const object = static_cast<const KQLinkObj*>(unit->m_linkObj);
    return object->GetEjqChannel() || object->HasFlags(DownLoadableLinkObj::kDownloaded) || unit->m_flags5 & kKQKeptForHost;
}

// Null: a client, or a probe.
static Gexon* ProgramOf(Gexon* caller)
{
    return caller->Kind() == kPxCallerKQ || KQIsProbe(caller) || !caller->GetOriginal()->m_linkObj ? nullptr : caller->GetOriginal();
}

static bool IsUsedByOthers(Gexon* unit)
{
    return unit->m_remoteViewers || Component<IAppServerExec>::Get().KQHasReferences(unit, nullptr) ||
           std::ranges::any_of(unit->m_callers, [](Gexon* caller) { return ProgramOf(caller) && !IsOfHosts(ProgramOf(caller)); });
}

// A host who tells no signature means what he has sent before.
bool MayBeOther(const DownloadItem& item, DownLoadableLinkObj* object)
{
    Gexon* const unit = UnitOf(object);
    if (!unit)
        return false;
    if (std::memcmp(&item.signature, &gNullJQGuid, sizeof item.signature))
        return !HasSignature(object, item.signature);
    return IsToBeClosed(object) || (!IsOfHosts(unit) && IsUsedByOthers(unit));
}

// -- Once it is here

// The unit with all that call it, which were linked with it. False: one of them has to stay.
static bool CollectWithCallers(Gexon* unit, DownloadSession* session, std::vector<Gexon*>* units)
{
    if (std::ranges::count(*units, unit))
        return true;
    units->push_back(unit);
    return !IsHeld(unit) && std::ranges::all_of(unit->m_callers, [=](Gexon* caller) {
        Gexon* const program = ProgramOf(caller);
        return !program || (session->Find(program->m_identity) && CollectWithCallers(program, session, units));
    });
}

MgErr CloseSuperseded(RTEmbConnection& host, DownloadSession* session)
{
    std::vector<Gexon*> closed;
    for (const DownloadItem& item : session->items) {
        Gexon* const known = item.state == DownloadItem::kImageReceived ? UnitOf(FindDownloadedLinkObj(item.identity)) : nullptr;
        std::vector<Gexon*> units = closed;
        if (known && BringsOtherThan(host, item, known) && CollectWithCallers(known, session, &units))
            closed = std::move(units);
    }
    for (Gexon* const unit : closed) {
        (void)CloseChannel(&host, static_cast<KQLinkObj*>(unit->m_linkObj)->GetEjqChannel());
        unit->m_flags5 &= ~kKQKeptForHost;
    }
    return closed.empty() ? kNoErr : CloseInTime(closed, host.Context());
}
