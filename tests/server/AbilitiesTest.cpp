/*
 * Checks how an ability matches its parameters to the terminals of a connector pane, and how it
 * turns an array of data pointers into call parameters. Pane builds the function type from a short
 * table, and FaultsOf validates it and returns the faults as a list. Validation comes before
 * construction where the terminals' indices matter, because ConstructCallParams isn't given the
 * pane.
 */
#include "server/Abilities.h"
#include "support/DebugLines.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"

namespace {

struct Terminal {
    const char* name;
    TDR type;
    bool isOutput;
};

TDRFunction Pane(std::initializer_list<Terminal> terminals, int16_t pattern = 0)
{
    TDWFunction pane("");
    for (const Terminal& terminal : terminals) {
        // The name is set on a type obtained for this terminal, as one pane may use the same
        // built-in type under several names.
        TDW type = terminal.type.CloneOrCheckOut();
        EXPECT_EQ(type.SetName(terminal.name), kNoErr);
        pane << type;
        // Flags are appended right after their type, so both lists keep the same order.
        EXPECT_EQ(pane.AppendTerminalFlags(terminal.isOutput ? kTerminalOutput : kTerminalPlain), kNoErr);
    }
    pane.SetConPanePattern(pattern);
    return TDRFunction(pane.CheckIn());
}

using Faults = std::vector<GAbilityFault>;
// Tests compare the whole list, so the order of the faults counts too.
Faults FaultsOf(GAbility& ability, const TDRFunction& pane)
{
    Faults faults;
    EXPECT_EQ(ability.ValidateParamsAndGetErrors(pane, &faults), faults.empty());
    return faults;
}

}  // namespace

TEST(Abilities, AreKnownByTheirNumber)
{
    const AlignedTypes types;
    DebugLines lines;
    // The last column is the number of pointers that ConstructCallParams takes; null pointers
    // count as well.
    const struct {
        int32_t kind;
        const char* name;
        size_t params;
    } cases[] = {{1, "XMutationMapAbility", 2},       {2, "XMutateObjectAbility", 5},    {3, "XSFPMapAbility", 2},
                 {4, "XSFPReplaceObjectAbility", 6}, {5, "XSFPChangeStateAbility", 6}, {6, "State", 0}};
    for (const auto& c : cases) {
        const auto ability = CreateGAbility(GAbilityKind(c.kind));
        ASSERT_TRUE(ability);
        EXPECT_STREQ(ability->GetName(), c.name);
        KQCallParams params;
        EXPECT_EQ(ability->ConstructCallParams(std::vector<void*>(c.params), &params), kNoErr);
        EXPECT_EQ(ability->ConstructCallParams(std::vector<void*>(c.params + 1), &params), kArgErr);
        // The list holds a single line, so the call with the right number of pointers reported
        // nothing.
        EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "wrong number of args passed to " + std::string(c.name) + "'s ConstructCallParams"}}));
    }
    // 0 and 7 lie just outside the known numbers 1 to 6 and give null.
    EXPECT_FALSE(CreateGAbility(GAbilityKind(0)));
    EXPECT_FALSE(CreateGAbility(GAbilityKind(7)));
    EXPECT_EQ(FaultsOf(*CreateGAbility(kStateAbility), Pane({})), Faults());
    EXPECT_FALSE(CreateGAbility(kStateAbility)->ValidateParamsAndGetErrors(TDRFunction(), nullptr));
}

TEST(Abilities, WantTheirTerminals)
{
    const AlignedTypes types;
    const TDR text = GetStringTD();
    const Terminal diagram = {"Diagram", GetJQDiagramObjRefTD(), false}, object = {"ObjRef", GetJQGenericObjRefTD(), false},
                   information = {"Information", text, false}, replace = {"Replace?", GetBoolTD(), true};
    const auto ability = CreateGAbility(kXMutateObjectAbility);
    // The order is reversed and "Other" is extra: terminals are found by name, and unknown ones do
    // no harm.
    const TDRFunction good = Pane({{"Other", GetiL(), true}, replace, information, {"Kind", text, false}, object, diagram});
    EXPECT_EQ(FaultsOf(*ability, good), Faults());

    int data[5];
    KQCallParams params;
    // Null pointers are left out, so five pointers give two parameters. Position 1 belongs to
    // "ObjRef", which is terminal 4 of the pane above, and position 4 to "Replace?", which is
    // terminal 1.
    ASSERT_EQ(ability->ConstructCallParams(std::array<void*, 5>{nullptr, &data[1], nullptr, nullptr, &data[4]}, &params), kNoErr);
    ASSERT_EQ(params.size(), 2u);
    EXPECT_EQ(params[0].name, "ObjRef");
    EXPECT_EQ(params[0].index, 4);
    EXPECT_FALSE(params[0].isOutput);
    EXPECT_EQ(params[1].index, 1);
    EXPECT_EQ(params[1].data, &data[4]);
    EXPECT_TRUE(params[1].isOutput);

    // "ObjRef" and "Replace?" fit and aren't reported; the other three each have a different
    // fault.
    EXPECT_EQ(FaultsOf(*ability, Pane({{"Diagram", GetiL(), false}, object, {"Kind", text, true}, replace})),
              (Faults{{GAbilityFault::kOtherType, "Diagram"}, {GAbilityFault::kOtherDirection, "Kind"}, {GAbilityFault::kMissing, "Information"}}));
    EXPECT_EQ(FaultsOf(*CreateGAbility(kXSFPMapAbility), Pane({{"Map", GetiL(), true}, {"Map Directory", text, false}})), Faults());
}

TEST(Abilities, LeaveOutErrorsThatNobodyWants)
{
    const AlignedTypes types;
    // "in" has no type of its own and takes the one from SetStateType.
    static constexpr GAbilityParamInfo kParams[] = {{"in", false, nullptr, GAbilityParamInfo::kState}, {"error", true, GetiL, GAbilityParamInfo::kErrorOut}};
    static constexpr GAbilityInfo kInfo = {GAbilityKind(9), "Test", kParams, 0, nullptr, 4802};
    GAbility ability(kInfo);
    ability.SetStateType(GetStringTD());
    const Terminal in = {"in", GetStringTD(), false}, error = {"error", GetiL(), true};
    // The low three bits of the pattern don't matter: 2 << 3 | 5 is 21, which still has 2 above
    // them and fits, while 3 << 3 below has 3 and is another pane.
    EXPECT_EQ(FaultsOf(ability, Pane({in}, 2 << 3 | 5)), Faults());
    EXPECT_EQ(FaultsOf(ability, Pane({in, error}, 3 << 3)), (Faults{{GAbilityFault::kOtherPane, {}}, {GAbilityFault::kNotWanted, "error"}}));

    int data;
    KQCallParams params;
    const std::array<void*, 2> both = {&data, &data};
    // Both pointers must be passed even now, though the one for "error" is dropped.
    ASSERT_EQ(ability.ConstructCallParams(both, &params), kNoErr);
    EXPECT_EQ(params.size(), 1u);
    // The switch turns the rule round: "error" is now passed on, and a pane without it has a fault
    // instead of a pane with it.
    ability.SetSupportsFatalErrorOut(true);
    ASSERT_EQ(ability.ConstructCallParams(both, &params), kNoErr);
    EXPECT_EQ(params.size(), 2u);
    EXPECT_EQ(FaultsOf(ability, Pane({in}, 2 << 3)), (Faults{{GAbilityFault::kMissing, "error"}}));
}
