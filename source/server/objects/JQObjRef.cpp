#include "server/objects/JQObjRef.h"
#include "components/PostWork.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThThread.h"
#include "exec/cleanup/RefCleanup.h"
#include "exec/dataspace/DataSpace.h"
#include "objects/IsARefnum.h"
#include "objects/JQObjClasses.h"
#include "server/JQTargetRef.h"
#include "server/NetworkServers.h"
#include "server/ProjRef.h"
#include "server/RefnumArray.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "units/Gexon.h"
#include <tuple>

constinit CookieJar<JQObjRef*> gJQObjRefJar;

MgErr JQObjRefJarInit()
{
    const MgErr err = gJQObjRefJar.Create();
    return err ? err : RegisterIsARefnumFunction(kRefJQObj, IsJQObjRefNum);
}

void JQObjRefJarUninit() { gJQObjRefJar.Dispose(); }

MgErr ResolveJQObjRef(uint32_t ref, JQObjRef** out)
{
    *out = nullptr;
    return ref && !gJQObjRefJar.GetCookieInfo(ref, out) ? kNoErr : kBadObjRefErr;
}

MgErr ResolveUnmarkedJQObjRef(uint32_t ref, JQObjRef** out)
{
    const MgErr err = ResolveJQObjRef(ref, out);
    return !err && (*out)->GetObroFlags() & kObroMarked ? kBadObjRefErr : err;
}

// -- The unit's list of references, sorted by the objects that they stand for

static auto PlaceOf(const JQObjRef& ref)
{
    return std::tuple(ref.GetUID(), ref.GetObjSubKind(), ref.GetObjIndex(), int32_t(ref.GetObroFlags()), int32_t(ref.GetKqRefFlags()));
}

// Returns the references to objects of the unit, and removes released ones from the unit's list.
static std::vector<JQObjRef*> RefsIn(Gexon* unit)
{
    const ThMutexHolder holder(gKQRefMutex);
    std::vector<JQObjRef*> refs;
    GenericList<uint32_t>* const list = unit->m_clientRefs.toObjects.get();
    for (int32_t i = 0; list && i < list->Count();) {
        JQObjRef* ref = nullptr;
        if (ResolveJQObjRef(list->At(i), &ref))
            list->Remove(list->At(i));
        else
            refs.push_back(ref), i++;
    }
    return refs;
}

static MgErr Enter(Gexon* unit, const JQObjRef& ref)
{
    if (!unit->m_clientRefs.toObjects)
        unit->m_clientRefs.toObjects = std::make_unique<GenericList<uint32_t>>();
    const std::vector<JQObjRef*> refs = RefsIn(unit);
    if (unit->Kind() == kPxCalleeKQ)  // a proxy lists its references in the order of their creation
        return unit->m_clientRefs.toObjects->Insert(ref.SelfRef(), kListEnd);
    int32_t place = 0;
    while (place < int32_t(refs.size()) && PlaceOf(*refs[place]) < PlaceOf(ref))
        place++;
    return unit->m_clientRefs.toObjects->Insert(ref.SelfRef(), place);
}

// -- Making

MgErr EnterJQObjRef(std::unique_ptr<JQObjRef> ref, JQObjRef** out)
{
    const ThMutexHolder holder(gKQRefMutex);
    *out = nullptr;
    if (!ref || !(ref->m_selfRef = gJQObjRefJar.NewCookie(ref.get())))
        return kMemErr;
    // A reference that isn't in the unit's list would outlive the unit.
    if (const MgErr err = ref->GetOwnerKQ() ? CodeOf([&] { return Enter(ref->GetOwnerKQ(), *ref); }) : kNoErr) {
        gJQObjRefJar.DisposeCookie(ref->m_selfRef);
        return err;
    }
    *out = ref.release();
    return kNoErr;
}

