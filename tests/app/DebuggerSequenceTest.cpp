// Somebody debugs programs at random: each node where they stop, and all that is marked, is what a small model says.
#include "PanelClients.h"
#include "app/DebuggingHost.h"
#include "context/ContextHelpers.h"
#include "context/ContextImports.h"
#include "context/ContextIterators.h"
#include "headless/interfaces/IDebugger.h"
#include "panels/connection/RDListener.h"
#include "support/Sequences.h"
#include "units/testset/TestSet.h"
#include <array>
#include <optional>
#include <set>

namespace {

// The first set pauses a unit before a node runs. Marks of the second, found once the node has
// run, become kNodePauseLater instead. So a kNodeBreak holds before its node, and a
// kNodeSignalBreak behind it.
constexpr uint8_t kPausesBefore = kNodeTempBreak | kNodeBreak | kNodePauseLater, kPutOff = kNodeTempBreak | kNodeSignalBreak | kNodePause;
constexpr uint8_t kPeoplesMarks = kNodeStep | kNodeHilite | kBreakPoints;
// Node numbers index the marks directly, so kMostNodes must exceed the highest number in the table
// of SetUp, which is 5.
constexpr int32_t kMostNodes = 8, kNobody = -1;

struct Node {
    int32_t number, callee = kNobody;
};
struct WatchedUnit {
    std::string name;
    // Ascending and not empty: Count() takes the last one for the highest, and the walk enters a
    // unit at the first.
    std::vector<Node> nodes;
    Gexon* gexon = nullptr;
    Picture* picture = nullptr;
    // What the model believes.
    std::array<uint8_t, kMostNodes> marks{};
    std::set<int32_t> stepsInto{};  // calls whose unit stops next time as it begins
    uint32_t flags = 0;

    // One more than the highest number, as a bound for loops: nodes 2, 3 and 4 give 5.
    int32_t Count() const { return nodes.back().number + 1; }
    bool Is(uint32_t bits) const { return (flags & bits) == bits; }
    void MarkAll(uint8_t which, bool on)
    {
        for (int32_t node = 1; node < Count(); node++)
            marks[size_t(node)] = on ? marks[size_t(node)] | which : marks[size_t(node)] & ~which;
    }
};

// A program as a person knows it: its nodes in their order, those of the units that it calls among them.
class Walk {
public:
    struct Place {
        int32_t unit = kNobody, node = 0, callerUnit = kNobody, callerNode = 0;
        bool operator==(const Place&) const = default;
    };

    // The whole run is listed beforehand, but marks are read as the walk goes on, so what is
    // marked during a stop counts for the rest of the run. The units must outlive the walk.
    Walk(std::vector<WatchedUnit>& units, int32_t program) : m_units(units) { List(program, kNobody, 0); }

    // Where it is held next; none: it ends.
    std::optional<Place> GoOn()
    {
        // A node can hold twice in a row: with a highlight and a signal break it is first shown,
        // and then, by this line, paused at. The place is taken out as it is read, so that this
        // happens once.
        if (const auto left = std::exchange(m_left, std::nullopt); left && Marks(*left) & kNodePauseLater)
            return StopBefore(*left);
        while (m_at < m_steps.size()) {
            const Step& step = m_steps[m_at++];
            bool stops = false;
            switch (step.stage) {
            case kEnters: Enter(step.place); break;
            case kBefore: stops = IsHeldBefore(step.place); break;
            case kBehind: stops = IsHeldBehind(step.place); break;
            }
            if (stops)
                return step.stage == kBefore ? StopBefore(step.place) : step.place;
            // Behind a node without highlight, a pause that was put off takes effect at once,
            // before the next node is looked at.
            if (step.stage == kBehind && Marks(step.place) & kNodePauseLater) {
                m_left = std::nullopt;
                return StopBefore(step.place);
            }
        }
        return std::nullopt;
    }
    bool Calls(const Place& place) const
    {
        return std::ranges::any_of(m_units[size_t(place.unit)].nodes, [&](const Node& node) { return node.number == place.node && node.callee != kNobody; });
    }

private:
    // A unit gives kEnters once, then kBefore and kBehind for each node; the steps of a callee lie
    // between the two of the node that calls it.
    enum Stage { kEnters, kBefore, kBehind };
    struct Step {
        Place place;
        Stage stage;
    };

