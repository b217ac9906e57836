/*
 * Checks that BinDataWriter and BinDataReader turn numbers, texts and paths into bytes and back.
 * The writer puts its bytes into an output buffer and the reader takes them from a memory buffer,
 * both through an Endianizer that sets the byte order. Either one keeps its first error and does
 * nothing more after it, which several tests rely on. Most tests of the writer get their bytes
 * from the Written helper, and most tests of the reader start from a Source.
 */
#include "text/streams/BinDataPaths.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <functional>
#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

// A value, its bytes in each byte order, and the functions that write and read it.
struct ValueCase {
    // This is the text shown when an expectation fails, so that the failing value can be told from
    // the others.
    const char* name;
    Bytes big, little, native;
    std::function<uint32_t(BinDataWriter&)> write;
    std::function<bool(BinDataReader&)> read;  // returns whether the value came back
};

// Only the big-endian bytes are given; the swapped ones are their reverse, and the native ones
// start as a copy of the big-endian ones. ValueCases then corrects the entries for which this does
// not hold. The functions capture by copy because they outlive this call.
template <class T>
ValueCase Value(const char* name, Bytes big, T value, uint32_t (BinDataWriter::*write)(T), T (BinDataReader::*read)())
{
    return {name, big, Bytes(big.rbegin(), big.rend()), big,
            [=](BinDataWriter& writer) { return (writer.*write)(value); },
            [=](BinDataReader& reader) { return (reader.*read)() == value; }};
}

