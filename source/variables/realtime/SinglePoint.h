// A cell that keeps the last value written to it, and when that was. A module has the cells, so that who reads never
// waits for who writes; without it each call answers kNoSinglePointLibraryErr.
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

    // Both one after the other; the cell is gone after Delete, whatever that answers. Values are elementBytes long.
    [[nodiscard]] MgErr Create(uint32_t elementBytes);
    MgErr Delete();

    // From any thread. *errorFlag becomes 1 with an error; a code without it is a warning.
    int32_t Read(void* element, OrNull<ATime128*> time, Bool32* errorFlag) const;  // kNoValueYetErr, which is a warning
    int32_t Write(const void* element, Bool32* errorFlag) const;

private:
    static constexpr uint32_t kNoCell = 0xFFFFFFFF;

    const SinglePointEntries* m_entries = nullptr;
    uint32_t m_cell[2] = {kNoCell, kNoCell};
    const uint32_t m_timestamps;
};

void UnloadSinglePointLibrary();  // when no cell is left

}  // namespace fq::variable::RT
