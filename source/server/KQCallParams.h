// What a caller inside the engine passes to a unit, and where it wants the results.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <string>
#include <vector>

struct KQCallParam {
    bool isOutput;
    std::string name;    // of the terminal
    int32_t index = -1;  // of the terminal, when it is known
    TDR type;
    void* data = nullptr;  // the caller's
};
using KQCallParams = std::vector<KQCallParam>;