    // The recursion ends because no unit in the table calls itself, directly or through others.
    // For watched.kq alone it lists 13 steps: 1 to enter, 2 for each of its 3 nodes, and 3 for
    // each of the 2 units it calls.
    void List(int32_t unit, int32_t callerUnit, int32_t callerNode)
    {
        m_steps.push_back({{unit, m_units[size_t(unit)].nodes.front().number, callerUnit, callerNode}, kEnters});
        for (const Node& node : m_units[size_t(unit)].nodes) {
            const Place place{unit, node.number, callerUnit, callerNode};
            m_steps.push_back({place, kBefore});
            if (node.callee != kNobody)
                List(node.callee, unit, node.number);
            m_steps.push_back({place, kBehind});
        }
    }
    uint8_t& Marks(const Place& place) { return m_units[size_t(place.unit)].marks[size_t(place.node)]; }

    void Enter(const Place& first)
    {
        // erase gives 1 if there was a request, and uses it up. The mark put on the first node is
        // met by the very next step, kBefore of that node, where StopBefore clears it.
        if (first.callerUnit != kNobody && m_units[size_t(first.callerUnit)].stepsInto.erase(first.callerNode))
            Marks(first) |= kNodeTempBreak;
    }
    bool IsHeldBefore(const Place& place) { return Marks(place) & (kPausesBefore | kNodeStep | kNodeHilite); }
    // Who stops at a breakpoint pauses, and who pauses or steps stops at each node from then on.
    Place StopBefore(const Place& place)
    {
        WatchedUnit& unit = m_units[size_t(place.unit)];
        uint8_t& marks = Marks(place);
        const bool breaks = marks & kPausesBefore;
        if (!breaks && !(marks & kNodeStep))
            return place;  // it is only shown
        // These work once, while kNodeBreak stays and holds again in the next run.
        marks &= ~(kNodeTempBreak | kNodePause | kNodePauseLater);
        unit.flags |= breaks ? kDebugPaused | kDebugStepping : kDebugStepping;
        // This makes the unit stop at its next node, where IsHeldBefore finds kNodeStep. Units
        // that it calls have marks of their own, which don't change here.
        unit.MarkAll(kNodeStep, true);
        return place;
    }
    bool IsHeldBehind(const Place& place)
    {
        uint8_t& marks = Marks(place);
        // The node has run, so a pause can't come before it any more. After stepping out of
        // doubles.kq, node 3 of watched.kq has kNodeTempBreak; that becomes kNodePauseLater, and
        // GoOn pauses at node 3. A signal break isn't cleared, so it works each time.
        if (marks & kPutOff)
            marks = (marks & ~(kNodeTempBreak | kNodePause)) | kNodePauseLater;
        if (!(marks & kNodeHilite))
            return false;
        m_left = place;
        return true;
    }

    std::vector<WatchedUnit>& m_units;
    std::vector<Step> m_steps;
    size_t m_at = 0;
    std::optional<Place> m_left;  // it was held behind this node
};

// Who debugs a built application by the listener's port. He gets all units at once.
class RemoteDebugger : public Watcher {
public:
    explicit RemoteDebugger(const SocketClient::RunUntil& runUntil) : m_client(GetMyComputerJQContext()->RemoteDebug()->GetState()->Port(), runUntil)
    {
        m_client.Say(kFPConnectRequest, "\4Otto", {0x10008000, 0, 17});
        EXPECT_EQ(HearUntil(m_client, kFPConnectReply).header.error, kNoErr);
        m_client.Say(kFPDbgKQsRequest);
        for (FPHeader header{}; header.opCode != kFPMainKQDone;) {
            header = m_client.HearOfUnits().header;
            if (header.opCode == kFPKQDownload)
                m_client.SayOf(header.serverRef, kFPClientDownloadKQAck);
            else if (header.opCode == kFPSubKQIdentity)
                m_client.SayOf(header.serverRef, kFPClientDownloadMainKQAck);
        }
    }

