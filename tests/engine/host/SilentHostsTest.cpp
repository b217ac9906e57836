// Development hosts keep the engine waiting, while programs and clients go on without them.
#include "app/clients/LibraryClient.h"
#include "engine/support/DeployingHosts.h"
#include "engine/support/GuestContext.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "server/refs/KQRef.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"

namespace {

class SilentHosts : public DeployingHosts {
protected:
    enum { kFile, kRounds, kCount, kError };

    static Gexon* StartCaller(const std::string& file, int32_t rounds)
    {
        Place(file.c_str());
        MgErr err = kNoErr;
        Gexon* const caller = LoadUnitFile("byref.kq", GetMyComputerJQContext(), &err);
        EXPECT_EQ(err, kNoErr);
        const AutoDSHandle<LStrHandle> path(NewLStrFromStdString("/c/" + file));
        Set(caller, kFile, path.Get());
        Set(caller, kRounds, rounds);
        EXPECT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
        return caller;
    }
    // Another program opens a unit, calls it and closes it.
    void BeforeHeSends(Host&, int32_t) override
    {
        constexpr int32_t kCalls = 5;
        Gexon* caller = nullptr;
        OnMainLoop([&] { caller = StartCaller("tally.kq", kCalls); });
        Until([&] { return !IsActive(caller); });
        OnMainLoop([&] {
            EXPECT_EQ(Get(caller, kCount), kCalls);
            RemoveUnit(caller);
        });
    }
    static void AwaitEndOfHost()
    {
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }

    const TimeLimit m_limit;
};

}  // namespace

TEST_F(SilentHosts, HoldUpNobodyWhileTheyDeploy)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        RunProgram(kProgram, 21, 3 * m_factor);
        CleanUp(host);
    });
    AwaitEndOfHost();
}

// -- Units that a program calls through a reference

namespace {

class CalledThroughReferences : public SilentHosts {
protected:
    static bool IsCalled(const std::string& file)
    {
        const Gexon* const unit = FindKQByName(file);
        return unit && KQIsCalledByRef(unit);
    }
};

}  // namespace

TEST_F(CalledThroughReferences, StayWhenAHostClosesThem)
{
    for (const std::string file : {"naps.kq", "toils.kq"}) {
        Gexon* caller = nullptr;
        Play([&] {
            Host host(PortForHosts());
            OnMainLoop([&] { caller = StartCaller(file, 1); });
            Until([&] { return IsCalled(file); });
            m_units = {file};
            Attach(host, file);
            host.Tell(kOpCloseApp, "", HostChannel(file), host.channels[file]);
            EXPECT_EQ(host.HearUntil(kOpCloseAppAck).error, kWrongStateErr) << file;
            host.Tell(kOpCloseInstrument, "", HostChannel(file), host.channels[file]);
            host.Tell(kOpPing, "");
            (void)host.HearUntil(kOpPingAck);
            OnMainLoop([&] {
                EXPECT_TRUE(IsCalled(file)) << file;
                EXPECT_EQ(ContextResetKQ(caller->m_execution.dataBlock, 0), kNoErr);
            });
            Until([&] { return !IsActive(caller); });
        });
        AwaitEndOfHost();
        RemoveUnit(caller);
        RunUntil([&] { return !FindKQByName(file); });
    }
}

TEST_F(CalledThroughReferences, EndWhenAHostCleansUp)
{
    for (const std::string file : {"naps.kq", "toils.kq"}) {
        Play([&] {
            Host host(PortForHosts());
            OnMainLoop([&] { (void)StartCaller(file, 1); });
            Until([&] { return IsCalled(file); });
            CleanUp(host);
            OnMainLoop([] { EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr); });
        });
        AwaitEndOfHost();
    }
}

TEST_F(CalledThroughReferences, TellCallersOfOtherApplications)
{
    enum Terminal : int32_t { kTarget, kLeft, kRight, kTotal, kCallError };
    Place("stalls.kq");
    const PathRef path("/c/stalls.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted | kKQRefClonesHere | kKQRefReserve}, &ref),
              kNoErr);
    JQContext* guest = OpenGuestContext();
    MgErr err = kNoErr;
    Gexon* const caller = LoadUnitFile("remotesum.kq", guest, &err);
    ASSERT_EQ(err, kNoErr);
    Set(caller, kTarget, ref);
    ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
    RunUntil([] { return IsCalled("stalls.kq"); });
    Play([&] {
        Host host(PortForHosts());
        CleanUp(host);
    });
    RunUntil([&] { return !IsActive(caller); });
    EXPECT_EQ(Get(caller, kCallError), kStoppedErr);
    EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr);
    AwaitEndOfHost();
    EXPECT_EQ(CloseJQContextObj(&guest), kNoErr);
}

// Outside code calls the unit, also on the main thread, which can't close a unit while it is calling it.
TEST_F(CalledThroughReferences, EndTheirCallsFromOutside)
{
    static const std::string file = "stalls.kq";
    struct Call {
        std::atomic<bool> isOpen = false;
        std::atomic<MgErr> result = kInProgressErr;
    };
    const PostedProc make = [](void* made, void*, void*, void*) {
        Call& call = *static_cast<Call*>(made);
        constexpr int32_t kTerminals = 4;
        uint32_t ref = 0;
        KQParam* params = nullptr;
        TypeDesc pane = nullptr;
        MgErr err = OpenKQRefTypeDesc(0, ("/c/" + file).c_str(), nullptr, kKQRefPlain, &ref, &params, &pane, nullptr);
        for (int32_t i = 0; !err && i < kTerminals; i++)
            params[i].size = 0;
        call.isOpen = true;
        call.isOpen.notify_all();
        err = err ? err : JQCallEx(ref, kCallPlain, nullptr, nullptr);
        (void)CloseKQRef(&ref);  // the reference may have been deleted
        call.result = err;
    };
    Place(file.c_str());
    for (const bool isOnMainThread : {false, true}) {
        Call call;
        Play([&] {
            Host host(PortForHosts());
            std::optional<EngineThread> outside;
            if (isOnMainThread) {
                ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = make, .args = {&call}}), kNoErr);
                call.isOpen.wait(false);
            } else {
                outside.emplace([&] { make(&call, nullptr, nullptr, nullptr), ReleaseThreadEC(); });
                Until([] { return IsCalled(file); });
            }
            m_units = {file};
            Attach(host, file);
            host.Tell(kOpCloseApp, "", HostChannel(file), host.channels[file]);
            EXPECT_EQ(host.HearUntil(kOpCloseAppAck).error, kWrongStateErr);
            CleanUp(host);
            Until([&] { return call.result != kInProgressErr; });
            EXPECT_EQ(call.result, kStoppedErr);
            OnMainLoop([] { EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr); });
        });
        AwaitEndOfHost();
    }
}
