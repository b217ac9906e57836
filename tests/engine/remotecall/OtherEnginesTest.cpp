// Programs use units of another engine, which may end at any moment.
#include "core/times/Clock.h"
#include "engine/support/ClientEngine.h"
#include "engine/support/OtherEngine.h"
#include "engine/support/PlayedEngine.h"
#include "server/refs/CallGate.h"
#include "support/LeakCheck.h"
#include "types/core/variants/JqVariant.h"

namespace {

constexpr MgErr kUnitNotInMemory = 1004;

class OtherEngines : public ClientEngine {
protected:
    explicit OtherEngines(const std::string& settings = "") : ClientEngine(settings) {}

    // Runs a program here until the unit at the other engine runs for it.
    void RunUntilCalled(Gexon* unit)
    {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] {
            if (!IsActive(unit))
                return true;
            CookieList refs;
            (void)gKQRefJar.GetCookieList(refs);
            const KQRef* const ref = refs.Count() ? ResolveKQRef(refs.At(0)) : nullptr;
            return ref && ref->gate->Calls() && AsyncRef::M_refJar.Size() != 0;
        });
        Pause(200);
        EXPECT_TRUE(IsActive(unit)) << Get(unit, kError) << " is the error with which the unit ended, at stage " << Get(unit, kStage);
    }
    static void Pause(uint32_t ms)
    {
        const uint32_t begin = MilliSecs();
        RunUntil([=] { return MilliSecs() - begin >= ms; });
    }
};

TEST_F(OtherEngines, KeepNothingOfTheirClients)
{
    OtherEngine other{"sum.kq"};
    Gexon* const unit = LoadElsewhere(other.Port(), "/c/sum.kq");
    for (int32_t run = 0; run < 5; run++)
        ExpectGoodRun(unit);
    {
        const LeakCheck leaks;
        for (int32_t run = 0; run < 100 && !HasFailure(); run++)
            ExpectGoodRun(unit);
    }
    const uint32_t app = Open(uint32_t(other.Port()));
    Answer<GetKQAsyncRef> answer;
    GetKQAsyncRef* async = nullptr;
    EXPECT_EQ(KQRefGetByName(app, QualifiedName("sum.kq"), {.options = kKQRefTrusted | kKQRefClonesHere}, &answer.ref, &async), kInProgressErr);
    answer.Await(async);
    RunUntil([&] { return answer.hasCome; });
    EXPECT_EQ(answer.err, kUnitNotInMemory) << "the unit must be closed with its last reference";
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
    RemoveUnit(unit);
}

