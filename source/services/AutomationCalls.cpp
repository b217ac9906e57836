/*
 * Answers requests to open, close or use automation and managed-code refnums without touching an
 * object. Opening and closing judge by the refnum's type, looked up in the type map: a type that
 * names nothing leaves nothing to do, any other fails. The last two functions only choose a source
 * text and leave the filling of the cluster to SetErrorIOClust.
 */
#include "services/AutomationCalls.h"
#include "core/DebugStream.h"
#include "files/resources/ResourceManager.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/refnums/TDAutoDAZu.h"
#include "types/kinds/refnums/TDDotNet.h"

#define AUTOMATION_CALL(name, answer) \
    MgErr name(...) noexcept { return answer; }
AUTOMATION_CALLS(AUTOMATION_CALL)
#undef AUTOMATION_CALL

static bool NamesInterface(const TDR& type) { return TDRAutoDAZu(TDRRefnum(type).GetDAZu()).GetNumGUIDs() > 0; }

MgErr AutoOpen(const DSTM* map, uint32_t autoRefTmi)
{
    const TDR& type = map->GetTME(autoRefTmi).GetTD();
    if (!type.IsAutoRef())
        return kArgErr;
    return NamesInterface(type) ? kAutomationErr : kNoErr;
}

static MgErr CloseOne(const TDR& type, const void* refnum)
{
    if (type.IsDotNetRef())
        return TDRDotNetRefnum(type).HasTypeName() ? kNotInThisSystemErr : kNoErr;
    if (!type.IsAutoRef() || !NamesInterface(type))
        return kNoErr;
    // Reached only if the type names an interface. A null automation refnum without one closes
    // with neither error nor report.
    if (!refnum)
        DBG_REPORT(kDWarn, "Null TDP in AutoClose");
    return refnum ? kAutomationErr : kNothingToCloseErr;
}

MgErr AutoClose(const DSTM* map, uint32_t tmi, const void* value)
{
    const TDR& type = map->GetTME(tmi).GetTD();
    const TDRArrayBase array(type);
    if (array.GetNumDims() != 1)
        return CloseOne(type, value);
    const TDR element = array.GetEltTD();
    if (!value || !element.IsAutoRef())
        return CloseOne(element, value);
    const UHandle elements = *static_cast<const UHandle*>(value);
    // The array's data starts with its element count. A null handle or a count of 0 leaves nothing
    // to close. For 3 elements one call is enough, as they share a type.
    return elements && *reinterpret_cast<const int32_t*>(*elements) > 0 ? CloseOne(element, value) : kNoErr;
}

MgErr SetOLEVariantErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t, OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    return SetErrorIOClust(cluster, status, code, kErrSourceCStr, nullptr, header, nodeOrNone);
}

MgErr DotNetSetErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    // The cluster's own text may serve as its new source, because the whole new text is built
    // before the handle is written.
    if (cluster && LHStrLen(cluster->source))
        return SetErrorIOClust(cluster, status, code, kErrSourceLStr, cluster->source, header, nodeOrNone);
    uint8_t name[256];
    const MgErr err = GetDiagramNameString(gRsrcFiles[0], listId, 1, name, kUserName);
    return SetErrorIOClust(cluster, status, code, kErrSourcePStr, err ? nullptr : name, header, nodeOrNone);
}
