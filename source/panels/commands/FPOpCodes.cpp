/*
 * Turns the command list into a table ordered by number, in which a binary search finds the rights
 * and the function for a number that a client sent.
 */
#include "panels/commands/ClientCommand.h"
#include <algorithm>
#include <iterator>

static constexpr FPCommandInfo kCommands[] = {
#define FP_INFO(name, number, rights, work) {name, #name, rights, commands::work},
    FP_COMMANDS(FP_INFO)
#undef FP_INFO
};
static_assert(std::ranges::is_sorted(kCommands, {}, &FPCommandInfo::number));

const FPCommandInfo* FindFPCommand(FPOpCode number)
{
    const auto found = std::ranges::lower_bound(kCommands, number, {}, &FPCommandInfo::number);
    return found != std::end(kCommands) && found->number == number ? found : nullptr;
}
