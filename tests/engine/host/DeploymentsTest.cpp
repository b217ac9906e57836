// A development host makes mistakes: it is told which, corrects them, and goes on.
#include "app/interfaces/JQMainImports.h"
#include "components/PostWork.h"
#include "engine/support/DeployingHosts.h"
#include "engine/support/Peers.h"
#include "engine/support/WebServerFiles.h"
#include "exec/calls/ResetList.h"
#include "host/commands/ClosedUnits.h"
#include "host/commands/StopInTime.h"
#include "host/downloads/DownloadSession.h"
#include "platform/Clock.h"
#include "platform/Host.h"
#include "server/NetworkServers.h"
#include "server/refs/KQRef.h"
#include "server/refs/KQRefCloseBatch.h"
#include "server/refs/OnMainThread.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <optional>
#include <thread>

namespace {

void LetEnd(Gexon* deaf) { __atomic_store_n(&deaf->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED); }

enum class Presence { kUnknown, kThere, kGone };

// Notes whether the unit is loaded. Also runs while the main loop waits for something.
void Look(const std::string* unit, std::atomic<Presence>* presence)
{
    *presence = FindKQByName(*unit) ? Presence::kThere : Presence::kGone;
    presence->notify_all();
}

class Deployments : public DeployingHosts {
protected:
    using DeployingHosts::DeployingHosts;

    // Checks that the program runs as it was last sent.
    static void ExpectItRuns(Host& host, int32_t factor = 6)
    {
        constexpr int32_t kGiven = 7;
        Picture& program = host.Attach(kProgram, HostChannel(kProgram));
        host.OpenPanel(program);
        host.SetValue(program, kNumber, kGiven);
        host.Run(program);
        host.AwaitEnd(program);
        EXPECT_EQ(host.ValueOf(program, kResult), factor * kGiven);
    }
    // The engine waits half a minute for a unit that it has stopped. This thread makes the engine's clock run faster meanwhile.
    static std::jthread LoseIn(const DataSpace* stopped)
    {
        return std::jthread([=](std::stop_token isOver) {
            for (; !isOver.stop_requested(); usleep(10'000))
                if (IsBeingReset(stopped))
                    AdvanceClock(1000);
        });
    }
    // Waits until the main thread gets the unit ready to run. That ends only if the unit is stopped.
    static void WaitUntilItGetsReady(const std::string& unit)
    {
        constexpr uint32_t kEndsIfStopped = 2;
        for (bool isPreparing = false; !isPreparing; ThSleep(1))
            (void)OpenOnMainThread([&] {
                DSHeader* const header = FindKQByName(unit)->m_execution.dataBlock->Header();
                isPreparing = header->invariantElement.state != kQEIdle;
                __atomic_store_n(&header->entry.callee.codeWord, isPreparing ? kEndsIfStopped : 0, __ATOMIC_RELAXED);
                return OpenedRef();
            });
    }
    uint32_t m_ref = 0;
};

// Hosts that disconnect before they have ended their deployment.
class CutDeployments : public Deployments {
protected:
    static inline const std::string kDeaf = "deafclones.kq";

    CutDeployments() { m_endsDeployments = false; }

    // A client runs one of the units, and the main thread waits for the end of that run.
    Gexon* CutOneThatRuns(std::vector<std::string> others)
    {
        Gexon* running = nullptr;
        {
            Host host(PortForHosts());
            others.insert(others.begin(), kDeaf);
            EXPECT_TRUE(Download(host, others));
            OnMainLoop([&] {
                uint32_t ref = 0;
                ASSERT_EQ(KQRefGetByName(kLocalAppRef, QualifiedName(kDeaf), {.options = kKQRefTrusted | kKQRefClonesHere | kKQRefOwnChoiceOfDS}, &ref), kNoErr);
                running = ResolveKQRef(ref)->targetDS->Header()->unit;
                EXPECT_EQ(ContextRunKQ(running, 0, false, 0), kNoErr);
            });
            Until([&] { return Get(running, 0) > 0; });
        }
        while (!IsResetInProgress())
            ThSleep(1);
        return running;
    }
};

// People compile some units of a program again, and deploy it while the former one is there.
class ChangedDeployments : public Deployments {
protected:
    ChangedDeployments() : Deployments("RTTarget.KQPath=/c\n") { m_tellsSignatures = true; }

    template <class Input> void Start(const std::string& program, Input input)
    {
        OnMainLoop([&] {
            Gexon* const unit = FindKQByName(program);
            ASSERT_TRUE(unit);
            Set(unit, 0, input);
            EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        });
    }
    // Checks what the engine says of the last deployment, and that the former program runs on.
    void ExpectItStays(Host& host, const std::string& program, const std::string& changed, const std::string& user)
    {
        EXPECT_EQ(m_error, kOtherKQInMemoryErr);
        EXPECT_EQ(m_errors[changed], kOtherKQInMemoryErr);
        EXPECT_NE(ErrorsToldBy(host).find(changed + " can't be replaced: " + user + " uses the one that is there"), std::string::npos);
        OnMainLoop([&] { EXPECT_TRUE(IsActive(FindKQByName(program))) << program; });
    }
};

// The setting for the folder of deployed units names none.
struct DeploymentsWithoutAFolder : Deployments {
    DeploymentsWithoutAFolder() : Deployments("RTTarget.KQPath=app\n") {}
};

// The engine has started a program from its own disk.
class DeploymentsOverAProgram : public Deployments {
protected:
    DeploymentsOverAProgram() : Deployments("RTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/endless.kq\n") {}
};

// Panel clients show the panels of the deployed units.
class ShownDeployments : public Deployments {
protected:
    ShownDeployments() : Deployments("WebServer.Enabled=True\n") {}

    void SetUp() override
    {
        InstallWebServer();
        Deployments::SetUp();
        RunUntil([] { return Component<IWebServerModule>::Get().IsOn(); });
    }
    static void Close(Host& host, const std::string& unit)
    {
        host.Tell(kOpCloseInstrument, "", HostChannel(unit), host.channels[unit]);
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
    }
};

}  // namespace

// The log has the end of each deployment: also if the host runs the program next, or if the connection ends first.
TEST_F(Deployments, HaveTheirEndInTheLog)
{
    Play([&] {
        {
            Host host(PortForHosts());
            EXPECT_TRUE(Download(host, kWhole));
            ExpectItRuns(host);
        }
        {
            Host vanishing(PortForHosts());
            EXPECT_FALSE(Download(vanishing, {"hello.kq"}, 0));
        }
        const Host next(PortForHosts());  // connects once the engine has noticed the end of the former connection
    });
    const std::string lines = Lines();
    for (const std::string& end : {"has deployed " + kProgram, kProgram + " has ended", std::string("could not deploy hello.kq")})
        EXPECT_NE(lines.find(end), std::string::npos) << end << lines;
}

TEST_F(DeploymentsWithoutAFolder, RunLikeOthers)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, kWhole));
        ASSERT_EQ(m_error, kNoErr);
        ExpectItRuns(host);
    });
}

