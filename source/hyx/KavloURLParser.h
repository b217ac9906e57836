// The grammar of network-transport addresses.
#pragma once
#include "core/Types.h"
#include <cstdint>
#include <string_view>
#include <vector>

namespace fq::hyx::kurlparse {

constexpr char16_t kSlash = u'\\', kDot = u'.', kQuote = u'\'';
constexpr char16_t kSpecial[] = u"\\.'\r\n";  // characters that end an unquoted name

enum Result : int32_t {
    kComplete = 0,
    kNoItems = 2,          // the address ends after the process, or is empty
    kNoMachine = 3,        // the address ends after the two leading backslashes
    kNoProcess = 4,        // the address ends after the machine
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

// One name exactly as written in the address, including its quotes, or "..".
struct Token {
    std::u16string_view text;
    char16_t separator;  // the separator before the name; 0 for the first
};

// Splits an address into tokens. After an error, tokens holds those before the error. It may be null.
Result Parse(std::u16string_view text, OrNull<std::vector<Token>*> tokens);

}  // namespace fq::hyx::kurlparse
