// Perl's regular expressions on strings. Offsets count bytes.
//
// Of the bytes of a string a 0 is one like the others, but a pattern ends there; either gives kZeroInTextErr, and the
// results count.
#pragma once
#include "core/Int32Array.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include <memory>
#include <string>
#include <string_view>

enum RegExpErr : int32_t {
    kBadPatternErr = -4600,    // less the number of what is wrong, 1 to 44
    kMatchTooDeepErr = -4701,  // the text would need more tries than the limits allow
    kZeroInTextErr = -4702,
};

// After so many steps of the pattern, and some for the text's length, a search ends with kMatchTooDeepErr: after many seconds. Tests lower it.
extern constinit uint64_t gMostRegExpSteps;

// Pairs of start and end, first of the whole match, then of each group; -1 for what had no part in it. After an error there
// are none. The handle variable may hold null.
[[nodiscard]] MgErr RegExpCompileAndMatch(OrNull<const char*> pattern, int32_t patternLength, const char* subject, int32_t subjectLength,
                                          bool caseInsensitive, bool multiline, int32_t startOffset, Int32ArrayHandle* offsets);
// With literal the pattern is plain text.
OUTSIDE_API [[nodiscard]] MgErr MatchRegExp(OrNull<LStrHandle> pattern, OrNull<LStrHandle> subject, bool caseInsensitive, bool multiline, bool literal,
                                            int32_t startOffset, Int32ArrayHandle* offsets);

// One pattern for many texts, compiled once. A bad one matches nothing, an empty one all.
class RegExpFilter {
public:
    RegExpFilter(OrNull<LStrHandle> pattern, bool caseInsensitive);
    ~RegExpFilter();
    bool Matches(std::string_view text);

private:
    bool HasNeeded(std::string_view text) const;

    std::unique_ptr<class RegExpression> m_expression;  // null: the pattern is empty
    std::string m_needed;                               // what each match contains
    bool m_isBad = false;
};

OUTSIDE_API [[nodiscard]] MgErr EscapeRegExp(LStrHandle text);  // in place

// The replacement holds $1 or ${12} for groups, and \ before a character that is meant literally. *past becomes where to look
// on in the result, or -1 without a match; both outputs may be null.
MgErr RegExpReplace(OrNull<LStrHandle> pattern, OrNull<LStrHandle> replacement, LStrHandle* stringInOut, Bool32 caseInsensitive, Bool32 multiline,
                    Bool32 literal, int32_t startOffset, Bool32 replaceAll, OrNull<int32_t*> replacements, OrNull<int32_t*> past);