TEST_F(Deployments, AreTakenOnceTheyAreMended)
{
    Play([&] {
        for (const std::string& mistaken : kWhole) {
            {
                Host host(PortForHosts());
                m_otherFiles = {{mistaken, FileOf("hello.kq")}};  // another unit's file, with other terminals
                EXPECT_TRUE(Download(host, kWhole));
                EXPECT_EQ(m_error == kNoErr, mistaken == kProgram) << mistaken;
            }
            Host next(PortForHosts());
            m_otherFiles.clear();
            if (mistaken == kProgram)
                CleanUp(next);  // the engine has taken it for a valid program
            EXPECT_TRUE(Download(next, kWhole));
            ASSERT_EQ(m_error, kNoErr) << mistaken;
            ExpectItRuns(next);
            CleanUp(next);
        }
    });
}

// No wire belongs to such a probe. It would remain loaded for good, and be taken for the unit of its name from then on.
TEST_F(Deployments, LeaveNothingOfAUnitThatIsReadAsAProbe)
{
    Play([&] {
        Host host(PortForHosts());
        for (const std::string& mistaken : kWhole) {
            m_otherFiles = {{mistaken, FileOf("probe.kq")}};
            EXPECT_TRUE(Download(host, kWhole));
            if (m_error == kNoErr)
                CleanUp(host);  // the probe also is a valid program
            m_otherFiles.clear();
            EXPECT_TRUE(Download(host, kWhole));
            ASSERT_EQ(m_error, kNoErr) << mistaken;
            ExpectItRuns(host);
            CleanUp(host);
        }
    });
}

TEST_F(Deployments, KeepWhatAnotherProgramUses)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, kWhole));
        m_otherFiles = {{"tour.kq", FileOf("tour.kq").substr(0, 1000)}};
        EXPECT_TRUE(Download(host, {"tour.kq", kProgram, kChanging, kOther}));
        EXPECT_NE(m_error, kNoErr);
        ExpectItRuns(host);
        CleanUp(host);
    });
}

TEST_F(Deployments, TellOfEachImage)
{
    Play([&] {
        Host host(PortForHosts());
        for (const std::string& damaged : kWhole) {
            m_otherFiles = {{damaged, FileOf(damaged).substr(0, 1000)}};
            EXPECT_TRUE(Download(host, kWhole));
            EXPECT_NE(m_error, kNoErr);
            EXPECT_EQ(m_errors.size(), kWhole.size()) << damaged;
            EXPECT_NE(m_errors[damaged], kNoErr) << damaged;
        }
        // The host doesn't have the last unit.
        m_otherFiles.clear();
        host.Tell(kOpDownloadManifest, ManifestOf(kWhole));
        for (size_t sent = 0; sent < kWhole.size(); sent++) {
            (void)host.HearUntil(kOpRequestLinkObjImage);
            sent + 1 < kWhole.size() ? Send(host, kWhole[sent]) : host.Tell(kOpDownLoadImageError, "");
        }
        for (size_t sent = 0; sent + 1 < kWhole.size(); sent++) {
            const RTCommandHeader answer = host.Hear();
            EXPECT_EQ(answer.opCode, kOpDownLoadAck);
            EXPECT_EQ(answer.hostChannel, HostChannel(kWhole[sent]));
            EXPECT_NE(answer.error, kNoErr);
        }
        EXPECT_EQ(host.Hear().opCode, kOpDownloadManifestAck);
    });
}

TEST_F(Deployments, CanBeGivenUp)
{
    Play([&] {
        Host host(PortForHosts());
        for (const int32_t end : {kOpEndDeployment, kOpCleanUpTestSet, kOpBeginDeployment}) {
            host.Tell(kOpBeginDeployment, "");
            host.Tell(kOpDownloadManifest, ManifestOf(kWhole));
            (void)host.HearUntil(kOpRequestLinkObjImage);
            host.Tell(end, "");
            EXPECT_EQ(host.HearUntil(kOpDownloadManifestAck).error, kNoImageErr) << end;
            EXPECT_TRUE(Download(host, kWhole));
            EXPECT_EQ(m_error, kNoErr) << end;
            CleanUp(host);
        }
    });
}

