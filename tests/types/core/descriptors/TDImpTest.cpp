/*
 * Checks what descriptors have in common, using the simple TestLeaf kind: hash, equality, cloning,
 * labels, the ephemeral mark, alignment, and copying and flattening of data. CheckedIn turns a
 * writable descriptor into a shared one, and CloneOrCheckOut leads back to a writable one.
 * DebugLines collects the warnings that some calls write, so tests can compare them as well.
 */
#include "support/DebugLines.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TestKinds.h"
#include <gtest/gtest.h>

static std::string Name(const TDImp& td)
{
    // GetName leaves the string alone if there is no label, so "?" means unlabelled.
    std::string text = "?";
    EXPECT_EQ(td.GetName(text), kNoErr);
    return text;
}

TEST(TDImp, HashAddsFlagsAndSquareOfCode)
{
    const TDImpPtr td = new TestLeaf(3);
    // The square of code 3 is 9, and the mark bit adds 8. Checking in must not change the sum.
    EXPECT_EQ(td->GetHashValue(), 9u);
    td->SetMarkBit(true);
    EXPECT_EQ(td->GetHashValue(), 17u);
    EXPECT_EQ(CheckedIn(td)->GetHashValue(), 17u);
}

// A part of a writable descriptor may change without its notice. So its hash must not be remembered.
TEST(TDImp, WritableHashIsComputedAnew)
{
    const TDImpPtr leaf = new TestLeaf(3);
    class Wrapper : public TestLeaf {
    public:
        explicit Wrapper(TDImpPtr inner) : TestLeaf(kTCArray), m_inner(std::move(inner)) {}
        // Makes the hash depend on a second descriptor, which can change without this one being
        // told.
        uint32_t ComputeHashValue() const override { return TestLeaf::ComputeHashValue() + m_inner->GetHashValue(); }
        TDImpPtr m_inner;
    };
    const TDImpPtr a = new Wrapper(leaf), b = new Wrapper(new TestLeaf(3));
    // Both hashes are asked for before the change. If they were remembered, the comparison after
    // it would still find them equal.
    EXPECT_EQ(a->GetHashValue(), b->GetHashValue());
    leaf->SetMarkBit(true);
    EXPECT_NE(a->GetHashValue(), b->GetHashValue());
    leaf->SetMarkBit(false);
    EXPECT_TRUE(a->IsSameAs(*b));
}

TEST(TDImp, SameContentIsSame)
{
    const TDImpPtr td = new TestLeaf(3), other = new TestLeaf(3);
    EXPECT_TRUE(td->IsSameAs(*other));
    // Being checked in is not part of the content.
    EXPECT_TRUE(td->IsSameAs(*CheckedIn(other)));
    EXPECT_FALSE(td->IsSameAs(TestLeaf(4)));

    other->SetMarkBit(true);
    EXPECT_FALSE(td->IsSameAs(*other));
    other->SetMarkBit(false);
    ASSERT_EQ(other->SetName("a"), kNoErr);
    // A label counts against no label as well as against a different one.
    EXPECT_FALSE(td->IsSameAs(*other));
    ASSERT_EQ(td->SetName("b"), kNoErr);
    EXPECT_FALSE(td->IsSameAs(*other));
    ASSERT_EQ(td->SetName("a"), kNoErr);
    EXPECT_TRUE(td->IsSameAs(*other));
    other->SetTypedefAttr(new TDTypedefImp(0));
    EXPECT_FALSE(td->IsSameAs(*other));
}

TEST(TDImp, CloneIsWritableAndOwnsItsLabel)
{
    const TDImpPtr td = new TestLeaf(3);
    ASSERT_EQ(td->SetName("gain"), kNoErr);
    td->SetMarkBit(true);
    const TDImpPtr shared = CheckedIn(td);
    ASSERT_TRUE(shared->IsCheckedIn());

    const TDImpPtr clone = shared->CloneOrCheckOut();
    EXPECT_FALSE(clone->IsCheckedIn());
    // The clone has the same content, but its label must be a separate object. Otherwise renaming
    // the clone would also rename the shared descriptor.
    EXPECT_TRUE(clone->IsSameAs(*shared));
    EXPECT_FALSE(clone->GetNameAttr() == shared->GetNameAttr());
    ASSERT_EQ(clone->SetName("offset"), kNoErr);
    EXPECT_EQ(Name(*shared), "gain");
}

