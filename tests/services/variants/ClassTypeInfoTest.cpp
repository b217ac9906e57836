/*
 * Checks how a class type is split into the parts of its qualified name, and how two registered
 * classes are related when asked for by name. The first test needs a class manager in place for as
 * long as its class variant lives. The second registers a parent and a child and then asks with
 * names alone.
 */
#include "objects/StartedClasses.h"
#include "objects/sessions/GenClass.h"
#include "services/variants/HeldTypes.h"
#include "types/core/IUDClassManagerForTDCore.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include "types/kinds/refnums/TDUDClassInst.h"

namespace {
// Offers itself as the class manager while it lives and withdraws at its end. The default datum it
// hands out is a 32-bit zero.
struct Instances : IUDClassManagerForTDCore {
    Instances() { Component<IUDClassManagerForTDCore>::Provide(this); }
    ~Instances() { Component<IUDClassManagerForTDCore>::Provide(nullptr); }
    MgErr TakeDefault(const TDR&, void* datum) override { return *static_cast<uint32_t*>(datum) = 0, kNoErr; }
};

TDR ClassTD(const char* name)
{
    QualifiedName qualified;
    PText packed;
    EXPECT_EQ(qualified.FromString(name), kNoErr);
    EXPECT_EQ(QualifiedNameToPStrHack(qualified, packed), kNoErr);
    return TDRUDClassInst(0, nullptr, packed, nullptr);
}

TDRUserDefinedDAZu Thing(const char* className) { return TDRUserDefinedDAZu(kRefUserDefinedTag, "Kind", className); }
}  // namespace

TEST(ClassTypeInfo, NamesTheClass)
{
    const AlignedTypes types;
    const Instances instances;
    // Declared after instances, so the variant is destroyed while the manager is still in place.
    HeldType instance(ClassTD("Lib.lib:Pump")), number(GetiL());
    LText name("old");
    HeldArray<LStrHandle> parts;
    ASSERT_EQ(GVariantTDR_GetJQClassInfo(&instance, &name.h, &parts), kNoErr);
    EXPECT_EQ(name.Str(), "Pump");
    ASSERT_EQ(parts.Count(), 2);
    // "Lib.lib" has 7 characters. The last part is the class's own name, the same text as in name.
    EXPECT_EQ(LHStrLen(parts.At(0)), 7);
    EXPECT_TRUE(LHStrEqual(parts.At(1), name.h));
    EXPECT_EQ(GVariantTDR_GetJQClassInfo(&number, &name.h, &parts), kArgErr);
    // Refusal leaves null handles here, not empty ones.
    EXPECT_EQ(name.h, nullptr);
    EXPECT_EQ(parts.h, nullptr);
}

TEST(ClassTypeInfo, RelatesClasses)
{
    const StartedClasses classes;
    ASSERT_EQ(GMRegisterClass({Thing("Pump"), "pumps.out"}), kNoErr);
    GMClassInfo fast = {Thing("FastPump"), "pumps.out"};
    // This link is what the query below has to find.
    fast.parent = Thing("Pump");
    ASSERT_EQ(GMRegisterClass(fast), kNoErr);
    int32_t same = -1, second = -1, first = -1;
    ASSERT_EQ(GVariantTDR_GetUserDefinedClassRelationship("FastPump", "Kind", "Pump", "Kind", &same, &second, &first), kNoErr);
    // The second class named, Pump, is an ancestor of the first, FastPump, so only the middle
    // answer is 1. A class compared with itself sets only the first answer and does not count as
    // its own ancestor.
    EXPECT_EQ(std::tie(same, second, first), std::make_tuple(0, 1, 0));
    ASSERT_EQ(GVariantTDR_GetUserDefinedClassRelationship("Pump", "Kind", "Pump", "Kind", &same, &second, &first), kNoErr);
    EXPECT_EQ(std::tie(same, second, first), std::make_tuple(1, 0, 0));
    EXPECT_EQ(GVariantTDR_GetUserDefinedClassRelationship("Pump", "Kind", nullptr, nullptr, &same, &second, nullptr), kArgErr);
}
