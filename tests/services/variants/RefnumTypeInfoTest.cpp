/*
 * Checks the calls that make refnum types, change what they contain and tell their kind, class and
 * names. The fixture's outputs start with values that no answer uses, so a test sees what was
 * written or reset. Refusals differ: ModifyRefnum and ModifyRefnumContainedType empty the slot,
 * while the calls for user-defined types leave it as it was. The later tests deal with
 * instruments, user-defined refnums and tags, whose names and data type are read back after a
 * change.
 */
#include "objects/JQObjClasses.h"
#include "objects/ObjManagers.h"
#include "services/variants/HeldTypes.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDPath.h"

namespace {
struct RefnumTypeInfo : testing::Test {
    // Connects the type core with the object managers before a test body builds an object refnum.
    // The members exist by then, so refnum starts as a plain number.
    RefnumTypeInfo() { SetJQObjectManagerForTDCore(GetJQObjectManagerForTDCore()), SetObjectManagerForTDCore(GetObjectManagerForTDCore()); }

    AlignedTypes types;
    HeldType refnum{GetiL()}, contained, data;
    RefnumKind kind = RefnumKind(-1);
    int32_t classCode = -1;
    LText name{"old"}, other{"old"};

    MgErr GetInfo() { return GVariantTDR_GetRefnumInfo(&refnum, &kind, &classCode, &contained, &name.h); }
};
}  // namespace

TEST_F(RefnumTypeInfo, MakesQueues)
{
    HeldType number(GetiL());
    // The old type of the slot does not matter: a number becomes a queue.
    ASSERT_EQ(GVariantTDR_ModifyRefnum(&refnum, kRefQueue, 0, &number), kNoErr);
    EXPECT_EQ(refnum.Type(), TDRQueueRefnum(GetiL(), nullptr));
    ASSERT_EQ(GetInfo(), kNoErr);
    EXPECT_EQ(kind, kRefQueue);
    EXPECT_EQ(classCode, 0);
    EXPECT_EQ(contained.Type(), GetiL());
    // A queue has no name, so "old" gives way to a null handle and not to an empty text.
    EXPECT_EQ(name.h, nullptr);
    // Without a contained type the queue holds void.
    ASSERT_EQ(GVariantTDR_ModifyRefnum(&refnum, kRefQueue, 0, nullptr), kNoErr);
    EXPECT_EQ(refnum.Type(), TDRQueueRefnum(GetVoidTD(), nullptr));
}

TEST_F(RefnumTypeInfo, MakesOnlyKindsThatProgramsHave)
{
    // The kinds that can be made. The loop runs past both ends of the list, so that -1 and numbers
    // above 32 are tried as well.
    constexpr int32_t kMadeKinds[] = {1, 4, 5, 8, 9, 13, 16, 17, 18, 19, 20, 21, 25, 31, 32};
    for (int32_t each = -1; each <= 40; each++) {
        HeldType held(GetiL());
        const bool made = std::ranges::find(kMadeKinds, each) != std::end(kMadeKinds);
        EXPECT_EQ(GVariantTDR_ModifyRefnum(&held, each, 1, nullptr), made ? kNoErr : kArgErr) << each;
        // A kind that is refused costs the slot its old number type.
        EXPECT_EQ(held.IsVoid(), !made) << each;
        if (made) {
            EXPECT_EQ(TDRRefnum(held.Type()).GetDAZuKind(), each);
        }
    }
}

TEST_F(RefnumTypeInfo, ObjectsContainWhatTheirClassAllows)
{
    HeldType pane{TDRFunction("pane")}, cluster(GetClust0TD());
    ASSERT_EQ(GVariantTDR_ModifyRefnum(&refnum, kRefJQObj, kClassUnit, &pane), kNoErr);
    EXPECT_TRUE(refnum.Type().IsJQObjStrictKQRef());
    // ModifyRefnum drops a contained type that the class cannot have and still succeeds, with a
    // plain object refnum as the result. ModifyRefnumContainedType, given the same cluster below,
    // refuses it and empties the slot.
    ASSERT_EQ(GVariantTDR_ModifyRefnum(&refnum, kRefJQObj, kClassUnit, &cluster), kNoErr);
    EXPECT_EQ(refnum.Type(), TDRJQObjRefnum(kClassUnit));
    ASSERT_EQ(GVariantTDR_ModifyRefnumContainedType(&refnum, &pane), kNoErr);
    EXPECT_TRUE(refnum.Type().IsJQObjStrictKQRef());
    EXPECT_EQ(GVariantTDR_ModifyRefnumContainedType(&refnum, &cluster), kArgErr);
    EXPECT_TRUE(refnum.IsVoid());

    HeldType path{TDRJQObjRefnum(11)};
    ASSERT_EQ(GVariantTDR_GetRefnumInfo(&path, &kind, &classCode, &contained, &name.h), kNoErr);
    EXPECT_EQ(classCode, 11);
    // Nothing was given as contained here; the path type follows from class 11.
    EXPECT_EQ(contained.Type(), GetPathTD());
}

TEST_F(RefnumTypeInfo, ChangesWhatIsContained)
{
    HeldType notifier(TDRNotifierRefnum(GetiL(), "n")), occurrence{TDROccurrenceRefnum("o")}, text(GetStringTD());
    ASSERT_EQ(GVariantTDR_ModifyRefnumContainedType(&notifier, &text), kNoErr);
    // Only the contained type changes, and the label "n" stays.
    EXPECT_EQ(notifier.Type(), TDRNotifierRefnum(GetStringTD(), "n"));
    // An occurrence refnum cannot take a contained type.
    EXPECT_EQ(GVariantTDR_ModifyRefnumContainedType(&occurrence, &text), kArgErr);
    EXPECT_TRUE(occurrence.IsVoid());
    // The fixture's refnum is still a number, so the call fails and sets kind to 0.
    EXPECT_EQ(GetInfo(), kArgErr);
    EXPECT_EQ(kind, 0);
}

