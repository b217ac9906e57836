// Debugs programs in random steps, and compares each node where they stop, and all marks, with a small model.
#include "engine/support/PanelClients.h"
#include "components/IContextProfiler.h"
#include "components/IDebugger.h"
#include "components/IProbeRuntime.h"
#include "context/ContextImports.h"
#include "context/ContextIterators.h"
#include "core/threads/ThEvent.h"
#include "debugger/profiler/ProfileSnapshot.h"
#include "debugger/trace/TraceTool.h"
#include "engine/support/RemoteDebugger.h"
#include "exec/systems/ExecQ.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "units/testset/TestSet.h"
#include <array>
#include <atomic>
#include <map>
#include <optional>
#include <set>

namespace {

// Marks in kPausesBefore stop a program before the node. Those in kPutOff are looked at behind the
// node, where they turn into kNodePauseLater. kNodeBreak isn't among the latter, so a plain
// breakpoint has no effect behind its node.
constexpr uint8_t kPausesBefore = kNodeTempBreak | kNodeBreak | kNodePauseLater, kPutOff = kNodeTempBreak | kNodeSignalBreak | kNodePause;
// kMostNodes is the size of the array of marks, which is indexed by node number, so the numbers in
// the table of units must stay below 8.
constexpr int32_t kMostNodes = 8, kNobody = -1;
constexpr int32_t kLimit = 40;  // the limit that is set in "limit.kq"

struct Node {
    int32_t number, callee = kNobody;
    int32_t brings = 0;  // the wire gets the program's number times this; 0: the node has no wire
};
// One unit, real and modelled: name, nodes and gexon stay for the whole test, while the rest is
// what the model expects of it. Leave resets that rest by assigning only the first three again.
struct UnitInSequence {
    std::string name;
    std::vector<Node> nodes;
    Gexon* gexon = nullptr;
    // The state that the model expects.
    std::array<uint8_t, kMostNodes> marks{};
    uint32_t flags = 0;
    // An entry is used up when the call is entered, or dropped when the program is stopped right
    // in front of the call.
    std::set<int32_t> stepsInto{};  // calls into which the debugger steps the next time
    int32_t user = kNobody;         // the program that is running this unit
    std::optional<uint32_t> runs{};  // since the profile began; empty without a profile or after a stopped run
    bool keepsWires = false;
    std::optional<int32_t> onWire{};  // empty if the value isn't known
    std::array<std::optional<int32_t>, 2> shown{};  // values that the displays on the wire show
    uint32_t displays = 0;          // one bit for each display on the wire
    bool isLimited = false;         // a probe with code of its own stops the program at values above the limit

    // One more than the highest node number, not the number of nodes: a unit with the nodes 2 and
    // 3 gives 4. It needs at least one node, and the highest number at the end.
    int32_t Count() const { return nodes.back().number + 1; }
    bool Is(uint32_t bits) const { return (flags & bits) == bits; }
    // Changes the bits for the numbers from 1 to Count() - 1, also for those that have no entry in
    // nodes. Index 0 stays clear.
    void MarkAll(uint8_t which, bool on)
    {
        for (int32_t node = 1; node < Count(); node++)
            marks[size_t(node)] = on ? marks[size_t(node)] | which : marks[size_t(node)] & ~which;
    }
};

// A place in the run of a program, together with the call that led there. The caller is kNobody in
// the program's own unit.
struct Standing {
    int32_t unit = kNobody, node = 0, callerUnit = kNobody, callerNode = 0;
};

// The path of a program in the model: its nodes in their order, with the nodes of the units that it calls.
class Walk {
public:
    enum State { kIsHeld, kWaits, kHasEnded };  // kWaits: another program is inside a unit that this one needs

    // The whole tree of calls is laid out as a flat list once, so going on later only moves an
    // index. The units are shared by reference: marks and users that one walk changes are seen by
    // the others. A unit that called itself would make the list endless.
    Walk(std::vector<UnitInSequence>& units, int32_t program, int32_t number) : m_units(units), m_program(program), m_number(number)
    {
        List(program, kNobody, 0);
    }

    // Walks to the next place where the program is held, to a unit that is in use, or to the end.
    // Before it reports a hold it moves m_at past that step, so that the next call goes on behind
    // it instead of holding there again.
    State GoOn()
    {
        // The program was held behind a highlighted node, and a stop that was put off there is
        // made up for now. The exchange empties m_left, so this happens at most once for a hold.
        if (const auto left = std::exchange(m_left, std::nullopt); left && Marks(*left) & kNodePauseLater)
            return StopBefore(*left);
        for (; m_at < m_steps.size(); m_at++) {
            const auto& [place, stage, brings] = m_steps[m_at];
            // m_at stays where it is, so the next call tries to enter the same unit again.
            if (stage == kEnters && !Enter(place))
                return kWaits;
            if (stage == kLeaves)
                Leave(m_units[size_t(place.unit)]);
            if (stage == kBefore && Marks(place) & (kPausesBefore | kNodeStep | kNodeHilite))
                return m_at++, StopBefore(place);
            // The value must come before the marks behind the node are checked, because a limit
            // adds a temporary breakpoint to this very node. With the number 14, node 2 of
            // "watched.kq" brings 42, which is above 40, and the program stops there in the same
            // round. With 13 it brings 39 and runs on.
            if (stage == kBehind && brings)
                Bring(place, brings * m_number);
            if (stage == kBehind && IsHeldBehind(place))
                return m_at++, Hold(place);
            // Reached if the node isn't highlighted. A highlighted node was held by the check
            // above, and its pause follows when the program goes on.
            if (stage == kBehind && Marks(place) & kNodePauseLater)
                return m_at++, StopBefore(place);
        }
        return kHasEnded;
    }
    // A program that is stopped while it waits for a unit no longer steps into that unit.
    void ForgetStepInto()
    {
        // This also covers a program that is held before a call, as its next step is the same
        // kEnters. The minimum keeps the index in range after the last step, which is a kLeaves
        // and so changes nothing.
        const auto& [next, stage, brings] = m_steps[std::min(m_at, m_steps.size() - 1)];
        if (stage == kEnters && next.callerUnit != kNobody)
            m_units[size_t(next.callerUnit)].stepsInto.erase(next.callerNode);
    }
    const Standing& Held() const { return m_held; }
    // A unit with the nodes 2 and 3 has six steps: enter, before and behind 2, before and behind
    // 3, leave. Held behind node 3, m_at is 5, and the result is already there although the
    // program hasn't ended.
    bool HasResult() const { return m_at + 1 >= m_steps.size(); }  // only the end is left
    // True before and behind a call alike, since the held place doesn't tell the stage. A step
    // into a call that is already over takes effect when the unit runs again.
    bool IsAtCall() const
    {
        return std::ranges::any_of(m_units[size_t(m_held.unit)].nodes, [&](const Node& node) { return node.number == m_held.node && node.callee != kNobody; });
    }

private:
    enum Stage { kEnters, kBefore, kBehind, kLeaves };
    struct Step {
        Standing place;
        Stage stage;
        int32_t brings = 0;
    };

