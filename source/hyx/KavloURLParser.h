// The grammar of network-transport addresses.
#pragma once
#include "core/Types.h"
#include <cstdint>
#include <string_view>
#include <vector>

namespace fq::hyx::kurlparse {

constexpr char16_t kSlash = u'\\', kDot = u'.', kQuote = u'\'';
constexpr char16_t kSpecial[] = u"\\.'\r\n";  // ends an unquoted name

enum Result : int32_t {
    kComplete = 0,
    kNoItems = 2,          // ends behind the process, or has nothing at all
    kNoMachine = 3,        // ends behind the two leading backslashes
    kNoProcess = 4,        // ends behind the machine
    kThreeSlashes = 5,
    kBadMachineEnd = 7,    // the machine is not followed by a backslash
    kTwoSeparators = 8,
    kBadProcessEnd = 9,    // the process is not followed by a backslash
    kBadEnd = 11,          // ".." is not followed by a backslash, or something follows the last name
    kNoName = 12,
    kBadMachine = 13,
    kOpenQuote = 14,
};
constexpr bool IsValid(Result result) { return result == kComplete || (result >= kNoItems && result <= kNoProcess); }

// A name as it stands in the text, with its quotes, or "..".
struct Token {
    std::u16string_view text;
    char16_t separator;  // before it; 0 for the first
};

// The tokens are those up to the end or the error; they may be null.
Result Parse(std::u16string_view text, OrNull<std::vector<Token>*> tokens);

}  // namespace fq::hyx::kurlparse
