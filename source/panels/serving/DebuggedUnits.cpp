/*
 * Brings the units of a context to its remote debugger in stages: libraries, units, clones of
 * those units, and then the message that all have come. connection.lastUnit holds the refnum of
 * the unit whose arrival ends a stage; when it arrives or is taken off the connection, the next
 * stage starts. connection.units and connection.libraries tell what the debugger already has, so
 * that it isn't sent again. Units that programs open later come in through RDKQRefs, which can
 * make the program wait until a question to the debugger is finished.
 */
#include "panels/serving/DebuggedUnits.h"
#include "components/IDebugger.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkTable.h"
#include "panels/connection/RDListener.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/OpenPanel.h"
#include "panels/viewers/PanelMode.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "server/AsyncRef.h"
#include "units/CallerCalleeIter.h"
#include "units/Gexon.h"
#include "units/testset/TestSet.h"
#include <algorithm>

MgErr ObserveForDebugger(OrNull<fq::jq::remoteobject::RChannel*> channel, Gexon* unit)
{
    const MgErr err = unit->m_execution.AddRChannel(channel);
    // If the unit has no IDebugger, registering the channel is enough, and err is then kNoErr.
    IDebugger* const debugger = err ? nullptr : unit->GetDebugger();
    return debugger ? debugger->AddObserver(channel) : err;
}

MgErr ShowToDebugger(FPServerConnection& connection, OrNull<Gexon*> unit, bool shows)
{
    RemoteFPObserver* const observer = unit ? FindRemoteFPObserver(unit, &connection) : nullptr;
    DataSpace* const space = observer ? unit->m_execution.dataBlock : nullptr;
    if (!space)
        return kArgErr;
    const FPObserver* const local = GetLocalFPObserver(unit);
    observer->showsPanel = shows;
    // The flag is shared with the local observer, so it stays set when the debugger closes a panel
    // that is still shown locally. WantsValues and SendProbeValues depend on it.
    space->Header()->windowOpen = shows || (local && local->showsPanel);
    return UpdatePanelStatus(unit);
}

// -- Libraries

static MgErr SendLibrary(FPServerConnection& connection, LinkObj* library)
{
    // The library is added first because its number in the message is its position counted from 1:
    // if two are in the list, the next is sent as 3.
    const MgErr err = CodeOf([&] { connection.libraries.emplace_back(library); });
    return err ? err : connection.SendPacket(FPMsgInfo(kFPLibraryDownload, uint32_t(connection.libraries.size())));
}

// Sends the libraries that the debugger doesn't have yet. This is done for each unit that a program opens, and has to search all loaded
// objects.
static MgErr SendLibraries(FPServerConnection& connection)
{
    // Read before the search, so that if the count rises meanwhile, librariesMade gets the older
    // number and the next call searches again. After a failure librariesMade isn't updated either.
    const uint32_t madeUntilNow = JQLibrary::MadeUntilNow();
    if (connection.librariesMade == madeUntilNow)
        return kNoErr;
    const auto has = [&](const LinkObj* library) { return std::ranges::count(connection.libraries, library, &LinkObjWatcher::Get); };
    for (const LinkObjWatcher& each : WatchLinkObjs(JQLibrary::kType)) {
        LinkObj* const library = each.Get();
        if (!library || library->Identity().GetContext() != connection.GetJQContext() || has(library))
            continue;
        if (const MgErr err = SendLibrary(connection, library)) {
            // This refusal names the library but answers no request, hence the sequence 0.
            // SendDbgKQs then refuses the command itself, without a name.
            SendRefusal(connection, 0, err == kMemErr ? kMemErr : kPanelNotSentErr, library->Identity().GetDelimitedName());
            return err;
        }
    }
    connection.librariesMade = madeUntilNow;
    return kNoErr;
}

// -- All units

static bool CanBeDebugged(const Gexon* unit)
{
    // Clones are left out because SendSubKQs sends them later, after the units that they belong
    // to.
    constexpr int32_t kKinds[] = {2, 4, 6, 7, 10, 11, 12, 13, 14, 15};
    return !unit->IsClone() && !unit->IsEmbedded() && !(unit->m_flags3 & kKQLeaving) && std::ranges::count(kKinds, unit->Kind());
}

static MgErr SendUnit(FPServerConnection& connection, Gexon* unit, uint32_t answers)
{
    uint32_t ref = 0;
    MgErr err = PrepareRemotePanelInstance(connection, unit, &ref);
    if (err)
        return err;
    err = SendKQDownloadInfo(connection, ref, answers);
    // lastUnit doesn't name this refnum yet, so closing it here doesn't set off LastUnitWontCome.
    if (err)
        (void)connection.CloseKQForConnection(ref);
    else
        connection.lastUnit = ref;
    return err;
}

