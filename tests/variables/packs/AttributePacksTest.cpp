/*
 * Tests which attribute texts the feature packs of a variable accept, how they rewrite texts from
 * older versions, and how types are prepared for the network. The validation tests go through
 * Check, which gives a variable a type and some attributes, lets one pack validate it and returns
 * the pack's error. Migration sets up a variable in the same way, but reads the attribute back
 * after the pack has changed it. The last two tests need no variable and work on types directly.
 * One of them fills a set of typedef infos in a first pass and uses it in a second, so their order
 * matters.
 */
#include "variables/packs/AttributePacks.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "variables/packs/TypedefInfo.h"
#include "variables/packs/VariableDataType.h"

using namespace fq::variable;

namespace {

class AttributePacks : public testing::Test {
    // googletest makes a new fixture for each test, so this exists before the body runs and
    // outlives the variables and types in it.
    AlignedTypes m_types;
};

using Texts = std::vector<std::pair<const char*, const char*>>;

// Gives the variable a value that has a type but no data, as the packs look at the type. It
// returns nothing because ASSERT_EQ leaves the function on failure.
void SetType(Variable* variable, const TDR& type)
{
    auto value = std::make_unique<JqVariant>();
    ASSERT_EQ(value->SetContents(nullptr, type), kNoErr);
    variable->setValue(std::move(value));
}

// Stores the texts under the pack's own name, where it looks for them. An attribute that isn't in
// texts isn't set at all, which differs from an empty text.
template <class Pack> int32_t Check(const TDR& type, const Texts& texts)
{
    const SmartPtr<IFeaturePack> pack(new Pack);
    Variable variable("Network");
    SetType(&variable, type);
    for (const auto& [name, text] : texts)
        SetFeaturePackAttribute(&variable, pack->name(), name, text);
    int32_t error = 0;
    EXPECT_EQ(pack->validateAttributes(variable, error), error == 0);
    return error;
}

}  // namespace

TEST_F(AttributePacks, CheckTheInitialValue)
{
    // An integer with a typedef. It is refused even with the text "1", which a plain integer would
    // accept.
    const TDR typedefed = [] {
        TDWInt32 td("count");
        td.SetTypedef(TDRTypedef(QualifiedName("Count.ctl"), 0));
        return td.CheckIn();
    }();
    // Integers are tested on both sides of their limits: a signed byte takes -128 but not -129,
    // and an unsigned word takes 65535 but not 65536 or -1. A leading space and a plus sign are
    // allowed, and the case of a boolean doesn't matter. An empty text is a good value for a
    // string.
    const struct {
        const TDR& type;
        const char* text;
        int32_t error;
    } cases[] = {
        {GetfD(), "1.5", 0}, {GetfD(), "abc", kNotANumberErr}, {GetfS(), "-1e3", 0},
        {GetBoolTD(), "tRUE", 0}, {GetBoolTD(), "yes", kNotABooleanErr},
        {GetStringTD(), "", 0},
        {GetiB(), "-5", 0}, {GetiB(), "-128", 0}, {GetiB(), "-129", kNotAnIntegerErr}, {GetiB(), "200", kNotAnIntegerErr}, {GetiB(), "x", kNotAnIntegerErr},
        {GetuW(), " +65535", 0}, {GetuW(), "65536", kNotAnIntegerErr}, {GetuW(), "-1", kNotAnIntegerErr},
        {GetiQ(), "-9223372036854775808", 0}, {GetiQ(), "9223372036854775808", kNotAnIntegerErr},
        {GetuQ(), "18446744073709551615", 0}, {GetuQ(), "18446744073709551616", kNotAnIntegerErr},
        {GetClust0TD(), "1", kInitialValueTypeErr}, {typedefed, "1", kInitialValueTypeErr},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Check<InitialValueFeaturePack>(c.type, {{"Value", c.text}}), c.error) << c.type.GetTypeCode() << " " << c.text;
    // Without the attribute there is an error of its own.
    EXPECT_EQ(Check<InitialValueFeaturePack>(GetfD(), {}), kNoInitialValueErr);
}

