#include "exec/outside/KQEntryPoint.h"
#include "components/IAppServerExec.h"
#include "components/IJQMain.h"
#include "exec/calls/CallingCode.h"
#include "exec/calls/ResetList.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/outside/PxCaller.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/RunningExec.h"
#include "support/Sequences.h"
#include "support/TestKQ.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include <deque>
#include <map>
#include <mutex>
#include <random>

namespace {

std::vector<TestTerminal> OneInOneOut() { return {{GetiL(), 0}, {GetiL(), 0, true, true}}; }

// A data space that calls the unit for outside code.
struct Proxy : TestKQ {
    Proxy(std::vector<TestTerminal> terminals, DataSpace* called) : TestKQ(terminals)
    {
        kind = 8;
        TDWCluster values("values");
        for (const TestTerminal& terminal : terminals)
            values << terminal.type;
        const uint32_t table = sizeof(KQParamTable) + terminals.size() * sizeof(KQParam);
        for (const TDR& type : {TDR(TDRAlignedBlock(sizeof(DSHeader), 4)), TDR(TDRAlignedBlock(table, 4)), TDR(TDRCluster(values))})
            EXPECT_EQ(m_proxyMap.AddEntry(TypeMapEntry(type, 0)), kNoErr);
        MgErr err;
        dataSpace = DataSpaceCreate(&err, Unit(), 16, 0, &m_proxyMap);
        EXPECT_EQ(err, kNoErr);
        Header()->callerWord = int32_t(uintptr_t(called));
        Header()->proxyCallerRef = this;
        EXPECT_EQ(InitKQEntryRec(&Header()->entry, true, 0), kNoErr);
        CodeInitCodePtrsMsg(dataSpace);
        EXPECT_EQ(CodeSetExecSystemMsg(dataSpace), kNoErr);
    }
    ~Proxy() override { Dispose(); }  // has to end before its type map does
    KQParam& Param(int32_t i) const { return Header()->paramTable->Params()[i]; }

    bool inSyncGo = false;

private:
    DSTM m_proxyMap;
};

// Gives references to the proxies of one unit. Reference 1 is the caller's own.
struct Server : IAppServerExec {
    explicit Server(TestKQ& target) : m_target(target) { Component<IAppServerExec>::Provide(this); }
    ~Server() { Component<IAppServerExec>::Provide(nullptr); }

    bool IsLocalKQRef(uint32_t ref) override { return ref == 1; }
    Gexon* TargetKQ(uint32_t ref) override { return ref == 1 ? m_target.Unit() : nullptr; }
    DataSpace* TargetDS(uint32_t ref) override { return proxies.at(ref).dataSpace; }
    MgErr KQRefGetByPtr(Gexon*, uint32_t* ref, uint32_t, void*, void*) override
    {
        if (int32_t(proxies.size()) == most)
            return kMemErr;
        *ref = ++m_last;
        proxies.try_emplace(m_last, OneInOneOut(), m_target.dataSpace);
        return kNoErr;
    }
    MgErr KQRefGetKQParamTable(uint32_t ref, KQParamTable**, DSHeader** header, int32_t) override
    {
        *header = proxies.at(ref).Header();
        return kNoErr;
    }
    MgErr KQRefRelease(uint32_t ref) override { return proxies.erase(ref) ? kNoErr : kArgErr; }
    bool ProxyCallerAsyncRef_InSyncGo(void* proxy) override { return static_cast<Proxy*>(proxy)->inSyncGo; }
    void ProxyCallerAsyncRef_SetInSyncGo(void* proxy, bool on) override { static_cast<Proxy*>(proxy)->inSyncGo = on; }

    std::map<uint32_t, Proxy> proxies;
    int32_t most = 100;

private:
    TestKQ& m_target;
    uint32_t m_last = 1;
};

// The test is the main thread, and runs what other threads post to it.
struct MainThread : IJQMain {
    MainThread() { Component<IJQMain>::Provide(this); }
    ~MainThread() { Component<IJQMain>::Provide(nullptr); }
    MgErr WPostUserProc(const PostedCall& call) override
    {
        const std::lock_guard guard(m_lock);
        m_posted.push_back(call);
        return kNoErr;
    }
    int32_t PurgePostedProcs(PostedProc proc, void* first) override
    {
        const std::lock_guard guard(m_lock);
        return int32_t(std::erase_if(m_posted, [=](const PostedCall& call) { return call.proc == proc && call.args[0] == first; }));
    }
    void RunPosted()
    {
        std::unique_lock guard(m_lock);
        while (!m_posted.empty()) {
            const PostedCall call = m_posted.front();
            m_posted.pop_front();
            guard.unlock();
            call.proc(call.args[0], call.args[1], call.args[2], call.args[3]);
            guard.lock();
        }
    }
    template <class Done> void RunUntil(Done done)
    {
        while (!done()) {
            RunPosted();
            ExecBreakOutRoutine();
            ThSleep(1);
        }
    }

private:
    std::mutex m_lock;
    std::deque<PostedCall> m_posted;
};

class EntryPoint : public testing::Test {
protected:
    EntryPoint() : m_code(CallingCode())
    {
        EXPECT_EQ(m_code.Patch(), 0);
        DSHeader* const header = m_unit.MakeReady();
        header->procs[kProcEntry] = reinterpret_cast<CodeProc>(m_code.Routine("EntryFromOutside"));
        header->entryAddress = m_code.Routine("AddOne");
        header->variableStore = &m_data;
        EXPECT_EQ(CreateKQEntryPoint(&m_entryPoint, 1), kNoErr);
    }

