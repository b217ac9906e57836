// A data space of clumps without a unit. It consists of the header, the clumps' elements, and then data that the clumps' code
// finds through the header's variableStore.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"

template <class Data, uint32_t count> struct ClumpSpace {
    explicit ClumpSpace(int32_t systemIndex = kStandardNormalSystem, uint8_t priority = 1)
    {
        header.tag = kDSHeaderTag;
        header.lookupPriority = priority;
        header.prefEClass = -1;
        header.systemIndex = uint32_t(systemIndex);
        header.entry.system = GetESystem(systemIndex);
        header.clumpCount = count;
        header.clumps = clumps;
        header.variableStore = &data;
        for (uint32_t i = 0; i < count; i++) {
            clumps[i].dataSpace = &header;
            clumps[i].index = kQEFirstClump + i;
            clumps[i].shortCount = 1;
        }
    }
    ClumpSpace(const ClumpSpace&) = delete;

    DSHeader header{};
    QElement clumps[count]{};
    Data data{};
};
