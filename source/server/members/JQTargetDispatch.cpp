// Properties and methods of targets, through a reference.
#include "context/JQTarget.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/CallFrame.h"
#include "server/JQTargetRef.h"
#include "server/members/Members.h"
#include "server/methods/JQTargetMethods.h"
#include "server/properties/JQTargetProperties.h"
#include "server/ThisApp.h"

static MgErr DoProperty(JQTargetRef* ref, bool isLocal, const JQObjParamRec& entry)
{
    JQTargetRef* found = nullptr;
    if (const MgErr err = ResolveJQTargetRef(ref->SelfRef(), &found, true))
        return err;
    const bool reads = entry.flags & kParamIsRead;
    const JQTargetProperty property = FindJQTargetProperty(NumberOf(entry));
    if (!reads || !property.read) {
        const char* const what = reads && property.notRead == kNoService ? "Deprecated" : "Unhandled";
        DBG_REPORT(kDWarn, "DoJQTargetProperty : " << what << " property " << DbgFmtHex(property.number));
        return reads ? property.notRead : property.notWritten;
    }
    if (!isLocal && BringsOtherType(entry, property.type()))
        return kFailureErr;
    return CodeOf([&] { property.read(*found->GetJQTarget(), ValueCell(entry.data)); });
}

MgErr ThisApp::JQTargetAttrVector(JQTargetRef* ref, const PropMethOptions& options, KQRefAttrPB* block, PStr, PropAsyncRefBase**)
{
    MgErr last = kNoErr;
    for (uint32_t i = 0; i < block->count; i++) {
        const MgErr err = block->properties[i].data ? DoProperty(ref, options.Has(PropMethOptions::kLocalCaller), block->properties[i]) : kNoErr;
        if (!err)
            continue;
        last = err;
        if (!block->failingIndex) {
            block->failingIndex = i + 1;
            block->entryError = err;
        }
        const bool goesOn = options.Has(PropMethOptions::kGoOnAfterErrors);
        ResetVectToDefault(block->properties, int32_t(i), int32_t(goesOn ? i + 1 : block->count));
        if (!goesOn)
            break;
    }
    return last;
}

static MgErr CallMethod(JQTargetRef* ref, bool isLocal, const KQRefMethPB& block, PStr errorText)
{
    JQTargetRef* found = nullptr;
    if (const MgErr err = ResolveJQTargetRef(ref->SelfRef(), &found, true))
        return err;
    const JQTargetMethod method = FindJQTargetMethod(uint32_t(block.method));
    if (!method.call) {
        if (method.notCalled == kNoMethod)
            DBG_REPORT(kDWarn, "JQTargetRefDoMethodSub : Unknown JQTarget method");
        return method.notCalled;
    }
    if (!isLocal && BringsOtherTypes(method, block.count, block.parameters))
        return kFailureErr;
    return CodeOf([&] { return method.call(JQTargetMethodCall(*found->GetJQTarget(), block.count, block.parameters, errorText)); });
}

MgErr ThisApp::JQTargetDoMethod(JQTargetRef* ref, const PropMethOptions& options, KQRefMethPB* block, PStr errorText, MethAsyncRef**)
{
    const MgErr err = CallMethod(ref, options.Has(PropMethOptions::kLocalCaller), *block, errorText);
    return DefaultsAfterError(err, block->parameters, 0, uint32_t(block->count));
}
