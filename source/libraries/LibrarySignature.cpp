/*
 * Reads and checks the signature tag at the end of a library's text, and whether the library's
 * lock setting agrees with it. CheckLibrarySignature trims line ends, cuts off the tag and
 * compares its digest with that of the remaining bytes. CheckLibraryLock takes the resulting kind
 * of signed flag and compares it with the lock property.
 */
#include "libraries/LibrarySignature.h"
#include "core/JQExcept.h"
#include "core/SmallHelpers.h"
#include "libraries/LibraryItem.h"
#include "libraries/project/PropertyVariants.h"
#include "linker/graph/LinkIdentity.h"
#include <algorithm>
#include <string_view>

MgErr MD5DigestFromText(MD5Digest* digest, const char* hexDigits, uint32_t length)
{
    uint8_t clear[16];
    if (length != 2 * sizeof(clear))
        return kSignatureErr;
    // Two digits make one byte: "3f" gives 3 << 4 | 15, which is 63. On a bad digit the caller's
    // digest stays untouched.
    for (uint32_t i = 0; i < sizeof(clear); i++) {
        const int32_t high = HexDigitValue(hexDigits[2 * i]), low = HexDigitValue(hexDigits[2 * i + 1]);
        if (high < 0 || low < 0)
            return kSignatureErr;
        clear[i] = uint8_t(high << 4 | low);
    }
    SetScrambledDigest(digest, clear);
    return kNoErr;
}

// Accepts every prefix of "locked", the empty text included: "lock" passes, "locked2" doesn't.
bool IsLockWord(const std::string& textOrNone) { return std::string_view("locked").starts_with(textOrNone); }

static bool IsLineEnd(char c) { return c == '\r' || c == '\n'; }

uint32_t SizeWithoutLineEnds(const char* bytes, uint32_t size)
{
    while (size > 0 && IsLineEnd(bytes[size - 1]))
        size--;
    return size;
}

MgErr FindLibrarySignature(const char* bytes, uint32_t size, LibrarySignature* signature)
{
    constexpr std::string_view kStart = "<?sig ";
    constexpr uint32_t kDigits = 32;
    const std::string_view text(bytes, size);
    for (const std::string_view end : {std::string_view("?>"), std::string_view(">")}) {
        // The tag has a fixed length, 40 bytes with "?>" or 39 with ">", so its start is tested at
        // one place only.
        const size_t length = kStart.size() + kDigits + end.size();
        if (size < length || !text.ends_with(end) || text.substr(size - length, kStart.size()) != kStart)
            continue;
        // The size is set even if the digits turn out to be bad.
        signature->size = uint32_t(length);
        const MgErr err = MD5DigestFromText(&signature->digest, bytes + size - length + kStart.size(), kDigits);
        signature->isThere = !err;
        return err;
    }
    // Having no tag is no error.
    return kNoErr;
}

MgErr ComputeLibraryFileDigest(const char* bytes, uint32_t size, MD5Digest* digest)
{
    return CodeOf([&] {
        std::string text;
        text.reserve(size);
        // Line ends don't count, so changing "\r\n" to "\n" leaves the digest the same.
        std::copy_if(bytes, bytes + size, std::back_inserter(text), [](char c) { return !IsLineEnd(c); });
        ComputeScrambledMD5(digest, text.data(), uint32_t(text.size()));
    });
}

MgErr CheckLibrarySignature(const char* bytes, uint32_t* sizeInOut, OrNull<const MD5Digest*> known, MD5Digest* digest, bool* isSigned)
{
    LibrarySignature signature;
    *sizeInOut = SizeWithoutLineEnds(bytes, *sizeInOut);
    MgErr err = FindLibrarySignature(bytes, *sizeInOut, &signature);
    *sizeInOut -= signature.size;
    *isSigned = signature.isThere;
    if (!err && known) {
        *digest = *known;
        return kNoErr;
    }
    if (!err)
        err = ComputeLibraryFileDigest(bytes, *sizeInOut, digest);
    // An unsigned file passes, with its digest filled in.
    return err || !signature.isThere || signature.digest == *digest ? err : kSignatureErr;
}

MgErr CheckLibraryLock(IjqProjectDataItem* root, bool isSigned, const LinkIdentity& identity)
{
    const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(root, IID_IjqProjectPropertyBag);
    if (!bag)
        return kArgErr;
    JqVariant* read = nullptr;
    int32_t found = 0;
    MgErr err = GetPropertyBagItem(identity.GetContext(), bag.Get(), kLibLockedKey, &read, &found, nullptr);
    // Takes ownership before the error test, so that an early return frees the value too.
    const std::unique_ptr<JqVariant> lock(read);
    if (err)
        return err;
    bool hasPassword = false;
    if (found && lock)
        err = CodeOf([&] {
            MgErr textErr = kNoErr;
            hasPassword = !IsLockWord(TextOf(*lock, &textErr));
            return textErr;
        });
    // A password requires a signature, and a signature requires a password. A plain "locked" in a
    // signed file fails.
    return err ? err : hasPassword == isSigned ? kNoErr : kSignatureErr;
}
