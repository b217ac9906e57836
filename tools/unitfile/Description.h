// What a program unit has beside its code, as a text that a person writes, with one thing a line:
//
//   input  step  I32 1       a terminal that callers and panels set, and its default
//   output total I32
//   keep   count I32         a value that stays from run to run
//   clump  Main              a piece of code with a turn of its own; the first one starts the run
//
// "#" starts a comment. Types: I8 U8 I16 U16 I32 U32 I64 U64 SGL DBL Boolean String.
#pragma once
#include <string>
#include <vector>

enum class DatumUse { kInput, kOutput, kKeep };

struct UnitDatum {
    DatumUse use;
    std::string name;
    std::string type;
    std::string value;  // empty: the type's own default
};

struct UnitDescription {
    std::vector<UnitDatum> data;  // terminals in the order of the connector pane
    std::vector<std::string> clumps;

    std::vector<const UnitDatum*> Terminals() const;
    std::vector<const UnitDatum*> Kept() const;
};

// Throws std::runtime_error, which says the line and what is wrong with it.
UnitDescription ReadDescription(const std::string& text);
