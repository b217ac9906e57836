// MD5 and SHA-256 digests of passwords and signatures. Neither holds its value in the clear: the stored bytes are
// masked with the address they lie at, so that a memory image shows no digest. Moving one as a plain block
// destroys its value; the copy operations here move it. A cleared record is no zero digest either: construct it,
// or use the Clear operation.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

struct MD5Digest {
    MD5Digest();  // the all-zero value
    explicit MD5Digest(const uint8_t clear[16]);
    MD5Digest(const MD5Digest& other);
    MD5Digest& operator=(const MD5Digest& other);
    bool operator==(const MD5Digest& other) const;

    uint8_t masked[16];
};
static_assert(sizeof(MD5Digest) == 16);

void ComputeScrambledMD5(MD5Digest* digest, OrNull<const void*> data, uint32_t size);
void ComputeScrambledMD5OfLStr(MD5Digest* digest, OrNull<LStrHandle> text);
void ClearScrambledDigest(MD5Digest* digest);
MD5Digest* SetScrambledDigest(MD5Digest* digest, const uint8_t clear[16]);
void CopyScrambledDigest(MD5Digest* destination, const MD5Digest* source);
MD5Digest* AssignScrambledDigest(MD5Digest* destination, const MD5Digest* source);
void UnscrambleDigestTo(const MD5Digest* source, uint8_t clear[16]);
void RevealScrambledDigest(const MD5Digest* source, uint8_t clear[16]);
// Hides 16 bytes as library files have them, behind one byte that comes from the value; a second call shows them again.
// This keeps no secret. The destination may be the source.
OUTSIDE_API uint8_t* MaskDigest16(uint8_t destination[16], const uint8_t source[16], const MD5Digest* value);
int32_t ScrambledDigestsEqual(const MD5Digest* a, const MD5Digest* b);
OUTSIDE_API int32_t ScrambledDigestsDiffer(const MD5Digest* a, const MD5Digest* b);
OUTSIDE_API void ScrambleDigestInPlace(MD5Digest* digest);  // masks a clear value, unmasks a masked one

// Eight 32-bit words; as bytes, each most significant first, they are the standard's output.
struct SHA256Digest {
    static const SHA256Digest kNullDigest;  // stands for a missing signature

    SHA256Digest();  // the all-zero value
    SHA256Digest(const void* data, int32_t size);  // the digest of these bytes
    SHA256Digest(const SHA256Digest& other);
    SHA256Digest& operator=(const SHA256Digest& other);
    bool operator==(const SHA256Digest& other) const;

    uint32_t masked[8];
};
static_assert(sizeof(SHA256Digest) == 32);

void SHA256Transform(uint32_t stateInOut[8], const uint8_t block[64]);
void ComputeSHA256(const void* data, int32_t size, uint32_t hash[8]);
void ComputeScrambledSHA256(SHA256Digest* digest, const void* data, int32_t size);
void ClearScrambledSHA256Digest(SHA256Digest* digest);
void SetScrambledSHA256Digest(SHA256Digest* digest, const uint32_t clear[8]);
void UnscrambleSHA256DigestTo(const SHA256Digest* source, uint32_t clear[8]);
int32_t SHA256DigestsEqual(const SHA256Digest* a, const SHA256Digest* b);
// 32 pairs of hexadecimal digits. Anything else gives kArgErr and the null digest.
[[nodiscard]] MgErr SHA256DigestFromHexText(SHA256Digest* digest, const char* hexText);  // 64 digits
OUTSIDE_API [[nodiscard]] MgErr SHA256DigestFromLStr(SHA256Digest* digest, const LStrHandle* hexText);  // 64 digits
OUTSIDE_API void ScrambleSHA256DigestInPlace(SHA256Digest* digest);

// The digest of the empty text. This and the null digest are built before any other static object.
extern const MD5Digest kDefaultPassword;

// Gives data 16 random bytes and digest their MD5. When digest holds the mode phrase instead, data stays and digest
// gets its MD5. 0, or 1 for a null handle or without memory.
// phraseInOut holds the phrase before the call, and the digest after it.
OUTSIDE_API extern "C" int32_t GetMD5Digest(LStrHandle dataInOut, LStrHandle phraseInOut);
OUTSIDE_API void SetMD5DigestModePhrase(const char* phraseToKeep);  // a setting: install it before anybody asks for a digest