    // Nothing is sent: the engine runs in this process, so the picture is made from its own data.
    // A unit of that name must be in the test set.
    Picture& Attach(const std::string& unit, uint32_t) override
    {
        const Gexon* attached = nullptr;
        for (TestSetIterator units(GetMyComputerJQContext()); units; ++units)
            if ((*units)->m_identity.GetDelimitedName() == unit)
                attached = *units;
        Picture& picture = Add(DebuggerRefOf(*attached), 0);
        EXPECT_EQ(picture.state.KQInitProcStage(attached->m_execution.DataBlock()->Header()->debugNodeCount), kNoErr);
        return picture;
    }
    // The reply to the ping bounds the wait: transactions that arrive before it are applied, and
    // the method returns even if there were none.
    void Update() override
    {
        m_client.Say(kFPPing);
        for (FPHeader header{}; header.opCode != kFPPingReply;) {
            const PanelClient::Message message = m_client.HearOfUnits();
            header = message.header;
            if (header.opCode != kFPTransactionCommit)
                continue;
            MemInputBuf input(reinterpret_cast<const uint8_t*>(message.data.data()), uint32_t(message.data.size()));
            BinDataReader reader(&input, GetNonSwappingEndianizer());
            TakeTransaction(reader);
        }
    }

private:
    void SendChange(const std::string& record) override { m_client.Say(kFPAsyncMethodCall, record); }

    PanelClient m_client;
};

class DebuggerSequences : public RunningEngine {
protected:
    explicit DebuggerSequences(const std::string& settings = "") : RunningEngine("debugging=True\nRT_FPProtocol.Port=0\n" + settings) {}

    // Indexes into m_units, so their order must be that of the table in SetUp. kTriplesOfWatched,
    // kFirst and kLast are clones of one unit, whose names are empty there until they are looked
    // up.
    enum UnitNumber { kDoubles, kTriplesOfWatched, kWatched, kFirst, kLast, kTour };
    enum Terminal : int32_t { kNumber, kResult };

    void SetUp() override
    {
        RunningEngine::SetUp();
        Load("doubles.kq");
        const Gexon* const triples = Load("triples.kq");
        Load("watched.kq");
        Load("tour.kq");
        m_units = {{"doubles.kq", {{2}}}, {"", {{2}}}, {"watched.kq", {{2}, {3, kDoubles}, {4, kTriplesOfWatched}}}, {"", {{2}}}, {"", {{2}}},
                   {"tour.kq", {{2}, {3, kFirst}, {4, kWatched}, {5, kLast}}}};
        ASSERT_EQ(triples->m_clones->Count(), 3);
        int32_t clone = 0;
        for (WatchedUnit& unit : m_units) {
            // Clones are dealt out in the order of the table: 0 to kTriplesOfWatched, 1 to kFirst
            // and 2 to kLast. If the engine ordered them otherwise, the model would expect stops
            // in the wrong clone.
            unit.gexon = unit.name.empty() ? triples->m_clones->At(clone++) : FindKQByName(unit.name);
            unit.name = unit.gexon->m_identity.GetDelimitedName();
        }
        for (const int32_t program : {kTour, kWatched})
            Unit(program).gexon->SetPurgeability(false);  // else they go with a remote debugger who has them open
    }
    void TearDown() override
    {
        Leave();
        for (const int32_t program : {kTour, kWatched})
            RemoveUnit(m_units[size_t(program)].gexon);
        // Drops what was logged so far, so that the search for leaks sees just the lines of the
        // base's TearDown.
        m_lines.Take();
        RunningEngine::TearDown();
        for (const DebugLine& line : m_lines.Take())
            EXPECT_EQ(line.text.find("Leaking"), std::string::npos) << line.text;
    }

    // -- Who debugs

