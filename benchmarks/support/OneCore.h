// Keeps all threads on one processor core: how long they take to hand over to each other otherwise depends on where they happen to run.
#pragma once
#include <filesystem>
#include <sched.h>
#include <string>
#include <system_error>

class OneCore {
public:
    OneCore()
    {
        sched_getaffinity(0, sizeof m_before, &m_before);
        cpu_set_t one;
        CPU_ZERO(&one);
        for (int core = 0; core < CPU_SETSIZE && !CPU_COUNT(&one); core++)
            if (CPU_ISSET(core, &m_before))
                CPU_SET(core, &one);
        KeepTo(one);
    }
    ~OneCore() { KeepTo(m_before); }
    OneCore(const OneCore&) = delete;
    OneCore& operator=(const OneCore&) = delete;

private:
    // Those that threads start stay with them.
    static void KeepTo(const cpu_set_t& cores)
    {
        std::error_code ended;
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", ended))
            sched_setaffinity(std::stoi(thread.path().filename()), sizeof cores, &cores);
    }

    cpu_set_t m_before;
};
