#include "objects/OMIds.h"
#include "core/DebugStream.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/TDSessionDAZu.h"

bool IsFQDAQOMId(const TDROMId& id)
{
    const char* const kindName = TDRUserDefinedDAZu(id).GetUDKindName();
    return kindName && std::string_view(kindName) == "FQDAQ";
}

TDROMId DAZuFromTDR(const TDR& refnumOrTagType)
{
    if (const TDRUserDefinedTag tag(refnumOrTagType); tag)
        return tag.HasTagClass() ? TDROMId(TDRUserDefinedDAZu(kUserDefinedTagKind, StdStringFromPStr(tag.GetTagClass()).c_str(), nullptr))
                                 : TDROMId();
    if (const TDRRefnum refnum(refnumOrTagType); refnum)
        return refnum.GetDAZu();
    DBG_REPORT(kDWarnInternal, "Trying to get an DAZu, but TDR isn't a refnum or user defined tag.");
    return TDROMId();
}

int32_t DAZuJQObjClassCode(const TDROMId& id)
{
    if (const TDRJQObjDAZu object(id); object)
        return object.GetClassID();
    DBG_REPORT(kDWarnInternal, "Not an JQObj refnum!");
    return -1;
}

bool DAZuHandlesEventsItself(const TDROMId& id, int32_t eventCode)
{
    switch (id.GetKind()) {
    case kRefJQObj:
        return eventCode < 0 && id.IsJQObjControlDAZu();  // such codes are events of panels
    case kRefAuto:
    case kRefDotNet:
    case kRefUDClassInst:
        return true;
    default:
        return false;
    }
}