TEST(TDImp, LabelsComeFromAnyText)
{
    const TDImpPtr td = new TestLeaf(3);
    // Without a label, this gives an empty Pascal string, not a null pointer, so callers can read
    // the length byte.
    EXPECT_EQ(*td->GetName(), 0);
    EXPECT_EQ(Name(*td), "?");
    ASSERT_EQ(td->SetName(reinterpret_cast<ConstPStr>("\4gain")), kNoErr);
    EXPECT_EQ(Name(*td), "gain");
    ASSERT_EQ(td->SetName(std::string(300, 'x')), kNoErr);
    EXPECT_EQ(Name(*td), std::string(255, 'x'));
    // A null pointer and an empty text both remove the label.
    ASSERT_EQ(td->SetName(ConstPStr()), kNoErr);
    EXPECT_FALSE(td->HasName());
    ASSERT_EQ(td->SetName("a"), kNoErr);
    ASSERT_EQ(td->SetName(""), kNoErr);
    EXPECT_FALSE(td->HasName());
}

// Two descriptors may share a label. Renaming one of them must not change the other.
TEST(TDImp, NewLabelLeavesSharedOneAlone)
{
    const TDImpPtr a = new TestLeaf(3), b = new TestLeaf(3);
    ASSERT_EQ(a->SetName("gain"), kNoErr);
    // Both descriptors now hold the same label object, so SetName has to put a new one in place
    // instead of writing into it.
    b->SetNameAttr(a->GetNameAttr());
    ASSERT_EQ(b->SetName("offset"), kNoErr);
    EXPECT_EQ(Name(*a), "gain");
}

TEST(TDImp, EphemeralMark)
{
    DebugLines lines;
    const TDImpPtr td = new TestLeaf(3);
    // The answers depend on the calls before, so the order matters: the first EphemeralizeTD(1)
    // gives 0, the later one gives 4.
    EXPECT_EQ(td->EphemeralizeTD(1), 0);
    EXPECT_EQ(td->EphemeralizeTD(0), 0);
    EXPECT_EQ(td->EphemeralizeTD(1), 4);
    EXPECT_EQ(td->UnephemeralizeTD(1), 4);
    EXPECT_EQ(td->UnephemeralizeTD(0), 4);
    EXPECT_EQ(td->UnephemeralizeTD(1), 0);
    EXPECT_TRUE(lines.Take().empty());

    const TDImpPtr function = new TestLeaf(kTCFunction);
    function->SetFlag(kTDEphemeral, true);
    EXPECT_EQ(function->EphemeralizeTD(1), 0);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "EphemeralizeTD on functionCode?"}}));
    // On a function the mark stays set through all three calls, and only EphemeralizeTD writes a
    // warning.
    EXPECT_EQ(function->UnephemeralizeTD(1), 4);
    EXPECT_EQ(function->UnephemeralizeTD(0), 0);
    EXPECT_TRUE(function->HasFlag(kTDEphemeral));
}

