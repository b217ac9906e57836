#include "instruments/OpenSessionFlags.h"
#include <atomic>

static constinit std::atomic<int32_t> gVisaNeedsUpdating = 0, gIviNeedsUpdating = 0, gState = 0;
static constinit std::atomic<uint32_t> gVisaChanges = 0, gIviChanges = 0;

int32_t ModifyRefNumOpenSesnFlag(UpdateOpenSessionActions action, OpenSessionKind kind)
{
    std::atomic<int32_t>& flag = kind == kIVISessions ? gIviNeedsUpdating : gVisaNeedsUpdating;
    if (action == kAskOpenSessions)
        return gState = flag.load();
    if ((action == kOpenSessionsListed || action == kOpenSessionsChanged) && (kind == kVISASessions || kind == kIVISessions)) {
        flag = action;
        (kind == kIVISessions ? gIviChanges : gVisaChanges) += action;
    }
    return gState;
}

uint32_t OpenSessionChanges(OpenSessionKind kind) { return kind == kIVISessions ? gIviChanges : gVisaChanges; }