// The first host disconnects before the end, and a client has opened one of its units. The next host sends that unit changed.
TEST_F(ShownDeployments, RunAsTheyWereSentLastWhoeverHasTheFormerOnes)
{
    for (const bool isViewer : {false, true})
        Play([&] {
            std::optional<RawViewer> viewer;
            {
                Host host(PortForHosts());
                m_wanted = 2, m_endsDeployments = false;
                EXPECT_TRUE(Download(host, kWhole));
                m_endsDeployments = true;
                if (isViewer)
                    (void)viewer.emplace(PortForViewers()).Show(kChanging);
                else
                    OnMainLoop([this] { (void)Open(kChanging); });
            }
            Host next(PortForHosts());
            m_wanted = 4;
            EXPECT_TRUE(Download(next, kWhole));
            EXPECT_EQ(m_error, kNoErr);
            ExpectItRuns(next, 12);
            CleanUp(next);
        });
}

// Clients have loaded units of the same names, and later a program that calls such a unit and isn't part of the deployment.
TEST_F(Deployments, ReplaceUnitsOfClientsOrFail)
{
    Place(kChanging.c_str());
    Place("draws.kq");
    Play([&] {
        Host host(PortForHosts());
        m_wanted = 4;
        OnMainLoop([this] { (void)Open(kChanging); });
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        ExpectItRuns(host, 12);
        CleanUp(host);
        OnMainLoop([this] { m_ref = Open("draws.kq"); });
        (void)ErrorsToldBy(host);
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_errors[kChanging], kOtherKQInMemoryErr);
        EXPECT_EQ(m_error, kOtherKQInMemoryErr);
        EXPECT_NE(ErrorsToldBy(host).find(kChanging), std::string::npos);
        OnMainLoop([this] { EXPECT_EQ(KQRefRelease(m_ref), kNoErr); });
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        ExpectItRuns(host, 12);
        CleanUp(host);
    });
}

// The host sends no signatures. A program from the engine's disk refers to the former unit in its diagram.
TEST_F(Deployments, DontTakeTheFormerUnitOfAnotherProgram)
{
    const std::string shared = "sum.kq";
    Place("burrows.kq");
    Place(shared.c_str());
    Play([&] {
        Host host(PortForHosts());
        OnMainLoop([this] { m_ref = Open("burrows.kq"); });
        CompileAgain(shared);
        EXPECT_TRUE(Download(host, {shared}));
        EXPECT_EQ(m_errors[shared], kOtherKQInMemoryErr);
        EXPECT_NE(ErrorsToldBy(host).find("burrows.kq uses"), std::string::npos);
        CleanUp(host);
    });
}

// The host closes no unit first, and clients may show or use the units that it replaces.
TEST_F(ShownDeployments, ReplaceWhatHasChanged)
{
    m_tellsSignatures = true;
    Play([&] {
        Host host(PortForHosts());
        int32_t there = 0;
        for (const int32_t wanted : {2, 4, 4, 2}) {
            m_wanted = wanted;
            EXPECT_TRUE(Download(host, kWhole));
            EXPECT_EQ(m_error, kNoErr);
            EXPECT_EQ(m_errors.empty(), wanted == there) << "the engine must ask for units only if they changed since the last download";
            there = wanted;
            ExpectItRuns(host, 3 * wanted);
            OnMainLoop([this] { (void)Open(kChanging); });
            (void)RawViewer(PortForViewers()).Show(kOther);
        }
        CleanUp(host);
    });
}

// The diagrams refer to other units, or back to the program itself.
TEST_F(ChangedDeployments, ComeWithWhatTheirDiagramsReferTo)
{
    const std::vector<std::string> lists[] = {{"leans.kq", "sum.kq", "tally.kq"}, {"foreman.kq", "worker.kq", "sum.kq"}};
    Play([&] {
        Host host(PortForHosts());
        for (const std::vector<std::string>& list : lists) {
            EXPECT_TRUE(Download(host, list));
            for (const bool runs : {false, true})
                for (size_t first = 0; first < list.size(); first++) {
                    if (runs)
                        Start(list[0], INT32_MAX);
                    std::for_each(list.begin() + ptrdiff_t(first), list.end(), [this](const std::string& unit) { CompileAgain(unit); });
                    EXPECT_TRUE(Download(host, list));
                    EXPECT_EQ(m_error, kNoErr) << list[first] << " of " << list[0] << runs;
                }
            CleanUp(host);
        }
    });
}

// The host deploys one of two programs that share a unit.
TEST_F(ChangedDeployments, LeaveTheFormerProgramIfAnotherOneNeedsIt)
{
    const std::string shared = "sum.kq";
    const std::vector<std::string> calls = {"foreman.kq", "worker.kq", shared}, refers = {"leans.kq", "tally.kq", shared};
    const std::vector<std::string> callsTwice = {"sumthrice.kq", "sumtwice.kq", shared};  // itself, and by another unit
    Play([&] {
        Host host(PortForHosts());
        for (const auto& [deployed, other] : {std::pair(calls, refers), {refers, calls}, {calls, callsTwice}}) {
            EXPECT_TRUE(Download(host, deployed));
            EXPECT_TRUE(Download(host, other));
            Start(deployed[0], INT32_MAX);
            for (const std::string& unit : deployed)
                CompileAgain(unit);
            (void)ErrorsToldBy(host);
            EXPECT_TRUE(Download(host, deployed));
            ExpectItStays(host, deployed[0], shared, other[0]);
            CleanUp(host);
        }
    });
}

// The host sends only a unit that refers back to the program.
TEST_F(ChangedDeployments, LeaveTheProgramThatTheyServe)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {"foreman.kq", "worker.kq", "sum.kq"}));
        CompileAgain("worker.kq");
        EXPECT_TRUE(Download(host, {"worker.kq"}));
        EXPECT_EQ(m_error, kOtherKQInMemoryErr);
        OnMainLoop([] { EXPECT_TRUE(FindKQByName("foreman.kq")); });
        CleanUp(host);
    });
}