    // The steps of a callee lie between kBefore and kBehind of the call. For node 3 of
    // "watched.kq" this gives: before 3, enter "doubles.kq", before 2, behind 2, leave, behind 3.
    void List(int32_t unit, int32_t callerUnit, int32_t callerNode)
    {
        const std::vector<Node>& nodes = m_units[size_t(unit)].nodes;
        // Entering refers to the first node, because that is where a step into the unit has to
        // stop.
        const Standing first{unit, nodes.front().number, callerUnit, callerNode};
        m_steps.push_back({first, kEnters});
        for (const Node& node : nodes) {
            const Standing place{unit, node.number, callerUnit, callerNode};
            m_steps.push_back({place, kBefore});
            if (node.callee != kNobody)
                List(node.callee, unit, node.number);
            m_steps.push_back({place, kBehind, node.brings});
        }
        m_steps.push_back({first, kLeaves});
    }
    uint8_t& Marks(const Standing& place) { return m_units[size_t(place.unit)].marks[size_t(place.node)]; }

    // Takes the unit for this program, or changes nothing if somebody has it already, this program
    // included. A wish to step in therefore outlasts the wait for the unit.
    bool Enter(const Standing& first)
    {
        UnitInSequence& unit = m_units[size_t(first.unit)];
        if (unit.user != kNobody)
            return false;
        unit.user = m_program;
        // The erase reports whether the caller had asked to step in, and uses up that wish at the
        // same time. The temporary breakpoint then stops the program at the kBefore step that
        // follows.
        if (first.callerUnit != kNobody && m_units[size_t(first.callerUnit)].stepsInto.erase(first.callerNode))
            Marks(first) |= kNodeTempBreak;
        return true;
    }
    // The run is counted on leaving, so one that is still going on, or was stopped, adds nothing.
    static void Leave(UnitInSequence& unit)
    {
        unit.user = kNobody;
        if (unit.runs)
            ++*unit.runs;
    }
    void Bring(const Standing& place, int32_t value)
    {
        UnitInSequence& unit = m_units[size_t(place.unit)];
        if (unit.keepsWires)
            unit.onWire = value;
        // Displays get the value whether or not the unit keeps its wires. One that is taken off
        // keeps what it showed last, and CompareDisplays still expects that.
        for (size_t i = 0; i < unit.shown.size(); i++)
            if (unit.displays >> i & 1)
                unit.shown[i] = value;
        if (unit.isLimited && value > kLimit)
            Marks(place) |= kNodeTempBreak;
    }
    // Records the place without touching marks or flags, which is all that a highlighted node
    // needs.
    State Hold(const Standing& place)
    {
        m_held = place;
        return kIsHeld;
    }
    // A program that stops at a breakpoint pauses. A program that pauses or steps stops at each node from then on.
    State StopBefore(const Standing& place)
    {
        UnitInSequence& unit = m_units[size_t(place.unit)];
        uint8_t& marks = Marks(place);
        // A breakpoint sets both flags, a mere step only kDebugStepping. kNodePauseLater can still
        // be set here from an earlier run, if the program was stopped while it was held behind a
        // highlighted node.
        const bool breaks = marks & kPausesBefore;
        if (breaks || marks & kNodeStep) {  // otherwise the node is only highlighted
            // Marks that count once are used up. kNodeBreak and kNodeSignalBreak stay and stop the
            // next run as well. The step marks below go to this unit alone, so callers and callees
            // aren't stepped through because of it.
            marks &= ~(kNodeTempBreak | kNodePause | kNodePauseLater);
            unit.flags |= breaks ? kDebugPaused | kDebugStepping : kDebugStepping;
            unit.MarkAll(kNodeStep, true);
        }
        return Hold(place);
    }
    // Decides only about highlighting. A stop that is due behind the node is turned into
    // kNodePauseLater on the way, and GoOn acts on it, at once or after the hold.
    bool IsHeldBehind(const Standing& place)
    {
        uint8_t& marks = Marks(place);
        if (marks & kPutOff)
            marks = (marks & ~(kNodeTempBreak | kNodePause)) | kNodePauseLater;
        if (marks & kNodeHilite)
            m_left = place;
        return marks & kNodeHilite;
    }

    std::vector<UnitInSequence>& m_units;
    const int32_t m_program, m_number;
    std::vector<Step> m_steps;
    size_t m_at = 0;
    Standing m_held;
    std::optional<Standing> m_left;  // the highlighted node behind which the program was held last
};

// Like FailingAllocation, but for the threads that run programs: the allocation fails on any of them.
class FailingProgram {
public:
    // Only one of these may exist at a time, since the hook and the counter are global. With 0 the
    // first allocation on another thread fails, with 3 the fourth.
    explicit FailingProgram(int32_t after)
    {
        // The flag is thread-local and false by default, so the thread that makes this object is
        // spared, and the others aren't.
        s_isMain = true;
        s_left = after;
        // Exactly one allocation fails, even if several threads pass the first check together: the
        // decrement is atomic, and only one of them gets the 0. After that the counter is
        // negative, which is also how HasFailed knows. It is set before the hook, so that the hook
        // doesn't see an old value.
        gAllocRefuseProc = [](size_t) { return !s_isMain && s_left >= 0 && s_left-- == 0; };
    }
    ~FailingProgram() { gAllocRefuseProc = nullptr; }
    FailingProgram(const FailingProgram&) = delete;
    static bool HasFailed() { return s_left < 0; }

private:
    static inline thread_local bool s_isMain = false;
    static inline std::atomic<int32_t> s_left = -1;
};

// A program as the test drives it. The walk is the model's view and Runs asks the engine; these
// two are compared after each action of Play.
struct Program {
    int32_t unit, factor;
    int32_t number = 0, result = 0;
    bool lackedMemory = false;  // the result isn't predictable then
    std::optional<Walk> walk{};  // empty while the program doesn't run
    Walk::State state = Walk::kHasEnded;

    // The pointer leads into the walk: it ends with the walk, and its target changes when the
    // program is held elsewhere.
    const Standing* Held() const { return walk && state == Walk::kIsHeld ? &walk->Held() : nullptr; }
};

// Drives the engine and the model with the same random actions. Play connects the debuggers, then
// repeats four steps: Do changes both sides, GoOnWhoCan moves the model to rest, AwaitModel lets
// the engine catch up, and Compare looks for differences. PlayWhileTheyRun and PlayWithoutMemory
// skip the model's moves and check results and the state after Leave.
class DebuggerSequences : public RunningEngine {
protected:
    explicit DebuggerSequences(const std::string& settings = "") : RunningEngine("debugging=True\nRT_FPProtocol.Port=0\n" + settings) {}

