/*
 * Computes SHA-256 digests, reads them from hexadecimal text, and keeps them masked with the
 * address of their object. Both sources produce eight clear words, which SetScrambledSHA256Digest
 * masks for the destination. Comparing and assigning unmask with the source's address first. The
 * constructors and operators only forward to these functions.
 */
#include "core/digests/Digest.h"
#include "core/digests/DigestBlocks.h"
#include "core/SmallHelpers.h"
#include <algorithm>
#include <array>
#include <bit>
#include <cctype>
#include <cstring>
#include <utility>

static constexpr std::array<uint32_t, 8> kInitHash = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                                                      0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
static constexpr uint32_t kCapK[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2};

// The compiler unrolls the rounds, so that the state remains in registers. The schedule only keeps the last 16 words.
template <int kStep> [[gnu::always_inline]] static inline void SHA256Step(std::array<uint32_t, 8>& s, uint32_t* words)
{
    // The 16 words form a ring. At step t, slot t % 16 still holds the word of step t - 16, and
    // the offsets 1, 9 and 14 reach those of steps t - 15, t - 7 and t - 2. So step 16 adds to
    // slot 0 values from the slots 1, 9 and 14.
    uint32_t& word = words[kStep % 16];
    if (kStep >= 16) {
        uint32_t w15 = words[(kStep + 1) % 16], w2 = words[(kStep + 14) % 16];
        word += words[(kStep + 9) % 16] + (std::rotr(w15, 7) ^ std::rotr(w15, 18) ^ w15 >> 3) +
                (std::rotr(w2, 17) ^ std::rotr(w2, 19) ^ w2 >> 10);
    }
    // Rotates the eight roles through the array instead of moving the values. Step 0 writes the
    // new a to s[7] and the new e to s[3], exactly where step 1 finds at(0) and at(4).
    auto at = [&s](int i) -> uint32_t& { return s[(64 + i - kStep) % 8]; };
    uint32_t a = at(0), b = at(1), c = at(2), e = at(4), f = at(5), g = at(6);
    // Must read at(7) before it is overwritten below.
    uint32_t sum = at(7) + (std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25)) + (g ^ (e & (f ^ g))) + kCapK[kStep] + word;
    at(3) += sum;
    at(7) = sum + (std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22)) + ((a & b) | (c & (a | b)));
}

void SHA256Transform(uint32_t stateInOut[8], const uint8_t block[64])
{
    uint32_t words[16];  // big-endian, as the processor is
    // The copy allows a block at any alignment, and gives the steps a buffer that they may
    // overwrite with later words.
    std::memcpy(words, block, sizeof words);
    std::array<uint32_t, 8> s;
    std::copy_n(stateInOut, 8, s.begin());
    [&]<int... kStep>(std::integer_sequence<int, kStep...>) {
        (SHA256Step<kStep>(s, words), ...);
    }(std::make_integer_sequence<int, 64>());
    // 64 is a multiple of 8, so each role is back at its first index here.
    for (int i = 0; i < 8; i++)
        stateInOut[i] += s[i];
}

// The size must not be negative. The hash is also the running state and is written before the data
// is read, so the two must not overlap.
void ComputeSHA256(const void* data, int32_t size, uint32_t hash[8])
{
    std::copy(kInitHash.begin(), kInitHash.end(), hash);
    // Unlike in MD5, the length needs no byte swap: SHA-256 expects the highest byte first, as the
    // processor stores it.
    ForEachPaddedBlock(data, size, uint64_t(size) * 8, [=](const uint8_t* block) { SHA256Transform(hash, block); });
}

// Masks or unmasks a digest: XORs it with a key that depends on the address of the masked form.
static void Mask(const SHA256Digest* place, const uint32_t* from, uint32_t* to)
{
    uint32_t key = uint32_t(reinterpret_cast<uintptr_t>(place)) ^ 0xC35A1F78;
    for (int i = 0; i < 8; i++) {
        to[i] = from[i] ^ key;
        // The rotations add up: word 0 uses the key itself, word 1 the key rotated by 3 bits, word
        // 2 by 7 and word 3 by 12.
        key = std::rotr(key, i + 3);
    }
}

