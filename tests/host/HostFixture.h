// An application context with the embedded-host protocol, and a development host that the test plays over a socket. The test's
// thread is the main loop.
#pragma once
#include "TestHost.h"
#include "host/RTEmbExecBehavior.h"
#include "linker/graph/LinkTable.h"
#include "net/ContextOnNetwork.h"

class HostTest : public ContextOnNetwork {
protected:
    explicit HostTest(const std::string& settings = "") : ContextOnNetwork("RT_FPProtocol.Port=0\nserviceLocatorEnabled=False\n" + settings)
    {
        InitLinker();
        gNewDefaultExecBehavior = []() -> TargetExecBehavior* { return new RTEmbExecBehavior; };
        m_context = Open("Main", 0, GetConfigManager());
        m_protocol = m_context->GetRTProtocol();
    }
    ~HostTest() override
    {
        m_hosts.clear();
        EXPECT_EQ(CloseJQContextObj(&m_context), kNoErr);
        RunLoop();
        gNewDefaultExecBehavior = nullptr;
        UninitLinker();
    }

    // Connects to the context's listener. The connection is closed with the object.
    class Host : public TestHost {
    public:
        explicit Host(HostTest& test)
            : TestHost(PortForHosts(), [&test](const std::function<bool()>& done) { test.RunLoopUntil(done); })
        {
        }
    };
    Host& Connect() { return *m_hosts.emplace_back(std::make_unique<Host>(*this)); }
    Host& ConnectAndEstablish()
    {
        Host& host = Connect();
        EXPECT_EQ(host.Establish(), 0u);
        return host;
    }

    JQContext* m_context = nullptr;
    RTProtocol* m_protocol = nullptr;
    std::vector<std::unique_ptr<Host>> m_hosts;
};
