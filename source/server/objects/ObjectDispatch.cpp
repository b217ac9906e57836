// Properties and methods of objects on a unit's panel: whoever shows the panel carries them out.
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

MgErr ThisApp::ObjAttrVector(JQObjRef* ref, int32_t classId, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    return ObjAttrVectorInternal(ref, classId, vector, options, outcome);
}

MgErr ThisApp::ObjDoMethod(JQObjRef* ref, JQContext*, int32_t classId, JQMethCallRec call, const PropMethOptions& options, PStr errorText,
                           MethAsyncRef** async, KQRefMethPB* block)
{
    return ObjDoMethodInternal(ref, classId, call, options, errorText, async, block);
}

static bool IsRead(const JQObjParamRec& entry) { return entry.flags & kParamIsRead; }

// For those who can't answer: the same without what is read.
static std::vector<JQObjParamRec> OnlyWrites(PropertyVector vector)
{
    std::vector<JQObjParamRec> copy(vector.begin(), vector.end());
    for (JQObjParamRec& entry : copy)
        if (IsRead(entry))
            entry.data = nullptr;
    return copy;
}

// Of several answers that come later, the caller waits for the last.
template <class Async> static void Keep(Async* answer, Async** out, const char* who)
{
    if (!answer)
        return;
    if (*out)
        DBG_REPORT(kDWarn, who << ": *arOut is not NULL");
    *out = answer;
}

MgErr ThisApp::ObjAttrVectorInternal(JQObjRef* ref, int32_t classId, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    if (!options.Has(PropMethOptions::kLocalCaller) && !GetContext()->Config().controlPropertiesEnabled) {
        DBG_REPORT(kDPrintf, "ThisApp::ObjAttrVectorInternal : A remote app tried to do a forbidden obj attrVector!!");
        return kForbiddenErr;
    }
    const bool isMixed = std::ranges::any_of(vector, IsRead) && !std::ranges::all_of(vector, IsRead);
    std::vector<JQObjParamRec> writes;
    for (IPanelObserver* const observer : Component<IPanelServer>::Get().ObserversOf(ref->GetOwnerKQ())) {
        const bool getsAll = observer->TakesReads() || !isMixed;
        if (!getsAll && writes.empty())
            writes = OnlyWrites(vector);
        PropAsyncRefBase* answer = nullptr;
        const MgErr err = observer->SendAttrVector(*ref, classId, getsAll ? vector : PropertyVector(writes), options, &answer);
        Keep(answer, &outcome->async, "ThisApp::ObjAttrVectorInternal ");
        if (IsRealError(err))
            return err;
    }
    return outcome->async ? kInProgressErr : kNoErr;
}

MgErr ThisApp::ObjDoMethodInternal(JQObjRef* ref, int32_t classId, JQMethCallRec call, const PropMethOptions& options, PStr errorText,
                                   MethAsyncRef** async, KQRefMethPB*)
{
    if (!options.Has(PropMethOptions::kLocalCaller) &&
        (!GetContext()->Config().controlPropertiesEnabled || FindMethod(classId, uint32_t(call.method)).flags & kLocalOnly)) {
        DBG_REPORT(kDPrintf, "ThisApp::ObjDoMethodInternal : A remote app tried to do an obj method (which is forbidden!!)");
        return kForbiddenErr;
    }
    const CallFrame frame(errorText, async);
    for (IPanelObserver* const observer : Component<IPanelServer>::Get().ObserversOf(ref->GetOwnerKQ())) {
        if (!observer->TakesMethod(uint32_t(call.method)))
            continue;
        MethAsyncRef* answer = nullptr;
        const MgErr err = observer->SendMethod(*ref, classId, call, &answer);
        Keep(answer, async, "ThisApp::ObjDoMethodInternal");
        if (IsRealError(err))
            return err;
    }
    return *async ? kInProgressErr : kNoErr;
}

// -- By refnum

MgErr JQObjRefAttrVector(uint32_t number, int32_t classId, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    JQObjRef* ref = nullptr;
    MgErr err = ResolveUnmarkedJQObjRef(number, &ref);
    if (!err)
        err = AskForVector(ref->App(), outcome, [&] { return ref->App()->ObjAttrVector(ref, classId, vector, options, outcome); });
    return DefaultsAfterError(err, vector.data(), outcome->failingIndex ? outcome->failingIndex - 1 : 0, uint32_t(vector.size()));
}

MgErr JQObjRefDoMethod(uint32_t number, JQContext* callerContext, int32_t classId, JQMethCallRec call, const PropMethOptions& options, PStr errorText,
                       MethAsyncRef** async, KQRefMethPB* block)
{
    const CallFrame frame(errorText, async);
    JQObjRef* ref = nullptr;
    MgErr err = ResolveUnmarkedJQObjRef(number, &ref);
    if (!err)
        err = frame.Ask(ref->App(), [&] { return ref->App()->ObjDoMethod(ref, callerContext, classId, call, options, errorText, async, block); });
    return DefaultsAfterError(err, call.parameters, 0, uint32_t(call.count));
}
