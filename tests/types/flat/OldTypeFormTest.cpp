#include "types/flat/OldTypeForm.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/FlatBytes.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/texts/TDString.h"

namespace {
struct OldStream {
    explicit OldStream(const char* digits, uint32_t version = 0x08002000, const Endianizer* order = GetNonSwappingEndianizer())
        : bytes(BytesOf(digits)), buffer(bytes.data(), bytes.size()), reader(&buffer, version, nullptr, order, 0)
    {
    }
    StartedTypes types;
    DebugLines lines;
    std::string bytes;
    MemInputBuf buffer;
    JQDataReader reader;
};
}  // namespace

TEST(OldTypeForm, EndsWithTheRecord)
{
    OldStream stream("0004 0000 002A");
    EXPECT_EQ(DoReadOldTD(&stream.reader), GetVoidTD());
    EXPECT_EQ(stream.reader.ReadU16(), 42);
}

TEST(OldTypeForm, IsOfTheStreamsVersion)
{
    OldStream stream("000A 0050 0001 0004 0030", 0x04502004);
    EXPECT_EQ(DoReadOldTD(&stream.reader), TDR(TDRCluster(TDWCluster(nullptr) << GetStringTD())));
}

struct OldFormErrorCase {
    const char* name;
    const char* bytes;
    MgErr err;
};
class OldTypeFormError : public testing::TestWithParam<OldFormErrorCase> {};

TEST_P(OldTypeFormError, StaysInTheReader)
{
    OldStream stream(GetParam().bytes);
    EXPECT_FALSE(DoReadOldTD(&stream.reader));
    EXPECT_EQ(stream.reader.GetError(), GetParam().err);
}

INSTANTIATE_TEST_SUITE_P(Records, OldTypeFormError, testing::Values(
    OldFormErrorCase{"TooShort", "0002 0003", kCorruptErr},
    OldFormErrorCase{"UnknownType", "0004 0065", kCorruptErr},
    OldFormErrorCase{"BadPart", "000A 0050 0001 0005 0003", kCorruptErr}),
    [](const auto& info) { return info.param.name; });

TEST(OldTypeForm, HasOneByteOrder)
{
    OldStream stream("0400 0000 2A00", 0x08002000, GetSwappingEndianizer());
    EXPECT_FALSE(DoReadOldTD(&stream.reader));
    EXPECT_EQ(stream.reader.GetError(), kNotSupportedErr);
}

TEST(OldTypeForm, KeepsTheReadersFirstError)
{
    OldStream stream("0002");
    stream.reader.SetError(5);
    EXPECT_FALSE(DoReadOldTD(&stream.reader));
    EXPECT_EQ(stream.reader.GetError(), 5);
}

TEST(OldTypeForm, IsWrittenForItsVersion)
{
    const StartedTypes types;
    const TDR td = TDR(TDRCluster(TDWCluster("c") << TDRString("s") << TDRTag(1, "t") << TDRBoolean("b") << TDRQueueRefnum(GetiL(), nullptr)));
    for (const uint32_t version : {0x04008000u, 0x06008000u, 0x07008000u, 0x08002126u, 0x08002183u}) {
        PreflightOutputBuf counter;
        JQDataWriter measuring(&counter, version, GetNonSwappingEndianizer());
        const uint32_t size = DoWriteOldTD(&measuring, td);
        EXPECT_EQ(counter.GetBytesWritten(), size);

        HandleOutputBuf buffer(0);
        JQDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
        EXPECT_EQ(DoWriteOldTD(&writer, td), size);
        const UHandle flat = buffer.GetHandle(false);
        ASSERT_EQ(uint32_t(DSGetHandleSize(flat)), size);
        MemInputBuf input(*flat, size);
        JQDataReader reader(&input, version, nullptr, GetNonSwappingEndianizer(), 0);
        EXPECT_EQ(DoReadOldTD(&reader), td) << version;
    }
}

TEST(OldTypeForm, OfNoTypeIsAnError)
{
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, 0x08002000, GetNonSwappingEndianizer());
    EXPECT_EQ(DoWriteOldTD(&writer, TDR()), 0u);
    EXPECT_EQ(writer.GetError(), kArgErr);
}
