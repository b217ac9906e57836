// This engine opens itself over the network: it is client and server at once.
#include "engine/support/ClientEngine.h"
#include "engine/support/GuestContext.h"
#include "engine/support/PlayedEngine.h"
#include "context/ContextApi.h"
#include "core/signals/Occurrence.h"
#include "platform/Clock.h"
#include "remotecall/client/CallUnit.h"
#include "remotecall/client/LocalRefs.h"
#include "remotecall/client/ProxyObjects.h"
#include "remotecall/ServerLog.h"
#include "remotecall/TSServer.h"
#include "exec/posted/ExecPostedProc.h"
#include "server/posted/PostedRefs.h"
#include "server/objects/JQObjRef.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "types/kinds/containers/TDFunction.h"
#include <filesystem>
#include <thread>

namespace {

class RemoteApps : public ClientEngine {
protected:
    RemoteApps() : ClientEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        ClientEngine::SetUp();
        Place("sum.kq");
        TSAllowIncomingConnections();
    }
    static ProxyApp* Proxy(uint32_t app) { return static_cast<ProxyApp*>(ResolveJQAppRef(app)); }
    TDR PaneOf(const char* file)
    {
        Gexon* const unit = Load(file);
        const TDR pane = unit->GetCPTM();
        RemoveUnit(unit);
        return pane;
    }
};

TEST_F(RemoteApps, ShareAConnection)
{
    Answer<GetAppAsyncRef> first, second;
    EXPECT_EQ(Start(&first, PortForCallers()), kInProgressErr);
    EXPECT_EQ(Start(&second, PortForCallers()), kInProgressErr);
    RunUntil([&] { return first.hasCome && second.hasCome; });
    EXPECT_EQ(first.err | second.err, kNoErr);
    EXPECT_NE(first.ref, second.ref);
    const uint32_t third = Open(PortForCallers());
    EXPECT_EQ(TSConnectionCount(), 2) << "there must be one connection, counted at both ends";
    EXPECT_TRUE(CompareJQAppRefs(first.ref, third));
    EXPECT_FALSE(CompareJQAppRefs(first.ref, GetMyComputerJQContext()->GetImportedHandle()));
    for (const uint32_t ref : {first.ref, second.ref, third}) {
        EXPECT_EQ(TSConnectionCount(), 2);
        EXPECT_EQ(JQAppRefRelease(ref), kNoErr);
    }
}

TEST_F(RemoteApps, TellAboutThemselvesAndTheirUnits)
{
    const uint32_t app = Open(PortForCallers());
    EXPECT_EQ(ReadText(app, kClassApplication, kAppName), ReadText(GetMyComputerJQContext()->GetImportedHandle(), kClassApplication, kAppName));
    const uint32_t unit = OpenUnit(app, "/c/sum.kq", TDR());
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq");
    EXPECT_EQ(OpenUnit(app, "/c/missing.kq", TDR(), kNotFoundErr), 0u);
    EXPECT_EQ(gKQRefJar.Size(), 2) << "there must be one reference in each engine";

    uint32_t again = 0, itsApp = 0, itsAppAgain = 0;
    EXPECT_EQ(Read(unit, kClassUnit, kUnitsRef, &again), kNoErr);
    EXPECT_EQ(ReadText(again, kClassUnit, kUnitName), "sum.kq");
    EXPECT_EQ(KQRefRelease(again), kNoErr);
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq") << "releasing the second reference ended the first one";

    EXPECT_EQ(Read(unit, kClassUnit, kUnitsApp, &itsApp) | Read(unit, kClassUnit, kUnitsApp, &itsAppAgain), kNoErr);
    EXPECT_EQ(itsApp, itsAppAgain);
    EXPECT_NE(itsApp, app);
    EXPECT_FALSE(ReadText(itsApp, kClassApplication, kAppName).empty());
    EXPECT_EQ(JQAppRefRelease(itsApp), kNoErr);

    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq") << "the connection was closed although a unit still uses it";
    EXPECT_EQ(KQRefRelease(unit), kNoErr);
}

TEST_F(RemoteApps, AreUsedByPrograms)
{
    Gexon* const unit = LoadElsewhere(PortForCallers(), "/c/sum.kq");
    for (int32_t run = 0; run < 2; run++)
        ExpectGoodRun(unit);
    RemoveUnit(unit);
}

TEST_F(RemoteApps, AreCalledAsTheVerboseLogSays)
{
    Gexon* const unit = LoadElsewhere(PortForCallers(), "/c/sum.kq");
    SetVerboseServerLog(true);
    (void)Lines();
    ExpectGoodRun(unit);
    const std::string log = Lines();
    SetVerboseServerLog(false);
    const size_t starts = log.find("starting call: ref=0x");
    ASSERT_NE(starts, std::string::npos) << log;
    const size_t number = log.find("0x", starts);
    EXPECT_NE(log.find("finishing call: ref=" + log.substr(number, log.find(';', number) - number), starts), std::string::npos) << log;
    EXPECT_NE(log.substr(starts, 60).find("sum.kq"), std::string::npos) << log;
    RemoveUnit(unit);
}

