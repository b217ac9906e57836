/*
 * Checks which kinds of unit CreateKQOfKind can make, what each answers about itself, and how
 * refusals are reported. Refusals come in three forms: silent, with an error code, or with a debug
 * line.
 */
#include "units/UnitsFixture.h"

class KQFactoryTest : public UnitsTest {};

TEST_F(KQFactoryTest, MakesEachKind)
{
    // The defaults describe a plain unit, so a row names just what differs: {kProbeKQ} expects
    // type 27 and false from each kind query.
    struct KindCase {
        KQTypes kind;
        int32_t diagType = 27;
        bool standard = false, control = false, facade = false, statechart = false, ladder = false;
    };
    const KindCase cases[] = {
        {kProbeKQ}, {kStandardKQ, 27, true}, {kGlobalKQ}, {kControlKQ, 27, false, true}, {kPxCallerKQ}, {kPxCalleeKQ},
        {kSubSystemKQ, 253, true}, {kFacadeKQ, 27, true, false, true}, {kStatechartKQ, 322, true, false, false, true},
        {kLadderKQ, 27, true, false, false, false, true},
    };
    for (const KindCase& c : cases) {
        SCOPED_TRACE(c.kind);
        MgErr err = kNoErr;
        const std::unique_ptr<Gexon> unit(CreateKQOfKind(c.kind, Named({"Unit"}), &err));
        ASSERT_TRUE(unit);
        EXPECT_EQ(err, kNoErr);
        EXPECT_EQ(unit->Kind(), int16_t(c.kind));
        EXPECT_EQ(unit->GetDiagType(), c.diagType);
        EXPECT_EQ(unit->IsStandardKQ(), c.standard);
        EXPECT_EQ(unit->IsControlKQ(), c.control);
        EXPECT_EQ(unit->IsFacadeKQ(), c.facade);
        EXPECT_EQ(unit->IsStatechartKQ(), c.statechart);
        EXPECT_EQ(unit->IsLadderKQ(), c.ladder);
        // Of these kinds the facade alone is born reentrant, and the persistent flag must agree
        // with the query.
        EXPECT_EQ(unit->IsReentrant(), c.facade);
        EXPECT_EQ(unit->m_persistFlags1, c.facade ? kKQReentrant : KQPersistFlags1::kNone);
    }
    EXPECT_EQ(m_lines.Take(), std::vector<DebugLine>());
}

TEST_F(KQFactoryTest, RefusesOtherKinds)
{
    for (uint32_t kind : {0, 3, 5, 7, 13}) {
        // The odd start value shows that these kinds return null without touching err. A caller
        // must not read kNoErr there as success.
        MgErr err = 77;
        EXPECT_EQ(CreateKQOfKind(KQTypes(kind), Named({"Unit"}), &err), nullptr) << kind;
        EXPECT_EQ(err, 77) << kind;
    }
    MgErr err = kNoErr;
    EXPECT_EQ(CreateKQOfKind(kPolyKQ, Named({"Unit"}), &err), nullptr);
    EXPECT_EQ(err, 1553);
    // The error pointer is optional, also for a kind that would report 1553.
    EXPECT_EQ(CreateKQOfKind(kPolyKQ, Named({"Unit"}), nullptr), nullptr);
    EXPECT_EQ(m_lines.Take(), std::vector<DebugLine>());

    // Unlike the kinds above, 16 is no valid kind at all and earns a warning.
    EXPECT_EQ(CreateKQOfKind(KQTypes(16), Named({"Unit"}), nullptr), nullptr);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{
        {kDWarn, "Attempting to GetFactory of 16 with KQFactory, however it is not a valid KQType"}}));
}
