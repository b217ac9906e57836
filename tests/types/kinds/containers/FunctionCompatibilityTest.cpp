/*
 * Compares a function type with changed variants of itself and checks the explanation that comes
 * back. Function builds each type from a list of terminals, a connector pane pattern and thralls;
 * the test then expects the check to succeed exactly if the explanation is empty.
 */
#include "types/kinds/containers/FunctionCompatibility.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

using Terminals = std::vector<std::pair<TDR, uint32_t>>;

// The flags of a terminal are appended right after its type, to keep the two in step. The thralls
// refer to terminals by index, so they come after all of them.
static TDR Function(const Terminals& terminals, int16_t pattern = 17, std::vector<std::pair<uint16_t, uint16_t>> thralls = {})
{
    TDWFunction td(nullptr);
    for (const auto& [type, flags] : terminals) {
        td << type;
        EXPECT_EQ(td.AppendTerminalFlags(TerminalFlags(flags)), kNoErr);
    }
    td.SetConPanePattern(pattern);
    for (const auto& [terminal, thrall] : thralls)
        EXPECT_EQ(td.AddThrall(terminal, thrall), kNoErr);
    return TDR(td);
}

TEST(FunctionCompatibility, TellsEachDifference)
{
    const StartedTypes types;
    const TDR &number = GetiL(), &text = GetStringTD();
    const Terminals own = {{number, 0}, {number, kTerminalOutput}, {number, 0}};
    const std::string no = "The target function is incompatible";
    // The differences are collected, not just the first one: with pattern 3 and two terminals
    // instead of three, the text names the pattern, the number of terminals and the type of
    // terminal 0. A type that isn't a function is described by its pattern and terminal count
    // alone.
    const struct {
        TDR actual;
        std::string why;
    } cases[] = {
        {Function(own), ""},
        {Function({own[0], own[1], {text, 0}}), no + ", terminal 2 has changed type"},
        {Function({own[0], {number, 0}, own[2]}), no + ", output terminal 1 has been changed to an input"},
        {Function({{number, kTerminalOutput}, own[1], own[2]}), no + ", output terminal 0 has been changed to an input"},
        {Function({own[0], own[1], {number, kTerminalRequired | kTerminalDynamicDispatch}}),
         no + ", optional terminal 2 has been changed to required, terminal 2 is now a dynamic dispatch terminal"},
        {Function({{text, 0}, own[1]}, 3), no + ", the connector pane pattern has changed, the number of terminals has changed, terminal 0 has changed type"},
        {Function(own, 17, {{1, 0}}), no + ", the number of thralled terminals has changed"},
        {text, no + ", the connector pane pattern has changed, the number of terminals has changed"},
    };
    for (const auto& c : cases) {
        std::string why;
        EXPECT_EQ(CheckFunctionTypeCompatibility(Function(own), c.actual, &why), c.why.empty());
        EXPECT_EQ(why, c.why);
    }
}
