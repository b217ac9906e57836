// Stops the engine's threads at random places, one after the other, each for some milliseconds, as on a busy machine.
#pragma once
#include "platform/Kernel.h"
#include "support/EngineThread.h"
#include <array>
#include <cerrno>
#include <csignal>
#include <ctime>
#include <random>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

class HeldUpThreads {
public:
    explicit HeldUpThreads(uint32_t seed) : m_random(seed) {}
    ~HeldUpThreads() { m_isOver = true; }
    HeldUpThreads(const HeldUpThreads&) = delete;

private:
    static constexpr int kHold = SIGUSR2;

    int32_t AnyOther()
    {
        std::array<int32_t, 256> others;
        size_t count = 0;
        const KernelLock lock;
        ForEachTask([&](const Task* task) {
            if (task->hostThread && task->hostThread != gettid() && !task->ending && count < others.size())
                others[count++] = task->hostThread;
        });
        return count ? others[m_random() % count] : 0;
    }
    void Run()
    {
        struct sigaction held{};
        held.sa_handler = [](int) {
            const int error = errno;
            const timespec time{0, long(s_microseconds.load()) * 1000};
            nanosleep(&time, nullptr);
            errno = error;
        };
        held.sa_flags = SA_RESTART;
        sigaction(kHold, &held, nullptr);
        for (; !m_isOver; ThSleep(1 + int32_t(m_random() % 3))) {
            s_microseconds = 1u << m_random() % 14;  // up to 8 ms; mostly far less
            if (const int32_t thread = AnyOther())
                (void)tgkill(getpid(), thread, kHold);  // the thread may just have ended
        }
    }

    static inline std::atomic<uint32_t> s_microseconds = 0;
    std::minstd_rand m_random;
    std::atomic<bool> m_isOver = false;
    EngineThread m_thread{[this] { Run(); }};  // the last member, as it uses the others
};

// Starts other processes that want twice as much processor time as the machine has.
class BusyMachine {
public:
    BusyMachine()
    {
        const char* const arguments[] = {"sh", "-c", "while kill -0 $PPID; do i=0; while [ $i -lt 100000 ]; do i=$((i + 1)); done; done", nullptr};
        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_addclosefrom_np(&files, 3);  // the processes must not keep the engine's ports open
        for (long i = 2 * sysconf(_SC_NPROCESSORS_ONLN); i > 0; i--)
            if (pid_t process = 0; !posix_spawn(&process, "/bin/sh", &files, nullptr, const_cast<char* const*>(arguments), environ))
                m_processes.push_back(process);
        posix_spawn_file_actions_destroy(&files);
    }
    ~BusyMachine()
    {
        for (const pid_t process : m_processes) {
            kill(process, SIGKILL);
            waitpid(process, nullptr, 0);
        }
    }
    BusyMachine(const BusyMachine&) = delete;

private:
    std::vector<pid_t> m_processes;
};
