// What the object manager needs of higher folders.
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
    virtual void UnInitUDObjMgr() {}  // user-defined classes let go of their manager
    virtual void CloseVisaSessions(RefObject* refnum) {}  // that were left open when the refnum ends
    // The cleanup of the program that the calling thread runs. 1: done
    // mode: a CleanupMode (exec/cleanup/CleanupTable.h), as a number: with the unit kCleanupRemove or kCleanOnIdleWithKQ, else any but the latter.
    virtual int32_t SetCleanupProc(void (*proc)(void*), OrNull<void*> refnum, int32_t mode) { return 0; }
    virtual int32_t SetCleanupProcWithKQ(void (*proc)(void*, Gexon*), OrNull<void*> refnum, int32_t mode) { return 0; }
    virtual Gexon* GetRunningTopLevelUnit() { return nullptr; }
    // Events of sessions. The sender becomes the object by which somebody waits for the event.
    virtual bool ShouldGenerateEvent(RefnumKind kind, uint32_t eventCode, RefObject** senderInOut) { return false; }
    // Takes over the data, a block of the memory manager.
    virtual void CreateAndOccurEvent(ClockTime time, RefnumKind kind, uint32_t eventCode, void* eventDataGivenAway, uint32_t session, const TDR& type,
                                     RefObject* sender) {}
    virtual MgErr FlushPendingUDRefnumEvents(RefObject* refnum) { return kNoErr; }  // there are none
    virtual std::vector<uint32_t> GetUDRefnumEvents(const RefObject* refnum) { return {}; }  // the codes of those that somebody waits for
    virtual void UnregisterUDRefnumEvents(RefObject* refnum) {}
};