    // These are indexes into m_units, so their order must be that of the table in SetUp.
    enum UnitNumber { kDoubles, kTriplesOfWatched, kWatched, kFirst, kLast, kTour, kTriplesOfOther, kOther, kFirstFives, kSecondFives, kSharing, kSharingToo, kSharingAsWell };
    enum Terminal : int32_t { kNumber, kResult };
    // The position in this array also chooses the probe in m_limits and the two displays in
    // m_displays.
    static constexpr int32_t kWithWire[] = {kWatched, kOther};
    // kDisplaysOfWire must match the size of UnitInSequence::shown.
    static constexpr uint32_t kWire = 1, kDisplaysOfWire = 2;
    static constexpr int32_t kPrograms[] = {kTour, kOther, kWatched, kSharing, kSharingToo, kSharingAsWell};

    void SetUp() override
    {
        RunningEngine::SetUp();
        Load("doubles.kq");
        const Gexon* const triples = Load("triples.kq");
        Load("watched.kq");
        Load("tour.kq");
        Load("watched.kq", "other.kq");
        const Gexon* const fives = Load("fives.kq");
        for (const char* const name : {"sharing.kq", "sharingtoo.kq", "sharingaswell.kq"})
            Load("borrows.kq", name);
        // The clone numbers follow the order of the loads above: "watched.kq" has the first clone
        // of "triples.kq", "tour.kq" the next two, "other.kq" the fourth. The three sharing
        // programs have no callee here, as they share two clones of "fives.kq" and may get either.
        m_units = {{"doubles.kq", {{2}}}, {"triples.kq:1", {{2}}}, {"watched.kq", {{2, kNobody, 3}, {3, kDoubles}, {4, kTriplesOfWatched}}},
                   {"triples.kq:2", {{2}}}, {"triples.kq:3", {{2}}}, {"tour.kq", {{2}, {3, kFirst}, {4, kWatched}, {5, kLast}}}, {"triples.kq:4", {{2}}},
                   {"other.kq", {{2, kNobody, 1}, {3, kDoubles}, {4, kTriplesOfOther}}}, {"fives.kq:1", {{2}}}, {"fives.kq:2", {{2}}},
                   {"sharing.kq", {{2}, {3}}}, {"sharingtoo.kq", {{2}, {3}}}, {"sharingaswell.kq", {{2}, {3}}}};
        std::vector<Gexon*> clones(triples->m_clones->begin(), triples->m_clones->end());
        clones.insert(clones.end(), fives->m_clones->begin(), fives->m_clones->end());
        // Four clones of "triples.kq" and two of "fives.kq", as many as there are names with a
        // colon in the table. With fewer, the loop below would read past the end.
        ASSERT_EQ(clones.size(), 6u);
        auto clone = clones.begin();
        for (UnitInSequence& unit : m_units) {
            unit.gexon = unit.name.find(':') != std::string::npos ? *clone++ : FindKQByName(unit.name);
            // Fails if the clones don't come in the order in which the table names them. Otherwise
            // the model would silently watch the wrong instance.
            ASSERT_EQ(unit.gexon->m_identity.GetDelimitedName(), unit.name);
        }
        for (size_t i = 0; i < std::size(m_limits); i++)
            m_limits[i] = Load("limit.kq", "limit" + std::to_string(i) + ".kq");
        for (size_t i = 0; i < std::size(m_displays); i++)
            m_displays[i] = Load("probe.kq", "probe" + std::to_string(i) + ".kq");
        for (const int32_t number : kPrograms)
            m_loaded.push_back(Unit(number).gexon);
        m_loaded.insert(m_loaded.end(), std::begin(m_limits), std::end(m_limits));
        m_loaded.insert(m_loaded.end(), std::begin(m_displays), std::end(m_displays));
        for (const UnitInSequence& unit : m_units)
            unit.gexon->GetOriginal()->m_persistFlags2 |= kKQVisible;  // the profile counts only visible units
        for (Gexon* const unit : m_loaded)
            unit->SetPurgeability(false);  // otherwise they are unloaded with a remote debugger that has them open
    }
    void TearDown() override
    {
        // Debuggers, programs and probes must be gone before their units are removed.
        Leave();
        for (Gexon* const unit : m_loaded)
            RemoveUnit(unit);
        // Drops what was logged so far, so that the search for leaks sees only the lines of the
        // engine's own shutdown.
        m_lines.Take();
        RunningEngine::TearDown();
        for (const DebugLine& line : m_lines.Take())
            EXPECT_EQ(line.text.find("Leaking"), std::string::npos) << line.text;
    }
    UnitInSequence& Unit(int32_t number) { return m_units[size_t(number)]; }
    bool Runs(const Program& program) { return IsActive(Unit(program.unit).gexon); }

    // -- The debuggers

