// Programs, hosts, clients and outside code all need the main thread, which itself waits for programs, also in the middle of events.
// No thread may wait for ever, and a program that only opens and closes units must get its turn all the time.
#include "app/clients/LibraryClient.h"
#include "app/start/StartUp.h"
#include "components/IJQMain.h"
#include "core/memory/AutoDeletor.h"
#include "core/times/Clock.h"
#include "engine/app/clients/HostThreads.h"
#include "engine/support/UnitArchive.h"
#include "exec/systems/ESystem.h"
#include "host/connection/RTProtocol.h"
#include "host/TalkingHost.h"
#include "remotecall/TSServer.h"
#include "server/calls/CallKQ.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "server/refs/KQRef.h"
#include "support/HeldUpThreads.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "units/KQDisposal.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <deque>
#include <fstream>
#include <list>
#include <mutex>

namespace {

class BusyMainThread : public OutsideCode {
protected:
    BusyMainThread() : OutsideCode("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\nRT_FPProtocol.Port=0\n"
                                   "AutoLaunchApps=\"/c/second.ini;/c/third.ini\"\n") {}

    void SetUp() override
    {
        std::ofstream(RootFolder() + "/c/second.ini") << "[jqrt]\nurl=Second\nRT_FPProtocol.Port=0\n";
        std::ofstream(RootFolder() + "/c/third.ini") << "[jqrt]\nurl=Third\nRT_FPProtocol.Port=0\n";
        OutsideCode::SetUp();
        NotePortsForHosts();
        gJQReady = 2;
        TSAllowIncomingConnections();
        m_port = PortForCallers();
        for (const auto& file : std::filesystem::directory_iterator(UNIT_FILES))
            if (file.path().extension() == ".kq")
                std::filesystem::copy(file.path(), RootFolder() + "/c/");
    }
    void TearDown() override
    {
        OutsideCode::TearDown();
        gJQReady = -1;
    }
    // Each application logs its own port as it starts: the engine's first, then those of the settings, the last one before the others.
    void NotePortsForHosts()
    {
        const std::string text = "started on Internet on port = ";
        for (const DebugLine& line : m_lines.Take())
            if (const size_t place = line.text.find(text); place != line.text.npos)
                m_hostPorts.push_back(uint16_t(std::stoi(line.text.substr(place + text.size()))));
        ASSERT_EQ(m_hostPorts.size(), 3u);
    }

    // -- The units

    // These units run with their initial values, and check whether they have been stopped.
    static constexpr const char* kUnits[] = {
        "announce", "asks", "bakes", "between", "boards", "borrows", "byref", "caller", "calls", "callslevels", "careless", "channel",
        "checks", "computes", "consoles", "counts", "doubles", "draws", "echoes", "elsewhere", "endless", "exchange", "factorial",
        "fails", "files", "fires", "fives", "flowmeter", "flowwatch", "gathers", "gauge", "gauges", "hark", "hears", "hello",
        "hurries", "idles", "kneads", "leaves", "lends", "less", "level", "levels", "limit", "listens", "loops", "measures", "orders", "otherlevel",
        "paces", "paints", "pair", "patient", "patrols", "pooltally", "quadruples", "rallies", "receives", "relay", "remotesum",
        "reviews", "runbyref", "salts", "sends", "shared", "shares", "stalls", "steps", "stuck", "sum", "sumthrice", "sumtwice", "supervises",
        "talk", "tallies", "tally", "times", "tour", "triples", "watched",
    };
    Gexon* Load(const std::string& name, JQContext* application = GetMyComputerJQContext())
    {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitAt("/c/" + name, application, &err);
        EXPECT_TRUE(unit) << name << ", err " << err;
        return unit;
    }

    // -- Calls. Those that don't end by themselves are stopped by another thread, which needs the main thread for that