TEST_F(AttributePacks, CheckScaling)
{
    // Coerce is "x" here and still passes: the attribute has to exist, as the last check shows,
    // but this text isn't refused.
    const auto linear = [](const char* rawMin, const char* rawMax, const char* engMin, const char* engMax) {
        return Check<ScalingFeaturePack>(GetfD(), {{"Type", "linear"}, {"RawMin", rawMin}, {"RawMax", rawMax}, {"EngMin", engMin}, {"EngMax", engMax}, {"Coerce", "x"}});
    };
    // A range may run backwards, as from 100 to 0. Only equal ends are refused, with separate
    // errors for the raw and the engineering range.
    EXPECT_EQ(linear("0", "10", "100", "0"), 0);
    EXPECT_EQ(linear("10", "10", "0", "1"), kRawRangeErr);
    EXPECT_EQ(linear("0", "10", "5", "5"), kEngineeringRangeErr);
    EXPECT_EQ(linear("abc", "10", "0", "1"), kNotANumberErr);
    EXPECT_EQ(Check<ScalingFeaturePack>(GetfD(), {}), kNoScalingTypeErr);
    // Inverting needs no ranges, while a square root with nothing but RawMin is incomplete.
    EXPECT_EQ(Check<ScalingFeaturePack>(GetfD(), {{"Type", "Invert"}}), 0);
    EXPECT_EQ(Check<ScalingFeaturePack>(GetfD(), {{"Type", "Square Root"}, {"RawMin", "0"}}), kScalingIncompleteErr);
    EXPECT_EQ(Check<ScalingFeaturePack>(GetfD(), {{"Type", "Linear"}, {"RawMin", "0"}, {"RawMax", "1"}, {"EngMin", "0"}, {"EngMax", "1"}}), kNoCoerceErr);
}

TEST_F(AttributePacks, CheckHowTextsAreLogged)
{
    EXPECT_EQ(Check<LoggingFeaturePack>(GetStringTD(), {{"LogFormat", "HYX 7.1 Blob"}}), 0);
    // The format matters only for texts: the same "string" passes for a double below. A missing
    // format is accepted, too.
    EXPECT_EQ(Check<LoggingFeaturePack>(GetStringTD(), {{"LogFormat", "string"}}), kLogFormatErr);
    EXPECT_EQ(Check<LoggingFeaturePack>(GetStringTD(), {}), 0);
    EXPECT_EQ(Check<LoggingFeaturePack>(GetfD(), {{"LogFormat", "string"}}), 0);
}

TEST_F(AttributePacks, BringNumbersForwardWithoutChangingThem)
{
    const SmartPtr<IFeaturePack> scaling(new ScalingFeaturePack), initial(new InitialValueFeaturePack);
    // Returns the attribute as it is after the pack has brought it forward from the given version.
    // It has to be copied into a string, because the view would point into a variable that ends
    // with the lambda.
    const auto migrated = [](const IFeaturePack& pack, const char* attribute, const TDR& type, uint32_t version, const char* text) {
        Variable variable("Network");
        SetType(&variable, type);
        SetFeaturePackAttribute(&variable, pack.name(), attribute, text);
        pack.mutateVariableAttributes(version, &variable);
        return std::string(GetFeaturePackAttribute(variable, pack.name(), attribute).value.view());
    };
    constexpr uint32_t kOld = 0x08208000;
    // An old number is written again with six decimals. That would turn 1E-7 into zero, so such a
    // small number gets an exponent instead.
    EXPECT_EQ(migrated(*scaling, "RawMin", GetfD(), kOld, "0.5"), "0.500000");
    EXPECT_EQ(migrated(*scaling, "RawMin", GetfD(), kOld, "1E-7"), "1e-07");
    // Coerce isn't a number of the scaling, so its text stays even if it looks like one. Texts of
    // the present version stay as well.
    EXPECT_EQ(migrated(*scaling, "Coerce", GetfD(), kOld, "1E-7"), "1E-7");
    EXPECT_EQ(migrated(*scaling, "RawMin", GetfD(), kThisVersion, "0.5"), "0.5");
    EXPECT_EQ(migrated(*initial, "Value", GetfD(), kOld, "12"), "12.000000");
    // Initial values are rewritten for doubles, but not for single precision.
    EXPECT_EQ(migrated(*initial, "Value", GetfS(), kOld, "12"), "12");
}