// The event's number could also be that of an event in this engine.
TEST_F(OtherEngines, GetTheirOwnEventsBack)
{
    constexpr int32_t kRun = 1003, kAbort = 1004, kWrite = 1051, kRead = 1052;
    OtherEngine other{"offers.kq", "rings.kq"};
    const uint32_t app = Open(uint32_t(other.Port())), offers = OpenUnit(app, "/c/offers.kq", TDR()), rings = OpenUnit(app, "/c/rings.kq", TDR());
    const auto call = [](uint32_t unit, int32_t method, std::vector<std::pair<void*, TDR>> places) {
        std::vector<JQObjParamRec> parameters(places.size());
        for (size_t i = 0; i < places.size(); i++) {
            parameters[i].data = places[i].first;
            parameters[i].type = places[i].second;
        }
        if (method == kRead)
            parameters[0].flags = kParamIsRead;
        MethodOutcome outcome;
        Answer<MethAsyncRef> answer;
        const MgErr err = KQRefDoMethod(unit, {.method = method, .count = int32_t(places.size()), .parameters = parameters.data(), .caller = kLocalCaller}, &outcome);
        if (err != kInProgressErr)
            return err;
        answer.Await(outcome.async);
        RunUntil([&] { return answer.hasCome; });
        return answer.err;
    };
    const TDR& text = GetStringTD();
    const TDR& variant = GetJqVariantTD();
    AutoDSHandle<LStrHandle> event, error;
    EXPECT_EQ(CToLHStr("event", event.Slot()) | CToLHStr("error", error.Slot()), kNoErr);
    uint8_t waits = 0, releases = 0;
    EXPECT_EQ(call(offers, kRun, {{nullptr, TDR()}, {&waits, GetBoolTD()}, {&releases, GetBoolTD()}}), kNoErr);
    JqVariant* value = nullptr;
    const auto refnum = [&] { return value && value->GetData() ? *static_cast<uint32_t*>(value->GetData()) : 0; };
    for (uint32_t tries = 0; !refnum() && tries < 1000; tries++) {
        EXPECT_EQ(call(offers, kRead, {{&value, variant}, {event.Slot(), text}}), kNoErr);
        Pause(10);
    }
    EXPECT_EQ(call(rings, kWrite, {{nullptr, TDR()}, {event.Slot(), text}, {&value, variant}}), kNoErr);
    waits = 1;
    EXPECT_EQ(call(rings, kRun, {{nullptr, TDR()}, {&waits, GetBoolTD()}, {&releases, GetBoolTD()}}), kNoErr);
    int32_t failed = -1;
    EXPECT_EQ(call(rings, kRead, {{&value, variant}, {error.Slot(), text}}), kNoErr);
    EXPECT_TRUE(value && value->GetI32(&failed) == kNoErr);
    delete value;
    EXPECT_EQ(failed, kNoErr);
    EXPECT_EQ(call(offers, kAbort, {{nullptr, TDR()}}), kNoErr);
    for (const uint32_t unit : {offers, rings})
        EXPECT_EQ(KQRefRelease(unit), kNoErr);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

TEST_F(OtherEngines, MayVanishDuringACall)
{
    OtherEngine other{"sum.kq", "stalls.kq"};
    Gexon* const unit = LoadElsewhere(other.Port(), "/c/stalls.kq");
    RunUntilCalled(unit);
    other.End(SIGKILL);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, kError), kConnClosedErr) << Lines();
    EXPECT_EQ(Get(unit, kTotal), 0);
    RunToEnd(unit);
    EXPECT_NE(Get(unit, kError), 0) << "the call succeeded although the other engine has ended";
    EXPECT_EQ(Get(unit, kStage), 1);
    RemoveUnit(unit);

    other.Start();
    Gexon* const again = LoadElsewhere(other.Port(), "/c/sum.kq");
    ExpectGoodRun(again);
    RemoveUnit(again);
}

TEST_F(OtherEngines, AreToldWhenAProgramIsStopped)
{
    OtherEngine other{"sum.kq", "stalls.kq"};
    for (const char* const path : {"/c/stalls.kq", "/c/sum.kq"}) {
        Gexon* const unit = LoadElsewhere(other.Port(), path);
        for (uint32_t ms = 0; ms < 40; ms++) {
            ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
            Pause(ms);
            (void)ContextResetKQ(unit->m_execution.dataBlock, 0);  // unless the program has ended
            RunUntil([=] { return !IsActive(unit); });
        }
        RemoveUnit(unit);
    }
}

// A program opens units there by OpenUnitAt, and calls them by CallUnit.
class PickedUnits : public OtherEngines {
protected:
    enum PicksTerminal : int32_t { kPath, kCalls, kSum, kFailed, kAddress, kAtPort };
    Gexon* LoadPicks(int32_t port, const char* path, const char* machine = "127.0.0.1")
    {
        Gexon* const unit = Load("picks.kq");
        const AutoDSHandle<LStrHandle> address(NewLStrFromStdString(machine)), file(NewLStrFromStdString(path));
        Set(unit, kAddress, address.Get());
        Set(unit, kPath, file.Get());
        Set(unit, kAtPort, port);
        Set(unit, kCalls, 3);
        return unit;
    }
    void ExpectRun(MgErr err, int32_t port, const char* path, const char* machine = "127.0.0.1")
    {
        Gexon* const unit = LoadPicks(port, path, machine);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kFailed), err) << path << Lines();
        EXPECT_EQ(Get(unit, kSum), err ? 0 : 15) << path;
        RemoveUnit(unit);
    }
    void RunAndStop(Gexon* unit, uint32_t ms)
    {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        Pause(ms);
        (void)ContextResetKQ(unit->m_execution.dataBlock, 0);  // unless the program has ended
        RunUntil([=] { return !IsActive(unit); });
    }
};