    struct Call {
        std::string name;   // of the unit, for a call as from another engine
        DataSpace* caller;  // for any other call; otherwise null
        uint32_t begin = MilliSecs();
    };
    static inline std::mutex s_lock;
    static inline std::list<Call> s_calls;
    class CallInProgress {
    public:
        CallInProgress(const std::string& name, DataSpace* caller)
        {
            const std::lock_guard hold(s_lock);
            m_place = s_calls.insert(s_calls.end(), {name, caller});
        }
        ~CallInProgress()
        {
            const std::lock_guard hold(s_lock);
            s_calls.erase(m_place);
        }
        CallInProgress(const CallInProgress&) = delete;

    private:
        std::list<Call>::iterator m_place;
    };
    static void StopOldCalls(void*, void*, void*, void*)
    {
        const std::lock_guard hold(s_lock);
        for (const Call& call : s_calls)
            if (Gexon* const unit = MilliSecs() - call.begin > 30 && !call.caller ? RunningEngine::Find(("/c/" + call.name).c_str()) : nullptr)
                (void)ContextDoResetKQ(unit);
            else if (MilliSecs() - call.begin > 30 && IsLiveDataSpace(call.caller))
                ContextResetDataSpace(call.caller, 0);
    }

    // Runs the work in the next event loop that takes events, which may be one inside of a call.
    static void Post(std::function<void()> work)
    {
        const PostedProc handle = [](void* posted, void*, void*, void*) { (*std::unique_ptr<std::function<void()>>(static_cast<std::function<void()>*>(posted)))(); };
        ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = handle, .args = {new std::function(std::move(work))}}), kNoErr);
    }

    void CallByReference(const std::string& name, uint32_t port) const
    {
        uint32_t app = 0, ref = 0;
        KQParam* params = nullptr;
        TypeDesc pane = nullptr;
        if (port && OpenAppRef("127.0.0.1", port, 10000, &app, nullptr))
            return;
        if (!OpenKQRefTypeDesc(app, ("/c/" + name).c_str(), nullptr, kKQRefPlain, &ref, &params, &pane, nullptr)) {
            KQParamTable* table = nullptr;  // each terminal has the unit's own value
            (void)KQRefGetKQParamTable(ref, &table, nullptr, true, port);  // fails if it was closed just now
            for (int32_t i = 0; table && i < table->count; i++)
                table->Params()[i].size = 1;
            (void)SetParamTableFlags(ref);
            {
                const CallInProgress call(name, port ? nullptr : PxCallerDS(ref));
                (void)JQCallEx(ref, kCallPlain, nullptr, nullptr);
            }
            (void)CloseKQRef(&ref);
        }
        if (app)
            (void)CloseAppRef(&app);
    }
    static void AbortByReference(const std::string& file)
    {
        constexpr int32_t kAbort = 1004;
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t ref = 0;
        if (KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref))
            return;
        (void)KQRefDoMethod(ref, {.method = kAbort, .caller = kLocalCaller});
        (void)KQRefRelease(ref);
    }
    static void CallThroughLibrary(CJQClient* library, uint32_t index)
    {
        EPDSRecord record;
        if (ReserveEPDS(index, library, &record))
            return;
        for (int32_t i = 0; i < record.header->paramTable->count; i++)
            (void)CopyDefForJQDLL(&record, i);
        {
            const CallInProgress call("", record.header->owner);
            (void)CallKQFromDll(index, library, &record);
        }
        (void)ReleaseEPDS(index, library, &record);
    }

    void Play(Sequence& sequence);

    uint32_t m_port = 0;
    std::vector<uint16_t> m_hostPorts;
};

// A thread that does one job after the other, as a driver or a host does.
class Worker {
public:
    ~Worker() { m_ends = true; }
    void Do(std::function<void()> work)
    {
        const std::lock_guard hold(m_lock);
        m_works.push_back(std::move(work));
    }
    bool IsIdle()
    {
        const std::lock_guard hold(m_lock);
        return m_works.empty();
    }

private:
    std::function<void()> Next()
    {
        const std::lock_guard hold(m_lock);
        return m_works.empty() ? nullptr : m_works.front();
    }
    void Run()
    {
        for (; !m_ends; ThSleep(1))
            if (const std::function<void()> work = Next()) {
                work();
                const std::lock_guard hold(m_lock);
                m_works.pop_front();
            }
        ReleaseThreadEC();
    }

