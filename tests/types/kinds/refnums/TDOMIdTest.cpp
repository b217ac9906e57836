/*
 * Checks how the objects that describe a refnum's kind are shared, compared, saved and read.
 * Read-only wrappers lead to one shared object for equal kinds, whereas a writable wrapper owns a
 * separate object until it is turned back into a read-only one. The comparison tests use two small
 * subclasses whose answers reveal what CompareOMIds passes on. FlatParts and ReadId cover the way
 * to bytes and back, and DebugLines collects the reports that go with refused input.
 */
#include "types/kinds/refnums/TDOMId.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/refnums/TDBasicDAZu.h"
#include "types/kinds/refnums/TDRCRefnum.h"
#include "types/kinds/VisitedKind.h"

namespace {
// Returns the flags with which it is compared.
class Echo : public TDBasicDAZuImp {
public:
    using TDBasicDAZuImp::TDBasicDAZuImp;
    // Handing the flags back as the result makes them visible to a test, since CompareOMIds
    // returns what this method answers.
    uint32_t DAZuCmpCore(const TDOMIdImp*, int32_t flags) const override { return flags; }
};

// Skips the comparison of TDBasicDAZuImp and calls that of TDOMIdImp directly, so that a test can
// reach the base class's answer for a kind it does not handle.
class Plain : public TDBasicDAZuImp {
public:
    Plain() : TDBasicDAZuImp(kRefMenu) {}
    uint32_t DAZuCmpCore(const TDOMIdImp* other, int32_t flags) const override { return TDOMIdImp::DAZuCmpCore(other, flags); }
};

// Writes the parts of one id for the given version and returns them as hex digits. A caller that
// expects a refusal passes its error code. The digits are still returned then, which lets the test
// check that nothing was written before the failure.
std::string FlatParts(const TDOMIdImp& id, uint32_t version, MgErr expected = kNoErr)
{
    HandleOutputBuf buffer(0);
    TDDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
    EXPECT_EQ(id.FlattenDAZuPartsForSaving(&writer), expected);
    const UHandle flat = buffer.GetHandle(false);
    return DigitsOf(*flat, DSGetHandleSize(flat));
}

TDOMIdImpPtr ReadId(const char* digits)
{
    // The bytes need a named string because the buffer is given a pointer into it, and the string
    // has to live until ConstructEltDAZu has read them.
    const std::string bytes = BytesOf(digits);
    MemInputBuf buffer(bytes.data(), bytes.size());
    TDDataReader reader(&buffer, kThisVersion, nullptr, GetNonSwappingEndianizer(), 0);
    return ConstructEltDAZu(&reader);
}
}  // namespace

TEST(TDOMId, EqualOnesAreShared)
{
    const TDRBasicDAZu tcp(kRefTCPNetConn);
    // Comparing the pointers, not the contents, is what proves the sharing: two wrappers built
    // separately for one kind lead to the same object.
    EXPECT_EQ(tcp.GetDAZuImpPtr(), TDRBasicDAZu(kRefTCPNetConn).GetDAZuImpPtr());
    EXPECT_NE(tcp.GetDAZuImpPtr(), TDRBasicDAZu(kRefUDPNetConn).GetDAZuImpPtr());
    EXPECT_FALSE(TDRBasicDAZu(kRefDataLog).IsValid());

    // A writable wrapper made from a shared one gets its own object that is not checked in, yet
    // compares equal. Making a read-only wrapper from it finds the shared object again instead of
    // adding a second one.
    const TDWBasicDAZu own(tcp);
    EXPECT_FALSE(own.GetDAZuImpPtr()->IsCheckedIn());
    EXPECT_EQ(own.Compare(tcp), 0u);
    EXPECT_EQ(TDRBasicDAZu(own).GetDAZuImpPtr(), tcp.GetDAZuImpPtr());
    // A checked-in object can't be wrapped as writable, as a change would reach everyone who
    // shares it.
    EXPECT_FALSE(TDWOMId(tcp.GetDAZuImpPtr()).IsValid());
    EXPECT_EQ(VisitedKind::Of(tcp), "BasicDAZu");
    EXPECT_EQ(VisitedKind::Of(own), "BasicDAZu writable");
}

