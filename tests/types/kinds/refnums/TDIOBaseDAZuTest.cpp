/*
 * Checks the common base of the ids of I/O sessions, which hold a class name and an optional tag
 * type. A small subclass makes the base usable, and the helpers give it a tag or turn it into
 * digits. The tests save ids for several versions, read them back, tell them apart and change the
 * data of a tag. A tag is referred to by its index in the list of types, so that list must be
 * filled before an id is read.
 */
#include "types/kinds/refnums/TDIOBaseDAZu.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/SomeVariant.h"

namespace {
// NewInstance passes on just the name and the kind. The tag of a clone has to be copied by the
// base class, which the test of CloneOrCheckOut relies on.
class Session : public TDIOBaseDAZuImp {
public:
    explicit Session(const char* className = nullptr, int16_t kind = kRefVisa) : TDIOBaseDAZuImp(RefnumKind(kind), className) {}
    TDOMIdImpPtr NewInstance() const override { return new Session(GetIOClassName(), GetKind()); }
    void Accept(ITDVisitor*) override {}
    bool IsUserDefinedDAZu() const override { return GetKind() == kRefUserDefinedTag; }
};

// The name is fixed, so two results of the same kind differ by their tag alone. The id isn't
// checked in and can still be changed.
TDRefPtr<Session> WithTag(const TDR& tag, int16_t kind = kRefVisa)
{
    TDRefPtr<Session> session(new Session("abc", kind));
    EXPECT_EQ(session->SetTagTD(tag.GetTDImpPtr()), kNoErr);
    return session;
}

// Returns the record of the OM id: the types that it refers to, and then its parts. The size is that of the parts.
std::string FlatDAZu(const TDOMIdImp& id, uint32_t version = kThisVersion)
{
    HandleOutputBuf buffer(0);
    TDDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
    EXPECT_EQ(id.FlattenDAZuForSaving(&writer), kNoErr);
    // The types that the id refers to are already in the buffer, so the parts begin here. Just the
    // bytes from this point on are returned.
    const uint32_t start = buffer.GetBytesWritten();
    int32_t size = 0;
    EXPECT_EQ(id.GetFlatSizeForSaving(&size, &writer), kNoErr);
    EXPECT_EQ(id.FlattenDAZuPartsForSaving(&writer), kNoErr);
    // The announced size must match the bytes really written.
    EXPECT_EQ(buffer.GetBytesWritten(), start + size);
    const UHandle flat = buffer.GetHandle(false);
    return DigitsOf(*flat + start, size);
}
}  // namespace

