// Walks over contexts, and over the units of one.
#pragma once
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include <functional>

// Over the contexts there were when it began (or at its last Reset), without those that ended since. A context is not
// held by it: only the main thread may be sure of one.
class ContextListIter {
public:
    using Skip = std::function<bool(JQContext*)>;  // true: that context is passed over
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

// Follows the links of the units as they are when it steps. Main thread.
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

// From the last to the first.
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
