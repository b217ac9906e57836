// Another program of the target, run under the emulator beside the test.
#pragma once
#include "support/Places.h"
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <poll.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

class Program {
public:
    template <class... Arguments> explicit Program(const char* path, Arguments... arguments)
    {
        int output[2];
        if (pipe(output))
            return;
        do
            Start(output, path, arguments...);
        while (!m_pid);
        close(output[1]);
        m_output = fdopen(output[0], "r");
    }
    ~Program()
    {
        if (m_pid > 0)
            End(SIGKILL);
        if (m_output)
            fclose(m_output);
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    // Reads up to the line with that text; false when the output ends without one.
    bool WaitFor(const std::string& text)
    {
        char line[1024];
        while (m_output && fgets(line, sizeof line, m_output)) {
            m_seen += line;
            if (std::string(line).find(text) != std::string::npos)
                return true;
        }
        return false;
    }
    const std::string& Seen() const { return m_seen; }
    void StopReading() { fclose(std::exchange(m_output, nullptr)); }

    // The exit status, or -1 when a signal ended it. Without a signal it ends by itself.
    int End(int signal = 0)
    {
        if (m_pid <= 0)
            return -1;  // a signal would go to everybody
        if (signal)
            kill(m_pid, signal);
        int status = -1;
        waitpid(m_pid, &status, 0);
        m_pid = -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    pid_t Id() const { return m_pid; }

private:
    // Under the emulator the new process can stand still before it becomes the program, when other threads were at work as it was made.
    // Then it is ended, and m_pid is 0.
    template <class... Arguments> void Start(const int (&output)[2], const char* path, Arguments... arguments)
    {
        m_pid = -1;
        int begun[2];  // this pipe is closed as the program begins
        if (pipe2(begun, O_CLOEXEC))
            return;
        m_pid = fork();
        if (m_pid == 0) {
            dup2(output[1], STDOUT_FILENO);
            dup2(output[1], STDERR_FILENO);
            close(output[0]);
            close(output[1]);
            execlp("qemu-ppc", "qemu-ppc", "-L", "/usr/powerpc-linux-gnu", path, arguments..., nullptr);
            _exit(127);
        }
        close(begun[1]);
        constexpr int kPatienceMs = 10000;
        pollfd end{begun[0], POLLIN, 0};
        int ends;
        while ((ends = poll(&end, 1, kPatienceMs)) < 0 && errno == EINTR) {}
        close(begun[0]);
        if (ends)
            return;
        (void)End(SIGKILL);
        m_pid = 0;
    }

    pid_t m_pid = -1;
    FILE* m_output = nullptr;
    std::string m_seen;
};
