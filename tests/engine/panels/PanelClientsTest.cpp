// Clients that show panels connect through a module of the web server, which the engine starts.
#include "components/IRemotePanel.h"
#include "engine/support/PanelClients.h"
#include "components/IJQMain.h"
#include "components/PostWork.h"
#include "config/Settings.h"
#include "context/IPaths.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThEvent.h"
#include "data/space/FlatString.h"
#include "engine/support/PanelHost.h"
#include "engine/support/Preparation.h"
#include "exec/calls/CallChain.h"
#include "exec/calls/ResetList.h"
#include "host/commands/ClosedUnits.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "net/PacketBlocks.h"
#include "panels/serving/OpenPanel.h"
#include "panels/units/UnitImages.h"
#include "panels/viewers/FPObserver.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "platform/Clock.h"
#include "server/AsyncRef.h"
#include "server/members/Members.h"
#include "server/objects/JQObjRef.h"
#include "server/properties/KQProperties.h"
#include "server/refs/KQRef.h"
#include "support/ClassFiles.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/TimeLimit.h"
#include "text/strings/LString.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "units/clones/ParallelDS.h"
#include "units/testset/TestSet.h"
#include "units/testset/TestSetCleanup.h"
#include <fstream>

// Lets clients connect to a running engine to show, operate and close panels. A client asks for a
// unit by name, gets kFPKQDownload, acknowledges it and hears the values and the state; then it
// may ask for control and run the unit. Show, Open and TakeControlAndRun shorten these steps.
// RunUntil keeps the engine's main loop going until a condition holds, so hosts that talk for
// themselves need another thread. Further tests deal with called units, clients that vanish or
// sleep, programs that act on panels, and reports.
TEST_F(PanelClientsOfTheEngine, AreServedByItsMainLoop)
{
    ASSERT_TRUE(PortForViewers()) << Lines();
    const auto runUntil = [](const std::function<bool()>& done) { RunUntil(done); };
    auto first = std::make_unique<PanelClient>(PortForViewers(), runUntil);
    PanelClient second(PortForViewers(), runUntil);
    EXPECT_EQ(first->AskIn(), kNoErr);
    EXPECT_EQ(second.AskIn(), kNoErr);
    EXPECT_EQ(AllFPConnections().size(), 2u);
    // The connection ends in the middle of a message. The engine must drop it with the unfinished
    // bytes and still serve the second client.
    first->SendBytes("half of a header");
    first.reset();
    RunUntil([] { return AllFPConnections().size() == 1; });
    second.Say(kFPPing);
    EXPECT_EQ(second.Hear().header.opCode, kFPPingReply);
    // Here the engine ends the connection itself, and the client is told so before it closes.
    CleanUpFPPConnections();
    EXPECT_EQ(second.Hear().header.opCode, kFPDisconnect);
    EXPECT_TRUE(second.IsClosed());
}

// The parts of a message that tests compare, so that an expected message can be written in one
// line.
struct Told {
    int32_t opCode;
    uint32_t first, second;
    std::string data = "";
    bool operator==(const Told&) const = default;
};
// GoogleTest prints both sides of a failed comparison with this. The data may hold zero bytes,
// which PrintToString makes visible.
std::ostream& operator<<(std::ostream& text, const Told& told)
{
    return text << told.opCode << "(" << told.first << ", " << told.second << ", " << testing::PrintToString(told.data) << ")";
}
static Told NextTold(PanelClient& client, uint32_t ref)
{
    const PanelClient::Message message = client.HearOfUnits();
    EXPECT_EQ(message.header.serverRef, ref);
    // The second word of this message is the state. The first one is set to 0, so that it takes no
    // part in comparisons.
    const bool isState = message.header.opCode == kFPKQState;
    return {message.header.opCode, isState ? 0 : message.header.args[0], message.header.args[1], message.data};
}

TEST_F(PanelClientsOfTheEngine, ShowAUnitAndOperateIt)
{
    Gexon* const unit = Load("doubles.kq");
    PanelClient& client = Connect();
    // Names are sent with their length before them: octal 12 is 10, the number of characters in
    // doubles.kq.
    client.Say(kFPClientKQRequest, "\012doubles.kq");
    const PanelClient::Message panel = client.HearOfUnits();
    const uint32_t ref = panel.header.serverRef;
    ASSERT_EQ(panel.header.opCode, kFPKQDownload);
    EXPECT_EQ(panel.header.answers, 1u);
    std::span<const uint8_t> blocks(reinterpret_cast<const uint8_t*>(panel.data.data()), panel.data.size());
    // The name in the record has its length before it, too, so 11 bytes are compared. The blocks
    // begin after 592 bytes.
    EXPECT_EQ(panel.data.substr(272, 11), "\012doubles.kq");
    blocks = blocks.subspan(592);
    for (int32_t i = 0; i < 6; i++) {
        std::span<const uint8_t> block;
        ASSERT_TRUE(TakeBlock(&blocks, &block)) << i;
        // Only the first of the six blocks has contents, and nothing may follow the last one.
        EXPECT_EQ(block.empty(), i > 0) << i;
    }
    EXPECT_TRUE(blocks.empty());

    client.SayOf(ref, kFPClientDownloadKQAck);
    // NextTold takes whatever comes next, so the order counts as well: flags, both values, then
    // the state. In a value's message the words are the control's number and the size of its data
    // in bytes.
    EXPECT_EQ(NextTold(client, ref), Told(kFPNodeFlagsRequest, 0, 0));
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlValue, 0, 4, Word(0)));
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlValue, 1, 4, Word(0)));
    EXPECT_EQ(NextTold(client, ref), Told(kFPKQState, 0, kKQIdle));
    client.SayOf(ref, kFPRequestControl);
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlGranted, 2, 0));
    client.SayOf(ref, kFPControlAccepted);
    client.SayOf(ref, kFPSetControlValues, Word(5), {0, 4, 0});
    client.SayOf(ref, kFPRun);
    // The result must arrive before the unit is reported idle, or a client could take the old 0
    // for the result.
    EXPECT_EQ(NextTold(client, ref), Told(kFPKQState, 0, kKQActive));
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlValue, 1, 4, Word(10)));
    EXPECT_EQ(NextTold(client, ref), Told(kFPKQState, 0, kKQIdle));
    EXPECT_EQ(Get(unit, 1), 10);
}

