// Properties and methods of objects on a unit's panel. The host that shows the panel carries them out.
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "server/AsyncRef.h"
#include "server/CallFrame.h"
#include "server/JQTargetRef.h"
#include "server/members/Members.h"
#include "server/NetworkServers.h"
#include "server/objects/JQObjRef.h"
#include "server/ThisApp.h"
#include <algorithm>

static bool IsRead(const JQObjParamRec& entry) { return entry.flags & kParamIsRead; }

// Copies the vector without places for values that are read, for observers that can't return values.
static std::vector<JQObjParamRec> OnlyWrites(PropertyVector vector)
{
    std::vector<JQObjParamRec> copy(vector.begin(), vector.end());
    for (JQObjParamRec& entry : copy)
        if (IsRead(entry))
            entry.data = nullptr;
    return copy;
}

// Keeps the last of several pending answers: the caller waits for that one.
template <class Async> static void Keep(Async* answer, Async** out, const char* who)
{
    if (!answer)
        return;
    if (*out)
        DBG_REPORT(kDWarn, who << ": *arOut is not NULL");
    *out = answer;
}

MgErr ThisApp::ObjAttrVector(JQObjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome)
{
    if (!call.caller.May(&ContextConfig::controlPropertiesEnabled, *GetContext())) {
        DBG_REPORT(kDPrintf, "ThisApp::ObjAttrVectorInternal : A remote app tried to do a forbidden obj attrVector!!");
        return kForbiddenErr;
    }
    const bool isMixed = std::ranges::any_of(call.entries, IsRead) && !std::ranges::all_of(call.entries, IsRead);
    std::vector<JQObjParamRec> writes;
    for (IPanelObserver* const observer : Component<IPanelServer>::Get().ObserversOf(ref->GetOwnerKQ())) {
        const bool getsAll = observer->TakesReads() || !isMixed;
        if (!getsAll && writes.empty())
            writes = OnlyWrites(call.entries);
        PropAsyncRefBase* answer = nullptr;
        const MgErr err = observer->SendAttrVector(*ref, classId, {getsAll ? call.entries : PropertyVector(writes), call.caller, call.options}, &answer);
        Keep(answer, &outcome->async, "ThisApp::ObjAttrVectorInternal ");
        if (IsRealError(err))
            return err;
    }
    return outcome->async ? kInProgressErr : kNoErr;
}

MgErr ThisApp::ObjDoMethod(JQObjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome)
{
    if (!call.caller.May(&ContextConfig::controlPropertiesEnabled, *GetContext()) ||
        !call.caller.MayUse(FindMethod(classId, uint32_t(call.method)).flags, true)) {
        DBG_REPORT(kDPrintf, "ThisApp::ObjDoMethodInternal : A remote app tried to do an obj method (which is forbidden!!)");
        return kForbiddenErr;
    }
    for (IPanelObserver* const observer : Component<IPanelServer>::Get().ObserversOf(ref->GetOwnerKQ())) {
        if (!observer->TakesMethod(uint32_t(call.method)))
            continue;
        MethAsyncRef* answer = nullptr;
        const MgErr err = observer->SendMethod(*ref, classId, call, &answer);
        Keep(answer, &outcome->async, "ThisApp::ObjDoMethodInternal");
        if (IsRealError(err))
            return err;
    }
    return outcome->async ? kInProgressErr : kNoErr;
}

// -- By refnum

MgErr JQObjRefAttrVector(uint32_t number, int32_t classId, const PropertyCall& call, VectorOutcome* outcome)
{
    JQObjRef* ref = nullptr;
    MgErr err = ResolveUnmarkedJQObjRef(number, &ref);
    if (!err)
        err = AskFor(ref->App(), outcome, [&] { return ref->App()->ObjAttrVector(ref, classId, call, outcome); });
    return DefaultsAfterError(err, call, outcome->failingIndex ? outcome->failingIndex - 1 : 0);
}

MgErr JQObjRefDoMethod(uint32_t number, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome)
{
    JQObjRef* ref = nullptr;
    MgErr err = ResolveUnmarkedJQObjRef(number, &ref);
    if (!err)
        err = AskFor(ref->App(), outcome, [&] { return ref->App()->ObjDoMethod(ref, classId, call, outcome); });
    return DefaultsAfterError(err, call);
}
