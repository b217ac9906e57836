/*
 * Covers the state of a unit from creation through cloning, copying and naming. Most tests build
 * units through the fixture, set fields directly and then ask the unit what it made of them.
 * Cloning and copying are the delicate part: some state is carried over, some starts afresh and
 * some must be duplicated so that two units do not own the same value. Debug lines are compared
 * where a request is refused.
 */
#include "units/KQKinds.h"
#include "components/IEditor.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/UnitsFixture.h"

class GexonTest : public UnitsTest {};

TEST_F(GexonTest, IsBornEmpty)
{
    const auto unit = Unit(kStandardKQ);
    EXPECT_EQ(unit->m_codeGenFlags, 0x1000u);
    EXPECT_EQ(unit->m_flags3.GetBits() | unit->m_flags4.GetBits() | unit->m_flags5.GetBits() | unit->m_flags6.GetBits(), 0u);
    EXPECT_EQ(unit->m_execution.ownerKQ, unit.get());
    EXPECT_NE(unit->m_serverKQID.PublishedId(), 0u);
    // The temporary unit lives to the end of the statement, so two units that exist together are
    // compared and must have different ids.
    EXPECT_NE(unit->m_serverKQID.PublishedId(), Unit(kStandardKQ)->m_serverKQID.PublishedId());
    EXPECT_EQ(unit->GetOriginal(), unit.get());
    for (int32_t kind : {0, 1, 2, 6}) {
        const JQGuidType signature = GetKQSignature(unit.get(), kind);
        EXPECT_TRUE(GuidEquals(&signature, &gNullJQGuid)) << kind;
    }
}

TEST_F(GexonTest, ClonesKeepWhatTheyShare)
{
    StandardKQ original(Named({"Unit"}));
    // With every bit set in the original, whatever is left in the clone shows exactly which bits
    // cloning lets through: 9 is bits 0 and 3 of m_flags5, and 0x84000400 is bits 10, 26 and 31 of
    // m_flags6.
    original.m_flags3 = KQFlags3(~0u);
    original.m_flags4 = KQFlags4(~0u);
    original.m_flags5 = KQFlags5(~0u);
    original.m_flags6 = KQFlags6(~0u);
    original.m_persistFlags2 = KQPersistFlags2(5);
    original.m_priority = 3;
    original.m_versions.saved = 0x10008000;
    original.m_title = AutoDSHandle<LStrHandle>(NewHandleOf<LStr>());
    original.m_linkObj = reinterpret_cast<LinkObj*>(&original);
    original.m_holdCount = 2;
    original.SetCPTM(GetiL());
    const JQGuidType signature{1, 2, 3, {4}};
    UnsafeSetKQSignature(&original, signature, 6);
    original.m_instances.numPatchedInstanceKQs = 4;
    original.m_instances.table.Insert("Step", 1);

    const StandardKQ clone(original, Named({"Unit", "1"}));
    EXPECT_EQ(clone.m_flags3.GetBits() | clone.m_flags4.GetBits(), 0u);
    EXPECT_EQ(clone.m_flags5.GetBits(), 9u);
    EXPECT_EQ(clone.m_flags6.GetBits(), 0x84000400u);
    EXPECT_EQ(clone.m_persistFlags2, original.m_persistFlags2);
    EXPECT_EQ(clone.m_priority, 3);
    EXPECT_EQ(clone.m_versions.saved, 0x10008000u);
    // Title, link object and hold count belong to the original alone, so the clone starts without
    // them.
    EXPECT_EQ(clone.m_title.Get(), nullptr);
    EXPECT_EQ(clone.m_linkObj, nullptr);
    EXPECT_EQ(clone.m_holdCount, 0);
    EXPECT_TRUE(clone.m_cpTM == original.m_cpTM);
    const JQGuidType copied = GetKQSignature(&clone, 6);
    EXPECT_TRUE(GuidEquals(&copied, &signature));
    // The instance table is carried over, but the number of patched instances starts again at 0.
    EXPECT_EQ(clone.m_instances.numPatchedInstanceKQs, 0);
    EXPECT_EQ(clone.m_instances.table.FindByName("Step"), 1);
    EXPECT_EQ(clone.m_identity.GetDelimitedName(), "Unit:1");
}

TEST_F(GexonTest, OnlyUnitsWithDiagramsAreCloned)
{
    const auto unit = Unit(kGlobalKQ, "Globals");
    EXPECT_EQ(unit->CreateClone(Named({"Globals", "1"}), 1), nullptr);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarn, "Tried to clone an unsupported KQ type:Globals"}}));
}

TEST_F(GexonTest, MakesItsDebuggerOnce)
{
    struct Editor : IEditor {
        // The comma expression counts the call before handing out a debugger, so editor.made shows
        // how often a unit really asked for one.
        IDebugger* CreateDebugger(Gexon*, JQContext*, bool, bool) override { return made++, new IDebugger; }
        int made = 0;
    } editor;
    Component<IEditor>::Provide(&editor);
    const auto standard = Unit(kStandardKQ), global = Unit(kGlobalKQ);
    EXPECT_NE(standard->GetDebugger(), nullptr);
    EXPECT_EQ(standard->GetDebugger(), standard->GetDebugger());
    EXPECT_EQ(global->GetDebugger(), nullptr);
    // Three calls on the standard unit cost one creation, and the global unit got null without
    // asking the editor.
    EXPECT_EQ(editor.made, 1);
    // The editor is a local object, so it must be withdrawn before the test ends and leaves a
    // dangling pointer.
    Component<IEditor>::Provide(nullptr);
}

