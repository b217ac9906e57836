/*
 * Copies text between std::string, the engine's handles and Pascal strings, and 16-bit text, and
 * adds comparing, trimming, splitting and replacing. The plain conversions do the work and throw;
 * most Convert functions run the same code inside one template that turns exceptions into error
 * codes. Wide text reaches a handle, or comes from one, by way of a narrow std::string in the
 * system's code page, so both steps can fail on that path.
 */
#include "text/strings/StringUtils.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "platform/TextConversion.h"
#include "text/strings/FormattedText.h"
#include <algorithm>
#include <new>

// constinit guarantees that both strings exist before any constructor of a global object runs, so
// such constructors can use them.
constinit const std::string StringUtils::kEmptyNarrowString;
constinit const std::u16string StringUtils::kEmptyWideString;

// -- To the engine's strings

// Copies a text to a handle. Unlike SetLStrHandleText, this keeps a handle for an empty text, with a count of 0.
LStrHandle StdStringToLStr(const std::string& s, LStrHandle* h)
{
    // The size is the header plus the characters, without a terminator. If this fails, neither
    // text nor count has been written.
    if (DSSetHandleSizeOrNewHandle(h, kLStrHeader + uint32_t(s.size())))
        throw std::bad_alloc();
    MoveBlock(s.data(), (**h)->str, uint32_t(s.size()));
    (**h)->cnt = int32_t(s.size());
    return *h;
}

LStrHandle NewLStrFromStdString(const std::string& s)
{
    // A null handle makes StdStringToLStr create a new one, which then belongs to the caller.
    LStrHandle h = nullptr;
    return StdStringToLStr(s, &h);
}

PStr StdStringToPStr(const std::string& s, PStr to)
{
    // The limit is applied before the cast, since a length of 300 would otherwise become 44. The
    // buffer needs up to 256 bytes: the length byte and 255 characters.
    to[0] = uint8_t(std::min<size_t>(s.size(), 255));
    MoveBlock(s.data(), to + 1, to[0]);
    return to;
}

MgErr ConvertStdStringToPStr(const std::string& s, PStr to)
{
    if (!to)
        return kArgErr;
    StdStringToPStr(s, to);
    return kNoErr;
}

// -- To std::string

std::string* PStrToStdString(ConstPStr p, std::string* out) { return &out->assign(p + 1, p + 1 + p[0]); }
// The end comes from the length byte, so 0 bytes within the text are kept.
std::string StdStringFromPStr(ConstPStr p) { return std::string(p + 1, p + 1 + p[0]); }
std::string StdStringFromLStrPtr(OrNull<const LStr*> s) { return s ? std::string(s->str, s->str + s->cnt) : std::string(); }

std::string* LStrPtrToStdString(OrNull<const LStr*> s, std::string* out)
{
    *out = StdStringFromLStrPtr(s);
    return out;
}

std::string* LStrToStdString(OrNull<LStrHandle> h, std::string* out, TrueIfOne dispose)
{
    // Copying comes first. If it throws, the handle hasn't been disposed of and still belongs to
    // the caller.
    LStrPtrToStdString(h ? *h : nullptr, out);
    if (dispose == 1)
        DSDisposeHandle(h);
    return out;
}

std::string StdStringFromLStr(OrNull<LStrHandle> h, TrueIfOne dispose)
{
    std::string s;
    // LStrToStdString returns a pointer to s, so without the move the text would be copied once
    // more.
    return std::move(*LStrToStdString(h, &s, dispose));
}

// -- To std::string without exceptions

template <class Work> static MgErr Convert(const void* out, Work work)
{
    // This must come before work(), which writes through the same pointer.
    if (!out)
        return kArgErr;
    try {
        work();
        return kNoErr;
    } catch (...) {
        return kMemErr;
    }
}

MgErr ConvertStdStringToLStr(const std::string& s, LStrHandle* h) { return Convert(h, [&] { StdStringToLStr(s, h); }); }
MgErr ConvertPStrToStdString(ConstPStr p, std::string* out) { return Convert(out, [&] { PStrToStdString(p, out); }); }
// Only the output is checked for null; s must point to a terminated string.
MgErr ConvertCStrToStdString(std::string* out, const char* s) { return Convert(out, [&] { *out = s; }); }
MgErr CopyStdString(std::string* out, const std::string& in) { return Convert(out, [&] { *out = in; }); }

