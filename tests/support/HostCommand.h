// A shell command of the machine that runs the tests, whatever its processor. What it says on both streams is read line by line.
#pragma once
#include <cstdio>
#include <string>
#include <utility>

class HostCommand {
public:
    explicit HostCommand(const std::string& command) : m_output(popen(("exec 2>&1\n" + command).c_str(), "r")) {}
    ~HostCommand() { (void)End(); }
    HostCommand(const HostCommand&) = delete;

    // Reads up to the line with that text; false when the output ends without one.
    bool WaitFor(const std::string& text)
    {
        char line[1024];
        while (m_output && fgets(line, sizeof line, m_output)) {
            m_said += line;
            if (std::string(line).find(text) != std::string::npos)
                return true;
        }
        return false;
    }
    const std::string& Said() const { return m_said; }
    // Reads the rest. 0: it succeeded.
    int End()
    {
        while (WaitFor("\n")) {}
        return m_output ? pclose(std::exchange(m_output, nullptr)) : -1;
    }

private:
    FILE* m_output;
    std::string m_said;
};
