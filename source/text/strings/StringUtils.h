// Conversions between std::string and the engine's own strings, and small algorithms that
// std::string lacks.
// The plain conversions throw when memory is exhausted. The Convert functions never throw: they
// return kArgErr for a null output and kMemErr for any exception. Wide text has 16-bit characters.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include <string>
#include <vector>

namespace StringUtils {
extern const std::string kEmptyNarrowString;
extern const std::u16string kEmptyWideString;
}  // namespace StringUtils

// Convert to the engine's strings. The handle variable that h points to may hold null.
LStrHandle StdStringToLStr(const std::string& s, LStrHandle* h);
[[nodiscard]] MgErr ConvertStdStringToLStr(const std::string& s, LStrHandle* h);
LStrHandle NewLStrFromStdString(const std::string& s);
PStr StdStringToPStr(const std::string& s, PStr to);  // cut at 255 characters
[[nodiscard]] MgErr ConvertStdStringToPStr(const std::string& s, PStr to);

// Convert to std::string. If `dispose` is 1, the handle is disposed of afterwards.
std::string* PStrToStdString(ConstPStr p, std::string* out);
std::string StdStringFromPStr(ConstPStr p);
[[nodiscard]] MgErr ConvertPStrToStdString(ConstPStr p, std::string* out);
CPP_API [[nodiscard]] MgErr ConvertCStrToStdString(std::string* out, const char* s);
std::string* LStrPtrToStdString(OrNull<const LStr*> s, std::string* out);
CPP_API [[nodiscard]] MgErr ConvertLStrPtrToStdString(OrNull<const LStr*> s, std::string* out);
std::string StdStringFromLStrPtr(OrNull<const LStr*> s);
std::string* LStrToStdString(OrNull<LStrHandle> h, std::string* out, TrueIfOne dispose = 0);
[[nodiscard]] MgErr ConvertLStrToStdString(OrNull<LStrHandle> h, std::string* out, TrueIfOne dispose = 0);
std::string StdStringFromLStr(OrNull<LStrHandle> h, TrueIfOne dispose = 0);
[[nodiscard]] MgErr CopyStdString(std::string* out, const std::string& in);

// Return -1, 0 or 1.
int32_t StdStringCompareNoCase(const std::string& a, const std::string& b);
CPP_API int32_t StdWStringCompareNoCase(const std::u16string& a, const std::u16string& b);
bool StdStringEqualNoCase(const std::string& a, const std::string& b);
CPP_API bool StdStringStartsWith(const std::string& s, const std::string& start);
CPP_API bool StdStringEndsWith(const std::string& s, const std::string& end);
bool StdStringIsQuoted(const std::string& s);  // in double or single quotes; a single quotation mark counts as quoted
CPP_API void StdStringToLower(std::string& s);
CPP_API void StdStringToUpper(std::string& s);

enum : int32_t { kTrimStart = 1, kTrimEnd = 2, kTrimBoth = 3 };
// Removes blanks and tabs from the given sides.
void TrimStdString(std::string& s, int32_t sides);

CPP_API uint32_t StdStringHash(const std::string& s, bool upper);  // hashes up to the first 0 byte, with the same result as PStrHash

void JoinStdStrings(const std::vector<std::string>& parts, const std::string& separator, std::string* out);
// Splits s at every character of delimiters. If skipEmpty is 1, empty pieces are left out.
void SplitStdString(const std::string& s, const std::string& delimiters, std::vector<std::string>* out,
                    bool skipEmpty);
// Returns the number of replacements. Inserted text isn't searched again. An empty search text is
// never found.
int32_t StdStringReplaceAll(std::string* s, const std::string& find, const std::string& replacement);

// Replaces the string's text by text formatted as SPrintf does.
void StdPrintf(std::string* s, const char* format, ...);

// Text that can't be converted is reported and gives an empty result.
std::string* WideToNarrow(const std::u16string& w, std::string* out);
std::string WideToNarrowString(const std::u16string& w);
CPP_API LStrHandle StdWideStringToLStr(const std::u16string& w, LStrHandle* h);
CPP_API LStrHandle NewLStrFromWideString(const std::u16string& w);
std::u16string* NarrowToWide(const std::string& s, std::u16string* out, bool utf8 = 0);  // utf8 must be 0
std::u16string NarrowToWideString(const std::string& s, bool reserved = 0);
CPP_API std::u16string* LStrToWideStringInto(OrNull<LStrHandle> h, std::u16string* out, TrueIfOne dispose = 0);
CPP_API std::u16string LStrToWideString(OrNull<LStrHandle> h, TrueIfOne dispose = 0);
std::string* WideToNarrowTruncated(const std::u16string& w, std::string* out);  // keeps the low 8 bits of each character
CPP_API std::string* NarrowToSingleByte(const std::string& s, std::string* out);
