#include "types/kinds/containers/FunctionCompatibility.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/containers/TDFunction.h"
#include <algorithm>

static std::string Terminal(const char* before, uint32_t terminal, const char* after)
{
    return std::string(", ") + before + std::to_string(terminal) + after;
}

// Describes how the use of a terminal changed. The first two texts don't depend on the
// direction of the change; users know them from earlier versions.
static std::string ChangesOfUse(const TDRFunction& expected, const TDRFunction& actual, uint32_t terminal)
{
    const TerminalFlags changed = expected.GetTerminalFlags(terminal) ^ actual.GetTerminalFlags(terminal);
    std::string text;
    if (changed & kTerminalOutput)
        text += Terminal("output terminal ", terminal, " has been changed to an input");
    if (changed & kTerminalRequired)
        text += Terminal("optional terminal ", terminal, " has been changed to required");
    if (changed & kTerminalDynamicDispatch)
        text += Terminal("terminal ", terminal, expected.IsDynamicDispatchTerminal(terminal) ? " is no longer a dynamic dispatch terminal"
                                                                                             : " is now a dynamic dispatch terminal");
    return text;
}

static std::string ChangeOfType(const TDRFunction& expected, const TDRFunction& actual, uint32_t terminal, bool sameThralls)
{
    constexpr uint32_t kOtherType = kDiffFields | kDiffDims | kDiffType | kDiffClass;
    const TDR before = expected.GetEltTD(terminal), now = actual.GetEltTD(terminal);
    if (!before || !now)
        return Terminal("terminal ", terminal, " is now unused");
    // At these terminals a more special class is allowed.
    const bool isFree = expected.IsOutputTerminal(terminal) ? sameThralls && expected.GetThralls().contains(uint16_t(terminal))
                                                            : before.IsUDClassInst() && now.IsUDClassInst();
    const uint32_t flags = kCmpGeneric | kCmpClassesOnly | kCmpCallable | (isFree ? kCmpNoTypedefs : 0);
    return before.CmpTD(now, int32_t(flags)) & kOtherType ? Terminal("terminal ", terminal, " has changed type") : "";
}

bool CheckFunctionTypeCompatibility(const TDR& expectedType, const TDR& actualType, std::string* reasonsInOut)
{
    if (!expectedType.CmpTD(actualType, kCmpGeneric | kCmpOverride | kCmpClassesOnly | kCmpCallable | kCmpAnyTypedef))
        return true;
    const TDRFunction expected(expectedType), actual(actualType);
    *reasonsInOut += "The target function is incompatible";
    if (expected.GetConPanePattern() != actual.GetConPanePattern())
        *reasonsInOut += ", the connector pane pattern has changed";
    if (expected.NumTerminals() != actual.NumTerminals())
        *reasonsInOut += ", the number of terminals has changed";
    if (expected.GetThralls().size() != actual.GetThralls().size())
        *reasonsInOut += ", the number of thralled terminals has changed";
    const bool sameThralls = !expected.GetThralls().empty() && expected.GetThralls() == actual.GetThralls();
    for (uint32_t i = 0; i < std::min(expected.NumTerminals(), actual.NumTerminals()); i++)
        *reasonsInOut += ChangesOfUse(expected, actual, i) + ChangeOfType(expected, actual, i, sameThralls);
    return false;
}