// The program has opened a unit by its path, and calls it again and again.
TEST_F(ChangedDeployments, ComeWithWhatTheyHaveOpened)
{
    const std::vector<std::string> list = {"byref.kq", "tally.kq"};
    enum { kRounds = 1, kCount = 2 };
    const AutoDSHandle<LStrHandle> path(NewLStrFromStdString("/c/" + list[1]));
    Play([&] {
        Host host(PortForHosts());
        for (int32_t version = 0; version < 5; version++) {
            EXPECT_TRUE(Download(host, list));
            ASSERT_EQ(m_error, kNoErr) << version;
            OnMainLoop([&] { Set(FindKQByName(list[0]), kRounds, INT32_MAX); });
            Start(list[0], path.Get());
            Until([&] { return Get(FindKQByName(list[0]), kCount) > 0; });
            for (const std::string& unit : list)
                CompileAgain(unit);
        }
        CleanUp(host);
    });
}

// The program is in the middle of such a call. The engine waits for its end only after the closing, so it asks for the unchanged unit at once.
TEST_F(ChangedDeployments, ComeWithoutAWaitBetweenTheirImages)
{
    const std::vector<std::string> list = {"byref.kq", "toils.kq", "sum.kq"};
    const AutoDSHandle<LStrHandle> path(NewLStrFromStdString("/c/" + list[1]));
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, list));
        Start(list[0], path.Get());
        Until([&] { return IsHeldByOthers(FindKQByName(list[1])); });
        CompileAgain(list[0]);
        CompileAgain(list[1]);
        host.Tell(kOpDownloadManifest, ManifestOf(list, SignaturesOf(list)));
        for (const std::string& changed : {list[0], list[1]}) {
            (void)host.HearUntil(kOpRequestLinkObjImage);
            Send(host, changed);
        }
        host.Tell(kOpPing, "");
        int32_t next = 0;
        while (next != kOpRequestLinkObjImage && next != kOpPingAck)
            next = host.Hear().opCode;
        EXPECT_EQ(next, kOpRequestLinkObjImage);
        CleanUp(host);
    });
}

// The program has opened a unit by its path, and waits until that is ready to run.
TEST_F(ChangedDeployments, ComeWithWhatTheyAreJustOpening)
{
    const std::vector<std::string> list = {"opensbroods.kq", "broods.kq"};
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, list));
        host.Run(host.Attach(list[0], HostChannel(list[0])));
        WaitUntilItGetsReady(list[1]);
        for (const std::string& unit : list)
            CompileAgain(unit);
        EXPECT_TRUE(Download(host, list));
        EXPECT_EQ(m_error, kNoErr);
        CleanUp(host);
    });
}

// A unit was released while the main thread is in a call: the engine holds the unit, and would unload it only after that call.
TEST_F(ChangedDeployments, ReplaceWhatIsReleasedButStillLoaded)
{
    const std::vector<std::string> list = {"sum.kq", "leans.kq", "tally.kq"};
    std::optional<KQRefCloseBatchManager> released;
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, list));
        OnMainLoop([&] {
            released.emplace(true, true);
            EXPECT_TRUE(KQRefCloseBatchManager::CloseWasHandledByBatchInternal(FindKQByName(list[0]), true, kAnyBatch, true));
        });
        for (const std::string& unit : list)
            CompileAgain(unit);
        EXPECT_TRUE(Download(host, list));
        EXPECT_EQ(m_error, kNoErr);
        OnMainLoop([&] { released.reset(); });
        CleanUp(host);
    });
}

// The new program no longer calls a unit that refers to it. That unit goes, too, unless it runs by itself or a client has opened it.
TEST_F(ChangedDeployments, TakeAlongWhatOnlyTheyHaveUsed)
{
    const std::string program = "foreman.kq", former = "worker.kq", kept = "sum.kq";
    enum class Use { kNone, kRuns, kIsOpen };
    Play([&] {
        Host host(PortForHosts());
        for (const Use use : {Use::kNone, Use::kRuns, Use::kIsOpen}) {
            m_otherFiles.clear();
            EXPECT_TRUE(Download(host, {program, former, kept}));
            if (use == Use::kRuns)
                Start(former, 1);
            if (use == Use::kIsOpen)
                OnMainLoop([&] { m_ref = Open(former); });
            m_otherFiles[program] = FileOf("sumtwice.kq");
            CompileAgain(kept);
            EXPECT_TRUE(Download(host, {program, kept}));
            EXPECT_EQ(m_error, use == Use::kNone ? kNoErr : kOtherKQInMemoryErr) << int(use);
            OnMainLoop([&] {
                EXPECT_TRUE(FindKQByName(program)) << int(use);
                EXPECT_EQ(FindKQByName(former) != nullptr, use != Use::kNone) << int(use);
            });
            CleanUp(host);
        }
    });
}

// The diagram of the former program refers to a unit that calls what has changed. The new program does without that unit.
TEST_F(ChangedDeployments, TakeAlongWhatOnlyTheirDiagramsReferredTo)
{
    const std::string program = "leans.kq", former = "tally.kq", kept = "sum.kq";
    m_otherFiles[former] = FileOf("sumtwice.kq");
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {program, former, kept}));
        EXPECT_EQ(m_error, kNoErr);
        m_otherFiles[program] = FileOf("sumtwice.kq");
        CompileAgain(kept);
        EXPECT_TRUE(Download(host, {program, kept}));
        EXPECT_EQ(m_error, kNoErr);
        OnMainLoop([&] { EXPECT_FALSE(FindKQByName(former)); });
        CleanUp(host);
    });
}

