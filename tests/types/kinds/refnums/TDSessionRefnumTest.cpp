/*
 * Tests the refnums that carry a class name, a kind name, a tag type or user data, and whose
 * comparison and data depend on outside managers. SessionServices answers for these managers, and
 * tests set its fields right before the comparison that should notice them. User data get the most
 * attention: they survive copying, move to a tag's type, are saved for certain versions, and are
 * compared by a replaceable function. The last tests follow refnums through flat data and
 * conversions from numbers.
 */
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "core/JQExcept.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/SomeVariant.h"
#include "types/kinds/VisitedKind.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/SessionServices.h"

// A flattened variant without a value stands for "no user data".
static const std::string kNoUserData = "10008000" "00000001" "00040000" "0001" "0000" "00000000";

namespace {
// GoogleTest builds a new fixture for each test, so answers set on m_services in one test don't
// reach the next. The types are declared first and are therefore started before the services and
// ended after them.
class TDSessionRefnum : public testing::Test {
protected:
    StartedTypes m_types;
    SessionServices m_services;
};
}  // namespace

TEST_F(TDSessionRefnum, IsSavedSharedAndVisited)
{
    // After the length, type code and kind comes the class name with its length byte, padded to an
    // even size: "ab" is 02616200. Where the class name is null, a default such as "Instr" is
    // saved. The user-defined kinds put their kind name behind it, "k" being 016B. With the 20
    // bytes of kNoUserData the fifth record has 6 + 4 + 2 + 2 + 20 = 34 bytes, or 0x22.
    const struct {
        const char* kind;
        TDR td;
        std::string record;
        bool isTag;
    } cases[] = {
        {"OculRefnum", TDROculRefnum(nullptr), "00220070" "000B" "044F43554C00" "0000" + kNoUserData, false},
        {"VisaRefnum", TDRVisaRefnum(nullptr), "00220070" "000E" "05496E737472" "0000" + kNoUserData, true},
        {"VisaRefnum", TDRVisaRefnum("ab"), "00200070" "000E" "02616200" "0000" + kNoUserData, true},
        {"IVIRefnum", TDRIVIRefnum(nullptr), "00220070" "000F" "03495649" "0000" "0000" + kNoUserData, true},
        {"UserDefinedRefnum", TDRUserDefinedRefnum("k", "ab"), "00220070" "0014" "02616200" "0000" "016B" + kNoUserData, false},
        {"UserDefinedTagRefnum", TDRUserDefinedTagRefnum("", "ab"), "00220070" "0015" "02616200" "0000" "0000" + kNoUserData, true},
        {"UserDefinedTagFlattenRefnum", TDRUserDefinedTagFlattenRefnum("", "ab"), "00220070" "001D" "02616200" "0000" "0000" + kNoUserData, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.record);
        EXPECT_EQ(FlatRecord(c.td), c.record);
        EXPECT_EQ(ReadRecord(c.record), c.td);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        EXPECT_EQ(c.td.CloneOrCheckOut().CheckIn(), c.td);
        EXPECT_EQ(c.td.IsRefnumTag(), c.isTag);
        EXPECT_EQ(c.td.DataShapeZero(), c.isTag ? 2 : 0);
    }
    // Saving loses that this was a SampraRefnum: it is read as a user-defined tag. The ids inside
    // are nevertheless one shared object.
    const TDR task = TDRSampraRefnum(nullptr);
    EXPECT_EQ(VisitedKind::Of(task), "SampraRefnum");
    const TDR read = ReadRecord(FlatRecord(task));
    EXPECT_TRUE(read.IsUserDefinedTagRef() && !read.IsSampraRef());
    EXPECT_EQ(TDRRefnum(read).GetDAZu().GetDAZuImpPtr(), TDRRefnum(task).GetDAZu().GetDAZuImpPtr());
}