TEST_F(RemoteApps, ThatGiveNoReasonAreExplained)
{
    InstallTexts();
    constexpr int32_t kDeleteValue = 2113;
    AutoDSHandle<LStrHandle> name;
    ASSERT_EQ(CToLHStr("never stored", name.Slot()), kNoErr);
    JQObjParamRec parameters[2];
    parameters[1].data = name.Slot();
    KQRefMethPB block;
    block.classId = kClassApplication;
    block.ref = Open(PortForCallers());
    block.caller = Load("sum.kq");
    block.method = kDeleteValue;
    block.count = 2;
    block.parameters = parameters;
    const uint32_t occurrence = AllocOccur();
    block.record = new ExecPostedProcRec{JQObjMethEventProc, nullptr, occurrence, nullptr, nullptr, 0};
    block.record->pb = reinterpret_cast<ExecPostedProcPB*>(&block);
    ASSERT_EQ(JQObjMethEventProc(&block), 1);
    RunUntil([&] { return !block.reply; });
    EXPECT_EQ(block.error, kArgErr);
    EXPECT_EQ(StdStringFromLStr(block.errorText, true), "<APPEND>\nMethod: Delete a value");
    (void)DeallocOccur(occurrence);
    RemoveUnit(block.caller);
    EXPECT_EQ(JQAppRefRelease(block.ref), kNoErr);
}

// A caller that is told that its request has ended may release the last reference, while other callers still wait.
TEST_F(RemoteApps, MayEndInTheirAnswers)
{
    struct Caller {
        uint32_t ref;
        int32_t* left;
    };
    int32_t left = 3;
    std::vector<Caller> callers(3, {0, &left});
    for (Caller& caller : callers) {
        GetAppAsyncRef* async = nullptr;
        EXPECT_EQ(NewAppRefObjByTCP(GetMyComputerJQContext(), PText("127.0.0.1"), PortForCallers(), 30000, &caller.ref, nullptr, &async), kInProgressErr);
        async->uDat = &caller;
        async->cbak = [](GetAppAsyncRef*, void* data) {
            const auto* const self = static_cast<Caller*>(data);
            --*self->left;
            EXPECT_EQ(JQAppRefRelease(self->ref), kNoErr);
        };
    }
    RunUntil([&] { return !left; });

    const uint32_t app = Open(PortForCallers()), unit = OpenUnit(app, "/c/sum.kq", TDR());
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
    PropAsyncRefBase* async = nullptr;
    LStrHandle name = nullptr;
    JQObjParamRec entry;
    EXPECT_EQ(StartRead(unit, kClassUnit, kUnitName, &name, &entry, &async), kInProgressErr);
    async->uDat = reinterpret_cast<void*>(uintptr_t(unit));
    async->cbak = [](PropAsyncRefBase*, void* ref) { KQRefReleaseProc(ref, nullptr, nullptr, nullptr); };
    RunUntil([] { return !TSConnectionCount(); });
    DSDisposeHandle(name);
}

// References still lead to the unit's stand-in after their connection has broken, and references over the next connection lead there, too.
TEST_F(RemoteApps, ShareStandInsWithTheirSuccessors)
{
    const TDR pane = PaneOf("sum.kq");
    const uint32_t before = Open(PortForCallers()), oldUnit = OpenUnit(before, "/c/sum.kq", pane);
    EXPECT_EQ(Proxy(before)->Connection()->Close(kConnClosedErr), kNoErr);
    AutoDSHandle<LStrHandle> name;
    EXPECT_EQ(Read(oldUnit, kClassUnit, kUnitName, name.Slot()), kConnClosedErr);
    const uint32_t after = Open(PortForCallers()), unit = OpenUnit(after, "/c/sum.kq", pane);
    EXPECT_FALSE(CompareJQAppRefs(before, after));
    EXPECT_EQ(TargetKQ(oldUnit), TargetKQ(unit));
    EXPECT_EQ(KQRefRelease(oldUnit), kNoErr);
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq");
    EXPECT_EQ(JQAppRefRelease(before), kNoErr);
    EXPECT_EQ(KQRefRelease(unit), kNoErr);
    EXPECT_EQ(JQAppRefRelease(after), kNoErr);
}

