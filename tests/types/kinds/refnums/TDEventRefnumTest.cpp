/*
 * Checks refnum types for automation, event registration, event callbacks and IVI sessions. The
 * helpers build types with the wanted content and check them in, and the tests compare them with
 * records written as hexadecimal digits. Two kinds of equality are kept apart: == looks at the
 * whole content, while CmpTD and Compare leave out details that don't matter to users of the type.
 * The last test nests ids inside each other to check that reading them stops at some depth.
 */
#include "types/kinds/refnums/TDEventRefnums.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/VisitedKind.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/SessionServices.h"
#include "types/kinds/refnums/TDIVIOMId.h"

namespace {
// Members are built in this order and destroyed in reverse, so the services are in place only
// while the types are started.
class TDEventRefnum : public testing::Test {
    StartedTypes m_types;
    SessionServices m_services;
};
// The bytes count up from 01 to 10, so the digits below show that each field is saved with its
// high byte first.
constexpr JQGuidType kGuid = {0x01020304, 0x0506, 0x0708, {9, 10, 11, 12, 13, 14, 15, 16}};
constexpr char kGuidDigits[] = "0102030405060708090A0B0C0D0E0F10";

// The content is filled in before CheckIn, because the result may be shared with equal types and
// mustn't change after that.
TDR Automation(int32_t key, const JQGuidType& guid, uint8_t numbersFlag = 0)
{
    TDWAutoRefnum refnum(TDImpPtr(new TDAutoRefnumImp));
    EXPECT_EQ(refnum.GetAutoDAZu().SetGUID(key, guid), kNoErr);
    refnum.GetAutoDAZu().Imp()->ChangeContent().numbersFlag = numbersFlag;
    return refnum.CheckIn();
}

// Adds the events in the given order, which is also the order in the record and for GetEventInfo.
// An empty list gives a registration without events.
TDR Registration(const std::vector<TDEventInfo>& events)
{
    TDWEventRegRefnum refnum(nullptr);
    for (const TDEventInfo& event : events)
        EXPECT_EQ(TDWEventRegDAZu(refnum.GetDAZu()).AddEvent(event), kNoErr);
    return refnum.CheckIn();
}
}  // namespace

TEST_F(TDEventRefnum, IsSavedSharedAndVisited)
{
    // The first word is the length in bytes. 001C is 28: four words, a key of four bytes and a
    // GUID of 16. The flag 5 goes into the high byte of 0501 and adds eight bytes, which makes 36,
    // or 0024.
    const struct {
        const char* kind;
        TDR td;
        std::string record;
    } cases[] = {
        {"AutoRefnum", TDR(TDImpPtr(new TDAutoRefnumImp)->CheckIn()), "00080070" "0007" "0000"},
        {"AutoRefnum", Automation(2, kGuid), std::string("001C0070" "0007" "0001" "00000002") + kGuidDigits},
        {"AutoRefnum", Automation(4, kGuid, 5), std::string("00240070" "0007" "0501" "00000004") + kGuidDigits + "FFFFFFFFFFFFFFFF"},
        {"EventRegRefnum", TDREventRegRefnum(nullptr), "000A0070" "0017" "00000000"},
        {"CallbackRefnum", TDR(TDImpPtr(new TDCallbackRefnumImp)->CheckIn()), "00180070" "001B" "0E4576656E742043616C6C6261636B00" "0000"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.record);
        EXPECT_EQ(FlatRecord(c.td), c.record);
        EXPECT_EQ(ReadRecord(c.record), c.td);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        EXPECT_EQ(c.td.CloneOrCheckOut().CheckIn(), c.td);
    }
}

TEST_F(TDEventRefnum, RegistrationsRefertoTheTypesOfTheirEvents)
{
    const TDR td = Registration({{1, 5, GetiL()}, {2, 6, GetiL()}});
    // The long type is written once, in front, and both events refer to it by the index 0000. The
    // length 001A is 26: ten bytes up to the count, then eight for each event.
    EXPECT_EQ(FlatRecord(td), "00050003" "00" "001A0070" "0017" "00000002" "0001" "00000005" "0000" "0002" "00000006" "0000");
    EXPECT_TRUE(TDREventRegDAZu(TDRRefnum(td).GetDAZu()).GetEventInfo(1).td == GetiL());
    // An index past the last event gives an empty event instead of an error.
    EXPECT_FALSE(TDREventRegDAZu(TDRRefnum(td).GetDAZu()).GetEventInfo(2).td);

    DebugLines lines;
    // The event refers to type 3, but the record brings no types. The next record claims FFFFFFFF
    // events and must be refused as well.
    EXPECT_FALSE(ReadRecord("001A0070" "0017" "00000001" "0001" "00000005" "0003"));
    EXPECT_FALSE(ReadRecord("001A0070" "0017" "FFFFFFFF" "0001"));
}