TEST_F(TDSessionRefnum, ComparesInstrumentsByTheirClass)
{
    const TDR instr = TDRVisaRefnum("Instr"), upper = TDRVisaRefnum("INSTR"), other = TDRVisaRefnum("GPIB"), ivi = TDRIVIRefnum("IviDmm"),
              otherIVI = TDRIVIRefnum("IviScope");
    // Equality is stricter than comparison: names that differ in case make two descriptors,
    // between which CmpTD finds no difference.
    EXPECT_NE(instr, upper);
    EXPECT_EQ(instr.CmpTD(upper, 0), 0u);
    EXPECT_EQ(instr.CmpTD(other, 0), 0x40u);
    EXPECT_EQ(instr.CmpTD(other, kCmpAnyObject), 0u);
    EXPECT_EQ(instr.CmpTD(other, kCmpConvertible), 0x40u);
    // A parent softens 0x40 to 0x10, but only if the caller asks with kCmpConvertible. With flags
    // of 0 the same answers of the manager change nothing.
    m_services.exists = m_services.isParent = true;
    EXPECT_EQ(instr.CmpTD(other, kCmpConvertible), 0x10u);
    EXPECT_EQ(instr.CmpTD(other, 0), 0x40u);

    EXPECT_EQ(ivi.CmpTD(otherIVI, 0), 0x40u);
    // For IVI classes an implemented interface has that effect even without a flag.
    m_services.implements = true;
    EXPECT_EQ(ivi.CmpTD(otherIVI, 0), 0x10u);
}

// One comparison together with the manager's answers: match is the rule for the kind, and the two
// bools are what it says about the classes.
struct UserDefinedCase {
    const char* name;
    const char *kindA, *classA, *kindB, *classB;
    int32_t match;
    bool isRelated, isParent;
    int32_t flags;
    uint32_t result;
};

TEST_F(TDSessionRefnum, ComparesUserDefinedClassesAsTheirManagerSays)
{
    // Kind names are settled first, ignoring case, and give 0x100 even where any class will do.
    // After that the rule decides: differing classes give 0x40 unless it lets them pass, and 0x10
    // needs a parent under kMatchParents plus kCmpConvertible. An empty class name gives 0x40
    // although the manager calls the classes related.
    const UserDefinedCase cases[] = {
        {"other kind names", "k", "a", "l", "a", kMatchAny, true, true, 0, 0x100},
        {"any class will do", "k", "a", "K", "b", kMatchAny, false, false, 0, 0},
        {"any class will do, but only classes are compared", "k", "a", "k", "b", kMatchAny, true, true, kCmpClassesOnly, 0x40},
        {"unknown class", "k", "a", "k", "b", kMatchUnknown, true, true, kCmpConvertible, 0x40},
        {"unknown class, same name", "k", "a", "k", "A", kMatchUnknown, false, false, 0, 0},
        {"one family", "k", "a", "k", "b", kMatchFamily, true, false, 0, 0},
        {"two families", "k", "a", "k", "b", kMatchFamily, false, false, 0, 0x40},
        {"a class without name", "k", "a", "k", "", kMatchFamily, true, false, 0, 0x40},
        {"to a parent", "k", "a", "k", "b", kMatchParents, true, true, kCmpConvertible, 0x10},
        {"to a child", "k", "a", "k", "b", kMatchParents, true, false, kCmpConvertible, 0x40},
        {"to a parent, strictly", "k", "a", "k", "b", kMatchParents, true, true, 0, 0x40},
    };
    for (const UserDefinedCase& c : cases) {
        m_services.match = c.match;
        m_services.isRelated = c.isRelated;
        m_services.isParent = c.isParent;
        EXPECT_EQ(TDRUserDefinedRefnum(c.kindA, c.classA).CmpTD(TDRUserDefinedRefnum(c.kindB, c.classB), c.flags), c.result) << c.name;
    }
    // The rule of the last row is still set. Hiding overrides it: two names that differ in case
    // alone now give 0x4000.
    m_services.hidden = true;
    EXPECT_EQ(TDRUserDefinedRefnum("k", "a").CmpTD(TDRUserDefinedRefnum("k", "A"), 0), 0x4000u);
}