static std::vector<Gexon*> MissingUnits(const FPServerConnection& connection)
{
    // The list is completed before anything is sent, so that SendUnit can't change the set of
    // units while it is being walked.
    std::vector<Gexon*> units;
    for (TestSetIterator each(connection.GetJQContext()); each; ++each)
        if (CanBeDebugged(*each) && !connection.units.ServerRefnumOfKQ(*each))
            units.push_back(*each);
    return units;
}

void SendDbgKQs(ClientCommand& command)
{
    FPServerConnection& connection = command.connection;
    if (const MgErr err = SendLibraries(connection))
        return SendRefusal(connection, command.header.sequence, err, "");
    const std::vector<Gexon*> units = MissingUnits(connection);
    for (Gexon* const unit : units)
        if (const MgErr err = SendUnit(connection, unit, command.header.sequence)) {
            const bool isThere = IsValidKQ(unit);  // the unit may have been unloaded with its last reference
            return SendRefusal(connection, command.header.sequence, err, isThere ? unit->m_identity.GetDelimitedName() : "");
        }
    // With no units there is no arrival to wait for, so the end is told at once, with an error.
    // Otherwise this only says that the announcements are complete, and SayThatAllHaveCome follows
    // after the last arrival.
    FPMsgInfo end(units.empty() ? kFPMainKQDone : kFPKQsAnnounced);
    (void)connection.SendPacket(std::move(end.Answering(command.header, units.empty() ? kNoDebuggableUnitErr : kNoErr)));
}

// -- Clones

void SayThatAllHaveCome(FPServerConnection& connection)
{
    // Cleared so that closing this unit later doesn't announce the end again.
    connection.lastUnit = 0;
    (void)connection.SendPacket(FPMsgInfo(kFPMainKQDone));
}

static MgErr SendClone(FPServerConnection& connection, Gexon* clone)
{
    uint32_t ref = 0;
    if (const MgErr err = PrepareRemotePanelInstance(connection, clone, &ref))
        return err;
    // A failure here leaves the refnum on the connection, which SendSubKQs then closes as a whole.
    const MgErr err = ObserveForDebugger(&connection.GetRChannel(), clone);
    if (!err)
        connection.lastUnit = ref;
    return err ? err : connection.SendPacket(FPMsgInfo(kFPSubKQIdentity, ref));
}

void SendSubKQs(FPServerConnection& connection)
{
    std::vector<Gexon*> clones;
    for (TestSetIterator each(connection.GetJQContext()); each; ++each)
        if (const Gexon& unit = **each; unit.m_clones && connection.units.ServerRefnumOfKQ(&unit))
            std::ranges::copy_if(*unit.m_clones, std::back_inserter(clones), [&](Gexon* clone) { return !connection.units.ServerRefnumOfKQ(clone); });
    for (Gexon* const clone : clones)
        if (const MgErr err = SendClone(connection, clone))
            return connection.Close(err);
}

void LastUnitHasCome(FPServerConnection& connection, bool wasClone)
{
    const uint32_t last = connection.lastUnit;
    if (!wasClone && connection.Debugs())
        SendSubKQs(connection);
    // SendSubKQs moves lastUnit with each clone. If it was 7 and a clone went out as 9, the end
    // has to wait for 9; if no clone was sent, both are still 7 and the end is announced now.
    // After the arrival of a clone no more are looked for, so the values are equal.
    if (connection.lastUnit == last)
        SayThatAllHaveCome(connection);
}

// Tells the debugger that the last unit won't arrive. Does so later if possible, because the unit may be in the middle of its removal, and
// its clones with it.
void LastUnitWontCome(FPServerConnection& connection, const ServedUnit& last)
{
    // Carries only the refnum to the delayed function, which compares it with lastUnit in case
    // another unit has become the last one meanwhile.
    FPHeader header{};
    header.serverRef = last.ref;
    const auto finish = [](ClientCommand& command) {
        if (command.connection.lastUnit == command.header.serverRef)
            LastUnitHasCome(command.connection, false);
    };
    // Nothing follows a clone, so the end is announced directly. The same is done if the work
    // can't be postponed; clones are then not sent.
    if (last.unit->IsClone() || ClientCommand{connection, header, {}}.RunLater(finish, Disturbs::kEvents))
        SayThatAllHaveCome(connection);
}

// -- Units that programs open

