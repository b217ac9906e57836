// Another program of the target, run under the emulator beside the test.
#pragma once
#include "support/Places.h"
#include <csignal>
#include <cstdio>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

class Program {
public:
    template <class... Arguments> explicit Program(const char* path, Arguments... arguments)
    {
        int output[2];
        if (pipe(output))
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
    pid_t m_pid = -1;
    FILE* m_output = nullptr;
    std::string m_seen;
};
