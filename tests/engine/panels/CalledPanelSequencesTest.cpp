// A unit calls another one, whose panel opens at the client that operates the caller's panel. That client shows it, refuses it, closes it or
// disconnects, other clients come and go, and memory runs short for a moment. Each run must end, and all clients must see its result.
#include "engine/support/PanelClients.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "support/FailingMemory.h"
#include "support/FailingPrograms.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include <deque>

namespace {

// Plays random sequences in which up to three viewers come, go and run a unit that calls another
// one, and checks that each run ends and each viewer shows the unit's result. A Viewer answers the
// engine's questions about the called panel while it waits for some other message, so the engine
// moves on only as long as the viewers are listened to. AwaitAll therefore alternates between a
// condition and ListenToAll, which also removes the viewers that were disconnected or want to go.
// Begin must come before the steps, and End after them, because the unit is kept loaded in
// between.
enum Terminal : uint32_t { kLast, kSquare };  // terminals of draws.unit

class Viewer {
public:
    // Connects and opens the unit. Each message is awaited before the next step, because the
    // reference in the download message is needed for all that follows. The name is preceded by
    // its length: octal 10 is 8, the number of characters in "draws.kq". The engine runs within
    // runUntil while this client waits.
    Viewer(Sequence* random, PanelClient::RunUntil runUntil)
        : m_random(random), m_peer(PortForViewers(), std::move(runUntil))
    {
        EXPECT_EQ(m_peer.AskIn(), kNoErr);
        m_peer.Say(kFPClientKQRequest, "\10draws.kq");
        m_ref = Await(kFPKQDownload).serverRef;
        m_peer.SayOf(m_ref, kFPClientDownloadKQAck);
        (void)Await(kFPKQState);
    }
    void TakeControl()
    {
        Say(kFPRequestControl);
        EXPECT_EQ(Await(kFPControlGranted).args[0], 2u);
    }
    void Say(int32_t opCode, const std::string& data = "", std::array<uint32_t, 7> args = {}) { m_peer.SayOf(m_ref, opCode, data, args); }
    void Listen()
    {
        // The reply serves as a mark: whatever the engine has sent before it has been handled by
        // Await when this returns, so the square is up to date.
        m_peer.Say(kFPPing);
        (void)Await(kFPPingReply);
    }

    // Returns false if the engine has disconnected this client.
    template <class Talk> static bool IsHeard(Talk talk)
    {
        try {
            talk();
            return true;
        } catch (const std::exception&) {
            return false;
        }
    }

    double square = 0;         // the value that this client shows
    bool wantsToGo = false;    // the client disconnects after a question from the engine

private:
    // Returns the next message of the given kind and deals with all others on the way. Values
    // count only if they belong to this client's own panel and to kSquare, so those of the called
    // panel are passed over.
    FPHeader Await(int32_t opCode)
    {
        while (true) {
            const PanelClient::Message message = m_peer.HearOfUnits();
            const FPHeader& header = message.header;
            if (header.opCode == kFPControlValue && header.serverRef == m_ref && header.args[0] == kSquare)
                std::memcpy(&square, message.data.data() + 12 * header.args[2], sizeof square);
            else if (header.opCode == kFPOpenSubKQ)
                TakePanel(header);
            else if (header.opCode == kFPCloseSubKQ)
                m_peer.Say(kFPSubKQDone, "", {header.args[0]});
            if (header.opCode == opCode)
                return header;
        }
    }
    // Of six equally likely draws one refuses, one vanishes, one takes the panel and closes it,
    // and three just take it.
    void TakePanel(const FPHeader& called)
    {
        switch (m_random->Below(6)) {
        case 0:
            m_random->Note("the controlling client refuses the called panel");
            return m_peer.SayOf(called.serverRef, kFPCloseKQ);
        case 1:
            m_random->Note("the controlling client vanishes");
            // Only notes the wish. This runs inside the viewer's own Await, so destroying the
            // viewer here would pull the object away from under its method; ListenToAll does it
            // later.
            wantsToGo = true;
            return;
        case 2:
            m_random->Note("the controlling client takes the called panel and closes it at once");
            m_peer.SayOf(called.serverRef, kFPClientDownloadKQAckWithRef, "", {called.args[0]});
            return m_peer.SayOf(called.serverRef, kFPCloseKQ);
        default:
            m_random->Note("the controlling client takes the called panel");
            m_peer.SayOf(called.serverRef, kFPClientDownloadKQAckWithRef, "", {called.args[0]});
        }
    }