// The engine asks for the changed unit first, and then the host breaks off.
TEST_F(ChangedDeployments, LeaveTheFormerProgramUntilAllHasCome)
{
    constexpr int32_t kDisconnects = 0;
    Play([&] {
        for (const int32_t end : {kDisconnects, int32_t(kOpEndDeployment), int32_t(kOpDownLoadImageError)}) {
            {
                Host host(PortForHosts());
                EXPECT_TRUE(Download(host, kWhole));
                EXPECT_EQ(m_error, kNoErr);
                CompileAgain(kChanging);
                EXPECT_FALSE(Download(host, kWhole, 1));
                if (end != kDisconnects) {
                    host.Tell(end, "");
                    EXPECT_EQ(host.HearUntil(kOpDownloadManifestAck).error, kNoImageErr);
                }
            }
            Host next(PortForHosts());
            ExpectItRuns(next);
            CleanUp(next);
        }
    });
}

// One deployment brings two programs, each with a list of its own. The host disconnects before it ends the deployment.
TEST_F(ChangedDeployments, StayOnceTheirHostHasHadTheAnswer)
{
    m_endsDeployments = false;
    Play([&] {
        for (const bool sendsSecond : {false, true}) {
            {
                Host host(PortForHosts());
                EXPECT_TRUE(Download(host, kWhole));
                EXPECT_EQ(m_error, kNoErr);
                if (sendsSecond) {
                    EXPECT_FALSE(Download(host, {"caller.kq", "endless.kq"}, 1));
                }
            }
            Host next(PortForHosts());
            ExpectItRuns(next);
            CleanUp(next);
        }
    });
}

// A host leaves its program running. A client looks at it, and the next host stops it.
TEST_F(ChangedDeployments, StayWhenTheNextHostStopsThem)
{
    const std::string program = "endless.kq";
    Play([&] {
        {
            Host host(PortForHosts());
            EXPECT_TRUE(Download(host, {program}));
            host.Run(host.Attach(program, HostChannel(program)));
        }
        Until([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        OnMainLoop([&] { EXPECT_EQ(KQRefRelease(Open(program)), kNoErr); });
        Host next(PortForHosts());
        Picture& running = next.Attach(program, HostChannel(program));
        next.Tell(kOpDoReset, "", HostChannel(program), running.channel);
        next.AwaitEnd(running);
        next.Update();
        OnMainLoop([&] { EXPECT_TRUE(FindKQByName(program)); });
        CleanUp(next);
    });
}

// A client has opened a unit, or its host has been away since. The next version of the program no longer calls that unit.
TEST_F(ChangedDeployments, LetGoOfWhatTheyNoLongerCall)
{
    const std::string program = "sumthrice.kq", former = "sumtwice.kq", kept = "sum.kq";
    Play([&] {
        for (const bool hasClient : {true, false}) {
            m_otherFiles.clear();
            std::optional<Host> host(PortForHosts());
            EXPECT_TRUE(Download(*host, {program, former, kept}));
            if (hasClient)
                OnMainLoop([&] { m_ref = Open(former); });
            else
                host.reset(), host.emplace(PortForHosts());
            m_otherFiles[program] = FileOf(former);
            EXPECT_TRUE(Download(*host, {program, kept}));
            EXPECT_EQ(m_error, kNoErr);
            if (hasClient)
                OnMainLoop([&] { EXPECT_EQ(KQRefRelease(m_ref), kNoErr); });
            CompileAgain(kept);
            EXPECT_TRUE(Download(*host, {program, kept}));
            EXPECT_EQ(m_error, kNoErr) << hasClient;
            CleanUp(*host);
        }
    });
}

// Two programs share a unit: one calls it, the other refers to it in its diagram. The host closes the first one, and a client has the unit open.
TEST_F(ChangedDeployments, KeepWhatADiagramRefersTo)
{
    const std::string shared = "sum.kq", caller = "sumtwice.kq", refers = "leans.kq";
    constexpr int32_t kCount = 3, kPause = 5;  // how often the shared unit was called; how long the program waits in between
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {caller, shared}));
        EXPECT_TRUE(Download(host, {refers, "tally.kq", shared}));
        OnMainLoop([&] { Set(FindKQByName(refers), kPause, 10); });
        Start(refers, INT32_MAX);
        int32_t calls = 0;
        const auto awaitCall = [&] {
            Until([&] { return !IsActive(FindKQByName(refers)) || Get(FindKQByName(shared), kCount) > calls; });
            OnMainLoop([&] {
                EXPECT_TRUE(IsActive(FindKQByName(refers)));
                calls = Get(FindKQByName(shared), kCount);
            });
        };
        awaitCall();
        OnMainLoop([&] { m_ref = Open(shared); });
        host.Tell(kOpCloseApp, "", HostChannel(caller), host.channels[caller]);
        EXPECT_EQ(host.HearUntil(kOpCloseAppAck).error, kNoErr);
        awaitCall();
        CleanUp(host);
    });
}