    struct Debugger {
        std::unique_ptr<Watcher> watcher;
        std::vector<Picture*> pictures{};  // one for each unit
    };
    virtual void Connect() { Let<DevelopmentHost>(); }
    // The order of these calls is the index in m_debuggers, on which some tests rely. The watcher
    // is given RunUntil, so that the engine goes on working while the watcher waits for an answer.
    template <class T> void Let() { m_debuggers.push_back({std::make_unique<T>([](const std::function<bool()>& done) { RunUntil(done); })}); }
    // A second debugger tries to connect, and is refused.
    virtual void ExpectRefusal()
    {
        TestHost host(PortForHosts(), [](const std::function<bool()>& done) { RunUntil(done); });
        EXPECT_NE(host.Establish(), 0u);
    }
    void Come()
    {
        // Every debugger attaches to all units in the order of m_units, so that a unit's number is
        // also the index of its picture.
        Connect();
        m_all = m_debuggers.size();
        for (Debugger& debugger : m_debuggers) {
            for (const UnitInSequence& unit : m_units)
                debugger.pictures.push_back(&debugger.watcher->Attach(unit.name));
            for (const int32_t number : kWithWire)
                debugger.watcher->KeepWires(*debugger.pictures[size_t(number)]);
        }
        for (const int32_t number : kWithWire)
            Unit(number).keepsWires = true;
    }
    // The debugger that acts next.
    Watcher& Person() { return *m_debuggers[m_turn].watcher; }
    // Finds the index from the address, so the argument must be an element of m_units itself. A
    // copy would give a wrong index.
    Picture& PictureOf(const UnitInSequence& unit) { return *m_debuggers[m_turn].pictures[size_t(&unit - m_units.data())]; }
    // One debugger disconnects. All marks stay, as another debugger may have set them.
    void LeaveOthers(Sequence& sequence)
    {
        sequence.Note("one of the debuggers disconnects");
        Profile(false);
        // The debugger whose turn it is leaves. Its index may lie past the end afterwards, so the
        // turn goes to the first.
        m_debuggers.erase(m_debuggers.begin() + ptrdiff_t(m_turn));
        m_turn = 0;
        // The engine keeps its connections in two places, a list and a single one. The sum must
        // fall to the number of debuggers that are left.
        RunUntil([this] { return AllFPConnections().size() + bool(GetMyComputerJQContext()->GetRTProtocol()->ListedConnection()) == m_debuggers.size(); });
    }
    void TakeTurn(Sequence& sequence) { m_turn = sequence.Below(uint32_t(m_debuggers.size())); }
    // All debuggers disconnect. Programs that were held run to their end, and no marks remain.
    void Leave()
    {
        Profile(false);
        Trace(false);
        m_debuggers.clear();
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection() && AllFPConnections().empty(); });
        for (UnitInSequence& unit : m_units) {
            // The model is reset only when the engine has let go of the unit, since marks may
            // remain until then.
            RunUntil([&] { return !unit.gexon->GetDebugger()->isBeingDebugged(); });
            // Every expectation that isn't named here returns to its default. Walks still point to
            // these units, but they aren't moved any more.
            unit = {unit.name, unit.nodes, unit.gexon};
        }
        if (m_guest)
            RemoveGuest();
        // The reset above also cleared isLimited and displays, so all probes are taken off to
        // match, whether they were hooked or not.
        for (Gexon* const probe : m_limits)
            Component<IProbeRuntime>::Get().UnhookProbe(probe, IProbeRuntime::kTimeToEndMs);
        for (Gexon* const probe : m_displays)
            Component<IProbeRuntime>::Get().UnhookProbe(probe, IProbeRuntime::kTimeToEndMs);
        for (Program& program : m_programs) {
            // Only now are the results final. Each program that was running must have the result
            // of a full run, even if it was held when the debuggers left.
            RunUntil([&] { return !Runs(program); });
            if (program.walk)
                HasEnded(program);
        }
        CompareResults();
        m_lines.Take();  // in long runs the lines would fill hundreds of megabytes
    }

    // -- The programs

    void Start(Sequence& sequence, Program& program)
    {
        UnitInSequence& unit = Unit(program.unit);
        // Half of the numbers are small, so that both sides of the limit are met. In "other.kq"
        // the wire gets the number itself, and numbers below 40 pass. In "watched.kq" it gets
        // three times the number of "tour.kq", and 14 is already too much.
        program.number = int32_t(sequence.Below(sequence.OneIn(2) ? kLimit : 1000));
        program.lackedMemory = false;
        sequence.Note("start " + unit.name);
        Set(unit.gexon, kNumber, program.number);
        EXPECT_EQ(ContextRunKQ(unit.gexon, 0, false, 0), kNoErr);
        program.walk.emplace(m_units, program.unit, program.number);
        // kWaits also stands for a program that is ready to move. GoOnWhoCan then takes its first
        // steps.
        program.state = Walk::kWaits;
    }
    void Stop(Sequence& sequence, Program& program)
    {
        UnitInSequence& unit = Unit(program.unit);
        sequence.Note("stop " + unit.name);
        EXPECT_EQ(ContextResetKQ(unit.gexon->m_execution.DataBlock(), 0), kNoErr);
        // Stopping ends a pause in the program's own unit. A unit that only steps keeps its flag
        // and its marks, and so do the units that it called.
        if (unit.Is(kDebugPaused | kDebugStepping)) {
            unit.flags &= ~(kDebugPaused | kDebugStepping);
            unit.MarkAll(kNodeStep, false);
        }
        // The units that the program was inside are free again. Whether their broken run is
        // counted isn't known, so they have no expected number until the next profile begins.
        for (UnitInSequence& used : m_units)
            if (used.user == program.unit)
                used.user = kNobody, used.runs.reset();
        program.walk->ForgetStepInto();
        // Behind the last node the result has already been written, and the new one is expected.
        // Stopped earlier, the program still shows the result of its previous run, so
        // program.result stays.
        if (program.walk->HasResult())
            HasEnded(program);
        program.walk.reset();
    }
    void HasEnded(Program& program)
    {
        program.walk.reset();
        // After a failed allocation the engine's own value is taken over, so that later
        // comparisons only check that it doesn't change.
        program.result = program.lackedMemory ? Get(Unit(program.unit).gexon, kResult) : program.number * program.factor;
    }
    // Moves waiting programs on in the model, as another program may have left the unit that they wait for.
    void GoOnWhoCan()
    {
        // Repeats until a round moves nobody. If "other.kq" leaves "doubles.kq", "tour.kq" was
        // already passed over in that round and needs another one.
        for (bool moves = true; std::exchange(moves, false);)
            for (Program& program : m_programs) {
                if (!program.walk || program.state != Walk::kWaits)
                    continue;
                program.state = program.walk->GoOn();
                moves |= program.state != Walk::kWaits;
                if (program.state == Walk::kHasEnded)
                    HasEnded(program);
            }
    }

    // -- Actions of a debugger

    void Mark(Sequence& sequence)
    {
        // kNodeBreak is listed twice to make it twice as likely as the others.
        static constexpr uint8_t kMarks[] = {kNodeBreak, kNodeBreak, kNodeSignalBreak, kNodeHilite, kNodeStep};
        UnitInSequence& unit = Unit(int32_t(sequence.Below(uint32_t(m_units.size()))));
        // One in ten numbers lies between -100 and 99 and often belongs to no node. The others are
        // kAllNodes or a number from 0 to Count() - 1.
        const int32_t node = sequence.OneIn(10) ? int32_t(sequence.Below(200)) - 100 : sequence.OneIn(5) ? kAllNodes : int32_t(sequence.Below(uint32_t(unit.Count())));
        const uint8_t mark = sequence.OneOf(kMarks);
        const bool on = sequence.OneIn(2);
        sequence.Note((on ? "mark " : "unmark ") + unit.name + " node " + std::to_string(node) + " with " + std::to_string(mark));
        Person().Mark(PictureOf(unit), node, mark, on);
        // Node 0 and numbers outside the unit change nothing in the model, so the comparison fails
        // if the engine marks anything for them.
        if (node == kAllNodes)
            unit.MarkAll(mark, on);
        else if (node > 0 && node < unit.Count())
            unit.marks[size_t(node)] = on ? unit.marks[size_t(node)] | mark : unit.marks[size_t(node)] & ~mark;
    }
    // Puts a display on a wire, or takes it off.
    void MoveDisplay(Sequence& sequence)
    {
        const uint32_t place = sequence.Below(uint32_t(std::size(kWithWire))), number = sequence.Below(kDisplaysOfWire);
        UnitInSequence& unit = Unit(kWithWire[place]);
        unit.displays ^= 1u << number;
        const bool isOn = unit.displays >> number & 1;
        sequence.Note((isOn ? "show " : "don't show ") + unit.name + " in display " + std::to_string(number));
        IProbeRuntime& probes = Component<IProbeRuntime>::Get();
        // Two displays follow each other for each wire: place 1 and number 1 give index 3.
        // CompareDisplays goes the other way, with 3 / 2 = 1 and 3 % 2 = 1.
        Gexon* const display = m_displays[place * kDisplaysOfWire + number];
        if (!isOn)
            return probes.UnhookProbe(display, IProbeRuntime::kTimeToEndMs);
        EXPECT_EQ(probes.HookProbe(display, unit.gexon->m_execution.DataBlock(), uint32_t(unit.nodes.front().number), kWire), kNoErr);
        // A new display shows the value that the wire has kept. If that isn't known, the display
        // isn't checked until the next value comes.
        unit.shown[number] = unit.onWire;
    }
    // A unit that already keeps its wires' values loses none when another debugger asks for them, too.
    void KeepWires(Sequence& sequence)
    {
        UnitInSequence& unit = Unit(kWithWire[sequence.Below(uint32_t(std::size(kWithWire)))]);
        const bool keeps = sequence.OneIn(2);
        sequence.Note((keeps ? "keep wires of " : "forget wires of ") + unit.name);
        Person().KeepWires(PictureOf(unit), keeps);
        // The last request counts, whichever debugger makes it.
        unit.keepsWires = keeps;
        if (!keeps)
            unit.onWire.reset();
    }
    void Profile(bool on)
    {
        // The former mode tells whether anything changes. Beginning a profile that is already on
        // keeps the numbers counted so far.
        const bool wasOn = std::exchange(gKQProfile.mode, on);
        Component<IContextProfiler>::Get().SetProfilerState(on, GetMyComputerJQContext());
        for (UnitInSequence& unit : m_units)
            if (on != wasOn)
                unit.runs = on ? std::optional<uint32_t>(0) : std::nullopt;
    }
    // Switches the trace on or off. Its log is small, so that it is soon full.
    static void Trace(bool on)
    {
        int32_t size = 65536;
        // The buffer is set up before logging begins, and given back only after logging has ended.
        if (on)
            TraceToolConfigure(1, 0, &size);
        TraceToolEnableLogging(on);
        if (!on)
            TraceToolConfigure(0, 0, nullptr);
    }
    // Loads or removes another program that calls the same units. It doesn't run beside the model, which can't say which program would wait.
    void MoveGuest(Sequence& sequence, bool runs)
    {
        sequence.Note(m_guest ? "the additional program is removed" : "an additional program is loaded");
        if (m_guest)
            return RemoveGuest();
        m_guest = Load("watched.kq", "guest.kq");
        if (runs) {
            EXPECT_EQ(ContextRunKQ(m_guest, 0, false, 0), kNoErr);
        }
    }
    void RemoveGuest()
    {
        // The guest may be waiting for a unit or held in it, so it is stopped first, then awaited,
        // and only then removed.
        if (IsActive(m_guest))
            (void)ContextResetKQ(m_guest->m_execution.DataBlock(), 0);  // unless it has just ended
        RunUntil([this] { return !IsActive(m_guest); });
        RemoveUnit(std::exchange(m_guest, nullptr));
    }
    void Watch(Sequence& sequence, bool guestRuns)
    {
        // Of ten cases, two move a display, two change the keeping of wires, three the profile,
        // one the trace, and two the guest.
        const uint32_t what = sequence.Below(10);
        if (what >= 8)
            return MoveGuest(sequence, guestRuns);
        const bool on = sequence.OneIn(2);
        if (what < 2)
            return MoveDisplay(sequence);
        if (what < 4)
            return KeepWires(sequence);
        sequence.Note(std::string(on ? "begin" : "end") + (what < 7 ? " a profile" : " a trace"));
        what < 7 ? Profile(on) : Trace(on);
    }
    void MoveProbe(Sequence& sequence)
    {
        const uint32_t place = sequence.Below(uint32_t(std::size(kWithWire)));
        UnitInSequence& unit = Unit(kWithWire[place]);
        unit.isLimited = !unit.isLimited;
        sequence.Note((unit.isLimited ? "limit " : "no limit for ") + unit.name);
        IProbeRuntime& probes = Component<IProbeRuntime>::Get();
        // The first node of the unit is the one that brings the value to the wire, so the probe
        // checks each new value there.
        if (unit.isLimited) {
            EXPECT_EQ(probes.HookProbe(m_limits[place], unit.gexon->m_execution.DataBlock(), uint32_t(unit.nodes.front().number), kWire), kNoErr);
        } else {
            probes.UnhookProbe(m_limits[place], IProbeRuntime::kTimeToEndMs);
        }
    }
    void StepIn(Sequence& sequence, Program& program)
    {
        const Standing& held = program.walk->Held();
        if (program.walk->IsAtCall()) {
            sequence.Note("step into");
            // The request must arrive before the program is let go, or it could pass the call
            // first. At a node that isn't a call this is a plain step.
            Person().Change(PictureOf(Unit(held.unit)), {kSetOpenFPWhenSteppedIn, {held.node}});
            Unit(held.unit).stepsInto.insert(held.node);
        }
        GoOn(sequence, program, false);
    }
    void StepOut(Sequence& sequence, Program& program)
    {
        const Standing& held = program.walk->Held();
        sequence.Note("step out");
        Person().Change(PictureOf(Unit(held.unit)), {kSetTmpBreakPtAtCallerNIdx, {}});
        // The call node gets a temporary breakpoint, which is found when the callee is left.
        // Stepping out of "doubles.kq" under "watched.kq" therefore stops at node 3 of the caller,
        // behind the call. In a program's own unit nobody is marked, and it just resumes.
        if (held.callerUnit != kNobody)
            Unit(held.callerUnit).marks[size_t(held.callerNode)] |= kNodeTempBreak;
        GoOn(sequence, program, true);
    }
    void GoOn(Sequence& sequence, Program& program, bool resumes)
    {
        UnitInSequence& unit = Unit(program.walk->Held().unit);
        sequence.Note((resumes ? "resume " : "step ") + unit.name);
        // Resuming clears the step marks of this unit alone. A single step leaves them, and they
        // hold the program at the next node.
        if (resumes) {
            unit.flags &= ~(kDebugPaused | kDebugStepping);
            unit.MarkAll(kNodeStep, false);
            Person().Resume(PictureOf(unit));
        } else {
            Person().Fire(PictureOf(unit));
        }
        program.state = Walk::kWaits;
    }
    void Do(Sequence& sequence)
    {
        TakeTurn(sequence);
        // Only programs with a predictable path are used here; the others stay idle.
        Program& program = m_programs[sequence.Below(kWithModel)];
        // The cases: 0 for connections, 1 to 4 for marks, 5 for a limit, 20 and 21 for Watch. The
        // rest starts a program that doesn't run. For one that runs, 6 stops it, and if it is
        // held, 7 to 9 step in, 10 to 12 step out, 13 and 14 resume, and 15 to 19 step.
        const uint32_t choice = sequence.Below(22);
        if (choice >= 20) {
            Watch(sequence, false);
        } else if (choice == 0) {
            if (m_debuggers.size() > 1 && sequence.OneIn(3))
                return LeaveOthers(sequence);
            // A refusal can be expected only while every debugger of this fixture is connected.
            // After one has left, there is room for another.
            if (m_debuggers.size() == m_all && sequence.OneIn(2)) {
                sequence.Note("one debugger too many connects");
                return ExpectRefusal();
            }
            sequence.Note("a debugger disconnects, and connects again");
            Leave();
            Come();
        } else if (choice < 5) {
            Mark(sequence);
        } else if (choice == 5) {
            MoveProbe(sequence);
        } else if (!program.walk) {
            Start(sequence, program);
        } else if (choice == 6) {
            Stop(sequence, program);
        } else if (program.Held()) {
            choice < 10 ? StepIn(sequence, program) : choice < 13 ? StepOut(sequence, program) : GoOn(sequence, program, choice < 15);
        }
    }

    // -- What can be seen

    const Standing* HeldIn(int32_t unit) const
    {
        // At most one program can be held in a unit, as Enter admits one at a time.
        for (const Program& program : m_programs)
            if (const Standing* const held = program.Held(); held && held->unit == unit)
                return held;
        return nullptr;
    }
    bool Agrees()
    {
        for (int32_t i = 0; i < int32_t(m_units.size()); i++)
            for (const Debugger& debugger : m_debuggers)
                if (const Standing* const held = HeldIn(i); debugger.pictures[size_t(i)]->HeldAt() != (held ? held->node : 0))
                    return false;
        // After GoOnWhoCan, a program that still waits is in front of a unit that another one
        // uses. "doubles.kq" is the only one that the two modelled programs share, so its queue
        // must have just as many entries.
        const auto waiting = std::ranges::count_if(m_programs, [](const Program& program) { return program.walk && program.state == Walk::kWaits; });
        return Unit(kDoubles).gexon->m_execution.DataBlock()->Header()->entry.waitQueue->count == waiting &&
               std::ranges::all_of(m_programs, [this](const Program& program) { return Runs(program) == program.walk.has_value(); });
    }
    void Update()
    {
        for (const Debugger& debugger : m_debuggers)
            debugger.watcher->Update();
    }
    void AwaitModel()
    {
        // If the time runs out, this returns without an error, and Compare then reports what
        // differs.
        for (LongWait wait; !Agrees() && wait.GoesOn();)
            Update();
        // One more update takes in what arrived after the sides first agreed, such as changed
        // flags or marks, which Agrees doesn't look at.
        Update();
    }
    void Compare()
    {
        for (const Program& program : m_programs)
            EXPECT_EQ(Runs(program), program.walk.has_value()) << Unit(program.unit).name;
        CompareResults();
        for (const UnitInSequence& unit : m_units)
            CompareMarks(unit);
        // m_turn itself counts here, because Person and PictureOf choose the debugger by it.
        for (m_turn = 0; m_turn < m_debuggers.size(); m_turn++)
            ComparePictures();
        m_turn = 0;
        CompareDisplays();
        CompareProfile();
    }
    void CompareDisplays()
    {
        for (size_t i = 0; i < std::size(m_displays); i++) {
            const UnitInSequence& unit = Unit(kWithWire[i / kDisplaysOfWire]);
            if (const std::optional<int32_t> value = unit.shown[i % kDisplaysOfWire]) {
                EXPECT_EQ(Get(m_displays[i], 0), *value) << unit.name << ", display " << i;
            }
        }
    }
    // The runs of a unit and all its clones, which share one row of the profile.
    std::optional<uint32_t> RunsOf(const std::string& name) const
    {
        // The sum is known only if it is known for every clone. If one of the four clones of
        // "triples.kq" was stopped in its run, the whole row is skipped. A name that isn't in the
        // model, such as that of a probe, gives no number either.
        std::optional<uint32_t> runs;
        for (const UnitInSequence& unit : m_units)
            if (unit.gexon->GetOriginal()->m_identity.GetDelimitedName() != name)
                continue;
            else if (unit.runs)
                runs = runs.value_or(0) + *unit.runs;
            else
                return std::nullopt;
        return runs;
    }
    void CompareProfile()
    {
        if (IsKQProfilingOff())
            return;
        for (const ProfSnapshotRow& row : GatherSnapshot(GetMyComputerJQContext()).rows)
            if (const std::optional<uint32_t> runs = RunsOf(row.name)) {
                EXPECT_EQ(row.figures.runs, *runs) << "wrong number of runs of " << row.name;
            }
    }
    void ComparePictures()
    {
        for (int32_t i = 0; i < int32_t(m_units.size()); i++) {
            const UnitInSequence& unit = Unit(i);
            const Standing* const held = HeldIn(i);
            const DebuggerState& state = PictureOf(unit).state;
            EXPECT_EQ(PictureOf(unit).HeldAt(), held ? held->node : 0) << unit.name;
            if (const CountedPtr<PendingNode> shown = state.FirstPendingNode(); shown && held) {
                EXPECT_EQ(shown->callerNode, held->callerNode) << unit.name;
                EXPECT_EQ(shown->callerID, held->callerUnit == kNobody ? 0 : int32_t(PictureOf(Unit(held->callerUnit)).unit));
            }
            EXPECT_EQ(state.Flags(), unit.flags) << unit.name << ": the debugger shows wrong flags";
            // The debuggers are checked for these four marks. The short-lived ones, such as
            // kNodeTempBreak, are compared in CompareMarks, which looks at the whole byte in the
            // engine.
            for (int32_t node = 1; node < unit.Count(); node++)
                for (const NodeDebugFlags mark : {kNodeStep, kNodeHilite, kNodeSignalBreak, kNodeBreak})
                    EXPECT_EQ(state.HasMark(node, mark), bool(unit.marks[size_t(node)] & mark)) << unit.name << " " << node << " " << int(mark);
        }
        // Highlighting also shows wires whose node hasn't run yet, and these may have the value of a run before the debugger came.
        for (const int32_t number : kWithWire)
            if (const std::string shown = Person().ValueOnWire(PictureOf(Unit(number)), kWire); Unit(number).onWire) {
                EXPECT_EQ(shown, Word(uint32_t(*Unit(number).onWire))) << Unit(number).name;
            }
    }
    void CompareResults()
    {
        // Programs that are still running are left out, since their result may change at any
        // moment.
        for (const Program& program : m_programs)
            if (!program.walk) {
                EXPECT_EQ(Get(Unit(program.unit).gexon, kResult), program.result) << Unit(program.unit).name;
            }
    }
    static void CompareMarks(const UnitInSequence& unit)
    {
        const IDebugger* const debugger = unit.gexon->GetDebugger();
        const uint32_t flags = kDebugPaused * bool(debugger->IsPaused()) | kDebugStepping * bool(debugger->IsSingleStepping());
        EXPECT_EQ(flags, unit.flags) << unit.name;
        for (int32_t node = 1; node < unit.Count(); node++) {
            const uint8_t marks = unit.marks[size_t(node)];
            EXPECT_EQ(Component<IDebuggee>::Get().SStepFlag(unit.gexon->m_execution.DataBlock()->Header(), node), marks) << unit.name << " " << node;
            EXPECT_EQ(debugger->HasBreakPoint(node), bool(marks & kBreakPoints)) << unit.name << " " << node;
        }
    }

    void Play(Sequence& sequence)
    {
        constexpr int kOperations = 60;
        Come();
        // Ends at the first difference, so that the notes of the sequence lead up to it.
        for (int i = 0; i < kOperations && !HasFailure(); i++) {
            Do(sequence);
            GoOnWhoCan();
            AwaitModel();
            Compare();
        }
        Leave();
    }

    // -- Debuggers act without waiting for programs. Where these stop isn't predictable then, but all of them end, and no marks remain.

    void DoWhileTheyRun(Sequence& sequence, uint32_t programs)
    {
        // Changes of the model's marks don't matter here, as walks aren't moved and Leave clears
        // the marks. A walk only tells that a program was started and its end isn't recorded yet.
        TakeTurn(sequence);
        Program& program = m_programs[sequence.Below(programs)];
        UnitInSequence& unit = Unit(int32_t(sequence.Below(uint32_t(m_units.size()))));
        const uint32_t choice = sequence.Below(21);
        if (choice == 20) {
            Watch(sequence, true);
        } else if (!Runs(program)) {
            // The program ran to its end by itself, so the full result is due. It is compared
            // before the next start overwrites it.
            if (program.walk)
                HasEnded(program);
            CompareResults();
            Start(sequence, program);
        } else if (choice < 7) {
            Mark(sequence);
        } else if (choice == 7) {
            MoveProbe(sequence);
        } else if (choice < 10) {
            sequence.Note("step into a call of " + unit.name);
            Person().Change(PictureOf(unit), {kSetOpenFPWhenSteppedIn, {int32_t(sequence.Below(uint32_t(unit.Count())))}});
        } else if (choice == 10) {
            sequence.Note("step out of " + unit.name);
            Person().Change(PictureOf(unit), {kSetTmpBreakPtAtCallerNIdx, {}});
        } else if (choice == 11) {
            sequence.Note("stop " + Unit(program.unit).name);
            EXPECT_EQ(ContextResetKQ(Unit(program.unit).gexon->m_execution.DataBlock(), 0), kNoErr);
            RunUntil([&] { return !Runs(program); });
            program.walk.reset();
            // The program may have written its result just before it was stopped, or not, so the
            // engine's value is taken as it is.
            program.result = Get(Unit(program.unit).gexon, kResult);
        } else if (choice == 12) {
            sequence.Note("a debugger vanishes, and connects again");
            Leave();
            ExpectNoMarks();
            Come();
        } else if (PictureOf(unit).HeldAt()) {
            const bool resumes = sequence.OneIn(2);
            sequence.Note((resumes ? "resume " : "step ") + unit.name);
            resumes ? Person().Resume(PictureOf(unit)) : Person().Fire(PictureOf(unit));
        }
    }
    void PlayWhileTheyRun(Sequence& sequence)
    {
        constexpr int kOperations = 150;
        Come();
        for (int i = 0; i < kOperations && !HasFailure(); i++)
            DoWhileTheyRun(sequence, kAll);
        Leave();
        ExpectNoMarks();
    }
    // Without memory the engine may disconnect a debugger.
    void PlayWithoutMemory(Sequence& sequence)
    {
        constexpr int kOperations = 150;
        Come();
        for (int i = 0; i < kOperations && !HasFailure(); i++)
            try {
                // The failures are mixed with ordinary actions. Those show whether the engine
                // still serves the debuggers and runs the programs correctly after an allocation
                // has failed.
                if (sequence.OneIn(3))
                    ChangeWithoutMemory(sequence);
                if (sequence.OneIn(5))
                    RunWithoutMemory(sequence);
                DoWhileTheyRun(sequence, kWithInstance);
            } catch (const std::exception&) {
                // A lost connection shows as an exception in the debugger. Starting afresh brings
                // both sides back to a known state.
                sequence.Note("the engine has disconnected the debugger");
                Leave();
                Come();
            }
        Leave();
        ExpectNoMarks();
    }
    // One allocation of the main loop fails while it serves a debugger and the programs.
    void ChangeWithoutMemory(Sequence& sequence)
    {
        const UnitInSequence& unit = Unit(int32_t(sequence.Below(uint32_t(m_units.size()))));
        // The limit is a random power of two from 1 to 128, so small numbers are more likely than
        // large ones. Failures close to the start of the work are thus met more often.
        const auto allocation = int32_t(sequence.Below(1u << sequence.Below(8)));
        sequence.Note("change " + unit.name + " without memory, " + std::to_string(allocation));
        TakeTurn(sequence);
        Picture& picture = PictureOf(unit);
        if (picture.HeldAt() && sequence.OneIn(2))
            Person().BeginChange(picture, {kFire, {picture.state.FirstPendingNode()->qeIndex}});
        else
            Person().BeginChange(picture, {kChangeUserBreakPoints, {kAllNodes, kNodeBreak, sequence.OneIn(2)}});
        // Set up after the change was begun and the note was written, so that the count starts
        // with the work of the loop below.
        const FailingAllocation failing(allocation);
        for (int32_t turns = 0; turns < 20; turns++) {
            RunIdleStep(true);
            (void)GetOSEventProcessor()->HandleEvent(false, nullptr);
        }
    }
    // One allocation of the threads that run the programs fails.
    void RunWithoutMemory(Sequence& sequence)
    {
        Program& first = m_programs[sequence.Below(kWithInstance)];
        if (!Runs(first)) {
            if (first.walk)
                HasEnded(first);
            Start(sequence, first);
        }
        // Between 0 and 15, again with more weight on small numbers.
        const auto allocation = int32_t(sequence.Below(1u << sequence.Below(5)));
        sequence.Note("run without memory, " + std::to_string(allocation));
        const FailingProgram failing(allocation);
        // Any of the running programs may be the one that fails, so none of the results is
        // predicted until Start clears the flag.
        for (Program& program : m_programs)
            program.lackedMemory = true;
        // Returns early once the allocation has failed. If the programs need fewer allocations,
        // nothing fails, and the hook goes away after ten turns.
        for (int32_t turns = 0; turns < 10 && !failing.HasFailed(); turns++) {
            ThSleep(1);
            RunIdleStep(true);
            (void)GetOSEventProcessor()->HandleEvent(false, nullptr);
        }
        if (failing.HasFailed())
            sequence.Note("a program had no memory");
    }
    void ExpectNoMarks()
    {
        for (const UnitInSequence& unit : m_units) {
            // The whole byte must be 0, so leftovers of step marks and put-off pauses count as
            // well as breakpoints.
            for (int32_t node = 1; node < unit.Count(); node++)
                EXPECT_EQ(Component<IDebuggee>::Get().SStepFlag(unit.gexon->m_execution.DataBlock()->Header(), node), 0) << unit.name << " " << node;
            EXPECT_FALSE(unit.gexon->GetDebugger()->GetPendingNodeIdx(nullptr, nullptr)) << unit.name;
        }
    }

    std::vector<UnitInSequence> m_units;
    // The first two call "doubles.kq", which runs one call at a time. The others call "fives.kq", and their instance of it isn't predictable.
    static constexpr uint32_t kWithModel = 2, kAll = 5;
    static constexpr uint32_t kWithInstance = kAll - 1;  // one more program would need a new instance of "fives.kq", and stop without memory
    // The second number is the factor between input and result. With the number 10, "tour.kq"
    // returns 540, and the wire in "watched.kq" holds 30.
    Program m_programs[kAll] = {{kTour, 54}, {kOther, 6}, {kSharing, 5}, {kSharingToo, 5}, {kSharingAsWell, 5}};
    std::vector<Debugger> m_debuggers;  // those that are connected at present
    Gexon* m_limits[std::size(kWithWire)] = {};
    Gexon* m_displays[std::size(kWithWire) * kDisplaysOfWire] = {};
    std::vector<Gexon*> m_loaded;  // units that the test loaded itself, not those that came with a caller
    Gexon* m_guest = nullptr;
    // m_turn is the index of the debugger that acts, m_all the number that Come connected.
    size_t m_turn = 0, m_all = 0;
};

