// Another program beside the test. What it says on both streams is read line by line. One that hangs is ended: nobody waits for ever.
#pragma once
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

class StartedProcess {
public:
    // Reads up to the line with that text; false when the output ends without one.
    bool WaitFor(const std::string& text)
    {
        const Clock::time_point end = Clock::now() + patience;
        for (std::string line; ReadLine(&line, end);)
            if (line.find(text) != std::string::npos)
                return true;
        return false;
    }
    // To the end of the output, while others use the program: it would wait for somebody who reads.
    void ReadOn()
    {
        for (std::string line; ReadLine(&line, Clock::time_point::max());) {}
    }
    void StopReading()
    {
        if (m_output >= 0)
            close(std::exchange(m_output, -1));
    }
    const std::string& Seen() const { return m_seen; }

    // The exit status, or -1 when a signal ended it. Without a signal it ends by itself.
    int End(int signal = 0)
    {
        if (m_pid <= 0)
            return -1;  // a signal would go to everybody
        if (signal)
            Signal(signal);
        int status = -1;
        for (const Clock::time_point end = Clock::now() + patience; !waitpid(m_pid, &status, WNOHANG); usleep(1000))
            if (Clock::now() > end)
                Signal(SIGKILL);
        m_pid = -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    int EndByItself()  // with all that it still says
    {
        const Clock::time_point end = Clock::now() + patience;
        for (std::string line; ReadLine(&line, end);) {}
        return End();
    }
    pid_t Id() const { return m_pid; }

    std::chrono::milliseconds patience = std::chrono::minutes(4);  // more than anything takes on a busy machine, and less than a test may

    StartedProcess(const StartedProcess&) = delete;
    StartedProcess& operator=(const StartedProcess&) = delete;

protected:
    // All that a group starts is killed with it.
    explicit StartedProcess(std::vector<const char*> arguments, bool isGroup = false) : m_isGroup(isGroup)
    {
        arguments.push_back(nullptr);
        int output[2];
        if (pipe2(output, O_CLOEXEC))
            return;
        do
            Start(output[1], arguments.data());
        while (!m_pid);
        close(output[1]);
        m_output = output[0];
    }
    ~StartedProcess()
    {
        (void)End(SIGKILL);
        StopReading();
    }

private:
    using Clock = std::chrono::steady_clock;

    // Under the emulator the new process can stand still before it becomes the program, when other threads were at work as it was made.
    // Then it is ended, and m_pid is 0.
    void Start(int output, const char* const* arguments)
    {
        m_pid = -1;
        int begun[2];  // this pipe is closed as the program begins
        if (pipe2(begun, O_CLOEXEC))
            return;
        m_pid = fork();
        if (m_pid == 0) {
            if (m_isGroup)
                setpgid(0, 0);
            dup2(output, STDOUT_FILENO);
            dup2(output, STDERR_FILENO);
            execvp(arguments[0], const_cast<char* const*>(arguments));
            _exit(127);
        }
        close(begun[1]);
        const bool hasBegun = IsReady(begun[0], Clock::now() + std::chrono::seconds(10));
        close(begun[0]);
        if (hasBegun)
            return;
        kill(m_pid, SIGKILL);
        (void)End();
        m_pid = 0;
    }
    void Signal(int signal) const { kill(m_isGroup && signal == SIGKILL ? -m_pid : m_pid, signal); }

    static bool IsReady(int descriptor, Clock::time_point end)
    {
        pollfd ready{descriptor, POLLIN, 0};
        int result;
        do {
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
            result = poll(&ready, 1, int(std::clamp<int64_t>(left, 0, 60'000)));
        } while (result < 0 ? errno == EINTR : !result && Clock::now() < end);
        return result > 0;
    }

    bool ReadMore(Clock::time_point end)
    {
        if (m_output < 0)
            return false;
        if (Clock::now() > end || !IsReady(m_output, end)) {
            (void)End(SIGKILL);
            return false;
        }
        char bytes[4096];
        const ssize_t count = read(m_output, bytes, sizeof bytes);
        m_ahead.append(bytes, size_t(std::max<ssize_t>(count, 0)));
        return count > 0 || (count < 0 && errno == EINTR);
    }

    // The last one may lack its end.
    bool ReadLine(std::string* line, Clock::time_point end)
    {
        size_t size;
        while (!(size = m_ahead.find('\n') + 1) && ReadMore(end)) {}
        *line = m_ahead.substr(0, size ? size : m_ahead.npos);
        m_ahead.erase(0, line->size());
        m_seen += *line;
        return !line->empty();
    }

    const bool m_isGroup;
    pid_t m_pid = -1;
    int m_output = -1;
    std::string m_ahead, m_seen;
};