// A unit runs by itself, so no program that calls it can run at present. The host deploys such a program together with another one. They are
// refused only if something is missing.
TEST_F(ChangedDeployments, ComeWhileAUnitRunsByItself)
{
    const std::string other = "hello.kq", program = "employs.kq", callee = "caller.kq";
    const struct {
        std::string busy, calleesFile;
        std::vector<std::string> called;
        bool isSound = true;
    } cases[] = {
        {"endless.kq", "caller.kq", {"endless.kq"}},          // called by the program and by its callee
        {"deaf.kq", "spares.kq", {"endless.kq", "deaf.kq"}},  // only by the callee
        {"endless.kq", "spares.kq", {"endless.kq"}, false},   // the callee's own callee is missing
    };
    Play([&] {
        Host host(PortForHosts());
        for (const auto& c : cases) {
            EXPECT_TRUE(Download(host, {c.busy}));
            OnMainLoop([&] { EXPECT_EQ(ContextRunKQ(FindKQByName(c.busy), 0, false, 0), kNoErr); });
            m_otherFiles[callee] = FileOf(c.calleesFile);
            std::vector<std::string> list = {other, program, callee};
            list.insert(list.end(), c.called.begin(), c.called.end());
            EXPECT_TRUE(Download(host, list));
            EXPECT_EQ(m_error == kNoErr, c.isSound) << c.busy;
            OnMainLoop([&] {
                EXPECT_EQ(FindKQByName(other) && FindKQByName(program), c.isSound) << c.busy;
                LetEnd(FindKQByName(c.busy));
            });
            CleanUp(host);
        }
    });
}

// Two programs share units, and only one program has changed. The engine asks for that one alone, and the host keeps the shared units even if the
// program no longer calls them.
TEST_F(ChangedDeployments, LeaveWhatAnotherProgramShares)
{
    const std::string changed = "sumthrice.kq", other = "second.kq", shared = "sumtwice.kq", below = "sum.kq";
    m_otherFiles[other] = FileOf(changed);
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {other, shared, below}));
        EXPECT_TRUE(Download(host, {changed, shared, below}));
        for (const auto& list : {std::vector{changed, shared, below}, {changed}, {changed, other}}) {
            m_otherFiles[changed] = FileOf(list.size() == 3 ? changed : below);
            for (const bool again : {false, true}) {
                CompileAgain(changed);
                EXPECT_TRUE(Download(host, list));
                EXPECT_EQ(m_error, kNoErr);
                EXPECT_TRUE(m_errors.contains(changed) && !m_errors.contains(shared) && !m_errors.contains(below)) << list.size() << again;
            }
        }
        host.Tell(kOpDoResetCommand, "", HostChannel(shared), host.channels[shared]);
        host.Tell(kOpPing, "");
        int32_t answer = 0;
        while (answer != kOpDoResetCommandAck && answer != kOpPingAck)
            answer = host.Hear().opCode;
        EXPECT_EQ(answer, kOpDoResetCommandAck) << "the engine has let go of the host's unit";
        CleanUp(host);
    });
}

// A client has opened the same program from the disk, and releases it later.
TEST_F(ChangedDeployments, StayWhenAClientReleasesThem)
{
    for (const std::string& unit : kWhole)
        Place(unit.c_str());
    Play([&] {
        Host host(PortForHosts());
        OnMainLoop([&] { m_ref = Open(kProgram); });
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        OnMainLoop([&] { EXPECT_EQ(KQRefRelease(m_ref), kNoErr); });
        ExpectItRuns(host);
        CleanUp(host);
    });
}

// The main thread waits until the former version is ready to run, and can't unload it before.
TEST_F(Deployments, ReplaceWhatGetsReady)
{
    const std::vector<std::string> whole = {"callsbroods.kq", "broods.kq"};
    m_tellsSignatures = true;
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, whole));
        host.Run(host.Attach(whole[0], HostChannel(whole[0])));
        WaitUntilItGetsReady(whole[1]);
        m_otherFiles = {{whole[1], FileOf("broodclones.kq")}};
        EXPECT_TRUE(Download(host, whole));
        EXPECT_EQ(m_error, kNoErr);
        OnMainLoop([&] { EXPECT_TRUE(FindKQByName(whole[0]) && FindKQByName(whole[1])->IsReentrant()); });
        CleanUp(host);
    });
}

// The program keeps running while the host sends the same one, but is replaced by a different one.
TEST_F(DeploymentsOverAProgram, ReplaceIt)
{
    const std::string program = "endless.kq";
    Place(program.c_str());
    m_tellsSignatures = true;
    ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(false), kNoErr);
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {program}));
        EXPECT_EQ(m_error, kNoErr);
        OnMainLoop([&] { EXPECT_TRUE(IsActive(FindKQByName(program))); });
        m_otherFiles = {{program, FileOf("counts.kq")}};
        EXPECT_TRUE(Download(host, {program}));
        EXPECT_EQ(m_error, kNoErr);
        OnMainLoop([&] { EXPECT_FALSE(IsActive(FindKQByName(program))); });
        CleanUp(host);
    });
}

// The engine stops the unit to replace it, but the unit ends too late. Once it has ended, the next deployment finds nothing of it.
TEST_F(Deployments, NameWhatCantBeReplacedYet)
{
    const std::string late = "deaf.kq";
    m_tellsSignatures = true;
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {late}));
        ASSERT_EQ(m_error, kNoErr);
        DataSpace* running = nullptr;
        OnMainLoop([&] {
            running = FindKQByName(late)->m_execution.dataBlock;
            EXPECT_EQ(ContextRunKQ(FindKQByName(late), 0, false, 0), kNoErr);
        });
        Until([&] { return Get(running->Header()->unit, 0) > 0; });
        (void)ErrorsToldBy(host);
        m_otherFiles = {{late, FileOf("counts.kq")}};
        {
            const std::jthread patience = LoseIn(running);
            EXPECT_TRUE(Download(host, {late}));
        }
        EXPECT_EQ(m_error, kWrongStateErr);
        EXPECT_NE(ErrorsToldBy(host).find(late + " can't be replaced yet"), std::string::npos);
        OnMainLoop([&] { LetEnd(FindKQByName(late)); });
        Until([=] { return !IsBeingReset(running); });
        m_tellsSignatures = false;
        EXPECT_TRUE(Download(host, {late}));
        EXPECT_EQ(m_error, kNoErr);
        EXPECT_EQ(m_errors.size(), 1u);
        CleanUp(host);
    });
}

