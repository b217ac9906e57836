// Calls that close sessions. They are collected while the reference objects are locked, and made afterwards.
#pragma once
#include "components/BeingClosed.h"
#include "objects/RefObject.h"

class PendingCloses {
public:
    void Reserve(int32_t count) { m_sessions.reserve(count); }  // Gather then needs no further memory
    void Gather(const RefObject& object);                            // call with gRefObjMutex held
    // Makes all calls, the last session first, even after an error. Returns the first error.
    MgErr Call();
    bool IsEmpty() const { return m_sessions.empty(); }

private:
    MgErr Close(int32_t index) const;

    std::vector<RefObjSession> m_sessions;
    std::vector<uint32_t> m_events;  // events of the first session for which programs still wait
    bool m_areProxied = false;
    BeingClosed<const RefObject*>::Mark m_mark;  // until it is deleted, programs that open the same name wait
};

// Deletes the object, clears the refnum, and gathers the calls that close its sessions. Call with gRefObjMutex held.
void TakeSessionsAndDispose(RefObject** refnumInOut, PendingCloses* closes);
