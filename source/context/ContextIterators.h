// Iterators over contexts, and over the units of one context.
#pragma once
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include <functional>

// Iterates over the contexts that existed at its construction or last Reset, and skips those deleted since. It
// holds no reference to them, so use it on the main thread: only there a context can't be deleted meanwhile.
class ContextListIter {
public:
    using Skip = std::function<bool(JQContext*)>;  // returns true for contexts to skip
    explicit ContextListIter(Skip = nullptr);
    JQContext* GetContext() const;  // null at the end
    JQContext* NextContext();
    JQContext* Reset();

private:
    void PassSkipped();
    Skip m_skip;
    std::vector<JQContext*> m_contexts;
    size_t m_at = 0;
};

// Follows the links between units at the time of each step. Main thread only.
class TestSetIterator {
public:
    explicit TestSetIterator(const JQContext* context) : m_context(context), m_unit(context->FirstKQ()) {}
    void Reset() { m_unit = m_context->FirstKQ(); }
    TestSetIterator& operator++()
    {
        m_unit = Component<IGexon>::Get().GetNextInstrument(m_unit);
        return *this;
    }
    Gexon* operator*() const { return m_unit; }  // null at the end
    explicit operator bool() const { return m_unit; }

private:
    const JQContext* m_context;
    Gexon* m_unit;
};

// Iterates from the last unit to the first.
class TopDownTestSetIterator {
public:
    explicit TopDownTestSetIterator(const JQContext* context) : m_context(context), m_unit(context->LastKQ()) {}
    void Reset() { m_unit = m_context->LastKQ(); }
    TopDownTestSetIterator& operator++()
    {
        m_unit = Component<IGexon>::Get().GetPreviousInstrument(m_unit);
        return *this;
    }
    Gexon* operator*() const { return m_unit; }
    explicit operator bool() const { return m_unit; }

private:
    const JQContext* m_context;
    Gexon* m_unit;
};