    // Calls the unit once on the calling thread, and returns the result.
    int32_t Call(int32_t in)
    {
        DSHeader* header;
        int32_t out = 0;
        EXPECT_EQ(ReserveKQEPDS(m_entryPoint, &header, nullptr), kNoErr);
        KQParam* const params = header->paramTable->Params();
        EXPECT_EQ(params[0].size | params[1].size, 0u) << "the parameters still have the sizes of the caller before";
        *static_cast<int32_t*>(params[0].value) = in;
        EXPECT_EQ(CallKQEntryOnECTX(header, nullptr, 0), kNoErr);
        out = *static_cast<int32_t*>(params[1].value);
        params[1].size = kParamOut;
        EXPECT_EQ(ReleaseKQEPDS(m_entryPoint, header), kNoErr);
        return out;
    }

    LoadedCode m_code;
    RunningExec m_exec;
    MainThread m_main;
    TestKQ m_unit{OneInOneOut()};
    CallData m_data{};
    Server m_server{m_unit};
    KQEntryPoint* m_entryPoint = nullptr;
};

}  // namespace

TEST_F(EntryPoint, RunsTheUnitForManyThreadsAtOnce)
{
    constexpr int kThreads = 6, kCalls = 40;
    EXPECT_EQ(m_server.proxies.size(), 3u);
    EXPECT_EQ(Call(41), 42);
    std::atomic<int> left = kThreads, wrong = 0;
    {
        std::deque<EngineThread> threads;
        for (int i = 0; i < kThreads; i++)
            threads.emplace_back([&, i] {
                for (int call = 0; call < kCalls; call++)
                    wrong += Call(i * 1000 + call) != i * 1000 + call + 1;
                left--;
            });
        m_main.RunUntil([&] { return left == 0; });
    }
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(m_data.total, kThreads * kCalls + 1);
    EXPECT_EQ(m_data.broken, 0);
    DisposeKQEntryPoint(&m_entryPoint);
    m_main.RunPosted();
    EXPECT_EQ(m_server.proxies.size(), 0u);
}

// Each thread either calls the unit, or stops the call that another thread is making.
TEST_F(EntryPoint, NothingIsLeftOfCallsThatAreStoppedAtRandom)
{
    constexpr int kThreads = 8;
    const time_t end = time(nullptr) + TimeToRun(std::chrono::seconds(1)).count() / 1000;
    std::atomic<DSHeader*> calls[kThreads] = {};
    std::atomic<int> left = kThreads;
    {
        std::deque<EngineThread> threads;
        for (int i = 0; i < kThreads; i++)
            threads.emplace_back([&, i] {
                for (std::mt19937 random(i); time(nullptr) <= end;) {
                    DSHeader* const other = calls[random() % kThreads];
                    if (other && random() % 4 == 0)
                        CodeResetMsg(other->owner, &other->goElement);
                    DSHeader* header;
                    EXPECT_EQ(ReserveKQEPDS(m_entryPoint, &header, nullptr), kNoErr);
                    calls[i] = header;
                    EXPECT_EQ(CallKQEntryOnECTX(header, nullptr, 0), kNoErr);
                    EXPECT_EQ(ReleaseKQEPDS(m_entryPoint, header), kNoErr);
                }
                left--;
            });
        m_main.RunUntil([&] { return ProcessResetDataSpaces(), left == 0; });
    }
    EXPECT_EQ(ProcessResetDataSpaces(), 1);
    EXPECT_EQ(m_data.broken, 0);
    EXPECT_LE(m_server.proxies.size(), size_t(2 * kThreads + 2));
    const DSHeader* const unit = m_unit.Header();
    EXPECT_FALSE(unit->entry.caller || unit->running || unit->entry.waitQueue->count || unit->entry.callee.isBeingStopped);
    for (const auto& [ref, proxy] : m_server.proxies)
        EXPECT_FALSE(proxy.Header()->goElement.state || proxy.Header()->goElement.isBeingStopped) << ref;
    DisposeKQEntryPoint(&m_entryPoint);
    m_main.RunPosted();
    EXPECT_EQ(m_server.proxies.size(), 0u);
}

