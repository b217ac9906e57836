// A person's session with a program that runs in the whole engine, from the first breakpoint to the cable that is pulled.
#include "components/IDebugger.h"
#include "core/memory/AutoDeletor.h"
#include "debugger/trace/TraceTool.h"
#include "diagnostics/EventLogReader.h"
#include "engine/support/DebuggingHost.h"
#include "engine/support/ScriptedEngine.h"
#include "host/connection/RTProtocol.h"
#include "units/testset/TestSet.h"
#include <fstream>
#include <map>
#include <set>

namespace {

// The numbers under which SetValue and ValueOf address the watched program's input (0) and its
// result (1).
enum Terminal : int32_t { kNumber, kResult };
// kBegin, kDouble and kTriple are nodes 2, 3 and 4 of the watched program. kTimes starts again at
// 2 because it is a node of another unit, the clone of triples.kq.
enum Node : int32_t { kBegin = 2, kDouble, kTriple, kTimes = 2 };
// The channels count up from 5 to 10. They are chosen here, by the host's side, and name a unit in
// the messages. The second test uses kLimitChannel for deafprobe.kq.
enum HostChannel : uint32_t { kWatchedChannel = 5, kDoublesChannel, kTriplesChannel, kCloneChannel, kProbeChannel, kLimitChannel };
constexpr int32_t kGiven = 1;  // the number of the wire

// The parts of the session share one host and one loaded program. They take off the marks they
// set, so the next part can start the program without being held by an old breakpoint. The probes
// of ProbeWires stay in place, however.
class HostSession : public ScriptedEngine {
protected:
    using Host = DebuggingHost<TalkingHost>;

    HostSession() : ScriptedEngine("debugging=True\nRT_FPProtocol.Port=0\n") {}

    void SetUp() override
    {
        ScriptedEngine::SetUp();
        // The watched program calls these two units, so they are loaded before it.
        Load("doubles.kq");
        Load("triples.kq");
        m_watched = Load("watched.kq");
        m_port = PortForHosts();
    }
    void TearDown() override
    {
        RemoveUnit(m_watched);
        // Drops the lines gathered so far. The loop below then judges just what the shutdown
        // itself reports.
        m_lines.Take();
        ScriptedEngine::TearDown();
        for (const DebugLine& line : m_lines.Take())
            EXPECT_EQ(line.text.find("Leaking"), std::string::npos) << line.text;
    }

    // Returns without waiting for the run. The caller follows up with WaitUntilHeld if something
    // will stop the program, else with ExpectEnd.
    static void Start(Host& host, Picture& watched, int32_t number)
    {
        host.SetValue(watched, kNumber, number);
        host.Run(watched);
    }
    // The result is read after the end, since it belongs to a finished run. The program multiplies
    // by 2 and then by 3, so 7 gives 42.
    static void ExpectEnd(Host& host, Picture& watched, int32_t result)
    {
        host.AwaitEnd(watched);
        EXPECT_EQ(host.ValueOf(watched, kResult), result);
    }

    // -- The parts of the session