    virtual std::unique_ptr<Watcher> Connect()
    {
        return std::make_unique<DevelopmentHost>([](const std::function<bool()>& done) { RunUntil(done); });
    }
    void Come()
    {
        m_watcher = Connect();
        for (WatchedUnit& unit : m_units)
            unit.picture = &m_watcher->Attach(unit.name);
    }
    // What is held goes on, and nothing stays marked.
    void Leave()
    {
        // The debugger has to go first, for the waits below are for the engine to notice that he
        // is gone.
        m_watcher.reset();
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection() && AllFPConnections().empty(); });
        for (WatchedUnit& unit : m_units) {
            // The model forgets as the engine does. The pictures went with the watcher, and
            // HeldUnit passes over null ones, so End() below waits for the program instead of
            // taking it for held.
            unit.flags = 0, unit.marks = {}, unit.stepsInto = {}, unit.picture = nullptr;
            RunUntil([&] { return !unit.gexon->GetDebugger()->isBeingDebugged(); });
        }
        if (m_walk)
            End();
    }

    // -- The program

    void Start(Sequence& sequence)
    {
        m_program = sequence.OneIn(3) ? kWatched : kTour;
        m_number = int32_t(sequence.Below(1000));
        sequence.Note("start " + Unit(m_program).name);
        Set(Unit(m_program).gexon, kNumber, m_number);
        ASSERT_EQ(ContextRunKQ(Unit(m_program).gexon, 0, 0, 0), kNoErr);
        // Between operations m_walk and m_stop are both set or both empty, since Follow calls End
        // when the model finds no stop. The methods that use m_stop unchecked rely on this.
        m_walk.emplace(m_units, m_program);
        Follow(sequence);
    }
    // It goes on until the model's next stop.
    void Follow(Sequence& sequence)
    {
        m_stop = m_walk->GoOn();
        while (IsActive(Unit(m_program).gexon) && !HeldUnit())
            m_watcher->Update();
        // Once more, for what the engine sent as the program ended: the loop may be left as soon
        // as the program is inactive, with messages still unheard.
        m_watcher->Update();
        sequence.Note(m_stop ? "  held in " + Unit(m_stop->unit).name + " at " + std::to_string(m_stop->node) : "  ended");
        if (!m_stop)
            End();
    }
    void End()
    {
        const Gexon* const program = Unit(m_program).gexon;
        // If a unit is held although the model expects the end, waiting would not finish; the
        // check below fails instead.
        if (!HeldUnit())
            RunUntil([=] { return !IsActive(program); });
        EXPECT_FALSE(IsActive(program));
        // watched.kq doubles and triples, hence 6; tour.kq triples before and after calling it, so
        // 3 * 6 * 3 = 54. The number 7 gives 42 and 378.
        EXPECT_EQ(Get(Unit(m_program).gexon, kResult), m_number * (m_program == kTour ? 54 : 6));
        m_walk.reset();
        m_stop.reset();
    }
    void Stop(Sequence& sequence)
    {
        sequence.Note("stop");
        WatchedUnit& program = Unit(m_program);
        EXPECT_EQ(ContextResetKQ(program.gexon->m_execution.DataBlock(), 0), kNoErr);
        RunUntil([&] { return !IsActive(program.gexon); });
        // Stopping ends the pause of the program itself, and its step marks go too. In the model,
        // units that it calls keep theirs, and so does a program that stepped without being
        // paused.
        if (program.Is(kDebugPaused | kDebugStepping)) {
            program.flags &= ~(kDebugPaused | kDebugStepping);
            program.MarkAll(kNodeStep, false);
        }
        m_walk.reset();
        m_stop.reset();
        m_watcher->Update();
    }

    // -- What a person does

    WatchedUnit& Unit(int32_t number) { return m_units[size_t(number)]; }
    void Mark(Sequence& sequence)
    {
        static constexpr uint8_t kMarks[] = {kNodeBreak, kNodeBreak, kNodeSignalBreak, kNodeHilite, kNodeStep};
        WatchedUnit& unit = Unit(int32_t(sequence.Below(uint32_t(m_units.size()))));
        // One time in ten it is a number from -100 to 99, mostly of no node; otherwise one time in
        // five all nodes, and else one from 0 to the highest.
        const int32_t node = sequence.OneIn(10) ? int32_t(sequence.Below(200)) - 100 : sequence.OneIn(5) ? kAllNodes : int32_t(sequence.Below(uint32_t(unit.Count())));
        const uint8_t mark = sequence.OneOf(kMarks);
        const bool on = sequence.OneIn(2);
        sequence.Note((on ? "mark " : "unmark ") + unit.name + " node " + std::to_string(node) + " with " + std::to_string(mark));
        m_watcher->Mark(*unit.picture, node, mark, on);
        // For 0 or a number out of range the model changes nothing, so Compare fails if the engine
        // marks some node then.
        if (node == kAllNodes)
            unit.MarkAll(mark, on);
        else if (node > 0 && node < unit.Count())
            unit.marks[size_t(node)] = on ? unit.marks[size_t(node)] | mark : unit.marks[size_t(node)] & ~mark;
    }
    void StepIn(Sequence& sequence)
    {
        if (!m_walk->Calls(*m_stop))
            return;
        sequence.Note("step into");
        m_watcher->Change(*Unit(m_stop->unit).picture, {kSetOpenFPWhenSteppedIn, {m_stop->node}});
        // Waits for Walk::Enter. If the unit is held behind the node, the callee has run already,
        // and the request stays for a later run.
        Unit(m_stop->unit).stepsInto.insert(m_stop->node);
        GoOn(sequence, false);
    }
    void StepOut(Sequence& sequence)
    {
        sequence.Note("step out");
        m_watcher->Change(*Unit(m_stop->unit).picture, {kSetTmpBreakPtAtCallerNIdx, {}});
        // The caller's node has begun but not finished, so the mark is found by IsHeldBehind once
        // the callee is through.
        if (m_stop->callerUnit != kNobody)
            Unit(m_stop->callerUnit).marks[size_t(m_stop->callerNode)] |= kNodeTempBreak;
        GoOn(sequence, true);
    }
    void GoOn(Sequence& sequence, bool resumes)
    {
        sequence.Note(resumes ? "resume" : "step");
        WatchedUnit& unit = Unit(m_stop->unit);
        if (resumes) {
            // The same changes as Resume makes, and in this unit alone: others keep their step
            // marks and can hold the program again soon. Follow reads the marks, so they must be
            // right before it.
            unit.flags &= ~(kDebugPaused | kDebugStepping);
            unit.MarkAll(kNodeStep, false);
            m_watcher->Resume(*unit.picture);
        } else {
            // Step marks stay, so a unit that was stepping is held at its next node, while one
            // that was merely shown runs on to its next mark.
            m_watcher->Fire(*unit.picture);
        }
        Follow(sequence);
    }
    void Do(Sequence& sequence)
    {
        // Of twenty choices 6 mark. While a program is held, 6 step, 2 resume, 2 step into, 2 step
        // out, 1 stops it and 1 leaves; otherwise 13 start one and 1 leaves.
        const uint32_t choice = sequence.Below(20);
        if (choice < 6)
            return Mark(sequence);
        if (!m_walk)
            return choice == 19 ? Leave(), sequence.Note("leave, come back"), Come() : Start(sequence);
        if (choice < 12)
            return GoOn(sequence, false);
        if (choice < 14)
            return GoOn(sequence, true);
        if (choice < 16)
            return StepIn(sequence);
        if (choice < 18)
            return StepOut(sequence);
        if (choice == 18)
            return Stop(sequence);
        sequence.Note("leave, come back");
        Leave();
        Come();
    }

    // -- What can be seen

    const WatchedUnit* HeldUnit() const
    {
        // Asks the pictures and not the model, so that Follow learns from it what the engine did.
        const auto held = std::ranges::find_if(m_units, [](const WatchedUnit& unit) { return unit.picture && unit.picture->HeldAt(); });
        return held == m_units.end() ? nullptr : &*held;
    }
    void Compare()
    {
        for (int32_t i = 0; i < int32_t(m_units.size()); i++) {
            const WatchedUnit& unit = Unit(i);
            const bool isHeld = m_stop && m_stop->unit == i;
            EXPECT_EQ(unit.picture->HeldAt(), isHeld ? m_stop->node : 0) << unit.name;
            // The pending node is read just if the picture has one; if it hasn't, the line above
            // has failed already.
            if (isHeld && unit.picture->HeldAt()) {
                const CountedPtr<PendingNode> held = unit.picture->state.FirstPendingNode();
                EXPECT_EQ(held->callerNode, m_stop->callerNode) << unit.name;
                EXPECT_EQ(held->callerID, m_stop->callerUnit == kNobody ? 0 : int32_t(Unit(m_stop->callerUnit).gexon->m_serverKQID.PublishedId()));
            }
            CompareMarks(unit);
        }
    }
    static void CompareMarks(const WatchedUnit& unit)
    {
        const IDebugger* const debugger = unit.gexon->GetDebugger();
        const uint32_t flags = kDebugPaused * bool(debugger->IsPaused()) | kDebugStepping * bool(debugger->IsSingleStepping());
        EXPECT_EQ(flags, unit.flags) << unit.name;
        EXPECT_EQ(unit.picture->state.Flags(), unit.flags) << unit.name << ", as it is shown";
        for (int32_t node = 1; node < unit.Count(); node++) {
            const uint8_t marks = unit.marks[size_t(node)];
            // The engine's marks are compared as a whole byte, with those that come and go as the
            // program runs; the picture is asked for four marks.
            EXPECT_EQ(Component<IDebuggee>::Get().SStepFlag(unit.gexon->m_execution.DataBlock()->Header(), node), marks) << unit.name << " " << node;
            for (const uint8_t mark : {kNodeStep, kNodeHilite, kNodeSignalBreak, kNodeBreak})
                EXPECT_EQ(unit.picture->state.HasMark(node, mark), bool(marks & mark)) << unit.name << " " << node << " " << int(mark);
            EXPECT_EQ(debugger->HasBreakPoint(node), bool(marks & kBreakPoints)) << unit.name << " " << node;
        }
    }

    void Play(Sequence& sequence)
    {
        constexpr int kOperations = 60;
        Come();
        for (int i = 0; i < kOperations && !HasFailure(); i++) {
            Do(sequence);
            Compare();
        }
        Leave();
    }

    std::vector<WatchedUnit> m_units;
    std::unique_ptr<Watcher> m_watcher;
    std::optional<Walk> m_walk;         // of the program that runs
    std::optional<Walk::Place> m_stop;  // where it is held
    int32_t m_program = kTour, m_number = 0;
};

