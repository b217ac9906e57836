#include "host/downloads/SupersededUnits.h"
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/library/UDClassLibrary.h"
#include "components/IAppServerExec.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/digests/Digest.h"
#include "host/commands/ClosedUnits.h"
#include "host/commands/StopInTime.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "host/notices/TargetErrorLog.h"
#include "linker/close/AutoCloseOperation.h"
#include "loading/OpenInstrument.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/KQKinds.h"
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

namespace {

// Collects what has to be closed when a unit or library is replaced: the units that were linked with it. A program that the engine itself has
// started is closed like others, since the host sends a new one. Each function returns false if one of the units has to stay.
class Superseded {
public:
    Superseded(DownloadSession* session, std::vector<Gexon*> units) : units(std::move(units)), m_session(session) {}

    bool AddWithCallers(Gexon* unit)
    {
        if (std::ranges::count(units, unit))
            return true;
        units.push_back(unit);
        return (!IsHeldByOthers(unit) || StaysFor(unit)) && std::ranges::all_of(unit->m_callers, [this](Gexon* caller) {
            Gexon* const program = ProgramOf(caller);
            if (UDClassLibrary* const cls = ClassOf(program)) {
                m_takesUnsentMethod |= !IsOnList(program);
                return AddClass(cls);
            }
            return !program || (IsOnList(program) ? AddWithCallers(program) : StaysFor(program));
        });
    }
    // Data that was made with the library's old description, such as that of a class, doesn't fit the new one.
    bool AddMembers(const LinkObj* library)
    {
        for (TestSetIterator unit(library->Identity().GetContext()); unit; ++unit)
            if ((*unit)->m_library == library && (*unit)->m_linkObj && !(*unit)->IsClone() && !AddWithCallers(*unit))
                return false;
        return true;
    }
    // Adds the class and all units that know it or one that is built on it: a descendant, or a class whose data contain it. Also those that may
    // reach its methods because they call those of its ancestors.
    bool AddClass(UDClassLibrary* cls)
    {
        if (!classes.insert(cls).second)
            return true;
        if (!AddMembers(cls))
            return false;
        for (UDClassAPILinkObj* const api : cls->APIs().All()) {
            for (LinkRefIterator refs(api->GetRefdBy(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next())
                if (!AddUser(static_cast<KQToUDClassAPILinkRef*>(refs.Current())->Caller()))
                    return false;
            for (LinkObj* const caller : CollectDynamicCallers(api))
                if (Gexon* const unit = UnitOf(caller); unit && !AddUser(unit))
                    return false;
        }
        return std::ranges::all_of(cls->ChildLibraries(), [this](UDClassLibrary* child) { return AddClass(child); });
    }

    // Call last. A method that calls what is replaced goes with its class, also if the host doesn't send it. But then everything else that the host
    // doesn't send has to stay if a client or program has opened it.
    bool LeavesOpened()
    {
        return !m_takesUnsentMethod || std::ranges::all_of(units, [this](Gexon* unit) {
            return IsOnList(unit) || !Component<IAppServerExec>::Get().KQHasReferences(unit, nullptr) || StaysFor(unit);
        });
    }

    std::vector<Gexon*> units;
    std::set<UDClassLibrary*> classes;
    std::string stayFor;  // the program because of which they have to stay

private:
    // Returns the class that has this method, which goes with it; null for other units.
    static UDClassLibrary* ClassOf(OrNull<const Gexon*> program)
    {
        LinkObj* const owner = program ? program->m_library : nullptr;
        return owner && owner->InheritsFrom(UDClassLibrary::kType) ? static_cast<UDClassLibrary*>(owner) : nullptr;
    }
    bool IsOnList(const Gexon* program) const { return m_session->Find(program->m_identity); }
    bool StaysFor(const Gexon* program)
    {
        stayFor = program->m_identity.GetDelimitedName();
        return false;
    }
    bool AddUser(Gexon* user)
    {
        if (user->IsControlKQ()) {
            LinkObj* const holder = static_cast<ControlKQ*>(user)->GetOwningClass();
            return !holder || AddClass(static_cast<UDClassLibrary*>(holder));
        }
        Gexon* const program = ProgramOf(user);
        if (UDClassLibrary* const cls = ClassOf(program))
            return AddClass(cls);
        if (!program || std::ranges::count(units, program))
            return true;
        // A unit that is no longer on the list goes with its callers.
        return IsOnList(program) || program->m_callers.Count() ? AddWithCallers(program) : StaysFor(program);
    }

    DownloadSession* const m_session;
    bool m_takesUnsentMethod = false;
};

}  // namespace

// Returns the class that is replaced with the object: itself, or the one that has this method. Callers know a method by its class, so it
// can't be replaced alone.
static UDClassLibrary* ClassToReplace(DownloadSession* session, DownLoadableLinkObj* known)
{
    Gexon* const unit = UnitOf(known);
    LinkObj* const library = unit ? unit->m_library : known;
    const bool isClass = library && library->InheritsFrom(UDClassLibrary::kType) && (!unit || session->Find(library->Identity()));
    return isClass ? static_cast<UDClassLibrary*>(library) : nullptr;
}

// Returns whether the host's programs can also use the class that is there: only its description has changed, or who may use it.
static bool Suffices(RTEmbConnection& host, const DownloadSession& session, const DownloadItem& item, const UDClassLibrary& known)
{
    const auto isOtherMember = [&](const DownloadItem& member) {
        if (member.state != DownloadItem::kImageReceived || !known.Identity().IsOwnerOf(member.identity, true))
            return false;
        Gexon* const unit = UnitOf(FindDownloadedLinkObj(member.identity));
        return !unit || BringsOtherThan(host, member, unit);
    };
    return std::ranges::none_of(session.items, isOtherMember) && !BringsOtherDataThan(host, item, known);
}

MgErr CloseSuperseded(RTEmbConnection& host, DownloadSession* session)
{
    std::vector<Gexon*> closed;
    std::vector<LinkObjWatcher> libraries, unfit;
    for (const DownloadItem& item : session->items) {
        DownLoadableLinkObj* const known = item.state == DownloadItem::kImageReceived ? FindDownloadedLinkObj(item.identity) : nullptr;
        Gexon* const unit = UnitOf(known);
        if (!known || !(unit ? BringsOtherThan(host, item, unit) : MayBeOther(item, known)))
            continue;
        Superseded superseded(session, closed);
        UDClassLibrary* const cls = ClassToReplace(session, known);
        const bool isUnfit = cls && (unit || !Suffices(host, *session, item, *cls));
        if ((cls ? superseded.AddClass(cls) : unit ? superseded.AddWithCallers(unit) : superseded.AddMembers(known)) && superseded.LeavesOpened()) {
            closed = std::move(superseded.units);
            for (UDClassLibrary* const each : superseded.classes)
                libraries.emplace_back(each);
            if (!unit && !cls)
                libraries.emplace_back(known);
            if (isUnfit)
                unfit.emplace_back(cls);
        } else if (isUnfit) {
            LogReasons({cls->Identity().GetDelimitedName() + " can't be replaced: " + superseded.stayFor + " uses the one that is there"});
            return kOtherKQInMemoryErr;
        }
    }
    for (Gexon* const unit : closed) {
        (void)CloseChannel(&host, static_cast<KQLinkObj*>(unit->m_linkObj)->GetEjqChannel());
        unit->m_flags5 &= ~kKQKeptForHost;
        LetGoOfOpened(unit);
    }
    if (const MgErr err = closed.empty() ? kNoErr : CloseInTime(closed, host.Context()))
        return err;
    AutoCloseOperation operation(AutoCloseOperation::kDirect);  // the classes of a family are only unloaded together
    for (const LinkObjWatcher& each : libraries)
        if (each.Get())
            each.Get()->MarkAndPurge(0, 1);
    (void)operation.Finish();
    for (const LinkObjWatcher& each : unfit)
        if (each.Get()) {
            LogReasons({each.Get()->Identity().GetDelimitedName() + " can't be replaced yet: there are still objects of it"});
            return kOtherKQInMemoryErr;
        }
    return kNoErr;
}
