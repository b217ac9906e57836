// The references that outside code has opened, so that the engine can close them at its end. Any
// thread may call; no other code is called under the lock.
#pragma once
#include "core/MgErr.h"
#include <cstdint>

[[nodiscard]] MgErr NoteOpenRef(uint32_t kqRef);  // kFailureErr if the engine is ending
MgErr CloseOpenRef(uint32_t kqRef);               // main thread
MgErr MayRunKQ(uint32_t kqRef);                   // main thread. kBadKQRefErr, or the error with which the unit's library refuses

// Registers a call, so that the engine stops it if it ends.
class CallInProgress {
public:
    explicit CallInProgress(uint32_t kqRef);
    ~CallInProgress();
    CallInProgress(const CallInProgress&) = delete;
    CallInProgress& operator=(const CallInProgress&) = delete;

    MgErr Error() const { return m_error; }

private:
    const uint32_t m_kqRef;
    MgErr m_error;
};
