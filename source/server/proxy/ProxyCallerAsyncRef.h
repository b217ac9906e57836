// The call in progress in the data space of a proxy caller. A caller that waits on its own thread
// runs the data space there, and then reads the stage. Other callers start the call, and are called
// back on the main thread.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "server/AsyncRef.h"
#include <atomic>
#include <memory>
#include <span>
#include <vector>

class ProxyCallerAsyncRef final : public AsyncRef {
public:
    enum CallStage : int32_t { kIdle, kNNRunning, kKQRefDoneSuccessful, kKQRefDoneErrorStop, kKQRefDoneReset };
    using Callback = void (*)(ProxyCallerAsyncRef*, void* uDat);

    // sibling: of another data space of the same proxy unit; null if this is the first.
    ProxyCallerAsyncRef(AppRefCore* app, uint32_t kqRef, DataSpace* dataSpace, OrNull<const ProxyCallerAsyncRef*> sibling);
    ~ProxyCallerAsyncRef() override { SetStage(kIdle); }

    // Changes the stage. To kNNRunning: returns kWrongStateErr while a call is in progress. To one
    // of the kKQRefDone stages: calls the caller back, and then becomes idle.
    MgErr TransitionTo(CallStage stage, MgErr err, const std::string& errorTextOrNone);
    void UserCancel() override;  // stops the call, and notifies its caller
    void Finish(MgErr err, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply) override;
    const char* GetClassString() const override { return "ProxyCallerAsyncRef"; }
    void DBPrint(const char* prefix) const override;

    // For calls that run on the caller's thread. BeginCall returns false if another call is in
    // progress.
    bool BeginCall() { return !m_isCalled.exchange(true); }
    void EndCall() { m_isCalled = false; }
    bool IsCalled() const { return m_isCalled; }

    CallStage Stage() const { return m_stage; }
    // Returns whether any data space of the proxy unit is in the stage kNNRunning. Clients may have
    // thousands, so they count their calls together.
    bool IsUnitRunning() const { return *m_running; }
    uint32_t Turn() const { return m_turn; }  // number of calls started so far, which identifies the present call
    uint32_t Ref() const { return m_kqRef; }
    bool InSyncGo() const { return m_inSyncGo; }
    void SetInSyncGo(bool on) { m_inSyncGo = on; }
    std::span<KQParam> GivenParams() { return m_params; }  // as the code that fills the call record received them
    void RawSetStage(bool succeeded) { SetStage(succeeded ? kKQRefDoneSuccessful : kKQRefDoneReset); }

    Callback cbak = nullptr;
    KQParamTable* pTab = nullptr;  // the outputs, for the callback

private:
    KQParamTable* Table() const;
    MgErr Start();
    void End(CallStage doneStage);
    void BecomeIdle();
    void SetStage(CallStage stage) { *m_running += (stage == kNNRunning) - (m_stage.exchange(stage) == kNNRunning); }

    const uint32_t m_kqRef;
    DataSpace* const m_dataSpace;
    std::vector<KQParam> m_params;  // their state before each call
    std::atomic<CallStage> m_stage = kIdle;
    const std::shared_ptr<std::atomic<int32_t>> m_running;
    std::atomic<uint32_t> m_turn = 0;
    std::atomic<bool> m_inSyncGo = false;
    std::atomic<bool> m_isCalled = false;
};

// Starts a call for the remote-call protocol. Returns kBadKQRefErr, kNotReservedErr if the
// reference isn't reserved, or kArgErr if it has no proxy caller.
[[nodiscard]] MgErr KQRefStartProxyCall(uint32_t reservedRef, ProxyCallerAsyncRef** out);