class RemoteDebuggerSequences : public DebuggerSequences {
protected:
    RemoteDebuggerSequences() : DebuggerSequences("RTTarget.LaunchAppAtBoot=True\n") {}  // only applications are debugged so

    void SetUp() override
    {
        DebuggerSequences::SetUp();
        // Set before the protocol starts, and set back in TearDown, as it is global and would
        // outlast the test.
        gAppFacts.boundAppWantsRemoteDebug = true;
        GetMyComputerJQContext()->RemoteDebug()->Init();
        ASSERT_EQ(GetMyComputerJQContext()->RemoteDebug()->StartRemoteDebugProtocol(), kNoErr) << Lines();
    }
    void TearDown() override
    {
        gAppFacts.boundAppWantsRemoteDebug = false;
        DebuggerSequences::TearDown();
    }
    // Come() of the base calls this, so the same play goes through the other connection.
    std::unique_ptr<Watcher> Connect() override
    {
        return std::make_unique<RemoteDebugger>([](const std::function<bool()>& done) { RunUntil(done); });
    }
};

}  // namespace

TEST_F(DebuggerSequences, OfAHostStopWhereTheModelSays)
{
    RunSequences(4, [this](Sequence& sequence) { Play(sequence); });
}

TEST_F(RemoteDebuggerSequences, StopWhereTheModelSays)
{
    RunSequences(2, [this](Sequence& sequence) { Play(sequence); });
}