MgErr ConvertLStrPtrToStdString(OrNull<const LStr*> s, std::string* out)
{
    return Convert(out, [&] { LStrPtrToStdString(s, out); });
}

MgErr ConvertLStrToStdString(OrNull<LStrHandle> h, std::string* out, TrueIfOne dispose)
{
    return Convert(out, [&] { LStrToStdString(h, out, dispose); });
}

// -- Comparing

template <class String> static int32_t CompareNoCase(const String& a, const String& b)
{
    // Stops at the first difference or at the end of the shorter text.
    auto [left, right] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(),
                                       [](auto x, auto y) { return ToLower(x) == ToLower(y); });
    // If one text is the beginning of the other, the shorter one comes first: "ab" and "ABC" give
    // 0 - 1 = -1. If both have ended, the result is 0.
    if (left == a.end() || right == b.end())
        return (left != a.end()) - (right != b.end());
    return ToLower(*left) < ToLower(*right) ? -1 : 1;
}

int32_t StdStringCompareNoCase(const std::string& a, const std::string& b) { return CompareNoCase(a, b); }
int32_t StdWStringCompareNoCase(const std::u16string& a, const std::u16string& b) { return CompareNoCase(a, b); }

bool StdStringEqualNoCase(const std::string& a, const std::string& b)
{
    // BlockCaseCmp gets one length for both texts, so the sizes must be equal before it is called.
    return a.size() == b.size() && BlockCaseCmp(a.data(), b.data(), uint32_t(a.size())) == 0;
}

bool StdStringStartsWith(const std::string& s, const std::string& start) { return s.starts_with(start); }
bool StdStringEndsWith(const std::string& s, const std::string& end) { return s.ends_with(end); }

bool StdStringIsQuoted(const std::string& s)
{
    return !s.empty() && s.front() == s.back() && (s.front() == '"' || s.front() == '\'');
}

// -- Changing

void StdStringToLower(std::string& s) { StrToLower(s.data(), int32_t(s.size())); }
void StdStringToUpper(std::string& s) { StrToUpper(s.data(), int32_t(s.size())); }

void TrimStdString(std::string& s, int32_t sides)
{
    // If there are only blanks and tabs, nothing is found and the whole string is erased.
    if (sides & kTrimStart)
        s.erase(0, std::min(s.find_first_not_of(" \t"), s.size()));
    // Without any other character, find_last_not_of returns npos, and npos + 1 is 0, so that
    // everything is erased. In "a " it returns 0, and erasing starts at 1.
    if (sides & kTrimEnd)
        s.erase(s.find_last_not_of(" \t") + 1);
}

uint32_t StdStringHash(const std::string& s, bool upper)
{
    return TextHash(s.data(), uint32_t(StrLen(s.c_str())), upper != false);
}

void JoinStdStrings(const std::vector<std::string>& parts, const std::string& separator, std::string* out)
{
    out->clear();
    for (const std::string& part : parts) {
        // Compares addresses and not texts, so a later part that equals the first still gets its
        // separator. {"a", "", "b"} with "," becomes "a,,b". out must not be one of the parts,
        // because it is cleared first.
        if (&part != &parts.front())
            *out += separator;
        *out += part;
    }
}

void SplitStdString(const std::string& s, const std::string& delimiters, std::vector<std::string>* out,
                    bool skipEmpty)
{
    out->clear();
    // start may equal the size, so a delimiter at the end yields a last empty piece: "a,b," gives
    // "a", "b" and "". For the same reason an empty s gives one empty piece, unless those are
    // skipped.
    for (size_t start = 0, end; start <= s.size(); start = end + 1) {
        end = std::min(s.find_first_of(delimiters, start), s.size());
        if (skipEmpty != 1 || end > start)
            out->push_back(s.substr(start, end - start));
    }
}