namespace {

// A program that waits until a debugger has the unit that it opens. The application's end also ends the wait, while stopping the program
// doesn't.
class FPRDGetKQAsyncRef final : public FPAsyncRef {
public:
    FPRDGetKQAsyncRef(const Gexon* unit, uint32_t waiting) : FPAsyncRef(unit), m_waiting(waiting) {}
    void Finish() override
    {
        // Looked up by cookie because the waiting reference may be gone by now, in which case
        // nothing is left to do. If found, it belongs to this function, which removes it from its
        // list, finishes it with kNoErr whatever the debugger has answered, and deletes it.
        const std::unique_ptr<AsyncRef> waiting(AsyncRef::FindByCookie(m_waiting));
        if (!waiting)
            return;
        (void)RemoveAsyncRef(waiting->apro, waiting.get());
        waiting->Finish(kNoErr, "", nullptr);
    }

private:
    const uint32_t m_waiting;
};

class RDKQRefs final : public IKQRefOpenHook {
    MgErr Opened(Gexon* unit, AppRefCore* app, uint32_t kqRef, OrNull<GetKQAsyncRef**> async) override
    {
        const FPServerConnectionPtr connection = unit->IsClone() ? nullptr : FindDebugServerConnectionByContext(unit->GetContext());
        if (!connection || connection->units.ServerRefnumOfKQ(unit))
            return kNoErr;
        // A caller that passes no async can't wait: the unit is announced all the same, and the
        // program goes on at once.
        auto waiting = async ? std::make_unique<GetKQAsyncRef>(app, kqRef) : nullptr;
        if (const MgErr err = Announce(*connection, unit, waiting.get())) {
            SendRefusal(*connection, 0, err, unit->m_identity.GetDelimitedName());
            return kNoErr;  // the program continues without the debugger
        }
        if (!waiting)
            return kNoErr;
        // Until here the unique_ptr frees the reference if Announce fails. From now on
        // FPRDGetKQAsyncRef::Finish deletes it, and kInProgressErr tells the caller that *async is
        // set.
        AddAsyncRef(waiting.get());
        *async = waiting.release();
        return kInProgressErr;
    }

    // Announces the unit to a debugger, whose answer is only for the unit itself. The units that it calls are sent with it.
    static MgErr Announce(FPServerConnection& connection, Gexon* unit, OrNull<AsyncRef*> waiting)
    {
        uint32_t ref = 0;
        MgErr err = SendLibraries(connection);
        if (!err)
            err = PrepareRemotePanelInstance(connection, unit, &ref);
        if (err)
            return err;
        err = ObserveForDebugger(&connection.GetRChannel(), unit);
        if (!err)
            err = SendOpened(connection, unit, ref, waiting);
        // Closing the refnum also undoes the registration made by ObserveForDebugger, through
        // LetGo.
        if (err) {
            (void)connection.CloseKQForConnection(ref);
            return err;
        }
        SendCallees(connection, unit);
        return connection.SendPacket(FPMsgInfo(kFPKQsAnnounced));
    }

    static MgErr SendOpened(FPServerConnection& connection, const Gexon* unit, uint32_t ref, OrNull<AsyncRef*> waiting)
    {
        uint32_t question = 0;
        const uint32_t cookie = waiting ? waiting->GetCookie() : 0;
        // A cookie of 0 means that the reference couldn't get one. If no program waits, no
        // question is added and the debugger gets question 0.
        MgErr err = waiting && !cookie ? kMemErr : kNoErr;
        if (cookie)
            err = connection.questions.Add(std::make_unique<FPRDGetKQAsyncRef>(unit, cookie), &question);
        if (!err)
            err = connection.SendPacket(std::move(FPMsgInfo(kFPRequestedKQDownload, ref).Saying(FPQuestionWords{question})));
        if (err)
            (void)connection.questions.Take(question);  // the caller still owns the waiting reference
        return err;
    }

    static void SendCallees(FPServerConnection& connection, Gexon* unit)
    {
        // The recursion ends, even if units call each other in a circle, because units already
        // sent are found in connection.units. If A calls B and C, and both call D, then D is sent
        // once, below B. A callee that can't be sent is passed over without an error, and its own
        // callees aren't visited through it.
        for (CalleeListIter callees(unit); Gexon* const callee = callees.GetKQ(); callees.NextKQ())
            if (CanBeDebugged(callee) && !connection.units.ServerRefnumOfKQ(callee) && !SendUnit(connection, callee, 0))
                SendCallees(connection, callee);
    }
};

}  // namespace

IKQRefOpenHook* GetRDKQRefs()
{
    // The hook has no state of its own, so one object serves all callers.
    static constinit RDKQRefs refs;
    return &refs;
}
