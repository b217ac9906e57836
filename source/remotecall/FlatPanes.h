// How the types of terminals travel. Each call of a unit brings them along, but they hardly ever change: so a connection remembers
// those of the units that were called last. Main loop.
#pragma once
#include "types/kinds/containers/TDFunction.h"
#include <string>
#include <vector>

class FlatPanes {
public:
    // One for each terminal, until this is called again. JQExcept, std::bad_alloc
    const std::vector<std::string>& Of(const TDRFunction& pane, uint32_t peerVersion);

private:
    struct Pane {
        TDRFunction type;
        std::vector<std::string> terminals;
    };
    std::vector<Pane> m_panes;  // the one called last is the first
};
