// A development host closes a program, or a client has the engine unload what nobody uses. The programs of others go on.
#include "engine/support/DeployingHosts.h"
#include "exec/calls/CallChain.h"
#include "server/posted/PostedRefs.h"
#include "server/running/RunKQMethod.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "units/testset/TestSetCleanup.h"

namespace {

class ClosedPrograms : public DeployingHosts {
protected:
    static inline const std::string kDisplay = "shows.kq", kControl = "endless.kq", kWorker = "counts.kq";  // the first refers to the others

    ClosedPrograms() : DeployingHosts("RTTarget.KQPath=/c\n") { m_tellsSignatures = true; }

    // Runs the unit as a program does, by the method "Run". It goes on when the program ends.
    static void RunFrom(const std::string& program, const std::string& unit)
    {
        uint8_t waits = false, releases = true;
        JQObjParamRec parameters[3];
        parameters[1].data = &waits;
        parameters[2].data = &releases;
        KQRefMethPB request;
        request.classId = kClassUnit;
        request.ref = Open(unit);
        request.caller = FindKQByName(program);
        request.method = kRunMethod;
        request.count = 3;
        request.parameters = parameters;
        EXPECT_EQ(JQObjMethEventProc(&request), 0);
        EXPECT_EQ(request.error, kNoErr);
    }
    static void Run(const std::string& unit) { EXPECT_EQ(ContextRunKQ(FindKQByName(unit), 0, false, 0), kNoErr); }
    void Stop(const std::string& unit)
    {
        OnMainLoop([&] { (void)ContextResetKQ(FindKQByName(unit)->m_execution.dataBlock, 0); });
        Until([&] { return !IsActive(FindKQByName(unit)); });
    }
    static bool Runs(const std::string& name)
    {
        const Gexon* const unit = FindKQByName(name);
        return unit && IsActive(unit);
    }
    static void CloseAlone(Host& host, const std::string& unit)
    {
        host.Tell(kOpCloseInstrument, "", HostChannel(unit), host.channels[unit]);
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
    }
    static MgErr Close(Host& host, const std::string& program)
    {
        host.Tell(kOpCloseApp, "", HostChannel(program), host.channels[program]);
        return host.HearUntil(kOpCloseAppAck).error;
    }
};

}  // namespace

TEST_F(ClosedPrograms, StopOnlyWhatTheyHaveStarted)
{
    struct Start {
        std::string program;     // that has started the worker; empty: somebody else
        bool isFormer = false;   // that run has ended, and somebody else has started the next one
        bool isOpen = false;     // for another program
        bool goesOn = true;
    };
    const Start starts[] = {{.program = ""}, {.program = kControl}, {.program = kDisplay, .goesOn = false}, {.program = kDisplay, .isFormer = true},
                            {.program = kDisplay, .isOpen = true, .goesOn = false}};
    Play([&] {
        Host host(PortForHosts());
        for (const Start& start : starts) {
            EXPECT_TRUE(Download(host, {kDisplay, kControl, kWorker}));
            ASSERT_EQ(m_error, kNoErr);
            OnMainLoop([&] {
                Run(kControl);
                start.program.empty() ? Run(kWorker) : RunFrom(start.program, kWorker);
                uint32_t ref = 0;
                if (start.isOpen) {
                    EXPECT_EQ(KQRefGetByPtr(FindKQByName(kWorker), &ref, kKQRefTrusted, nullptr, FindKQByName(kControl)), kNoErr);
                }
            });
            if (start.isFormer) {
                Stop(kWorker);
                OnMainLoop([&] { Run(kWorker); });
            }
            EXPECT_EQ(Close(host, kDisplay), kNoErr);
            OnMainLoop([&] {
                EXPECT_FALSE(FindKQByName(kDisplay));
                EXPECT_TRUE(Runs(kControl)) << start.program;
                EXPECT_EQ(Runs(kWorker), start.goesOn) << start.program << start.isFormer;
                EXPECT_EQ(FindKQByName(kWorker) != nullptr, start.goesOn || start.isOpen);
            });
            CleanUp(host);
        }
    });
}