class RemoteDebuggerSequences : public DebuggedRemotely<DebuggerSequences> {
protected:
    RemoteDebuggerSequences() : DebuggedRemotely("RTTarget.LaunchAppAtBoot=True\n") {}

    void Connect() override { Let<RemoteDebugger>(); }
    void ExpectRefusal() override
    {
        constexpr MgErr kIsDebugged = 1443;
        PanelClient client(PortForDebuggers(), [](const std::function<bool()>& done) { RunUntil(done); });
        client.Say(kFPConnectRequest, "\4Anna", {0x10008000, 0, 17});
        EXPECT_EQ(client.Hear().header.error, kIsDebugged);
    }
};

// A remote debugger and a development host debug the application at the same time.
class BothDebuggersSequences : public RemoteDebuggerSequences {
protected:
    // The host has index 0 and the remote debugger index 1. The tests below use this to let a
    // particular one of them leave.
    void Connect() override
    {
        Let<DevelopmentHost>();
        Let<RemoteDebugger>();
    }
};

}  // namespace

TEST_F(DebuggerSequences, OfAHostStopWhereTheModelSays)
{
    RunSequences(2, [this](Sequence& sequence) { Play(sequence); });
}

TEST_F(BothDebuggersSequences, SeeTheSame)
{
    RunSequences(2, [this](Sequence& sequence) { Play(sequence); });
}