TEST_F(AttributePacks, AnswerWhatTheNetworkCallsAType)
{
    // Joins type code, array flag, element size and waveform kind, so that one comparison covers
    // the whole answer.
    const auto text = [](const TDR& type) {
        const VariableDataType t = ClassifyVariableDataType(type);
        return std::to_string(t.typeCode) + " " + std::to_string(t.isArray) + " " + std::to_string(t.elementSize) + " " + std::to_string(t.waveformKind);
    };
    EXPECT_EQ(text(GetfD()), "10 0 8 0");
    EXPECT_EQ(text(TDRArray(1, GetiW())), "2 1 2 0");
    // "0 0 1 0" is the answer for a type without a code of its own, here an array with two
    // dimensions. Arrays of booleans and waveforms of single precision get it, too.
    EXPECT_EQ(text(TDRArray(2, GetiW())), "0 0 1 0");
    EXPECT_EQ(text(GetBoolTD()), "33 0 1 0");
    EXPECT_EQ(text(TDRArray(1, GetBoolTD())), "0 0 1 0");
    EXPECT_EQ(text(GetStringTD()), "48 0 1 0");
    EXPECT_EQ(text(TDRInt16Waveform(nullptr)), "84 0 48 2");
    // The size is still that of one waveform; only the array flag changes.
    EXPECT_EQ(text(TDRArray(1, TDRFloat64Waveform(nullptr))), "84 1 48 8");
    EXPECT_EQ(text(TDRFloat32Waveform(nullptr)), "0 0 1 0");
}

TEST_F(AttributePacks, TakePathsOutOfTypesAndPutThemBack)
{
    ASSERT_EQ(PathRef::Init(), kNoErr);  // stays initialised, as types keep paths
    const PathRef path("/c/Count.ctl", PathRef::kStringUnix);
    TDWTypedef attribute(QualifiedName("Count.ctl"), 0);
    ASSERT_EQ(attribute.SetPath(&path), kNoErr);
    TDWInt32 count("count");
    count.SetTypedef(TDRTypedef(attribute));
    TDWCluster cluster(nullptr);
    cluster << TDR(count) << GetfD();
    // The path sits in the typedef of a cluster's element, so both passes have to reach nested
    // types.
    const TDR original = cluster.CheckIn();

    TDW changed = original.CloneOrCheckOut();
    TypedefInfoSet infos(nullptr);
    const auto always = [](TDW&) { return true; };
    // Moves the typedef's path into infos, so the type that is left differs from the original.
    changed.Traverse(VariableMoveTypedefInfoCore, &infos, always);
    const TDR without = changed.CheckIn();
    EXPECT_NE(without, original);
    // Names are found without regard to case, but the path in the entry must be kept exactly.
    ASSERT_TRUE(infos.find(QualifiedName("COUNT.CTL")));
    EXPECT_TRUE(infos.find(QualifiedName("Count.ctl"))->path.IsEqual(path, kExactCase));

    TDW back = without.CloneOrCheckOut();
    // Needs the infos from the first pass. With the path back in place, the type must equal the
    // original again.
    back.Traverse(CopyTypedefInfoToTDWCore, &infos, always);
    EXPECT_EQ(back.CheckIn(), original);
}
