// Remembers that something arrived which the main loop's next pass must handle.
#pragma once
#include "core/ServiceRegistry.h"
#include "net/MainWait.h"
#include <atomic>

enum UIWakeMethod : int32_t { kWakeByEvent, kWakeByPolling };

class BGAppTaskControl {
public:
    virtual void* GetEvent() = 0;  // what wakes the main loop; null: it polls
    virtual void Trigger() = 0;    // from any thread
    virtual bool HasPendingTasks() = 0;
    virtual void ClearHasPendingTasks() = 0;
    virtual void ChangeUIWakeMethod(UIWakeMethod method) = 0;

protected:
    ~BGAppTaskControl() = default;
};

class BGAppTask_Default : public BGAppTaskControl, public BasicService {
public:
    BGAppTask_Default();
    static BGAppTask_Default* Inst() { return GetModularizationInterface<BGAppTask_Default>(); }

    void* GetEvent() override { return nullptr; }  // NCWakeMain does it
    // In this order, and the loop asks for the mark once it has said that it waits: one of both sees the other.
    void Trigger() override
    {
        m_pending = true;
        NCWakeMain();
    }
    bool HasPendingTasks() override { return m_pending.load(std::memory_order_relaxed); }
    // What somebody has left before he came is seen by whoever looks for it after this, also without a lock.
    void ClearHasPendingTasks() override
    {
        m_pending = false;
        std::atomic_thread_fence(std::memory_order_seq_cst);
    }
    void ChangeUIWakeMethod(UIWakeMethod method) override {}

private:
    std::atomic<bool> m_pending = false;
};

inline BGAppTask_Default* GetBGAppTask() { return BGAppTask_Default::Inst(); }
