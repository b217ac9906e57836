/*
 * Steps an index through a caller or callee list, optionally passing over entries without a unit.
 * Reset and NextKQ move the index, let SkipDisabled settle it, and return what GetKQ finds there.
 */
#include "units/CallerCalleeIter.h"

Gexon* CallerCalleeListIter::GetKQ()
{
    // Unless empty entries are skipped, null can mean such an entry as well as the end.
    return m_index >= 0 && m_index < m_list->Count() ? m_list->At(m_index) : nullptr;
}

void CallerCalleeListIter::SkipDisabled()
{
    // IsKQDisabled is also true past the end, so the bound check is what stops the loop.
    while (m_skipDisabled && m_index < m_list->Count() && IsKQDisabled())
        m_index++;
}

Gexon* CallerCalleeListIter::Reset()
{
    m_index = 0;
    SkipDisabled();
    return GetKQ();
}

Gexon* CallerCalleeListIter::NextKQ()
{
    m_index++;
    SkipDisabled();
    return GetKQ();
}

int32_t CallerCalleeListIter::CountKQs()
{
    if (!m_skipDisabled)
        return m_list->Count();
    int32_t count = 0;
    for (int32_t i = 0; i < m_list->Count(); i++)
        count += m_list->At(i) != nullptr;
    return count;
}

Gexon* CallerCalleeListIter::GetNthKQ(int32_t position)
{
    if (position < 0 || position > CountKQs()) {
        DBG_REPORT(kDWarnInternal, "GetNthKQ called with n < 0 or n > CountKQs.");
        return nullptr;
    }
    for (int32_t i = 0; i < m_list->Count(); i++) {
        Gexon* unit = m_list->At(i);
        // Position 1 in {A, null, B} gives B when skipping, and null otherwise.
        if ((unit || !m_skipDisabled) && position-- == 0)
            return unit;
    }
    return nullptr;
}