TEST(TDIOBaseDAZu, IsSavedWithNameAndTag)
{
    const TDR tag = TDRTag(12), userDefined = TDRUserDefinedTag(nullptr);
    // Names are padded to an even length: "ab" takes 02 61 62 00, while "abc" needs no padding.
    // The last rows stand on both sides of version limits: a user-defined tag is saved from
    // 0x08208004 to 0x08211FFF and again from 0x08502032, but not in between. At 0x08604013 a
    // plain tag leaves just the count 0000.
    const struct {
        TDRefPtr<Session> id;
        uint32_t version;
        const char* parts;
    } cases[] = {
        {new Session, kThisVersion, "000E" "0000" "0000"},
        {new Session("abc"), kThisVersion, "000E" "03616263" "0000"},
        {new Session("ab"), kThisVersion, "000E" "02616200" "0000"},
        {WithTag(tag), kThisVersion, "000E" "03616263" "0001" "0000"},
        {WithTag(tag), 0x08604013, "000E" "03616263" "0000"},
        {WithTag(tag, kRefUserDefinedTag), 0x08604013, "0015" "03616263" "0000"},
        {WithTag(userDefined, kRefUserDefinedTag), 0x08604013, "0015" "03616263" "0001" "0000"},
        {WithTag(userDefined, kRefUserDefinedTag), 0x08208003, "0015" "03616263"},
        {WithTag(userDefined, kRefUserDefinedTag), 0x08208004, "0015" "03616263" "0001" "0000"},
        {WithTag(userDefined, kRefUserDefinedTag), 0x08211FFF, "0015" "03616263" "0001" "0000"},
        {WithTag(userDefined, kRefUserDefinedTag), 0x08212000, "0015" "03616263"},
        {WithTag(userDefined, kRefUserDefinedTag), 0x08502031, "0015" "03616263"},
        {WithTag(userDefined, kRefUserDefinedTag), 0x08502032, "0015" "03616263" "0001" "0000"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FlatDAZu(*c.id, c.version), c.parts) << &c - cases;
}

TEST(TDIOBaseDAZu, IsReadBack)
{
    const StartedTypes types;
    const TDR tag = TDRTag(12);
    // Two records follow each other without their kind, because ConstructDAZu is called directly.
    // The first refers to type 0, and the second to type 7, which isn't in the list.
    const std::string bytes = BytesOf("03616263" "0001" "0000" "03616263" "0001" "0007");
    MemInputBuf buffer(bytes.data(), bytes.size());
    DebugLines lines;
    TDDataReader reader(&buffer, kThisVersion, nullptr, GetNonSwappingEndianizer(), 0);
    reader.AddType(tag.GetTDImpPtr());
    // Both ids use the same reader, so the first must consume exactly its own eight bytes for the
    // second to start at the right place.
    const TDRefPtr<Session> read(new Session), broken(new Session);
    EXPECT_EQ(read->ConstructDAZu(&reader), kNoErr);
    EXPECT_TRUE(read->IsSameAs(*WithTag(tag)));
    EXPECT_EQ(read->CheckIn(), WithTag(tag)->CheckIn());
    EXPECT_EQ(broken->ConstructDAZu(&reader), kFailureErr);
}

TEST(TDIOBaseDAZu, IsToldApartByNameAndTag)
{
    // INSTR and Instr are both listed because letter case counts here. Each id is compared with
    // itself and with the others, so the pointers are equal just on the diagonal.
    const TDOMIdImpPtr ids[] = {new Session, new Session("INSTR"), new Session("Instr"), WithTag(TDRTag(1)), WithTag(TDRTag(2))};
    for (const TDOMIdImpPtr& a : ids)
        for (const TDOMIdImpPtr& b : ids) {
            EXPECT_EQ(a->IsSameAs(*b), a == b);
            EXPECT_EQ(a->CheckIn() == b->CheckIn(), a == b);
            // The order must reverse when the sides are swapped, and the next line allows a tie
            // just for an id with itself.
            EXPECT_EQ(a->CompareForSorting(b.Get()) < 0, b->CompareForSorting(a.Get()) > 0);
            EXPECT_EQ(a->CompareForSorting(b.Get()) == 0, a == b);
        }
    EXPECT_TRUE(ids[4]->CloneOrCheckOut()->IsSameAs(*ids[4]));
}

TEST(TDIOBaseDAZu, ChangesNoSharedTag)
{
    const StartedTypes types;
    DebugLines lines;
    const SomeVariant data;
    // There is no tag to hold the data, so the call fails and also reports it.
    EXPECT_EQ(Session().SetTagTDUserData(data.v), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Setting TagTD UserData when there is no TagTD!"}}));

    const TDRTag tag(12);
    const TDRefPtr<Session> id = WithTag(tag);
    // The tag is shared with the variable above, so the id must take a copy before it stores the
    // data. Otherwise tag would show the data as well.
    EXPECT_EQ(id->SetTagTDUserData(data.v), kNoErr);
    EXPECT_EQ(JqVariantCompare(id->GetTagTDUserData(), data.v), 0);
    EXPECT_EQ(tag.GetUserData(), nullptr);
    // A null tag is refused, and the tag already set stays in place.
    EXPECT_EQ(id->SetTagTD(nullptr), kArgErr);
    EXPECT_TRUE(id->HasTagTD());
}
