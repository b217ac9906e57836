/*
 * Checks the calls that work on many kinds of type: code, label, typedef link and path,
 * genericity, and the small facts of strings and tags. The fixture's outputs start with
 * recognisable values, so a test can tell an output that was left alone from one that was cleared.
 * That difference matters, since a missing label or typedef leaves its output as it was, while a
 * failed call empties the code and the label. LinkedNumber supplies the type with a typedef that
 * several tests start from.
 */
#include "files/paths/PathFunctions.h"
#include "services/variants/HeldTypes.h"
#include "support/FailingMemory.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/refnums/TDPolyKQ.h"
#include "types/kinds/refnums/TDTag.h"

namespace {
struct GeneralTypeInfo : testing::Test {
    // The fixture owns this handle, whether it still holds "before" or the text of a later answer.
    ~GeneralTypeInfo() { DSDisposeHandle(info.qualifiedName); }
    std::string TypedefName() const { return StdStringFrom(info.qualifiedName); }
    // The length comes from the handle, so the text needs no terminating zero.
    static std::string StdStringFrom(LStrHandle text) { return std::string(reinterpret_cast<char*>(LHStrBuf(text)), LHStrLen(text)); }
    MgErr GetInfo(HeldType& held) { return GVariantTDR_GetInfo(&held, &code, &label.h, &info); }

    AlignedTypes types;
    int16_t code = -1;
    LText label{"old"};
    TypedefInfo info = {NewText("before"), 7};
};

TDR LinkedNumber(const char* label = "speed")
{
    QualifiedName name("Drive.lib");
    // Index 1 puts the part behind "Drive.lib", which gives "Drive.lib:Speed.ctl".
    EXPECT_EQ(name.InsertPart("Speed.ctl", 1), kNoErr);
    return TDRInt32(TDRTypedef(name, 5), label);
}
}  // namespace

TEST_F(GeneralTypeInfo, TellsLabelAndTypedef)
{
    HeldType number(LinkedNumber());
    ASSERT_EQ(GetInfo(number), kNoErr);
    EXPECT_EQ(code, kTCInt32);
    EXPECT_EQ(label.Str(), "speed");
    EXPECT_EQ(TypedefName(), "Drive.lib:Speed.ctl");
    EXPECT_EQ(info.typedefFlags, 5);
}

TEST_F(GeneralTypeInfo, LeavesOutputsWithoutAnAnswer)
{
    HeldType none, labelled(TDRInt32("n"));
    // A null slot counts as the void type, not as an error. It has no label, so "old" stays.
    ASSERT_EQ(GetInfo(none), kNoErr);
    EXPECT_EQ(code, kTCVoid);
    EXPECT_EQ(label.Str(), "old");
    // The label is replaced, but without a typedef the name and the flags 7 stay as they were.
    ASSERT_EQ(GetInfo(labelled), kNoErr);
    EXPECT_EQ(label.Str(), "n");
    EXPECT_EQ(TypedefName(), "before");
    EXPECT_EQ(info.typedefFlags, 7);
    // A missing output is refused even where there would be no label to write.
    EXPECT_EQ(GVariantTDR_GetInfo(&none, &code, nullptr, &info), kArgErr);
}

TEST_F(GeneralTypeInfo, EmptiesOutputsWithoutMemory)
{
    HeldType number(LinkedNumber());
    ForEachFailingAllocation([&] {
        const MgErr err = GetInfo(number);
        // A failure must not leave half an answer: code and label are both reset, even if an
        // earlier step had succeeded.
        EXPECT_EQ(code, err ? 0 : kTCInt32);
        EXPECT_EQ(label.Str(), err ? "" : "speed");
        return !err;
    });
}

TEST_F(GeneralTypeInfo, CopiesTheTypedefsPath)
{
    // Comes before the first path is made.
    ASSERT_EQ(PathRef::Init(), kNoErr);
    const Path place = FMakePath(nullptr, kAbsPathCode, static_cast<ConstPStr>(PText("c")), static_cast<ConstPStr>(PText("Speed.ctl")), nullptr);
    TDWTypedef link(QualifiedName("Speed.ctl"), 0);
    ASSERT_EQ(link.SetPath(place), kNoErr);
    HeldType linked(TDRInt32(TDRTypedef(link), "n")), plain(GetiL());
    // The getter fills a path that already exists, so an empty one is made first. A null path is
    // refused below.
    Path path = FEmptyPath(nullptr);
    EXPECT_EQ(GVariantTDR_GetTypedefPath(&plain, &path), kNoErr);
    // No typedef is no error, and the path remains empty.
    EXPECT_EQ(FDepth(path), 0);
    EXPECT_EQ(GVariantTDR_GetTypedefPath(&linked, &path), kNoErr);
    // The two levels are "c" and "Speed.ctl".
    EXPECT_EQ(FDepth(path), 2);
    Path none = nullptr;
    EXPECT_EQ(GVariantTDR_GetTypedefPath(&linked, &none), kArgErr);
    FDestroyPath(&path);
    // FDestroyPath takes the address of a path that it may change, and place is const, so it goes
    // through a copy.
    Path made = place;
    FDestroyPath(&made);
}