// Each library and each folder may have a unit of this name.
TEST_F(RemoteApps, TellUnitsOfOneNameApart)
{
    const uint32_t app = Open(PortForCallers());
    KQRef* jobs[2] = {};
    const TDR panes[] = {PaneOf("sum.kq"), PaneOf("tally.kq")};
    for (const int32_t i : {0, 1}) {
        QualifiedName name(i ? "Dog.jqlib" : "Cat.jqlib");
        ASSERT_EQ(name.InsertPart("job.kq", 1), kNoErr);
        ASSERT_EQ(Proxy(app)->MakeProxyKQRef(app, name, panes[i], true, &jobs[i]), kNoErr);
    }
    EXPECT_NE(jobs[0]->targetKQ, jobs[1]->targetKQ);
    std::filesystem::create_directory(RootFolder() + "/c/two");
    std::filesystem::copy_file(RootFolder() + "/c/sum.kq", RootFolder() + "/c/two/sum.kq");
    const uint32_t one = OpenUnit(app, "/c/sum.kq", TDR()), other = OpenUnit(app, "/c/two/sum.kq", TDR());
    EXPECT_NE(TargetKQ(one), TargetKQ(other));
    for (const uint32_t ref : {jobs[0]->selfRef, jobs[1]->selfRef, one, other})
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

// A local unit that was opened through the wrong application must not be released at the other engine.
TEST_F(RemoteApps, ReleaseOnlyWhatStandsForTheirUnits)
{
    const uint32_t app = Open(PortForCallers()), unit = OpenUnit(app, "/c/sum.kq", TDR());
    Gexon* const own = Load("tally.kq");
    KQRef* ref = nullptr;
    ASSERT_EQ(NewKQRefObj(own, app, kKqroPlain, kKQRefPlain, &ref), kNoErr);
    EXPECT_EQ(KQRefRelease(ref->selfRef), kArgErr);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq") << "the connection was closed although a unit still uses it";
    EXPECT_TRUE(DeleteKQRefObj(ref));
    RemoveUnit(own);
    EXPECT_EQ(KQRefRelease(unit), kNoErr);
}

TEST_F(RemoteApps, EndWithTheContextThatOpenedThem)
{
    JQContext* context = OpenGuestContext();
    ASSERT_TRUE(context);
    const uint32_t app = Open(PortForCallers(), context);
    (void)OpenUnit(app, "/c/sum.kq", TDR());
    EXPECT_EQ(CloseJQContextObj(&context), kNoErr);
    RunUntil([] { return !TSConnectionCount(); });
    EXPECT_FALSE(JQAppRefIsARefNum(app));
}

// A program may be calling a unit through a reference that was opened in the context.
TEST_F(RemoteApps, KeepTheirContextDuringCalls)
{
    constexpr int32_t kTarget = 0, kError = 4;
    Place("endless.kq");
    JQContext* context = OpenGuestContext();
    ASSERT_TRUE(context);
    Gexon* const caller = Load("remotesum.kq");
    Set(caller, kTarget, OpenUnit(Open(PortForCallers(), context), "/c/endless.kq", PaneOf("endless.kq")));
    ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
    RunUntil([] {
        const Gexon* const served = Find("/c/endless.kq");
        return served && served->m_execution.dataBlock->Header()->running;
    });
    EXPECT_EQ(CloseJQContextObj(&context), kNoErr);
    RunIdleStep(true);
    EXPECT_TRUE(IsActive(caller));
    EXPECT_EQ(ContextDoResetKQ(Find("/c/endless.kq")), kNoErr);
    RunUntil([=] { return !IsActive(caller) && !TSConnectionCount(); });
    EXPECT_NE(Get(caller, kError), 0);
    RemoveUnit(caller);
}

// The context's own programs end with it, whatever they wait for.
TEST_F(RemoteApps, DontKeepTheContextOfTheirCaller)
{
    Place("stalls.kq");
    JQContext* context = OpenGuestContext();
    ASSERT_TRUE(context);
    ASSERT_EQ(ContextRunKQ(LoadElsewhere(PortForCallers(), "/c/stalls.kq", context), 0, false, 0), kNoErr);
    RunUntil([] {
        const Gexon* const served = Find("/c/stalls.kq");
        return served && served->m_execution.dataBlock->Header()->running;
    });
    const JQContext* const closed = context;
    EXPECT_EQ(CloseJQContextObj(&context), kNoErr);
    RunUntil([=] { return !JQContext::IsValidContext(closed) && !TSConnectionCount(); });
}

TEST_F(RemoteApps, AnswerOnlyWhoWaits)
{
    uint32_t ref = 0;
    EXPECT_EQ(NewAppRefObjByTCP(GetMyComputerJQContext(), PText("127.0.0.1"), PortForCallers(), 30000, &ref, nullptr, nullptr), kArgErr);
    EXPECT_EQ(TSConnectionCount(), 0) << "a connection was opened although the caller can't receive the reference";
    const uint32_t app = Open(PortForCallers());
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    EXPECT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefTrusted | kKQRefClonesHere}, &ref), kArgErr);

    // The unit's reference is released before the answer comes.
    GetKQAsyncRef* async = nullptr;
    Answer<GetKQAsyncRef> answer;
    EXPECT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefTrusted | kKQRefClonesHere}, &ref, &async), kInProgressErr);
    answer.Await(async);
    EXPECT_EQ(KQRefRelease(async->vRef), kNoErr);
    RunUntil([&] { return answer.hasCome; });
    EXPECT_EQ(answer.err, kBadKQRefErr);

    // The caller's memory is freed before the answer comes, while other references keep the unit.
    const uint32_t unit = OpenUnit(app, "/c/sum.kq", TDR());
    PropAsyncRefBase* name = nullptr;
    LStrHandle text = nullptr;
    Answer<PropAsyncRefBase> read;
    JQObjParamRec entry;
    EXPECT_EQ(StartRead(unit, kClassUnit, kUnitName, &text, &entry, &name), kInProgressErr);
    read.Await(name);
    name->isAwaited = [](const void*) { return false; };
    RunUntil([&] { return read.hasCome; });
    EXPECT_FALSE(text);
    EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
}

