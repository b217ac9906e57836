/*
 * Tests how a unit judges its own state: repairing code generation flags, deciding whether it is
 * bad, explaining why it cannot be inlined and changing its execution state. Fields are set
 * directly, so combinations can be tried without loading or compiling a unit.
 */
#include "units/KQHealth.h"
#include "units/UnitsFixture.h"

class KQHealthTest : public UnitsTest {};

TEST_F(KQHealthTest, MendsCodeGenFlags)
{
    struct FlagCase { uint32_t flags, objVersion, mended; size_t reports; };
    // Flags of 0 become 0x1000 silently, while 0x3FFF is replaced with a report. The bit
    // 0x10000000 is dropped in both last rows, but reported for object version 0x10002300 and not
    // for 0x10002260.
    const FlagCase cases[] = {
        {0x3FFF, 0x10008000, 0x1000, 1}, {0x2000, 0x10008000, 0x2000, 0}, {0, 0x10008000, 0x1000, 0}, {0x1002, 0x10008000, 0x1002, 0},
        {0x10001000, 0x10002260, 0x1000, 0}, {0x10001000, 0x10002300, 0x1000, 1},
    };
    for (const FlagCase& c : cases) {
        const auto unit = Unit(kStandardKQ);
        unit->m_codeGenFlags = c.flags;
        unit->m_versions.object = c.objVersion;
        unit->ValidateCodeGenFlags();
        EXPECT_EQ(unit->m_codeGenFlags, c.mended) << std::hex << c.flags;
        EXPECT_EQ(m_lines.Take().size(), c.reports) << std::hex << c.flags;
    }
}

TEST_F(KQHealthTest, IsBadByAnyErrorBit)
{
    const auto unit = Unit(kStandardKQ);
    EXPECT_FALSE(unit->IsBad());
    // Visits all 32 bits; the shift past the top one leaves 0 and ends the loop.
    for (uint32_t bit = 1; bit; bit <<= 1) {
        unit->m_persistFlags1 = KQPersistFlags1(bit);
        EXPECT_EQ(unit->IsBad(), (bit & 0x8241081F) != 0) << std::hex << bit;
        // The two masks differ in 0x8 alone, the one error bit that kNotOfRefsBelow ignores.
        EXPECT_EQ(unit->IsBad(kNotOfRefsBelow), (bit & 0x82410817) != 0) << std::hex << bit;
    }
    unit->m_persistFlags1 = KQPersistFlags1::kNone;
    unit->m_flags4 = kKQError4;
    EXPECT_TRUE(unit->IsBad());
}

TEST_F(KQHealthTest, SaysWhyItIsNotInlined)
{
    const auto unit = Unit(kStandardKQ);
    std::vector<int32_t> refusals;
    EXPECT_FALSE(unit->CanInline(&refusals));
    EXPECT_EQ(refusals, std::vector{44});
    unit->m_persistFlags1 |= kKQReentrant;
    EXPECT_TRUE(unit->CanInline(nullptr));
    unit->m_instrState = kKQDebugCapable;
    unit->m_persistFlags2 |= kKQHandlesErrors;
    refusals.clear();
    EXPECT_FALSE(unit->CanInline(&refusals));
    // Both reasons are listed, so the check does not stop at the first.
    EXPECT_EQ(refusals, (std::vector{38, 39}));
}

TEST_F(KQHealthTest, WarnsOfRunsBeforeCompiling)
{
    const auto unit = Unit(kStandardKQ);
    unit->SetExecState(kKQIdle, false);
    EXPECT_EQ(unit->m_execution.execState, 1u);
    unit->m_instrState = kKQNeedsCompile;
    unit->SetExecState(kKQIdle, false);
    EXPECT_EQ(m_lines.Take().size(), 0u);
    // Going active without a compile warns but still takes effect; going idle in the same state
    // was silent.
    unit->SetExecState(kKQActive, false);
    EXPECT_EQ(unit->m_execution.execState, 2u);
    EXPECT_EQ(m_lines.Take().size(), 1u);
}