// A debugger isn't shown a clump that only the other debugger says is held.
TEST_F(BothDebuggersSequences, ShowOnlyClumpsThatAreHeld)
{
    Come();
    const CountedPtr node = new PendingNode;
    // No program runs here, so the pending node that is made up from these numbers exists in no
    // unit.
    node->qeIndex = 4;
    node->codeNode = 2;
    for (m_turn = 0; m_turn < m_debuggers.size(); m_turn++) {
        Person().Change(PictureOf(Unit(kWatched)), DebugMethod(node));
        // With two debuggers, !m_turn is the index of the other one.
        m_debuggers[!m_turn].watcher->Update();
        EXPECT_EQ(m_debuggers[!m_turn].pictures[kWatched]->HeldAt(), 0);
        // The claim is removed from the debugger's own picture, which would otherwise still show
        // it in the next round.
        PictureOf(Unit(kWatched)).state.ClearPendingQueue();
    }
    m_turn = 0;
    Leave();
}

TEST_F(BothDebuggersSequences, KeepTheirProbesWhenTheOtherOneLeaves)
{
    Come();
    // The probe is hooked without telling the model. Leave takes it off, as it does with all
    // displays.
    DataSpace* const probed = Unit(kWatched).gexon->m_execution.DataBlock();
    ASSERT_EQ(Component<IProbeRuntime>::Get().HookProbe(m_displays[0], probed, uint32_t(Unit(kWatched).nodes.front().number), kWire), kNoErr);
    m_debuggers.erase(m_debuggers.begin());
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    EXPECT_EQ(probed->Header()->probeUnits, m_displays[0]);
    Leave();
}