// The program has given an address for the answer, and may have ended when the answer comes.
TEST_F(RemoteApps, ForgetProgramsThatWereStopped)
{
    const uint32_t app = Open(PortForCallers());
    PropAsyncRefBase* async = nullptr;
    LStrHandle text = nullptr;
    JQObjParamRec entry;
    EXPECT_EQ(StartRead(app, kClassApplication, kAppName, &text, &entry, &async), kInProgressErr);
    ExecPostedProcRec record{};
    record.proc = [](void*) { return 0; };
    async->uDat = &record;
    async->isAwaited = [](const void* data) { return ExecPostedProcRec::StillValid(static_cast<const ExecPostedProcRec*>(data)); };
    async->cbak = [](PropAsyncRefBase*, void* data) { static_cast<ExecPostedProcRec*>(data)->runSeq++; };
    EXPECT_EQ(KillJQObjAsyncRef(async), kNoErr);
    RunUntil([&] { return record.runSeq; });
    EXPECT_FALSE(text);
    EXPECT_EQ(KillJQObjAsyncRef(async), kNoErr) << "cancelling a request that has ended must do no harm";
    EXPECT_EQ(JQAppRefRelease(Open(PortForCallers())), kNoErr);
    EXPECT_EQ(record.runSeq, 1u);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

TEST_F(RemoteApps, TellWhetherTheyAnswer)
{
    const uint32_t app = Open(PortForCallers());
    constexpr int32_t kLimit = 3000;
    int32_t values[5] = {0, 0, -1, kLimit, -1};
    JQObjParamRec parameters[5];
    for (int32_t i = 1; i < 5; i++)
        parameters[i].data = &values[i];
    MethodOutcome outcome;
    constexpr int32_t kPingTiming = 2040, kCheck = 2039;
    EXPECT_EQ(JQAppRefDoMethod(app, {.method = kCheck}, &outcome), kNoErr) << "the other engine has just answered, so the check must succeed";
    EXPECT_EQ(JQAppRefDoMethod(app, {.method = kPingTiming, .count = 5, .parameters = parameters}, &outcome), kNoErr);
    EXPECT_EQ(values[2], 10000);
    EXPECT_EQ(values[4], 10000);
    const auto connection = Proxy(app)->Connection();
    RunUntil([&] { return connection->SilentFor() > kLimit; });
    EXPECT_EQ(JQAppRefDoMethod(app, {.method = kCheck}, &outcome), kInProgressErr);
    Answer<MethAsyncRef> answer;
    answer.Await(outcome.async);
    RunUntil([&] { return answer.hasCome; });
    EXPECT_EQ(answer.err, kNoErr);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

TEST_F(RemoteApps, GreetOnce)
{
    PlayedEngine peer([](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
        if (asked.header.msg == kTSGetKQRefSend)
            return {PlayedEngine::OpenedUnit(asked)};
        return {{{kNoErr, kTSServerSaysHeaveno, gJQEditorVersion, 0}, ""}};
    });
    const uint32_t app = Open(peer.Port()), unit = OpenUnit(app, "/c/sum.kq", TDR());
    AutoDSHandle<LStrHandle> name;
    EXPECT_NE(Read(unit, kClassUnit, kUnitName, name.Slot()), kNoErr) << "the request succeeded without an answer";
    EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
}

TEST_F(RemoteApps, GiveReferencesOfThisEngine)
{
    const uint32_t app = Open(PortForCallers());
    const auto connection = Proxy(app)->Connection();
    const RefVisitor makeLocal = ProxifyObjRefs(*Proxy(app), *connection, nullptr);
    uint32_t control = 0x77, again = 0x77, left = 0x78, project = 0x79, target = 0x7A;
    EXPECT_EQ(makeLocal(GetJQControlObjRefTD(), &control) | makeLocal(GetJQControlObjRefTD(), &again) | makeLocal(GetJQControlObjRefTD(), &left), kNoErr);
    EXPECT_EQ(control, again);
    EXPECT_EQ(connection->jqObjRefs.FindServer(control), 0x77u);
    EXPECT_EQ(makeLocal(GetJQProjectObjRefTD(), &project) | makeLocal(GetJQJQTargetObjRefTD(), &target), kNoErr);
    EXPECT_EQ(project | target, 0u) << "a project or target of the other engine kept its number, which means something different here";
    std::thread([=] { EXPECT_EQ(JQObjRefRelease(control), kNoErr) << "a thread without a unit can't release the reference"; }).join();
    EXPECT_EQ(connection->jqObjRefs.FindServer(control), 0x77u) << "only the main loop may remove a reference from the connection";
    JQObjRef* ref = nullptr;
    RunUntil([&] { return ResolveJQObjRef(control, &ref) != kNoErr; });
    EXPECT_EQ(connection->jqObjRefs.FindServer(control), 0u);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
    EXPECT_NE(ResolveJQObjRef(left, &ref), kNoErr) << "the reference must end with its connection";
}

// A cast that returns another reference than the original fails, and that reference is released by its own number.
TEST_F(RemoteApps, CastReferences)
{
    constexpr uint32_t kOther = 4711;
    std::atomic<uint32_t> answered = PlayedEngine::kUnit, released = 0;
    PlayedEngine peer([&](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
        if (asked.header.msg == kTSGetKQRefSend)
            return {PlayedEngine::OpenedUnit(asked)};
        if (asked.header.msg == kTSKQTypeCastObjSend)
            return {PlayedEngine::Answer(asked, kTSKQTypeCastObjReturn, PlayedEngine::Words({answered}))};
        if (asked.header.msg == kTSReleaseRef)
            released = asked.header.uniqueID;
        return {};
    });
    const uint32_t app = Open(peer.Port()), unit = OpenUnit(app, "/c/sum.kq", TDR());
    const auto cast = [&](uint32_t through) {
        TypeCastAsyncRef* async = nullptr;
        Answer<TypeCastAsyncRef> answer;
        EXPECT_EQ(Proxy(through)->TypeCastKQRef(ResolveKQRef(unit), GetKQObjRefTD(), GetJQGenericObjRefTD(), 0, nullptr, nullptr, &async), kInProgressErr);
        answer.Await(async);
        RunUntil([&] { return answer.hasCome; });
        return answer.err;
    };
    EXPECT_EQ(cast(app), kNoErr);
    EXPECT_EQ(released, 0u);
    answered = kOther;
    EXPECT_EQ(cast(app), kFailureErr);
    RunUntil([&] { return released == kOther; });
    EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
}

TEST_F(RemoteApps, MayBeUnableToCast)
{
    const uint32_t app = Open(PortForCallers()), unit = OpenUnit(app, "/c/sum.kq", TDR());
    TypeCastAsyncRef* async = nullptr;
    Answer<TypeCastAsyncRef> answer;
    EXPECT_EQ(Proxy(app)->TypeCastKQRef(ResolveKQRef(unit), GetKQObjRefTD(), GetJQGenericObjRefTD(), 0, nullptr, nullptr, &async), kInProgressErr);
    answer.Await(async);
    RunUntil([&] { return answer.hasCome; });
    EXPECT_EQ(answer.err, kNotSupportedErr);
    EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
}

// A client can't reach a third engine through this one.
TEST_F(RemoteApps, AreNotForOthers)
{
    const uint32_t app = Open(PortForCallers());
    const auto connection = Proxy(app)->Connection();
    const uint32_t asIfGiven = Proxy(app)->NewMirroredRefnum();
    EXPECT_EQ(connection->jqAppRefs.AddPair(asIfGiven, app), kNoErr);
    AutoDSHandle<LStrHandle> name;
    EXPECT_EQ(Read(asIfGiven, kClassApplication, kAppName, name.Slot()), kBadAppRefErr);
    EXPECT_EQ(JQAppRefRelease(asIfGiven) | JQAppRefRelease(app), kNoErr);
}

TEST_F(RemoteApps, TellWhoCanNotBeReached)
{
    Answer<GetAppAsyncRef> answer;
    const MgErr err = Start(&answer, 1);  // a port that was just closed may belong to another test by now
    if (err == kInProgressErr)
        RunUntil([&] { return answer.hasCome; });
    EXPECT_EQ(err == kInProgressErr ? answer.err : err, kConnRefusedErr);
    uint32_t ref = 0;
    GetAppAsyncRef* async = nullptr;
    EXPECT_EQ(NewAppRefObjByTCP(GetMyComputerJQContext(), PText("no.such.machine.example"), 1, 1000, &ref, nullptr, &async), kBadAddressErr);
    EXPECT_EQ(NewAppRefObjByTCP(GetMyComputerJQContext(), PText(""), 1, 1000, &ref, nullptr, &async), kNoErr);
    EXPECT_EQ(ref, kLocalAppRef);
}

// A caller with a parameter record of its own.
class OwnCall final : public ProxyCalleeAsyncRef {
public:
    OwnCall(AppRefCore* app, uint32_t unit, KQParamTable* table) : ProxyCalleeAsyncRef(app, unit), m_table(table) {}
    KQParamTable* GetKQParamTablePtr() const override { return m_table; }

private:
    KQParamTable* const m_table;
};

// Only values whose second word is 0 are sent. The log tells a caller that has written something else there.
TEST_F(RemoteApps, AreCalledWithoutValuesOnlyWhenTheLogSaysSo)
{
    const uint32_t app = Open(PortForCallers()), unit = OpenUnit(app, "/c/sum.kq", PaneOf("sum.kq"));
    for (const uint32_t second : {0u, 4u}) {
        struct {
            KQParamTable table{};
            KQParam params[3];
        } record;
        int32_t values[3] = {20, 22, 0};
        record.table.count = 3;
        for (int32_t i = 0; i < 3; i++)
            record.params[i] = {&values[i], second};
        Answer<ProxyCalleeAsyncRef> called;
        auto* const call = new OwnCall(Proxy(app), unit, &record.table);
        (void)Lines();
        ASSERT_EQ(TSMarshallPxCallBase(unit, &record.table, call), kNoErr);
        called.Await(call);
        RunUntil([&] { return called.hasCome; });
        EXPECT_EQ(called.err, kNoErr);
        EXPECT_EQ(values[2], second ? 0 : 42);
        EXPECT_EQ(Lines().find("passes no values in either direction") != std::string::npos, second != 0);
    }
    EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
}

// The first answer that comes counts, also if it is wrong. The right one follows it.
TEST_F(RemoteApps, MayLieInTheirAnswers)
{
    const std::string total = PlayedEngine::Words({0, 0, 0x16, 0xD, 1, 0x00050003, 0x00000100, 0, 0x2A000000}).substr(0, 34) + PlayedEngine::Words({0});
    bool lies = true;
    uint32_t seed = 1;
    const auto next = [&] { return seed = seed * 1664525 + 1013904223, seed >> 16; };
    const auto lie = [&] {
        std::string words;
        for (uint32_t count = next() % 12; count > 0; count--)
            words += PlayedEngine::Words({next() % 3 ? next() % 30 : next() % 2 ? ~0u : next() * 65536 + next()});
        return words;
    };
    PlayedEngine peer([&](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
        const bool isCall = asked.header.msg == kTSCallSend;
        if (asked.header.msg == kTSGetKQRefSend)
            return {PlayedEngine::OpenedUnit(asked)};
        if (!isCall && asked.header.msg != kTSKQAttrVectorSend)
            return {};
        const uint32_t message = isCall ? kTSCallReturn : kTSKQAttrVectorReturn;
        const PlayedEngine::Message right = PlayedEngine::Answer(asked, message, isCall ? total : "");
        return lies ? PlayedEngine::Messages{PlayedEngine::Answer(asked, message, lie()), right} : PlayedEngine::Messages{right};
    });
    const uint32_t app = Open(peer.Port()), unit = OpenUnit(app, "/c/sum.kq", PaneOf("sum.kq"));
    struct {
        KQParamTable table{};
        KQParam params[3];
    } record;
    int32_t values[4] = {20, 22, 0, 7};
    record.table.count = 3;
    for (int32_t i = 0; i < 3; i++)
        record.params[i] = {&values[i], 0};
    const auto call = [&](Answer<ProxyCalleeAsyncRef>* called) {
        auto* const request = new OwnCall(Proxy(app), unit, &record.table);
        called->Await(request);
        EXPECT_EQ(TSMarshallPxCallBase(unit, &record.table, request), kNoErr);
    };
    for (int32_t round = 0; round < 50; round++) {
        Answer<ProxyCalleeAsyncRef> called;
        call(&called);
        LStrHandle text = nullptr;
        Answer<PropAsyncRefBase> read;
        PropAsyncRefBase* name = nullptr;
        JQObjParamRec entry;
        EXPECT_EQ(StartRead(unit, kClassUnit, kUnitName, &text, &entry, &name), kInProgressErr);
        read.Await(name);
        RunUntil([&] { return called.hasCome && read.hasCome; });
        EXPECT_EQ(values[3], 7);
        DSDisposeHandle(text);
    }
    lies = false;  // the other engine waits for the next question
    Answer<ProxyCalleeAsyncRef> called;
    call(&called);
    RunUntil([&] { return called.hasCome; });
    EXPECT_EQ(called.err, kNoErr);
    EXPECT_EQ(values[2], 42);
    EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
}

// The same number means another unit in each engine.
TEST_F(RemoteApps, AreCalledWithReferencesToTheirOwnUnits)
{
    Place("summons.kq");
    Place("tally.kq");
    const TDR pane = PaneOf("tally.kq");
    const uint32_t app = Open(PortForCallers()), unit = OpenUnit(app, "/c/summons.kq", PaneOf("summons.kq")), tally = OpenUnit(app, "/c/tally.kq", pane);
    const PathRef path("/c/tally.kq", PathRef::kStringUnix);
    uint32_t own = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.type = pane, .options = kKQRefTrusted | kKQRefClonesHere}, &own), kNoErr);
    for (const auto& [ref, err] : {std::pair{tally, kNoErr}, {own, MgErr(kBadKQRefErr)}}) {
        struct {
            KQParamTable table{};
            KQParam params[4];
        } record;
        uint32_t callee = ref;
        int32_t count = 0, error = -1;
        record.table.count = 4;
        record.params[0] = {&callee, 0};
        record.params[2] = {&count, 0};
        record.params[3] = {&error, 0};
        Answer<ProxyCalleeAsyncRef> called;
        auto* const call = new OwnCall(Proxy(app), unit, &record.table);
        ASSERT_EQ(TSMarshallPxCallBase(unit, &record.table, call), kNoErr);
        called.Await(call);
        RunUntil([&] { return called.hasCome; });
        EXPECT_EQ(called.err, kNoErr);
        EXPECT_EQ(error, err);
    }
    for (const uint32_t ref : {own, tally, unit})
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