// Otherwise the next deployment would take this image for its own.
TEST_F(Deployments, TakeNoImageOfAnotherName)
{
    Play([&] {
        Host host(PortForHosts());
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpDownloadManifest, ManifestOf({"counts.kq"}));
        (void)host.HearUntil(kOpRequestLinkObjImage);
        host.Tell(kOpDownLoadImage, UnitImage(kChanging, FileOf("quadruples.kq")), 77);
        EXPECT_EQ(host.HearUntil(kOpDownLoadAck).error, kNoCodeLoadedErr);
        EXPECT_NE(host.HearUntil(kOpDownloadManifestAck).error, kNoErr);
        host.Tell(kOpEndDeployment, "");
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        ExpectItRuns(host);
        CleanUp(host);
    });
}

// A host closes a unit, with or without the program that calls it, while the unit also runs by itself and doesn't end when it is
// stopped. Once it has ended, a client's reference must not keep it loaded.
TEST_F(Deployments, FindNothingOfWhatEndedLate)
{
    const std::string program = "spares.kq", late = "deaf.kq";
    const std::vector<std::string> sets[] = {{late, program}, {late}};
    Play([&] {
        Host host(PortForHosts());
        for (const std::vector<std::string>& all : sets) {
            EXPECT_TRUE(Download(host, {all.rbegin(), all.rend()}));
            ASSERT_EQ(m_error, kNoErr);
            DataSpace* running = nullptr;
            uint32_t ref = 0;
            OnMainLoop([&] {
                EXPECT_EQ(KQRefGetByName(kLocalAppRef, QualifiedName(late), {.options = kKQRefTrusted}, &ref), kNoErr);
                Gexon* const unit = FindKQByName(late);
                running = unit->m_execution.dataBlock;
                EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
            });
            Until([&] { return Get(running->Header()->unit, 0) > 0; });
            for (const std::string& closed : all)
                host.Tell(kOpCloseInstrument, "", HostChannel(closed), host.channels[closed]);
            host.Tell(kOpPing, "");
            {
                const std::jthread patience = LoseIn(running);
                (void)host.HearUntil(kOpPingAck);
            }
            OnMainLoop([&] {
                ASSERT_TRUE(FindKQByName(late));
                LetEnd(FindKQByName(late));
            });
            Until([=] { return !IsBeingReset(running); });
            host.Tell(kOpBeginDeployment, "");
            host.Tell(kOpEndDeployment, "");
            host.Tell(kOpPing, "");
            (void)host.HearUntil(kOpPingAck);
            OnMainLoop([&] {
                EXPECT_FALSE(FindKQByName(late)) << all.size();
                EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr);
            });
            CleanUp(host);
        }
    });
}

// The unit has been stopped just before it is closed, and ends in time.
TEST_F(Deployments, CloseWhatIsAboutToEnd)
{
    Play([&] {
        const std::string program = "spares.kq", stopped = "deaf.kq";
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {program, stopped}));
        ASSERT_EQ(m_error, kNoErr);
        Gexon* unit = nullptr;
        uint32_t ref = 0;
        OnMainLoop([&] {
            unit = FindKQByName(stopped);
            EXPECT_EQ(KQRefGetByName(kLocalAppRef, QualifiedName(stopped), {.options = kKQRefTrusted}, &ref), kNoErr);
            EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        });
        Until([&] { return Get(unit, 0) > 0; });
        OnMainLoop([&] { (void)ContextResetKQ(unit->m_execution.dataBlock, 0); });
        for (const std::string& closed : {stopped, program})
            host.Tell(kOpCloseInstrument, "", HostChannel(closed), host.channels[closed]);
        std::atomic<Presence> caller = Presence::kThere;
        while (caller != Presence::kGone) {
            caller = Presence::kUnknown;
            EXPECT_EQ(PostWork<Look>({}, &program, &caller), kNoErr);
            caller.wait(Presence::kUnknown);
        }
        LetEnd(unit);
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
        OnMainLoop([&] {
            EXPECT_FALSE(FindKQByName(stopped));
            EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr);
        });
        CleanUp(host);
    });
}

TEST_F(Deployments, SayWhichUnitDoesntFit)
{
    Play([&] {
        Host host(PortForHosts());
        m_otherFiles = {{kOther, FileOf("hello.kq")}};
        (void)ErrorsToldBy(host);
        m_lines.Take();
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kTopLevelBadErr);
        const std::string reason = "watched.kq was compiled for other terminals of triples.kq";
        EXPECT_NE(ErrorsToldBy(host).find(reason), std::string::npos);
        EXPECT_NE(Lines().find(reason), std::string::npos);
    });
}

// The program can't run at present, because a unit that it calls runs by itself. The host sends the same program again.
TEST_F(Deployments, KeepAProgramOfWhichAUnitRunsByItself)
{
    Play([&] {
        const std::string program = "caller.kq", called = "endless.kq";
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {program, called}));
        ASSERT_EQ(m_error, kNoErr);
        OnMainLoop([&] { EXPECT_EQ(ContextRunKQ(FindKQByName(called), 0, false, 0), kNoErr); });
        EXPECT_TRUE(Download(host, {program, called}));
        EXPECT_EQ(m_error, kNoErr);
        OnMainLoop([&] {
            EXPECT_TRUE(FindKQByName(program));
            (void)ContextResetKQ(FindKQByName(called)->m_execution.dataBlock, 0);
        });
        Until([&] { return !IsActive(FindKQByName(called)); });
        OnMainLoop([&] { EXPECT_EQ(ContextRunKQ(FindKQByName(program), 0, false, 0), kNoErr); });
        CleanUp(host);
    });
}

