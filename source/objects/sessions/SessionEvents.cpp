/*
 * Adds events to library-defined classes and ends event registrations of sessions. An event is
 * added once per class: its parameters are turned into a cluster type, which is stored with the
 * event's code in the class. To unregister, the class's properties supply the library's procedure,
 * which is then called with the session. PendingCloses::Call uses this path before it closes the
 * sessions.
 */
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/GenEvent.h"
#include "objects/sessions/LibraryCalls.h"

static MgErr AddEvent(OMClass* cls, int32_t code, const TDRCluster& params)
{
    const AutoRelease<OMRCGenEvent> event(new OMRCGenEvent(code));
    if (const MgErr err = event->SetParamType(params))
        return err;
    // GMAddRCGenEventInfo has looked for the event without this mutex, which only saves building
    // the cluster. The search that counts is the one made here, under the same lock as the adding.
    const ThMutexHolder lock(GetOMClassesMutex());  // two units may declare the event at the same time
    return cls->FindEvent(code) ? kNoErr : cls->AddEvent(event);
}

MgErr GMAddRCGenEventInfo(LibraryRefnumKind kind, OrNull<const char*> kindName, OrNull<const char*> className, int32_t count,
                          const GMEventParam* params, OrNull<const DSTM*> map, int32_t eventCode)
{
    // Keeps the lower 29 bits, so codes 0x20000005 and 5 mean the same event. Search and insertion
    // must both use the masked code, or an event would not be found again.
    constexpr int32_t kCodeBits = 0x1FFFFFFF;
    return CodeOf([&]() -> MgErr {
        OMClass* const cls = ObjManagers::GetClass(TDRUserDefinedDAZu(kind, kindName, className));
        if (!cls)
            return kNoOMClassErr;
        if (cls->FindEvent(eventCode & kCodeBits))
            return kNoErr;
        TDR type;
        const MgErr err = BuildEventParamCluster(params, map, count, &type);
        return err ? err : AddEvent(cls, eventCode & kCodeBits, TDRCluster(type));
    });
}

MgErr GMUnregisterSesnEvents(uint32_t session, const TDROMId& idOrNone, int32_t eventCode, int32_t eventArgument)
{
    // A session without an id, of another kind or without class properties has no procedure to
    // call. These cases return kNoErr, so a caller can't tell them from a finished unregistration.
    if (!idOrNone)
        return kNoErr;
    if (!IsRCGenDAZu(idOrNone)) {
        DBG_REPORT(kDWarn, "Events are not valid for this refnum type");
        return kNoErr;
    }
    const OMRCGenTypeProps* const props = GMGetClassProps(idOrNone);
    if (!props) {
        DBG_REPORT(kDWarn, "There is not enough information to complete event unregistration.");
        return kNoErr;
    }
    void* unregister = nullptr;
    const MgErr err = CodeOf([&] { return props->Hook(kProcEventFree).Resolve(&unregister); });
    if (err || !unregister)
        return err;
    // The class decides which of the two signatures its procedure has. The cast must match it,
    // because the argument is passed only to procedures that take three parameters.
    return CallLibrary([&] {
        return props->Values().eventProcTakesArgument ? reinterpret_cast<MgErr (*)(uint32_t, int32_t, int32_t)>(unregister)(session, eventCode, eventArgument)
                                                      : reinterpret_cast<MgErr (*)(uint32_t, int32_t)>(unregister)(session, eventCode);
    });
}
