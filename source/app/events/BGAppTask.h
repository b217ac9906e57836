// Remembers that there is new work for the next pass of the main loop.
#pragma once
#include "core/ServiceRegistry.h"
#include "net/MainWait.h"
#include <atomic>

enum UIWakeMethod : int32_t { kWakeByEvent, kWakeByPolling };

class BGAppTaskControl {
public:
    virtual void* GetEvent() = 0;  // event that wakes the main loop; null if the loop polls
    virtual void Trigger() = 0;    // any thread may call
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

    void* GetEvent() override { return nullptr; }  // not needed, because NCWakeMain wakes the loop
    // Sets m_pending before it wakes the main loop. The loop first announces that it waits and then checks
    // m_pending. In this order, either the loop sees m_pending or NCWakeMain sees the waiting loop.
    void Trigger() override
    {
        m_pending = true;
        NCWakeMain();
    }
    bool HasPendingTasks() override { return m_pending.load(std::memory_order_relaxed); }
    // The caller must look for work after this call. It then sees all work that other threads left before
    // they called Trigger, even without a lock.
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
