#include "panels/messages/FPPacketKinds.h"
#include <algorithm>

const FPPacketKind* FindFPPacketKind(int32_t opCode)
{
    for (const auto& kinds : {PacketsOfChanges()})
        if (const auto kind = std::ranges::find(kinds, opCode, &FPPacketKind::opCode); kind != kinds.end())
            return &*kind;
    return nullptr;
}