TEST_F(GeneralTypeInfo, DisconnectsFromTypedefsInside)
{
    // Only the third field has a typedef, so both calls have to look inside the cluster.
    HeldType cluster(TDRCluster(TDWCluster("c") << GetiL() << GetStringTD() << LinkedNumber())), none;
    cluster.AddAttribute();
    EXPECT_EQ(GVariantTDR_ContainsTypeDef(&cluster), 1);
    ASSERT_EQ(GVariantTDR_DisconnectFromTypeDef(&cluster), kNoErr);
    EXPECT_EQ(GVariantTDR_ContainsTypeDef(&cluster), 0);
    // Disconnecting keeps attributes, whereas changing genericity drops them.
    EXPECT_TRUE(cluster.v->HasAttributeNamed("a"));
    EXPECT_EQ(GVariantTDR_DisconnectFromTypeDef(&none), kNoErr);
    // A void variant has nothing to disconnect and succeeds, but a null address is an error.
    // ContainsTypeDef gives an answer instead of a status, so there null simply means 0.
    EXPECT_EQ(GVariantTDR_DisconnectFromTypeDef(nullptr), kArgErr);
    EXPECT_EQ(GVariantTDR_ContainsTypeDef(nullptr), 0);
}

TEST_F(GeneralTypeInfo, MakesTypesGeneric)
{
    int32_t generic = -1, semi = -1;
    HeldType number(GetiL()), none;
    number.AddAttribute();
    ASSERT_EQ(GVariantTDR_ModifyGenericity(&number, 1), kNoErr);
    EXPECT_FALSE(number.v->HasAttributeNamed("a"));
    ASSERT_EQ(GVariantTDR_GetGenericity(&number, &generic, &semi), kNoErr);
    EXPECT_EQ(generic, 1);
    EXPECT_EQ(semi, 0);
    HeldType array(TDRArray(1, number.Type()));
    // An array with a generic element is not generic itself, only semi-generic. The element type
    // alone gave 1 and 0, the array gives 0 and 1.
    ASSERT_EQ(GVariantTDR_GetGenericity(&array, &generic, &semi), kNoErr);
    EXPECT_EQ(generic, 0);
    EXPECT_EQ(semi, 1);
    ASSERT_EQ(GVariantTDR_ModifyGenericity(&number, 0), kNoErr);
    // Switching genericity off brings back the very type it started from.
    EXPECT_EQ(number.Type(), GetiL());
    EXPECT_EQ(GVariantTDR_GetGenericity(&none, &generic, &semi), kNoErr);
    // The array left 1 in semi, so this 0 was written for the null slot.
    EXPECT_EQ(semi, 0);
}

TEST_F(GeneralTypeInfo, ChangesLabelAndTypedef)
{
    HeldType number(LinkedNumber()), none;
    // An empty name removes the label, while a null link leaves the typedef alone.
    ASSERT_EQ(GVariantTDR_ModifyName(&number, "", nullptr), kNoErr);
    EXPECT_FALSE(number.Type().HasName());
    EXPECT_TRUE(number.Type().IsTypedef());

    TypedefInfo link = {NewText("A.lib:B.ctl"), 3};
    ASSERT_EQ(GVariantTDR_ModifyName(&number, "x", &link), kNoErr);
    EXPECT_EQ(number.Type().GetTypedef().GetQualifiedName().GetNumParts(), 2);
    EXPECT_EQ(number.Type().GetTypedef().GetFlags(), 3);
    // The caller still owns the text after the call and releases it here. A link whose name is
    // null then asks for the typedef to be removed, unlike a null link.
    DSDisposeHandleAndClear(&link.qualifiedName);
    ASSERT_EQ(GVariantTDR_ModifyName(&number, "x", &link), kNoErr);
    EXPECT_EQ(number.Type(), TDRInt32("x"));
    EXPECT_EQ(GVariantTDR_ModifyName(&none, "x", nullptr), kArgErr);
    EXPECT_EQ(GVariantTDR_ModifyString(), 1072);
    EXPECT_EQ(GVariantTDR_ModifyTag(&number), 1072);
}

TEST_F(GeneralTypeInfo, TellsSizeKindAndStamp)
{
    HeldType text(TDRString("t", 12)), tag{TDRTag(3)}, unit{TDRPolyKQ(9)}, number(GetiL()), none;
    int32_t value = -1;
    int16_t kind = -1;
    EXPECT_EQ(GVariantTDR_GetStringInfo(&text, &value), kNoErr);
    EXPECT_EQ(value, 12);
    // A tag passes as a string type without a size, reported as -1. The reverse does not hold:
    // GetTagInfo refuses a string and resets kind to 0.
    EXPECT_EQ(GVariantTDR_GetStringInfo(&tag, &value), kNoErr);
    EXPECT_EQ(value, -1);
    EXPECT_EQ(GVariantTDR_GetTagInfo(&tag, &kind), kNoErr);
    EXPECT_EQ(kind, 3);
    EXPECT_EQ(GVariantTDR_GetTagInfo(&text, &kind), kArgErr);
    EXPECT_EQ(kind, 0);
    EXPECT_EQ(GVariantTDR_GetPolyKQInfo(&unit, &value), kNoErr);
    EXPECT_EQ(value, 9);
    EXPECT_EQ(GVariantTDR_GetPolyKQInfo(&number, &value), kArgErr);
    // The 9 of the call before must not survive the refusal.
    EXPECT_EQ(value, 0);
    EXPECT_EQ(GVariantTDR_GetPolyKQInfo(nullptr, &value), kArgErr);
    EXPECT_EQ(GVariantTDR_GetStringInfo(&none, &value), kArgErr);
}
