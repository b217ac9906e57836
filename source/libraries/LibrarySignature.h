// Locks, passwords and signatures of library files. A file never holds a password, only its digest. One with a password
// ends with a signature, the digest of its text without line ends.
#pragma once
#include "core/digests/Digest.h"
#include <string>

class LinkIdentity;
class IjqProjectDataItem;

// 32 hexadecimal digits. kSignatureErr: they aren't, and the digest stays.
[[nodiscard]] MgErr MD5DigestFromText(MD5Digest* digest, const char* hexDigits, uint32_t length);  // length: 32, else kSignatureErr
bool IsLockWord(const std::string& textOrNone);  // "locked", or the beginning of it, even an empty one

struct LibrarySignature {
    bool isThere = false;
    MD5Digest digest;
    uint32_t size = 0;  // of the signature in the file
};
uint32_t SizeWithoutLineEnds(const char* bytes, uint32_t size);  // those at the end
// At the end of the bytes. kSignatureErr: what stands there is no digest.
[[nodiscard]] MgErr FindLibrarySignature(const char* bytes, uint32_t size, LibrarySignature* signature);
[[nodiscard]] MgErr ComputeLibraryFileDigest(const char* bytes, uint32_t size, MD5Digest* digest);

// *sizeInOut becomes that of the text without its signature. kSignatureErr: it is not the text's. The digest of what a host sends is
// known, and may be that of another form of the text.
[[nodiscard]] MgErr CheckLibrarySignature(const char* bytes, uint32_t* sizeInOut, OrNull<const MD5Digest*> known, MD5Digest* digest, bool* isSigned);
// kSignatureErr: a library with a password is not signed, or one without is.
[[nodiscard]] MgErr CheckLibraryLock(IjqProjectDataItem* root, bool isSigned, const LinkIdentity& identity);
