#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/VisitedKind.h"

namespace {

// Each number leads to a different answer from the managers below: a base class, its heir, one for
// new versions, one without elements and one without any information.
constexpr int16_t kControl = 10, kKnob = 11, kNewClass = 50, kPlain = 60, kUnknown = 70;

// Plays the classes of objects. A knob is a control.
struct Classes : IJQObjectManagerForTDCore, IObjectManagerForTDCore {
    // Both managers are set to the same object. The destructor must clear both, since the object
    // lives just as long as one test.
    Classes() { SetJQObjectManagerForTDCore(this), SetObjectManagerForTDCore(this); }
    ~Classes() { SetJQObjectManagerForTDCore(nullptr), SetObjectManagerForTDCore(nullptr); }
    bool IsJQObjClassSupportedInVersion(uint32_t version, int16_t classCode) override { return classCode != kNewClass || version >= 0x10000000; }
    bool JQClassHasSubType(int32_t classCode) override { return classCode != kPlain; }
    bool JQClassInheritsFrom(int32_t classCode, int32_t base) override { return classCode == base || (classCode == kKnob && base == kControl); }
    const void* GetJQObjInfo(int16_t classCode) override { return classCode == kUnknown ? nullptr : this; }
    bool IsControlClass(int32_t classCode) override { return JQClassInheritsFrom(classCode, kControl); }

    MgErr GMCookieToSesn(const void*, uint32_t*, int32_t) override { return kNoErr; }
    int32_t GMFlatRefnumDataSizeFlatten(const TDR&, const void*, int32_t, DSHeader*, JQDataWriter*, int32_t) override { return 0; }
    // The arguments are turned around here: this asks about the parent first, JQClassInheritsFrom
    // about the child.
    bool OMIsParent(const TDROMId& parent, const TDROMId& child) override
    {
        return JQClassInheritsFrom(TDRJQObjDAZu(child).GetClassID(), TDRJQObjDAZu(parent).GetClassID());
    }
    TDROMId OMGetFirstParent(const TDROMId&) override { return TDROMId(); }
};

// Writes the parts alone, without the types that the id refers to, so it suits ids without an
// element.
std::string PartsOf(const TDOMIdImp& id, uint32_t version = kThisVersion)
{
    HandleOutputBuf buffer(0);
    TDDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
    EXPECT_EQ(id.FlattenDAZuPartsForSaving(&writer), kNoErr);
    const UHandle flat = buffer.GetHandle(false);
    return DigitsOf(*flat, DSGetHandleSize(flat));
}

// The digits must start with the kind, from which ConstructEltDAZu chooses what to build.
TDRJQObjDAZu ReadParts(const std::string& digits, uint32_t version = kThisVersion)
{
    const std::string bytes = BytesOf(digits.c_str());
    MemInputBuf buffer(bytes.data(), bytes.size());
    TDDataReader reader(&buffer, version, nullptr, GetNonSwappingEndianizer(), 0);
    return TDRJQObjDAZu(ConstructEltDAZu(&reader));
}

}  // namespace

TEST(TDJQObjRefnum, IsSavedWithItsClass)
{
    const StartedTypes types;
    const Classes classes;
    TDJQObjDAZuImp named(kControl, nullptr, MakeQuadChar("QMRT"), QualifiedName("a"));
    EXPECT_EQ(PartsOf(TDJQObjDAZuImp(kControl)), "0008" "0000" "000A" "0000");
    // The word 0001 announces the external kind and the name. The kind is saved as its four
    // characters in order, followed by a name of one part, "a".
    EXPECT_EQ(PartsOf(named), "0008" "0000" "000A" "0001" "514D5254" "00000001" "0161");
    // The managers don't support this class before 0x10000000, so class 3 is saved in its place.
    EXPECT_EQ(PartsOf(TDJQObjDAZuImp(kNewClass), 0x08608000), "0008" "0000" "0003" "0000");
    // For this version class 122 is saved under another number, 4055, and reading the same version
    // must turn it back into 122.
    EXPECT_EQ(PartsOf(TDJQObjDAZuImp(122), 0x08206013), "0008" "0000" "4055" "0000");
    EXPECT_EQ(PartsOf(named, 0x08002127), "0008" "0000" "000A" "0001" "514D5254" "00000001" "0161");
    // One version earlier than the line above, the record ends after the class, so the name and
    // the external kind are dropped.
    EXPECT_EQ(PartsOf(named, 0x08002126), "0008" "0000" "000A");

    const TDRJQObjDAZu read = ReadParts(PartsOf(named));
    EXPECT_TRUE(read.GetDAZuImpPtr()->IsSameAs(named));
    EXPECT_EQ(ReadParts("0008" "0000" "4055" "0000", 0x08206013).GetClassID(), 122);
    // Up to 0x08006026 the number 406D is translated to class 2. From the next version on it
    // stands for itself, 16493.
    EXPECT_EQ(ReadParts("0008" "0000" "406D" "0000", 0x08006026).GetClassID(), 2);
    EXPECT_EQ(ReadParts("0008" "0000" "406D" "0000", 0x08006027).GetClassID(), 16493);
    EXPECT_EQ(ReadParts("0008" "0000" "000A", 0x08002126).GetClassID(), kControl);
    // This older record has the four characters in reverse, so reading must turn them around to
    // get QMRT.
    EXPECT_EQ(ReadParts("0008" "0000" "000A" "0001" "54524D51" "00000001" "0161", 0x08006116).GetExternalKind(), MakeQuadChar("QMRT"));

    const TDRJQObjRefnum refnum(kControl, TDR(), "a");
    EXPECT_EQ(ReadRecord(FlatRecord(refnum)), refnum);
    EXPECT_EQ(VisitedKind::Of(refnum), "JQObjRefnum");
    EXPECT_EQ(refnum.GetClassID(), kControl);
    // A void element counts as no element, so both are the same type.
    EXPECT_EQ(TDRJQObjRefnum(kControl, GetVoidTD(), "a"), refnum);
}

