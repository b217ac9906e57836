// Checks the connector panes of units that read or write a property. The object and the errors go in and out, the value only one way.
#include "classes/api/MemberItems.h"
#include "types/kinds/containers/TDFunction.h"

// Decides whether a connector pane can serve to read or to write a property. Both checks share
// IsAccessorShape, which wants exactly twelve terminals, matching objects, error clusters and
// nothing on the rest. They differ only in whether the value sits at terminal 2 as an output or at
// terminal 10 as an input.
enum AccessorTerminal : uint32_t { kErrorOut = 0, kValueOut = 2, kObjectOut = 3, kErrorIn = 8, kValueIn = 10, kObjectIn = 11, kTerminals = 12 };

static bool IsError(const TDR& type) { return type.IsErrorCluster(0); }
static bool IsObject(const TDR& type) { return type.IsUDClassInst(); }

static bool MovesObject(const TDRFunction& pane)
{
    // Either both object terminals are dispatched or neither is. In the second case the output
    // must be thralled to the input instead.
    const bool isOutDispatched = pane.IsDynamicDispatchTerminal(kObjectOut), isInDispatched = pane.IsDynamicDispatchTerminal(kObjectIn);
    const TDR in = pane.GetEltTD(kObjectIn), out = pane.GetEltTD(kObjectOut);
    return isOutDispatched == isInDispatched && (isInDispatched || pane.IsThralledTo(kObjectOut, kObjectIn)) && IsObject(in) && IsObject(out) &&
           pane.IsInputTerminal(kObjectIn) && pane.IsRequiredTerminal(kObjectIn) && pane.IsOutputTerminal(kObjectOut) && in.CmpTD(out, 0) == 0;
}

static bool IsAccessorShape(const TDRFunction& pane)
{
    // The count comes first, because the checks after it read terminals up to number 11.
    if (pane.GetNumElts() != kTerminals || !MovesObject(pane))
        return false;
    // These six are the numbers that AccessorTerminal doesn't name.
    for (const uint32_t unused : {1, 4, 5, 6, 7, 9})
        if (!pane.GetEltTD(unused).IsVoid())
            return false;
    return IsError(pane.GetEltTD(kErrorOut)) && pane.IsOutputTerminal(kErrorOut) && IsError(pane.GetEltTD(kErrorIn)) && pane.IsInputTerminal(kErrorIn);
}

static bool HasOnly(const TDRFunction& pane, AccessorTerminal value, AccessorTerminal none)
{
    // A pane with values at both terminals, or at neither, is no accessor of either kind.
    return !pane.GetEltTD(value).IsVoid() && pane.GetEltTD(none).IsVoid();
}

bool IsReadAccessorShape(const TDR& connectorPane)
{
    const TDRFunction pane(connectorPane);
    return IsAccessorShape(pane) && HasOnly(pane, kValueOut, kValueIn) && pane.IsOutputTerminal(kValueOut);
}

bool IsWriteAccessorShape(const TDR& connectorPane)
{
    const TDRFunction pane(connectorPane);
    return IsAccessorShape(pane) && HasOnly(pane, kValueIn, kValueOut) && pane.IsInputTerminal(kValueIn);
}