    static std::string ImageOfProbe(const std::string& name, uint32_t probedChannel, int32_t node, int32_t wire)
    {
        std::ifstream file(std::string(UNIT_FILES) + "/" + name, std::ios::binary);
        std::string image = UnitImage(name, {std::istreambuf_iterator<char>(file), {}});
        // Three neighbouring fields of the record are overwritten at once, beginning with
        // callerIndex, so the order here must match their order in KQImageRecord. A probe on wire
        // 1 of node 2 in the watched program gets 2, 1, 5.
        const uint32_t place[] = {uint32_t(node), uint32_t(wire), probedChannel};
        std::memcpy(&image[offsetof(KQImageRecord, callerIndex)], place, sizeof place);
        return image;
    }
    // Returns what the engine answers in the end.
    static MgErr Deploy(Host& host, const std::string& name, uint32_t hostChannel, const std::string& image)
    {
        host.Tell(kOpDownloadManifest, DownloadManifest({name}, GetMyComputerJQContext()));
        // The engine may refuse at different moments, so no fixed order of answers is expected
        // here, unlike in Download. A request for the image is answered whenever it comes, other
        // messages are passed over, and the acknowledgement of the manifest ends the loop.
        for (;;) {
            const RTCommandHeader header = host.Hear();
            if (header.opCode == kOpRequestLinkObjImage)
                host.Tell(kOpDownLoadImage, image, hostChannel);
            if (header.opCode == kOpDownloadManifestAck)
                return header.error;
        }
    }
    // For a probe that must be accepted: manifest, request, image, acknowledgement of the image,
    // acknowledgement of the manifest. It waits for the last one, too, so that the deployment is
    // complete when the caller goes on.
    static void Download(Host& host, const std::string& name, uint32_t hostChannel, uint32_t probedChannel, int32_t node, int32_t wire)
    {
        host.Tell(kOpDownloadManifest, DownloadManifest({name}, GetMyComputerJQContext()));
        (void)host.Await(kOpRequestLinkObjImage);
        host.Tell(kOpDownLoadImage, ImageOfProbe(name, probedChannel, node, wire), hostChannel);
        EXPECT_EQ(host.Await(kOpDownLoadAck).error, kNoErr) << name;
        (void)host.Await(kOpDownloadManifestAck);
    }

    void StepThroughCalls(Host& host, Picture& watched, Picture& doubles, Picture& clone)
    {
        host.Mark(watched, kDouble, kNodeBreak);
        Start(host, watched, 7);
        host.WaitUntilHeld(watched);
        EXPECT_EQ(watched.HeldAt(), kDouble);
        // With this set for the node, the next Fire enters the called unit, and the program is
        // held in doubles.kq instead of behind the node.
        host.Change(watched, {kSetOpenFPWhenSteppedIn, {kDouble}});
        host.Fire(watched);
        host.WaitUntilHeld(doubles);
        const auto caller = std::pair(watched.unit, int32_t(kDouble));
        // The pending node knows who called it: the watched unit, at node 3. The host needs this
        // to lead the person back to the call.
        EXPECT_EQ(doubles.state.FirstPendingNode()->callers, std::vector{caller});
        // Asks for a stop in the caller, so that the return from doubles.kq can be seen. The
        // program is then held at node 3 a second time, although the node isn't called twice.
        host.Change(doubles, {kSetTmpBreakPtAtCallerNIdx, {}});
        host.Resume(doubles);
        host.WaitUntilHeld(watched);
        EXPECT_EQ(watched.HeldAt(), kDouble);  // behind the call
        host.Mark(watched, kDouble, kNodeBreak, false);
        // The call runs in a clone of triples.kq, so the breakpoint is set in the clone's picture
        // and not in that of triples.kq.
        host.Mark(clone, kTimes, kNodeBreak);
        host.Resume(watched);
        host.WaitUntilHeld(clone);
        host.Mark(clone, kTimes, kNodeBreak, false);
        host.Resume(clone);
        ExpectEnd(host, watched, 42);
    }

    void WatchItRun(Host& host, Picture& watched)
    {
        host.Change(watched, {kChangeDebugState, {kDebugHiliting, true}});
        host.Mark(watched, kAllNodes, kNodeHilite);
        Start(host, watched, 1);
        std::vector<int32_t> shown;
        // Three nodes with two stops for each make six rounds. The Fire of the last round lets the
        // program run to its end.
        for (int i = 0; i < 6; i++) {
            host.WaitUntilHeld(watched);
            shown.push_back(watched.HeldAt());
            host.Fire(watched);
        }
        EXPECT_EQ(shown, (std::vector<int32_t>{kBegin, kBegin, kDouble, kDouble, kTriple, kTriple}));
        ExpectEnd(host, watched, 6);
        host.Mark(watched, kAllNodes, kNodeHilite, false);
        host.Change(watched, {kChangeDebugState, {kDebugHiliting, false}});
    }

