#include "server/members/PropertyPath.h"
#include "objects/JQObjClasses.h"
#include "remotecall/ServerConnection.h"
#include "server/AppRefCore.h"
#include "server/JQTargetRef.h"
#include "server/refs/KQRef.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include <memory>
#include <vector>

// Returns whether a client that has reached one application may go on to another: only if that would also give it a reference. If a name
// has to be looked up first, it may not.
static bool MayGoOn(const JQContext& here, OrNull<const JQContext*> there, const Caller& caller)
{
    if (caller.isLocal || !there || ApplicationOf(there) == ApplicationOf(&here))
        return true;
    const auto isAdmitted = std::make_shared<bool>(false);
    AskWhetherAppAdmits(ApplicationOf(there), caller.machine, [=](bool isAllowed) { *isAdmitted = isAllowed; });
    return *isAdmitted;
}

static MgErr Ask(const JQContext& here, uint32_t object, int32_t classId, const PropertyCall& call, VectorOutcome* outcome)
{
    if (JQObjClassInherits(classId, kClassUnit))
        return KQRefAttrVector(object, call, outcome);  // the reference belongs to the unit, so it isn't released here
    MgErr err = kNoPropertyErr;
    if (classId == kClassApplication) {
        err = MayGoOn(here, GetContextFromAppRef(object), call.caller) ? JQAppRefAttrVector(object, call, outcome) : kForbiddenErr;
        (void)JQAppRefRelease(object);
    } else if (classId == kClassTarget) {
        err = JQTargetRefAttrVectorEntry(object, classId, call, outcome);
        (void)JQTargetRefRelease(object);
    }
    return err;
}

MgErr AskObjectOnPath(const JQContext& here, uint32_t object, const TDR& refnumType, const JQObjParamRec& entry, const Caller& caller, PStr errorText)
{
    if (!refnumType || !refnumType.IsJQObjRef())
        return kNoPropertyErr;
    std::vector<uint32_t> rest(entry.path + 1, entry.path + 1 + entry.path[0]);
    rest[0] = entry.path[0] - 1;
    JQObjParamRec next = entry;
    next.path = rest.data();
    VectorOutcome outcome{.mayWait = false};
    const MgErr err = Ask(here, object, TDRJQObjRefnum(refnumType).GetClassID(), {{&next, 1}, caller}, &outcome);
    if (outcome.error)
        PStrCpy(errorText, outcome.errorText);
    return err ? err : outcome.error;
}
