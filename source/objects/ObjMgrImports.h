// What the object manager needs from higher folders.
#pragma once
#include "components/Component.h"
#include "core/times/Clock.h"
#include "objects/sessions/SessionCleanup.h"
#include "types/core/descriptors/TDR.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <vector>

class Gexon;
struct RefObject;

class IObjMgrImports {
public:
    virtual void UnInitUDObjMgr() {}  // user-defined classes release their manager
    virtual void CloseVisaSessions(RefObject* refnum) {}  // closes sessions still open when the refnum is deleted
    // Registers with the cleanup of the program that runs on the calling thread. Returns 1 if that worked. mode is
    // a CleanupMode (exec/cleanup/CleanupTable.h): for SetCleanupProcWithKQ kCleanupRemove or kCleanOnIdleWithKQ,
    // for SetCleanupProc any but kCleanOnIdleWithKQ.
    virtual int32_t SetCleanupProc(void (*proc)(void*), OrNull<void*> refnum, int32_t mode) { return 0; }
    virtual int32_t SetCleanupProcWithKQ(void (*proc)(void*, Gexon*), OrNull<void*> refnum, int32_t mode) { return 0; }
    virtual Gexon* GetRunningTopLevelUnit() { return nullptr; }
    // Events of sessions. *senderInOut becomes the object through which a program waits for the event.
    virtual bool ShouldGenerateEvent(RefnumKind kind, uint32_t eventCode, RefObject** senderInOut) { return false; }
    // Takes over the data, which must be a block of the memory manager.
    virtual void CreateAndOccurEvent(ClockTime time, RefnumKind kind, uint32_t eventCode, void* eventDataGivenAway, uint32_t session, const TDR& type,
                                     RefObject* sender) {}
    virtual MgErr FlushPendingUDRefnumEvents(RefObject* refnum) { return kNoErr; }  // without the event component there are none
    virtual std::vector<uint32_t> GetUDRefnumEvents(const RefObject* refnum) { return {}; }  // codes of the events that programs wait for
    virtual void UnregisterUDRefnumEvents(RefObject* refnum) {}
};
