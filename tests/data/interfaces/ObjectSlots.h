// Data objects as outside callers see them: through their tables of functions.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDR.h"
#include <gtest/gtest.h>

template <class Result = int32_t, class... Args> Result CallSlot(void* object, int slot, Args... args)
{
    void* const routine = (*static_cast<void***>(object))[slot];
    return reinterpret_cast<Result (*)(void*, Args...)>(routine)(object, args...);
}

// Owns the first reference to an object that a test has made.
template <class I> class TestObject {
public:
    TestObject() = default;
    TestObject(const TDR& type, void* datum, DataObjectMode mode = kReferToDatum)
    {
        IJQData* made = nullptr;
        EXPECT_EQ(JQDataInterfaceFactory(type, datum, mode, true, &made), kNoErr);
        m_object = static_cast<I*>(made);
    }
    TestObject(const TestObject&) = delete;
    ~TestObject()
    {
        if (m_object) {
            EXPECT_EQ(m_object->Release(), 0u);
        }
    }

    I* operator->() const { return m_object; }
    operator I*() const { return m_object; }
    // For calls that make an object and return it here.
    I** Out() { return &m_object; }
    IJQData** OutData() { return reinterpret_cast<IJQData**>(&m_object); }

private:
    I* m_object = nullptr;
};
