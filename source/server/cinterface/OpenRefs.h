// What outside code has open, so that the engine can close it in the end. Any thread; nothing is called under the lock.
#pragma once
#include "core/MgErr.h"
#include <cstdint>

[[nodiscard]] MgErr NoteOpenRef(uint32_t kqRef);  // kFailureErr: the engine ends
MgErr CloseOpenRef(uint32_t kqRef);               // main thread

// While it lives, the end of the engine stops the call.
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
