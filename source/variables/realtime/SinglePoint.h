// A cell that holds the last value written to it, and the time of writing. A module provides the
// cells, so that a reader never waits for a writer. Without the module each call returns
// kNoSinglePointLibraryErr.
#pragma once
#include "core/MgErr.h"
#include "core/times/Clock.h"
#include "variables/JQStatus.h"

namespace fq::variable::RT {

struct SinglePointEntries;

class RTSinglePointImpl {
public:
    explicit RTSinglePointImpl(bool timestamps) : m_timestamps(timestamps) {}
    RTSinglePointImpl(const RTSinglePointImpl&) = delete;
    RTSinglePointImpl& operator=(const RTSinglePointImpl&) = delete;

    // Never call these two at the same time. Values have elementBytes bytes. Delete removes the
    // cell even if it returns an error.
    [[nodiscard]] MgErr Create(uint32_t elementBytes);
    MgErr Delete();

    // Any thread may call these. *errorFlag becomes 1 after an error; otherwise the code is a
    // warning. Read returns the warning kNoValueYetErr if nothing was written yet.
    int32_t Read(void* element, OrNull<ATime128*> time, Bool32* errorFlag) const;
    int32_t Write(const void* element, Bool32* errorFlag) const;

private:
    static constexpr uint32_t kNoCell = 0xFFFFFFFF;

    const SinglePointEntries* m_entries = nullptr;
    uint32_t m_cell[2] = {kNoCell, kNoCell};
    const uint32_t m_timestamps;
};

void UnloadSinglePointLibrary();  // call when no cell is left

}  // namespace fq::variable::RT
