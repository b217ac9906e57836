// How threads usually hand each other values: the peer of queues and clumps.
#pragma once
#include <condition_variable>
#include <deque>
#include <mutex>

class Mailbox {
public:
    void Put(int value)
    {
        {
            std::lock_guard lock(m_mutex);
            m_values.push_back(value);
        }
        m_filled.notify_one();
    }
    int Take()
    {
        std::unique_lock lock(m_mutex);
        m_filled.wait(lock, [&] { return !m_values.empty(); });
        const int value = m_values.front();
        m_values.pop_front();
        return value;
    }

private:
    std::deque<int> m_values;
    std::mutex m_mutex;
    std::condition_variable m_filled;
};
