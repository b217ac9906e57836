/*
 * Computes MD5 digests and keeps them masked with the address of the object that holds them.
 * ForEachPaddedBlock feeds the message to MD5Transform block by block, and SetScrambledDigest
 * masks the clear result for its destination. Copying and comparing go through clear bytes on the
 * stack, because masked bytes have no meaning at another address. GetMD5Digest takes the same
 * path, but hands its result out in clear.
 */
#include "core/digests/Digest.h"
#include "core/digests/DigestBlocks.h"
#include "core/JQGuid.h"
#include "core/memory/MemoryManager.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <utility>

// The compiler unrolls the rounds, so that the state remains in registers.

using MD5State = std::array<uint32_t, 4>;

// One row for each round; the column is the step modulo 4.
static constexpr uint32_t kRotation[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
static constexpr uint32_t kWordStep[4] = {1, 5, 3, 7};
static constexpr uint32_t kFirstWord[4] = {0, 1, 5, 0};

template <int kRound> static uint32_t Mix(uint32_t b, uint32_t c, uint32_t d)
{
    switch (kRound) {
    case 0: return d ^ (b & (c ^ d));
    case 1: return c ^ (d & (b ^ c));
    case 2: return b ^ c ^ d;
    default: return c ^ (b | ~d);
    }
}

// Runs one of the 64 steps. Everything that depends on kStep alone is computed at compile time, so
// a step has no table look-ups when it runs.
template <int kStep> [[gnu::always_inline]] static inline void MD5Step(MD5State& s, const uint32_t* words)
{
    constexpr int kRound = kStep / 16;
    // Each round visits all 16 words in its own order. Round 1 starts at word 1 and advances by 5,
    // so steps 16 to 19 use the words 1, 6, 11 and 0.
    constexpr uint32_t kWord = (kFirstWord[kRound] + kStep % 16 * kWordStep[kRound]) % 16;
    constexpr uint32_t kSine = uint32_t(4294967296.0 * __builtin_fabs(__builtin_sin(kStep + 1)));
    // The four roles rotate through the array instead of the values being moved. Step 0 writes
    // s[0]; step 1 writes s[3] and reads s[0] as its b. The 64 keeps the index from becoming
    // negative.
    uint32_t& a = s[(64 - kStep) % 4];
    uint32_t b = s[(65 - kStep) % 4], c = s[(66 - kStep) % 4], d = s[(67 - kStep) % 4];
    uint32_t sum = a + Mix<kRound>(b, c, d) + words[kWord] + kSine;
    constexpr uint32_t kBits = kRotation[kRound][kStep % 4];
    a = b + (sum << kBits | sum >> (32 - kBits));
}

static void MD5Transform(MD5State& state, const uint8_t* block)
{
    uint32_t words[16];
    for (int i = 0; i < 16; i++) {
        uint32_t word;
        std::memcpy(&word, block + 4 * i, sizeof word);
        // MD5 reads its words with the lowest byte first, but the processor is big-endian.
        words[i] = __builtin_bswap32(word);
    }
    MD5State s = state;
    // The comma fold runs the steps strictly in order, which they need because each uses the
    // result of the one before.
    [&]<int... kStep>(std::integer_sequence<int, kStep...>) {
        (MD5Step<kStep>(s, words), ...);
    }(std::make_integer_sequence<int, 64>());
    // After 64 steps, a multiple of 4, the roles are back at their first indices, so the elements
    // can be added pairwise.
    for (int i = 0; i < 4; i++)
        state[i] += s[i];
}

static void ComputeMD5(OrNull<const void*> data, uint32_t size, uint8_t clear[16])
{
    MD5State state{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    // Widened before the multiplication, because the number of bits exceeds 32 bits from 512 MB
    // on.
    uint64_t bits = __builtin_bswap64(uint64_t(size) * 8);  // lowest byte first, like all numbers of MD5
    ForEachPaddedBlock(data, size, bits, [&](const uint8_t* block) { MD5Transform(state, block); });
    // Swaps the words back, so that the bytes in memory have the order of a standard MD5 digest.
    for (uint32_t& word : state)
        word = __builtin_bswap32(word);
    std::memcpy(clear, state.data(), 16);
}

// Masks or unmasks a digest: XORs it with a key that depends on the address of the masked form.
static void Mask(const MD5Digest* place, const uint8_t* from, uint8_t* to)
{
    // The address must be that of the masked form in both directions, whether it is the source or
    // the destination.
    uint32_t key = uint32_t(reinterpret_cast<uintptr_t>(place)) ^ 0x5A3C96E1;
    // Byte i is XORed with the bits i to i + 7 of the key, so byte 15 uses bits 15 to 22. Each
    // byte is read before it is written, so both pointers may be the same.
    for (int i = 0; i < 16; i++, key >>= 1)
        to[i] = from[i] ^ uint8_t(key);
}

void ScrambleDigestInPlace(MD5Digest* digest) { Mask(digest, digest->masked, digest->masked); }
void UnscrambleDigestTo(const MD5Digest* source, uint8_t clear[16]) { Mask(source, source->masked, clear); }
void RevealScrambledDigest(const MD5Digest* source, uint8_t clear[16]) { UnscrambleDigestTo(source, clear); }

uint8_t* MaskDigest16(uint8_t destination[16], const uint8_t source[16], const MD5Digest* value)
{
    uint8_t clear[16], key = 0;
    RevealScrambledDigest(value, clear);
    // Folds the clear digest into one byte. The clear form is needed here: the masked bytes would
    // give a key that changes with the address of value.
    for (const uint8_t byte : clear)
        key ^= byte;
    for (int32_t i = 0; i < 16; i++)
        destination[i] = source[i] ^ key;
    return destination;
}

MD5Digest* SetScrambledDigest(MD5Digest* digest, const uint8_t clear[16])
{
    Mask(digest, clear, digest->masked);
    return digest;
}

void ClearScrambledDigest(MD5Digest* digest)
{
    static constexpr uint8_t kZero[16] = {};
    SetScrambledDigest(digest, kZero);
}

MD5Digest* AssignScrambledDigest(MD5Digest* destination, const MD5Digest* source)
{
    // The detour through clear bytes changes the mask from the source's address to the
    // destination's. It also makes assigning a digest to itself harmless.
    uint8_t clear[16];
    UnscrambleDigestTo(source, clear);
    return SetScrambledDigest(destination, clear);
}

void CopyScrambledDigest(MD5Digest* destination, const MD5Digest* source) { AssignScrambledDigest(destination, source); }

void ComputeScrambledMD5(MD5Digest* digest, OrNull<const void*> data, uint32_t size)
{
    uint8_t clear[16];
    ComputeMD5(data, size, clear);
    SetScrambledDigest(digest, clear);
}

void ComputeScrambledMD5OfLStr(MD5Digest* digest, OrNull<LStrHandle> text)
{
    // A null handle gives the digest of the empty text: with size 0 the null pointer is never
    // read.
    ComputeScrambledMD5(digest, text ? (*text)->str : nullptr, text ? (*text)->cnt : 0);
}

int32_t ScrambledDigestsEqual(const MD5Digest* a, const MD5Digest* b)
{
    // Equal digests at two addresses usually differ in their masked bytes, so both are unmasked
    // first.
    uint8_t clearA[16], clearB[16];
    UnscrambleDigestTo(a, clearA);
    UnscrambleDigestTo(b, clearB);
    return std::equal(clearA, clearA + 16, clearB);
}

int32_t ScrambledDigestsDiffer(const MD5Digest* a, const MD5Digest* b) { return !ScrambledDigestsEqual(a, b); }

MD5Digest::MD5Digest() { ClearScrambledDigest(this); }
MD5Digest::MD5Digest(const uint8_t clear[16]) { SetScrambledDigest(this, clear); }
MD5Digest::MD5Digest(const MD5Digest& other) { CopyScrambledDigest(this, &other); }
MD5Digest& MD5Digest::operator=(const MD5Digest& other) { return *AssignScrambledDigest(this, &other); }
bool MD5Digest::operator==(const MD5Digest& other) const { return ScrambledDigestsEqual(this, &other); }

// If the return value is built in another place than the local object, the copy constructor masks
// it again for the new address.
static MD5Digest DigestOfNothing()
{
    MD5Digest digest;
    ComputeScrambledMD5(&digest, nullptr, 0);
    return digest;
}
[[gnu::init_priority(200)]] const MD5Digest kDefaultPassword = DigestOfNothing();

// Exported digest of random data. If the caller passes the mode phrase, it is that of the caller's data.

static bool IsModePhrase(LStrHandle text)
{
    return std::string_view(reinterpret_cast<const char*>((*text)->str), (*text)->cnt) == "PlumFoxRavenKite77";
}

static MgErr SizeTo16(LStrHandle text)
{
    // The count is changed only after the resize succeeded, so that it never exceeds the memory of
    // the handle.
    MgErr err = DSSetHandleSize(text, kLStrHeader + 16);
    if (!err)
        (*text)->cnt = 16;
    return err;
}

int32_t GetMD5Digest(LStrHandle dataInOut, LStrHandle phraseInOut)
{
    if (!dataInOut || !phraseInOut)
        return 1;
    // The phrase must be checked before its handle is resized and overwritten with the result
    // below.
    if (!IsModePhrase(phraseInOut)) {
        if (SizeTo16(dataInOut))
            return 1;
        JQGuidType random;
        MakeRandomGUID(&random);
        std::memcpy((*dataInOut)->str, &random, sizeof random);
    }
    if (SizeTo16(phraseInOut))
        return 1;
    MD5Digest result;
    // Covers the 16 new random bytes, or in phrase mode the caller's whole text, whatever its
    // length.
    ComputeScrambledMD5OfLStr(&result, dataInOut);
    RevealScrambledDigest(&result, (*phraseInOut)->str);
    return 0;
}