// XOR with the same key undoes itself, so these three functions differ only in where the clear and
// the masked form are.
void ScrambleSHA256DigestInPlace(SHA256Digest* digest) { Mask(digest, digest->masked, digest->masked); }
void SetScrambledSHA256Digest(SHA256Digest* digest, const uint32_t clear[8]) { Mask(digest, clear, digest->masked); }
void UnscrambleSHA256DigestTo(const SHA256Digest* source, uint32_t clear[8]) { Mask(source, source->masked, clear); }

void ClearScrambledSHA256Digest(SHA256Digest* digest)
{
    static constexpr uint32_t kZero[8] = {};
    SetScrambledSHA256Digest(digest, kZero);
}

void ComputeScrambledSHA256(SHA256Digest* digest, const void* data, int32_t size)
{
    uint32_t clear[8];
    ComputeSHA256(data, size, clear);
    SetScrambledSHA256Digest(digest, clear);
}

int32_t SHA256DigestsEqual(const SHA256Digest* a, const SHA256Digest* b)
{
    // The masks depend on the addresses, so the masked words can't be compared directly.
    uint32_t clearA[8], clearB[8];
    UnscrambleSHA256DigestTo(a, clearA);
    UnscrambleSHA256DigestTo(b, clearB);
    return std::equal(clearA, clearA + 8, clearB);
}

// Reads 32 bytes in hexadecimal. Each has one or two digits, and may follow white space. Those that the text lacks are 0.
static MgErr FromHex(SHA256Digest* digest, const char* text, const char* end)
{
    uint8_t bytes[32]{};
    for (uint8_t& byte : bytes) {
        // White space is skipped only before a byte, not between its digits: "1 2" gives the bytes
        // 01 and 02, but "12" gives 12. The cast is needed because isspace doesn't accept negative
        // values.
        while (text < end && std::isspace(uint8_t(*text)))
            text++;
        int32_t high = text < end ? HexDigitValue(*text++) : -1;
        // The end of the text or another character stops the reading without an error, and the
        // remaining bytes stay 0.
        if (high < 0)
            break;
        // The second digit is only looked at, and consumed if it is one. So "ABC" gives AB and 0C.
        int32_t low = text < end ? HexDigitValue(*text) : -1;
        text += low >= 0;
        byte = uint8_t(low < 0 ? high : high << 4 | low);
    }
    uint32_t clear[8];
    // On this big-endian processor the copy makes the first byte of the text the highest of the
    // first word, as in the results of ComputeSHA256.
    std::memcpy(clear, bytes, sizeof clear);
    SetScrambledSHA256Digest(digest, clear);
    return kNoErr;
}

MgErr SHA256DigestFromHexText(SHA256Digest* digest, const char* hexText) { return FromHex(digest, hexText, hexText + std::strlen(hexText)); }

MgErr SHA256DigestFromLStr(SHA256Digest* digest, const LStrHandle* hexText)
{
    // Stands in for a null handle. Its count of 0 makes start and end equal, so the result is the
    // all-zero digest.
    const LStr empty{};
    const LStr* s = *hexText ? **hexText : &empty;
    auto* start = reinterpret_cast<const char*>(s->str);
    return FromHex(digest, start, start + s->cnt);
}

SHA256Digest::SHA256Digest() { ClearScrambledSHA256Digest(this); }
SHA256Digest::SHA256Digest(const void* data, int32_t size) { ComputeScrambledSHA256(this, data, size); }
// The assignment doesn't read the old value of its destination, so it works on an object that
// isn't initialized yet.
SHA256Digest::SHA256Digest(const SHA256Digest& other) { *this = other; }
bool SHA256Digest::operator==(const SHA256Digest& other) const { return SHA256DigestsEqual(this, &other); }

SHA256Digest& SHA256Digest::operator=(const SHA256Digest& other)
{
    // Clear words in between replace the source's mask by that of this object, and allow
    // self-assignment.
    uint32_t clear[8];
    UnscrambleSHA256DigestTo(&other, clear);
    SetScrambledSHA256Digest(this, clear);
    return *this;
}

// The default constructor gives it the all-zero value and needs nothing but constants, so it can
// run this early.
[[gnu::init_priority(200)]] const SHA256Digest SHA256Digest::kNullDigest;
