// MD5 and SHA-256 digests of passwords and signatures. Their values are masked with the address of the digest object,
// so that a memory image shows no digest. Copying an object as a plain block of memory therefore destroys its value:
// use the copy operations. A record filled with zero doesn't hold the all-zero value either: construct it, or use the
// Clear operation.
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
// Masks 16 bytes, as library files store them, with one byte derived from the value. Calling it again unmasks
// them. This doesn't protect a secret. The destination may be the source.
CPP_API uint8_t* MaskDigest16(uint8_t destination[16], const uint8_t source[16], const MD5Digest* value);
int32_t ScrambledDigestsEqual(const MD5Digest* a, const MD5Digest* b);
CPP_API int32_t ScrambledDigestsDiffer(const MD5Digest* a, const MD5Digest* b);
CPP_API void ScrambleDigestInPlace(MD5Digest* digest);  // masks a clear value, or unmasks a masked one

// Eight 32-bit words. Written as bytes, most significant first, they are the output that the standard defines.
struct SHA256Digest {
    static const SHA256Digest kNullDigest;  // stands for a missing signature

    SHA256Digest();  // the all-zero value
    SHA256Digest(const void* data, int32_t size);  // computes the digest of these bytes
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
// Read a digest from 64 hexadecimal digits. Bytes that the text lacks are 0. Return kNoErr for any text.
MgErr SHA256DigestFromHexText(SHA256Digest* digest, const char* hexText);
CPP_API MgErr SHA256DigestFromLStr(SHA256Digest* digest, const LStrHandle* hexText);
CPP_API void ScrambleSHA256DigestInPlace(SHA256Digest* digest);

// Digest of the empty text. It and the null digest are constructed before any other static object.
extern const MD5Digest kDefaultPassword;

// Fills dataInOut with 16 random bytes and phraseInOut with their MD5 digest. If phraseInOut holds the mode phrase,
// dataInOut is unchanged and phraseInOut receives its MD5 digest. Returns 0, or 1 for a null handle or if memory is
// exhausted.
OUTSIDE_API extern "C" int32_t GetMD5Digest(LStrHandle dataInOut, LStrHandle phraseInOut);