std::vector<ValueCase> ValueCases()
{
    using R = BinDataReader;
    using W = BinDataWriter;
    // The corrections below use indices into this list, so a new entry belongs at its end. The
    // Bool is 2 to show that the byte passes through unchanged and is not reduced to 1.
    std::vector<ValueCase> cases{
        Value<int8_t>("I8", {0xFE}, -2, &W::WriteI8, &R::ReadI8),
        Value<uint8_t>("U8", {0xFE}, 254, &W::WriteU8, &R::ReadU8),
        Value<uint8_t>("Bool", {2}, 2, &W::WriteBool, &R::ReadBool),
        Value<int16_t>("I16", {0xFF, 0xFE}, -2, &W::WriteI16, &R::ReadI16),
        Value<uint16_t>("U16", {0xFF, 0xFE}, 65534, &W::WriteU16, &R::ReadU16),
        Value<int32_t>("I32", {0x80, 0, 0, 1}, -2147483647, &W::WriteI32, &R::ReadI32),
        Value<uint32_t>("U32", {0x80, 0, 0, 1}, 0x80000001, &W::WriteU32, &R::ReadU32),
        Value<int64_t>("I64", {0xFF, 2, 3, 4, 5, 6, 7, 8}, -0x00FDFCFBFAF9F8F8, &W::WriteI64, &R::ReadI64),
        Value<uint64_t>("U64", {1, 2, 3, 4, 5, 6, 7, 8}, 0x0102030405060708, &W::WriteU64, &R::ReadU64),
        Value<float>("F32", {0x3F, 0xC0, 0, 0}, 1.5f, &W::WriteF32, &R::ReadF32),
        Value<double>("F64", {0xC0, 0x04, 0, 0, 0, 0, 0, 0}, -2.5, &W::WriteF64, &R::ReadF64),
        Value<double>("FX", {0x3F, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 1.0, &W::WriteFX, &R::ReadFX),
        Value<QuadChar>("4Char", {'P', 'T', 'H', '0'}, MakeQuadChar("PTH0"), &W::Write4Char, &R::Read4Char),
    };
    // In native order the extended value is written as a plain double of 8 bytes instead of the
    // 16-byte form.
    cases[11].native = {0x3F, 0xF0, 0, 0, 0, 0, 0, 0};
    // A four-character code keeps the order of its characters even when numbers are swapped.
    cases[12].little = cases[12].big;
    return cases;
}

TEST(BinData, WritesAndReadsEachValue)
{
    for (const ValueCase& c : ValueCases()) {
        struct { const Endianizer* order; const Bytes& bytes; } orders[] = {
            {GetNonSwappingEndianizer(), c.big}, {GetSwappingEndianizer(), c.little}, {GetNativeEndianizer(), c.native}};
        for (const auto& order : orders) {
            // The buffer has exactly the expected size, so a write that is too long fails instead
            // of passing unnoticed.
            Bytes written(order.bytes.size());
            StaticOutputBuf out(written.data(), uint32_t(written.size()));
            BinDataWriter writer(&out, order.order);
            EXPECT_EQ(c.write(writer), written.size()) << c.name;
            EXPECT_EQ(written, order.bytes) << c.name;

            // The preflight buffer only counts, and its count must match what a real write needs,
            // since callers can use it to size their buffers.
            PreflightOutputBuf measure;
            BinDataWriter measurer(&measure, order.order);
            EXPECT_EQ(c.write(measurer), written.size()) << c.name;
            EXPECT_EQ(measure.GetBytesWritten(), written.size()) << c.name;

            MemInputBuf in(order.bytes.data(), uint32_t(order.bytes.size()));
            BinDataReader reader(&in, order.order);
            EXPECT_TRUE(c.read(reader)) << c.name;
            EXPECT_EQ(reader.GetError(), kNoErr) << c.name;
            EXPECT_EQ(in.GetBytesRead(), order.bytes.size()) << c.name;
        }
    }
}

// Returns the bytes that the function writes in big-endian order. It expects no error at the end,
// so it does not suit writes that are meant to fail, and the output must fit into 300 bytes.
std::string Written(const std::function<void(BinDataWriter&)>& write)
{
    char bytes[300];
    StaticOutputBuf out(bytes, sizeof bytes);
    BinDataWriter writer(&out, GetNonSwappingEndianizer());
    write(writer);
    EXPECT_EQ(writer.GetError(), kNoErr);
    return std::string(bytes, out.GetBytesWritten());
}

// Keeps zero bytes inside the text, at which a std::string made from a plain pointer would end. It
// needs a literal or an array, because sizeof of a pointer would give the wrong length.
#define BYTES(text) std::string(text, sizeof text - 1)

TEST(BinDataWriter, PadsTexts)
{
    // The padding of a Pascal string counts its length byte: "ab" takes 3 bytes and gets one zero
    // to reach a multiple of 2. A null one writes nothing, while an empty narrow text still writes
    // its length byte and is padded to 4. A text of 300 characters is cut to 255, the most that a
    // length byte can tell.
    struct { std::string expected; std::function<uint32_t(BinDataWriter&)> write; } cases[] = {
        {BYTES("\3abc"), [](auto& w) { return w.WritePStr(PText("abc"), 2); }},
        {BYTES("\2ab\0"), [](auto& w) { return w.WritePStr(PText("ab"), 2); }},
        {BYTES("\2ab"), [](auto& w) { return w.WritePStr(PText("ab"), 1); }},
        {BYTES(""), [](auto& w) { return w.WritePStr(nullptr, 4); }},
        {BYTES("\0\0\0\0"), [](auto& w) { return w.WritePStrFromNarrow("", 4); }},
        {"\xFF" + std::string(255, 'x'), [](auto& w) { return w.WritePStrFromNarrow(std::string(300, 'x'), 4); }},
        {BYTES("\0\0\0\3abc"), [](auto& w) { return w.WriteLStr(*LText("abc").h); }},
        {BYTES("\0\0\0\0"), [](auto& w) { return w.WriteLStr(nullptr); }},
        {BYTES("\0\0\0\2ab"), [](auto& w) { return w.WriteLStrFromNarrow("ab"); }},
        {BYTES("ab"), [](auto& w) { return w.WriteBytes("abc", 2); }},
    };
    for (const auto& c : cases) {
        uint32_t size = 0;
        EXPECT_EQ(Written([&](BinDataWriter& writer) { size = c.write(writer); }), c.expected);
        // The returned size includes the length field and the padding.
        EXPECT_EQ(size, c.expected.size());
    }
}

TEST(BinDataWriter, AlignsToTheStart)
{
    EXPECT_EQ(Written([](BinDataWriter& writer) {
        writer.WriteBytes("abcdef", 6);
        // Six bytes are written, so two zeros lead to the next multiple of 4. The second call is
        // already there and adds nothing.
        EXPECT_EQ(writer.Align(4), 2u);
        EXPECT_EQ(writer.Align(4), 0u);
        writer.WriteU8('g');
    }), BYTES("abcdef\0\0g"));
}

TEST(BinDataWriter, StopsAtItsFirstErrorAndTellsOfIt)
{
    // The writer and its buffer report their error when they are destroyed, so the lines are
    // collected in an object that outlives the inner block.
    DebugLines lines;
    {
        uint8_t bytes[6];
        StaticOutputBuf out(bytes, sizeof bytes);
        BinDataWriter writer(&out, GetNonSwappingEndianizer());
        EXPECT_EQ(writer.WriteI32(1), 4u);
        // Only two of the six bytes are left, and a number is written whole or not at all, so the
        // count stays at 4.
        EXPECT_EQ(writer.WriteI32(1), 0u);
        EXPECT_EQ(writer.WriteU8(1), 0u) << "after an error nothing more may be written, even if it fits";
        EXPECT_EQ(out.GetBytesWritten(), 4u);
        EXPECT_EQ(writer.GetError(), kCorruptErr);
        PreflightOutputBuf other;
        EXPECT_EQ(writer.SetBuffer(&other), &out);
        EXPECT_EQ(writer.WriteU8(1), 0u) << "a new buffer must not clear the error";
    }
    // The writer was created after its buffer and is destroyed before it, which fixes the order of
    // the two lines.
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "BinDataWriter finished with 74 error"},
                                                    {kDPrintf, "StaticOutputBuf finished with 74 error"}}));
}