TEST_F(RemoteApps, NameNothingThatOnlyThisEngineKnows)
{
    Place("offers.kq");
    Place("rings.kq");
    Gexon* const own = Load("offers.kq", "mine.kq");
    ASSERT_EQ(ContextRunKQ(own, 0, false, 0), kNoErr);
    uint32_t event = 0;
    RunUntil([&] { return (event = Get<uint32_t>(own, 0)) != 0; });

    // The other engine answers with a number that is one of its own events there, and this engine's event here.
    const TDR pane = PaneOf("offers.kq"), type = TDRFunction(pane).GetEltTD(0);
    const std::string value = FlatTypeFor(type, gJQEditorVersion) + PlayedEngine::Words({event});
    const std::string answer = PlayedEngine::Words({uint32_t(value.size())}) + value;
    uint32_t units = 0x77;
    PlayedEngine peer([&](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
        switch (asked.header.msg) {
        case kTSGetKQRefSend: return {PlayedEngine::Answer(asked, kTSGetKQRefReturn, PlayedEngine::Words({units++, 0}))};
        case kTSCallSend: return {PlayedEngine::Answer(asked, kTSCallReturn, answer)};
        default: return {};
        }
    });
    const uint32_t app = Open(peer.Port()), unit = OpenUnit(app, "/c/offers.kq", pane), rings = OpenUnit(app, "/c/rings.kq", PaneOf("rings.kq"));
    struct {
        KQParamTable table{};
        KQParam params[2];
    } record;
    const auto call = [&](uint32_t callee) {
        auto* const request = new OwnCall(Proxy(app), callee, &record.table);
        Answer<ProxyCalleeAsyncRef> called;
        called.Await(request);
        EXPECT_EQ(TSMarshallPxCallBase(callee, &record.table, request), kNoErr);
        RunUntil([&] { return called.hasCome; });
    };
    for (const char* const when : {"before", "after"}) {
        record.table.count = 1;
        uint32_t answered = 0x77;
        record.params[0] = {&answered, 0};
        call(unit);
        EXPECT_NE(answered, event) << "the other engine's event is taken for this engine's, " << when << " this one is sent there";
        int32_t error = 0;
        record.table.count = 2;
        record.params[0] = {&event, 0};
        record.params[1] = {&error, 0};
        call(rings);
    }
    EXPECT_EQ(KQRefRelease(unit) | KQRefRelease(rings) | JQAppRefRelease(app), kNoErr);
    EXPECT_EQ(ContextResetKQ(own->m_execution.dataBlock, 0), kNoErr);
    RunUntil([=] { return !IsActive(own); });
    RemoveUnit(own);
}

