/*
 * Checks the flattened form of paths against exact byte strings in both directions. Flattened
 * first measures and then writes, while Unflattened turns bytes into a shown path or an error
 * number, so that a table can hold either result. Paths are written in the form tagged PTH0, whose
 * names have one-byte lengths; the form PTH1 with two-byte lengths is only read here. Later tests
 * cover the functions on plain buffers, which return a byte count or 0, and the binary streams,
 * which keep their error.
 */
#include "files/paths/PathFlatten.h"
#include "files/paths/PathItem.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathTesting.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <gtest/gtest.h>
#include <random>

namespace {

using namespace std::string_literals;

std::string Flattened(ConstPath path, const Endianizer* endianizer = GetNonSwappingEndianizer())
{
    // With no output the function only returns the size. The second call must then fill exactly
    // that many bytes, and any it missed would show as '?'.
    std::string bytes(FlattenPathToOutputBuf(path, nullptr, endianizer), '?');
    StaticOutputBuf output(bytes.data(), uint32_t(bytes.size()));
    EXPECT_EQ(FlattenPathToOutputBuf(path, &output, endianizer), bytes.size());
    return bytes;
}

// Returns the error code, or the path that the bytes describe.
std::string Unflattened(const std::string& bytes, const Endianizer* endianizer = GetNonSwappingEndianizer())
{
    MemInputBuf input(bytes.data(), uint32_t(bytes.size()));
    Path path = nullptr;
    const MgErr err = UnflattenPathFromInputBuf(&input, &path, endianizer);
    const std::string shown = err ? std::to_string(err) : Shown(path);
    // The path was made by the read, so it is destroyed here, after its text has been taken.
    FDestroyPath(&path);
    return shown;
}

TEST(PathFlatten, WritesAndReadsTheSameBytes)
{
    const PathRef none, absolute = Unix("/"), two = Unix("/c/x"), up = Unix("../a"), unc = UNC("\\\\h\\s\\x");
    // The length field counts what follows it: for "/c/x" 2 bytes of type, 2 of count and two
    // names of 2 bytes make 8. An empty name stands for "..", and a null pointer has the length 0.
    const struct { ConstPath path; std::string bytes; const char* read; } cases[] = {
        {&absolute, "PTH0\0\0\0\4\0\0\0\0"s, "/"},
        {&two, "PTH0\0\0\0\x8\0\0\0\2\1c\1x"s, "/c/x"},
        {&up, "PTH0\0\0\0\7\0\1\0\2\0\1a"s, "../a"},
        {&unc, "PTH0\0\0\0\xC\0\3\0\2\5\\\\h\\s\1x"s, "(unc)/\\\\h\\s/x"},
        {&none, "PTH0\0\0\0\4\0\2\0\0"s, "(none)"},
        {nullptr, "PTH0\0\0\0\0\0\0\0\0"s, "null"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Flattened(c.path), c.bytes);
        EXPECT_EQ(Unflattened(c.bytes), c.read);
    }
    // Swapping reverses the length, type and count, but leaves the tag and the names as they are.
    EXPECT_EQ(Flattened(&two, GetSwappingEndianizer()), "PTH0\x8\0\0\0\0\0\2\0\1c\1x"s);
    EXPECT_EQ(Unflattened("PTH0\x8\0\0\0\0\0\2\0\1c\1x"s, GetSwappingEndianizer()), "/c/x");
}

// Reading a flattened path finds its end in a faster way than appending one name after the other, but must lead to the same path.
TEST(PathFlatten, LeadsWhereItsNamesLeadOneByOne)
{
    static constexpr const char* kNames[] = {"a", "b", "", ".", "..", ".git"};
    const PathRef root(PathRef::kAbsolute);
    // The count is compared again after all rounds, so a path that leaks items below the root is
    // noticed.
    const int32_t holders = root.Item()->RetainCount();
    std::mt19937 random(1);
    for (int i = 0; i < 2000; i++) {
        const uint32_t count = random() % 7;
        PathRef expected(random() % 2 ? PathRef::kAbsolute : PathRef::kRelative), held = expected;
        std::string names;
        for (uint32_t n = 0; n < count; n++) {
            const std::string name = kNames[random() % std::size(kNames)];
            names += char(name.size()) + name;
            expected.Append(name);
            if (random() % 4 == 0)
                held = expected;  // so that the first items of the path exist already
        }
        // Text and type are taken now because expected may be reset before the bytes are read.
        const std::string shown = Shown(&expected);
        const bool isRelative = expected.IsOfType(PathRef::kRelative);
        if (random() % 2)
            expected = PathRef();  // so that the items may all be new
        // Single characters suffice for the numbers: six names of at most 5 bytes give a length of
        // at most 34.
        EXPECT_EQ(Unflattened("PTH0\0\0\0"s + char(4 + names.size()) + '\0' + char(isRelative) + '\0' + char(count) + names), shown);
    }
    EXPECT_EQ(root.Item()->RetainCount(), holders);
}

TEST(PathFlatten, ReadsLongNames)
{
    // This form has a four-character type and no count, so names run on until the length is used
    // up: "a/bc" takes 4 + 3 + 4 = 11 bytes. UTF-8 names become single-byte characters where
    // possible, and other bytes stay as they are. Some literals are split because a hex escape
    // would otherwise swallow the "ab" of "abs".
    const struct { std::string bytes; const char* read; } cases[] = {
        {"PTH1\0\0\0\xBrel \0\1a\0\2bc"s, "a/bc"},
        {"PTH1\0\0\0\x8""abs \0\2\xC3\xBC"s, "/\xFC"},
        {"PTH1\0\0\0\x9""abs \0\3\xE6\x97\xA5"s, "/\xE6\x97\xA5"},
        {"PTH1\0\0\0\7abs \0\1\xC3"s, "/\xC3"},
        {"PTH1\0\0\0\6abs \0\0"s, "/.."},
        {"PTH1\0\0\0\4!pth"s, "(none)"},
        {"PTH1\0\0\0\4oops"s, "1"},
        {"PTH1\0\0\0\6abs \0\1a"s, "74"},  // the record ends after the announced length
        {"PTH1\0\0\0\6abs \xFF\xFF"s, "74"},
        {"PTH1\0\0\0\x8""abs \0\5ab"s, "74"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Unflattened(c.bytes), c.read) << testing::PrintToString(c.bytes);
}

TEST(PathFlatten, RefusesDamagedRecords)
{
    const std::string cases[] = {
        "",
        "PTH",
        "PTH2\0\0\0\4\0\0\0\0"s,
        "PTH0\0\0\0\0\0\0"s,
        "PTH0\0\0\0\4\0\0\0\1"s,             // the name is missing
        "PTH0\0\0\0\6\0\0\0\1\2a"s,          // the name is longer than the record
        "PTH0\x7F\xFF\xFF\xFF\0\0\0\1\1a"s,  // the record is longer than the data
    };
    for (const std::string& bytes : cases)
        EXPECT_EQ(Unflattened(bytes), "74") << testing::PrintToString(bytes);
    // An unknown type is no error; it gives a path that is not a path.
    EXPECT_EQ(Unflattened("PTH0\0\0\0\6\0\x9\0\1\1a"s), "(none)");
}

TEST(PathFlatten, StoresIntoAPathOrMakesOne)
{
    const std::string null = "PTH0\0\0\0\0\0\0\0\0"s, full = "PTH0\0\0\0\6\0\0\0\1\1aBEHIND"s;
    Path path = nullptr;
    EXPECT_EQ(FUnFlattenPath(null.data(), &path), 12u);
    EXPECT_EQ(path, nullptr);
    // The record takes 12 + 2 bytes, and what lies behind it is not counted.
    EXPECT_EQ(FUnFlattenPathSized(full.data(), &path, uint32_t(full.size())), 14u);
    EXPECT_EQ(FUnFlattenPathSized(full.data(), &path, 13), 14u);  // the buffer is too small
    // A null record can't be stored into an existing path: the result is 0 and the path stays
    // "/a".
    EXPECT_EQ(FUnFlattenPath(null.data(), &path), 0u);
    EXPECT_EQ(Shown(path), "/a");
    // Without a destination the record's size is still returned, so a caller can skip it.
    EXPECT_EQ(FUnFlattenPath(full.data(), nullptr), 14u);
    FDestroyPath(&path);
}

TEST(PathFlatten, HasNoFormForWhatDoesNotFit)
{
    // 255 is the longest name that a one-byte length can describe.
    const PathRef fits = Unix("/" + std::string(255, 'a')), longName = Unix("/" + std::string(256, 'a'));
    PathRef longPath(PathRef::kRelative);
    for (int32_t i = 0; i < 32767; ++i)
        longPath.Append("a");
    EXPECT_EQ(FFlattenPath(&fits, nullptr), 12u + 256);
    EXPECT_EQ(FFlattenPath(&longPath, nullptr), 12u + 2 * 32767);
    // One more name makes 32768, which no longer fits into a signed 16-bit count.
    longPath.Append("a");
    EXPECT_EQ(FFlattenPath(&longPath, nullptr), 0u);
    EXPECT_EQ(FFlattenPath(&longName, nullptr), 0u);

    HandleOutputBuf output(0);
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    Path path = nullptr;
    ASSERT_EQ(longName.CopyToPath(&path), kNoErr);
    // The writer returns 0 as the plain function does, but also remembers kArgErr.
    EXPECT_EQ(writer.WritePath(path), 0u);
    EXPECT_EQ(writer.GetError(), kArgErr);
    FDestroyPath(&path);
}

TEST(PathFlatten, ServesBinaryStreams)
{
    uint8_t bytes[64];
    StaticOutputBuf output(bytes, sizeof(bytes));
    BinDataWriter writer(&output, GetSwappingEndianizer());
    Path path = nullptr;
    ASSERT_EQ(FTextToPath("/c/a", 4, &path), kNoErr);
    // The single byte in front makes the path start at offset 1, so neither direction may count on
    // alignment.
    writer.WriteI8(7);
    EXPECT_EQ(writer.WritePath(path), 16u);
    FDestroyPath(&path);

    MemInputBuf input(bytes, output.GetBytesWritten());
    BinDataReader reader(&input, GetSwappingEndianizer());
    EXPECT_EQ(reader.ReadI8(), 7);
    path = reader.ReadPath();
    EXPECT_EQ(Shown(path), "/c/a");
    EXPECT_EQ(reader.GetError(), kNoErr);
    FDestroyPath(&path);
    // The input ends after the path, so another read returns null and sets the reader's error.
    EXPECT_EQ(reader.ReadPath(), nullptr);
    EXPECT_EQ(reader.GetError(), kCorruptErr);
}

}  // namespace
