// Changes options of a load for a while; the end of the scope puts back what was changed. See also
// LoadStateFlagsScope, which knows no single flags.
#pragma once
#include "core/DebugStream.h"
#include "linker/graph/LoadState.h"

class AutoLoadStateFlag {
public:
    explicit AutoLoadStateFlag(LoadState* load) : m_flags(load->flags) {}
    ~AutoLoadStateFlag();
    AutoLoadStateFlag(const AutoLoadStateFlag&) = delete;
    AutoLoadStateFlag& operator=(const AutoLoadStateFlag&) = delete;

    void Save(LoadStateFlags flags);  // once for each flag; more is reported and does nothing

private:
    LoadStateFlags& m_flags;
    LoadStateFlags m_saved;
    LoadStateFlags m_savedValues;
};
