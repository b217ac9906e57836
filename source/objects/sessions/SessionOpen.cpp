#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "data/DataImports.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/SessionCleanup.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDRefnum.h"

// Registration

MgErr GMRegisterSesnTDR(const LStr* name, uint32_t session, RefObject** refnum, const TDR& type, int32_t cleanupMode, const JQContext* context)
{
    if (!type.IsRefnum())
        return kArgErr;
    if (name || !RefObjLookupRefnum(*refnum, false))
        if (const MgErr err = RefObjFindOrCreate(name, refnum, type, false, nullptr, context))
            return err;
    RefObject* const object = *refnum;
    if (object->sessions.empty())
        if (const MgErr err = AllocRefObjSessions(object, 1))
            return err;
    SetRefObjSession(object, session, 0);
    if (!object->sessions[0].id)
        SetRefObjSessionId(object, TDRRefnum(type).GetDAZu(), 0);
    RegisterSessionCleanup(object, cleanupMode);
    return kNoErr;
}

MgErr GMRegisterSesn(const LStrHandle* name, uint32_t session, RefObject** refnum, RefObject** out, const DSTM* map, int32_t index, int32_t cleanupMode)
{
    if (!refnum)
        return kArgErr;
    const ThMutexHolder hold(gRefObjMutex);
    const LStr* const text = name && *name ? **name : nullptr;
    if (!text && !out && !RefObjLookupRefnum(*refnum, false))
        return kNoErr;  // nobody could ever ask for it
    RefObject* object = *refnum;
    const MgErr err = GMRegisterSesnTDR(text, session, &object, map->GetTME(index).GetTD(), cleanupMode, ContextInterface::GetUnknownJQContext());
    if (!err && out)
        *out = object;
    return err;
}

MgErr UDRegisterSesnKind(LStrHandle name, uint32_t session, LStrHandle kindName, LStrHandle className, int16_t kind, RefObject** refnum,
                         int32_t cleanupMode, LStrHandle library, int32_t callingConvention, LStrHandle open, LStrHandle close)
{
    if (!kindName || !className || !refnum)
        return kArgErr;
    return CodeOf([&] {
        GMClassInfo info{TDRUserDefinedDAZu(kind, StdStringFromLStr(kindName).c_str(), StdStringFromLStr(className).c_str()),
                         StdStringFromLStr(library), {}, cleanupMode, callingConvention, false, {}};
        info.procs[kProcOpen] = StdStringFromLStr(open);
        info.procs[kProcClose] = StdStringFromLStr(close);
        const ThMutexHolder hold(gRefObjMutex);
        if (!ObjManagers::GetClass(info.id))
            OrThrow(GMRegisterClassCore(info));
        // One that has another name by now is another object.
        RefObject* const object = *refnum;
        if (RefObjLookupRefnum(object, false) && ResourceObjNameStrCmp(object, name, true, false)) {
            if (object->HasOpenSessions())
                FreeRefObjSessions(object);
            *refnum = nullptr;
        }
        return GMRegisterSesnTDR(*refnum || !name ? nullptr : *name, session, refnum, TDRRefnum(info.id), cleanupMode, ContextInterface::GetUnknownJQContext());
    });
}

MgErr UDRegisterSesn(LStrHandle name, uint32_t session, LStrHandle kindName, LStrHandle className, RefObject** refnum, int32_t cleanupMode,
                     LStrHandle library, int32_t callingConvention, LStrHandle open, LStrHandle close)
{
    return UDRegisterSesnKind(name, session, kindName, className, kRefUserDefined, refnum, cleanupMode, library, callingConvention, open, close);
}

// Opening

namespace {

using OpenProc = MgErr (*)(LStrHandle* name, uint32_t* session);
using OpenWithContextProc = MgErr (*)(LStrHandle* name, uint32_t* session, uint32_t* context);

struct Opener {
    OpenProc open = nullptr;
    OpenWithContextProc openWithContext = nullptr;
    uint32_t context = 0;