TEST(TDJQObjRefnum, TellsWhatItRefersTo)
{
    const Classes classes;
    // A knob is a control because its class inherits from one. An element makes the reference
    // strict, so knob is strict and anyKnob isn't.
    const TDRJQObjRefnum knob(kKnob, GetfD()), anyKnob(kKnob), unit(kClassUnit, GetFctnTD()), app(kClassApplication), project(93), scene(84);
    EXPECT_TRUE(knob.IsJQObjControlRef() && knob.IsJQObjStrictControlRef());
    EXPECT_TRUE(anyKnob.IsJQObjControlRef() && !anyKnob.IsJQObjStrictControlRef());
    EXPECT_TRUE(unit.IsJQObjKQRef() && unit.IsJQObjStrictKQRef() && !unit.IsJQObjControlRef());
    EXPECT_TRUE(app.IsJQObjAppRef() && project.IsJQObjProjectRef() && scene.IsJQObjSceneRef());
}

TEST(TDJQObjRefnum, ComparesClassesAndElements)
{
    const Classes classes;
    const TDR otherFunction = TDRFunction(static_cast<const TDW&>(TDWFunction(nullptr) << GetiL()));
    const TDRJQObjRefnum control(kControl), knob(kKnob), number(kControl, GetfD()), text(kControl, GetStringTD()), unit(kClassUnit),
        strictUnit(kClassUnit, GetFctnTD()), otherUnit(kClassUnit, otherFunction);
    // Direction matters: a control may accept a knob with 0x2000, but a knob never accepts a
    // control there. Likewise, no element on the left may be converted to, while a missing one on
    // the right is a difference. Class kPlain takes no elements, so its element is ignored and the
    // result is 0.
    const struct {
        TDRJQObjRefnum a, b;
        int32_t flags;
        uint32_t result;
    } cases[] = {
        {control, control, 0, 0},
        {control, knob, 0, kDiffClass},
        {control, knob, 0x2000, kDiffConvert},
        {knob, control, 0x2000, kDiffClass},
        {control, knob, 0x40000000, 0},
        {control, number, 0, kDiffConvert},
        {number, control, 0, kDiffClass},
        {number, text, 0, kDiffClass},
        {unit, strictUnit, 0, kDiffConvert},
        {strictUnit, unit, 0, kDiffClass},
        {strictUnit, otherUnit, 0, kDiffParts},
        {TDRJQObjRefnum(kPlain), TDRJQObjRefnum(kPlain, GetfD()), 0, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.a.GetTDImpPtr()->CmpTD(c.b.GetTDImpPtr().Get(), c.flags, 0), c.result) << &c - cases;
    DebugLines lines;
    // Without information about the class the ids count as different. The report gives the class
    // as hexadecimal digits, so 70 appears as 0x0046.
    EXPECT_EQ(TDRJQObjDAZu(kUnknown, nullptr).Compare(TDRJQObjDAZu(kUnknown, GetfD().GetTDImpPtr())), kDiffClass);
    EXPECT_EQ(lines.Take().back().text, "DAZuCmp: unreconginzed DAZuJQClass 0x0046");
}
