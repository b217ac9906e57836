#include "server/JQTargetRef.h"
#include "core/DebugStream.h"
#include "objects/JQObjClasses.h"
#include "server/CallFrame.h"
#include "server/ThisApp.h"

constinit CookieJar<JQTargetRef*> gJQTargetRefJar;

MgErr JQTargetRefJarInit() { return gJQTargetRefJar.Create(); }
void JQTargetRefJarUninit() { gJQTargetRefJar.Dispose(); }

bool IsJQTargetRefClass(int32_t classId) { return JQObjClassInherits(classId, kJQTargetClass); }

MgErr NewJQTargetRefObj(AppRefCore* app, int32_t classId, uint32_t flags, JQTarget* target, JQTargetRef** out)
{
    if (!out)
        return kNoErr;
    *out = nullptr;
    if (classId != kJQTargetClass) {
        DBG_REPORT(kDWarn, "NewJQTargetRefObj : Wrong Type!");
        return kMemErr;
    }
    std::unique_ptr<JQTargetRef> ref(new (std::nothrow) JQTargetRef(app, classId, target));
    ref.get() && (ref->m_selfRef = gJQTargetRefJar.NewCookie(ref.get()));
    if (!ref || !ref->m_selfRef)
        return kMemErr;
    ref->SetObroFlags(flags);
    if (const MgErr err = ref->Register()) {
        gJQTargetRefJar.DisposeCookie(ref->m_selfRef);
        return err;
    }
    *out = ref.release();
    return kNoErr;
}

MgErr NewJQTargetRefFromAppRef(uint32_t appRef, JQTarget* target, uint32_t* out, bool neverCloses)
{
    constexpr uint32_t kNeverCloses = 0x40000000;
    if (!out)
        return kNoErr;
    *out = 0;
    if (!appRef)
        DBG_REPORT(kDWarn, "NewJQTargetRefObj : Bad Appref");
    AppRefCore* const app = ResolveJQAppRef(appRef);
    if (!app)
        return kBadAppRefErr;
    JQTargetRef* ref = nullptr;
    const MgErr err = NewJQTargetRefObj(app, kJQTargetClass, neverCloses > 0 ? kNeverCloses : 0, target, &ref);
    *out = ref ? ref->SelfRef() : 0;
    return err;
}

MgErr JQTargetRef::Clone(JQTargetRef** out)
{
    if (m_classId == kJQTargetClass)
        return NewJQTargetRefObj(m_app, m_classId, m_flags, m_target, out);
    DBG_REPORT(kDWarn, "JQTargetRef::Clone : Unsupported & unneeded so far");
    return kArgErr;
}

MgErr ResolveJQTargetRef(uint32_t ref, JQTargetRef** out, bool checked)
{
    *out = nullptr;
    if (!ref || gJQTargetRefJar.GetCookieInfo(ref, out))
        return kBadObjRefErr;
    return checked && (*out)->IsProxy() <= 0 && !(*out)->GetJQTarget() ? kBadObjRefErr : kNoErr;
}

MgErr JQTargetRefRelease(uint32_t ref)
{
    JQTargetRef* record = nullptr;
    const MgErr err = ResolveJQTargetRef(ref, &record, false);
    return err ? err : record->App()->ReleaseJQTargetRef(record);
}

MgErr ThisApp::ReleaseJQTargetRef(JQTargetRef* ref) { return JQTargetRefReleaseCore(ref); }
MgErr ThisApp::DestroyJQTargetRef(JQTargetRef* ref) { return JQTargetRefReleaseCore(ref); }

// Disposes of the refnum before the object: no other thread can find an object that is being deleted, and if two threads release it, only
// one succeeds.
MgErr JQTargetRefReleaseCore(JQTargetRef* ref)
{
    if (!ref) {
        DBG_REPORT(kDWarn, "ObroReleaseCore : Null obro");
        return kArgErr;
    }
    const MgErr err = gJQTargetRefJar.DisposeCookie(ref->SelfRef());
    return err ? err : ref->Release();
}

MgErr ThisApp::TypeCastJQTargetRef(JQTargetRef*, const TDR&, const TDR&, int32_t, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef**) { return kNotInThisSystemErr; }

MgErr JQTargetRefAttrVectorEntry(uint32_t number, int32_t classId, const PropertyCall& call, VectorOutcome* outcome)
{
    JQTargetRef* ref = nullptr;
    const MgErr err = ResolveJQTargetRef(number, &ref, true);
    return err ? err : AskFor(ref->App(), outcome, [&] { return ref->App()->JQTargetAttrVector(ref, classId, call, outcome); });
}

MgErr JQTargetRefDoMethodEntry(uint32_t number, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome)
{
    JQTargetRef* ref = nullptr;
    const MgErr err = ResolveJQTargetRef(number, &ref, true);
    return err ? err : AskFor(ref->App(), outcome, [&] { return ref->App()->JQTargetDoMethod(ref, classId, call, outcome); });
}