    void ProbeWires(Host& host, Picture& watched)
    {
        // Must be switched on before the run, because the engine is asked for the value of the
        // wire after the program has ended.
        host.Tell(kOpSetAfterProbesState, "", kWatchedChannel, watched.channel, kKQAfterProbesOn.GetBits());
        EXPECT_EQ(host.Await(kOpSetAfterProbesStateAck).error, kNoErr);
        Start(host, watched, 3);
        ExpectEnd(host, watched, 18);
        host.Tell(kOpGetAPData, "", kWatchedChannel, watched.channel, kGiven);
        EXPECT_EQ(host.Await(kOpGetAPDataAck).error, kNoErr);
        // The value arrives as a 32-bit number with the highest byte first. The length is given
        // because the text would otherwise end at the first zero byte.
        EXPECT_EQ(host.tail, std::string("\0\0\0\3", 4));

        Download(host, "probe.kq", kProbeChannel, kWatchedChannel, kBegin, kGiven);
        Picture& probe = host.Attach("probe.kq", kProbeChannel);
        host.OpenPanel(probe);
        const auto expectShown = [&](int32_t value) { EXPECT_EQ(host.ValueOf(probe, 0), value); };
        expectShown(3);  // the value that the wire had before the probe came
        // This second probe on the same wire lets 40 pass and stops the program at 41. It stays
        // there, so the later parts of the session start with small numbers.
        Download(host, "limit.kq", kLimitChannel, kWatchedChannel, kBegin, kGiven);
        Start(host, watched, 40);
        ExpectEnd(host, watched, 240);
        expectShown(40);
        Start(host, watched, 41);
        host.WaitUntilHeld(watched);  // the probe's own code stops the program
        EXPECT_EQ(watched.HeldAt(), kBegin);
        // The first probe already shows the new value while the program is held at the node.
        expectShown(41);
        host.Resume(watched);
        ExpectEnd(host, watched, 246);
        host.Tell(kOpRunSmartProbe, "", kWatchedChannel, watched.channel, kGiven);
        EXPECT_EQ(host.Await(kOpRunSmartProbeAck).error, kNoErr);
    }

