/*
 * Checks MD5 and SHA-256 digests, which are kept scrambled in memory, against known values. The
 * Clear overloads unscramble a digest into a plain buffer and Hex turns that into text, so tests
 * compare values and not the stored bytes. NewText and TextOf build and read length-counted
 * strings in handles, which the test that makes them must dispose. One suite runs over both digest
 * types, as they share the rules for comparing and copying.
 */
#include "core/digests/Digest.h"
#include "core/memory/MemoryManager.h"
#include <gtest/gtest.h>

namespace {

std::string Hex(const void* bytes, size_t size)
{
    std::string text;
    for (size_t i = 0; i < size; i++) {
        char pair[3];
        snprintf(pair, sizeof pair, "%02x", static_cast<const uint8_t*>(bytes)[i]);
        text += pair;
    }
    return text;
}

std::string Clear(const MD5Digest& digest)
{
    uint8_t clear[16];
    UnscrambleDigestTo(&digest, clear);
    return Hex(clear, sizeof clear);
}

std::string Clear(const SHA256Digest& digest)
{
    // Hex prints the bytes as they lie in memory, so the eight words must come back with their
    // bytes in digest order.
    uint32_t clear[8];
    UnscrambleSHA256DigestTo(&digest, clear);
    return Hex(clear, sizeof clear);
}

LStrHandle NewText(const std::string& text)
{
    auto handle = reinterpret_cast<LStrHandle>(DSNewHandle(kLStrHeader + text.size()));
    (*handle)->cnt = text.size();
    memcpy((*handle)->str, text.data(), text.size());
    return handle;
}

std::string TextOf(LStrHandle handle) { return {reinterpret_cast<char*>((*handle)->str), size_t((*handle)->cnt)}; }

// The published test messages, and messages that end near the end of a block, where the padding needs another block.
TEST(Digest, KnownMessages)
{
    // A padding byte and an 8-byte length follow the message, so 55 bytes just fill one 64-byte
    // block (55 + 1 + 8) and 56 bytes spill into a second.
    struct { std::string message, md5, sha256; } cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"message digest", "f96b697d7cb7938d525a2f31aaf161d0",
         "f7846f55cf23e14eebeab5b4e1550cad5b509e3348fbc4efa3a1413d393cb650"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "8215ef0796a20bcaaae116d3876c664a",
         "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a", "f371bc4a311f2b009eef952dd83ca80e2b60026c8e935592d0f9c308453c813e"},
        {std::string(55, 'a'), "ef1772b6dff9a122358552954ad0df65",
         "9f4390f8d30c2dd92ec9f095b65e2b9ae9b0a925a5258e241c9f1e910f734318"},
        {std::string(56, 'a'), "3b0c8ac703f828b04c6c197006d17218",
         "b35439a4ac6f0948b6d6f9e3c6af0f5f590ce20f1bde7090ef7970686ec6738a"},
        {std::string(63, 'a'), "b06521f39153d618550606be297466d5",
         "7d3e74a05d7db15bce4ad9ec0658ea98e3f06eeecf16b4c6fff2da457ddc2f34"},
        {std::string(64, 'a'), "014842d480b571495a4a0363793f7367",
         "ffe054fe7ae0cb6dc65c3af9b61d5209f439851db43d0ba5997337df154668eb"},
        {std::string(1000000, 'a'), "7707d6ae4e027c70eea2a935c2296f21",
         "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
    };
    for (const auto& c : cases) {
        MD5Digest md5;
        ComputeScrambledMD5(&md5, c.message.data(), c.message.size());
        EXPECT_EQ(Clear(md5), c.md5) << c.message.size();
        EXPECT_EQ(Clear(SHA256Digest(c.message.data(), c.message.size())), c.sha256) << c.message.size();
    }
}

TEST(Digest, EmptyTextsAreTheDefaultPassword)
{
    LStrHandle empty = NewText("");
    MD5Digest ofNull, ofHandle;
    ComputeScrambledMD5OfLStr(&ofNull, nullptr);
    ComputeScrambledMD5OfLStr(&ofHandle, empty);
    EXPECT_EQ(ofNull, kDefaultPassword);
    EXPECT_EQ(ofHandle, kDefaultPassword);
    EXPECT_TRUE(ScrambledDigestsDiffer(&ofNull, std::make_unique<MD5Digest>().get()));
    DSDisposeHandle(empty);
}

template <class T> class MaskedDigest : public testing::Test {
protected:
    // Each digest type is built in its own way, so each has a specialization, declared before the
    // tests that use it.
    static T Of(const char* text);
};
template <> MD5Digest MaskedDigest<MD5Digest>::Of(const char* text)
{
    MD5Digest digest;
    ComputeScrambledMD5(&digest, text, strlen(text));
    return digest;
}
template <> SHA256Digest MaskedDigest<SHA256Digest>::Of(const char* text) { return {text, int32_t(strlen(text))}; }
using DigestTypes = testing::Types<MD5Digest, SHA256Digest>;
TYPED_TEST_SUITE(MaskedDigest, DigestTypes);

