// Reads thousands of damaged flattened paths and texts of paths: they may fail, but do no other harm.
#include "files/paths/PathFunctions.h"
#include "support/Sequences.h"
#include <gtest/gtest.h>
#include <random>

namespace {

using namespace std::string_literals;

class PathSoak : public testing::Test {
protected:
    size_t Below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(m_random); }

    // Returns the bytes with some of them changed, removed or inserted.
    std::string Damaged(std::string bytes)
    {
        static const std::string kTelling = "/\\:.~\0\1\2\4\x7F\x80\xFF"s;
        for (size_t changes = 1 + Below(4); changes > 0; --changes) {
            const size_t at = Below(bytes.size() + 1);
            const char byte = Below(2) ? kTelling[Below(kTelling.size())] : char(Below(256));
            bytes.replace(at, Below(3), Below(3), byte);
        }
        return bytes;
    }

    template <size_t N> const std::string& OneOf(const std::string (&samples)[N]) { return samples[Below(N)]; }

    std::mt19937 m_random{SeedOfRun(12345)};
};

// Checks that the path that was read can be written as text and in flattened form, and that both lead back to it.
void Use(Path path)
{
    uint8_t bytes[4096];
    Path again = nullptr;
    const uint32_t size = FFlattenPath(path, nullptr);
    ASSERT_LE(size, sizeof(bytes));
    FFlattenPath(path, bytes);
    ASSERT_EQ(FUnFlattenPathSized(bytes, &again, size), size);
    EXPECT_TRUE(PathDataIsSound(path));
    EXPECT_EQ(PathRef::Compare(*path, *again, kExactCase), 0);
    FDestroyPath(&again);
}

TEST_F(PathSoak, DamagedFlattenedPaths)
{
    static const std::string kRecords[] = {
        "PTH0\0\0\0\x10\0\0\0\4\1c\3sub\0\5a.txt"s,
        "PTH0\0\0\0\xC\0\3\0\2\5\\\\h\\s\1x"s,
        "PTH1\0\0\0\x12""abs \0\1c\0\3sub\0\4name"s,
        "PTH0\0\0\0\0\0\0\0\0"s,
    };
    for (Rounds rounds(3000); rounds.GoOn();) {
        const std::string bytes = Damaged(OneOf(kRecords));
        // The copy has exactly its own size, so that the sanitizer notices a read beyond the end.
        const std::unique_ptr<char[]> copy(new char[bytes.size()]);
        bytes.copy(copy.get(), bytes.size());
        Path path = nullptr;
        const uint32_t read = FUnFlattenPathSized(copy.get(), &path, uint32_t(bytes.size()));
        ASSERT_LE(read, bytes.size() + 1);
        if (path)
            Use(path);
        FDestroyPath(&path);
    }
}

TEST_F(PathSoak, DamagedTexts)
{
    static const std::string kTexts[] = {"/c/sub/../a.txt",       "~ann/x",         "C:\\a\\b.c",
                                         "\\\\host\\share\\x", "//host/share/x", "Disk:a::b", "../../a/./b"};
    static constexpr PathRef::StringType kForms[] = {PathRef::kStringUnix, PathRef::kStringDOS,
                                                     PathRef::kStringPlatformIndependent,
                                                     PathRef::kStringPlatformAgnostic};
    for (Rounds rounds(3000); rounds.GoOn();) {
        PathRef path(Damaged(OneOf(kTexts)), kForms[Below(std::size(kForms))]);
        ASSERT_FALSE(path.IsOfType(PathRef::kNotAPath));
        Use(&path);
    }
}

}  // namespace