    std::mutex m_lock;
    std::deque<std::function<void()>> m_works;
    std::atomic<bool> m_ends = false;
    EngineThread m_thread{[this] { Run(); }};
};

// Measures how long a program waits between two steps. Time in which the machine ran no thread at all doesn't count.
class Patience {
public:
    Patience(const Gexon* program, int32_t count) : m_program(program), m_count(count) {}
    ~Patience() { m_ends = true; }
    uint32_t TakeLongest() { return m_longest.exchange(0); }

private:
    void Watch()
    {
        uint32_t waits = 0;
        int32_t last = -1;
        for (uint32_t now = MilliSecs(), then = now; !m_ends; then = std::exchange(now, MilliSecs())) {
            waits += std::min(now - then, 2u);
            m_longest = std::max(m_longest.load(), waits);
            int32_t count = 0;
            (void)ReadDCOTransferData(m_program->m_execution.dataBlock->Header(), m_count, &count, kTransferAlways, nullptr, nullptr);
            if (std::exchange(last, count) != count)
                waits = 0;
            ThSleep(1);
        }
    }

    const Gexon* const m_program;
    const int32_t m_count;
    std::atomic<uint32_t> m_longest = 0;
    std::atomic<bool> m_ends = false;
    EngineThread m_thread{[this] { Watch(); }};
};

// -- What happens

constexpr int32_t kAnySystem = -1;  // the program may run on any execution system
enum Step { kStart, kStartHere, kStop, kMark, kAbort, kCall, kCallElsewhere, kCallLibrary, kClose, kHostCloses, kHostReplaces, kSteps };
constexpr const char* kStepNames[] = {"start", "start on the main thread", "stop", "stop without a wait", "abort as a client", "call", "call as a client",
                                      "call from a library", "close", "a host closes", "a host replaces"};

// Plays a host that begins a deployment, and sends nothing after the engine's request for the first unit.
void FallSilent(TalkingHost* host, const std::string& name, JQContext* application)
{
    host->Tell(kOpBeginDeployment, "");
    host->Tell(kOpDownloadManifest, DownloadManifest({name}, application));
    (void)host->HearUntil(kOpRequestLinkObjImage);
}

// Plays a host that attaches to a unit and closes it.
void CloseAsHost(TalkingHost* host, const std::string& name)
{
    constexpr uint32_t kChannel = 7;
    host->Tell(kOpAttach, Counted(Counted(name)), kChannel);
    const RTCommandHeader answer = host->HearUntil(kOpAttachAck);
    if (!answer.error)
        host->Tell(kOpCloseInstrument, "", kChannel, answer.targetChannel);
    host->Tell(kOpPing, "");
    (void)host->HearUntil(kOpPingAck);
}