// A message without an answer is no success. For a unit without terminals only the message tells whether it ran to its end.
TEST_F(RemoteApps, AnswerWhatTheyWereAsked)
{
    std::atomic<TSMessage> ending = kTSCallReturn;
    PlayedEngine peer([&](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
        switch (asked.header.msg) {
        case kTSGetKQRefSend: return {PlayedEngine::OpenedUnit(asked)};
        case kTSKQAttrVectorSend: return {PlayedEngine::Answer(asked, kTSPingReturn)};
        case kTSCallSend: return {PlayedEngine::Answer(asked, ending)};
        default: return {};
        }
    });
    const uint32_t app = Open(peer.Port()), unit = OpenUnit(app, "/c/sum.kq", TDR());
    AutoDSHandle<LStrHandle> name;
    EXPECT_NE(Read(unit, kClassUnit, kUnitName, name.Slot()), kNoErr) << "a ping's reply was accepted as the answer";
    EXPECT_FALSE(name);
    for (const auto& [message, err] : {std::pair{kTSCallReturn, kNoErr}, {kTSResetDownReturn, MgErr(1039)}}) {
        ending = message;
        KQParamTable table{};
        auto* const call = new OwnCall(Proxy(app), unit, &table);
        Answer<ProxyCalleeAsyncRef> called;
        called.Await(call);
        EXPECT_EQ(TSMarshallPxCallBase(unit, &table, call), kNoErr);
        RunUntil([&] { return called.hasCome; });
        EXPECT_EQ(called.err, err) << TSMessageName(TSMessage(message));
    }
    EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
}