// The host has attached to a clone, but not to its original. The remote debugger has attached to the original.
TEST_F(BothDebuggersSequences, KeepTheirBreakPointsInClonesWhenTheOtherOneLeaves)
{
    constexpr int32_t kTimes = 2;
    Come();
    // This must be a reference, because PictureOf works with the address of the unit.
    const UnitInSequence& clone = Unit(kTriplesOfWatched);
    Person().Mark(PictureOf(clone), kTimes, kNodeBreak);
    m_debuggers.pop_back();
    RunUntil([] { return AllFPConnections().empty(); });
    EXPECT_TRUE(clone.gexon->GetDebugger()->HasNodeBreakPoint(kTimes));
    Leave();
    ExpectNoMarks();
}

TEST_F(DebuggerSequences, HoldNobodyWithoutMemory)
{
    RunSequences(2, [this](Sequence& sequence) { PlayWithoutMemory(sequence); });
}

TEST_F(RemoteDebuggerSequences, HoldNobodyWithoutMemory)
{
    RunSequences(2, [this](Sequence& sequence) { PlayWithoutMemory(sequence); });
}

TEST_F(DebuggerSequences, ChangeMarksWhileProgramsRun)
{
    RunSequences(2, [this](Sequence& sequence) { PlayWhileTheyRun(sequence); });
}

TEST_F(RemoteDebuggerSequences, StopWhereTheModelSays)
{
    RunSequences(2, [this](Sequence& sequence) { Play(sequence); });
}

TEST_F(RemoteDebuggerSequences, ChangeMarksWhileProgramsRun)
{
    RunSequences(2, [this](Sequence& sequence) { PlayWhileTheyRun(sequence); });
}

TEST_F(BothDebuggersSequences, ChangeMarksWhileProgramsRun)
{
    RunSequences(2, [this](Sequence& sequence) { PlayWhileTheyRun(sequence); });
}
