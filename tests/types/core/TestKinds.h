// Two small kinds that stand in for the real ones.
#pragma once
#include "types/core/TDTraverse.h"
#include <vector>

// Data of a given type code and size.
class TestLeaf : public TDImp {
public:
    // The size doesn't follow from the code: with the default, a leaf of kTCFloat64 reports 4,
    // too.
    explicit TestLeaf(int32_t code, int32_t size = 4) : m_code(code), m_size(size) {}
    int32_t GetTypeCode() const override { return m_code; }
    // Carries over code and size but not the context, so a new instance starts without one.
    TDImpPtr NewInstance() const override { return new TestLeaf(m_code, m_size); }
    int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return m_size; }
    bool IsFunction() const override { return m_code == kTCFunction; }
    bool IsBool() const override { return m_code == kTCBoolean; }
    bool IsBoolU16() const override { return m_code == kTCBooleanU16; }
    const JQContext* GetContext() const override { return m_context; }
    void SetContext(const JQContext* context) override { m_context = context; }
    bool HoldsContext() const override { return m_context; }

private:
    int32_t m_code;
    int32_t m_size;
    const JQContext* m_context = nullptr;
};

// A row of elements.
class TestRow : public TDImp {
public:
    explicit TestRow(std::vector<TDImpPtr> elements) : m_elements(std::move(elements)) {}
    int32_t GetTypeCode() const override { return kTCCluster; }
    // Starts without elements and with size 0. A derived kind that wants to keep its elements has
    // to add them itself, as SavedRow does when it is checked in.
    TDImpPtr NewInstance() const override { return new TestRow({}); }
    int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return m_size; }
    bool IsClust() const override { return true; }
    // Visits the row before its elements, depth first. The replacement must be null on entry,
    // because a value in it means that the row itself is to be replaced, and then its elements are
    // left alone. A skip only spares the elements: the caller gets kTDTraverseOn and goes on with
    // the next sibling.
    TDTraverseValue TraverseTD(TDTraverseProc visit, void* data, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacement) override
    {
        TDTraverseValue result = visit(this, data, replacement);
        if (result || *replacement || !shouldRecurse(this, data))
            return result == kTDTraverseSkip ? kTDTraverseOn : result;
        for (TDImpPtr& element : m_elements) {
            TDImpPtr other;
            result = element->TraverseTD(visit, data, shouldRecurse, &other);
            // The replacement is stored before the result is looked at, so it isn't lost when the
            // visit also ends the traversal.
            if (other)
                element = other;
            if (result)
                return result;
        }
        return kTDTraverseOn;
    }

    std::vector<TDImpPtr> m_elements;
    // Set from outside and not computed from the elements.
    int32_t m_size = 0;
};

inline TDImpPtr CheckedIn(const TDImpPtr& td) { return td->CheckIn(); }
