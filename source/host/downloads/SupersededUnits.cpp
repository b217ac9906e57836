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
#include "linker/graph/FlaggedObjects.h"
#include "loading/OpenInstrument.h"
#include "units/Gexon.h"
#include "units/graph/CallCycles.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/KQKinds.h"
#include <algorithm>
#include <cstring>
#include <ranges>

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

static bool IsOfHosts(const Gexon* unit) { return HostHas(unit) || unit->m_linkObj->HasFlags(DownLoadableLinkObj::kDownloaded); }

// Returns the users that this unit is there for: not those that it calls itself, and that only refer back to it in their diagrams.
static std::vector<Gexon*> ProgramsWith(Gexon* unit)
{
    std::vector<Gexon*> programs;
    for (Gexon* const user : UsersOf(unit)) {
        Gexon* const program = ProgramOf(user);
        if (program && program != unit && (std::ranges::count(unit->m_callers, user) || !IsCalledFromForReservation(program, unit)))
            programs.push_back(program);
    }
    return programs;
}

static bool IsUsedByOthers(Gexon* unit)
{
    return IsOpen(unit) || std::ranges::any_of(UsersOf(unit), [](Gexon* user) { return ProgramOf(user) && !IsOfHosts(ProgramOf(user)); });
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
    if (unit && !IsOfHosts(unit) && IsUsedByOthers(unit))
        return true;  // also if it is the same: it would be unloaded once the others have released it
    if (item.IsSigned())
        return !HasSignature(object, item.signature);
    return unit && IsToBeClosed(object);
}

// -- After the image has arrived

namespace {

// Collects what has to be closed when a unit or library is replaced: the units that were linked with it. A program that the engine itself has
// started is closed like others, since the host sends a new one.
class Superseded {
public:
    Superseded(DownloadSession* session, std::vector<Gexon*> units) : units(std::move(units)), m_session(session) {}

