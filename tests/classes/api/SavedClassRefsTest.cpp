// What a unit's file says about the methods of classes that the unit calls.
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "links/SavedRecord.h"
#include "support/ClassFiles.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDFunction.h"

using namespace std::string_literals;
using Cache = UDClassAPILinkCache;

// One version of the record and what must be read from it. The bytes after the name differ from
// version to version, so each case gives them in full; the fields after them hold the expected
// result.
struct SavedCase {
    const char* name;
    uint32_t version;
    std::string bytes;  // what follows the name, in 32-bit words where it is aligned
    LibVersion library;
    bool mayAccess;
    int callParentNodes;
};
class SavedClassRef : public LinkGraphTest, public testing::WithParamInterface<SavedCase> {
    AlignedTypes m_types;
};

TEST_P(SavedClassRef, SaysWhatItsVersionKnows)
{
    const SavedCase& c = GetParam();
    Record record(c.version);
    record.Name("Shape.cls:\1\7Draw.kq");
    // Later versions have one more word between the name and the aligned bytes. The versions given
    // as numbers in the table are all lower, so only the case with kToday can take this branch.
    if (c.version > 0x08602031)
        record.writer.WriteU32(0);
    record.writer.Align(4);
    record.writer.WriteBytes(c.bytes.data(), int32_t(c.bytes.size()));
    record.writer.WriteU32(0);  // no type
    UDClassKQAPISaveInfo info(KQToUDClassAPILinkRef::kType);
    ASSERT_EQ(record.Read(&info), kNoErr);
    EXPECT_EQ(info.name.GetLastPart(), "\1\7Draw.kq");
    EXPECT_EQ(info.cache.version, c.library);
    EXPECT_EQ(info.cache.linkState, Cache::kLinkIsInternal);
    EXPECT_EQ(info.cache.mayAccess, c.mayAccess);
    EXPECT_EQ(info.cache.callParentNodes, c.callParentNodes);
    EXPECT_FALSE(info.cache.functionType);
}

static const LibVersion kBuild5{0xFFFF, 0xFFFF, 0xFFFF, 5}, kOf1234{1, 2, 3, 4};
// The s suffix keeps the zero bytes: plain literals would end before their first byte. The bytes 0
// 1 0 2 0 3 0 4 give 1.2.3.4. Up to 0x08104006 there is no byte for the access, and mayAccess has
// to be true; in 0x08104007 the byte is there, and its 0 makes it false.
INSTANTIATE_TEST_SUITE_P(Versions, SavedClassRef, testing::Values(
    SavedCase{"ShortVersion",   0x08002150, "\0\1\0\5\0\0\0\7\1"s,         kBuild5, true,  0},
    SavedCase{"UnusedWord",     0x08006016, "\0\1\0\2\0\3\0\4\0\0\0\7\1"s, kOf1234, true,  0},
    SavedCase{"WithoutAccess",  0x08104006, "\0\1\0\2\0\3\0\4\1"s,         kOf1234, true,  0},
    SavedCase{"WithAccess",     0x08104007, "\0\1\0\2\0\3\0\4\1\0"s,       kOf1234, false, 0},
    SavedCase{"CallsParent",    kToday,     "\0\1\0\2\0\3\0\4\1\1\2"s,     kOf1234, true,  2}),
    [](const auto& info) { return info.param.name; });

struct SavedClassRefType : LinkGraphTest {
    // Takes the type's size apart from its bytes, so that a test can announce more than there is.
    // The 11 bytes before the size are eight of the version and three single ones, as in the case
    // CallsParent.
    MgErr Read(uint32_t size, const std::string& type, UDClassKQAPISaveInfo* info)
    {
        Record record(kToday);
        record.Name("Shape.cls:\1\7Draw.kq").writer.WriteU32(0);
        record.writer.Align(4);
        record.writer.WriteBytes("\0\1\0\0\0\0\0\0\1\1\0", 11);
        record.writer.WriteU32(size);
        record.writer.WriteBytes(type.data(), int32_t(type.size()));
        return record.Read(info);
    }
    AlignedTypes m_types;
};

TEST_F(SavedClassRefType, IsThereInFull)
{
    TDWFunction pane(nullptr);
    ASSERT_EQ(pane.AppendEltTD(GetiL()), kNoErr);
    ASSERT_EQ(pane.AppendTerminalFlags(kTerminalDynamicDispatch), kNoErr);
    const TDR type = pane.CheckIn();
    const std::string flat = FlatBytes([&](JQDataWriter& writer) { writer.WriteTD(type); });
    UDClassKQAPISaveInfo info(KQToUDClassAPILinkRef::kType);
    ASSERT_EQ(Read(uint32_t(flat.size()), flat, &info), kNoErr);
    EXPECT_EQ(info.cache.functionType, type);

    // One byte more than there is, a size that would be negative as int32_t, and the largest one.
    for (const uint32_t size : {uint32_t(flat.size()) + 1, 0x80000000u, 0xFFFFFFFFu})
        EXPECT_EQ(Read(size, flat, &info), kCorruptErr) << size;
    EXPECT_NE(Read(3, flat.substr(0, 3), &info), kNoErr) << "half of a type was accepted";
}