TEST_F(RefnumTypeInfo, NamesOfInstruments)
{
    HeldType visa{TDRVisaRefnum("Instr")}, queue(TDRQueueRefnum(GetiL(), nullptr));
    // Gives the slot something to lose: having no data type must leave it null, attribute
    // included.
    data.AddAttribute();
    ASSERT_EQ(GVariantTDR_GetUserDefinedRefnumInfo(&visa, &name.h, &other.h, &data), kNoErr);
    EXPECT_EQ(name.Str(), "Instr");
    EXPECT_EQ(other.Str(), "VISA");
    EXPECT_TRUE(data.IsVoid());
    // The getter answers for a VISA refnum, but the setter accepts only user-defined ones and
    // leaves this type untouched.
    EXPECT_EQ(GVariantTDR_ModifyUserDefinedRefnum(&visa, "A", "B", &data), kArgErr);
    EXPECT_EQ(visa.Type(), TDRVisaRefnum("Instr"));
    EXPECT_EQ(GVariantTDR_GetUserDefinedRefnumInfo(&queue, &name.h, &other.h, &data), kArgErr);
    EXPECT_EQ(name.h, nullptr);
}

TEST_F(RefnumTypeInfo, UserDefinedRefnumsKeepTheirValue)
{
    const uint32_t value = 0x12345;
    const TDR before = TDRUserDefinedRefnum("Kind", "Class");
    // A value other than the default, to show that changing the type keeps the datum.
    ASSERT_EQ(SetJqVariantSlotContents(&refnum, &value, before), kNoErr);
    refnum.AddAttribute();
    HeldType userData(GetfD());
    // A null name does not mean "leave as it is": "Class" is replaced by an empty text. The
    // attribute is lost, the value is not.
    ASSERT_EQ(GVariantTDR_ModifyUserDefinedRefnum(&refnum, "Pump", nullptr, &userData), kNoErr);
    EXPECT_EQ(*static_cast<uint32_t*>(refnum.v->GetData()), value);
    EXPECT_FALSE(refnum.v->HasAttributeNamed("a"));
    ASSERT_EQ(GVariantTDR_GetUserDefinedRefnumInfo(&refnum, &name.h, &other.h, &data), kNoErr);
    EXPECT_EQ(name.Str(), "Pump");
    EXPECT_EQ(other.Str(), "");
    EXPECT_EQ(data.Type(), GetfD());
}

TEST_F(RefnumTypeInfo, UserDefinedTags)
{
    HeldType tag{TDRUserDefinedTag(PText("Motor"))}, userData(GetfD()), text(GetStringTD());
    ASSERT_EQ(GVariantTDR_GetUserDefinedTagInfo(&tag, &name.h, &data), kNoErr);
    EXPECT_EQ(name.Str(), "Motor");
    EXPECT_TRUE(data.IsVoid());
    // The same rule for tags: null clears "Motor", while the data type is set.
    ASSERT_EQ(GVariantTDR_ModifyUserDefinedTag(&tag, nullptr, &userData), kNoErr);
    ASSERT_EQ(GVariantTDR_GetUserDefinedTagInfo(&tag, &name.h, &data), kNoErr);
    EXPECT_EQ(name.Str(), "");
    EXPECT_EQ(data.Type(), GetfD());
    EXPECT_EQ(GVariantTDR_ModifyUserDefinedTag(&text, "x", &userData), kArgErr);
    // A string is no tag. The setter leaves it alone, while the getter below clears the data type
    // it found before.
    EXPECT_EQ(text.Type(), GetStringTD());
    EXPECT_EQ(GVariantTDR_GetUserDefinedTagInfo(&text, &name.h, &data), kArgErr);
    EXPECT_TRUE(data.IsVoid());
}

TEST_F(RefnumTypeInfo, RefnumsThatAreTags)
{
    TDWUserDefinedTagRefnum td("Kind", "Class");
    HeldType bare{td.View()}, userData(GetfD());
    // There is no tag type inside yet, so there is nothing to change, and the refnum stays.
    EXPECT_EQ(GVariantTDR_ModifyUserDefinedTagRefnum(&bare, "A", "B", &userData), kArgErr);
    EXPECT_FALSE(bare.IsVoid());

    ASSERT_EQ(td.SetTagTD(TDRUserDefinedTag(PText("Motor"))), kNoErr);
    // Taken after SetTagTD, so this view includes the tag type that the setter needs.
    HeldType tag{td.View()};
    ASSERT_EQ(GVariantTDR_ModifyUserDefinedTagRefnum(&tag, "A", "B", &userData), kNoErr);
    ASSERT_EQ(GVariantTDR_GetUserDefinedTagRefnumInfo(&tag, &name.h, &other.h, &data), kNoErr);
    EXPECT_EQ(name.Str(), "A");
    EXPECT_EQ(other.Str(), "B");
    EXPECT_EQ(data.Type(), GetfD());
    EXPECT_EQ(GVariantTDR_GetUserDefinedTagRefnumInfo(&userData, &name.h, &other.h, &data), kArgErr);
    // The "B" of the answer before is gone after the refusal.
    EXPECT_EQ(other.h, nullptr);
}
