/*
 * Decides whether a unit fits the type that a client gives for its reference. CheckRefType first
 * puts the type into the unit's context, then takes a connector pane from it, either directly or
 * out of a refnum type, and CheckPane compares that pane with the unit's own. Terminals are only
 * named in the error text if both panes have the same pattern.
 */
#include "objects/JQObjClasses.h"
#include "objects/ObjManagers.h"
#include "server/refs/Opening.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "units/Gexon.h"
#include <algorithm>

constexpr uint32_t kCallerNotices = kCmpSkipTags | kCmpNoThralls | kCmpNoElementSizes | kCmpCallable | kCmpAnyTypedef;

static void ExplainRequired(const TDRFunction& wanted, const TDRFunction& pane, OrNull<PStr> errorText)
{
    // Ends at the first difference, so the text names one terminal even if several differ. The
    // smaller count keeps the index valid for both panes.
    for (uint32_t i = 0; i < std::min(wanted.NumTerminals(), pane.NumTerminals()); i++)
        if (wanted.IsRequiredTerminal(i) != pane.IsRequiredTerminal(i))
            return AddRefText(errorText, kRequiredTerminalText, StdStringFromPStr(pane.GetEltTD(i).GetName()));
}

static MgErr CheckPane(const TDRFunction& wanted, Gexon* unit, OrNull<PStr> errorText)
{
    const TDRFunction pane(unit->GetCPTM());
    const uint32_t difference = wanted.CmpTD(pane, int32_t(kCallerNotices));
    if (!difference)
        return kNoErr;
    if (errorText && difference == kDiffParts && wanted.GetConPanePattern() == pane.GetConPanePattern())
        ExplainRequired(wanted, pane, errorText);
    return kWrongPaneErr;
}

static bool IsOfClass(const TDRJQObjRefnum& type, const Gexon* unit)
{
    const int32_t wanted = type.GetClassID(), actual = GetJQObjClass(unit);
    return JQObjClassInherits(actual, wanted);
}

// Returns the type with this context. Only types that name a context are copied: a client can describe a type with very many parts in a few
// bytes.
static TDR InContext(const TDR& type, const JQContext* context)
{
    if (!type.HoldsContext())
        return type;
    const TDW own = type.CloneOrCheckOut();
    own.SetContextRecursive(context);
    return own.CheckIn();
}

MgErr CheckRefType(const TDR& typeOrNone, Gexon* unit, bool* fits, OrNull<PStr> errorText)
{
    *fits = false;
    if (!typeOrNone || typeOrNone.IsVoid())
        return kNoErr;
    const TDR bound = InContext(typeOrNone, unit->GetContext());
    TDRFunction pane(bound);
    if (!pane && bound.IsJQObjRef()) {
        const TDRJQObjRefnum refnum(bound);
        if (!IsOfClass(refnum, unit))
            return kWrongPaneErr;
        pane = TDRFunction(refnum.GetContainedType());
        // The class fits and there is no pane to compare, so the unit is accepted while *fits
        // stays false.
        if (!pane)
            return kNoErr;
    }
    if (!pane)
        return kWrongPaneErr;
    const MgErr err = CheckPane(pane, unit, errorText);
    *fits = !err;
    return err;
}
