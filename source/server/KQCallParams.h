// The values that a caller inside the engine passes to a unit, and the places for the results.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <string>
#include <vector>

struct KQCallParam {
    bool isOutput;
    std::string name;    // name of the terminal
    int32_t index = -1;  // index of the terminal, or -1 if it isn't known
    TDR type;
    void* data = nullptr;  // owned by the caller
};
using KQCallParams = std::vector<KQCallParam>;