TEST_F(PanelClientsOfTheEngine, SetATextWhileAClumpTakesTheFormerOne)
{
    // The first five are numbers of controls. The last two are values of kState, where counting
    // starts again at 1.
    enum { kWord, kNext, kState, kLast, kSeen, kBegun = 1, kTakesWord };
    Gexon* const unit = Load("overtakes.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "overtakes.kq");
    TakeControlAndRun(client, ref);
    RunUntil([=] { return Get(unit, kState) == kBegun; });
    // A text is sent as its length and its characters, so "a" takes 4 + 1 = 5 bytes and "bb" takes
    // 6.
    client.SayOf(ref, kFPSetControlValues, Word(1) + "a", {kWord, 5, 0});
    RunUntil([=] { return Get(unit, kState) == kTakesWord; });
    // The program is just taking "a" when "bb" arrives, and another text is set right after it.
    // The two waits for kState bring about this overlap.
    client.SayOf(ref, kFPSetControlValues, Word(2) + "bb", {kWord, 6, 0});
    client.SayOf(ref, kFPSetControlValues, Word(1) + "c", {kNext, 5, 0});
    RunUntil([=] { return !IsActive(unit); });
    // Both results fit the length of "bb". The text "a" would give 1.
    EXPECT_EQ(Get(unit, kLast), 2) << "the first text has replaced the second";
    EXPECT_EQ(Get(unit, kSeen), 2) << "the other clump got a former text";
}

TEST_F(PanelClientsOfTheEngine, HaveAReentrantUnitEachForHimself)
{
    Gexon* const unit = Load("tally.kq");
    unit->SetPurgeability(false);
    PanelClient& first = Connect();
    PanelClient& second = Connect();
    const uint32_t shownFirst = Show(first, "tally.kq"), shownSecond = Show(second, "tally.kq");
    // Each client that shows the reentrant unit gets a clone of its own, while the viewers are
    // counted at the original.
    EXPECT_EQ(unit->m_clones->Count(), 2);
    EXPECT_EQ(unit->m_remoteViewers, 2);
    const auto runs = [](PanelClient& client, uint32_t ref) {
        TakeControlAndRun(client, ref);
        return HearUntil(client, kFPControlValue).data;
    };
    EXPECT_EQ(runs(first, shownFirst), Word(1));
    // The next run may be asked for only after this one has ended. The loop skips the state that
    // tells of the start.
    while (HearUntil(first, kFPKQState).header.args[1] != kKQIdle) {}
    // The count goes on to 2 in the same clone, and the second client's clone still starts at 1.
    EXPECT_EQ(runs(first, shownFirst), Word(2));
    EXPECT_EQ(runs(second, shownSecond), Word(1));

    // Closing the panel and disconnecting must both delete the clone. The first client does the
    // one, and the second, which is last in m_clients, does the other.
    first.SayOf(shownFirst, kFPCloseKQ);
    RunUntil([=] { return unit->m_clones->Count() == 1; });
    m_clients.pop_back();
    RunUntil([=] { return unit->m_clones->Count() == 0; });
    EXPECT_EQ(unit->m_remoteViewers, 0);
    // A reference that was left over would keep the unit from being unloaded.
    EXPECT_FALSE(KQHasReferences(unit, nullptr));
    unit->SetPurgeability(true);
}

// Thousands of instances would keep everybody waiting when the client leaves.
TEST_F(PanelClientsOfTheEngine, HaveOnlySoManyInstancesOfAReentrantUnit)
{
    constexpr int32_t kMost = 256;
    Gexon* const unit = Load("tally.kq");
    unit->SetPurgeability(false);
    PanelClient &client = Connect(), &other = Connect();
    for (int32_t i = 0; i < kMost; i++)
        (void)Open(client, "tally.kq");
    // After 256 instances the next request of this client is refused. The limit holds for each
    // client by itself, so the other one still gets its panel.
    client.Say(kFPClientKQRequest, "\x08tally.kq");
    EXPECT_EQ(client.HearOfUnits().header.error, 1348);
    (void)Show(other, "tally.kq");
    m_clients.clear();
    RunUntil([=] { return unit->m_clones->Count() == 0; });
    unit->SetPurgeability(true);
}

// The program may be in a long call of a library, for example.
TEST_F(PanelClientsOfTheEngine, KeepNobodyWaitingWhenTheyLeaveAProgramThatDoesntEnd)
{
    Load("sum.kq");
    Gexon* const unit = Load("deafclones.kq");
    unit->SetPurgeability(false);
    PanelClient& first = Connect();
    TakeControlAndRun(first, Show(first, "deafclones.kq"));
    (void)HearUntil(first, kFPControlValue);
    m_clients.pop_back();
    // The client has left and the reset of its clone has begun, but the program takes no notice of
    // it. Another client must get its panel meanwhile.
    RunUntil([] { return IsResetInProgress() != 0; });
    (void)Show(Connect(), "sum.kq");
    ASSERT_EQ(unit->m_clones->Count(), 1) << "the instance must still run";
    (*unit->m_clones->begin())->m_execution.dataBlock->Header()->clumps[0].codeWord = 1;
    // The line above sets the word in the clone's own data block that lets the program end. Only
    // then can the clone be deleted.
    RunUntil([=] { return unit->m_clones->Count() == 0; });
    unit->SetPurgeability(true);
}

static bool GetsReady(const Gexon* unit) { return unit->m_clones->Count() && HasBegunToPrepare(unit->m_clones->At(0)); }
// PostWork asks this for how long the work has to wait: anything but 0 means not yet.
static int32_t WaitsUntilItGetsReady(const Gexon* unit) { return !GetsReady(unit); }
// Closes the unit at the very time when its instance prepares to run. The unit and the instance
// must both outlast the closing, since the preparation still uses them.
static void CloseWhileItGetsReady(Gexon* unit)
{
    EXPECT_EQ(CloseInTime(static_cast<DownLoadableLinkObj*>(unit->m_linkObj)), kNoErr);
    ASSERT_TRUE(FindKQByName("broodclones.kq") && GetsReady(unit)) << "the instance was deleted, but the main thread returns to it";
    // Lets the program end. The store is atomic, as the program may read the word on another
    // thread at the same time.
    __atomic_store_n(&unit->m_clones->At(0)->m_execution.dataBlock->Header()->entry.callee.codeWord, 1, __ATOMIC_RELAXED);
}

// A person has started a program that takes long to get ready, and a host closes it.
TEST_F(PanelClientsOfTheEngine, LoseTheirInstanceOnlyAfterItHasGotReady)
{
    const TimeLimit limit;
    Gexon* const unit = Load("broodclones.kq");
    PanelClient& client = Connect();
    const uint32_t shown = Show(client, "broodclones.kq");
    // The work is posted before the program starts, and WaitsUntilItGetsReady holds it back until
    // the preparation has begun. Posted later, it could miss that moment.
    ASSERT_EQ((PostWork<CloseWhileItGetsReady, WaitsUntilItGetsReady>({}, unit)), kNoErr);
    TakeControlAndRun(client, shown);
    RunUntil([] { return !FindKQByName("broodclones.kq"); });
}

// A name that a client asks for and the error that it must get.
struct RefusedPanel {
    const char* name;
    MgErr why;
};

TEST_F(PanelClientsOfTheEngine, HearWhyTheyDontGetAPanel)
{
    Load("doubles.kq", "secret.kq");
    Load("doubles.kq", "broken.kq")->SetExecState(kKQBad, false);
    // The minus forbids the unit. The length 10 counts it, too.
    uint8_t rule[] = "\012-secret.kq";
    ASSERT_EQ(CPStrInsert(GetAccessSetting(210)->rules, rule, INT32_MAX), kNoErr);
    PanelClient& client = Connect();
    // Names with parts of paths get the same answer as a unit that isn't there, even when they end
    // in the name of a loaded one. A unit that a rule forbids and one that is broken have errors
    // of their own.
    for (const RefusedPanel& refused : {RefusedPanel{"nowhere.kq", 1352}, {"../secret.kq", 1352}, {"..:secret.kq", 1352}, {"a//b.kq", 1352}, {"a:/b.kq", 1352}, {"a\\b.kq", 1352}, {"", 1352},
                                        {"secret.kq", 1349}, {"broken.kq", 1350}}) {
        const std::string name = refused.name;
        client.Say(kFPClientKQRequest, char(name.size()) + name);
        const PanelClient::Message answer = client.HearOfUnits();
        EXPECT_EQ(answer.header.opCode, kFPKQRefused) << name;
        EXPECT_EQ(answer.header.error, refused.why) << name;
        // The refusal repeats the name as it was asked for. For the empty name that is a single
        // zero byte.
        EXPECT_EQ(answer.data, char(name.size()) + name);
    }
    EXPECT_EQ(AllFPConnections()[0]->GetOpenKQRefCount(), 0u);
}

// Rules name a library's units as the engine does. Clients may also use slashes. Rules may name the places of files, too.
TEST_F(PanelClientsOfTheEngine, GetPanelsAsTheRulesSay)
{
    Load("doubles.kq");
    SetMeaningsOfClassFiles();
    Place("gantry.kq");
    Place("holds.kq");
    // The places of the members are given relative to the library file itself, so "../gantry.kq"
    // lies beside it in /c.
    std::ofstream(std::string(RootFolder()) + "/c/Crane.jqlib") << "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'>"
                                                                << ClassFile::Item("gantry.kq", "KQ", "", "../gantry.kq")
                                                                << ClassFile::Item("holds.kq", "KQ", "", "../holds.kq") << "</Library>";
    const PathRef file("/c/gantry.kq", PathRef::kStringUnix);  // the unit calls the other one
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &file, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
    // The first rule forbids everything and the other two allow one member and the files that
    // begin with /c/doub. Since "-*" fits those units as well, the exceptions must prevail over
    // it. The lengths are octal: 2, 22 and 9 characters.
    uint8_t none[] = "\002-*", member[] = "\026+Crane.jqlib:gantry.kq", place[] = "\011+/c/doub*";
    for (uint8_t* const each : {none, member, place})
        ASSERT_EQ(CPStrInsert(GetAccessSetting(210)->rules, each, INT32_MAX), kNoErr);
    PanelClient& client = Connect();
    // The client writes a slash where the rule has a colon. Octal 25 is 21, the length of the
    // whole name.
    client.Say(kFPClientKQRequest, "\025Crane.jqlib/gantry.kq");
    const PanelClient::Message panel = client.HearOfUnits();
    // The byte at 272 is the length of the name and the name follows it. Asking for the unit by
    // the name that the engine shows must lead to the same number.
    const std::string shownName = panel.data.substr(273, size_t(panel.data.at(272)));
    EXPECT_EQ(Open(client, shownName), panel.header.serverRef) << shownName;
    EXPECT_NE(Open(client, "doubles.kq"), 0u);
    // The first unit is loaded, as gantry.kq calls it, but no rule allows it. The second doesn't
    // exist and yet gets the same error, so the answer doesn't tell which of the two is the case.
    for (const std::string name : {"Crane.jqlib/holds.kq", "nowhere.kq"}) {
        client.Say(kFPClientKQRequest, char(name.size()) + name);
        EXPECT_EQ(client.HearOfUnits().header.error, 1349) << name;
    }
    m_clients.clear();
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// The second client shows the first one's panel inside of a panel that it operates itself.
TEST_F(PanelClientsOfTheEngine, TakeNobodysControlByTheWay)
{
    Gexon* const unit = Load("sum.kq");
    Load("doubles.kq");
    PanelClient& first = Connect();
    PanelClient& second = Connect();
    const uint32_t shownFirst = Show(first, "sum.kq"), outer = Show(second, "doubles.kq"), inner = Show(second, "sum.kq");
    first.SayOf(shownFirst, kFPRequestControl);
    EXPECT_EQ(HearUntil(first, kFPControlGranted).header.args[0], 2u);
    // Remembered before the second client nests the panels, to be compared after it has got the
    // outer one. The first client must still operate sum.kq then.
    const FPObserver* const controller = FindControllingFPObserver(unit);
    second.SayOf(inner, kFPClientDownloadSubKQAck, "", {0, outer});
    second.SayOf(outer, kFPRequestControl);
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 2u);
    EXPECT_EQ(FindControllingFPObserver(unit), controller);
}

// The client's request loads the unit, which is unloaded when the client disconnects.
TEST_F(PanelClientsOfTheEngine, OpenUnitsThatNobodyHasLoaded)
{
    ASSERT_EQ(Component<IPaths>::Get().SetKQSearchPaths({PathRef("/c", PathRef::kStringUnix)}), kNoErr);
    Place("doubles.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "doubles.kq");
    // Nothing but the request has loaded the unit, which was found in the search path. The number
    // that the client got must stand for that same unit.
    EXPECT_EQ(FindKQByName("doubles.kq"), UnitOfRefnum(ref));
    m_clients.clear();
    RunUntil([] { return !FindKQByName("doubles.kq"); });
}

// The client that operates a running unit is disconnected in the middle of a message.
TEST_F(PanelClientsOfTheEngine, PassControlOnWhenTheyVanish)
{
    Gexon* const unit = Load("counts.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    PanelClient& first = Connect();
    PanelClient& second = Connect();
    const uint32_t shownFirst = Show(first, "counts.kq"), shownSecond = Show(second, "counts.kq");
    first.SayOf(shownFirst, kFPRequestControl);
    EXPECT_EQ(HearUntil(first, kFPControlGranted).header.args[0], 2u);
    second.SayOf(shownSecond, kFPAbort);  // ignored, as this client doesn't operate the unit
    second.SayOf(shownSecond, kFPRequestControl);
    // The first client operates the unit, so this one has to wait.
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 1u);
    first.SendBytes("half of a header");
    // The connection breaks off after an incomplete message. From here on, first must not be used
    // any more. Control passes to the client that waits, and the program goes on running.
    m_clients.erase(m_clients.begin());
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 2u);
    EXPECT_TRUE(IsActive(unit));
    EXPECT_EQ(unit->m_remoteViewers, 1);
    // The same request was ignored before, when this client had no control.
    second.SayOf(shownSecond, kFPAbort);
    RunUntil([=] { return !IsActive(unit); });
}

// The client operates a unit that a program is calling. The program may belong to somebody else, who shares the unit.
TEST_F(PanelClientsOfTheEngine, StopTheProgramWithTheUnitIfTheyMayStopBoth)
{
    // What the client has when it asks to abort the unit. The cases build on each other: its panel
    // of the program, opened in the second, is still there in the third.
    enum Case { kHasOnlyTheUnit, kHasBoth, kOtherOperatesTheProgram };
    Gexon *const called = Load("endless.kq"), *const program = Load("caller.kq");
    PanelClient &client = Connect(), &other = Connect();
    const auto showProgram = [](PanelClient& to) {
        // The literal is in two parts because a hexadecimal escape takes every hexadecimal digit
        // that follows, and "ca" would become part of it.
        to.Say(kFPClientKQRequest, "\x9" "caller.kq");
        const uint32_t ref = HearUntil(to, kFPKQDownload).header.serverRef;
        to.SayOf(ref, kFPClientDownloadKQAck);
        return ref;
    };
    const auto operate = [](PanelClient& by, uint32_t ref) {
        by.SayOf(ref, kFPRequestControl);
        EXPECT_EQ(HearUntil(by, kFPControlGranted).header.args[0], 2u);
    };
    const uint32_t ref = Show(client, "endless.kq");
    operate(client, ref);
    for (const Case each : {kHasOnlyTheUnit, kHasBoth, kOtherOperatesTheProgram}) {
        if (each == kHasBoth)
            (void)showProgram(client);
        if (each == kOtherOperatesTheProgram)
            operate(other, showProgram(other));
        ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
        // Waits until the unit is really being called, so that the request to abort it also
        // concerns the program.
        RunUntil([=] { return FindTopLevelDataSpace(called->m_execution.dataBlock, true, nullptr) != nullptr; });
        client.SayOf(ref, kFPAbort);
        client.Say(kFPPing);
        (void)HearUntil(client, kFPPingReply);
        // The program may stop only if the client shows it and nobody else operates it. The ping
        // before has made sure that the request was dealt with, and a program that is still being
        // reset counts as stopped.
        EXPECT_EQ(!IsActive(program) || IsResetInProgress(), each == kHasBoth) << each;
        (void)ContextResetKQ(program->m_execution.dataBlock, 0);  // it may have ended
        RunUntil([=] { return !IsActive(program); });
    }
}

// The client that operates a unit is shown the panels of called units until their calls end, and the calls wait for the client.
TEST_F(PanelClientsOfTheEngine, SeePanelsOfCalledUnits)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 2);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "draws.kq");
    TakeControlAndRun(client, ref);
    for (int32_t call = 0; call < 2; call++) {
        const FPHeader called = HearUntil(client, kFPOpenSubKQ).header;
        EXPECT_TRUE(IsActive(unit));
        // The first word of kFPOpenSubKQ goes back to the engine with the acknowledgement, by
        // which it knows what the client has answered. Until then the call waits and the program
        // stays active.
        client.SayOf(called.serverRef, kFPClientDownloadKQAckWithRef, "", {called.args[0]});
        EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, called.serverRef);
    }
    RunUntil([=] { return !IsActive(unit); });
    // Of the panels only the caller's is left, and the called unit must not stay marked as being
    // edited.
    EXPECT_EQ(AllFPConnections()[0]->GetOpenKQRefCount(), 1u);
    EXPECT_FALSE(Find("/c/doubles.kq")->m_instrState & kKQEditing);
}