TEST_F(EntryPoint, TellsEverybodyThatItCannotGrow)
{
    DSHeader* taken[3];
    for (DSHeader*& header : taken)
        EXPECT_EQ(ReserveKQEPDS(m_entryPoint, &header, nullptr), kNoErr);
    m_server.most = 3;
    std::atomic<int> refused = 0;
    {
        std::deque<EngineThread> threads;
        for (int i = 0; i < 3; i++)
            threads.emplace_back([&] {
                DSHeader* header;
                EXPECT_EQ(ReserveKQEPDS(m_entryPoint, &header, nullptr), kMemErr);
                refused++;
            });
        m_main.RunUntil([&] { return refused == 3; });
    }
    for (DSHeader* header : taken)
        EXPECT_EQ(ReleaseKQEPDS(m_entryPoint, header), kNoErr);
    DisposeKQEntryPoint(&m_entryPoint);
    EXPECT_EQ(m_server.proxies.size(), 0u);
}

TEST_F(EntryPoint, StaysForWhoStillUsesIt)
{
    DSHeader* header;
    EXPECT_EQ(ReserveKQEPDS(m_entryPoint, &header, nullptr), kNoErr);
    KQEntryPoint* const used = m_entryPoint;
    DebugLines lines;
    DisposeKQEntryPoint(&m_entryPoint);
    EXPECT_EQ(lines.Take().back().text, "EntryPoint for  still in use when disposed");
    EXPECT_EQ(m_server.proxies.size(), 3u);
    EXPECT_EQ(ReleaseKQEPDS(used, header), kNoErr);
    EXPECT_EQ(m_server.proxies.size(), 0u);
}

TEST(InitParamTableFlags, ClassifiesWhatIsConnected)
{
    TestKQ unit({{GetiL(), 0}, {GetiL(), 0}, {GetiL(), 0, true, false, kTerminalStomped}, {GetiL(), 0},
                 {GetiL(), 0, true, true, kTerminalInplace | 1}});
    KQParam params[5] = {{nullptr, 1}, {nullptr, 1}, {nullptr, 1}, {nullptr, 0}, {nullptr, 1}};
    EXPECT_EQ(InitParamTableFlags(params, *ExecUnits().GetCPTM(unit.Unit())), kNoErr);
    const uint32_t expected[] = {kParamByValue | 4, kParamInPlace | 4, kParamInPlace, 0, kParamOut};
    for (int i = 0; i < 5; i++)
        EXPECT_EQ(params[i].size, expected[i]) << i;
    EXPECT_EQ(InitParamTableFlags(params, GetiL()), kArgErr);
    EXPECT_EQ(InitParamTableFlags(nullptr, *ExecUnits().GetCPTM(unit.Unit())), kArgErr);
}

TEST(PxCaller, LaysOutItsCallRecord)
{
    const RunningExec exec;
    const Proxy proxy({{GetiL(), 0}, {GetVoidTD(), 0}, {GetiL(), 0, true, false, kTerminalStomped}, {GetiL(), 0, true, true, kTerminalInplace | 0},
                       {GetiL(), 0, true, true}}, nullptr);
    EXPECT_EQ(proxy.Param(1).value, nullptr);
    EXPECT_EQ(proxy.Param(3).value, proxy.Param(0).value);
    const uint32_t flags[] = {kParamInPlace, kParamByValue, kParamInPlace, 0, 0};
    for (int i = 0; i < 5; i++)
        EXPECT_EQ(proxy.Param(i).size, flags[i]) << i;
    void* const value = std::exchange(proxy.Param(0).value, nullptr);
    EXPECT_EQ(CodeSetExecSystemMsg(proxy.dataSpace), kNoErr);  // repeats it for a data space that is already initialised
    EXPECT_EQ(proxy.Param(0).value, nullptr);
    CodeDisposeMsg(proxy.dataSpace);
    EXPECT_EQ(CodeSetExecSystemMsg(proxy.dataSpace), kNoErr);
    EXPECT_EQ(proxy.Param(0).value, value);
}

// A subroutine that waits registers its clean-up with its caller. Here the callers are proxies, whose data spaces have to release it.
TEST(PxCaller, EndsWithWhatItsSubroutinesHaveLeft)
{
    const RunningExec exec;
    const Proxy proxy(OneInOneOut(), nullptr);
    DSHeader* const header = proxy.dataSpace->Header();
    const auto wake = [](void*) {};
    EXPECT_EQ(SetElementCleanup(&header->goElement, wake, nullptr), kNoErr);
    EXPECT_EQ(SetElementCleanup(&header->goElement, nullptr, nullptr), kNoErr);
    EXPECT_NE(header->elementCleanups, nullptr);
    CodeDisposeMsg(proxy.dataSpace);
    EXPECT_EQ(header->elementCleanups, nullptr);
}
