// Which peers may connect, and which units they may open, by rules as people write them into the settings.
#include "engine/support/Peers.h"
#include "engine/support/RunningEngine.h"
#include "host/connection/RTProtocol.h"
#include "host/TestHost.h"
#include "remotecall/TestClient.h"
#include "remotecall/TSServer.h"

namespace {

// Starts an engine with access rules taken from the test's parameter and checks whom they let in.
// The fixture appends the rules to fixed settings, starts the engine and keeps the lines it has
// written by then. Each test then connects one client, compares acceptance or refusal with what
// the row expects, and looks in the kept lines for the row's complaint about a rule.
class EngineWithRules : public RunningEngine {
protected:
    // The rules are lines such as "server.kq.access=+*;-sum.kq\n".
    explicit EngineWithRules(const std::string& rules) : RunningEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserviceLocatorEnabled=False\n" + rules) {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        TSAllowIncomingConnections();
        m_saidAtTheStart = Lines();
    }
    static void Run(const std::function<bool()>& done) { RunUntil(done); }

    std::string m_saidAtTheStart;
};

// -- Hosts

struct HostRules {
    const char *name, *rules;
    uint32_t from;
    bool isIn;
    const char* unusable = "";
};
constexpr uint32_t kHere = 0x7F000001, kSeventh = 0x7F000007, kOther = 0x7F010101;

class HostsByRules : public EngineWithRules, public testing::WithParamInterface<HostRules> {
protected:
    // gtest sets the parameter before it constructs the fixture, so GetParam() can be used here
    // already.
    HostsByRules() : EngineWithRules("RT_FPProtocol.Port=0\nRTTarget.TcpAccess=" + std::string(GetParam().rules) + "\n") {}
};

TEST_P(HostsByRules, ComeIn)
{
    TestHost host(PortForHosts(), Run, GetParam().from);
    EXPECT_EQ(host.Establish(), GetParam().isIn ? 0u : uint32_t(kHostAddressRefused));
    EXPECT_NE(m_saidAtTheStart.find(GetParam().unusable), std::string::npos) << m_saidAtTheStart;
}

INSTANTIATE_TEST_SUITE_P(
    All, HostsByRules,
    testing::Values(HostRules{"BlankBetween", "+127.0.0.1; +127.0.0.7", kSeventh, true}, HostRules{"BlankBetweenRefusing", "+*; -127.0.0.7", kSeventh, false},
                    HostRules{"EmptyAtTheEnd", "+127.0.0.1;", kHere, true}, HostRules{"EmptyLetsNobodyIn", "+127.0.0.1;;", kSeventh, false},
                    HostRules{"BlankBehindTheSign", "+*;- 127.0.0.7", kHere, true}, HostRules{"StarBehindANumber", "+127.0*", kSeventh, true},
                    HostRules{"StarForOthers", "+127.0*", kOther, false},
                    HostRules{"UnusableLetsNobodyIn", "+127.0.0.1;+127.0.0.", kSeventh, false, "RTTarget.TcpAccess has a pattern that can't be used"},
                    HostRules{"UnusableRefuses", "+*;-127.0.0.", kHere, false, "-127.0.0."}),
    [](const auto& info) { return info.param.name; });

// -- Units

struct UnitRules {
    const char *name, *rules;
    bool isServed;
    const char* unusable = "";
};

class UnitsByRules : public EngineWithRules, public testing::WithParamInterface<UnitRules> {
protected:
    UnitsByRules() : EngineWithRules("server.tcp.access=+127.0.0.1\nserver.kq.access=" + std::string(GetParam().rules) + "\n") {}
};

TEST_P(UnitsByRules, AreServed)
{
    Place("sum.kq");
    TestClient client(PortForCallers(), Run);
    // The greeting must succeed first, so that an error below comes from opening the unit and not
    // from the connection.
    ASSERT_EQ(client.Greet().header.err, kNoErr);
    client.Send(kTSGetKQRefSend, 5, RequestForUnit("/c/sum.kq", TDR()));
    EXPECT_EQ(client.Receive().header.err == kNoErr, GetParam().isServed);
    EXPECT_NE(m_saidAtTheStart.find(GetParam().unusable), std::string::npos) << m_saidAtTheStart;
}

// The later rule wins: "-<sum>.kq;+sum*" serves sum.kq although the unusable rule before it might
// mean that unit, while "+*;-<sum>.kq" doesn't serve it. A rule without a sign forbids nothing
// here, but the engine's lines mention it.
INSTANTIATE_TEST_SUITE_P(
    All, UnitsByRules,
    testing::Values(UnitRules{"BlankBeforeTheForbidden", "+*; -sum.kq", false}, UnitRules{"BlankBehindTheSign", "+*;- sum.kq", false},
                    UnitRules{"EmptyAtTheEnd", "+*;", true}, UnitRules{"UnusableMayMeanIt", "+*;-<sum>.kq", false, "server.kq.access has a pattern that can't be used"},
                    UnitRules{"AllowedBehindIt", "-<sum>.kq;+sum*", true}, UnitRules{"WithoutASign", "+*;sum.kq", true, "sum.kq"}),
    [](const auto& info) { return info.param.name; });

}  // namespace
