// A second engine, as another process with a target of its own. It hears only this machine.
#pragma once
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <gtest/gtest.h>
#include <optional>
#include <thread>

// Runs the engine program as a child process on a temporary root folder and learns its port from
// what it prints. Preferences and units are laid down before the start, and this process then gets
// its own root folder back. After the start a thread takes the rest of the output; End signals the
// process, joins that thread and returns the exit status.
class OtherEngine {
public:
    explicit OtherEngine(std::initializer_list<const char*> units, const std::string& settings = "")
    {
        // Port 0 lets the system choose a free port, so Start has to read it from the output.
        PutPrefs("[jqrt]\ndebugging=True\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\nserviceLocatorEnabled=False\n" + settings);
        for (const char* const unit : units)
            std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, m_root.HostPath() / "c" / unit);
        (void)SetRootFolder(m_ownRoot.c_str());
        Start();
    }
    ~OtherEngine() { End(SIGKILL); }

    void Start()
    {
        const std::string before = "Listener Created on Port ";
        m_program.emplace(ENGINE_PROGRAM, m_root.HostPath().c_str());
        EXPECT_TRUE(m_program->WaitFor(before)) << m_program->Seen();
        const std::string seen = m_program->Seen();
        m_port = std::stoi(seen.substr(seen.find(before) + before.size()));
        EXPECT_TRUE(m_program->WaitFor("Log: ")) << m_program->Seen();  // from now on it lets clients in
        m_reader = std::thread([this] { (void)m_program->WaitFor("\1"); });  // or it would wait for somebody who reads
    }
    int End(int signal)
    {
        if (!m_program)
            return 0;
        const int status = m_program->End(signal);
        // Joined only after the process has ended, as the reader waits for a character nobody is
        // expected to print, and before m_program goes, which it uses.
        m_reader.join();
        m_program.reset();
        return status;
    }
    void Signal(int signal) { kill(m_program->Id(), signal); }
    int32_t Port() const { return m_port; }

private:
    const std::string m_ownRoot = RootFolder();
    TempRoot m_root;
    std::optional<Program> m_program;
    std::thread m_reader;
    int32_t m_port = 0;
};