    Sequence* const m_random;
    PanelClient m_peer;
    uint32_t m_ref = 0;
};

class CalledPanelSequences : public PanelClientsOfTheEngine {
protected:
    CalledPanelSequences() : PanelClientsOfTheEngine(kNobodyIsTooSlow) {}

    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/doubles.kq", std::filesystem::path(RootFolder()) / "c/doubles.kq",
                                   std::filesystem::copy_options::overwrite_existing);  // the file is there already when the test is repeated
    }
    void Begin(Sequence& random)
    {
        m_random = &random;
        m_unit = Load("draws.kq");
        // Keeps the unit loaded while no viewer has it open, since m_unit is a plain pointer that
        // all steps use.
        m_unit->SetPurgeability(false);
    }
    void End()
    {
        // Points to one of the viewers that the next line destroys.
        m_controller = nullptr;
        m_viewers.clear();
        RunUntil([] { return AllFPConnections().empty(); });
        m_unit->SetPurgeability(true);
        if (const auto unit = Find("/c/draws.kq"))
            RemoveUnit(unit);
        EXPECT_FALSE(Find("/c/doubles.kq")) << "the called unit is still loaded";
    }
    void Step()
    {
        // Of ten draws two bring a client, one sends one away and seven run the unit. If the
        // chosen client doesn't exist, Go does nothing.
        const uint32_t which = m_random->Below(10);
        if (which < 2)
            Come();
        else if (which == 2)
            Go(m_random->Below(3));
        else
            Run();
    }
    // The short run of this test leaves out some allocations.
    void RunWithEachAllocationFailing()
    {
        // Lets 0, 7, 14 and so on allocations succeed before one fails, or 0, 1, 2 in a soak. The
        // loop ends with the first run that needs no more allocations than may succeed. A client
        // lost in one round is replaced in the next, and control is taken again.
        for (int32_t succeeding = 0; !HasFailure(); succeeding += SoakTime() ? 1 : 7) {
            if (m_viewers.empty())
                Come();
            if (!m_controller)
                (m_controller = m_viewers[0].get())->TakeControl();
            if (!RunWithoutMemory(2, succeeding))
                return;
        }
    }

