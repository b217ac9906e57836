// The types that a unit's description can name.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <string>

struct DatumType {
    std::string name;
    TDR (*td)(const std::string& name);
    const char* cType;
    uint8_t size;
    bool flat;             // holds no handle
    uint8_t copyRoutine;   // that the engine copies such a value with; 0: by its type

    TDR Type() const { return td(name); }
};

// Also the file name of a class.
const DatumType& FindDatumType(const std::string& name);  // throws std::runtime_error
// The value in its flattened form; an empty text is the type's default. Throws std::runtime_error.
std::string FlatValue(const DatumType& type, const std::string& text);