// Untyped refnums and user-defined ones without a name have types of the same kind. They must not share one object.
TEST(TDOMId, KindsAreSharedOnlyWithinTheirClass)
{
    const TDROMId userDefined = TDRUDRefnum().GetUserDefinedDAZu(), untyped = TDRBasicDAZu(kRefGeneric);
    EXPECT_TRUE(userDefined.IsUserDefinedDAZu());
    EXPECT_TRUE(untyped.IsBasicDAZu());
    EXPECT_EQ(TDRUDRefnum().GetUserDefinedDAZu().GetDAZuImpPtr(), userDefined.GetDAZuImpPtr());
    // Asked in both directions, because the comparison runs in the class of the left operand and
    // the two classes have to agree.
    EXPECT_EQ(userDefined.Compare(untyped), kDiffRefnumKind);
    EXPECT_EQ(untyped.Compare(userDefined), kDiffRefnumKind);
}

TEST(TDOMId, NullAnswersNothing)
{
    DebugLines lines;
    const TDROMId null;
    const TDRBasicDAZu tcp(kRefTCPNetConn);
    // The answer depends on the side: a null on the left gives kDiffType, a null on the right
    // gives kDiffRefnumKind.
    EXPECT_EQ(null.Compare(tcp), kDiffType);
    EXPECT_EQ(tcp.Compare(null), kDiffRefnumKind);
    EXPECT_EQ(null.GetKind(), 0);
    EXPECT_FALSE(null.IsJQObjDAZu());
    EXPECT_TRUE(lines.Take().empty());
    // Unlike the questions above, turning a null writable id into a read-only one leaves a report.
    // The result is null too.
    EXPECT_FALSE(TDROMId(TDWOMId()).IsValid());
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "bad"}}));
}

TEST(TDOMId, ComparesWithinItsKind)
{
    DebugLines lines;
    const TDOMIdImpPtr a(new Echo(kRefMenu)), b(new Echo(kRefMenu)), other(new Echo(kRefDevice)), plain(new Plain);
    // Echo shows the flags: 1 is the base, the first bool adds 2 and the second adds 16, so both
    // together give 1 + 2 + 16 = 19.
    EXPECT_EQ(CompareOMIds(a.Get(), b.Get(), false, false), 1u);
    EXPECT_EQ(CompareOMIds(a.Get(), b.Get(), true, false), 3u);
    EXPECT_EQ(CompareOMIds(a.Get(), b.Get(), false, true), 17u);
    EXPECT_EQ(CompareOMIds(a.Get(), b.Get(), true, true), 19u);
    EXPECT_EQ(TDROMId(a).CompareWithoutTags(TDROMId(b)), 4u);
    // The kinds are compared first. Had Echo been asked here, the result would have been its
    // flags, 19.
    EXPECT_EQ(CompareOMIds(a.Get(), other.Get(), true, true), kDiffRefnumKind);
    // The left operand decides whose comparison runs, so Plain comes first. The base class reports
    // kind 9, the menu kind, as unrecognized.
    EXPECT_EQ(CompareOMIds(plain.Get(), b.Get(), false, false), kDiffClass);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "DAZuCmp: unrecognized DAZuKind 0x0009"}}));
}

TEST(TDOMId, IsSavedForOlderEngines)
{
    DebugLines lines;
    // A kind that an older version lacks may be replaced by another number: up to 0x08208002 this
    // one is saved as 0x12, from 0x08208003 on as its own 0x20. The replacement causes no report.
    EXPECT_EQ(FlatParts(TDBasicDAZuImp(kRefDataValue), 0x08208002), "0012");
    EXPECT_EQ(FlatParts(TDBasicDAZuImp(kRefDataValue), 0x08208003), "0020");
    EXPECT_EQ(FlatParts(TDBasicDAZuImp(kRefVantrelFile), 0x08008006), "0022");
    EXPECT_TRUE(lines.Take().empty());
    // One version earlier there is no replacement for this kind. Saving then fails, writes nothing
    // and leaves a warning.
    EXPECT_EQ(FlatParts(TDBasicDAZuImp(kRefVantrelFile), 0x08008005, kFailureErr), "");
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Writing type that did not exist in previous version"}}));
}

TEST(TDOMId, IsReadByItsKind)
{
    const StartedTypes types;
    DebugLines lines;
    const TDOMIdImpPtr menu = ReadId("0009");
    ASSERT_TRUE(menu);
    EXPECT_EQ(menu->GetKind(), kRefMenu);
    EXPECT_FALSE(menu->IsCheckedIn());
    EXPECT_TRUE(lines.Take().empty());
    // The digits are read as a signed 16-bit number, so FFFF becomes -1. It stands last because
    // only the last report is compared below.
    for (const char* digits : {"0006", "0016", "0023", "0028", "FFFF"})
        EXPECT_FALSE(ReadId(digits)) << digits;
    EXPECT_EQ(lines.Take().back(), (DebugLine{kDWarnInternal, "ConstructEltDAZu(): dazu kind -1 is invalid."}));
}
