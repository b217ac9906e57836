// Observers follow what running clumps do; profilers are an example. The dispatcher passes each
// event on to them.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include <atomic>
#include <cstdint>

struct DSHeader;
struct EContext;
struct FPDCOInfoTableEntry;
struct GlobProfRec;
struct KQEntryRec;
struct QElement;

// Execution threads call these functions, several of them at the same time, and a call may still
// arrive while DetachObserver returns. The functions must neither wait nor throw.
class IExecutionObserver {
public:
    enum SyncronizeExtent : int32_t { kBeforeClump, kAfterExit };

    virtual void SubKQEntrance(EContext* runner, QElement* caller, QElement* callee, int32_t observerWord) = 0;
    virtual void SubKQEntranceFromExit(EContext* runner, KQEntryRec* entry, OrNull<QElement*> unused, QElement* caller,
                                       OrNull<QElement*> running) = 0;
    virtual void EnqueuedElement(QElement* clump) = 0;
    virtual void SuspendElement(int32_t tokenOrNone) = 0;  // -1: none
    virtual void PrepareToSuspendElement(QElement* clump, int32_t* token) = 0;
    virtual void SuspendExecution(QElement* clump) = 0;  // the clump gives up its thread to wait
    // The clump is set aside while its thread does other work.
    virtual void SuspendExecution(OrNull<EContext*> runner, QElement* clump) = 0;
    virtual void SuspendExecutionAndSync(EContext* runner, QElement* clump) = 0;
    virtual void ResumeExecution(QElement* clump) = 0;
    virtual void ResumeExecution(OrNull<EContext*> runner, QElement* clump) = 0;
    virtual void KQExit(EContext* runner, QElement* clump, KQEntryRec* entry, DSHeader* header) = 0;
    virtual void SyncronizeState(SyncronizeExtent extent, EContext* runner, QElement* clump) = 0;
    virtual void NormalKQInit(DSHeader* header) = 0;
    virtual void NormalKQDispose(DSHeader* header) = 0;
    virtual void ErrorIO(OrNull<DSHeader*> header, int32_t code, int32_t nodeOrNone) = 0;
    virtual void TraceGo(QElement* clump, DSHeader* header) = 0;
    virtual void TraceFinish(QElement* clump, DSHeader* header) = 0;
    virtual void CallChainIDUpdate(EContext* runner, QElement* clump, DSHeader* header, int32_t idOrNone) = 0;
    virtual void StartGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record) = 0;
    virtual void StopGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record) = 0;
    virtual void StartGlobalAccessWithData(OrNull<QElement*> clump, OrNull<GlobProfRec*> record, DSHeader* header, OrNull<const uint8_t*> data,
                                           OrNull<FPDCOInfoTableEntry*> entry) = 0;
    virtual void TurnOffProfiling(EContext* runner) = 0;
    virtual void SuspendProfiling(QElement* clump) = 0;  // called around a blocking network call
    virtual void ResumeProfiling(QElement* clump) = 0;

protected:
    ~IExecutionObserver() = default;
};

class IExecutionObserverManager {
public:
    // Return kArgErr for null or for an observer that isn't attached, kMemErr if there is no room,
    // and kFailureErr if the execution system isn't running. An observer that is attached twice
    // receives each call twice. The manager never deletes an observer.
    virtual MgErr AttachObserver(IExecutionObserver* observer) = 0;
    virtual MgErr DetachObserver(IExecutionObserver* observer) = 0;

protected:
    ~IExecutionObserverManager() = default;
};

class ExecObserverDispatcher final : public IExecutionObserver, public IExecutionObserverManager {
public:
    static ExecObserverDispatcher* GetInstance() { return &s_instance; }
    // The object to notify: the only observer, or the dispatcher if there are several. Null if
    // there is none. With a single observer, clumps needn't go through the list at each call.
    static IExecutionObserver* Listener() { return s_listener.load(std::memory_order_relaxed); }
    static bool HasObservers() { return Listener() != nullptr; }

    // The capacity can be up to kMaxObservers. Returns kArgErr if already initialised, and kMemErr
    // if memory is exhausted.
    [[nodiscard]] MgErr Init(int32_t capacity);
    void Uninit();
    MgErr AttachObserver(IExecutionObserver* observer) override;
    MgErr DetachObserver(IExecutionObserver* observer) override;

    void SubKQEntrance(EContext* runner, QElement* caller, QElement* callee, int32_t observerWord) override;
    void SubKQEntranceFromExit(EContext* runner, KQEntryRec* entry, OrNull<QElement*> unused, QElement* caller, OrNull<QElement*> running) override;
    void EnqueuedElement(QElement* clump) override;
    void SuspendElement(int32_t tokenOrNone) override;
    void PrepareToSuspendElement(QElement* clump, int32_t* token) override;
    void SuspendExecution(QElement* clump) override;
    void SuspendExecution(OrNull<EContext*> runner, QElement* clump) override;
    void SuspendExecutionAndSync(EContext* runner, QElement* clump) override;
    void ResumeExecution(QElement* clump) override;
    void ResumeExecution(OrNull<EContext*> runner, QElement* clump) override;
    void KQExit(EContext* runner, QElement* clump, KQEntryRec* entry, DSHeader* header) override;
    void SyncronizeState(SyncronizeExtent extent, EContext* runner, QElement* clump) override;
    void NormalKQInit(DSHeader* header) override;
    void NormalKQDispose(DSHeader* header) override;
    void ErrorIO(OrNull<DSHeader*> header, int32_t code, int32_t nodeOrNone) override;
    void TraceGo(QElement* clump, DSHeader* header) override;
    void TraceFinish(QElement* clump, DSHeader* header) override;
    void CallChainIDUpdate(EContext* runner, QElement* clump, DSHeader* header, int32_t idOrNone) override;
    void StartGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record) override;
    void StopGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record) override;
    void StartGlobalAccessWithData(OrNull<QElement*> clump, OrNull<GlobProfRec*> record, DSHeader* header, OrNull<const uint8_t*> data,
                                   OrNull<FPDCOInfoTableEntry*> entry) override;
    void TurnOffProfiling(EContext* runner) override;
    void SuspendProfiling(QElement* clump) override;
    void ResumeProfiling(QElement* clump) override;

private:
    static constexpr int32_t kMaxObservers = 16;

    MgErr Replace(OrNull<IExecutionObserver*> old, OrNull<IExecutionObserver*> observer, MgErr errWithout);
    IExecutionObserver* FindListener();

    static ExecObserverDispatcher s_instance;
    static std::atomic<IExecutionObserver*> s_listener;

    std::atomic<IExecutionObserver*> m_observers[kMaxObservers] = {};
    int32_t m_capacity = 0;
    ThMutex m_lock = nullptr;
};

// Calls one function of all observers, as in TellObservers(&IExecutionObserver::EnqueuedElement,
// clump). Without observers it costs only a load and a test.
template <class... Params, class... Args>
inline void TellObservers(void (IExecutionObserver::*hook)(Params...), Args... args)
{
    if (IExecutionObserver* const listener = ExecObserverDispatcher::Listener()) [[unlikely]]
        (listener->*hook)(args...);
}