    void AddWithUsers(Gexon* unit)
    {
        if (std::ranges::count(units, unit))
            return;
        units.push_back(unit);
        for (Gexon* const user : UsersOf(unit))
            AddUser(user);
    }
    // Data that was made with the library's old description, such as that of a class, doesn't fit the new one.
    void AddMembers(const LinkObj* library)
    {
        for (TestSetIterator unit(library->Identity().GetContext()); unit; ++unit)
            if ((*unit)->m_library == library && (*unit)->m_linkObj && !(*unit)->IsClone())
                AddWithUsers(*unit);
    }
    // Adds the class and all units that know it or one that is built on it: a descendant, or a class whose data contain it. Also those that may
    // reach its methods because they call those of its ancestors.
    void AddClass(UDClassLibrary* cls)
    {
        if (!classes.insert(cls).second)
            return;
        AddMembers(cls);
        for (UDClassAPILinkObj* const api : cls->APIs().All()) {
            for (LinkRefIterator refs(api->GetRefdBy(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next())
                AddUser(static_cast<KQToUDClassAPILinkRef*>(refs.Current())->Caller());
            for (LinkObj* const caller : CollectDynamicCallers(api))
                if (Gexon* const unit = UnitOf(caller))
                    AddUser(unit);
        }
        for (UDClassLibrary* const child : cls->ChildLibraries())
            AddClass(child);
    }

    // Returns a unit because of which all have to stay; null if there is none. What the host doesn't send may only go with units that use it, and
    // not if it runs by itself or somebody has opened it.
    const Gexon* NeededByOthers() const
    {
        if (!m_takesUnsent)
            return nullptr;
        std::vector<Gexon*> unsent;  // programs first, as they decide about the others
        for (Gexon* const unit : units | std::views::reverse) {
            if (IsOnList(unit))
                continue;
            if (RunsItself(unit) || Component<IAppServerExec>::Get().KQHasReferences(unit, nullptr))
                return unit;
            if (!ClassOf(unit))  // methods go with their class
                unsent.push_back(unit);
        }
        const auto goes = [&](Gexon* unit) {
            return std::ranges::any_of(ProgramsWith(unit), [&](Gexon* program) { return !std::ranges::count(unsent, program); });
        };
        for (auto next = unsent.begin(); (next = std::ranges::find_if(unsent, goes)) != unsent.end();)
            unsent.erase(next);
        const auto top = std::ranges::find_if(unsent, [](Gexon* unit) { return ProgramsWith(unit).empty(); });
        return top != unsent.end() ? *top : unsent.empty() ? nullptr : unsent.front();
    }
    // Returns a unit that can't be closed as long as somebody who has opened it calls it; null if there is none.
    const Gexon* Held() const
    {
        const auto held = std::ranges::find_if(units, IsHeldByOthers);
        return held == units.end() ? nullptr : *held;
    }

    std::vector<Gexon*> units;
    std::set<UDClassLibrary*> classes;

private:
    // Returns the class that has this method, which goes with it; null for other units.
    static UDClassLibrary* ClassOf(const Gexon* program)
    {
        LinkObj* const owner = program->m_library;
        return owner && owner->InheritsFrom(UDClassLibrary::kType) ? static_cast<UDClassLibrary*>(owner) : nullptr;
    }
    bool IsOnList(const Gexon* program) const { return m_session->Find(program->m_identity); }
    void AddUser(Gexon* user)
    {
        if (user->IsControlKQ()) {
            if (LinkObj* const holder = static_cast<ControlKQ*>(user)->GetOwningClass())
                AddClass(static_cast<UDClassLibrary*>(holder));
            return;
        }
        Gexon* const program = ProgramOf(user);
        UDClassLibrary* const cls = program ? ClassOf(program) : nullptr;
        if (!program || std::ranges::count(units, program) || classes.contains(cls))
            return;
        m_takesUnsent |= !IsOnList(program);
        cls ? AddClass(cls) : AddWithUsers(program);
    }

    DownloadSession* const m_session;
    bool m_takesUnsent = false;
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

// Collects what goes if the item's image replaces something. Returns an error if another program needs that.
static MgErr AddSuperseded(RTEmbConnection& host, DownloadSession* session, const DownloadItem& item, bool isLastLook, std::vector<Gexon*>* closed)
{
    DownLoadableLinkObj* const known = item.state == DownloadItem::kImageReceived ? FindDownloadedLinkObj(item.identity) : nullptr;
    Gexon* const unit = UnitOf(known);
    if (!known || !(unit ? BringsOtherThan(host, item, unit) : MayBeOther(item, known)))
        return kNoErr;
    Superseded superseded(session, *closed);
    UDClassLibrary* const cls = ClassToReplace(session, known);
    const bool isUnfit = cls && (unit || !Suffices(host, *session, item, *cls));
    cls ? superseded.AddClass(cls) : unit ? superseded.AddWithUsers(unit) : superseded.AddMembers(known);
    const Gexon* const user = superseded.NeededByOthers();
    const Gexon* const held = superseded.Held();
    if (!user && !held) {
        *closed = std::move(superseded.units);
        for (UDClassLibrary* const each : superseded.classes)
            session->libraries.emplace_back(each);
        if (!unit && !cls)
            session->libraries.emplace_back(known);
        if (isUnfit)
            session->unfit.emplace_back(cls);
    } else if (!user && !isLastLook) {
        session->held.emplace_back(held->m_linkObj);
    } else if (unit || isUnfit) {
        const std::string name = (cls ? cls : known)->Identity().GetDelimitedName(), its = (user ? user : held)->m_identity.GetDelimitedName();
        LogReasons({name + " can't be replaced: " + (name == its ? "another program" : its) + " uses the one that is there"});
        session->refused = &item;
        return kOtherKQInMemoryErr;
    }
    return kNoErr;
}

// Returns what goes if the units are closed: also what only they use, and the other objects on the host's list that no program needs.
static std::vector<LinkObjWatcher> WhatGoesWith(const std::vector<Gexon*>& closed, DownloadSession* session)
{
    const AutoLinkObjFlags marks(5, AutoLinkObjFlags::kTransient);
    const LinkObjFlags goes = marks.Flag(0), listed = marks.Flag(1), stays = marks.Flag(2), seen = marks.Flag(3), seenByOthers = marks.Flag(4);
    for (const Gexon* const unit : closed) {
        unit->m_linkObj->MarkApp(goes, seen);
        unit->m_linkObj->SetFlags(seenByOthers);  // what they use doesn't stay because of them
    }
    for (const DownloadItem& item : session->items)
        if (DownLoadableLinkObj* const object = FindDownloadedLinkObj(item.identity))
            object->SetFlags(listed);
    std::vector<LinkObjWatcher> objects = WatchFlagged(goes | listed);
    for (const LinkObjWatcher& each : objects)
        if (const Gexon* const unit = UnitOf(each.Get())) {
            const bool isListed = each.Get()->HasFlags(listed);
            const bool isLeft = isListed ? bool(unit->m_flags5 & kKQKeptForHost) : RunsItself(unit);  // the host sends what runs by a reference
            if (isLeft || IsNeededByOthers(unit, isListed ? goes | listed : goes))
                each.Get()->MarkApp(stays, seenByOthers);
        }
    std::erase_if(objects, [=](const LinkObjWatcher& each) { return each.Get()->HasFlags(stays); });
    return objects;
}

// Has the host let go of the units, and of what goes with them and isn't sent any more. That would otherwise remain loaded, and nothing that it
// calls could be replaced.
static void LetGoOfSuperseded(RTEmbConnection& host, DownloadSession* session, const std::vector<Gexon*>& closed)
{
    for (const LinkObjWatcher& each : WhatGoesWith(closed, session))
        if (Gexon* const unit = UnitOf(each.Get()); unit && !session->Find(unit->m_identity))
            LetGoOfHost(&host, unit);
    for (Gexon* const unit : closed) {
        LetGoOfHost(&host, unit);
        LetGoOfOpened(unit);
    }
}

// Returns whether the host still has to send something that goes along with what is closed.
static bool LacksSuccessors(DownloadSession* session, const std::vector<Gexon*>& closed)
{
    bool lacks = false;
    for (const LinkObjWatcher& each : WhatGoesWith(closed, session))
        if (DownloadItem* const item = session->Find(each.Get()->Identity()); item && item->state == DownloadItem::kIdle) {
            item->state = DownloadItem::kGoes;
            lacks = true;
        }
    return lacks;
}

static void UnloadLibraries(const DownloadSession& session, bool isLastLook)
{
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);  // the classes of a family are only unloaded together
    for (const LinkObjWatcher& each : session.libraries)
        if (each.Get())
            each.Get()->MarkAndPurge(0, 1);
    // A class that only closed programs have used would be unloaded later, and has already lost its methods.
    for (const DownloadItem& item : session.items)
        if (auto* const cls = static_cast<UDClassLibrary*>(isLastLook ? FindDownloadedLinkObj(item.identity, UDClassLibrary::kType) : nullptr); cls && !cls->HasUsers())
            cls->PurgeFamily();
}

// Unloads what the closed programs have released. While the main thread is in a call, that would wait for its end, and hold the units until then.
static void UnloadReleased(const DownloadSession& session)
{
    for (const DownloadItem& item : session.items)
        if (Gexon* const unit = UnitOf(FindDownloadedLinkObj(item.identity)); unit && !KQHoldCountIsZero(unit)) {
            const int32_t holds = Component<IAppServerExec>::Get().KQRefCloseBatchManager_StripDyingKQPtrFromBatches(unit);
            for (int32_t left = holds; left > 0; left--)
                unit->SetPurgeability(true);
            if (holds)
                (void)unit->Purge(0, 0);
        }
}

MgErr CloseSuperseded(RTEmbConnection& host, DownloadSession* session, bool isLastLook)
{
    std::vector<Gexon*> closed;
    if (isLastLook)
        UnloadReleased(*session);
    session->held.clear();
    for (const DownloadItem& item : session->items)
        if (const MgErr err = AddSuperseded(host, session, item, isLastLook, &closed))
            return err;
    if (!closed.empty() && LacksSuccessors(session, closed)) {
        session->closesSince = 0;
        session->libraries.clear();
        session->unfit.clear();
        return kNoErr;
    }
    const bool looksAgain = !isLastLook && (!session->held.empty() || !closed.empty() || !session->libraries.empty());
    if (closed.empty())
        session->held.clear();  // by nothing that ends soon
    else
        LetGoOfSuperseded(host, session, closed);
    if (const MgErr err = closed.empty() ? kNoErr : CloseInTime(closed, host.Context()))
        return err;
    UnloadLibraries(*session, isLastLook);
    if (looksAgain)
        return kInProgressErr;
    for (const LinkObjWatcher& each : session->unfit)
        if (each.Get()) {
            LogReasons({each.Get()->Identity().GetDelimitedName() + " can't be replaced yet: there are still objects of it"});
            return kOtherKQInMemoryErr;
        }
    return kNoErr;
}
