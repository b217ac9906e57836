#include "panels/commands/ClientCommand.h"
#include <algorithm>

const ClientCommandKind* FindClientCommandKind(int32_t opCode)
{
    for (const auto& kinds : {CommandsForConnections()})
        if (const auto kind = std::ranges::find(kinds, opCode, &ClientCommandKind::opCode); kind != kinds.end())
            return &*kind;
    return nullptr;
}