TYPED_TEST(MaskedDigest, OnlyCopiesKeepTheValue)
{
    TypeParam digests[3] = {this->Of("secret"), this->Of("secret"), this->Of("other")};
    EXPECT_EQ(digests[0], digests[1]);
    // Equal values are stored as different bytes, so memcmp can't compare digests.
    EXPECT_NE(memcmp(&digests[0], &digests[1], sizeof(TypeParam)), 0);
    EXPECT_FALSE(digests[0] == digests[2]);

    digests[2] = digests[0];
    EXPECT_EQ(digests[2], digests[0]);
    // Source and destination are one object here, and the value must survive that.
    digests[2] = *&digests[2];
    EXPECT_EQ(digests[2], digests[0]);
    // digests[1] held the same value before this line, so it is the copied bytes that make the
    // comparison fail: they don't keep their meaning in another object.
    memcpy(static_cast<void*>(&digests[1]), &digests[0], sizeof(TypeParam));
    EXPECT_FALSE(digests[1] == digests[0]);
}

TEST(Digest, MasksBytesWithOneByteOfTheValue)
{
    // The bytes 0x50 and 0x05 of the value combine to 0x55, which is XORed into each source byte:
    // 0x55 becomes 00, 0xFF becomes aa and the zeros become 55. Applying the same mask again, in
    // place, restores the source.
    const uint8_t value[16] = {0x50, 0x05}, source[16] = {0x55, 0xFF};
    const MD5Digest digest(value);
    uint8_t masked[16];
    EXPECT_EQ(MaskDigest16(masked, source, &digest), masked);
    EXPECT_EQ(Hex(masked, 16), "00aa5555555555555555555555555555");
    MaskDigest16(masked, masked, &digest);
    EXPECT_EQ(Hex(masked, 16), Hex(source, 16));
}

TEST(SHA256Digest, ReadsHexText)
{
    const std::string digits = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    std::string upper = digits, spaced;
    for (char& c : upper)
        c = toupper(c);
    for (size_t i = 0; i < digits.size(); i += 2)
        spaced += " " + digits.substr(i, 2);
    // Digits of either case are read and white space is skipped. Bytes that the text doesn't
    // supply become zero: 62 digits fill 31 bytes and leave the last one 00, and a leading x gives
    // only zeros. None of this counts as an error.
    struct { std::string text, value; } cases[] = {
        {digits, digits},
        {upper, digits},
        {spaced + "\n", digits},
        {std::string(64, '0'), Clear(SHA256Digest::kNullDigest)},
        {"", std::string(64, '0')},
        {digits.substr(0, 62), digits.substr(0, 62) + "00"},
        {"x" + digits, std::string(64, '0')},
    };
    for (const auto& c : cases) {
        // Both start with another value, so anything left over from it would show.
        SHA256Digest fromText("old", 3), fromHandle("old", 3);
        LStrHandle handle = NewText(c.text);
        EXPECT_EQ(SHA256DigestFromHexText(&fromText, c.text.c_str()), kNoErr) << c.text;
        EXPECT_EQ(SHA256DigestFromLStr(&fromHandle, &handle), kNoErr) << c.text;
        EXPECT_EQ(Clear(fromText), c.value) << c.text;
        EXPECT_EQ(Clear(fromHandle), c.value) << c.text;
        DSDisposeHandle(handle);
    }
    LStrHandle none = nullptr;
    SHA256Digest digest("old", 3);
    EXPECT_EQ(SHA256DigestFromLStr(&digest, &none), kNoErr);
    EXPECT_EQ(digest, SHA256Digest::kNullDigest);
}

TEST(GetMD5Digest, GivesARandomValueAndItsDigest)
{
    // The second handle carries a phrase in and the digest out. This text is one character longer
    // than the mode phrase in the next test, so data is overwritten with 16 random bytes.
    LStrHandle data = NewText(""), digest = NewText("PlumFoxRavenKite77!");
    ASSERT_EQ(GetMD5Digest(data, digest), 0);
    std::string first = TextOf(data);
    MD5Digest expected;
    ComputeScrambledMD5OfLStr(&expected, data);
    EXPECT_EQ(first.size(), 16u);
    EXPECT_EQ(Hex(TextOf(digest).data(), 16), Clear(expected));
    EXPECT_EQ(TextOf(digest).size(), 16u);
    ASSERT_EQ(GetMD5Digest(data, digest), 0);
    EXPECT_NE(TextOf(data), first);
    EXPECT_EQ(GetMD5Digest(nullptr, digest), 1);
    EXPECT_EQ(GetMD5Digest(data, nullptr), 1);
    DSDisposeHandle(data);
    DSDisposeHandle(digest);
}

TEST(GetMD5Digest, DigestsTheCallersTextForTheModePhrase)
{
    // The exact phrase selects the other mode: the caller's text stays as it is and its digest
    // replaces the phrase, which must be written again before another such call.
    LStrHandle data = NewText("abc"), digest = NewText("PlumFoxRavenKite77");
    ASSERT_EQ(GetMD5Digest(data, digest), 0);
    EXPECT_EQ(TextOf(data), "abc");
    EXPECT_EQ(Hex(TextOf(digest).data(), TextOf(digest).size()), "900150983cd24fb0d6963f7d28e17f72");
    DSDisposeHandle(data);
    DSDisposeHandle(digest);
}

}  // namespace
