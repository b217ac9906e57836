/*
 * Checks the byte form of booleans, type descriptors and data in streams, and how it depends on
 * the version. Input turns digits into a reader and Written collects what a writer produces, so
 * both directions can be compared with the same digits. Descriptors travel as small lists, as
 * indices into a shared list, or through hooks for old versions. The rest concerns errors, which
 * stay set once they occur, nesting, and temporary versions.
 */
#include "support/DebugLines.h"
#include "types/core/saved/FlatBytes.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDCluster.h"
#include <gtest/gtest.h>

static constexpr uint32_t kNow = 0x10008000;

namespace {
// Reads handmade bytes.
struct Input {
    explicit Input(const char* digits, JQDataOptions dataOptions = JQDataOptions(kNow))
        : bytes(BytesOf(digits)), buffer(bytes.data(), bytes.size()), options(std::move(dataOptions)),
          reader(&options, &buffer, GetNonSwappingEndianizer(), 0)
    {
    }
    // The order of these members matters: buffer refers to bytes, and reader to options and
    // buffer. Members are made from top to bottom, so what is referred to must stand above what
    // uses it. A copy would have a reader that still points into the first object.
    std::string bytes;
    MemInputBuf buffer;
    JQDataOptions options;
    JQDataReader reader;
};

// Contains a datum of its own type, as a variant may.
class Nest : public TestLeaf {
public:
    Nest() : TestLeaf(kTCJqVariant) {}
    void ReadDatum(JQDataReader* reader, void* datum) const override
    {
        // The datum serves as a counter of the levels entered.
        ++*static_cast<int32_t*>(datum);
        // Consumes no bytes before it calls itself through the reader, so the end of the input
        // can't stop it. Only the reader's own limit does.
        reader->ReadData(TDR(this), datum, 1);
    }
};
}  // namespace

template <class Write> static std::string Written(uint32_t version, Write write)
{
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
    write(writer);
    const UHandle flat = buffer.GetHandle(false);
    return DigitsOf(*flat, DSGetHandleSize(flat));
}

TEST(JQDataStream, BooleansOnceTook16Bits)
{
    // Up to 0x04502003 a boolean is written as 8000 or 0000, so the 7 is reduced to true. From
    // 0x04502004 on it's one byte that keeps its value, 07.
    const auto writeBoth = [](JQDataWriter& writer) { writer.WriteBool(7), writer.WriteBool(0); };
    EXPECT_EQ(Written(0x04502003, writeBoth), "80000000");
    EXPECT_EQ(Written(0x04502004, writeBoth), "0700");
    // In the old form only the top bit counts: 8000 is true, while 7FFF is false although it isn't
    // zero.
    Input old("8000 7FFF", JQDataOptions(0x04502003)), now("07 00", JQDataOptions(0x04502004));
    EXPECT_EQ(old.reader.ReadBool(), 1);
    EXPECT_EQ(old.reader.ReadBool(), 0);
    EXPECT_EQ(now.reader.ReadBool(), 7);
}

TEST(JQDataStream, DescriptorsTravelAsListsOfOne)
{
    const StartedTypes types;
    const TDRCluster type(TDWCluster(nullptr) << GetiB());
    // Two types follow the count: an entry of 5 bytes for the number, and one of 8 for the
    // cluster, whose field refers to index 0. At the end, 0001 0001 names one type, at index 1.
    // Together these are 4 + 5 + 8 + 4 = 21 bytes.
    const char* const digits = "00000002" "0005000100" "0008005000010000" "00010001";
    EXPECT_EQ(Written(kNow, [&](JQDataWriter& writer) { EXPECT_EQ(writer.WriteTD(type), 21u); }), digits);
    EXPECT_EQ(Written(kNow, [](JQDataWriter& writer) { writer.WriteTD(TDR()); }), "000000000000");

    // The additional byte shows that the reader stops exactly at the end of the descriptor.
    Input input((std::string(digits) + "2A").c_str());
    EXPECT_TRUE(input.reader.ReadTD().IsClust());
    EXPECT_EQ(input.reader.ReadU8(), 0x2A);  // the next byte after the type
    EXPECT_EQ(input.reader.GetError(), kNoErr);
}

TEST(JQDataStream, DescriptorsAreWrittenAsTheyAreNow)
{
    const StartedTypes types;
    TDWInt32 first("first"), second("second"), changed("first");
    const auto write = [](const TDW& type) { return [&type](JQDataWriter& writer) { writer.WriteTD(type.View()); }; };
    EXPECT_EQ(Written(kNow,
                      [&](JQDataWriter& writer) {
                          // The same descriptor is written twice by one writer and renamed in
                          // between. The second result must show the new name, so a writer can't
                          // simply repeat what it wrote for this object before.
                          writer.WriteTD(changed.View());
                          EXPECT_EQ(changed.SetName("second"), kNoErr);
                          writer.WriteTD(changed.View());
                      }),
              Written(kNow, write(first)) + Written(kNow, write(second)));
}

TEST(JQDataStream, BadDescriptorsAreNullAndAnError)
{
    const StartedTypes types;
    // The second row names two types at the end where one is expected. In the fourth, an entry of
    // 6 bytes announces a field but has no room for its index. In the last, index 1 lies beyond a
    // list of one type.
    struct {
        const char* digits;
        MgErr err;
    } cases[] = {
        {"00000000 0000", kNoErr},  // the null descriptor
        {"00000002 0005 0001 00 0005 0003 00 0002 0000 0001", kCorruptErr},
        {"00000001 0004 00EE 0001 0000", kFailureErr},
        {"00000001 0006 0050 0001", kCorruptErr},
        {"00000001 0005 0001 00 0001 0001", kCorruptErr},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        Input input(c.digits);
        EXPECT_FALSE(input.reader.ReadTD()) << c.digits;
        EXPECT_EQ(input.reader.GetError(), c.err) << c.digits;
    }
}