private:
    void Come()
    {
        if (m_viewers.size() == 3)
            return;
        m_random->Note("a client connects");
        m_viewers.push_back(std::make_unique<Viewer>(m_random, [this](const std::function<bool()>& done) { RunTheEngine(done); }));
    }
    void Go(uint32_t which)
    {
        if (which >= m_viewers.size())
            return;
        m_random->Note("a client disconnects");
        if (m_viewers[which].get() == m_controller)
            m_controller = nullptr;
        m_viewers.erase(m_viewers.begin() + which);
        // Waits until the engine has noticed too, so that later steps don't count on a connection
        // that is already gone.
        RunUntil([this] { return AllFPConnections().size() == m_viewers.size(); });
    }
    void Run()
    {
        const uint32_t last = 1 + m_random->Below(4);
        if (!m_controller && !m_viewers.empty() && m_random->OneIn(2))
            (m_controller = m_viewers[m_random->Below(uint32_t(m_viewers.size()))].get())->TakeControl();
        m_random->Note((m_controller ? "client runs it to " : "program runs it to ") + std::to_string(last));
        // The inner draw gives an exponent from 0 to 9, so up to 511 allocations succeed, with
        // small numbers being far more frequent than in an even draw.
        if (m_controller && m_random->OneIn(3))
            return void(RunWithoutMemory(last, int32_t(m_random->Below(1u << m_random->Below(10)))));
        const FailingPrograms noMemory(*m_random);
        Start(last);
        if (m_random->OneIn(4))
            Come();
        AwaitAll([this] { return !IsActive(m_unit); }, "the run doesn't end");
        // Without a failure the result must be right, such as 9 for 3. After one, the unit's own
        // value is taken as it is, and the clients only have to agree with it.
        const double square = FailingPrograms::HaveFailed() ? Get<double>(m_unit, kSquare) : last * last;  // the run may have ended with an error
        EXPECT_EQ(Get<double>(m_unit, kSquare), square);
        AwaitAll([=, this] { return std::ranges::all_of(m_viewers, [=](const auto& viewer) { return viewer->square == square; }); },
                 "a client doesn't show the result");
    }
    void Start(uint32_t last)
    {
        if (m_controller) {
            m_controller->Say(kFPSetControlValues, Word(last), {kLast, 4});
            m_controller->Say(kFPRun);
            // Makes sure that the engine has dealt with the request to run. Otherwise the unit
            // might not be active yet, and the caller would take the run for finished.
            m_controller->Listen();
        } else {
            Set(m_unit, kLast, last);
            EXPECT_EQ(ContextRunKQ(m_unit, 0, false, 0), kNoErr);
        }
    }
    // One allocation of the main loop fails. The run may not begin, and a client that can't be notified is disconnected. False: none failed.
    bool RunWithoutMemory(uint32_t last, int32_t succeeding)
    {
        m_random->Note("(without memory after " + std::to_string(succeeding) + ")");
        m_succeeding = succeeding;
        // Needs a controller. The client may be cut off while it asks, which only marks it here,
        // as m_controller is still in use.
        m_controller->wantsToGo |= !m_controller->IsHeard([&] { Start(last); });
        AwaitAll([this] { return !IsActive(m_unit); }, "the run doesn't end without memory");
        // A negative number means that the allowance was used up and an allocation has failed.
        // Setting -1 again lets the following steps have memory.
        const bool hasFailed = std::exchange(m_succeeding, -1) < 0;
        ListenToAll();
        const auto square = Get<double>(m_unit, kSquare);
        AwaitAll([=, this] { return std::ranges::all_of(m_viewers, [=](const auto& viewer) { return viewer->square == square; }); },
                 "a client doesn't show the result of a run without memory");
        return hasFailed;
    }
    // Returns as soon as the condition holds. If that takes too long, it reports a failure and
    // stops the run, so that the test can still clean up.
    template <class Condition> void AwaitAll(Condition isSo, const char* elseSay)
    {
        for (LongWait wait; !isSo();) {
            if (!wait.GoesOn()) {
                ADD_FAILURE() << elseSay;
                return (void)ContextResetKQ(m_unit->m_execution.DataBlock(), 1);
            }
            ListenToAll();
            // Without viewers nobody's waiting drives the engine, so it is moved on here.
            if (m_viewers.empty())
                RunIdleStep(true);
        }
    }
    void ListenToAll()
    {
        // The right side of the assignment is evaluated first, so a wish to go that arises while
        // listening is kept as well.
        for (const auto& viewer : m_viewers)
            viewer->wantsToGo |= !viewer->IsHeard([&] { viewer->Listen(); });
        // Viewers are removed in a second loop because Go erases from the deque that the first one
        // walks through. Going backwards leaves the indices still to be visited unchanged.
        for (uint32_t i = uint32_t(m_viewers.size()); i-- > 0;)
            if (m_viewers[i]->wantsToGo)
                Go(i);
    }

    Sequence* m_random = nullptr;
    Gexon* m_unit = nullptr;
    std::deque<std::unique_ptr<Viewer>> m_viewers;
    // Points into m_viewers, or is null while nobody controls the panel; it has to be cleared
    // before its viewer is destroyed.
    Viewer* m_controller = nullptr;
};

}  // namespace

TEST_F(CalledPanelSequences, LetEachRunComeToItsEnd)
{
    uint32_t handles = 0;  // after the first sequence, which makes objects that remain
    RunSequences(3, [&](Sequence& random) {
        Begin(random);
        for (int32_t steps = 20; steps > 0 && !HasFailure(); steps--)
            Step();
        End();
        // Sets the mark once, after the first sequence. Later sequences may exceed it by 20
        // handles in all.
        handles = handles ? handles : HandlesInUse();
    });
    EXPECT_LE(HandlesInUse(), handles + 20) << "the closed panels have left handles behind";
}

TEST_F(CalledPanelSequences, LetRunsEndWhicheverAllocationFails)
{
    Sequence random(1);
    Begin(random);
    RunWithEachAllocationFailing();
    EXPECT_FALSE(HasFailure()) << random.Operations();
    End();
}