// The order of the members matters: the buffer points into bytes and the reader points to the
// buffer, so each must be initialized after the one it uses. For the same reason a Source must
// stay where it was made.
struct Source {
    std::string bytes;
    MemInputBuf buffer{bytes.data(), uint32_t(bytes.size())};
    BinDataReader reader{&buffer, GetNonSwappingEndianizer()};
    Source(std::string text) : bytes(std::move(text)) {}
};

TEST(BinDataReader, ReadsTextsWithTheirPadding)
{
    // The \2 and \3 are length bytes or the last byte of a 4-byte count. The j ends at offset 26,
    // so the first Align(4) skips the two zeros up to 28, the second skips nothing, and Skip(2)
    // passes over xx.
    Source source(BYTES("\2ab\0" "\2cd\0" "\0\0\0\3efg" "\0\0\0\2hi" "\0\0\0\0" "j\0\0xxk"));
    BinDataReader& reader = source.reader;
    PText pascal;
    reader.ReadPStr(pascal, 4);
    EXPECT_EQ(pascal.Str(), "ab");
    std::string s = "old";
    reader.ReadPStrAsNarrow(&s, 2);
    EXPECT_EQ(s, "cd");
    LText text;
    text.h = reader.ReadLStr();
    EXPECT_EQ(text.Str(), "efg");
    reader.ReadLStrAsNarrow(&s);
    EXPECT_EQ(s, "hi");
    // A count of zero gives a null handle, not an empty block.
    EXPECT_EQ(reader.ReadLStr(), nullptr);
    EXPECT_EQ(reader.ReadU8(), 'j');
    reader.Align(4);
    reader.Align(4);
    reader.Skip(2);
    EXPECT_EQ(reader.ReadU8(), 'k');
    EXPECT_EQ(reader.GetError(), kNoErr);
}

TEST(BinDataReader, GivesNothingAfterItsFirstError)
{
    DebugLines lines;
    Source source("abcdef");
    BinDataReader& reader = source.reader;
    EXPECT_EQ(reader.ReadU32(), 0x61626364u);
    // Eight bytes are asked for and two are left, so the read fails and takes neither of them.
    EXPECT_EQ(reader.ReadF64(), 0.0);
    EXPECT_EQ(reader.ReadU8(), 0) << "after an error nothing more may be read, although a byte is left";
    uint8_t bytes[2] = {1, 2};
    reader.ReadBytes(bytes, 2);
    // After an error the target is filled with zeros and does not keep its old content.
    EXPECT_EQ(bytes[0] + bytes[1], 0);
    EXPECT_EQ(source.buffer.GetBytesRead(), 4u);
    EXPECT_EQ(reader.GetError(), kCorruptErr);
    reader.SetError(kIOErr);
    // The first error stays, so the later kIOErr is not taken over.
    EXPECT_EQ(reader.GetError(), kCorruptErr);
}

// Reading several numbers at once must give the same as reading them one by one, also if the data end in the middle.
TEST(BinDataReader, ReadsSeveralNumbersAtOnce)
{
    // The three numbers need 2 + 4 + 1 = 7 bytes. In the last case two bytes are left for the
    // uint32, which fails, and the third number is 0 as well even though a byte is available for
    // it.
    struct { std::string bytes; const Endianizer* order; uint16_t first; uint32_t second; uint8_t third; MgErr err; } cases[] = {
        {"ab" "cdef" "g" "h", GetNonSwappingEndianizer(), 0x6162, 0x63646566, 'g', kNoErr},
        {"ab" "cdef" "g", GetSwappingEndianizer(), 0x6261, 0x66656463, 'g', kNoErr},
        {"ab" "cdef", GetNonSwappingEndianizer(), 0x6162, 0x63646566, 0, kCorruptErr},
        {"ab" "cd", GetNonSwappingEndianizer(), 0x6162, 0, 0, kCorruptErr},
    };
    DebugLines lines;
    for (const auto& c : cases) {
        MemInputBuf buffer(c.bytes.data(), uint32_t(c.bytes.size()));
        BinDataReader reader(&buffer, c.order);
        // The nines show that numbers which could not be read are set to 0 and not left alone.
        uint16_t first = 9;
        uint32_t second = 9;
        uint8_t third = 9;
        reader.ReadNumbers(first, second, third);
        EXPECT_EQ(first, c.first) << c.bytes;
        EXPECT_EQ(second, c.second) << c.bytes;
        EXPECT_EQ(third, c.third) << c.bytes;
        EXPECT_EQ(reader.GetError(), c.err) << c.bytes;
    }
}

