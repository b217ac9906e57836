#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/SessionCleanup.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/TDRefnum.h"

MgErr GMRegisterSesnTDR(OrNull<const LStr*> name, uint32_t sessionOrNone, int32_t index, RefObject** refnumInOut, const TDR& refnumType,
                        int32_t cleanupMode, OrNull<const JQContext*> context)
{
    if (!refnumType.IsRefnum())
        return kArgErr;
    if (name || !RefObjLookupRefnum(*refnumInOut, kLockIsHeld))
        if (const MgErr err = RefObjFindOrCreate(name, refnumInOut, refnumType, kLockIsHeld, nullptr, context))
            return err;
    RefObject* const object = *refnumInOut;
    if (object->sessions.empty() && index) {
        DBG_REPORT(kDWarnInternal, "Multiple sessions must be allocated prior to calling GMRegisterSesnTDR");
        return kArgErr;
    }
    const bool isFirst = object->sessions.empty();
    if (isFirst)
        if (const MgErr err = AllocRefObjSessions(object, 1))
            return err;
    if (uint32_t(index) >= object->sessions.size()) {
        DBG_REPORT(kDWarnInternal, "Invalid session index" << index);
        return kArgErr;
    }
    if (!object->sessions[index].id)
        if (const MgErr err = CodeOf([&] { SetRefObjSessionId(object, TDRRefnum(refnumType).GetDAZu(), index); })) {
            if (isFirst)
                FreeRefObjSessions(object);
            return err;
        }
    SetRefObjSession(object, sessionOrNone, index);
    if (!index && sessionOrNone)
        object->keptData = nullptr;  // the library has a session now, which replaces the data
    if (!index)
        RegisterSessionCleanup(object, cleanupMode);
    return kNoErr;
}

MgErr GMRegisterSesn(OrNull<const LStrHandle*> name, uint32_t session, RefObject** refnumInOut, OrNull<RefObject**> out, const DSTM* map,
                     int32_t tmi, int32_t cleanupMode)
{
    if (!refnumInOut)
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        const ThMutexHolder hold(gRefObjMutex);
        const LStr* const text = name && *name ? **name : nullptr;
        if (!text && !out && !RefObjLookupRefnum(*refnumInOut, kLockIsHeld))
            return kNoErr;  // no program could ever use the session
        RefObject* object = *refnumInOut;
        const MgErr err = GMRegisterSesnTDR(text, session, 0, &object, map->GetTME(tmi).GetTD(), cleanupMode, gMyComputerJQContext);
        if (!err && out)
            *out = object;
        return err;
    });
}

// Sessions that libraries opened themselves