TEST_F(TDEventRefnum, ComparesWhatItsUsersSee)
{
    const TDR number = Registration({{1, 5, GetiL()}}), otherTag = Registration({{2, 5, GetiL()}}), otherCode = Registration({{1, 6, GetiL()}}),
              otherType = Registration({{1, 5, GetuL()}}), none = Registration({});
    // The tag makes two types different, yet CmpTD ignores it. Code, type and number of events do
    // matter to it, unless kCmpAnyObject is given.
    EXPECT_NE(number, otherTag);
    EXPECT_EQ(number.CmpTD(otherTag, 0), 0u);
    for (const TDR& other : {otherCode, otherType, none}) {
        EXPECT_EQ(number.CmpTD(other, 0), 0x40u);
        EXPECT_EQ(number.CmpTD(other, kCmpAnyObject), 0u);
        // Swapping the two sides must turn the order around, or sorting would depend on where it
        // started.
        EXPECT_EQ(number.CompareForSorting(other) < 0, other.CompareForSorting(number) > 0);
    }
}

// This engine doesn't know the classes behind such refnums, so it treats them as equal.
TEST_F(TDEventRefnum, AnyTwoAutomationRefnumsAreEqual)
{
    const TDR a = Automation(1, kGuid), b = Automation(2, kGuid);
    EXPECT_NE(a, b);
    EXPECT_EQ(a.CmpTD(b, 0), 0u);
    // A key of 1 with a null GUID is what a new refnum has, so both are the same type. A key of 2
    // isn't, and 3 is refused.
    EXPECT_EQ(Automation(1, gNullJQGuid), TDR(TDImpPtr(new TDAutoRefnumImp)->CheckIn()));
    EXPECT_NE(Automation(2, gNullJQGuid), Automation(1, gNullJQGuid));
    EXPECT_EQ(TDWAutoDAZu(TDOMIdImpPtr(new TDAutoDAZuImp)).SetGUID(3, kGuid), kArgErr);
    EXPECT_EQ(TDRAutoRefnum(Automation(1, kGuid, 7)).GetAutoField(), 7);
    const TDR null = Automation(1, gNullJQGuid), second = Automation(2, gNullJQGuid);
    // The flag outranks the rest: the type with 7 comes last although its GUID would put it first.
    // With equal flags and keys the larger GUID comes first, and with equal GUIDs the smaller key.
    EXPECT_LT(a.CompareForSorting(null), 0) << "GUIDs must be sorted in descending order";
    EXPECT_LT(null.CompareForSorting(second), 0);
    EXPECT_LT(second.CompareForSorting(Automation(1, kGuid, 7)), 0);
}

// Returns the record of an IVI session's OM id that is nested so many times.
static std::string Nested(int32_t levels)
{
    // Each round opens a session with one part of code 7 and leaves the id of that part to the
    // next round. The final piece has no parts and closes the chain.
    std::string digits;
    for (int32_t i = 0; i < levels; i++)
        digits += "000F" "03495649" "0000" "0001" "0007";
    return digits + "000F" "03495649" "0000" "0000";
}

// The bytes are gone when this returns, so the id must not point into them. A record that can't be
// read gives an empty id.
static TDRIVIOMId ReadEventId(const std::string& digits)
{
    const std::string bytes = BytesOf(digits.c_str());
    MemInputBuf buffer(bytes.data(), bytes.size());
    TDDataReader reader(&buffer, kThisVersion, nullptr, GetNonSwappingEndianizer(), 0);
    return TDRIVIOMId(ConstructEltDAZu(&reader));
}

TEST_F(TDEventRefnum, ClassesOfIVISessionsHaveParts)
{
    DebugLines lines;
    const TDRIVIOMId id = ReadEventId(Nested(1));
    ASSERT_EQ(id.GetNumSubTypes(), 1u);
    EXPECT_EQ(id.GetSubType(0).code, 7);
    EXPECT_EQ(id.GetSubType(0).id.GetKind(), kRefIVI);
    EXPECT_FALSE(id.GetSubType(1).id);
    EXPECT_EQ(id.GetDAZuImpPtr()->CheckIn(), ReadEventId(Nested(1)).GetDAZuImpPtr()->CheckIn());
    // IsSameAs sees the missing part, but Compare on the next line takes both ids as equal.
    EXPECT_FALSE(id.GetDAZuImpPtr()->IsSameAs(*ReadEventId(Nested(0)).GetDAZuImpPtr()));
    EXPECT_EQ(id.Compare(ReadEventId(Nested(0))), 0u);

    HandleOutputBuf buffer(0);
    TDDataWriter writer(&buffer, kThisVersion, GetNonSwappingEndianizer());
    int32_t size = 0;
    EXPECT_EQ(id.GetDAZuImpPtr()->GetFlatSizeForSaving(&size, &writer), kNoErr);
    EXPECT_EQ(id.GetDAZuImpPtr()->FlattenDAZuPartsForSaving(&writer), kNoErr);
    const UHandle flat = buffer.GetHandle(false);
    EXPECT_EQ(DigitsOf(*flat, DSGetHandleSize(flat)), Nested(1));
    EXPECT_EQ(uint32_t(size), DSGetHandleSize(flat));

    // A moderate depth must work, while an extreme one must be refused before the recursion uses
    // up the stack.
    EXPECT_TRUE(ReadEventId(Nested(90)));
    EXPECT_FALSE(ReadEventId(Nested(10000)));
}
