/*
 * Checks the functions that derive one type from another: without typedefs, with fixed-point
 * numbers widened, with typedefs renamed, normalized, or with the bounds taken off sizes. Several
 * tests build the input and the expected type with the same lambda, so that the two differ only in
 * what the function should change. The types of each test exist within its StartedTypes.
 */
#include "types/core/TypeTransforms.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/texts/TDString.h"

// A 32-bit integer that carries the typedef t.ctl, with the given label.
static TDR Typedef(const char* label)
{
    QualifiedName name;
    EXPECT_EQ(name.FromString("t.ctl"), kNoErr);
    return TDRInt32(TDRTypedef(TDWTypedef(name, 0)), label);
}

TEST(TypeTransforms, RemovesTypedefsWhereverTheyAre)
{
    const StartedTypes types;
    struct : IJQObjectManagerForTDCore {
    } classes;
    SetJQObjectManagerForTDCore(&classes);
    const TDR named = Typedef("n"), number = TDRInt32("n");
    const auto row = [](const TDR& td) { return TDRCluster(TDWCluster("row") << GetuB() << td); };
    const auto logged = [](const TDR& td) { return TDRDataLogRefnum(td, nullptr); };
    const auto queue = [](const TDR& td) { return TDRQueueRefnum(td, nullptr); };
    const auto strict = [](const TDR& td) { return TDRJQObjRefnum(kClassUnit, (TDWFunction(nullptr) << td).View()); };
    // The expected type when objects are voided: a refnum of the same class that contains void
    // instead of a function type.
    TDWJQObjRefnum withVoid(kClassUnit, GetiL());
    ASSERT_EQ(withVoid.SetContainedType(GetVoidTD()), kNoErr);
    const struct {
        const char* name;
        TDR from, to;
        // The value that RemoveTypeDefs should return, followed by its two options. Cases that
        // name only two types use these defaults.
        bool removed = true, removeNames = false, voidObjects = false;
    } cases[] = {
        {"the type itself", named, number},
        {"fields", row(named), row(number)},
        {"elements", TDRArray(1, row(named)), TDRArray(1, row(number))},
        {"pointers", TDRPtrTo(TDWPtrTo(named, nullptr)), TDRPtrTo(TDWPtrTo(number, nullptr))},
        {"records of a file", logged(named), logged(number)},
        {"not what a queue holds", queue(named), queue(named), false},
        {"strict refnums", strict(named), strict(number)},
        {"strict refnums without their types", strict(named), withVoid.CheckIn(), false, false, true},
        {"none there", row(number), row(number), false},
        {"labels, too", row(named), TDRCluster(TDWCluster(nullptr) << GetuB() << GetiL()), true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TDR result;
        // The result is filled in even when nothing was removed, so the comparison below holds for
        // the false cases too. A queue refnum is one of them: it keeps the typedef of its
        // elements, whereas a data log refnum loses it.
        EXPECT_EQ(RemoveTypeDefs(c.from, &result, c.removeNames, c.voidObjects), c.removed);
        EXPECT_TRUE(result == c.to);
    }
    // The manager is a local object, so the pointer to it has to be withdrawn before the test
    // ends.
    SetJQObjectManagerForTDCore(nullptr);
}

TEST(TypeTransforms, WidensFixedPointNumbersToTheirFormat)
{
    const StartedTypes types;
    const auto row = [](const TDR& td) { return TDRCluster(TDWCluster("row") << GetuB() << td); };
    TDWFixedPoint whole, part;
    for (TDWFixedPoint* const number : {&whole, &part})
        number->SetEncoding(1, 16, 8, kFXPInvalidPartLength);
    // Both numbers have 16 bits, 8 of them for the integer part, and 1/256 is the step that the
    // other 8 bits give. What sets this one apart is the range from -1 to 1.
    part.SetEncodingFromDoubles(16, 8, -1, 1, 1. / 256);
    const TDR narrow = part.CheckIn(), wide = whole.CheckIn();
    // If the two were equal from the start, the checks below would pass even if nothing was
    // widened.
    ASSERT_FALSE(narrow == wide);
    EXPECT_TRUE(RemoveFXPRangeAndDelta(row(narrow)) == row(wide));
    EXPECT_TRUE(RemoveFXPRangeAndDelta(TDRArray(1, narrow)) == TDRArray(1, wide));
    EXPECT_TRUE(RemoveFXPRangeAndDelta(row(GetiL())) == row(GetiL()));
}

TEST(TypeTransforms, RenamesTypedefs)
{
    const StartedTypes types;
    // The old name differs from the t.ctl of the types in its case, so the renaming must find it
    // regardless of case.
    const QualifiedName oldName("T.ctl"), newName("u.ctl");
    // The typedef occurs twice, as a field and as the element of an array, and both places have to
    // be renamed.
    const TDR named = Typedef("n"), row = TDRCluster(TDWCluster("row") << named << GetuB() << TDWArray(1, named));
    // Changes are made to a writable copy, so row keeps its names for the comparison at the end.
    TDW renamed = row.CloneOrCheckOut();
    ASSERT_EQ(RenameTypedefInType(renamed, oldName, newName), kNoErr);
    const TDR first = TDRCluster(renamed.CheckIn()).GetEltTD(0);
    EXPECT_FALSE(first.GetTypedef().GetQualifiedName().Compare(newName));
    ASSERT_EQ(RenameTypedefInType(renamed, newName, oldName), kNoErr);
    ASSERT_EQ(RenameTypedefInType(renamed, newName, oldName), kNoErr) << "renaming failed because the type no longer has the old name";
    // The typedefs are now called T.ctl and those of row t.ctl, yet the two types compare as
    // equal.
    EXPECT_EQ(row.CmpTD(renamed.CheckIn(), 0), 0u);
}

TEST(TypeTransforms, ForgetsWhatNoCallerNotices)
{
    const StartedTypes types;
    QualifiedName name("t.ctl");
    const auto record = [&](const char* label, int32_t flags) {
        return TDRCluster(TDWCluster("r") << TDRArray(1, TDRInt32(TDRTypedef(TDWTypedef(name, flags)), label)));
    };
    const auto function = [&](const TDR& terminal, int32_t functionFlags, uint32_t terminalFlags) {
        TDWFunction td(nullptr);
        td << terminal;
        td.SetFunctionFlags(FunctionFlags(functionFlags));
        EXPECT_EQ(td.AppendTerminalFlags(TerminalFlags(terminalFlags)), kNoErr);
        return td;
    };
    // Normalizing trims the label to "n" and clears the typedef flags, though both sit inside an
    // array in a record. Of the function flags 0xF01 only 1 stays, and of the terminal flags
    // 0xFFFF only 0x8000, 0x1000 and 0x0100 stay, which make 0x9100.
    TDW td(function(record(" \tn\n", 7), 0xF01, 0xFFFF).GetTDImpPtr());
    NormalizeTDW(td);
    EXPECT_TRUE(td.CheckIn() == function(record("n", 0), 1, 0x9100).CheckIn());
}

TEST(TypeTransforms, TakesTheBoundsOffSizes)
{
    const StartedTypes types;
    // Puts one size on the array and another on the string inside its elements, so the function
    // has to look at both levels.
    const auto make = [](int32_t dimension, int32_t length) {
        TDWArray array(1, TDRCluster(TDWCluster(nullptr) << GetiL() << TDRString("s", length)));
        EXPECT_EQ(array.SetDimSize(0, dimension), kNoErr);
        return array.CheckIn();
    };
    TDR result;
    EXPECT_TRUE(MakeTDUnbounded(make(10, 8), &result));
    EXPECT_TRUE(result == make(kVariableSize, kVariableSize));
    // The result may be null when only the answer matters. One bound is enough for true, here that
    // of the string.
    EXPECT_TRUE(MakeTDUnbounded(make(kVariableSize, FixedSize(8)), nullptr));
    // Nothing is left to take off, so the answer is false. The same object serves as input and
    // output.
    EXPECT_FALSE(MakeTDUnbounded(result, &result));
}