MgErr JQObjNewRef(Gexon* unit, int32_t uid, uint32_t keyOrNone, JQObroFlags flags, uint32_t kqRefFlags, int32_t partIndexOrNone,
                  int32_t partKindOrNone, JQObjRef** out)
{
    *out = nullptr;
    if (!uid)
        DBG_REPORT(kDWarn, "what's with the invalid UID?");
    std::unique_ptr<JQObjRef> ref(new (std::nothrow) JQObjRef(unit->GetContext()->GetThisApp(), unit, uid));
    if (!ref)
        return kMemErr;
    ref->m_flags = flags;
    ref->m_kqRefFlags = kqRefFlags;
    ref->m_key = keyOrNone;
    ref->SetObjIndex(partIndexOrNone);
    ref->SetObjSubKind(partKindOrNone);
    return EnterJQObjRef(std::move(ref), out);
}

MgErr JQObjUIDGetImplicitControlRef(Gexon* unit, int32_t uid, uint32_t keyOrAny, int32_t partIndexOrNone, int32_t partKindOrNone,
                                    OrNull<uint32_t*> out)
{
    constexpr JQObroFlags kImplicit = kObroAuthenticated | kObroOwnedByKQ;
    if (!out)
        return kNoErr;
    *out = 0;
    const ThMutexHolder holder(gKQRefMutex);  // held until the reference is made: another clump may ask for the same object
    std::vector<JQObjRef*> refs;
    if (const MgErr err = CodeOf([&] { refs = RefsIn(unit); }))
        return err;
    for (size_t i = refs.size(); i-- > 0;)
        if (const JQObjRef& ref = *refs[i]; ref.GetUID() == uid && (!keyOrAny || ref.Key() == keyOrAny) && ref.GetObjIndex() == partIndexOrNone &&
                                            ref.GetObjSubKind() == partKindOrNone && (ref.GetObroFlags() & kImplicit) == kImplicit) {
            *out = ref.SelfRef();
            return kNoErr;
        }
    JQObjRef* made = nullptr;
    const MgErr err = JQObjNewRef(unit, uid, keyOrAny, kObroImplicit, 0, partIndexOrNone, partKindOrNone, &made);
    *out = made ? made->SelfRef() : 0;
    return err;
}

// -- Questions

// A refnum of a unit and one of an object can have the same number, so the caller has to say which kind it has.
DSHeader* GetDSFromRef(uint32_t ref, Bool32 isKQRef)
{
    if (isKQRef)
        return GetDSFromKQRef(ref);
    const ThMutexHolder holder(gKQRefMutex);
    JQObjRef* object = nullptr;
    if (ResolveUnmarkedJQObjRef(ref, &object) || !object->App()->IsThisApp() || !object->GetOwnerKQ())
        return nullptr;
    const DataSpace* const dataSpace = object->GetOwnerKQ()->m_execution.dataBlock;
    return dataSpace ? dataSpace->Header() : nullptr;
}

bool CompareJQObjRefs(uint32_t a, uint32_t b)
{
    const ThMutexHolder holder(gKQRefMutex);
    JQObjRef *first = nullptr, *second = nullptr;
    if (a == b)
        return true;
    if (ResolveUnmarkedJQObjRef(a, &first) || ResolveUnmarkedJQObjRef(b, &second) || !first->App()->IsThisApp() || !second->App()->IsThisApp())
        return false;
    return first->GetOwnerKQ() == second->GetOwnerKQ() && first->GetUID() == second->GetUID() &&
           first->GetObjSubKind() == second->GetObjSubKind() && first->GetObjIndex() == second->GetObjIndex();
}

int32_t IsJQObjRefNum(OrNull<JQContext*>, int32_t number, int32_t classId)
{
    const uint32_t ref = uint32_t(number);
    if (JQObjClassInherits(classId, kClassApplication))
        return JQAppRefIsARefNum(ref);
    if (JQObjClassInherits(classId, kClassUnit))
        return KQRefIsARefNum(ref);
    if (IsProjClassId(classId))
        return IsProjRefNum(ref);
    if (IsJQTargetRefClass(classId))
        return gJQTargetRefJar.IsACookie(ref);
    if (!GetJQObjInfo(int16_t(classId))) {
        DBG_REPORT(kDWarn, "bad kJQObjRefNumKind " << classId);
        return 0;
    }
    const ThMutexHolder holder(gKQRefMutex);
    JQObjRef* object = nullptr;
    return !ResolveUnmarkedJQObjRef(ref, &object);
}