namespace {

struct OwnSession {
    LStrHandle name;
    uint32_t session;
    LStrHandle kindName, className;
    RefnumKind kind;
    RefObject** refnum;
    int32_t cleanupMode;
    LStrHandle library;
    int32_t callingConvention;
    LStrHandle open, close;
};

struct OtherProcs {
    LStrHandle openWithContext = nullptr, flatten = nullptr, flatten2 = nullptr, unflatten = nullptr, registerEvent = nullptr, unregisterEvent = nullptr;
};

std::string Text(OrNull<LStrHandle> text) { return StdStringFromLStr(text); }

GMClassInfo InfoOf(const OwnSession& own, const OtherProcs& others)
{
    GMClassInfo info{TDRUserDefinedDAZu(own.kind, Text(own.kindName).c_str(), Text(own.className).c_str()), Text(own.library), {}, own.cleanupMode,
                     own.callingConvention, false, {}, Text(others.registerEvent)};
    info.procs[kProcOpen] = Text(own.open);
    info.procs[kProcClose] = Text(own.close);
    info.procs[kProcOpenWithContext] = Text(others.openWithContext);
    info.procs[kProcFlatten] = Text(others.flatten);
    info.procs[kProcFlatten2] = Text(others.flatten2);
    info.procs[kProcUnflatten] = Text(others.unflatten);
    info.procs[kProcEventFree] = Text(others.unregisterEvent);
    return info;
}

// Finds or adds the object of a session. An object whose name has changed counts as another one. The caller holds the mutex.
MgErr FindOrAddObject(const OwnSession& own, const TDR& type, RefObjCase refObjCase)
{
    RefObject* const object = *own.refnum;
    if (RefObjLookupRefnum(object, kLockIsHeld)) {
        if (!ResourceObjNameStrCmp(object, own.name, true))
            return kNoErr;
        if (object->HasOpenSessions())
            ForgetSessions(object);
        if (IsUnnamedObj(object) && !object->isBusy)
            RemoveRefObj(object, kLockIsHeld);  // without a name, the object could never be found again
    }
    return RefObjFindOrCreate(own.name ? *own.name : nullptr, own.refnum, type, kLockIsHeld, nullptr, gMyComputerJQContext, refObjCase);
}

MgErr RegisterOwn(const OwnSession& own, const GMClassInfo& info, RefObjCase refObjCase)
{
    (void)GMRegisterClass(info);  // if this fails, the session is still found
    const TDRRefnum type(info.id);
    if (!type)
        return kFailureErr;
    const ThMutexHolder hold(gRefObjMutex);
    const MgErr err = FindOrAddObject(own, type, refObjCase);
    return err ? err : GMRegisterSesnTDR(nullptr, own.session, 0, own.refnum, type, own.cleanupMode, nullptr);
}

MgErr RegisterOwn(const OwnSession& own, const OtherProcs& others, RefObjCase refObjCase = kRefObjCaseOfClass)
{
    if (!own.kindName || !own.className || !own.refnum)
        return kArgErr;
    return CodeOf([&] { return RegisterOwn(own, InfoOf(own, others), refObjCase); });
}

RefObjCase CaseOf(bool unique) { return unique ? kRefObjMindsCase : kRefObjIgnoresCase; }

// Registers an image. All images belong to one library, whatever their owner says.
MgErr RegisterImage(OwnSession own)
{
    own.kind = kRefUserDefinedTagFlatten;
    own.callingConvention = 1;
    GMClassInfo info = InfoOf(own, {});
    info.library = "FqVisSvc.dll";
    info.procs[kProcFlatten] = "JQ_ImageDTFlatten";
    info.procs[kProcUnflatten] = "JQ_ImageDTUnFlatten";
    return RegisterOwn(own, info, kRefObjCaseOfClass);
}

// Registers a task of data acquisition, with the procedures for its events.
MgErr RegisterTask(const OwnSession& own)
{
    GMClassInfo info = InfoOf(own, {});
    info.registerEvent = "DAQRegisterEvent";
    info.procs[kProcEventFree] = "DAQUnregisterEvent";
    return RegisterOwn(own, info, kRefObjCaseOfClass);
}

template <class Register> MgErr RegisterSpecial(const OwnSession& own, const char* prefix, Register registerIt)
{
    if (!own.kindName || !own.className || !own.refnum)
        return kArgErr;
    return CodeOf([&] { return Text(own.kindName).starts_with(prefix) ? registerIt(own) : RegisterOwn(own, OtherProcs()); });
}

}  // namespace

#define OWN_SESSION(kind) {name, session, kindName, className, kind, refnum, cleanupMode, library, callingConvention, open, close}

MgErr UDRegisterSesn(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, RefObject** refnum,
                     int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention, OrNull<LStrHandle> open,
                     OrNull<LStrHandle> close)
{
    return RegisterSpecial(OWN_SESSION(kRefUserDefined), "OCULImage", RegisterImage);
}

MgErr UDRegisterSesnKind(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                         RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                         OrNull<LStrHandle> open, OrNull<LStrHandle> close)
{
    return RegisterSpecial(OWN_SESSION(kind), "FQDAQ", RegisterTask);
}

MgErr UDRegisterSesnKind2(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                          RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                          OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent)
{
    return RegisterOwn(OWN_SESSION(kind), {.registerEvent = registerEvent, .unregisterEvent = unregisterEvent});
}

MgErr UDRegisterSesnKind3(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                          RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                          OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent,
                          Bool32 unique)
{
    return RegisterOwn(OWN_SESSION(kind), {.registerEvent = registerEvent, .unregisterEvent = unregisterEvent}, CaseOf(unique));
}

MgErr UDRegisterSesnKind4(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                          RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                          OrNull<LStrHandle> open, OrNull<LStrHandle> openWithContext, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent,
                          OrNull<LStrHandle> unregisterEvent, Bool32 unique)
{
    return RegisterOwn(OWN_SESSION(kind), {.openWithContext = openWithContext, .registerEvent = registerEvent, .unregisterEvent = unregisterEvent},
                       CaseOf(unique));
}

MgErr UDRegisterSesnFlatten(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                            RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library,
                            int32_t callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten,
                            OrNull<LStrHandle> unflatten)
{
    return RegisterOwn(OWN_SESSION(kind), {.flatten = flatten, .unflatten = unflatten});
}

MgErr UDRegisterSesnFlatten2(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                             RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library,
                             int32_t callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten2,
                             OrNull<LStrHandle> unflatten)
{
    return RegisterOwn(OWN_SESSION(kind), {.flatten2 = flatten2, .unflatten = unflatten});
}

MgErr UDRegisterSesnFlattenEvents(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className,
                                  LibraryRefnumKind kind, RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library,
                                  int32_t callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten2,
                                  OrNull<LStrHandle> unflatten, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent)
{
    return RegisterOwn(OWN_SESSION(kind), {.flatten2 = flatten2, .unflatten = unflatten, .registerEvent = registerEvent, .unregisterEvent = unregisterEvent});
}
