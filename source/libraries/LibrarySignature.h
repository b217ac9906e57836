// Locks, passwords and signatures of library files. A file never contains a password, only its digest. A file with a
// password ends with a signature: the digest of the file's text without line ends.
#pragma once
#include "core/digests/Digest.h"
#include <string>

class LinkIdentity;
class IjqProjectDataItem;

// Reads 32 hexadecimal digits. Returns kSignatureErr for anything else, and doesn't change the digest.
[[nodiscard]] MgErr MD5DigestFromText(MD5Digest* digest, const char* hexDigits, uint32_t length);
bool IsLockWord(const std::string& textOrNone);  // "locked", or any beginning of that word, even an empty text

struct LibrarySignature {
    bool isThere = false;
    MD5Digest digest;
    uint32_t size = 0;  // number of bytes of the signature in the file
};
uint32_t SizeWithoutLineEnds(const char* bytes, uint32_t size);  // ignores line ends at the end of the text
// Finds a signature at the end of the text. Returns kSignatureErr if it doesn't contain a digest.
[[nodiscard]] MgErr FindLibrarySignature(const char* bytes, uint32_t size, LibrarySignature* signature);
[[nodiscard]] MgErr ComputeLibraryFileDigest(const char* bytes, uint32_t size, MD5Digest* digest);

// Checks a signature, and subtracts its size from *sizeInOut. Returns kSignatureErr if it doesn't match the text.
// `known` is the digest of a library that a host has sent; it may belong to another form of the text.
[[nodiscard]] MgErr CheckLibrarySignature(const char* bytes, uint32_t* sizeInOut, OrNull<const MD5Digest*> known, MD5Digest* digest, bool* isSigned);
// Returns kSignatureErr if a library with a password isn't signed, or one without password is.
[[nodiscard]] MgErr CheckLibraryLock(IjqProjectDataItem* root, bool isSigned, const LinkIdentity& identity);
