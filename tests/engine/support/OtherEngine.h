// A second engine, as another process with a root folder of its own. Only this machine may connect to it.
#pragma once
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <gtest/gtest.h>
#include <optional>
#include <thread>
#include <vector>

class OtherEngine {
public:
    // What the engine prints before the number of a port. The constructor takes such texts; Port() is the port behind the first of them.
    static constexpr const char* kCallsPort = "Listener Created on Port ";
    using Texts = std::vector<const char*>;

    OtherEngine(std::initializer_list<const char*> units) : OtherEngine(units, "", {kCallsPort}, [] {}) {}
    // `install` adds what else the engine needs. It is called while the other engine's folder is the root folder.
    template <class Install> OtherEngine(std::initializer_list<const char*> units, const std::string& settings, Texts beforePorts, Install install)
        : m_beforePorts(std::move(beforePorts))
    {
        PutPrefs("[jqrt]\ndebugging=True\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\nserviceLocatorEnabled=False\n" + settings);
        for (const char* const unit : units)
            std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, m_root.HostPath() / "c" / unit);
        install();
        (void)SetRootFolder(m_ownRoot.c_str());
        Start();
    }
    ~OtherEngine() { End(SIGKILL); }

    void Start()
    {
        m_program.emplace(ENGINE_PROGRAM, m_root.HostPath().c_str());
        m_ports.clear();
        for (const char* const before : m_beforePorts)
            m_ports.push_back(std::stoi(WhatComesBehind(before)));
        (void)WhatComesBehind("Log: ");  // from now on clients can connect
        m_reader = std::thread([this] { m_program->ReadOn(); });
    }
    int End(int signal)
    {
        if (!m_program)
            return 0;
        const int status = m_program->End(signal);
        m_reader.join();
        m_said = m_program->Seen();
        m_program.reset();
        return status;
    }
    void Signal(int signal) { kill(m_program->Id(), signal); }
    int32_t Port(size_t which = 0) const { return m_ports.at(which); }
    const std::string& Said() const { return m_said; }  // by the engine that ended last

private:
    std::string WhatComesBehind(const std::string& text)
    {
        const bool isThere = m_program->Seen().find(text) != std::string::npos || m_program->WaitFor(text);
        EXPECT_TRUE(isThere) << m_program->Seen();
        const std::string& seen = m_program->Seen();
        return seen.substr(seen.find(text) + text.size());
    }

    const Texts m_beforePorts;
    const std::string m_ownRoot = RootFolder();
    TempRoot m_root;
    std::optional<Program> m_program;
    std::thread m_reader;
    std::vector<int32_t> m_ports;
    std::string m_said;
};