static std::string Digits(const std::string& bytes)
{
    std::string digits;
    for (const char byte : bytes)
        digits += "0123456789ABCDEF"[uint8_t(byte) >> 4], digits += "0123456789ABCDEF"[byte & 15];
    return digits;
}

TEST_F(RemoteApps, OfEachVersionGetWhatTheyUnderstand)
{
    const struct {
        uint32_t version;
        const char* opensWith;  // the message up to the size of the path
        const char* call;
    } cases[] = {
        {gJQEditorVersion, "00000000 00000300",
         "00000077 00000016 0000000D 00000001 0005 0003 00 0001 0000 00000029 00 00000001"},
        {7, "00000300", "00000077 00000014 0000000C 00000001 0004 0003 0001 0000 00000029 00000001"},
        {6, "00000300", "00000077 00000008 0004 0003 00000029 00000001"},
    };
    const auto packed = [](std::string text) { return std::erase(text, ' '), text; };
    TDWFunction pane(nullptr);
    for (const uint32_t flags : {0u, uint32_t(kTerminalOutput)}) {
        pane << GetiL();
        EXPECT_EQ(pane.AppendTerminalFlags(TerminalFlags(flags)), kNoErr);
    }
    const TDR type = TDRFunction(pane);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.version);
        std::string opening, call;  // in hexadecimal digits, without their headers; valid once hasCall is true
        std::atomic<bool> hasCall = false;
        PlayedEngine peer([&](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
            if (asked.header.msg == kTSCallSend)
                call = Digits(asked.body), hasCall = true;
            if (asked.header.msg != kTSGetKQRefSend)
                return {};
            opening = Digits(asked.body);
            return {PlayedEngine::OpenedUnit(asked)};
        }, c.version);
        const uint32_t app = Open(peer.Port()), unit = OpenUnit(app, "/c/sum.kq", type);
        struct {
            KQParamTable table{};
            KQParam params[2];
        } record;
        int32_t values[2] = {41, 0};
        record.table.count = 2;
        record.params[0] = {&values[0], 0};
        record.params[1] = {&values[1], 0};
        auto* const request = new OwnCall(Proxy(app), unit, &record.table);
        Answer<ProxyCalleeAsyncRef> called;
        called.Await(request);
        EXPECT_EQ(TSMarshallPxCallBase(unit, &record.table, request), kNoErr);
        RunUntil([&] { return hasCall.load(); });
        EXPECT_EQ(opening.substr(0, packed(c.opensWith).size()), packed(c.opensWith));
        EXPECT_EQ(call, packed(c.call));
        EXPECT_EQ(KQRefRelease(unit) | JQAppRefRelease(app), kNoErr);
        EXPECT_EQ(called.err, kConnClosedErr) << "a call whose references were released must end with this error";
    }
}

