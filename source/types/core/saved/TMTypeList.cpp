/*
 * Keeps descriptors in one vector and reports failed allocations as error codes or null
 * descriptors. A constructor that fails marks the list as missing; the functions that change a
 * list then refuse, so a missing list stays empty and its getters have nothing to return.
 */
#include "types/core/saved/TMTypeList.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/StaticTD.h"
#include <new>

static constexpr size_t kFirstRoom = 16, kRoomStep = 100;  // each unit has a list, and thousands of units may be loaded

TMTypeList::TMTypeList()
{
    try {
        m_types.reserve(kFirstRoom);
    } catch (const std::bad_alloc&) {
        m_isMissing = true;
        DBG_REPORT(kDWarnInternal, "Couldn't initialize type list!");
    }
}

TMTypeList::TMTypeList(const TMTypeList& other) : m_isMissing(true)
{
    try {
        m_types = other.m_types;
        // The state is taken over only after the copy has succeeded, so a failed copy and a copy
        // of a missing list both end up missing.
        m_isMissing = other.m_isMissing;
    } catch (const std::bad_alloc&) {
    }
    if (m_isMissing)
        DBG_REPORT(kDWarnInternal, "Couldn't copy type list!");
}

int32_t TMTypeList::GetNumTypes() const
{
    if (m_isMissing)
        DBG_REPORT(kDWarnInternal, "Type manager wasn't properly initialized!");
    return m_types.size();
}

const TDImpPtr& TMTypeList::GetTD(int32_t index) const
{
    if (m_isMissing)
        DBG_REPORT(kDWarnInternal, "The type list is missing!");
    // The cast turns negative indices into large numbers, so one comparison covers both ends.
    return uint32_t(index) < m_types.size() ? m_types[index] : GNullTD().GetTDImpPtr();
}

std::span<const TDImpPtr> TMTypeList::GetTypes() const
{
    return GetNumTypes() ? std::span<const TDImpPtr>(m_types) : std::span<const TDImpPtr>();
}

MgErr TMTypeList::Missing() const
{
    DBG_REPORT(kDWarnInternal, "The type list is missing.");
    return kFailureErr;
}

MgErr TMTypeList::SetTD(int32_t number, const TDImpPtr& tdOrNone)
{
    if (m_isMissing)
        return Missing();
    if (number < 1 || uint32_t(number) > m_types.size())
        return kArgErr;
    m_types[number - 1] = tdOrNone;
    return kNoErr;
}

MgErr TMTypeList::Reserve(int32_t count)
{
    if (m_isMissing)
        return Missing();
    if (count < 0)
        return kArgErr;
    try {
        m_types.reserve(count);
        return kNoErr;
    } catch (const std::exception&) {  // also thrown if `count` is more than a list can hold
        return kMemErr;
    }
}

MgErr TMTypeList::AddTD(const TDImpPtr& tdOrNone, OrNull<int32_t*> number)
{
    if (m_isMissing)
        return Missing();
    if (m_types.size() < m_types.capacity()) {
        m_types.push_back(tdOrNone);
    } else {
        TDImpPtr held = tdOrNone;  // `tdOrNone` may lie in this list, which moves when it grows
        // Grows in steps instead of doubling: from room for 16 to 116, then 216. Once there is
        // room, push_back doesn't allocate.
        if (const MgErr err = Reserve(m_types.size() + kRoomStep))
            return err;
        m_types.push_back(std::move(held));
    }
    if (number)
        *number = m_types.size();
    return kNoErr;
}

const TDImpPtr& TMTypeList::AppendTD(const TDImpPtr& tdOrNone, OrNull<int32_t*> number)
{
    // A failure gives the null descriptor, just as an added null does, so callers that must tell
    // them apart use AddTD.
    return AddTD(tdOrNone, number) ? GNullTD().GetTDImpPtr() : m_types.back();
}