TEST_F(TDSessionRefnum, ComparesTags)
{
    // Builds a user-defined tag refnum with a tag's type inside and returns it read-only, since
    // setting the tag takes a writable one.
    const auto tagged = [](const char* kindName, const char* className, const TDR& tag) {
        TDWUserDefinedTagRefnum refnum(kindName, className);
        EXPECT_EQ(refnum.SetTagTD(tag), kNoErr);
        return TDR(refnum);
    };
    const TDR one = TDRTag(1), three = TDRTag(3);
    // Two different tag types give kDiffType, even before the class names count, while a tag on
    // one side alone gives 0x100. kCmpSkipTags leaves the tags out.
    EXPECT_EQ(tagged("k", "a", one).CmpTD(tagged("k", "a", three), 0), kDiffType);
    EXPECT_EQ(tagged("k", "a", one).CmpTD(tagged("k", "a", three), kCmpSkipTags), 0u);
    EXPECT_EQ(tagged("k", "a", one).CmpTD(TDRUserDefinedTagRefnum("k", "a"), 0), 0x100u);
    EXPECT_EQ(tagged("k", "a", one).CmpTD(tagged("k", "b", three), 0), kDiffType);
    // The kind name "Variable", in whatever case these two use, is an exception: the tags are
    // passed over and the class difference 0x40 remains.
    EXPECT_EQ(tagged("Variable", "a", one).CmpTD(tagged("variable", "b", three), 0), 0x40u);
    EXPECT_EQ(TDWUserDefinedRefnum("k", "a").SetTagTD(one), kFailureErr) << "a refnum without tags accepted a tag's type";
}

// Data inside of a shared type must not change, as other code uses the same type.
TEST_F(TDSessionRefnum, MovesUserDataToItsTag)
{
    DebugLines lines;
    const SomeVariant data;
    // The user data start on a refnum without a tag, where the read-only version finds them.
    TDWUserDefinedTagRefnum refnum("k", "a");
    ASSERT_EQ(refnum.SetUserData(data.v), kNoErr);
    const TDRUserDefinedTagRefnum untagged(refnum);
    EXPECT_EQ(JqVariantCompare(untagged.GetUserData(), data.v), 0);

    const TDRTag tag(12);
    TDWUserDefinedTagRefnum copy(untagged.CloneOrCheckOut());
    // Setting a tag moves the data into the tag's type. The tag passed in is shared, so the refnum
    // must work on a copy of it, which the check of tag.GetUserData() below confirms.
    ASSERT_EQ(copy.SetTagTD(tag), kNoErr);
    // A writable refnum doesn't hand out its user data: it answers null and reports the call.
    EXPECT_EQ(copy.Imp()->GetUserData(), nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "TDRCRefnumImp::GetUserData called with writable TD"}}));
    const TDRUserDefinedTagRefnum tagged(copy);
    EXPECT_EQ(JqVariantCompare(tagged.GetUserData(), data.v), 0);
    EXPECT_EQ(JqVariantCompare(tagged.GetTagTD().GetUserData(), data.v), 0);
    EXPECT_EQ(tag.GetUserData(), nullptr);
    EXPECT_FALSE(untagged.GetTagTD());
    EXPECT_TRUE(lines.Take().empty());

    // This refnum still has its own data and now gets a tag that has some as well. The call
    // succeeds but reports the conflict.
    ASSERT_EQ(refnum.SetTagTD(tagged.GetTagTD()), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "User Data on DAZu's TagTD will supercede Refnum's local User Data!"}}));

    TDWUserDefinedTagRefnum kept("k", "a");
    ASSERT_EQ(kept.SetUserData(data.v), kNoErr);
    // An integer's type is no tag and is refused. What is reported along the way isn't compared,
    // just removed.
    EXPECT_NE(kept.SetTagTD(GetiL()), kNoErr);
    lines.Take();
}

TEST_F(TDSessionRefnum, KeepsUserDataWithoutMemory)
{
    DebugLines lines;
    const SomeVariant data;
    TDWVisaRefnum refnum("a");
    TDWTag tag(12);
    ASSERT_EQ(refnum.SetUserData(data.v), kNoErr);
    ASSERT_EQ(tag.SetUserData(data.v), kNoErr);
    // Both descriptors are checked in before memory starts to fail, so a difference can come from
    // copying alone.
    for (const TDR& td : {refnum.CheckIn(), tag.CheckIn()})
        ForEachFailingAllocation([&] {
            TDR copy;
            const MgErr err = CodeOf([&] { copy = td.CloneOrCheckOut().CheckIn(); });
            // Three outcomes are allowed: an error, a null copy or an equal one. A copy that had
            // quietly lost its user data would be unequal and fail here. The rounds report success
            // once a complete copy was made.
            EXPECT_TRUE(err || !copy || copy == td);
            return !err && copy;
        });
}