// Sends a unit anew, whatever the engine's unit of that name is doing. Its callees must be there already, or it can't run.
void ReplaceAsHost(TalkingHost* host, const std::string& name)
{
    std::ifstream file(std::string(UNIT_FILES) + "/" + name, std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    host->Tell(kOpBeginDeployment, "");
    host->Tell(kOpDownloadManifest, DownloadManifest({name}, GetMyComputerJQContext()));
    for (RTCommandHeader header = host->Hear(); header.opCode != kOpDownloadManifestAck; header = host->Hear())
        if (header.opCode == kOpRequestLinkObjImage)
            host->Tell(kOpDownLoadImage, UnitImage(name, bytes), 7);
    host->Tell(kOpEndDeployment, "");
}

void CleanUpAsHost(TalkingHost* host)
{
    host->Tell(kOpCleanUpTestSet, "");
    (void)host->HearUntil(kOpCleanedUpTestSet);
}

void BusyMainThread::Play(Sequence& sequence)
{
    std::string names[5];
    for (std::string& name : names)
        sequence.Note(name = sequence.OneOf(kUnits) + std::string(".kq"));
    PutUnitArchive("busy.brx", {names[0].c_str(), names[1].c_str(), names[2].c_str()});
    const char* const strings[] = {names[0].c_str(), names[1].c_str(), names[2].c_str(), "/c/busy.brx"};
    const EntryPointList list{4, strings, 0};
    CJQClient* library = nullptr;
    ASSERT_EQ(InitJQClient(&library, kLibraryClient, &list), kNoErr);
    const bool isBuilt = !WaitJQClientReady(library);  // otherwise units would call functions that aren't there
    std::deque<Worker> outside(3);
    Worker hostsThread;
    std::optional<TalkingHost> host, silent;
    hostsThread.Do([&] { host.emplace(m_hostPorts[0]); });
    hostsThread.Do([&] {
        JQContext* const second = GetMyComputerJQContext()->FindSibling(PText("Second"));
        silent.emplace(m_hostPorts[2]);
        FallSilent(&*silent, names[0], second);
    });

    for (uint32_t steps = 60; steps; steps--) {
        const auto step = Step(sequence.Below(kSteps));
        const std::string& name = sequence.OneOf(names);
        const bool isInEvent = sequence.OneIn(2), isHere = sequence.OneIn(3);
        const uint32_t index = sequence.Below(3);
        sequence.Note(kStepNames[step] + (" " + name) + (isInEvent ? ", in an event" : "") + (isHere ? ", here" : ""));
        const auto ofUnit = [=](auto work) {
            return [=] {
                if (Gexon* const unit = RunningEngine::Find(("/c/" + name).c_str()))
                    work(unit);
            };
        };
        std::function<void()> work;
        switch (step) {
        case kStart:
        case kStartHere: work = [=, this] {
            Gexon* const found = RunningEngine::Find(("/c/" + name).c_str());
            Gexon* const unit = found ? found : Load(name);
            if (unit->m_execution.GetKQExecState() == kKQIdle)  // neither running nor called
                unit->m_prefExecSystem = step == kStart ? kAnySystem : kUISystem;
            (void)ContextRunKQ(unit, 0, false, 0);  // fails if it runs already
        }; break;
        case kStop: work = ofUnit([](Gexon* unit) { (void)ContextResetKQ(unit->m_execution.dataBlock, 1); }); break;
        case kMark: work = ofUnit([](Gexon* unit) { (void)ContextResetKQ(unit->m_execution.dataBlock, 0); }); break;
        case kAbort: work = [=] { AbortByReference("/c/" + name); }; break;
        case kClose: work = ofUnit([](Gexon* unit) { unit->Close(kPurges); }); break;
        case kCall: work = [=, this] { CallByReference(name, 0); }; break;
        case kCallElsewhere: work = [=, this] { CallByReference(name, m_port); }; break;
        case kCallLibrary: work = [=] {
            if (isBuilt)
                CallThroughLibrary(library, index);
        }; break;
        case kHostCloses:
            if (sequence.OneIn(5)) {
                sequence.Note("the host closes all units instead");
                hostsThread.Do([&] { CleanUpAsHost(&*host); });
            } else {
                hostsThread.Do([=, &host] { CloseAsHost(&*host, name); });
            }
            continue;
        case kHostReplaces: hostsThread.Do([=, &host] { ReplaceAsHost(&*host, name); }); continue;
        case kSteps: break;
        }
        const bool isCall = step == kCall || step == kCallElsewhere || step == kCallLibrary;
        if (isCall && !isHere)
            outside[sequence.Below(3)].Do(work);
        else if (isInEvent)
            InAnEvent(work);
        else if (!isCall && isHere)
            Post(work);  // as an event of its own, perhaps inside of a call
        else
            work();
        if (sequence.OneIn(3))
            RunIdleStep(true);
    }
    if (sequence.OneIn(2)) {
        sequence.Note("both hosts clean up");
        hostsThread.Do([&] { CleanUpAsHost(&*host), CleanUpAsHost(&*silent); });
    }
    RunUntil([&] { return hostsThread.IsIdle() && std::ranges::all_of(outside, &Worker::IsIdle); });
    host.reset();
    silent.reset();
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });  // otherwise the next host is refused
    EXPECT_EQ(UninitJQClient(library), kNoErr);
    const auto forEachUnit = [&](auto work) {
        for (const std::string& name : names)
            if (Gexon* const unit = RunningEngine::Find(("/c/" + name).c_str()))
                work(unit);
    };
    forEachUnit([](Gexon* unit) { (void)ContextDoResetKQ(unit); });  // all of them first, because some call others
    forEachUnit([](Gexon* unit) { RunUntil([=] { return !IsActive(unit); }); });
    forEachUnit(RemoveUnit);
}

}  // namespace

