// Saves single flags of a load, so that they can be changed until the end of the scope, which restores them.
// LoadStateFlagsScope does the same for all flags together.
#pragma once
#include "core/DebugStream.h"
#include "linker/graph/LoadState.h"

class AutoLoadStateFlag {
public:
    explicit AutoLoadStateFlag(LoadState* load) : m_flags(load->flags) {}
    ~AutoLoadStateFlag();
    AutoLoadStateFlag(const AutoLoadStateFlag&) = delete;
    AutoLoadStateFlag& operator=(const AutoLoadStateFlag&) = delete;

    void Save(LoadStateFlags flags);  // call once for each flag; a second call is reported and does nothing

private:
    LoadStateFlags& m_flags;
    LoadStateFlags m_saved;
    LoadStateFlags m_savedValues;
};
