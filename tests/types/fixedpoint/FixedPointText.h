// Shows a fixed-point value for tests: its word, word length, integer word length and signedness.
#pragma once
#include "types/fixedpoint/FXP.h"
#include <ostream>
#include <string>

inline std::string Shown(const FXP& value)
{
    const std::string word = value.IsSigned() ? std::to_string(int64_t(value.Bits())) : std::to_string(value.Bits());
    return word + " " + std::to_string(value.WordLength()) + "/" + std::to_string(value.IntegerWordLength()) + (value.IsSigned() ? "s" : "u");
}

inline void PrintTo(const FXP& value, std::ostream* out) { *out << Shown(value) << " = " << value.ToFloat64(); }
