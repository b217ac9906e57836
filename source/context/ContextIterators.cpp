/*
 * Walks a snapshot of the context list, passing over contexts that are no longer valid or that the
 * caller's filter rejects.
 */
#include "context/ContextIterators.h"
#include "context/ContextLists.h"

ContextListIter::ContextListIter(Skip skip) : m_skip(std::move(skip)) { Reset(); }

JQContext* ContextListIter::GetContext() const { return m_at < m_contexts.size() ? m_contexts[m_at] : nullptr; }

JQContext* ContextListIter::NextContext()
{
    if (m_at < m_contexts.size())
        m_at++;
    PassSkipped();
    return GetContext();
}

JQContext* ContextListIter::Reset()
{
    {
        // Held just for the copy, so the filter runs without the lock.
        std::lock_guard lock(TheContextLists().lock);
        m_contexts = TheContextLists().contexts;
    }
    m_at = 0;
    PassSkipped();
    return GetContext();
}

void ContextListIter::PassSkipped()
{
    // Validity comes first, so the filter never receives a deleted context.
    while (m_at < m_contexts.size() && (!JQContext::IsValidContext(m_contexts[m_at]) || (m_skip && m_skip(m_contexts[m_at]))))
        m_at++;
}