    MgErr Resolve(const OMRCGenTypeProps& props)
    {
        const MgErr err = props.Hook(kProcOpenWithContext).Resolve(&openWithContext);
        if (err || !openWithContext)
            return err ? err : props.Hook(kProcOpen).Resolve(&open);
        const JQContext* const running = Component<IRunningCode>::Get().GetContextOfRunningClump();
        context = running ? ContextInterface::GetSelfRef(running) : 0;
        return running ? kNoErr : kMemErr;
    }
    MgErr Call(LStrHandle* name, uint32_t* session)
    {
        return CallLibrary([&] { return openWithContext ? openWithContext(name, session, &context) : open(name, session); });
    }
};

// Without the mutex, which the caller holds once.
class WithoutMutex {
public:
    WithoutMutex() { ThMutexRelease(gRefObjMutex); }
    ~WithoutMutex() { ThMutexAcquire(gRefObjMutex); }
};

// False: the object has a session, or has gone.
bool WaitToOpen(const RefObject* object)
{
    for (; RefObjLookupRefnum(object, false); ThSleep(1)) {
        if (!object->isBusy)
            return object->sessions.empty();
        const WithoutMutex unlocked;
    }
    return false;
}

// While the library works, anybody may remove the object.
MgErr OpenObject(RefObject** refnum, const TDR& type, const OMRCGenTypeProps& props, Opener* opener, LStrHandle* name)
{
    RefObject* const object = *refnum;
    object->isBusy = true;
    uint32_t session = 0;
    MgErr err;
    {
        const WithoutMutex unlocked;
        err = opener->Call(name, &session);
    }
    if (!RefObjLookupRefnum(object, false))
        return err ? err : MgErr(kArgErr);
    if (!err)
        err = GMRegisterSesnTDR(nullptr, session, refnum, type, props.GetCleanupMode(), nullptr);
    object->isBusy = false;
    return err;
}

}  // namespace

static MgErr OpenSession(const TDROMId& id, RefObject** refnum, const TDR& type, bool byName)
{
    const OMRCGenTypeProps* const props = GMGetClassProps(id);
    if (!props) {
        DBG_REPORT(kDWarn, "There is not enough information to open a session");
        return kArgErr;
    }
    if (props->GetInheritanceMode() == kMatchParents)
        return kNotSupportedErr;
    Opener opener;
    const MgErr err = opener.Resolve(*props);
    if (err || (!opener.open && !opener.openWithContext))
        return err;
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(*refnum, false))
        if (const MgErr newErr = RefObjFindOrCreate(nullptr, refnum, type, false, nullptr, ContextInterface::GetUnknownJQContext()))
            return newErr;
    if (!WaitToOpen(*refnum)) {
        if (!byName)
            DBG_REPORT(kDWarn, "Prop Node without refnum should never skip Open Session");
        return kNoErr;
    }
    if (!byName && opener.open)  // the library is asked when the refnum gets a name
        return GMRegisterSesnTDR(nullptr, 0, refnum, type, props->GetCleanupMode(), nullptr);
    LStrHandle name = nullptr;
    if (byName)
        if (const MgErr nameErr = CopyRsrcObjNameToStr(*refnum, &name, -1))
            return nameErr;
    const MgErr openErr = OpenObject(refnum, type, *props, &opener, byName ? &name : nullptr);
    DSDisposeHandle(reinterpret_cast<UHandle>(name));
    return openErr;
}

MgErr GMOpenSesn(const char* kindName, const char* className, int16_t kind, RefObject** refnum, const DSTM* map, int32_t index, int32_t byName)
{
    const TDR& type = map->GetTME(index).GetTD();
    return refnum && type ? CodeOf([&] { return OpenSession(TDRUserDefinedDAZu(kind, kindName, className), refnum, type, byName); }) : MgErr(kArgErr);
}

MgErr GMOpenSesnWithClassDef(const GMRCClassDefinition* definition, int16_t kind, RefObject** refnum, const DSTM* map, int32_t index, int32_t byName)
{
    return GMOpenSesn(definition->Text(definition->kindName), definition->Text(definition->className), kind, refnum, map, index, byName);
}