TEST_F(PickedUnits, AreCalledOrTheErrorSaysWhyNot)
{
    OtherEngine other({"sum.kq", "tally.kq", "stalls.kq"}, "server.kq.access=\"+*;-stalls.kq\"\n", {OtherEngine::kCallsPort}, [] {});
    const int32_t port = other.Port();
    ExpectRun(kNoErr, port, "/c/sum.kq");
    ExpectRun(kNotFoundErr, port, "/c/none.kq");
    ExpectRun(kWrongPaneErr, port, "/c/tally.kq");
    ExpectRun(kForbiddenErr, port, "/c/stalls.kq");
    ExpectRun(kBadAddressErr, port, "/c/sum.kq", "no such machine");
    other.End(SIGKILL);
    ExpectRun(kConnRefusedErr, port, "/c/sum.kq");
    other.Start();
    ExpectRun(kNoErr, other.Port(), "/c/sum.kq");
}

TEST_F(PickedUnits, AreClosedWhenTheProgramIsStopped)
{
    OtherEngine other{"sum.kq"};
    Gexon* const unit = LoadPicks(other.Port(), "/c/sum.kq");
    Set(unit, kCalls, 1 << 30);
    for (uint32_t ms = 0; ms < 30; ms++) {
        RunAndStop(unit, ms);
        RunUntil([] { return !TSConnectionCount(); });
    }
    RemoveUnit(unit);
}

TEST_F(PickedUnits, HaveNoResultForAProgramThatWasStopped)
{
    OtherEngine other{"stalls.kq"};
    Gexon* const unit = LoadPicks(other.Port(), "/c/stalls.kq");
    RunUntilCalled(unit);
    (void)ContextResetKQ(unit->m_execution.dataBlock, 0);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, kFailed), kStoppedErr);
    RemoveUnit(unit);
}

TEST_F(PickedUnits, ArentAwaitedByStoppedPrograms)
{
    const JQSocket deaf(SocketOpen(false));  // never greets its clients
    SocketAddress address{0x7F000001, 0};
    ASSERT_EQ(SocketBind(deaf.GetFd(), address) | SocketListen(deaf.GetFd(), 1) | SocketGetAddress(deaf.GetFd(), &address), 0);
    std::atomic<bool> answers = false;
    PlayedEngine late([&](const PlayedEngine::Message& asked) -> PlayedEngine::Messages {
        while (asked.header.msg == kTSGetKQRefSend && !answers)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return asked.header.msg == kTSGetKQRefSend ? PlayedEngine::Messages{PlayedEngine::OpenedUnit(asked)} : PlayedEngine::Messages{};
    });
    for (const uint16_t port : {address.port, late.Port()}) {
        Gexon* const unit = LoadPicks(port, "/c/sum.kq");
        RunAndStop(unit, 300);
        EXPECT_EQ(Get(unit, kFailed), kStoppedErr);
        RemoveUnit(unit);
    }
    answers = true;
    RunUntil([] { return !TSConnectionCount(); });
}

// Without pings, connections never notice that an engine is silent.
struct ClientsWithoutPings : OtherEngines {
    ClientsWithoutPings() : OtherEngines("server.tcp.pingDelay=-1\n") {}
};

TEST_F(ClientsWithoutPings, StopWhatWaitsForASilentEngine)
{
    OtherEngine other{"stalls.kq"};
    Gexon* const unit = LoadElsewhere(other.Port(), "/c/stalls.kq");
    RunUntilCalled(unit);
    other.Signal(SIGSTOP);
    ASSERT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    other.Signal(SIGCONT);
    RemoveUnit(unit);
}

struct ClientsThatPingAtOnce : OtherEngines {
    ClientsThatPingAtOnce() : OtherEngines("server.tcp.pingDelay=0\n") {}
};

TEST_F(ClientsThatPingAtOnce, AlsoDoTheirWork)
{
    const TimeLimit limit;
    OtherEngine other{"sum.kq"};
    Gexon* const unit = LoadElsewhere(other.Port(), "/c/sum.kq");
    ExpectGoodRun(unit);
    RemoveUnit(unit);
}

struct ImpatientClients : OtherEngines {
    ImpatientClients() : OtherEngines("server.tcp.pingDelay=100\nserver.tcp.pingTimeout=6000\n") {}
};

TEST_F(ImpatientClients, NoticeThatNobodyAnswers)
{
    OtherEngine other{"sum.kq", "stalls.kq"};
    Gexon* const unit = LoadElsewhere(other.Port(), "/c/stalls.kq");
    RunUntilCalled(unit);
    Pause(1000);
    EXPECT_TRUE(IsActive(unit)) << "the call ended although the other engine still answers";
    other.Signal(SIGSTOP);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, kError), kUnresponsiveErr);
    other.Signal(SIGCONT);
    RemoveUnit(unit);
}

}  // namespace