TEST_F(TDSessionRefnum, SavesUserDataForVersionsThatKnowThem)
{
    const SomeVariant data;
    TDWVisaRefnum writable("ab");
    ASSERT_EQ(writable.SetUserData(data.v), kNoErr);
    const TDR refnum = writable.CheckIn(), plain = TDRVisaRefnum("ab");
    // The versions don't form one range. Data are saved at 0x08508003, not at 0x08512000, again at
    // 0x08602021 and not at 0x09002000, so a single lower limit would not do.
    const struct {
        uint32_t version;
        bool hasUserData;
    } cases[] = {{0x08508002, false}, {0x08508003, true}, {0x08512000, false},
                 {0x08602020, false}, {0x08602021, true}, {0x09002000, false}, {kThisVersion, true}};
    for (const auto& c : cases) {
        const std::string record = FlatRecord(refnum, c.version);
        // The plain refnum is saved for the same version, so a difference between the records can
        // come from the user data alone. Without them the record reads back as the plain refnum.
        EXPECT_EQ(record != FlatRecord(plain, c.version), c.hasUserData) << std::hex << c.version;
        EXPECT_EQ(ReadRecord(record, c.version), c.hasUserData ? refnum : plain) << std::hex << c.version;
    }
}

TEST_F(TDSessionRefnum, LeavesTheComparisonOfUserDataToTheirManager)
{
    const SomeVariant data;
    TDWVisaRefnum writable("a");
    ASSERT_EQ(writable.SetUserData(data.v), kNoErr);
    const TDR refnum = writable.CheckIn(), plain = TDRVisaRefnum("a");
    // Before the function is replaced, data on one side give 0x10 with kCmpLabels and 0x100
    // without.
    EXPECT_EQ(refnum.CmpTD(plain, kCmpLabels), 0x10u);
    EXPECT_EQ(refnum.CmpTD(plain, 0), 0x100u);
    EXPECT_EQ(refnum.CmpTD(TDRVisaRefnum("b"), 0), 0x40u) << "the names differ, so the user data must not be compared";
    // Gives 2 when just the first refnum has data. Finding 2 below shows that the function was
    // called with the operands in order and that its status became the result.
    TDRRCRefnum::SetComparisonFunc([](const TDROMId&, const JqVariant* a, const JqVariant* b, const JQContext*, const JQContext*, int32_t* status) {
        *status = a && !b ? 2 : 0;
        return kNoErr;
    });
    EXPECT_EQ(refnum.CmpTD(plain, 0), 2u);
    DebugLines lines;
    // Going back to the function from gRCRefnumProcs is silent, while setting null over it is
    // reported.
    TDRRCRefnum::SetComparisonFunc(gRCRefnumProcs.compare);
    EXPECT_TRUE(lines.Take().empty());
    TDRRCRefnum::SetComparisonFunc(nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Redefining comparison function in TDRRCRefnum::SetComparisonFunc"}}));
}

TEST_F(TDSessionRefnum, TagsTravelByNameOthersNotAtAll)
{
    // The services name a refnum by as many letters as its number, so 3 and 1 have names of
    // different lengths and a wrong step in the stream would show.
    const uint32_t refnums[] = {3, 1};
    // A name is saved as four bytes of length and its letters: 00000003787878 for 3. Refnums
    // without tags, and the VISA tag in the old version, are saved as an empty name and read as 0.
    // The user-defined tag keeps its name in that version too. The flattening sort adds two bytes,
    // ABCD, after each name.
    const struct {
        const char* name;
        TDR td;
        uint32_t version;
        const char* digits;
        std::vector<uint32_t> read;
    } cases[] = {
        {"no tag", TDROculRefnum(nullptr), kThisVersion, "00000000" "00000000", {0, 0}},
        {"tag", TDRVisaRefnum(nullptr), kThisVersion, "00000003787878" "0000000178", {3, 1}},
        {"tag in an old version", TDRVisaRefnum(nullptr), 0x06001FFF, "00000000" "00000000", {0, 0}},
        {"user-defined tag", TDRUserDefinedTagRefnum("", ""), 0x06001FFF, "00000003787878" "0000000178", {3, 1}},
        {"with more than its name", TDRUserDefinedTagFlattenRefnum("", ""), kThisVersion, "00000003787878" "ABCD" "0000000178" "ABCD", {3, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(FlatData(c.td, refnums, 2, c.version), c.digits);
        // Nothing is written to this buffer. The writer is there to tell FlatDataSize the version,
        // and the sizes must add up to what was really saved, such as 7 + 5 = 12 bytes for the
        // tags.
        HandleOutputBuf unused(0);
        JQDataWriter writer(&unused, c.version, GetNonSwappingEndianizer());
        EXPECT_EQ(c.td.FlatDataSize(&writer, &refnums[0]) + c.td.FlatDataSize(&writer, &refnums[1]), int32_t(strlen(c.digits) / 2));
        std::vector<uint32_t> read(2, 99);
        int32_t used = 0;
        EXPECT_EQ(ReadFlatData(c.td, c.digits, read.data(), 2, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(read, c.read);
        EXPECT_EQ(used, int32_t(strlen(c.digits) / 2));
        // Without a destination the values are skipped, but the same number of bytes must be
        // consumed.
        EXPECT_EQ(ReadFlatData(c.td, c.digits, nullptr, 2, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(used, int32_t(strlen(c.digits) / 2));
    }
}

TEST_F(TDSessionRefnum, ReadingStopsAtAnUnknownName)
{
    uint32_t read[] = {99, 99};
    int32_t used = 0;
    // The first name is unknown to the services. Its 4 + 4 = 8 bytes are consumed, and reading
    // ends there, so the second refnum keeps its 99.
    EXPECT_EQ(ReadFlatData(TDRVisaRefnum(nullptr), "00000004" "676F6E65" "0000000178", read, 2, GetNonSwappingEndianizer(), &used), kNotFoundErr);
    EXPECT_EQ(used, 8);
    EXPECT_EQ(read[1], 99u);
    // Now the name is known and the bytes behind it fail. This too must end the loop before the
    // second refnum.
    m_services.unflattenErr = kCorruptErr;
    EXPECT_EQ(ReadFlatData(TDRUserDefinedTagFlattenRefnum("", ""), "0000000178" "ABCD" "0000000178" "ABCD", read, 2), kCorruptErr);
    EXPECT_EQ(read[1], 99u);
}

// A client must not turn a number into a session: a driver could use it as an address.
TEST_F(TDSessionRefnum, TakesNumbersForSessionsOnlyFromCompiledCode)
{
    const uint64_t number = 0x1122334455667788;
    uint32_t refnum = 5;
    const TDR td = TDRUserDefinedRefnum("", "");
    // Without the flag the number is refused and the refnum keeps its 5.
    EXPECT_EQ(GetuQ().CopyDataConvert(td, &number, &refnum, 0), kNotSupportedErr);
    EXPECT_EQ(refnum, 5u);
    // With kConvertTrusted the lower 32 bits, 0x55667788, reach the services as the session, and
    // the refnum becomes the 77 they return.
    EXPECT_EQ(GetuQ().CopyDataConvert(td, &number, &refnum, kConvertTrusted), kNoErr);
    EXPECT_EQ(m_services.session, 0x55667788u);
    EXPECT_EQ(refnum, 77u);
}

TEST(TDUserDefinedRefnum, KnowsInterfacesOfHardware)
{
    // The kind name must match exactly here, in length and in case, although comparing two refnums
    // ignores the case of kind names.
    EXPECT_TRUE(TDRUserDefinedRefnum("FPGA Interface Dynamic", "").IsFPGAInterfaceType());
    EXPECT_FALSE(TDRUserDefinedRefnum("FPGA Interface Dynamic 2", "").IsFPGAInterfaceType());
    EXPECT_FALSE(TDRUserDefinedRefnum("fpga interface dynamic", "").IsFPGAInterfaceType());
}
