/*
 * Exercises refnum descriptors from their registration by kind through saving, comparison and the
 * conversion of their data. The simple kinds come from one macro list and run through the same
 * checks, while NamedRefnum adds the two sorts that need help from outside: tags and sessions.
 * Services supplies that help and has to be alive while such a refnum is converted or measured.
 * Several tests pair a result with the report it causes, so the order of the calls and of
 * lines.Take() matters.
 */
#include "types/kinds/refnums/TDRefnum.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/VisitedKind.h"
#include <gmock/gmock.h>

namespace {
// A refnum that is saved by its object's name, or one of a session.
class NamedRefnum : public TDRefnumImp {
public:
    // Both sorts have the user-defined kind. The flag alone decides whether the refnum calls
    // itself a tag or a user-defined reference.
    explicit NamedRefnum(bool isTag = true) : TDRefnumImp(new TDBasicDAZuImp(kRefUserDefined)), m_isTag(isTag) {}
    // Passes the flag on, as the default argument would turn a new instance of a session refnum
    // into a tag.
    TDImpPtr NewInstance() const override { return new NamedRefnum(m_isTag); }
    bool IsRCRefnum() const override { return true; }
    bool IsRefnumTag() const override { return m_isTag; }
    bool IsUserDefinedRef() const override { return !m_isTag; }

private:
    bool m_isTag;
};

// Registers itself as both managers on construction and withdraws with null on destruction, so no
// pointer to a dead object stays behind. Two of these must not overlap: the end of one would
// remove the other. Its answers are simple numbers that can be recognized in a result.
struct Services : IReferenceManagerForTDCore, IObjectManagerForTDCore {
    Services() { SetReferenceManagerForTDCore(this), SetObjectManagerForTDCore(this); }
    ~Services() { SetReferenceManagerForTDCore(nullptr), SetObjectManagerForTDCore(nullptr); }
    int32_t ResourceObjNameLength(const void*) override { return 3; }
    // Stores the declared size where the string belongs, which lets a test see the size it was
    // called with by passing a plain integer as the destination.
    MgErr CopyRsrcObjNameToStr(const void*, void* string, int32_t declaredSize) override
    {
        *static_cast<int32_t*>(string) = declaredSize;
        return kNoErr;
    }
    void FlattenRsrcObjName(const void*, JQDataWriter*) override {}
    // Adding 1 tells a converted refnum from one that was merely copied: 5 becomes session 6.
    MgErr GMCookieToSesn(const void* refnum, uint32_t* session, int32_t) override
    {
        *session = *static_cast<const uint32_t*>(refnum) + 1;
        return kNoErr;
    }
    int32_t GMFlatRefnumDataSizeFlatten(const TDR&, const void*, int32_t, DSHeader*, JQDataWriter*, int32_t) override { return 0; }
    bool OMIsParent(const TDROMId&, const TDROMId&) override { return false; }
    TDROMId OMGetFirstParent(const TDROMId&) override { return TDROMId(); }
};
}  // namespace

TEST(TDSimpleRefnum, EachKindHasItsClass)
{
    const StartedTypes types;
    // The macro makes a row out of a name in the list. TCPNetConn, for example, gives the text
    // "TCPNetConnRefnum", a TDRTCPNetConnRefnum named "a" and the number kRefTCPNetConn. A kind
    // added to the list is thereby tested without a change here.
    const struct {
        const char* kind;
        TDRRefnum td;
        int16_t number;
    } cases[] = {
#define TD_CASE(name, isKind) {#name "Refnum", TDR##name##Refnum("a"), kRef##name},
        TD_SIMPLE_REFNUMS(TD_CASE)
#undef TD_CASE
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        EXPECT_EQ(VisitedKind::Of(c.td.CloneOrCheckOut()), c.kind + std::string(" writable"));
        EXPECT_EQ(c.td.GetDAZuKind(), c.number);
        // Eight bytes in all: the length 0008, the byte 0x40 that accompanies a name, the type
        // code 0x70, the kind in two bytes, and the name as its length 1 and one letter. The
        // kind's high byte is fixed at 0, so this layout holds for numbers below 256.
        const char record[] = {0, 8, 0x40, 0x70, 0, char(c.number), 1, 'a'};
        EXPECT_EQ(FlatRecord(c.td), DigitsOf(record, sizeof record));
        EXPECT_EQ(ReadRecord(DigitsOf(record, sizeof record)), c.td);

        // Built from the kind's id alone, TDWRefnum has to choose the right class itself. After
        // the same name is set, checking it in must give an equal descriptor.
        TDWRefnum made(c.td.GetDAZu());
        EXPECT_EQ(made.SetName("a"), kNoErr);
        EXPECT_EQ(made.CheckIn(), c.td);
    }
    // A refnum of another kind converts to null instead of being taken for a TCP one.
    EXPECT_FALSE(TDRTCPNetConnRefnum(TDRUDPNetConnRefnum(nullptr)));
}