// Whichever allocation fails, on either side, each caller is told, and nothing remains open.
TEST_F(RemoteApps, TellWhenThereIsNoMemory)
{
    const uint32_t port = PortForCallers();
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    const TDR pane = PaneOf("sum.kq");
    const auto awaits = [](auto* answer, MgErr err, auto* async) {
        if (err != kInProgressErr)
            return err;
        answer->Await(async);
        RunUntil([=] { return answer->hasCome; });
        return answer->err;
    };
    const auto useUnit = [&](uint32_t app) {
        Answer<GetKQAsyncRef> opened;
        GetKQAsyncRef* opening = nullptr;
        MgErr err = KQRefGetByPath(app, &path, {.type = pane, .options = kKQRefTrusted | kKQRefClonesHere}, &opened.ref, &opening);
        err = awaits(&opened, err, opening);
        if (err)
            return err;
        Answer<PropAsyncRefBase> read;
        PropAsyncRefBase* reading = nullptr;
        LStrHandle name = nullptr;
        JQObjParamRec entry;
        err = StartRead(opened.ref, kClassUnit, kUnitName, &name, &entry, &reading);
        err = awaits(&read, err, reading);
        DSDisposeHandle(name);
        (void)KQRefRelease(opened.ref);
        return err ? err : reading && name ? kNoErr : kFailureErr;
    };
    ForEachFailingAllocation([&] {
        Answer<GetAppAsyncRef> opened;
        GetAppAsyncRef* opening = nullptr;
        MgErr err = NewAppRefObjByTCP(GetMyComputerJQContext(), PText("127.0.0.1"), uint16_t(port), 30000, &opened.ref, nullptr, &opening);
        err = awaits(&opened, err, opening);
        if (!err) {
            err = useUnit(opened.ref);
            (void)JQAppRefRelease(opened.ref);
        }
        RunUntil([] { return !TSConnectionCount() && !gKQRefJar.Size() && !AsyncRef::M_refJar.Size(); });
        return !err;
    }, 17);
}

// Programs still wait for an answer, and references aren't released.
struct RemoteAppsLeftOpen : RemoteApps {
    void TearDown() override { RunningEngine::TearDown(); }
};

TEST_F(RemoteAppsLeftOpen, EndWithTheEngine)
{
    Place("stalls.kq");
    const uint32_t app = Open(PortForCallers());
    (void)OpenUnit(app, "/c/sum.kq", PaneOf("sum.kq"));
    Answer<GetAppAsyncRef> waiting;
    EXPECT_EQ(Start(&waiting, PortForCallers()), kInProgressErr);
    Gexon* const unit = LoadElsewhere(PortForCallers(), "/c/stalls.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([] { return gKQRefJar.Size() == 4; });
}

// A silent engine may answer again, and would then keep for ever what isn't needed any more.
TEST_F(RemoteApps, AreToldWhatIsGivenBackWhileTheyAreSilent)
{
    std::atomic<uint32_t> released = 0;
    PlayedEngine peer([&](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
        if (asked.header.msg == kTSReleaseRef)
            released = asked.header.uniqueID;
        return asked.header.msg == kTSGetKQRefSend ? PlayedEngine::Messages{PlayedEngine::OpenedUnit(asked)} : PlayedEngine::Messages{};
    });
    const uint32_t app = Open(peer.Port()), unit = OpenUnit(app, "/c/sum.kq", TDR());
    const auto connection = Proxy(app)->Connection();
    ASSERT_EQ(connection->SendPing(), kNoErr);
    AdvanceClock(uint32_t(connection->pingTimeout) + 1);
    RunUntil([&] { return connection->IsUnresponsive(); });
    EXPECT_EQ(KQRefRelease(unit), kNoErr);
    RunUntil([&] { return released == PlayedEngine::kUnit; });
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

// A router that restarts forgets the connections of idle programs, and lets new ones through.
TEST_F(RemoteApps, AreConnectedAnewIfTheConnectionIsSilent)
{
    for (const bool isKnown : {false, true}) {
        SCOPED_TRACE(isKnown);
        PlayedEngine peer([](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
            const bool answers = asked.client && asked.header.msg == kTSPingSend;
            return answers ? PlayedEngine::Messages{PlayedEngine::Answer(asked, kTSPingReturn)} : PlayedEngine::Messages{};
        }, gJQEditorVersion, 2);
        const uint32_t idle = Open(peer.Port());
        if (isKnown) {
            const auto connection = Proxy(idle)->Connection();
            ASSERT_EQ(connection->SendPing(), kNoErr);
            AdvanceClock(uint32_t(connection->pingTimeout) + 1);
            RunUntil([&] { return connection->IsUnresponsive(); });
        } else {
            Answer<GetAppAsyncRef> first;
            EXPECT_EQ(Start(&first, peer.Port(), 50), kInProgressErr);
            RunUntil([&] { return first.hasCome; });
            EXPECT_EQ(first.err, kUnresponsiveErr);
        }
        Answer<GetAppAsyncRef> next;
        EXPECT_EQ(Start(&next, peer.Port(), 10'000), kInProgressErr);
        RunUntil([&] { return next.hasCome; });
        EXPECT_EQ(next.err, kNoErr);
        EXPECT_EQ(JQAppRefRelease(idle), kNoErr);
        EXPECT_EQ(next.err ? kNoErr : JQAppRefRelease(next.ref), kNoErr);
    }
}

}  // namespace