// The error was set by the caller, so the buffer still has its bytes.
TEST(BinDataReader, GivesNothingAfterAnErrorOfItsCaller)
{
    Source source("abcdefgh");
    BinDataReader& reader = source.reader;
    // Setting kNoErr is no error, so reading goes on as before.
    reader.SetError(kNoErr);
    EXPECT_EQ(reader.ReadU8(), 'a');
    reader.SetError(kIOErr);
    uint16_t first = 9, second = 9;
    reader.ReadNumbers(first, second);
    // All three values are unsigned, so a sum of 0 means that each of them is 0.
    EXPECT_EQ(first + second + reader.ReadU8(), 0);
    char text[] = "x";
    reader.ReadBytes(text, 1);
    EXPECT_EQ(text[0], 0);
    EXPECT_EQ(source.buffer.GetBytesRead(), 1u);
    EXPECT_EQ(reader.GetError(), kIOErr);
}

TEST(BinDataReader, DoubtsTheCountOfAText)
{
    DebugLines lines;
    // A count that is too large for the data is refused before memory is taken: 3,000,000 with 10
    // bytes behind it gives kFlattenedDataErr. A count of 2,000,000 is still believed, so the
    // memory is allocated and only reading the text fails. The last case ends within the count
    // itself.
    struct { std::string bytes; MgErr err; bool allocates; } cases[] = {
        {BYTES("\xFF\xFF\xFF\xFF" "0123456789"), kFlattenedDataErr, false},
        {BYTES("\x00\x2D\xC6\xC0" "0123456789"), kFlattenedDataErr, false},  // 3,000,000
        {BYTES("\x00\x1E\x84\x80" "0123456789"), kCorruptErr, true},         // 2,000,000
        {BYTES("\0\0"), kCorruptErr, false},
    };
    for (const auto& c : cases) {
        Source source(c.bytes);
        LText text;
        text.h = source.reader.ReadLStr();
        EXPECT_EQ(text.h != nullptr, c.allocates);
        EXPECT_EQ(source.reader.GetError(), c.err);
        // If the block was allocated but its text could not be read, it must hold zeros, not the
        // leftovers of the heap.
        EXPECT_EQ(text.Str().find_first_not_of('\0'), std::string::npos);

        Source again(c.bytes);
        std::string s = "old";
        again.reader.ReadLStrAsNarrow(&s);
        // A refused count empties the string, so "old" must not survive.
        EXPECT_EQ(s.empty(), !c.allocates);
        EXPECT_EQ(again.reader.GetError(), c.err);
    }
}

TEST(BinDataReader, ReportsMissingMemory)
{
    ForEachFailingAllocation([] {
        Source source(BYTES("\0\0\0\1a"));
        LText text;
        text.h = source.reader.ReadLStr();
        // A failed allocation must show up both as a null handle and as kMemErr, and a handle must
        // come without an error.
        EXPECT_EQ(source.reader.GetError(), text.h ? kNoErr : kMemErr);
        return text.h != nullptr;
    });
}

TEST(BinData, LeavesPathsToWhoeverKnowsThem)
{
    // The address is made up and serves only as a value to compare, so it must not be
    // dereferenced. It is static so that the functions below can use it without a capture, which
    // lets them convert to plain function pointers.
    static PathRef* const kPath = reinterpret_cast<PathRef*>(0x1234);
    // The path functions are shared by all readers and writers, so the former ones are kept here
    // and put back at the end for the tests that follow.
    const BinDataPathProcs before = GetBinDataPathProcs();
    SetBinDataPathProcs({
        [](PathRef* path, OutputBuf* buffer, const Endianizer* order) {
            MgErr err;
            order->Write4ByteVal(&path, buffer->GetDataPointer(4, err));
            return 4u;
        },
        [](InputBuf* buffer, PathRef** path, const Endianizer* order) -> MgErr {
            MgErr err;
            order->Read4ByteVal(buffer->GetDataPointer(4, err), path);
            // The error returned here is the one that the reader must take over as its own.
            return *path == kPath ? kNoErr : kCorruptErr;
        },
    });
    EXPECT_EQ(Written([](BinDataWriter& writer) { EXPECT_EQ(writer.WritePath(kPath), 4u); }), BYTES("\0\0\x12\x34"));
    Source source(BYTES("\0\0\x12\x34" "\0\0\0\0" "rest"));
    EXPECT_EQ(source.reader.ReadPath(), kPath);
    // Four zeros do not match kPath, so the function above reports kCorruptErr and the caller gets
    // a null path.
    EXPECT_EQ(source.reader.ReadPath(), nullptr);
    EXPECT_EQ(source.reader.GetError(), kCorruptErr);
    SetBinDataPathProcs(before);
}

}  // namespace
