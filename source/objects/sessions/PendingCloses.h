// Calls that close sessions: noted while the reference objects are locked, and made afterwards.
#pragma once
#include "objects/RefObject.h"

class PendingCloses {
public:
    void Reserve(int32_t count) { m_sessions.reserve(count); }  // Gather then needs no memory
    void Gather(const RefObject& object);                            // the caller holds the mutex
    // The last session first. An error keeps no other call from being made; the first one is the result.
    MgErr Call();
    bool IsEmpty() const { return m_sessions.empty(); }

private:
    MgErr Close(int32_t index) const;

    std::vector<RefObjSession> m_sessions;
    std::vector<uint32_t> m_events;  // of the first session, for which somebody still waits
    bool m_areProxied = false;
};