TEST(TDRefnum, RefusesUnknownKinds)
{
    const StartedTypes types;
    DebugLines lines;
    // The last two bytes are the kind: 40, -1 and 22. The record with 22 is last because its
    // report is the one compared.
    for (const char* record : {"000600700028", "00060070FFFF", "000600700016"})
        EXPECT_FALSE(ReadRecord(record)) << record;
    EXPECT_EQ(lines.Take().back(), (DebugLine{kDWarnInternal, "ConstructEltTD(): refnum kind 22 is invalid."}));
    // Here the id exists but its kind, number 35, has no refnum class, which is reported. A null
    // id, further down, simply gives a null refnum.
    EXPECT_FALSE(TDWRefnum(TDOMIdImpPtr(new TDBasicDAZuImp(kRefNone))));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "TDWRefnum(): for dazu kind 35 is unimplemented"}}));
    EXPECT_FALSE(TDRRefnum(TDROMId()));
}

TEST(RefnumKinds, LastRegistrationCounts)
{
    DebugLines lines;
    // The table outlives a test, so entries of earlier tests would add reports of a second
    // registration.
    ClearRefnumFactories();
    TDMenuRefnumFactory other;
    // Number 5 is kRefTCPNetConn. The second registration replaces the first and is reported,
    // whereas 40 is rejected as out of range.
    RegisterRefnumFactory(5, &gTCPNetConnRefnumFactory);
    RegisterRefnumFactory(5, &other);
    RegisterRefnumFactory(40, &other);
    EXPECT_EQ(RefnumFactoryOf(kRefTCPNetConn), &other);
    // The first registration of 39 is silent and the second is reported, so the four expected
    // lines are two for each table.
    RegisterDAZuFactory(RefnumKind(39), &gBasicDAZuFactory);
    RegisterDAZuFactory(RefnumKind(39), &gBasicDAZuFactory);
    RegisterDAZuFactory(RefnumKind(-1), &gBasicDAZuFactory);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Reregistering a refnum factory"},
                                                    {kDWarn, "Registering an invalid refnum factory"},
                                                    {kDWarn, "Reregistering a DAZu factory"},
                                                    {kDWarn, "Registering an invalid DAZu factory"}}));
    // Needed before the end of the test, as the table still holds the address of the local
    // factory.
    ClearRefnumFactories();
}