TEST(JQDataStream, DescriptorsByIndex)
{
    TMTypeList shared;
    ASSERT_EQ(shared.AddTD(new TestLeaf(kTCInt8)), kNoErr);
    // Indices into the shared list count from 1. 0001 is its only type, 0000 is null, and 0009
    // lies past the end and gives null too.
    Input known("0001 0000 0009", JQDataOptions(&shared, nullptr, kNow, false, false));
    EXPECT_EQ(known.reader.ReadTD().GetTypeCode(), kTCInt8);
    EXPECT_FALSE(known.reader.ReadTD());
    EXPECT_FALSE(known.reader.ReadTD());

    // With noTypes there is no list to look in, so an index gives null without being an error.
    Input withoutTypes("0001", JQDataOptions(nullptr, nullptr, kNow, true, false));
    EXPECT_FALSE(withoutTypes.reader.ReadTD());
    EXPECT_EQ(withoutTypes.reader.GetError(), kNoErr);

    // Indices are gathered in the order of reading. The third read finds no bytes left.
    Input collected("0003 0001", JQDataOptions(nullptr, nullptr, kNow, false, true));
    for (int32_t i = 0; i < 3; ++i)
        EXPECT_FALSE(collected.reader.ReadTD());
    EXPECT_EQ(collected.options.collectedIndices, (std::list<int32_t>{3, 1}));  // indices beyond the end aren't collected
}

TEST(JQDataStream, OldStreamsHaveTheirOwnDescriptors)
{
    DebugLines lines;
    // At this version a descriptor is read by a hook, and none is set yet, so the read must end in
    // a message and an error.
    Input input("2A", JQDataOptions(0x08002183));
    EXPECT_FALSE(input.reader.ReadTD());
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "No callback to read old TD"}}));
    EXPECT_NE(input.reader.GetError(), kNoErr);

    SetReadOldTDProc([](JQDataReader* reader) { return TDR(new TestLeaf(reader->ReadU8())); });
    SetWriteOldTDProc([](JQDataWriter* writer, const TDR& type) { return writer->WriteU8(type.GetTypeCode()); });
    EXPECT_EQ(Input("2A", JQDataOptions(0x08002183)).reader.ReadTD().GetTypeCode(), 0x2A);
    const auto write = [](JQDataWriter& writer) { writer.WriteTD(TDR(new TestLeaf(kTCInt8))); };
    EXPECT_EQ(Written(0x08002183, write), "01");
    // One version later the list form is used without the hook. The entry has 4 bytes here,
    // against 5 in the present version.
    EXPECT_EQ(Written(0x08002184, write), "00000001" "00040001" "00010000");
    // The hooks are global, so they're removed for the tests that follow.
    SetReadOldTDProc(nullptr);
    SetWriteOldTDProc(nullptr);
}

TEST(JQDataStream, ErrorsOfDataStay)
{
    Input input("01020304 05");
    int32_t datum[2] = {};
    const TDR type(new TestLeaf(kTCInt32));
    EXPECT_EQ(input.reader.ReadData(type, datum, 1), 4);
    EXPECT_EQ(datum[0], 0x01020304);
    // One byte is left but four are needed, so nothing counts as read. The error then also stops
    // the next read.
    EXPECT_EQ(input.reader.ReadData(type, datum, 1), 0);
    EXPECT_EQ(input.reader.GetError(), kCorruptErr);
    EXPECT_EQ(input.reader.ReadData(type, datum, 1), 0);

    DebugLines lines;
    {
        // The writer reports its error when it's destroyed, so the block has to end before the
        // lines are taken.
        PreflightOutputBuf buffer;
        JQDataWriter writer(&buffer, kNow, GetNonSwappingEndianizer());
        EXPECT_EQ(writer.WriteData(type, datum, 2), 8);
        writer.SetError(7);
        EXPECT_EQ(writer.WriteData(type, datum, 1), 0);
        EXPECT_EQ(writer.WriteTD(type), 0u);
    }
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "JQDataWriter finished with 7 error"},
                                                    {kDPrintf, "BinDataWriter finished with 7 error"}}));
}

TEST(JQDataStream, EndlessNestingIsAnError)
{
    Input input("00");
    int32_t levels = 0;
    input.reader.ReadData(TDR(new Nest), &levels, 1);
    // The reader gives up at 100 levels. Without a limit the recursion would exhaust the stack.
    EXPECT_EQ(levels, 100);
    EXPECT_EQ(input.reader.GetError(), kCorruptErr);
}

TEST(JQDataStream, ATemporaryVersionEndsWithItsScope)
{
    Input input("8000 01");
    {
        const JQDataReaderVersionScope old(&input.reader, 0x04502003);
        // The scope changes the options that the reader points to, so the change is visible here
        // as well.
        EXPECT_EQ(input.options.version, 0x04502003u);
        EXPECT_EQ(input.reader.ReadBool(), 1);
    }
    EXPECT_EQ(input.options.version, kNow);
    // Only one byte is left, which is a whole boolean again now that the present version is back.
    EXPECT_EQ(input.reader.ReadBool(), 1);
}
