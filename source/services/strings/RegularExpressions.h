// Perl-compatible regular expressions for strings. Offsets count bytes.
//
// A pattern ends at its first zero byte. In the subject, a zero byte is a character like any other. Both cases give
// kZeroInTextErr, but the results are valid.
#pragma once
#include "core/Int32Array.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include <memory>
#include <string>
#include <string_view>

enum RegExpErr : int32_t {
    kBadPatternErr = -4600,    // minus the number of the error in the pattern, 1 to 44
    kMatchTooDeepErr = -4701,  // the search needs more steps than the limits allow
    kZeroInTextErr = -4702,
};

// The number of steps, plus an amount for the text's length, after which a search stops with kMatchTooDeepErr. Reaching it
// takes many seconds. Tests lower it.
extern constinit uint64_t gMostRegExpSteps;

// `offsets` receives pairs of start and end: first those of the whole match, then those of each group. Groups that took no
// part in the match have -1. After an error it is empty. *offsets may be null.
[[nodiscard]] MgErr RegExpCompileAndMatch(OrNull<const char*> pattern, int32_t patternLength, const char* subject, int32_t subjectLength,
                                          bool caseInsensitive, bool multiline, int32_t startOffset, Int32ArrayHandle* offsets);
// With `literal`, the pattern is plain text.
CPP_API [[nodiscard]] MgErr MatchRegExp(OrNull<LStrHandle> pattern, OrNull<LStrHandle> subject, bool caseInsensitive, bool multiline, bool literal,
                                            int32_t startOffset, Int32ArrayHandle* offsets);

// Matches one pattern against many texts, and compiles it only once. An invalid pattern matches nothing; an empty one
// matches everything.
class RegExpFilter {
public:
    RegExpFilter(OrNull<LStrHandle> pattern, bool caseInsensitive);
    ~RegExpFilter();
    bool Matches(std::string_view text);

private:
    bool HasNeeded(std::string_view text) const;

    std::unique_ptr<class RegExpression> m_expression;  // null if the pattern is empty
    std::string m_needed;                               // a text that each match contains, to reject others quickly
    bool m_isBad = false;
};

CPP_API [[nodiscard]] MgErr EscapeRegExp(LStrHandle text);  // in place

// Replaces matches. In the replacement, $1 or ${12} stands for a group, and \ makes the next character literal. *past
// receives the offset in the result from which to search further, or -1 without a match. Both outputs may be null.
MgErr RegExpReplace(OrNull<LStrHandle> pattern, OrNull<LStrHandle> replacement, LStrHandle* stringInOut, Bool32 caseInsensitive, Bool32 multiline,
                    Bool32 literal, int32_t startOffset, Bool32 replaceAll, OrNull<int32_t*> replacements, OrNull<int32_t*> past);