// The called unit opens its panel by its own setting, not by the caller's.
TEST_F(PanelClientsOfTheEngine, SeePanelsThatOpenWhenTheirUnitIsCalled)
{
    enum { kNumber, kNext };
    Place("appears.kq");
    Gexon* const unit = Load("conjures.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "conjures.kq");
    // The second run shows that the panel opens again after it was closed. With another number,
    // the result of the first run can't pass for that of the second: 7 gives 8, and 8 gives 9.
    for (const int32_t number : {7, 8}) {
        Set(unit, kNumber, number);
        TakeControlAndRun(client, ref);
        const FPHeader called = HearUntil(client, kFPOpenSubKQ).header;
        client.SayOf(called.serverRef, kFPClientDownloadKQAckWithRef, "", {called.args[0]});
        EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, called.serverRef);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get(unit, kNext), number + 1);
    }
}

TEST_F(PanelClientsOfTheEngine, AreWaitedForUntilTheyHaveClosedACalledPanelThatTheyOperate)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 1);
    PanelClient& client = Connect();
    TakeControlAndRun(client, Show(client, "draws.kq"));
    const FPHeader opens = HearUntil(client, kFPOpenSubKQ).header;
    client.SayOf(opens.serverRef, kFPClientDownloadKQAck);
    client.SayOf(opens.serverRef, kFPRequestControl);
    (void)HearUntil(client, kFPControlGranted);
    // This client acknowledges the panel in the plain way, so it has to say separately that the
    // call may begin. It does so with the number from the request.
    client.Say(kFPSubKQDone, "", {opens.args[0]});
    const FPHeader closes = HearUntil(client, kFPCloseSubKQ).header;
    EXPECT_EQ(closes.serverRef, opens.serverRef);
    EXPECT_TRUE(IsActive(unit));
    // As the client operates the panel, it is asked to close it and isn't just told that it is
    // closed. The program waits for this answer, which takes the number of the second request.
    client.Say(kFPSubKQDone, "", {closes.args[0]});
    RunUntil([=] { return !IsActive(unit); });
}

