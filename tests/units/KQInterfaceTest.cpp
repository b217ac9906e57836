/*
 * Compares a unit's interface with what a class member recorded about it and checks the resulting
 * bit mask of differences. MemberRef supplies the recorded facts from a plain field, so each case
 * can alter the unit, the facts or the link before CompareInterface runs. Zero means that nothing
 * differs, and -1 that there was no member to compare with.
 */
#include "linker/TestGraph.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/KQFactory.h"
#include "units/interfaces/MemberInterface.h"

namespace {

constexpr QuadChar kMember = MakeQuadChar("C2KQ");

// Joins a link reference with the member interface. InheritsFrom has to claim kMember as well, so
// that code asking for the type of the reference takes it for a member.
class MemberRef : public TestRef, public MemberInterface {
public:
    using TestRef::TestRef;
    bool InheritsFrom(QuadChar type) const override { return type == kMember || TestRef::InheritsFrom(type); }
    const MemberFacts& Facts() const override { return facts; }
    MemberFacts facts;
};

TDR Pane(const TDR& terminal, int16_t pattern = 4)
{
    // The terminal and its flags are appended as a pair, which keeps the two lists equally long.
    TDWFunction pane(nullptr);
    pane.SetConPanePattern(pattern);
    EXPECT_EQ(pane.AppendEltTD(terminal), kNoErr);
    EXPECT_EQ(pane.AppendTerminalFlags(kTerminalPlain), kNoErr);
    return pane.CheckIn();
}

class KQInterface : public LinkGraphTest {
protected:
    AlignedTypes m_types;
    DebugLines m_lines;
};

}  // namespace

TEST_F(KQInterface, ListsWhatDiffersFromTheMember)
{
    struct CompareCase {
        const char* name;
        void (*change)(Gexon* unit, MemberRef* member);
        int32_t differences;
    };
    // Differences add up: system and priority together give 0xC. A new pattern hides the
    // terminals, for the row with both changed expects 0x1 without 0x2. A member whose target is
    // null reports 0 although the priority was changed.
    const CompareCase cases[] = {
        {"equal", [](Gexon*, MemberRef*) {}, 0},
        {"both system and priority", [](Gexon* unit, MemberRef*) { unit->m_priority = 2, unit->m_prefExecSystem = 3; }, 0xC},
        {"now reentrant", [](Gexon* unit, MemberRef*) { unit->m_persistFlags1 |= kKQReentrant; }, 0x20},
        {"reentrant one way and the other", [](Gexon* unit, MemberRef* member) {
            // The two sides carry different flags, but either one counts as reentrant.
            unit->m_persistFlags1 |= kKQReentrant, member->facts.persistFlags1 = kKQReentrancyRequested; }, 0},
        {"another terminal", [](Gexon* unit, MemberRef*) { unit->SetCPTM(Pane(GetuB())); }, 0x2},
        {"another pattern", [](Gexon* unit, MemberRef*) { unit->SetCPTM(Pane(GetuB(), 5)); }, 0x1},
        {"static, unlike any override", [](Gexon*, MemberRef* member) { member->facts.isStatic = true; }, 0x100},
        {"member that was never looked for", [](Gexon* unit, MemberRef* member) { EXPECT_EQ(member->ChangeRefee(nullptr), kNoErr), unit->m_priority = 2; }, 0},
    };
    TestObj* const object = TestObj::Make("Unit");
    for (const CompareCase& c : cases) {
        SCOPED_TRACE(c.name);
        const std::unique_ptr<Gexon> unit(CreateKQOfKind(kStandardKQ, object->Identity(), nullptr));
        unit->m_linkObj = object;
        unit->SetCPTM(Pane(GetiL()));
        auto* const member = new MemberRef(object->Identity(), TestObj::Make(c.name));
        ASSERT_EQ(LinkRef::CompleteCreation(member, nullptr, false), kNoErr);
        member->facts.isStatic = false;
        // Taken from the unit before the change is applied, so each row starts out equal and what
        // is reported stems from that change.
        member->facts.connectorPane = unit->m_cpTM;
        c.change(unit.get(), member);
        EXPECT_EQ(unit->CompareInterface(member, nullptr, nullptr), c.differences);
    }
}

TEST_F(KQInterface, ComparesOnlyMembersWithDiagrams)
{
    const std::unique_ptr<Gexon> global(CreateKQOfKind(kGlobalKQ, Ident("Globals"), nullptr));
    // A global unit answers 0 before the null reference matters; the standard unit below returns
    // -1 and logs it.
    EXPECT_EQ(global->CompareInterface(nullptr, nullptr, nullptr), 0);
    const std::unique_ptr<Gexon> unit(CreateKQOfKind(kStandardKQ, Ident("Unit"), nullptr));
    // Discards earlier lines so that the comparison below sees those of one call.
    m_lines.Take();
    EXPECT_EQ(unit->CompareInterface(nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Gexon::CompareInterface: NULL otherKQlinkRef pass in!"}}));
    EXPECT_EQ(unit->CheckDynamicDispatchInterface(nullptr, nullptr), 0);
}
