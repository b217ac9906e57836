// A program waits until the host has opened the panel of a unit that it calls. It can be stopped and closed all the same.
#include "engine/support/PanelHost.h"
#include "engine/support/RunningEngine.h"
#include "exec/interfaces/IExecKQ.h"
#include "support/TimeLimit.h"
#include "units/testset/TestSetCleanup.h"

class PanelsOfStoppedUnits : public RunningEngine {
protected:
    PanelsOfStoppedUnits() : RunningEngine("debugging=True\nRT_FPProtocol.Port=0\n") {}

    static constexpr uint32_t kCallee = 6;

    // Runs the unit until the host is asked for the panel.
    static Gexon* RunUntilAsked(PanelHost& host, Gexon* unit)
    {
        host.Attach("doubles.kq", kCallee);
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        m_asked = host.Await(kOpExecOpenFP).header;
        EXPECT_TRUE(IsActive(unit));
        return unit;
    }
    static inline RTCommandHeader m_asked;

    const TimeLimit m_limit;
};

TEST_F(PanelsOfStoppedUnits, AreNotAwaited)
{
    using Stop = void (*)(Gexon*);
    constexpr Stop kWays[] = {[](Gexon* unit) { EXPECT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kNoErr); },
                              [](Gexon* unit) { EXPECT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 1), kNoErr); },
                              RemoveUnit,
                              [](Gexon*) { (void)CleanUpTestSet(0, 1, GetMyComputerJQContext(), false); }};
    Place("doubles.kq");
    for (const Stop stop : kWays) {
        RunUntil([] { return !HeldConnection(GetMyComputerJQContext()->GetRTProtocol()); });  // only one host at a time can connect
        Gexon* const unit = Load("draws.kq");
        PanelHost host("draws.kq", [](const std::function<bool()>& done) { RunUntil(done); });
        RunUntilAsked(host, unit);
        stop(unit);
        RunUntil([=] { return !ExecUnits().IsValidKQ(unit) || !IsActive(unit); });
        if (ExecUnits().IsValidKQ(unit))
            RemoveUnit(unit);
    }
}