// Another program uses the unit that starts the worker for the closed one.
TEST_F(ClosedPrograms, StopWhatAUnitHasStartedForThem)
{
    const std::string program = "leads.kq", other = "caller.kq", shared = kControl;
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {other, shared}));
        EXPECT_TRUE(Download(host, {program, shared, kWorker}));
        OnMainLoop([&] { Run(program); });
        Until([&] { return FindTopLevelDataSpace(FindKQByName(shared)->m_execution.dataBlock, false, nullptr) != nullptr; });
        OnMainLoop([&] { RunFrom(shared, kWorker); });
        EXPECT_EQ(Close(host, program), kNoErr);
        OnMainLoop([&] { EXPECT_FALSE(Runs(kWorker)); });
        CleanUp(host);
    });
}

// A client has started a program from the engine's disk, and left it running.
TEST_F(ClosedPrograms, GoAlsoIfAClientHasStartedThem)
{
    const std::string foreman = "foreman.kq", worker = "worker.kq";  // it calls the worker, whose diagram refers back to it
    const std::pair<std::string, std::string> cases[] = {{kControl, ""}, {worker, ""}, {foreman, worker}};  // the program, and what it has opened
    for (const std::string& unit : {kControl, foreman, worker, std::string("sum.kq")})
        Place(unit.c_str());
    Play([&] {
        Host host(PortForHosts());
        for (const auto& [program, opened] : cases) {
            OnMainLoop([&] {
                const uint32_t ref = Open(program);
                if (program != kControl)
                    Set(FindKQByName(program), 0, INT32_MAX);
                Run(program);
                uint32_t own = 0;
                if (!opened.empty()) {
                    EXPECT_EQ(KQRefGetByPtr(FindKQByName(opened), &own, kKQRefTrusted, nullptr, FindKQByName(program)), kNoErr);
                }
                EXPECT_EQ(KQRefRelease(ref), kNoErr);
            });
            host.channels[program] = host.Attach(program, HostChannel(program)).channel;
            EXPECT_EQ(Close(host, program), kNoErr) << program << opened;
            OnMainLoop([&] { EXPECT_FALSE(FindKQByName(program)); });
        }
    });
}

// A unit has opened the worker for a program that goes on, and was unloaded. The closed program may now be at its address.
TEST_F(ClosedPrograms, LeaveWhatAFormerUnitHasOpened)
{
    const std::string opener = "caller.kq";
    for (const std::string& unit : {kDisplay, kControl, kWorker, opener})
        Place(unit.c_str());
    Play([&] {
        Host host(PortForHosts());
        OnMainLoop([&] {
            const uint32_t worker = Open(kWorker), ref = Open(opener);
            uint32_t own = 0;
            EXPECT_EQ(KQRefGetByPtr(FindKQByName(kWorker), &own, kKQRefTrusted, nullptr, FindKQByName(opener)), kNoErr);
            EXPECT_EQ(KQRefRelease(worker), kNoErr);
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        });
        Until([&] { return !FindKQByName(opener); });
        OnMainLoop([] { (void)Open(kDisplay); });
        host.channels[kDisplay] = host.Attach(kDisplay, HostChannel(kDisplay)).channel;
        EXPECT_EQ(Close(host, kDisplay), kNoErr);
        OnMainLoop([] { EXPECT_TRUE(FindKQByName(kWorker)); });
        CleanUp(host);
    });
}

