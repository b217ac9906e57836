// Development hosts that keep the engine waiting, and those who go on without them.
#include "engine/support/DeployingHosts.h"
#include "engine/support/GuestContext.h"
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
        EXPECT_EQ(ContextRunKQ(caller, 0, 0, 0), kNoErr);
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
    static uint16_t Port() { return GetMyComputerJQContext()->GetRTProtocol()->Port(); }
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
        Host host(Port());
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
            Host host(Port());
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
            Host host(Port());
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
    ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, TDR(), kKQRefTrusted | kKQRefClonesHere | kKQRefReserve, nullptr,
                             nullptr, &ref, nullptr, nullptr), kNoErr);
    JQContext* guest = OpenGuestContext();
    MgErr err = kNoErr;
    Gexon* const caller = LoadUnitFile("remotesum.kq", guest, &err);
    ASSERT_EQ(err, kNoErr);
    Set(caller, kTarget, ref);
    ASSERT_EQ(ContextRunKQ(caller, 0, 0, 0), kNoErr);
    RunUntil([] { return IsCalled("stalls.kq"); });
    Play([&] {
        Host host(Port());
        CleanUp(host);
    });
    RunUntil([&] { return !IsActive(caller); });
    EXPECT_EQ(Get(caller, kCallError), kStoppedErr);
    EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr);
    AwaitEndOfHost();
    EXPECT_EQ(CloseJQContextObj(&guest), kNoErr);
}