int32_t StdStringReplaceAll(std::string* s, const std::string& find, const std::string& replacement)
{
    // An empty text would be found at `done` each time without moving it, and the loop would never
    // end.
    if (find.empty())
        return 0;
    std::string result;
    int32_t count = 0;
    size_t done = 0;
    // The search goes on behind the match, so matches don't overlap: replacing "aa" by "b" in
    // "aaa" finds one at 0, continues at 2 and gives "ba".
    for (size_t at; (at = s->find(find, done)) != std::string::npos; done = at + find.size(), count++)
        result.append(*s, done, at - done).append(replacement);
    // Until here *s is untouched, so it keeps its text if memory runs out while the result is
    // built.
    if (count)
        *s = std::move(result.append(*s, done));
    return count;
}

void StdPrintf(std::string* s, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    FormattedText text(format, args);
    va_end(args);
    if (text.Error())
        throw std::bad_alloc();
    // The string changes only after formatting has succeeded. The length is passed along, so 0
    // bytes in the text don't end it.
    s->assign(text.Text(), text.Text() + text.Length());
}

// -- Wide text

// Converts to the system's code page. It has one byte for each character, so the length doesn't change.
std::string* WideToNarrow(const std::u16string& w, std::string* out)
{
    int32_t length = int32_t(w.size());
    int32_t lossy = 0;
    out->assign(w.size(), '\0');
    // Fails if the count differs or if a character has no counterpart in the code page, which sets
    // lossy. Then the whole text is dropped, and not just that character.
    if (WideCharToMultiByte(0, 0, w.data(), length, out->data(), length, nullptr, &lossy) != length || lossy) {
        DBG_REPORT(kDWarnInternal, "wcstombs failed");
        out->clear();
    }
    return out;
}

std::u16string* NarrowToWide(const std::string& s, std::u16string* out, bool utf8)
{
    if (utf8) {
        DBG_REPORT(kDWarn, "UTF-8 to wide character conversion not implemented on VxWorks");
        return out;
    }
    int32_t length = int32_t(s.size());
    out->assign(s.size(), u'\0');
    // Relies on one character for each byte, as WideToNarrow does in the other direction.
    if (MultiByteToWideChar(0, 0, s.data(), length, out->data(), length) != length) {
        DBG_REPORT(kDWarnInternal, "mbstowcs failed");
        out->clear();
    }
    return out;
}

std::string WideToNarrowString(const std::u16string& w)
{
    std::string s;
    return std::move(*WideToNarrow(w, &s));
}

std::u16string NarrowToWideString(const std::string& s, bool reserved)
{
    std::u16string w;
    return std::move(*NarrowToWide(s, &w, reserved));
}

LStrHandle StdWideStringToLStr(const std::u16string& w, LStrHandle* h)
{
    // Text that the code page can't hold arrives here as an empty string, so the handle gets a
    // count of 0.
    return StdStringToLStr(WideToNarrowString(w), h);
}

LStrHandle NewLStrFromWideString(const std::u16string& w) { return NewLStrFromStdString(WideToNarrowString(w)); }

std::u16string* LStrToWideStringInto(OrNull<LStrHandle> h, std::u16string* out, TrueIfOne dispose)
{
    // With dispose set to 1, the handle is gone before the text is widened, even if widening then
    // fails.
    return NarrowToWide(StdStringFromLStr(h, dispose), out);
}

std::u16string LStrToWideString(OrNull<LStrHandle> h, TrueIfOne dispose)
{
    return NarrowToWideString(StdStringFromLStr(h, dispose));
}

std::string* WideToNarrowTruncated(const std::u16string& w, std::string* out)
{
    // Each character is simply narrowed, without a report: U+0141 becomes 0x41, an A.
    return &out->assign(w.begin(), w.end());
}

std::string* NarrowToSingleByte(const std::string& s, std::string* out)
{
    // Bytes whose wide character is above 0xFF change. If the code page is Windows-1252, 0x80
    // becomes U+20AC and then 0xAC.
    return WideToNarrowTruncated(NarrowToWideString(s), out);
}