// Another program has opened a unit of the closed one, and calls it. The host may look at that unit, and is told that it is closed.
TEST_F(ClosedPrograms, LeaveWhatOtherProgramsHaveOpened)
{
    const std::string other = "tally.kq", foreman = "foreman.kq", worker = "worker.kq", adder = "sum.kq";
    struct Opening {
        std::vector<std::string> program;  // the program that is closed, and its units
        std::string unit, opener;          // no opener: a client
        std::vector<std::string> left = {};
    };
    const Opening openings[] = {
        {{kDisplay, kControl, kWorker}, kWorker, other, {kWorker}},
        {{kDisplay, kControl, kWorker}, kWorker, kControl},
        {{kDisplay, kControl, kWorker}, kWorker, ""},
        {{"tour.kq", kProgram, kChanging, kOther}, kProgram, other, kWhole},
        {{foreman, worker, adder}, adder, other, {adder}},
        {{foreman, worker, adder}, worker, other},  // it refers back to the closed program
    };
    Place(other.c_str());
    Play([&] {
        Host host(PortForHosts());
        for (const auto& [program, unit, opener, left] : openings) {
            EXPECT_TRUE(Download(host, program));
            ASSERT_EQ(m_error, kNoErr);
            uint32_t ref = 0;
            OnMainLoop([&] {
                (void)Open(other);
                EXPECT_EQ(KQRefGetByPtr(FindKQByName(unit), &ref, kKQRefTrusted, nullptr, opener.empty() ? nullptr : FindKQByName(opener)), kNoErr);
            });
            host.Tell(kOpCloseApp, "", HostChannel(program[0]), host.channels[program[0]]);
            bool isTold = false;
            for (RTCommandHeader heard = host.Hear(); !isTold || heard.opCode != kOpPingAck; heard = host.Hear()) {
                isTold |= heard.opCode == kOpInstrumentClosed && heard.hostChannel == HostChannel(unit);
                if (heard.opCode == kOpCloseAppAck) {
                    EXPECT_EQ(heard.error, kNoErr);
                    host.Tell(kOpPing, "");
                }
            }
            OnMainLoop([&] {
                for (const std::string& each : program)
                    EXPECT_EQ(FindKQByName(each) != nullptr, std::ranges::count(left, each) > 0) << each << "; " << opener << " has opened " << unit;
                EXPECT_EQ(KQRefRelease(ref), left.empty() ? kBadKQRefErr : kNoErr);
            });
            Until([&] { return std::ranges::none_of(program, [](const std::string& each) { return FindKQByName(each); }); });
            CleanUp(host);
        }
    });
}

// A client keeps a program open that calls the closed one. Later it runs the closed one by itself.
TEST_F(ClosedPrograms, AreStoppedOnce)
{
    const std::string caller = "caller.kq";
    Place(caller.c_str());
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {kControl}));
        uint32_t ref = 0;
        OnMainLoop([&] {
            ref = Open(caller);
            Run(kControl);
        });
        CloseAlone(host, kControl);
        Until([&] { return !Runs(kControl); });
        OnMainLoop([&] {
            (void)Open(kControl);
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        });
        Until([&] { return !FindKQByName(caller); });
        OnMainLoop([&] { Run(kControl); });
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpEndDeployment, "");
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
        OnMainLoop([&] { EXPECT_TRUE(Runs(kControl)); });
        CleanUp(host);
    });
}

// The diagram of a program refers to a unit that the host has closed. A client runs that unit, and the host closes the program, too.
TEST_F(ClosedPrograms, LeaveClientsWhatTheyReferredTo)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {kDisplay, kControl, kWorker}));
        CloseAlone(host, kControl);
        OnMainLoop([] {
            (void)Open(kControl);
            Run(kControl);
        });
        CloseAlone(host, kDisplay);
        OnMainLoop([] { EXPECT_TRUE(Runs(kControl)); });
        CleanUp(host);
    });
}

// The program calls a unit that refers back to it, and another program calls that unit, too. So the program stays loaded, but doesn't run on.
TEST_F(ClosedPrograms, EndAlsoIfTheyStayLoaded)
{
    const std::string program = "foreman.kq", shared = "worker.kq", other = "second.kq";
    m_otherFiles[other] = FileOf(program);
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {program, shared, "sum.kq"}));
        EXPECT_TRUE(Download(host, {other, shared, "sum.kq"}));
        OnMainLoop([&] {
            Set(FindKQByName(program), 0, INT32_MAX);
            Run(program);
        });
        EXPECT_EQ(Close(host, program), kWrongStateErr);
        OnMainLoop([&] { EXPECT_TRUE(FindKQByName(program) && !Runs(program)); });
        CleanUp(host);
    });
}

// A host has deployed one program, and a client has left another one running.
TEST_F(ClosedPrograms, AreOnlyThoseThatNobodyUses)
{
    Place(kControl.c_str());
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {kWorker}));
        OnMainLoop([&] {
            const uint32_t ref = Open(kControl);
            Run(kControl);
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        });
        Until([] { return KQHoldCountIsZero(FindKQByName(kControl)); });  // the release is over
        OnMainLoop([] {
            PurgeTestSet_DEPRECATED(nullptr);
            EXPECT_TRUE(Runs(kControl));
            EXPECT_TRUE(FindKQByName(kWorker));
        });
        CleanUp(host);
    });
}