TEST_F(GexonTest, LiesInALibraryByItsName)
{
    const std::unique_ptr<Gexon> plain = Unit(kStandardKQ);
    const std::unique_ptr<Gexon> member(CreateKQOfKind(kStandardKQ, Named({"Lib", "Unit"}), nullptr));
    const std::unique_ptr<Gexon> instance(CreateKQOfKind(kStandardKQ, Named({"Owner", "Instance", "Step"}), nullptr));
    // A single name part means no library, while two or more count as one. The embedded flag
    // overrides this for Owner:Instance:Step, whose leading part is then an owner.
    EXPECT_FALSE(plain->IsInLibrary());
    EXPECT_TRUE(member->IsInLibrary());
    EXPECT_TRUE(instance->IsInLibrary());
    instance->m_persistFlags2 |= kKQEmbedded;
    EXPECT_FALSE(instance->IsInLibrary());
    member->m_persistFlags2 |= kKQEmbedded;
    // The flag alone is not enough: Lib:Unit has no Instance part in its name.
    EXPECT_FALSE(member->IsEmbeddedInstance());
}

TEST_F(GexonTest, ShowsItselfInMessages)
{
    EXPECT_EQ(GetKQDebugString(nullptr), "[KQ \"\" (NULL)]");
    const auto unit = Unit(kStandardKQ, "Main.kq");
    // Fifteen characters reach just past the opening parenthesis; what follows it is left
    // unchecked.
    EXPECT_EQ(GetKQDebugString(unit.get()).substr(0, 15), "[KQ \"Main.kq\" (");
}

TEST_F(GexonTest, KeepsFourSignatures)
{
    const auto unit = Unit(kStandardKQ);
    // A value stored as kind 0 is read back as 4, and one stored as 3 is read as 0. Kinds 7 and 8
    // are refused with one debug line each, which makes the two lines counted after the loop.
    struct SignatureCase { int32_t kind, readAs; bool stored; } cases[] = {{0, 4, true}, {3, 0, true}, {1, 1, true}, {2, 2, true}, {6, 6, true}, {7, 0, false}, {8, 0, false}};
    uint32_t next = 1;
    for (const SignatureCase& c : cases) {
        const JQGuidType value{next++, 0, 0, {}};
        UnsafeSetKQSignature(unit.get(), value, c.kind);
        EXPECT_EQ(GetKQSignature(unit.get(), c.readAs).data1 == value.data1, c.stored) << c.kind;
    }
    EXPECT_EQ(m_lines.Take().size(), 2u);
    // Asking for 9 warns and falls back to what kind 0 reads. That is 2, the value of the second
    // row, since the later rows stored theirs elsewhere or were refused.
    EXPECT_EQ(GetKQSignature(unit.get(), 9).data1, 2u);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "GetKQSignature can return only one signature at time"}}));
}

TEST_F(GexonTest, CopiedProbesKeepTheirPlace)
{
    ProbeKQ probe(Named({"Probe"}));
    probe.m_priority = 4;
    Gexon* copy = nullptr;
    ASSERT_EQ(probe.CopyForCrossLoad(Named({"Copy"}), &copy), kNoErr);
    Gexon* const place = copy;
    probe.m_priority = 2;
    // A non-null copy is reused: the object keeps its address while its priority and name are
    // replaced. The first call, given null, had to create it, and the test deletes it.
    ASSERT_EQ(probe.CopyForCrossLoad(Named({"Again"}), &copy), kNoErr);
    EXPECT_EQ(copy, place);
    EXPECT_EQ(copy->m_priority, 2);
    EXPECT_EQ(copy->m_identity.GetDelimitedName(), "Again");
    delete copy;
}

TEST_F(GexonTest, SimulationsOwnTheirParameters)
{
    SubSystemKQ unit(Named({"Sim"}));
    JqVariant value;
    const int32_t seven = 7;
    ASSERT_EQ(value.SetContents(&seven, GetiL()), kNoErr);
    ASSERT_EQ(unit.SetSimParam(&value), kNoErr);
    SubSystemKQ copy(unit, Named({"Sim", "1"}));
    // Different pointers show that the value was duplicated. Clearing the parameter of the first
    // unit therefore leaves the 7 in the copy.
    EXPECT_NE(*copy.SimParamsPtr(), *unit.SimParamsPtr());
    ASSERT_EQ(unit.SetSimParam(nullptr), kNoErr);
    EXPECT_EQ(*unit.SimParamsPtr(), nullptr);
    int32_t kept = 0;
    ASSERT_EQ((*copy.SimParamsPtr())->GetI32(&kept), kNoErr);
    EXPECT_EQ(kept, 7);
}