TEST_F(PanelClientsOfTheEngine, KeepThePanelsOfCalledUnitsThatTheyHadOpened)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 2);
    PanelClient& client = Connect();
    const uint32_t called = Show(client, "doubles.kq");
    TakeControlAndRun(client, Show(client, "draws.kq"));
    EXPECT_EQ(HearUntil(client, kFPGiveUpControl).header.serverRef, called) << "the client must be asked to give up control of the called unit, too";
    RunUntil([=] { return !IsActive(unit); });
    // Both panels were opened by the client itself, so the end of the calls closes neither of
    // them.
    EXPECT_EQ(AllFPConnections()[0]->GetOpenKQRefCount(), 2u);
}

// The client that runs the caller shows the panel during the call only. The other client keeps it, and can operate it afterwards.
TEST_F(PanelClientsOfTheEngine, LosePanelsOfCalledUnitsAlsoWhenOthersShowThem)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 2);
    PanelClient &other = Connect(), &client = Connect();
    const uint32_t shown = Show(other, "doubles.kq");
    TakeControlAndRun(client, Show(client, "draws.kq"));
    for (int32_t call = 0; call < 2; call++) {
        const FPHeader called = HearUntil(client, kFPOpenSubKQ).header;
        client.SayOf(called.serverRef, kFPClientDownloadKQAckWithRef, "", {called.args[0]});
        EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, called.serverRef);
    }
    RunUntil([=] { return !IsActive(unit); });
    // The calls have taken the panel from the caller's client alone. This one still shows it and
    // must get control at once.
    other.SayOf(shown, kFPRequestControl);
    EXPECT_EQ(HearUntil(other, kFPControlGranted).header.args[0], 2u);
}

// The client is told of each panel, and disconnected after the last one.
TEST_F(PanelClientsOfTheEngine, HearOfEachPanelThatIsClosed)
{
    Gexon* const units[] = {Load("sum.kq"), Load("doubles.kq")};
    PanelClient& client = Connect();
    // The elements are evaluated from left to right, so the numbers stand in the order of units,
    // in which the panels are closed below.
    const std::vector<uint32_t> shown = {Show(client, "sum.kq"), Show(client, "doubles.kq")};
    for (Gexon* const unit : units)
        Component<IRemotePanel>::Get().FPDisconnectClientsOfKQ(unit);
    std::vector<uint32_t> closed;
    while (closed.size() < shown.size())
        if (const FPHeader header = client.Hear().header; header.opCode == kFPKQClosed)  // the client can't acknowledge messages any more
            closed.push_back(header.serverRef);
    EXPECT_EQ(closed, shown);
    EXPECT_TRUE(client.IsClosed());
}

// Otherwise the client would go on showing a value that the unit doesn't have.
TEST_F(PanelClientsOfTheEngine, HearWhatBecameOfValuesThatWerentTaken)
{
    // The last one is a size in bytes: 70 * 1048576 = 73400320.
    constexpr uint32_t kWord = 5, kLastPriority = 6, kTooLong = 70 << 20;
    Load("echoes.kq");
    Load("ranks.kq");
    PanelClient& client = Connect();
    const uint32_t echoes = Show(client, "echoes.kq"), ranks = Show(client, "ranks.kq");
    for (const uint32_t ref : {echoes, ranks}) {
        client.SayOf(ref, kFPRequestControl);
        (void)HearUntil(client, kFPControlGranted);
    }
    // Opening the panels brings values as well. They all come before the reply, so the next value
    // that is heard belongs to the setting below.
    client.Say(kFPPing);
    (void)HearUntil(client, kFPPingReply);
    client.SayOf(ranks, kFPSetControlValues, Word(99), {0, 4});
    const PanelClient::Message rank = HearUntil(client, kFPControlValue);
    EXPECT_EQ(rank.header.serverRef, ranks);
    // The unit has no such number as 99. It takes 6 instead, and the client must learn that.
    EXPECT_EQ(rank.data, Word(kLastPriority));
    // The length word and the characters make up the announced size, so the message is well formed
    // and is refused for its size alone. The client is then told what the control really holds, an
    // empty text with the length 0.
    client.SayOf(echoes, kFPSetControlValues, Word(kTooLong - 4) + std::string(kTooLong - 4, 'x'), {kWord, kTooLong});
    const PanelClient::Message word = HearUntil(client, kFPControlValue);
    EXPECT_EQ(word.header.args[0], kWord);
    EXPECT_EQ(word.data, Word(0));
}

TEST_F(PanelClientsOfTheEngine, AreShownAllThatTheyMaySee)
{
    PanelClient& client = Connect();
    client.Say(kFPDbgKQsRequest);
    EXPECT_EQ(HearUntil(client, kFPMainKQDone).header.error, kNoDebuggableUnitErr);
    Load("sum.kq");
    Load("doubles.kq");
    client.Say(kFPDbgKQsRequest);
    std::vector<uint32_t> panels;
    PanelClient::Message message = client.HearOfUnits();
    // All panels come one after another, and kFPKQsAnnounced ends the row. The final message comes
    // after the client has acknowledged each of them.
    for (; message.header.opCode == kFPKQDownload; message = client.HearOfUnits())
        panels.push_back(message.header.serverRef);
    EXPECT_EQ(message.header.opCode, kFPKQsAnnounced);
    EXPECT_EQ(panels.size(), 2u);
    for (const uint32_t ref : panels)
        client.SayOf(ref, kFPClientDownloadKQAck);
    EXPECT_EQ(HearUntil(client, kFPMainKQDone).header.error, kNoErr);
}

// The client then has the unit by two numbers.
TEST_F(PanelClientsOfTheEngine, LoseAUnitThatWasCalledWhileTheyOpenedIt)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "draws.kq");
    // The client doesn't acknowledge this panel. When the call then shows the same unit, it gets a
    // new number and the first one stays in use.
    const uint32_t opened = Open(client, "doubles.kq");
    TakeControlAndRun(client, ref);
    const uint32_t called = HearUntil(client, kFPOpenSubKQ).header.serverRef;
    EXPECT_NE(called, opened);
    (void)ContextResetKQ(unit->m_execution.DataBlock(), 1);
    RunUntil([=] { return !IsActive(unit); });
    RemoveUnit(unit);
    RemoveUnit(FindKQByName("doubles.kq"));
    // Removing the unit must close it under both of its numbers, or the connection would hold a
    // number for a unit that is gone.
    EXPECT_EQ(AllFPConnections()[0]->GetOpenKQRefCount(), 0u);
}

// Outside code may ask for this. No call waits for the panel then.
TEST_F(PanelClientsOfTheEngine, CloseAPanelThatTheyOperateAfterItsCall)
{
    Gexon* const unit = Load("doubles.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "doubles.kq");
    client.SayOf(ref, kFPRequestControl);
    (void)HearUntil(client, kFPControlGranted);
    const DSHeader* const header = unit->m_execution.DataBlock()->Header();
    // The words of an event have 32 bits, so addresses are cut to that width.
    const auto word = [](const void* pointer) { return uint32_t(uintptr_t(pointer)); };
    ASSERT_EQ(Component<IJQMain>::Get().PostUserEvent(kPanelLateCloseEvent, {word(unit), 0, word(header), DSCallCounter(header)}, 1), kNoErr);
    EXPECT_EQ(HearUntil(client, kFPCloseSubKQ).header.serverRef, ref);
    // The unit is closed for the connection although the client hasn't answered.
    EXPECT_EQ(AllFPConnections()[0]->GetOpenKQRefCount(), 0u);
}

TEST_F(PanelClientsOfTheEngine, SeeWhatIsLoadedWhateverLiesOnTheDisk)
{
    static constexpr size_t kRecord = 592;  // the record before the unit's file
    const PathRef path("/c/doubles.kq", PathRef::kStringUnix);
    // Each question comes from a new client, so the engine has to find the unit's contents anew.
    const auto ask = [this] {
        PanelClient& client = Connect();
        client.Say(kFPClientKQRequest, "\012doubles.kq");
        const PanelClient::Message panel = client.HearOfUnits();
        EXPECT_EQ(panel.header.opCode, kFPKQDownload) << panel.header.error;
        // The record before the contents is left out of the comparison. A refusal is shorter than
        // the record, and substr would throw if it began after the end.
        return panel.data.substr(std::min(kRecord, panel.data.size()));
    };
    Place("doubles.kq");
    uint32_t ref = 0;
    // The reference keeps the unit loaded while the file changes, however many clients come and
    // go.
    ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted}, &ref), kNoErr);
    const std::string loaded = ask();
    const std::string file = RootFolder() + "/c/doubles.kq";
    std::filesystem::copy_file(UNIT_FILES "/quadruples.kq", file, std::filesystem::copy_options::overwrite_existing);
    EXPECT_TRUE(ask() == loaded) << "the client must get the loaded unit, not the file that replaced it";
    std::filesystem::remove(file);
    EXPECT_TRUE(ask() == loaded) << "the client must get the loaded unit although its file was removed";
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

