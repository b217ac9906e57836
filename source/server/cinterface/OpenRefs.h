// The references that outside code has opened, so that the engine can close them at its end. Any
// thread may call; no other code is called under the lock.
#pragma once
#include "core/MgErr.h"
#include <cstdint>

[[nodiscard]] MgErr NoteOpenRef(uint32_t kqRef);  // returns kFailureErr if the engine is ending
MgErr CloseOpenRef(uint32_t kqRef);               // call on the main thread
// Returns kBadKQRefErr if there is no such unit. If the unit's library doesn't allow the call,
// returns the library's error. Call on the main thread.
MgErr MayRunKQ(uint32_t kqRef);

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
