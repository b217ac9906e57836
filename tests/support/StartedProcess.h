// Runs another program beside the test. The output of both its streams is read line by line. A program that hangs is killed.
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
    // Reads up to the line that contains the text. Returns false if the output ends before.
    bool WaitFor(const std::string& text)
    {
        const Clock::time_point end = Clock::now() + patience;
        for (std::string line; ReadLine(&line, end);)
            if (line.find(text) != std::string::npos)
                return true;
        return false;
    }
    // Reads to the end of the output while others use the program. A program whose output isn't read would stop.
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

    // Returns the exit status, or -1 if a signal has ended the program. If `signal` is 0, waits for the program to end by itself.
    int End(int signal = 0)
    {
        if (m_pid <= 0)
            return -1;  // a signal to -1 would go to all processes
        if (signal)
            Signal(signal);
        int status = -1;
        for (const Clock::time_point end = Clock::now() + patience; !waitpid(m_pid, &status, WNOHANG); usleep(1000))
            if (Clock::now() > end)
                Signal(SIGKILL);
        m_pid = -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    int EndByItself()  // reads the rest of the output first
    {
        const Clock::time_point end = Clock::now() + patience;
        for (std::string line; ReadLine(&line, end);) {}
        return End();
    }
    pid_t Id() const { return m_pid; }

    std::chrono::milliseconds patience = std::chrono::minutes(4);  // longer than any step on a busy machine, and shorter than a test's time limit

    StartedProcess(const StartedProcess&) = delete;
    StartedProcess& operator=(const StartedProcess&) = delete;

protected:
    // If isGroup is true, all processes that the program starts are killed with it. They have no terminal, even if the tests have one.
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

    // Under the emulator, the new process may hang before it becomes the program, if other threads were running when it was made.
    // Then it is killed, and m_pid is 0.
    void Start(int output, const char* const* arguments)
    {
        m_pid = -1;
        int begun[2];  // this pipe is closed when the program begins
        if (pipe2(begun, O_CLOEXEC))
            return;
        m_pid = fork();
        if (m_pid == 0) {
            if (m_isGroup)
                setsid();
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

    // The last line may lack its line end.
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