TEST_F(BusyMainThread, ServesAllWhoWaitForIt)
{
    if (!SoakTime())
        GTEST_SKIP() << "runs only in long test runs (FQ_SOAK)";
    enum { kFile, kCount, kError };
    Gexon* const consults = Load("consults.kq", GetMyComputerJQContext()->FindSibling(PText("Third")));  // no host connects to this application
    const AutoDSHandle<LStrHandle> file(NewLStrFromStdString("/c/naps.kq"));
    Set(consults, kFile, file.Get());
    ASSERT_EQ(ContextRunKQ(consults, 0, false, 0), kNoErr);
    std::optional<Patience> patience(std::in_place, consults, kCount);
    std::atomic<bool> isOver = false;
    std::optional<EngineThread> person([&] {
        for (; !isOver; ThSleep(10))
            EXPECT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = StopOldCalls, .unique = true}), kNoErr);
    });
    RunSequences(3, [&](Sequence& sequence) {
        const TimeLimit limit;
        Play(sequence);
        EXPECT_TRUE(IsActive(consults)) << Get(consults, kError);
        const uint32_t longest = patience->TakeLongest();
        std::cout << "the main thread was busy for up to " << longest << " ms\n";
        EXPECT_LT(longest, 500u);
    });
    patience.reset();
    isOver = true;
    person.reset();
    (void)ContextResetKQ(consults->m_execution.dataBlock, 1);
    RemoveUnit(consults);
}

// The same sequences must not use more and more memory. Long runs (FQ_SOAK) also keep the machine busy with other threads, so that the
// engine's threads are held up at any point.
TEST_F(BusyMainThread, KeepsNothingOfAllThat)
{
    const auto soak = SoakTime();
    std::optional<BusyMachine> others;
    if (soak)
        others.emplace();
    const auto bytesInUse = [] {
        const struct mallinfo2 heap = mallinfo2();
        return heap.uordblks + heap.hblkhd;
    };
    const uint32_t begin = MilliSecs();
    size_t early = 0, late = 0;
    std::atomic<bool> isOver = false;
    std::optional<EngineThread> person([&] {
        for (; !isOver; ThSleep(10))
            EXPECT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = StopOldCalls, .unique = true}), kNoErr);
    });
    RunSequences(1, [&](Sequence& sequence) {
        const TimeLimit limit(soak ? 600 : 120);
        const HeldUpThreads held(sequence.Seed());
        Play(sequence);
        m_lines.Take();  // the log lines don't belong to the engine's memory
        late = bytesInUse();
        if (!soak || !early || MilliSecs() - begin < uint32_t(soak->count()) / 6)  // memory may grow for that long at first
            early = std::max(early, late);
        if (soak)
            std::cout << late << " bytes in " << HandlesInUse() << " handles and other blocks\n";
    });
    isOver = true;
    person.reset();
    EXPECT_LT(late, early + (1 << 20));
}