// The program still calls a unit that its host has closed.
TEST_F(ShownDeployments, StayAsLongAsSomebodyCallsThem)
{
    Play([&] {
        Host host(PortForHosts());
        m_wanted = 4;
        EXPECT_TRUE(Download(host, kWhole));
        RawViewer viewer(PortForViewers());
        const uint32_t shown = viewer.Show(kChanging);
        Close(host, kChanging);
        viewer.Say(shown, kFPKQInfoRequest);
        EXPECT_EQ(viewer.HearUntil(kFPKQInfo).opCode, kFPKQInfo);
        Close(host, kProgram);
        EXPECT_EQ(viewer.HearUntil(kFPKQClosed).opCode, kFPKQClosed);
        m_wanted = 2;
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        ExpectItRuns(host);
        CleanUp(host);
    });
}

// The engine notes closed units that remain for their callers, and reads all notes at each closing, so each unit may have only one.
TEST_F(Deployments, AreNotedOnceHoweverOftenTheyAreClosed)
{
    constexpr int32_t kTimes = 1000, kSmallestNote = 8;
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, kWhole));
        OnMainLoop([] {
            auto* const closed = static_cast<DownLoadableLinkObj*>(FindKQByName(kChanging)->m_linkObj);
            const auto memoryAfter = [=](int32_t times) {
                while (times-- > 0)
                    CloseOnceItEnds(closed);
                RTMemStats memory{};
                EXPECT_EQ(GetRTMemStats(&memory), 0);
                return memory.allocated;
            };
            const uint32_t before = memoryAfter(1);
            EXPECT_LT(int32_t(memoryAfter(kTimes) - before), kTimes * kSmallestNote);
        });
        CleanUp(host);
    });
}

// A host has closed a unit that another one calls, opened it again, and disconnected. The next host closes only the caller.
TEST_F(Deployments, StayOnceTheirHostHasOpenedThemAgain)
{
    Play([&] {
        {
            Host host(PortForHosts());
            EXPECT_TRUE(Download(host, kWhole));
            host.Tell(kOpCloseInstrument, "", HostChannel(kChanging), host.channels[kChanging]);
            (void)host.Attach(kChanging, HostChannel(kChanging));
        }
        Host next(PortForHosts());
        const uint32_t program = next.Attach(kProgram, HostChannel(kProgram)).channel;
        next.Tell(kOpCloseInstrument, "", HostChannel(kProgram), program);
        next.Tell(kOpPing, "");
        (void)next.HearUntil(kOpPingAck);
        OnMainLoop([] { EXPECT_TRUE(FindKQByName(kChanging)); });
        CleanUp(next);
    });
}

// What the first host has sent is removed, as it didn't send all. But a client still runs a part of it.
TEST_F(CutDeployments, LetOtherHostsInWhileTheyAreRemoved)
{
    const TimeLimit limit;
    Play([&] {
        Gexon* const running = CutOneThatRuns({});
        { const Host next(PortForHosts()); }
        Host last(PortForHosts());
        EXPECT_TRUE(Download(last, {kOther}));
        LetEnd(running);
        Until([] { return !IsResetInProgress(); });
        OnMainLoop([] { EXPECT_TRUE(FindKQByName(kOther)); });
        CleanUp(last);
    });
}

TEST_F(CutDeployments, AreRemovedAlsoIfTheNextIsCutMeanwhile)
{
    const TimeLimit limit;
    Play([&] {
        Gexon* const running = CutOneThatRuns({});
        std::optional<Host> next(PortForHosts());
        EXPECT_TRUE(Download(*next, {kOther}));
        LetEnd(running);
        Until([] { return !IsResetInProgress() && !FindKQByName(kDeaf); });
        OnMainLoop([] { EXPECT_TRUE(FindKQByName(kOther)); });
        next.reset();
        Until([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        OnMainLoop([] { EXPECT_FALSE(FindKQByName(kOther)); });
    });
}

// The next host has another version of a unit.
TEST_F(CutDeployments, LeaveNothingToTheNext)
{
    const TimeLimit limit;
    Play([&] {
        m_wanted = 4;
        Gexon* const running = CutOneThatRuns(kWhole);
        m_wanted = 2;
        m_endsDeployments = true;
        Host next(PortForHosts());
        EXPECT_TRUE(Download(next, kWhole));
        EXPECT_EQ(m_errors.size(), kWhole.size()) << "each must be sent again";
        LetEnd(running);
        Until([] { return !IsResetInProgress() && !FindKQByName(kDeaf); });
        ExpectItRuns(next);
        CleanUp(next);
    });
}

// The program can't run at present, because a unit that it calls runs by itself.
TEST_F(ShownDeployments, StayWhenAViewerIsRefused)
{
    Play([&] {
        const std::string program = "spares.kq", called = "deaf.kq";
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {program, called}));
        ASSERT_EQ(m_error, kNoErr);
        OnMainLoop([&] { EXPECT_EQ(ContextRunKQ(FindKQByName(called), 0, false, 0), kNoErr); });
        RawViewer viewer(PortForViewers());
        viewer.Say(0, kFPClientKQRequest, char(program.size()) + program);
        EXPECT_EQ(viewer.HearUntil(kFPKQRefused).opCode, kFPKQRefused);
        OnMainLoop([&] {
            EXPECT_TRUE(FindKQByName(program));
            LetEnd(FindKQByName(called));
        });
        CleanUp(host);
    });
}