TEST_F(PanelClientsOfTheEngine, LeavePanelsOfCalledUnitsToTheHostWhenThereIsNone)
{
    constexpr uint32_t kCallee = 6, kWaits = 1;
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 1);
    PanelHost host("draws.kq", [](const std::function<bool()>& done) { RunUntil(done); });
    host.Attach("doubles.kq", kCallee);
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    // No client shows the caller, so the host is asked to open the panel before the call and to
    // close it afterwards. The program stands still at each of the two until the host answers.
    for (const int32_t request : {kOpExecOpenFP, kOpExecCloseFP}) {
        const RTCommandHeader asked = host.Await(request).header;
        EXPECT_EQ(asked.args[1], kCallee);
        EXPECT_EQ(asked.args[3], kWaits);
        EXPECT_TRUE(IsActive(unit));
        // The host answers with the number from the request as the sixth word, which lets the
        // waiting program go on.
        host.SendCommand(kOpEnQRunQ, "", asked.targetChannel, {0, 0, 0, 0, 0, asked.args[2]});
        EXPECT_EQ(host.Await(kOpEnQRunQAck).header.error, kNoErr);
    }
    RunUntil([=] { return !IsActive(unit); });
}

TEST_F(PanelClientsOfTheEngine, LeavePanelsThatAreOnlyLoggedToTheHost)
{
    constexpr uint32_t kCallee = 6;
    Gexon* const callee = Load("doubles.kq");
    Load("triples.kq");
    Load("watched.kq");
    DSHeader* const header = callee->m_execution.DataBlock()->Header();
    PanelHost host("watched.kq", [](const std::function<bool()>& done) { RunUntil(done); });
    host.Attach("doubles.kq", kCallee);
    header->panelFlags = kPanelIsLogged;
    // The flag above was set directly in the header, so what the unit checks during calls has to
    // be worked out again.
    DSRecalcNeedsDebugCheck(header);
    PanelClient& client = Connect();
    TakeControlAndRun(client, Show(client, "watched.kq"));
    // A client operates the caller, but a panel that is only logged still goes to the host.
    const RTCommandHeader asked = host.Await(kOpExecOpenFP).header;
    EXPECT_EQ(Words(asked.args, asked.args + 2), (Words{kPanelIsLogged, kCallee}));
    host.SendCommand(kOpEnQRunQ, "", asked.targetChannel, {0, 0, 0, 0, 0, asked.args[2]});
    RunUntil([] { return !IsActive(FindKQByName("watched.kq")); });
}

TEST_F(PanelClientsOfTheEngine, HearThatSomebodyElsesProgramCallsTheUnit)
{
    Load("doubles.kq");
    Load("triples.kq");
    Gexon* const unit = Load("watched.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "doubles.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    // The client shows the unit but runs nothing itself. It must hear that the unit is taken by a
    // call.
    EXPECT_EQ(HearUntil(client, kFPKQReserved).header.serverRef, ref);
    RunUntil([=] { return !IsActive(unit); });
}

TEST_F(PanelClientsOfTheEngine, DontHoldCallsUpWhosePanelsTheyDontWant)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 2);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "draws.kq");
    TakeControlAndRun(client, ref);
    // Closing the panel takes the place of an acknowledgement, once for each of the two calls.
    client.SayOf(HearUntil(client, kFPOpenSubKQ).header.serverRef, kFPCloseKQ);
    client.SayOf(HearUntil(client, kFPOpenSubKQ).header.serverRef, kFPCloseKQ);
    RunUntil([=] { return !IsActive(unit); });
}

// The file was deleted after the unit was loaded, and there was no memory for a copy.
TEST_F(PanelClientsOfTheEngine, DontHoldCallsUpWhosePanelsCantBeSent)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 2);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "draws.kq");
    std::filesystem::remove(std::filesystem::path(RootFolder()) / "c/doubles.kq");
    // Without the file and the copy in memory, the engine has nothing left to send. The client
    // hears of the refusal, and the call must not wait for an answer to a panel that never came.
    ForgetKQImage(FindKQByName("doubles.kq"));
    TakeControlAndRun(client, ref);
    EXPECT_EQ(HearUntil(client, kFPKQRefused).header.error, 1348);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(AllFPConnections()[0]->GetOpenKQRefCount(), 1u);
}

TEST_F(PanelClientsOfTheEngine, WhoVanishLetTheCallsGoOnThatWaitForThem)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "draws.kq");
    TakeControlAndRun(client, ref);
    while (client.HearOfUnits().header.opCode != kFPOpenSubKQ) {}
    EXPECT_TRUE(IsActive(unit));
    // The unit could otherwise be unloaded with its last client, while the condition below still
    // looks at it.
    unit->SetPurgeability(false);
    m_clients.clear();
    RunUntil([=] { return !IsActive(unit); });
    unit->SetPurgeability(true);
}

// The panel has more elements than the number of messages that may wait for a client.
TEST_F(PanelClientsOfTheEngine, GetLargePanels)
{
    Load("sum.kq");
    // So low a limit is soon reached while the panel's values are sent. The client must get all of
    // them nonetheless and not lose its connection.
    gFP.queueLimit = 3;
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "sum.kq");
    client.SayOf(ref, kFPKQInfoRequest);
    const PanelClient::Message info = HearUntil(client, kFPKQInfo);
    EXPECT_EQ(info.data.size(), 304u);
    EXPECT_EQ(info.data.substr(36, 7), "\6sum.kq");
}

class PanelClientsOfAnyNumberOfMessages : public PanelClientsOfTheEngine, public testing::WithParamInterface<const char*> {
protected:
    // The limit comes from the settings, so it holds from the start of the engine.
    PanelClientsOfAnyNumberOfMessages() : PanelClientsOfTheEngine(std::string("RemotePanel.QueueLimit=") + GetParam()) {}
};

TEST_P(PanelClientsOfAnyNumberOfMessages, GetTheirPanels)
{
    Load("sum.kq");
    Show(Connect(), "sum.kq");
}

// The largest number and a negative one. Neither may keep a panel from being shown.
INSTANTIATE_TEST_SUITE_P(Limits, PanelClientsOfAnyNumberOfMessages, testing::Values("2147483647", "-1"));

TEST_F(PanelClientsOfTheEngine, LeaveUnitsAsTheyWereWhenTheyDontGetThem)
{
    Gexon* const unit = Load("doubles.kq");
    unit->SetPurgeability(false);
    // A state that opening and closing the panel could change. It has to be the same after each
    // attempt.
    unit->m_instrState = kKQEditing;
    (void)Connect();
    FPServerConnection& connection = *AllFPConnections()[0];
    const std::string name = "\012doubles.kq";
    // The command is made by hand and given to OpenPanel directly, so that the allocations that
    // fail belong to the opening and not to the network. It refers to the bytes of name, which
    // must therefore live as long as the attempts.
    ForEachFailingAllocation([&] {
        ClientCommand command{connection, {}, {reinterpret_cast<const uint8_t*>(name.data()), name.size()}};
        OpenPanel(command);
        // The number is looked up afterwards, as an attempt may fail at any point. Whatever was
        // opened is closed again before the state is compared.
        const uint32_t ref = connection.units.ServerRefnumOfKQ(unit);
        (void)connection.CloseKQForConnection(ref);
        EXPECT_EQ(unit->m_instrState, kKQEditing);
        return ref;
    });
    unit->SetPurgeability(true);
}

