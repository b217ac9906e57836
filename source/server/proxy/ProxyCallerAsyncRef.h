// The call that a proxy caller's data space has in progress. Whoever waits for it on his own thread runs the data space there,
// and finds the stage changed afterwards; others start it, and are called back on the main thread.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "server/AsyncRef.h"
#include <atomic>
#include <span>
#include <vector>

class ProxyCallerAsyncRef final : public AsyncRef {
public:
    enum CallStage : int32_t { kIdle, kNNRunning, kKQRefDoneSuccessful, kKQRefDoneErrorStop, kKQRefDoneReset };
    using Callback = void (*)(ProxyCallerAsyncRef*, void* uDat);

    ProxyCallerAsyncRef(AppRefCore* app, uint32_t kqRef, DataSpace* dataSpace);

    // To running: kWrongStateErr while a call is in progress. To one of the ends: calls back, then it is idle.
    MgErr TransitionTo(CallStage stage, MgErr err, const std::string& errorTextOrNone);
    void UserCancel() override;  // stops the call; its caller is told so
    void Finish(MgErr err, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply) override;
    const char* GetClassString() const override { return "ProxyCallerAsyncRef"; }
    void DBPrint(const char* prefix) const override;

    // For calls that run where they are made. False: another one is in progress.
    bool BeginCall() { return !m_isCalled.exchange(true); }
    void EndCall() { m_isCalled = false; }
    bool IsCalled() const { return m_isCalled; }

    CallStage Stage() const { return m_stage; }
    uint32_t Turn() const { return m_turn; }  // how many calls have been started; another one for each
    uint32_t Ref() const { return m_kqRef; }
    bool InSyncGo() const { return m_inSyncGo; }
    void SetInSyncGo(bool on) { m_inSyncGo = on; }
    std::span<KQParam> GivenParams() { return m_params; }  // as whoever fills the record got them
    void RawSetStage(bool succeeded) { m_stage = succeeded ? kKQRefDoneSuccessful : kKQRefDoneReset; }

    Callback cbak = nullptr;
    KQParamTable* pTab = nullptr;  // for the callback: the outputs

private:
    KQParamTable* Table() const;
    MgErr Start();
    void End(CallStage doneStage);
    void BecomeIdle();

    const uint32_t m_kqRef;
    DataSpace* const m_dataSpace;
    std::vector<KQParam> m_params;  // as they are before each call
    std::atomic<CallStage> m_stage = kIdle;
    std::atomic<uint32_t> m_turn = 0;
    std::atomic<bool> m_inSyncGo = false;
    std::atomic<bool> m_isCalled = false;
};

// For calls that the remote-call protocol starts. kBadKQRefErr; kNotReservedErr: it isn't reserved; kArgErr: it has no proxy caller.
[[nodiscard]] MgErr KQRefStartProxyCall(uint32_t reservedRef, ProxyCallerAsyncRef** out);