    // What the test keeps of one row of the profile. It also serves as a scratch place for a
    // callee's figures, which are read merely to move the reader on.
    struct Cost {
        int32_t runs = 0;
        uint32_t bytes = 0;
        std::set<std::string> callees;
    };
    static std::map<std::string, Cost> ReadProfile(BinDataReader& reader)
    {
        // Widths of the fields that are skipped: 80, 20 and 8 bytes. In a block of figures the
        // bytes of memory thus stand at offset 80 and the runs at 104, and the block is 116 bytes
        // long. This kTimes hides the node of the same name.
        constexpr uint32_t kTimes = 10 * sizeof(double), kOtherMemory = 5 * sizeof(uint32_t), kAverage = sizeof(double);
        std::map<std::string, Cost> costs;
        const auto readFigures = [&](Cost* cost) {
            reader.Skip(kTimes);
            cost->bytes = reader.ReadU32();
            reader.Skip(kOtherMemory);
            cost->runs = reader.ReadI32();
            reader.Skip(kAverage);
        };
        // Two names follow each other in different string formats. Both must be read to reach the
        // next field, but just the first is returned.
        const auto readNames = [&] {
            std::string name, shown;
            reader.ReadLStrAsNarrow(&name);
            reader.ReadPStrAsNarrow(&shown, 1);
            return name;
        };
        reader.Skip(2 * sizeof(uint32_t));
        EXPECT_EQ(reader.ReadU8(), 1) << "the profile must contain memory figures";
        // The test for an error keeps a damaged or cut-off profile from driving the loop on with a
        // wrong count.
        for (int32_t rows = reader.ReadI32(); rows > 0 && !reader.GetError(); rows--) {
            reader.Skip(sizeof(int16_t));
            // In a row the names come before the figures, in a callee's entry behind them. The
            // reference stays valid while the callees are read, because a std::map doesn't move
            // its elements.
            Cost& unit = costs[readNames()];
            readFigures(&unit);
            for (int32_t parts = reader.ReadI32(); parts > 0 && !reader.GetError(); parts--) {
                Cost callee;
                reader.Skip(sizeof(int16_t));
                readFigures(&callee);
                unit.callees.insert(readNames());
                reader.Skip(sizeof(int32_t));
            }
        }
        return costs;
    }
    static void TakeProfile(Host& host, Picture& watched)
    {
        // Three 32-bit words, highest byte first. The length is explicit on account of the zero
        // bytes.
        std::string units = std::string("\0\0\0\0\0\0\0\1\0\0\0\0", 12);  // the 1 asks for the use of memory, too
        for (const uint32_t channel : {kWatchedChannel, kDoublesChannel, kTriplesChannel}) {
            const uint32_t unit[] = {channel, kKQVisible.GetBits(), kStandardKQ};
            units += Bytes(unit, sizeof unit);
        }
        host.Tell(kOpTurnProfileOn, units);
        // The answer to the ping shows that the engine has got past the message before it.
        // Otherwise the first run might start too early to be counted.
        host.Tell(kOpPing, "");
        (void)host.Await(kOpPingAck);
        for (int i = 0; i < 3; i++) {
            Start(host, watched, 1);
            ExpectEnd(host, watched, 6);
        }
        host.Tell(kOpHJQReqProfileData, "");
        EXPECT_EQ(host.Await(kOpRJQRetProfileData).error, kNoErr);
        std::map<std::string, Cost> costs;
        host.Read(0, [&](BinDataReader& reader) { costs = ReadProfile(reader); });
        // A unit that is missing from the profile gets an empty Cost here and fails with 0 runs.
        // The runs of the clone are expected under the name triples.kq.
        for (const char* const name : {"watched.kq", "doubles.kq", "triples.kq"})
            EXPECT_EQ(costs[name].runs, 3) << name;
        EXPECT_GT(costs["watched.kq"].bytes, 0u);
        EXPECT_EQ(costs["watched.kq"].callees, (std::set<std::string>{"doubles.kq", "triples.kq"}));
        host.Tell(kOpTurnProfileOff, "");
    }

    // Returns the numbers of the units that ran.
    static std::set<int32_t> TracedUnits()
    {
        constexpr uint32_t kUnitExits = 256;
        std::set<int32_t> units;
        const AutoDSHandle<Int32ArrayHandle> data(NewHandleOf<Int32Array>());
        uint32_t id, words;
        // The first call has restart 1 and begins at the start of the log; the later ones have 0
        // and go on from there.
        for (int32_t restart = 1; EventLoggingEnumLogEntry(restart, &id, nullptr, nullptr, nullptr, &words, data); restart = 0)
            if ((id & 0xFFFF) == kUnitExits && words)
                units.insert((*data)->elements[0]);
        return units;
    }
    // The trace is switched on at the engine, not by the host.
    void RecordTrace(Host& host, Picture& watched)
    {
        OnMainLoop([] {
            TraceToolConfigure(1, 0, nullptr);
            TraceToolEnableLogging(1);
        });
        Start(host, watched, 1);
        ExpectEnd(host, watched, 6);
        OnMainLoop([this] {
            // Logging stops before the log is read, and the tool is set back after that.
            TraceToolEnableLogging(0);
            const std::set<int32_t> traced = TracedUnits();
            // The clone is looked up instead of triples.kq because it is what ran. limit.kq is
            // there because ProbeWires has deployed it, so this part must come later.
            for (const Gexon* const unit : {m_watched, FindKQByName("doubles.kq"), FindKQByName("triples.kq")->m_clones->At(0), FindKQByName("limit.kq")})
                EXPECT_TRUE(traced.contains(int32_t(unit->m_execution.dataBlock->Header()->reservedF[0]))) << unit;
            TraceToolConfigure(0, 0, nullptr);
        });
    }

    uint16_t m_port = 0;
    Gexon* m_watched = nullptr;
};

}  // namespace