TEST_F(PanelClientsOfTheEngine, LoseTheirPanelWhenAProgramTakesItAway)
{
    Gexon* const unit = Load("doubles.kq");
    unit->SetPurgeability(false);
    PanelClient& client = Connect();
    PanelClient& other = Connect();
    const uint32_t ref = Show(client, "doubles.kq");
    uint32_t kqRef = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &kqRef, kKQRefTrusted, nullptr, nullptr), kNoErr);
    const auto end = [=](const char* machine, uint16_t port, MethAsyncRef** async) {
        constexpr int32_t kEndPanel = 1073;
        const AutoDSHandle<LStrHandle> name(NewLStrFromStdString(machine));
        LStrHandle text = name;
        JQObjParamRec parameters[3];
        // The arguments begin at 1. The first entry stays empty but is counted, which makes three.
        parameters[1].data = &text;
        parameters[2].data = &port;
        MethodOutcome outcome;
        const MgErr err = KQRefDoMethod(kqRef, {.method = kEndPanel, .count = 3, .parameters = parameters, .caller = kLocalCaller}, &outcome);
        *async = outcome.async;
        return err;
    };
    MethAsyncRef* ending = nullptr;
    // The first call fails at once. The second one has a name to look up, so it returns before the
    // work is done and leaves its result to the callback.
    EXPECT_EQ(end("127.0.0.1", 81, &ending), kArgErr);
    ASSERT_EQ(end("localhost", 80, &ending), kInProgressErr) << "looking up the host's name must not block the caller";
    std::optional<MgErr> answer;
    ending->uDat = &answer;
    // Fills in the answer when the look-up and the closing are over. Until then the optional is
    // empty, so even kNoErr can be told from no answer.
    ending->cbak = [](MethAsyncRef* ended, void* answer) { *static_cast<std::optional<MgErr>*>(answer) = ended->err; };
    RunUntil([&] { return answer.has_value(); });
    EXPECT_EQ(*answer, kNoErr);
    EXPECT_EQ(KQRefRelease(kqRef), kNoErr);
    EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, ref);
    EXPECT_TRUE(client.IsClosed()) << "the client is still connected after its last panel was closed";
    // The other client shows no panel, so it must not be disconnected along with the first.
    other.Say(kFPPing);
    EXPECT_EQ(other.Hear().header.opCode, kFPPingReply);
    unit->SetPurgeability(true);
}

TEST_F(PanelClientsOfTheEngine, LoseThePanelThatTheyOperateToAProgram)
{
    constexpr uint32_t kPanelOfController = 534;
    Gexon* const unit = Load("doubles.kq");
    unit->SetPurgeability(false);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "doubles.kq");
    client.SayOf(ref, kFPRequestControl);
    (void)HearUntil(client, kFPControlGranted);
    uint32_t kqRef = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &kqRef, kKQRefPlain, nullptr, nullptr), kNoErr);
    // The program sets the property without knowing the client. The one that operates the panel
    // loses it and is told so by a message of its own, kFPPanelClosed.
    EXPECT_EQ(KQSetAttribute(ResolveKQRef(kqRef), FindKQProperty(kPanelOfController), nullptr), kNoErr);
    EXPECT_EQ(HearUntil(client, kFPPanelClosed).header.serverRef, ref);
    EXPECT_EQ(AllFPConnections()[0]->GetOpenKQRefCount(), 0u);
    EXPECT_EQ(KQRefRelease(kqRef), kNoErr);
    unit->SetPurgeability(true);
}

// A unit that was sent has no file at the engine.
TEST_F(PanelClientsOfTheEngine, SeeUnitsThatAHostHasSent)
{
    std::ifstream file(std::string(UNIT_FILES) + "/doubles.kq", std::ios::binary);
    const std::string unit{std::istreambuf_iterator<char>(file), {}}, manifest = DownloadManifest({"sent.kq"}, GetMyComputerJQContext());
    std::string image = UnitImage("sent.kq", unit);
    image[offsetof(KQImageRecord, asksForUpdates) + 1] = 1;  // its panel is open at the host
    SetSetting(208, true);
    std::atomic<bool> isSent = false, canLeave = false;
    // The host waits for its messages in a thread of its own, while the engine's main loop runs
    // here. The two agree on their steps through the atomics.
    EngineThread thread([&] {
        TalkingHost host(PortForHosts());
        host.Tell(kOpDownloadManifest, manifest);
        (void)host.HearUntil(kOpRequestLinkObjImage);
        host.Tell(kOpDownLoadImage, image, 77);
        EXPECT_EQ(host.HearUntil(kOpDownLoadAck).error, kNoErr);
        isSent = true;
        // The host stays connected until the client has got the panel.
        while (!canLeave)
            ThSleep(1);
    });
    RunUntil([&] { return isSent.load(); });
    EXPECT_TRUE(FindKQByName("sent.kq")->m_execution.DataBlock()->Header()->needsDebugCheck) << "the unit doesn't check for debuggers, so calls would show nothing";
    PanelClient& client = Connect();
    client.Say(kFPClientKQRequest, "\7sent.kq");
    const PanelClient::Message panel = client.HearOfUnits();
    EXPECT_EQ(panel.header.opCode, kFPKQDownload) << panel.header.error;
    // The client must get the very bytes that the host has sent, since there is no file to read
    // them from.
    EXPECT_NE(panel.data.find(unit), std::string::npos);
    canLeave = true;
    thread.Join();
}

TEST_F(DamagedMessages, HarmOnlyThePanelClientsWhoSendThem)
{
    // Each connection shows a unit and asks for control before it sends damaged messages, so that
    // these also reach what only operating clients can do.
    const auto connect = [this] {
        PanelClient& client = Connect();
        const uint32_t ref = Show(client, "counts.kq");
        client.SayOf(ref, kFPRequestControl);
        return ref;
    };
    SendFrom(connect, {kFPClose, kFPCloseKQ, kFPDisposeKQ});  // otherwise most connections would end soon
}

TEST_F(PanelClientsOfTheEngine, HearThatTheirUnitHasGone)
{
    Gexon* const doubles = Load("doubles.kq");
    Gexon* const tally = Load("tally.kq");
    PanelClient& client = Connect();
    // The first unit is shown itself, the second by a clone that belongs to this client. Removing
    // either must be reported under the number that the client knows, and with the last panel the
    // connection ends.
    const uint32_t shared = Show(client, "doubles.kq"), own = Show(client, "tally.kq");
    RemoveUnit(doubles);
    EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, shared);
    RemoveUnit(tally);
    EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, own);
    EXPECT_TRUE(client.IsClosed());
}

// No other client could stop the clone.
TEST_F(PanelClientsOfTheEngine, TakeTheirRunningClonesWithThem)
{
    Gexon* const unit = Load("counts.kq");
    unit->SetPurgeability(false);
    SetKQReentrancy(unit, true);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "counts.kq");
    TakeControlAndRun(client, ref);
    // A value of this control comes from the running program, so the clone is surely at work when
    // the client leaves.
    while (HearUntil(client, kFPControlValue).header.args[0] != 1) {}
    ASSERT_EQ(unit->m_clones->Count(), 1);
    EXPECT_TRUE(IsActive(unit->m_clones->At(0)));
    m_clients.clear();
    RunUntil([=] { return unit->m_clones->Count() == 0; });
    unit->SetPurgeability(true);
}

// -- Questions to clients

TEST_F(PanelClientsOfTheEngine, AnswerDialogsOfPrograms)
{
    Gexon* const unit = Load("asks.kq");
    unit->SetPurgeability(false);
    LStrHandle question = nullptr;
    ASSERT_EQ(CToLHStr("Stop the pump?", &question), kNoErr);
    Set(unit, 0, question);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "asks.kq");
    TakeControlAndRun(client, ref);
    const PanelClient::Message asked = HearUntil(client, kFPQuestion);
    EXPECT_EQ(asked.header.serverRef, ref);
    // After 16 bytes comes the text with its length, 14 characters. The last of the four words
    // before it is the number of the question, which the answer has to repeat.
    EXPECT_EQ(asked.data.substr(16), Word(14) + "Stop the pump?" + std::string(2, '\0'));
    client.SayOf(ref, kFPDialogAnswer, "", {WordAt(asked.data, 3) + 1, 1});  // no program has asked this question
    EXPECT_TRUE(IsActive(unit));
    client.SayOf(ref, kFPDialogAnswer, "", {WordAt(asked.data, 3), 1});
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, 1), 1);

    client.SayOf(ref, kFPRun);
    (void)HearUntil(client, kFPQuestion);
    // The client leaves the second question open. The program must end all the same, and its
    // result goes from the 1 of the first run to 0.
    m_clients.clear();
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, 1), 0) << "the question has an answer although the client disconnected without one";
    unit->SetPurgeability(true);
}

