// Hosts replace global units while programs write into them.
#include "engine/support/DeployingHosts.h"
#include "support/TimeLimit.h"

namespace {

class DeployedGlobals : public DeployingHosts {
protected:
    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        PutPrefs("[jqrt]\nParallelExecutions=2\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\n");
        StartEngine();
    }
    enum Terminal { kRounds, kLetter, kTop };
    void Run(int32_t rounds)
    {
        OnMainLoop([=] {
            Gexon* const program = FindKQByName("raises.kq");
            Set(program, kRounds, rounds);
            EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
        });
    }
    int32_t Top()
    {
        int32_t top = 0;
        OnMainLoop([&] { top = Get(FindKQByName("limits.kq"), 0); });
        return top;
    }
};

}  // namespace

TEST_F(DeployedGlobals, AreReplacedWhileProgramsWriteThere)
{
    const TimeLimit limit;
    const std::vector<std::string> whole = {"raises.kq", "limits.kq", "sum.kq"};
    Play([&] {
        Host host(PortForHosts());
        CleanUp(host);
        for (int32_t round = 0; round < 9 && !HasFailure(); round++) {
            SCOPED_TRACE(round);
            EXPECT_TRUE(Download(host, whole));
            ASSERT_EQ(m_error, kNoErr);
            Run(10);
            Until([] { return !IsActive(FindKQByName("raises.kq")); });
            EXPECT_GE(Top(), 15);
            Run(INT32_MAX);
            while (Top() < 100) {
            }
            if (round % 3) {
                EXPECT_TRUE(Download(host, round % 3 == 1 ? whole : std::vector<std::string>{"limits.kq"}));
            }
            CleanUp(host);
        }
    });
}