TEST(TDRefnum, KeepsItsKind)
{
    DebugLines lines;
    TDWRefnum td(TDWMenuRefnum(nullptr));
    // A refnum keeps its class for life, so an id of another kind is refused and the old one stays
    // in place.
    EXPECT_EQ(td.SetDAZu(TDRBasicDAZu(kRefDevice)), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Can't replace an DAZu with one of a different refnum kind."}}));
    EXPECT_EQ(td.GetDAZu().GetKind(), kRefMenu);

    const TDRBasicDAZu shared(kRefMenu);
    // An id of the same kind is accepted, but the writable refnum gets its own copy. The shared
    // object must stay unchanged when the refnum's id is edited, and asking twice gives that same
    // copy.
    EXPECT_EQ(td.SetDAZu(shared), kNoErr);
    const TDWOMId own = td.GetDAZu();
    EXPECT_TRUE(own.IsValid());
    EXPECT_NE(own.GetDAZuImpPtr(), shared.GetDAZuImpPtr());
    EXPECT_EQ(td.GetDAZu().GetDAZuImpPtr(), own.GetDAZuImpPtr());
    EXPECT_EQ(TDWRefnum().SetDAZu(shared), kFailureErr);
    EXPECT_EQ(TDRRefnum().GetDAZuKind(), kRefNone);
}

TEST(TDRefnum, ReadsItsData)
{
    const TDR td = TDRTCPNetConnRefnum(nullptr);
    const uint32_t data[] = {1, 0x80000002, 3};
    // A refnum takes four bytes. The swapping endianizer turns 00000001 into 01000000.
    EXPECT_EQ(FlatData(td, data, 3), "000000018000000200000003");
    EXPECT_EQ(FlatData(td, data, 1, kThisVersion, GetSwappingEndianizer()), "01000000");
    const struct {
        uint32_t version;
        std::vector<uint32_t> values;
    } cases[] = {{0x06001FFF, {0, 0, 0}}, {0x06002000, {1, 0x80000002, 3}}};
    // For a version before 0x06002000 the values are dropped and read as 0, overwriting the 7s.
    // The 12 bytes are consumed all the same, so whatever follows in the stream is still found.
    for (const auto& c : cases) {
        std::vector<uint32_t> read(3, 7);
        int32_t used = 0;
        EXPECT_EQ(ReadFlatData(td, "000000018000000200000003", read.data(), 3, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(read, c.values);
        EXPECT_EQ(used, 12);
    }
    uint32_t read[] = {7, 7};
    DebugLines lines;
    // Four bytes can't fill two refnums. The first one is kept, and the second is set to 0 rather
    // than left at 7.
    EXPECT_EQ(ReadFlatData(td, "00000001", read, 2), kCorruptErr);
    EXPECT_THAT(read, testing::ElementsAre(1, 0));
}

TEST(TDRefnum, GenericOnesStandForAll)
{
    const TDR any = TDRGenericRefnum(nullptr), tcp = TDRTCPNetConnRefnum(nullptr), udp = TDRUDPNetConnRefnum(nullptr),
              named(TDImpPtr(new NamedRefnum));
    // The members are references, yet rows may hold temporaries: brace initialization extends
    // their life to that of the array.
    const struct {
        const TDR& a;
        const TDR& b;
        uint32_t differences;
    } cases[] = {
        {tcp, TDRTCPNetConnRefnum("b"), 0}, {any, tcp, 1},           {tcp, any, 1},    {tcp, udp, 0x4000},
        {tcp, GetStringTD(), kDiffType},    {named, GetStringTD(), 0x10}, {named, any, 0x4000},
    };
    // Names don't count, as the first row gives 0. A generic refnum differs from a TCP one by 1 in
    // both directions, but from the user-defined one by 0x4000, like two unrelated kinds. The tag
    // differs from a string by 0x10, where a TCP refnum has another type altogether. A failure
    // prints the index of the row.
    for (const auto& c : cases)
        EXPECT_EQ(c.a.CmpTD(c.b, 0), c.differences) << &c - cases;
    EXPECT_LT(any.CompareForSorting(tcp), 0);
}

TEST(TDRefnum, ConvertsWithinItsKind)
{
    const Services services;
    const TDR any = TDRGenericRefnum(nullptr), tcp = TDRTCPNetConnRefnum(nullptr), session(TDImpPtr(new NamedRefnum(false)));
    // The direction matters: a generic refnum may become a TCP one, but not the reverse. An
    // ordinary refnum goes into a 32-bit integer as it is, while a session is first exchanged for
    // its number and needs eight bytes or a pointer.
    const struct {
        const TDR& from;
        const TDR& to;
        uint64_t value;    // the first 8 bytes afterwards; they are 7 before
        const char* told;  // the report if the conversion is refused
    } cases[] = {
        {any, tcp, 0x0000000500000007, nullptr},
        {tcp, TDRTCPNetConnRefnum("b"), 0x0000000500000007, nullptr},
        {tcp, any, 7, "CopyDataConvert refkind=0x00000000, refkindSrc=0x00000005"},
        {any, session, 7, "CopyDataConvert tcDst=0x70, tcSrc=0x70"},
        {tcp, GetiL(), 0x0000000500000007, nullptr},
        {session, GetiL(), 7, "CopyDataConvert tcDst=0x3, tcSrc=0x70"},
        {tcp, GetuQ(), 7, "CopyDataConvert tcDst=0x8, tcSrc=0x70"},
        {session, GetuQ(), 6, nullptr},
        {session, TDRPtr(nullptr), 0x0000000600000007, nullptr},
        {tcp, GetBoolTD(), 7, "CopyDataConvert refkind=0x00000000, refkindSrc=0x00000005"},
        {any, GetBoolTD(), 7, "CopyDataConvert tcDst=0x00000021, tcSrc=0x00000070"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DebugLines lines;
        const uint32_t source = 5;
        // The upper half of this number comes first in memory. Four bytes of 5 thus turn 7 into
        // 0x0000000500000007, and the eight bytes of session 6 replace it whole. A refused
        // conversion leaves 7.
        uint64_t destination = 7;
        EXPECT_EQ(c.from.CopyDataConvert(c.to, &source, &destination, 0), c.told ? kArgErr : kNoErr);
        EXPECT_EQ(destination, c.value);
        const std::vector<DebugLine> told = lines.Take();
        EXPECT_EQ(told.empty() ? "" : told[0].text, c.told ? c.told : "");
    }
}

TEST(TDRefnum, TagsConvertToTheirName)
{
    const Services services;
    const TDR named(TDImpPtr(new NamedRefnum));
    const uint32_t source = 5;
    int32_t size = 0;
    // The integer takes the place of the string, and Services stores the declared size 9 in it.
    EXPECT_EQ(named.CopyDataConvert(TDRString(nullptr, 9), &source, &size, 0), kNoErr);
    EXPECT_EQ(size, 9);
    // Four bytes of length plus the three of the name make 7. Without data the name counts as
    // empty, which leaves the 4.
    EXPECT_EQ(named.FlatDataSize(nullptr, &source), 7);
    EXPECT_EQ(named.FlatDataSize(nullptr, nullptr), 4);
    EXPECT_FALSE(named.IsFlatDataFixedSize());
}