TEST_F(HostSession, SeesAndSteersAProgramAndLeavesItRunning)
{
    Play([&] {
        {
            // The host lives in an inner block, so its destructor cuts the connection while the
            // program is still held at kTriple.
            Host host(m_port);
            Picture &watched = host.Attach("watched.kq", kWatchedChannel), &doubles = host.Attach("doubles.kq", kDoublesChannel);
            (void)host.Attach("triples.kq", kTriplesChannel);
            host.OpenPanel(watched);
            StepThroughCalls(host, watched, doubles, host.Attach("triples.kq:1", kCloneChannel));
            WatchItRun(host, watched);
            ProbeWires(host, watched);
            TakeProfile(host, watched);
            RecordTrace(host, watched);

            host.Mark(watched, kTriple, kNodeBreak);
            Start(host, watched, 1);
            host.WaitUntilHeld(watched);
            host.Tell(kOpDoReset, "", kWatchedChannel, watched.channel);
            EXPECT_EQ(host.Await(kOpDoResetAck).error, kNoErr);
            ExpectEnd(host, watched, 6);  // still the result of the run before

            Start(host, watched, 2);
            host.WaitUntilHeld(watched);
        }  // the cable is pulled
        Host next(m_port);
        Picture& watched = next.Attach("watched.kq", kWatchedChannel);
        // Nothing of the former host may be left: no marks, no flags and no node at which a unit
        // is held.
        for (const Picture* const picture : {&watched, &next.Attach("doubles.kq", kDoublesChannel), &next.Attach("triples.kq", kTriplesChannel)})
            EXPECT_FALSE(picture->state.HasMarks(NodeDebugFlags(0xFF)) || picture->state.Flags() || picture->HeldAt()) << picture->channel;
        next.OpenPanel(watched);
        // There is no Start before this. The run that the former host left at the breakpoint has
        // gone on by itself, and 2 gives 12.
        ExpectEnd(next, watched, 12);
        Start(next, watched, 7);
        ExpectEnd(next, watched, 42);
    });
    // TearDown removes the unit, so the test first waits until the engine has noticed that the
    // last host is gone.
    RunUntil([this] { return !m_watched->GetDebugger()->isBeingDebugged(); });
}

// The probe may wait for a device, for example. The program goes on without it, and all other programs are served.
TEST_F(HostSession, GoesOnBehindAProbeThatDoesntEnd)
{
    // Looks the unit up anew at each call, since it disappears in the course of the test. No
    // pointer to it is kept.
    const auto probe = [] { return FindKQByName("deafprobe.kq"); };
    Play([&] {
        Host host(m_port);
        Picture& watched = host.Attach("watched.kq", kWatchedChannel);
        host.OpenPanel(watched);
        Download(host, "deafprobe.kq", kLimitChannel, kWatchedChannel, kBegin, kGiven);
        Start(host, watched, 7);
        // Waits until the probe has really been entered. Closing it earlier wouldn't test a probe
        // that is still running.
        Until([&] { return __atomic_load_n(&probe()->m_execution.dataBlock->Header()->probedElement, __ATOMIC_ACQUIRE); });
        host.Tell(kOpCloseInstrument, "", kLimitChannel, host.Attach("deafprobe.kq", kLimitChannel).channel);
        ExpectEnd(host, watched, 42);
        EXPECT_NE(Deploy(host, "deafprobe.kq", kLimitChannel, ImageOfProbe("deafprobe.kq", kWatchedChannel, kBegin, kGiven)), kNoErr)
            << "the probe was deployed again while the former one still runs";
    });
    RunUntil([this] { return !m_watched->GetDebugger()->isBeingDebugged(); });
    ASSERT_TRUE(probe()) << "the probe was removed although a thread still uses it";
    // Lets the waiting probe come to its end. The store is atomic because the probe's thread is
    // still using the unit; relaxed order is enough, as no other data is handed over with it.
    __atomic_store_n(&probe()->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED);
    // The removal that was put off takes place once the thread has left the probe.
    RunUntil([=] { return !probe(); });
}