TEST(TDImp, AlignsToItsSizeUpToTheLimit)
{
    struct Target : ITargetPlatformAlignment {
        int32_t GetCacheAlignment() const override { return 64; }
        // With a target, this value takes the place of the limit given to SetDSAlignment.
        int32_t GetAlignment() const override { return 4; }
        int32_t GetCurrentSpecialClusterRules() const override { return 0; }
        int32_t GetPtrSize() const override { return 4; }
        QuadChar GetCodeID() const override { return 0; }
        int32_t GetNumSize(TDTypeCode) const override { return 4; }
    } target;
    // The offset is rounded up to a multiple of the size or the limit, whichever is smaller. Size
    // 16 with limit 8 moves 9 to 16, and size 3 moves 13 to 15, so sizes need not be powers of
    // two. Size 0 moves nothing. With the target, the limit is 4, and 9 becomes 12.
    struct {
        int32_t size, limit, offset, expected;
        ITargetPlatformAlignment* target;
    } cases[] = {
        {4, 8, 13, 16, nullptr}, {4, 1, 13, 13, nullptr}, {16, 8, 9, 16, nullptr}, {16, 8, 16, 16, nullptr},
        {0, 8, 13, 13, nullptr}, {3, 8, 13, 15, nullptr}, {8, 8, 9, 12, &target},
    };
    for (const auto& c : cases) {
        // The limit is a global setting, not an argument of AlignDatum, so each case must set it
        // first. It stays changed after the test.
        SetDSAlignment(c.limit);
        EXPECT_EQ(TDR(new TestLeaf(3, c.size)).AlignDatum(c.offset, c.target), c.expected) << c.size << " " << c.limit;
    }
}

TEST(TDImp, CopiesNumbersOnly)
{
    DebugLines lines;
    const uint8_t source[] = "abcdefghijklmnop";
    struct {
        // Zero bytes marks a code that is not a number: the copy must fail and leave the
        // destination untouched.
        int32_t code, bytes;
    } cases[] = {{0x19, 4}, {0x01, 1}, {0x0D, 16}, {0x1E, 16}, {0x00, 0}, {0x1F, 0}, {0x50, 0}};
    for (const auto& c : cases) {
        uint8_t copy[17] = {};
        EXPECT_EQ(TestLeaf(c.code).CopyData(source, copy, 0, nullptr), c.bytes ? kNoErr : kArgErr);
        // The source has no zero among its 16 letters, so the first zero in the copy shows how
        // many bytes arrived. The 17th byte is there to be found after a full copy of 16.
        EXPECT_EQ(std::string(copy, copy + 17).find('\0'), size_t(c.bytes)) << c.code;
    }
    EXPECT_EQ(lines.Take().back(), (DebugLine{kDWarn, "CopyData bad type=0x00000050"}));
}

TEST(TDImp, DataTravelAsRawBytes)
{
    DebugLines lines;
    const TDR td(new TestLeaf(3, 3)), old(new TestLeaf(kTCBooleanU16, 2));
    uint8_t block[8] = {};
    MgErr err = kNoErr;
    {
        StaticOutputBuf buffer(block, sizeof(block));
        JQDataWriter writer(&buffer, 0, GetNonSwappingEndianizer());
        // Two elements of 3 bytes and then one of 2 fill the block of 8 exactly. The next write
        // has no room and must report 0 bytes.
        EXPECT_EQ(td.WriteData(&writer, "abcdef", 2, &err), 6);
        EXPECT_EQ(old.WriteData(&writer, "gh", 1, &err), 2);
        EXPECT_EQ(err, kNoErr);
        EXPECT_EQ(td.WriteData(&writer, "abc", 1, &err), 0);  // beyond the end of the buffer
        EXPECT_EQ(err, kCorruptErr);
        EXPECT_EQ(td.WriteData(&writer, nullptr, 1, &err), 0);
    }
    EXPECT_EQ(std::string(block, block + 8), "abcdefgh");
    EXPECT_EQ(lines.Take()[0], (DebugLine{kDWarn, "Can't flatten old style boolean."}));

    MemInputBuf buffer(block, sizeof(block));
    JQDataReader reader(&buffer, 0, nullptr, GetNonSwappingEndianizer(), 0);
    uint8_t copy[6];
    // The failed write above left an error in err, so it is cleared before reading.
    err = kNoErr;
    EXPECT_EQ(td.ReadData(&reader, copy, 2, &err), 6);
    EXPECT_EQ(std::string(copy, copy + 6), "abcdef");
    // Old booleans cause a warning in both directions, yet their two bytes are still written and
    // read.
    EXPECT_EQ(old.ReadData(&reader, copy, 1, &err), 2);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Can't unflatten old style boolean."}}));
}