// -- Release. The refnum is disposed of first, so that no other thread finds an object that is being deleted.

static MgErr EndRefnum(const JQObjRef& ref)
{
    const ThMutexHolder holder(gKQRefMutex);
    const uint32_t number = ref.SelfRef();
    if (const MgErr err = gJQObjRefJar.DisposeCookie(number))
        return err;
    Gexon* const unit = ref.GetOwnerKQ();
    if (unit && (!unit->m_clientRefs.toObjects || !unit->m_clientRefs.toObjects->Remove(number)))
        DBG_REPORT(kDPrintf, "ObroReleaseCore: didn't find ref (" << number << ") in " << unit << "'s reflist!!");
    return kNoErr;
}

MgErr ObroReleaseCore(JQObjRef* ref)
{
    if (!ref) {
        DBG_REPORT(kDWarn, "ObroReleaseCore : Null obro");
        return kArgErr;
    }
    if (const MgErr err = EndRefnum(*ref))
        return err;
    if (ref->App()->IsThisApp())
        Component<IPanelServer>::Get().ObjectRefEnds(*ref);
    delete ref;
    return kNoErr;
}

MgErr ThisApp::ReleaseObjRef(JQObjRef* ref) { return ref && ref->GetObroFlags() & kObroOwnedByKQ ? kNoErr : ObroReleaseCore(ref); }
MgErr ThisApp::DestroyObjRef(JQObjRef* ref) { return ObroReleaseCore(ref); }

static void EndReleased(uint32_t number)
{
    JQObjRef* ref = nullptr;
    if (!ResolveJQObjRef(number, &ref))
        (void)ref->App()->ReleaseObjRef(ref);
}

// Marks the reference as released, so that it can't be used any more. The main thread deletes it. If there is no memory to post that, the
// reference is deleted with its unit.
static MgErr ReleaseForProgram(uint32_t number)
{
    {
        const ThMutexHolder holder(gKQRefMutex);
        JQObjRef* ref = nullptr;
        const MgErr err = ResolveUnmarkedJQObjRef(number, &ref);
        if (err || ref->GetObroFlags() & kObroOwnedByKQ)
            return err;
        ref->SetObroFlags(ref->GetObroFlags() | kObroMarked);
    }
    return PostWork<EndReleased>({.disturbs = Disturbs::kEvents}, number);
}

MgErr JQObjRefRelease(uint32_t number)
{
    const LettingGo reserve;
    if (!ThIsStartUpThread())
        return ReleaseForProgram(number);
    JQObjRef* ref = nullptr;
    const MgErr err = ResolveUnmarkedJQObjRef(number, &ref);
    return err ? err : ref->App()->ReleaseObjRef(ref);
}

MgErr JQObjRefArrayRelease(OrNull<const UHandle> refs) { return RefnumArrayRelease(refs, JQObjRefRelease, CleanupOf(kReleaseJQObjRef)); }

MgErr CleanUpKQObjReferences(Gexon* unit)
{
    if (!unit)
        return kArgErr;
    DestroyObjRefsIn(unit, nullptr);
    const ThMutexHolder holder(gKQRefMutex);
    unit->m_clientRefs.toObjects.reset();
    return kNoErr;
}

void DestroyObjRefsIn(Gexon* unit, OrNull<const AppRefCore*> app)
{
    const LettingGo reserve;
    const std::vector<JQObjRef*> refs = RefsIn(unit);
    for (size_t i = refs.size(); i-- > 0;)
        if (!app || refs[i]->App() == app)
            (void)refs[i]->App()->DestroyObjRef(refs[i]);
}

// -- What only a system with panels of its own can do

MgErr ThisApp::GetObjRef(uint32_t, uint32_t, const TDR&, int32_t, OrNull<LStrHandle> lastText, OrNull<_LStrArray**>, int32_t,
                         OrNull<LStrHandle> text, uint32_t, JQObjRef**, std::string*, GetObjAsyncRef**)
{
    return kNotSupportedErr;
}
MgErr ThisApp::TypeCastObjRef(JQObjRef*, const TDR&, const TDR&, int32_t, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef**) { return kNotInThisSystemErr; }
