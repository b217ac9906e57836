// The configuration of a variable.
#include "variables/packs/Variable.h"
#include "hyx/Exception.h"
#include "types/kinds/TestDatum.h"
#include "variables/VariableManager.h"
#include "variables/packs/GlobalPack.h"
#include <gtest/gtest.h>

using namespace fq::variable;
using fq::hyx::String;

namespace {

// Checks how a Variable turns values into attribute texts and back, how it orders its attributes,
// and how the global feature pack validates and changes its own attribute. Get puts the text into
// a fresh variable of the same type and reads it back into the caller's default. It then asks for
// the missing "b", which must fail without touching the value that the first read left. The last
// test needs the variable manager, so it creates it first and destroys it at the end.
template <class Value> Value Get(const Variable& variable, const char* text, Value value)
{
    Variable copy(variable.typeName());
    copy.setAttribute("a", text);
    EXPECT_TRUE(copy.getAttribute("a", value));
    EXPECT_FALSE(copy.getAttribute("b", value));
    return value;
}

TEST(Variable, ReadsTextsAsValues)
{
    const Variable v("Network");
    EXPECT_TRUE(Get(v, "tRUE", false));
    EXPECT_TRUE(Get(v, "yes", true));
    EXPECT_EQ(Get(v, "  42xyz", 0), 42);
    // A text without a number still counts as found, but the default of 7 stays. The same holds
    // for a number that is too large for the type.
    EXPECT_EQ(Get(v, "abc", 7), 7);
    EXPECT_EQ(Get(v, "99999999999", 7), 7);
    EXPECT_EQ(Get(v, "4000000000", 7u), 4000000000u);
    // The number ends at the comma, which leaves 1.
    EXPECT_EQ(Get(v, "1,5", 0.0), 1);
    EXPECT_EQ(Get(v, "1.5e3", 0.0), 1500);
    EXPECT_EQ(Get(v, "x", 2.5), 2.5);
}

TEST(Variable, WritesValuesAsTexts)
{
    Variable v("Network");
    const auto text = [&] { return std::string(GetVariableAttribute(v, "a").value.view()); };
    v.setAttribute("a", true);
    EXPECT_EQ(text(), "True");
    v.setAttribute("a", -5);
    EXPECT_EQ(text(), "-5");
    v.setAttribute("a", 4000000000u);
    EXPECT_EQ(text(), "4000000000");
    // Six decimals are always written, so 1e-7 is lost as zero.
    for (const auto& [value, expected] : std::initializer_list<std::pair<double, const char*>>{{0.1, "0.100000"}, {1e-7, "0.000000"}, {1234567, "1234567.000000"}}) {
        v.setAttribute("a", value);
        EXPECT_EQ(text(), expected);
    }
}

TEST(Variable, KeepsAttributesSortedWhateverTheirCase)
{
    Variable v("Network");
    for (const char* name : {"B", "a", "C", "b"})
        v.setAttribute(name, name);
    ASSERT_EQ(v.attributes().size(), 3u);
    // Setting "b" found "B": the first spelling stays and takes the new value. Sorted without
    // regard to case, the names are a, B, C.
    EXPECT_EQ(v.attributes()[1].name.view(), "B");
    EXPECT_EQ(v.attributes()[1].value.view(), "b");
    EXPECT_FALSE(v.removeAttribute("d"));
    EXPECT_TRUE(v.removeAttribute("A"));
    EXPECT_FALSE(v.hasAttribute("a"));

    SetFeaturePackAttribute(&v, "P", "x", "1");
    SwapAttributes(&v, "P", "x", "y");
    EXPECT_FALSE(HasFeaturePackAttribute(v, "P", "x"));
    EXPECT_EQ(GetFeaturePackAttribute(v, "p", "Y").value.view(), "1");
    std::vector<String> names = {"b", "a", "B", "c", "A"};
    UniqueAttributeNames(&names);
    ASSERT_EQ(names.size(), 3u);
    EXPECT_EQ(names[2].view(), "c");
}

TEST(GlobalPack, HasTimestampsOrNot)
{
    const AlignedTypes types;
    CreateVariableManager();
    const SmartPtr<IFeaturePack> pack = VariableManager::instance().findFeaturePack("global", true);
    ASSERT_TRUE(pack);
    EXPECT_FALSE(VariableManager::instance().findFeaturePack("none", false));
    Variable v(pack->name());
    // Starts as 1 to prove that validation itself writes the 0.
    int32_t error = 1;
    for (const char* text : {"", "true", "False"}) {
        SetFeaturePackAttribute(&v, "Global", "EnableTimestamp", text);
        EXPECT_TRUE(pack->validateAttributes(v, error));
        EXPECT_EQ(error, 0);
    }
    // The loop left "False", which this number doesn't change. The number one lower turns the flag
    // on.
    pack->mutateVariableAttributes(0x08102019, &v);
    EXPECT_FALSE(GetFeaturePackBooleanAttribute(v, "Global", "EnableTimestamp"));
    pack->mutateVariableAttributes(0x08102018, &v);
    EXPECT_TRUE(GetFeaturePackBooleanAttribute(v, "Global", "EnableTimestamp"));
    SetFeaturePackAttribute(&v, "Global", "EnableTimestamp", "yes");
    EXPECT_THROW((void)pack->validateAttributes(v, error), fq::hyx::exception::UnableToConvert);

    const auto url = [] { JQStatus status; return createURL(std::string("FQ.var.sp:/Level"), status); }();
    std::string text, leaf;
    bool flag = true;
    JQStatus status;
    pack->iVarTypeFP()->resolveURLAndGetLeafClassName(*url, "Variable", text, leaf, flag, status);
    // The scheme is put into lower case, but the path keeps its capital.
    EXPECT_EQ(text + " " + leaf, "fq.var.sp:/Level Variable");
    EXPECT_FALSE(flag);
    EXPECT_FALSE(pack->iVarTypeFP()->open(url.get(), "Variable", nullptr, status));
    DestroyVariableManager();
    EXPECT_THROW(VariableManager::instance(), fq::hyx::exception::InitializationFailure);
}

}  // namespace
