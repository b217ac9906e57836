#include "types/core/DSTM.h"
#include "core/DebugStream.h"
#include <new>

static constexpr size_t kFirstRoom = 16, kRoomStep = 100;  // units are mostly small, and thousands may be loaded
static constinit const TypeMapEntry mInvalTME;

DSTM::DSTM(QuadChar platform) : m_platform(platform)
{
    try {
        m_entries.reserve(kFirstRoom);
    } catch (const std::bad_alloc&) {
        DBG_REPORT(kDWarn, "Couldn't create the dstm.");
    }
}

// Returns the end of the entry's datum if it starts at `offset`; -1 if the end is too large for an offset.
static int32_t EndOf(const TypeMapEntry& entry, int32_t offset, OrNull<ITargetPlatformAlignment*> target)
{
    constexpr int32_t kLastOffset = INT32_MAX - 0xFFFF;  // low enough that aligning can't overflow
    const int32_t size = entry.HasStorage() ? entry.GetTD().DataSize(target) : 0;
    return offset >= 0 && size >= 0 && size <= kLastOffset - offset ? offset + size : -1;
}

static int32_t PlaceBehind(const TypeMapEntry& last, int32_t offset, const TypeMapEntry& next, OrNull<ITargetPlatformAlignment*> target)
{
    const int32_t end = EndOf(last, offset, target);
    return end >= 0 && next.HasStorage() ? next.GetTD().AlignDatum(end, target) : end;
}

MgErr DSTM::AddEntry(const TypeMapEntry& entry, OrNull<uint32_t*> index, OrNull<ITargetPlatformAlignment*> target)
{
    if (index)
        *index = 0;
    if (!IsInitialized())
        return kFailureErr;
    const bool isOwnPlatform = m_platform == kThisPlatform;  // then both offsets are equal

    TypeMapEntry placed(entry.GetTD(), entry.GetFlags());
    if (!m_entries.empty()) {
        const TypeMapEntry& last = m_entries.back();
        placed.SetDSOffset(PlaceBehind(last, last.GetDSOffset(), placed, nullptr));
        placed.SetTargetOffset(isOwnPlatform ? placed.GetDSOffset() : PlaceBehind(last, last.GetTargetOffset(), placed, target));
    }
    if (EndOf(placed, placed.GetDSOffset(), nullptr) < 0 || (!isOwnPlatform && EndOf(placed, placed.GetTargetOffset(), target) < 0))
        return kArgErr;

    if (m_entries.size() == m_entries.capacity())
        m_entries.reserve(m_entries.size() + kRoomStep);
    if (index)
        *index = m_entries.size();
    m_entries.push_back(placed);
    return kNoErr;
}

const TypeMapEntry& DSTM::GetTME(uint32_t index) const
{
    if (index < GetSize())
        return m_entries[index];
    if (IsInitialized())
        DBG_REPORT(kDWarn, "Invalid index accessing DSTM! pos = " << index << " m_size = " << GetSize());
    else
        DBG_REPORT(kDWarn, "The DSTM failed to initialize properly!");
    return mInvalTME;
}

int32_t DSTM::GetDSSize() const
{
    if (m_entries.empty())
        return 0;
    const TypeMapEntry& last = m_entries.back();
    return last.GetDSOffset() + (last.HasStorage() ? last.GetTD().DataSize() : 0);
}