// The engine awaits an answer only as long as the client shows the panel that it controls.
TEST_F(PanelClientsOfTheEngine, DontHoldUpDialogsOfCalledUnits)
{
    Place("asks.kq");
    Gexon* const unit = Load("supervises.kq");
    unit->SetPurgeability(false);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "supervises.kq");
    TakeControlAndRun(client, ref);
    (void)HearUntil(client, kFPQuestion);
    // The question comes from the called unit, but the client controls the caller's panel. When
    // that is closed, nobody is left to answer.
    client.SayOf(ref, kFPCloseKQ);
    RunUntil([=] { return !IsActive(unit); });
    unit->SetPurgeability(true);
}

// What the callback of a request writes down. It has to live until the request is over.
struct Ended {
    bool isOver = false;
    MgErr err = kNoErr;
};

// Sets the colour of an object on the unit's panel.
static Ended* Colour(Gexon* unit, uint32_t* value, Ended* ended)
{
    constexpr int32_t kControl = 6, kNumberOnPanel = 5;
    // It is static because the request goes on after this function has returned.
    static JQObjParamRec entry;
    uint32_t object = 0;
    VectorOutcome outcome;
    entry.id = 0x6332000;
    entry.type = GetuL();
    entry.data = value;
    EXPECT_EQ(JQObjUIDGetImplicitControlRef(unit, kNumberOnPanel, 0, -1, 0, &object), kNoErr);
    EXPECT_EQ(JQObjRefAttrVector(object, kControl, {{&entry, 1}, kLocalCaller}, &outcome), kInProgressErr);
    if (PropAsyncRefBase* const async = outcome.async) {
        async->uDat = ended;
        async->cbak = [](PropAsyncRefBase* answer, void* waits) { *static_cast<Ended*>(waits) = {true, answer->err}; };
    }
    return ended;
}

TEST_F(PanelClientsOfTheEngine, CarryOutWhatProgramsAskOfTheirObjects)
{
    Gexon* const unit = Load("doubles.kq");
    unit->SetPurgeability(false);
    uint32_t red = 0xFF0000;
    Ended ended;
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "doubles.kq");
    client.SayOf(ref, kFPRequestControl);
    (void)HearUntil(client, kFPControlGranted);

    Colour(unit, &red, &ended);
    const PanelClient::Message call = HearUntil(client, kFPAttrVector);
    EXPECT_EQ(WordAt(call.data.substr(call.header.args[0]), 0), 5u) << "the client can't find an object that it has no number for yet";
    // The reply bears the sequence number of the call, by which the engine finds the request that
    // waits. The second word is the number that the client will know the object by.
    client.SayOf(ref, kFPAttrVectorReply, Word(0), {0, 77}, call.header.sequence);
    RunUntil([&] { return ended.isOver; });
    EXPECT_EQ(ended.err, kNoErr);

    // Without this, the next wait would end at once with the old result.
    ended = {};
    Colour(unit, &red, &ended);
    const PanelClient::Message next = HearUntil(client, kFPAttrVector);
    EXPECT_EQ(next.header.args[1], 77u) << "the engine doesn't use the number that the client gave the object";
    client.SayOf(ref, kFPAttrVectorReply, std::string(300000, '\0'), {0, 0}, next.header.sequence);  // as long as a picture
    RunUntil([&] { return ended.isOver; });
    EXPECT_EQ(ended.err, kNoErr);

    ended = {};
    Colour(unit, &red, &ended);
    (void)HearUntil(client, kFPAttrVector);
    // The request is under way when its client vanishes. It must end with an error and not wait
    // for ever.
    m_clients.clear();
    RunUntil([&] { return ended.isOver; });
    EXPECT_EQ(ended.err, kConnClosedErr);
    unit->SetPurgeability(true);
}

// Their PCs may sleep. The program goes on until they say something again.
class SleepingPanelClients : public PanelClientsOfTheEngine {
protected:
    // With so short an interval, the engine soon takes a client for asleep that doesn't answer.
    SleepingPanelClients() : PanelClientsOfTheEngine("RemotePanel.PingInterval=50\n") {}
};

TEST_F(SleepingPanelClients, KeepNoCallsWaiting)
{
    Place("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 2);
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "draws.kq");
    for (int32_t run = 0; run < 2; run++) {
        TakeControlAndRun(client, ref);
        const uint32_t called = HearUntil(client, kFPOpenSubKQ).header.serverRef;
        // The client hasn't acknowledged the panel, but the program ends. In the second run the
        // client must be waited for and given up anew.
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(HearUntil(client, kFPKQClosed).header.serverRef, called) << "the panel would remain open when the client wakes";
    }
}

// The panel may be one that lets the program go on, though the call has begun while the client slept.
TEST_F(SleepingPanelClients, SeeThePanelsOfCallsThatLastUntilTheyWake)
{
    Place("doubles.kq");
    Place("stands.kq");
    Gexon* const unit = Load("confirms.kq");
    PanelClient& client = Connect();
    TakeControlAndRun(client, Show(client, "confirms.kq"));
    RunUntil([] { return AllFPConnections()[0]->IsAsleep(); });
    // The panel of the call that ended during the sleep is closed first. Then comes that of the
    // call that still stands, under another number.
    const uint32_t over = HearUntil(client, kFPKQClosed).header.serverRef;
    const FPHeader called = HearUntil(client, kFPOpenSubKQ).header;
    EXPECT_NE(called.serverRef, over);
    client.SayOf(called.serverRef, kFPClientDownloadKQAckWithRef, "", {called.args[0]});
    client.SayOf(called.serverRef, kFPRequestControl);
    (void)HearUntil(client, kFPControlGranted);
    (void)ContextResetKQ(unit->m_execution.DataBlock(), 1);
    // The standing call doesn't end by itself, so the reset above ends the program.
    RunUntil([=] { return !IsActive(unit); });
}

// The client has opened this panel itself. It has to be able to operate it when it wakes, since the program waits for that.
TEST_F(SleepingPanelClients, GetControlOfThePanelsThatACallShows)
{
    Place("doubles.kq");
    Gexon* const called = Load("stands.kq");
    called->SetPurgeability(false);
    Gexon* const unit = Load("confirms.kq");
    PanelClient& client = Connect();
    (void)Show(client, "stands.kq");
    TakeControlAndRun(client, Show(client, "confirms.kq"));
    const RemoteFPObserver* const observer = FindRemoteFPObserver(called, AllFPConnections()[0].get());
    // The client never asks for control of this panel. The call must give it to the client by
    // itself.
    RunUntil([=] { return observer->HasControl(); });
    (void)ContextResetKQ(unit->m_execution.DataBlock(), 1);
    RunUntil([=] { return !IsActive(unit); });
    called->SetPurgeability(true);
}

TEST_F(SleepingPanelClients, KeepNobodyWaitingWhoAsksForObjects)
{
    Gexon* const unit = Load("doubles.kq");
    unit->SetPurgeability(false);
    uint32_t red = 0xFF0000;
    Ended ended;
    PanelClient& client = Connect();
    client.SayOf(Show(client, "doubles.kq"), kFPRequestControl);
    (void)HearUntil(client, kFPControlGranted);
    Colour(unit, &red, &ended);
    // The client doesn't reply. The request ends without an error once the engine takes the client
    // for asleep.
    RunUntil([&] { return ended.isOver; });
    EXPECT_EQ(ended.err, kNoErr) << "a short gap of the network mustn't end programs";
    unit->SetPurgeability(true);
}

// A line of the settings, and the number of observers that programs can ask.
class ObjectsOnAHostsPanel : public RunningEngine, public testing::WithParamInterface<std::pair<std::string, int>> {
protected:
    ObjectsOnAHostsPanel() : RunningEngine("RT_FPProtocol.Port=0\n" + GetParam().first) {}
};

TEST_P(ObjectsOnAHostsPanel, AreForProgramsUnlessTheSettingsForbidIt)
{
    Gexon* const unit = Load("doubles.kq");
    const PanelHost host("doubles.kq", [](const std::function<bool()>& done) { RunUntil(done); });
    // Programs reach a panel's objects through its observers. With the setting off, the host's
    // panel offers none.
    EXPECT_EQ(Component<IPanelServer>::Get().ObserversOf(unit).size(), size_t(GetParam().second));
}

// Leaving the line out has the same effect as allowing it.
INSTANTIATE_TEST_SUITE_P(Settings, ObjectsOnAHostsPanel,
                         testing::Values(std::pair("", 1), std::pair("FPClientAllowed=True", 1), std::pair("FPClientAllowed=False", 0)));

