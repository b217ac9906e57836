#include "host/downloads/SupersededUnits.h"
#include "components/IAppServerExec.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/digests/Digest.h"
#include "host/commands/ClosedUnits.h"
#include "host/commands/StopInTime.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkObj.h"
#include "loading/OpenInstrument.h"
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

// -- Before the image has arrived

static bool IsOfHosts(const Gexon* unit)
{
    const auto* const object = static_cast<const KQLinkObj*>(unit->m_linkObj);
    return object->GetEjqChannel() || object->HasFlags(DownLoadableLinkObj::kDownloaded) || unit->m_flags5 & kKQKeptForHost;
}

// Returns the program that the caller belongs to; null if the caller is a client or a probe.
static Gexon* ProgramOf(Gexon* caller)
{
    return caller->Kind() == kPxCallerKQ || KQIsProbe(caller) || !caller->GetOriginal()->m_linkObj ? nullptr : caller->GetOriginal();
}

static bool IsUsedByOthers(Gexon* unit)
{
    return unit->m_remoteViewers || Component<IAppServerExec>::Get().KQHasReferences(unit, nullptr) ||
           std::ranges::any_of(unit->m_callers, [](Gexon* caller) { return ProgramOf(caller) && !IsOfHosts(ProgramOf(caller)); });
}

bool WasProbe(const Gexon* unit) { return unit->m_linkObj && unit->m_linkObj->HasFlags(kSentAsProbe) && !unit->m_probe.dataSpace; }

// Returns whether the host's object may differ from the loaded one. A host that sends no signature means the object that it has sent
// before.
bool MayBeOther(const DownloadItem& item, DownLoadableLinkObj* object)
{
    Gexon* const unit = UnitOf(object);
    if (!unit && !object->InheritsFrom(JQLibrary::kType))
        return false;
    if (unit && WasProbe(unit))
        return true;  // only the image says which wire it is to watch now
    if (std::memcmp(&item.signature, &gNullJQGuid, sizeof item.signature))
        return !HasSignature(object, item.signature);
    return unit && (IsToBeClosed(object) || (!IsOfHosts(unit) && IsUsedByOthers(unit)));
}

// -- After the image has arrived

// Collects the unit and all its callers, which were linked with it. A program that the engine itself has started is replaced like others,
// since the host sends a new one. Returns false if one of the units has to stay.
static bool CollectWithCallers(Gexon* unit, DownloadSession* session, std::vector<Gexon*>* units)
{
    if (std::ranges::count(*units, unit))
        return true;
    units->push_back(unit);
    return !IsHeldByOthers(unit) && std::ranges::all_of(unit->m_callers, [=](Gexon* caller) {
        Gexon* const program = ProgramOf(caller);
        return !program || (session->Find(program->m_identity) && CollectWithCallers(program, session, units));
    });
}

// Collects the members of a library. Data that was made with the library's old description, such as that of a class, doesn't fit the new
// one.
static bool CollectMembers(const LinkObj* library, DownloadSession* session, std::vector<Gexon*>* units)
{
    for (TestSetIterator unit(library->Identity().GetContext()); unit; ++unit)
        if ((*unit)->m_library == library && (*unit)->m_linkObj && !(*unit)->IsClone() && !CollectWithCallers(*unit, session, units))
            return false;
    return true;
}

static bool Collect(RTEmbConnection& host, const DownloadItem& item, DownloadSession* session, DownLoadableLinkObj* known, std::vector<Gexon*>* units)
{
    if (Gexon* const unit = UnitOf(known))
        return BringsOtherThan(host, item, unit) && CollectWithCallers(unit, session, units);
    return MayBeOther(item, known) && CollectMembers(known, session, units);
}

MgErr CloseSuperseded(RTEmbConnection& host, DownloadSession* session)
{
    std::vector<Gexon*> closed;
    std::vector<LinkObjWatcher> libraries;
    for (const DownloadItem& item : session->items) {
        DownLoadableLinkObj* const known = item.state == DownloadItem::kImageReceived ? FindDownloadedLinkObj(item.identity) : nullptr;
        std::vector<Gexon*> units = closed;
        if (!known || !Collect(host, item, session, known, &units))
            continue;
        closed = std::move(units);
        if (!UnitOf(known))
            libraries.emplace_back(known);
    }
    for (Gexon* const unit : closed) {
        (void)CloseChannel(&host, static_cast<KQLinkObj*>(unit->m_linkObj)->GetEjqChannel());
        unit->m_flags5 &= ~kKQKeptForHost;
        LetGoOfOpened(unit);
    }
    if (const MgErr err = closed.empty() ? kNoErr : CloseInTime(closed, host.Context()))
        return err;
    for (const LinkObjWatcher& each : libraries)
        if (each.Get())
            each.Get()->MarkAndPurge(0, 1);
    return kNoErr;
}
