// Programs call units of another machine. The test plays that machine, and is also the main loop.
#include "engine/support/RunningEngine.h"
#include "exec/dataspace/CodeMsg.h"
#include "server/ThisApp.h"
#include "server/proxy/PxCallees.h"
#include "server/refs/KQRef.h"
#include "types/catalogue/BuiltInTDs.h"
#include "units/KQDisposal.h"

namespace {

struct OtherMachine : IRemoteKQCalls {
    MgErr StartRemoteKQCall(uint32_t kqRef, DSHeader* callee) override
    {
        ref = kqRef;
        if (error)
            return error;
        asked = callee;
        if (answersAtOnce)
            Answer();
        return kNoErr;
    }
    void SendResetDown(DSHeader*) override { resets++; }

    // Answers the call with the sum of its first two numbers.
    void Answer()
    {
        DSHeader* const callee = asked.exchange(nullptr);
        const KQParam* const params = PxCalleeParams(callee)->Params();
        *static_cast<int32_t*>(params[2].value) = *static_cast<int32_t*>(params[0].value) + *static_cast<int32_t*>(params[1].value);
        PxCalleeReplied(callee, kNoErr, "");
    }

    std::atomic<DSHeader*> asked = nullptr;
    std::atomic<uint32_t> ref = 0;
    std::atomic<int32_t> resets = 0;
    std::atomic<MgErr> error = kNoErr;
    bool answersAtOnce = true;
};

class PxCallees : public RunningEngine {
protected:
    enum Terminal : int32_t { kTarget, kLeft, kRight, kTotal, kError };

    void SetUp() override
    {
        RunningEngine::SetUp();
        Component<IRemoteKQCalls>::Provide(&m_other);
        Gexon* const sum = Load("sum.kq");
        m_pane = sum->GetCPTM();
        const LinkIdentity identity = sum->m_identity;
        RemoveUnit(sum);
        ASSERT_EQ(PxCalleeFindOrCreate(identity, m_pane, &m_proxy), kNoErr) << Lines();
        ASSERT_EQ(NewKQRefObj(m_proxy, GetMyComputerJQContext()->GetImportedHandle(), kKqroPlain, kKQRefPlain, &m_ref), kNoErr);
        m_ref->reservation = kKQRefReserved;
        m_caller = Load("remotesum.kq");
        Set(m_caller, kTarget, m_ref->selfRef);
        Set(m_caller, kLeft, int32_t(1));
        Set(m_caller, kRight, int32_t(20));
    }
    void TearDown() override
    {
        RemoveUnit(m_caller);
        m_pane = TDR();
        DeleteKQRefObj(m_ref);
        RemoveUnit(m_proxy);
        Component<IRemoteKQCalls>::Provide(nullptr);
        RunningEngine::TearDown();
    }

    OtherMachine m_other;
    TDR m_pane;
    Gexon *m_proxy = nullptr, *m_caller = nullptr;
    KQRef* m_ref = nullptr;
};

}  // namespace

TEST_F(PxCallees, RunElsewhere)
{
    for (int32_t run = 0; run < 3; run++) {
        Set(m_caller, kRight, run);
        RunToEnd(m_caller);
        EXPECT_EQ(Get(m_caller, kError), 0);
        EXPECT_EQ(Get(m_caller, kTotal), 1 + run) << Lines();
    }
    EXPECT_EQ(m_other.ref, m_ref->selfRef);
}

TEST_F(PxCallees, LetTheirCallersWait)
{
    m_other.answersAtOnce = false;
    ASSERT_EQ(ContextRunKQ(m_caller, 0, false, 0), kNoErr);
    RunUntil([this] { return m_other.asked != nullptr; });
    EXPECT_TRUE(IsActive(m_caller));
    m_other.Answer();
    RunUntil([this] { return !IsActive(m_caller); });
    EXPECT_EQ(Get(m_caller, kTotal), 21);
}

TEST_F(PxCallees, EndWithTheirCallers)
{
    m_other.answersAtOnce = false;
    ASSERT_EQ(ContextRunKQ(m_caller, 0, false, 0), kNoErr);
    RunUntil([this] { return m_other.asked != nullptr; });
    QElement* const clump = m_proxy->m_execution.dataBlock->Header()->entry.caller;
    clump->isBeingStopped = 1;  // as its own unit's stop does
    EXPECT_NE(CodeResetMsg(m_proxy->m_execution.dataBlock, clump), nullptr);
    clump->isBeingStopped = 0;
    EXPECT_EQ(m_other.resets, 1);
    m_other.Answer();  // as the other machine does when it has stopped the unit
    RunUntil([this] { return !IsActive(m_caller); });
    m_other.answersAtOnce = true;
    RunToEnd(m_caller);
    EXPECT_EQ(Get(m_caller, kTotal), 21) << Lines();
}

// The main thread sends the calls. It is busy here, so it finds the call only when that has been stopped.
TEST_F(PxCallees, ArentAskedWhenTheirCallersHaveBeenStopped)
{
    DataSpace* const callee = m_proxy->m_execution.dataBlock;
    const auto caller = [=] { return __atomic_load_n(&callee->Header()->entry.caller, __ATOMIC_ACQUIRE); };
    ASSERT_EQ(ContextRunKQ(m_caller, 0, false, 0), kNoErr);
    for (LongWait wait; !caller() && wait.GoesOn();)
        ThSleep(1);
    ASSERT_TRUE(caller());
    EXPECT_EQ(ContextResetKQ(m_caller->m_execution.dataBlock, 0), kNoErr);
    EXPECT_NE(CodeResetMsg(callee, caller()), nullptr);  // most units pass their stop on
    RunUntil([this] { return !IsActive(m_caller); });
    EXPECT_EQ(m_other.ref, 0u);
    EXPECT_EQ(Get(m_caller, kError), kStoppedErr);
}

TEST_F(PxCallees, TellWhyNobodyCouldBeAsked)
{
    m_other.error = kNotSupportedErr;
    RunToEnd(m_caller);
    EXPECT_EQ(Get(m_caller, kError), kNotSupportedErr);
    m_other.error = kNoErr;
    RunToEnd(m_caller);
    EXPECT_EQ(Get(m_caller, kTotal), 21);
}

TEST_F(PxCallees, KeepTheirPaneWhileSomebodyIsAboutToCall)
{
    Gexon* unit = nullptr;
    const TDR other = m_caller->GetCPTM();
    EXPECT_EQ(PxCalleeFindOrCreate(m_proxy->m_identity, m_pane, &unit), kNoErr);
    EXPECT_EQ(unit, m_proxy);
    EXPECT_EQ(PxCalleeFindOrCreate(m_proxy->m_identity, other, &unit), 1031);
    m_ref->reservation = kKQRefFree;
    EXPECT_EQ(PxCalleeFindOrCreate(m_caller->m_identity, other, &unit), kArgErr);
    EXPECT_EQ(PxCalleeFindOrCreate(m_proxy->m_identity, GetiL(), &unit), kArgErr);

    DataSpace* dataSpace = nullptr;
    EXPECT_EQ(PxCalleeCreateDS(m_proxy, &dataSpace), kArgErr);
    m_proxy->m_persistFlags1 |= kKQReentrant;
    ASSERT_EQ(PxCalleeCreateDS(m_proxy, &dataSpace), kNoErr);
    EXPECT_EQ(m_proxy->m_execution.dataBlock->Header()->nextClone, dataSpace);
    DisposePxCalleeDS(m_proxy, dataSpace);
    EXPECT_EQ(m_proxy->m_execution.dataBlock->Header()->nextClone, nullptr);
}