// Only the host can do so, as panel clients know units by numbers of their own.
TEST_F(PanelClientsOfTheEngine, LeaveItToTheHostToInsertUnits)
{
    constexpr uint32_t kOuter = 5, kInner = 6, kInsertKQ = 0x72583C00;
    constexpr int32_t kSubPanel = 65, kNumberOnPanel = 5;
    Gexon* const outer = Load("doubles.kq");
    Gexon* const inner = Load("sum.kq");
    PanelClient& client = Connect();
    (void)Show(client, "doubles.kq");
    std::atomic<int32_t> step = 0;
    // The host attaches both units under its own numbers, waits for the call and then disconnects
    // without replying. The step keeps the main thread from calling before both are attached.
    EngineThread thread([&] {
        TalkingHost host(PortForHosts());
        host.Tell(kOpAttach, Counted(Counted("doubles.kq")), kOuter);
        (void)host.HearUntil(kOpAttachAck);
        host.Tell(kOpAttach, Counted(Counted("sum.kq")), kInner);
        (void)host.HearUntil(kOpAttachAck);
        step = 1;
        (void)host.HearUntil(kOpDoDDOAttrCall);
        // The program passes its own reference to the inner unit. What reaches the host must hold
        // 6, the number by which the host knows that unit.
        EXPECT_NE(host.tail.find(Word(kInner)), std::string::npos) << testing::PrintToString(host.tail);
    });
    RunUntil([&] { return step == 1; });
    uint32_t object = 0, unit = 0;
    ASSERT_EQ(JQObjUIDGetImplicitControlRef(outer, kNumberOnPanel, 0, -1, 0, &object), kNoErr);
    ASSERT_EQ(KQRefGetByPtr(inner, &unit, kKQRefTrusted, nullptr, nullptr), kNoErr);
    JQObjParamRec parameters[2];
    parameters[1].type = GetuL();
    parameters[1].data = &unit;
    MethodOutcome outcome;
    EXPECT_EQ(JQObjRefDoMethod(object, kSubPanel, {.method = int32_t(kInsertKQ), .count = 2, .parameters = parameters, .caller = kLocalCaller}, &outcome),
              kInProgressErr);
    MethAsyncRef* const async = outcome.async;
    Ended ended;
    ASSERT_TRUE(async);
    // The callback is set before the main loop runs again, so that the end of the call can't be
    // missed.
    async->uDat = &ended;
    async->cbak = [](MethAsyncRef* answer, void* waits) { *static_cast<Ended*>(waits) = {true, answer->err}; };
    RunUntil([&] { return ended.isOver; });
    EXPECT_NE(ended.err, kNoErr) << "the call must fail after the host has disconnected";
    client.Say(kFPPing);
    // Everything up to the reply is looked through, so the client can't have got the call without
    // being noticed.
    for (PanelClient::Message message = client.HearOfUnits(); message.header.opCode != kFPPingReply; message = client.HearOfUnits())
        EXPECT_NE(message.header.opCode, kFPAttrVector);
    EXPECT_EQ(KQRefRelease(unit), kNoErr);
    thread.Join();
}

// -- Reports

TEST_F(PanelClientsOfTheEngine, AreListedForPrograms)
{
    AdvanceClock(5000);  // until then, all times could be 0
    Load("counts.kq");
    PanelClient& first = Connect();
    PanelClient& second = Connect();
    (void)Connect();  // this client hasn't asked for a panel yet
    const uint32_t shown = Show(first, "counts.kq");
    (void)Show(second, "counts.kq");
    first.SayOf(shown, kFPRequestControl);
    (void)HearUntil(first, kFPControlGranted);

    UHandle records = nullptr;
    ASSERT_EQ(Component<IPanelServer>::Get().ConnectionStatus(true, &records), kNoErr);
    const DataPtr connections(&records, GetFPConnStatusTD());
    // Places in the records as bytes: 8 come before the first record and each record has 72. The
    // status of the first lies at 8 + 16 = 24, which is the word 6.
    constexpr size_t kStatus = 16, kCreated = 24, kTime = 16, kSize = 72, kFirst = 8;
    // Three clients are connected, but the one without a panel isn't listed.
    EXPECT_EQ(connections.NumElts(), 2);
    EXPECT_EQ(WordAt(std::string(*records, *records + kFirst + 2 * kSize), (kFirst + kStatus) / 4), 2u);
    // The second record takes the bytes 80 to 152. Its status is 0, as this client only watches,
    // and its two times lie one after the other.
    const std::string watches(*records + kFirst + kSize, *records + kFirst + 2 * kSize);
    EXPECT_EQ(WordAt(watches, kStatus / 4), 0u);
    EXPECT_EQ(watches.substr(kCreated, kTime), watches.substr(kCreated + kTime, kTime)) << "the client watches since it opened the panel";
    (void)GetFPConnStatusTD().DeflateDatum(&records, 0);
}

// The engine counts the bytes to each client, in all and for each unit, while a program asks for that.
TEST_F(PanelClientsOfTheEngine, HaveTheirTrafficCounted)
{
    constexpr uint32_t kCountsTraffic = 67;
    Load("doubles.kq");
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "doubles.kq");
    // Causes some traffic, then takes the report and measures it when flattened, as only then do
    // the lists inside of the records add to its size.
    const auto bytesOfReport = [&] {
        client.SayOf(ref, kFPKQInfoRequest);
        (void)HearUntil(client, kFPKQInfo);
        UHandle records = nullptr;
        EXPECT_EQ(Component<IPanelServer>::Get().NetLoad(true, 0, &records), kNoErr);
        EXPECT_EQ(DataPtr(&records, GetFPNetLoadTD()).NumElts(), 2);
        const AutoDSHandle<UHandle> flat(FlattenInHandle(nullptr, GetFPNetLoadTD(), &records, kFlatDataVersion, GetNonSwappingEndianizer()));
        const uint32_t size = DSGetHandleSize(flat);
        (void)GetFPNetLoadTD().DeflateDatum(&records, 0);
        return size;
    };
    const auto count = [](uint8_t isOn) {
        JQObjParamRec entry;
        InitObjParamRec(&entry, kCountsTraffic, &isOn, false, kClassApplication);
        VectorOutcome outcome;
        EXPECT_EQ(JQAppRefAttrVector(kLocalAppRef, {.entries = {&entry, 1}, .caller = kLocalCaller}, &outcome), kNoErr);
        EXPECT_EQ(outcome.error, kNoErr);
        EXPECT_EQ(Component<IPanelServer>::Get().CountsTraffic(), isOn);
    };
    const uint32_t empty = bytesOfReport();
    // While nothing is counted, more traffic must not make the report longer. Once counting is on,
    // the report holds more.
    EXPECT_EQ(bytesOfReport(), empty);
    count(true);
    EXPECT_GT(bytesOfReport(), empty);
    count(false);
}

// Each client has a clone of the unit.
TEST_F(PanelClientsOfTheEngine, AreListedForProgramsThatAskAboutAReentrantUnit)
{
    Gexon* const unit = Load("tally.kq");
    unit->SetPurgeability(false);
    PanelClient& first = Connect();
    PanelClient& second = Connect();
    (void)Show(first, "tally.kq");
    const uint32_t shown = Show(second, "tally.kq");
    second.SayOf(shown, kFPRequestControl);
    (void)HearUntil(second, kFPControlGranted);
    UHandle records = nullptr;
    int32_t active = 0;
    ASSERT_EQ(Component<IPanelServer>::Get().ConnectionsOf(unit, &records, &active), kNoErr);
    // The program asks about the original, but both clients show clones of it. Both must be
    // listed, and the one that operates its clone counts as active.
    EXPECT_EQ(DataPtr(&records, GetFPConnStatusTD()).NumElts(), 2);
    EXPECT_EQ(active, 1);
    (void)GetFPConnStatusTD().DeflateDatum(&records, 0);
    unit->SetPurgeability(true);
}

// The clients' panels close with the units.
TEST_F(PanelClientsOfTheEngine, HearGoodbyeWhenAHostCleansUp)
{
    Load("doubles.kq");
    PanelClient& client = Connect();
    (void)Show(client, "doubles.kq");
    EXPECT_EQ(CleanUpTestSet(0, 1, GetMyComputerJQContext(), false), kNoErr);
    // The cleaning up closes the client's only panel, so its connection ends, too, and without an
    // error.
    EXPECT_EQ(HearUntil(client, kFPDisconnect).header.error, kNoErr);
}
