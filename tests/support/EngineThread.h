// Runs a function on a thread of the engine, with its own record and group. The end of the scope waits for the thread.
#pragma once
#include "core/threads/ThThread.h"
#include <atomic>
#include <functional>
#include <gtest/gtest.h>

class EngineThread {
public:
    explicit EngineThread(std::function<void()> body) : m_body(std::move(body))
    {
        EXPECT_EQ(ThThreadCreate(&m_thread, Run, this, "test"), kNoErr);
    }
    ~EngineThread() { Join(); }
    EngineThread(const EngineThread&) = delete;

    int32_t Index() const { return ThThreadGetIndex(m_thread); }
    void Join()
    {
        if (!m_thread)
            return;
        m_ended.wait(false);
        ThThreadDestroy(m_thread);
        m_thread = nullptr;
    }

private:
    static int32_t Run(void* self)
    {
        auto* thread = static_cast<EngineThread*>(self);
        thread->m_body();
        thread->m_ended = true;
        thread->m_ended.notify_all();
        return 0;
    }

    std::function<void()> m_body;
    std::atomic<bool> m_ended{false};
    ThThread m_thread = nullptr;
};
