// Instruments that a search finds, and sessions that a program has opened.
#pragma once
#include "instruments/SessionTagLists.h"
#include "instruments/ivi/IVIReferences.h"
#include "instruments/visa/VisaSession.h"
#include "objects/RefObject.h"
#include "support/Texts.h"
#include <gtest/gtest.h>
#include <utility>

// Answers resource searches from plain members, so a test sets them before a call and reads
// m_searches, m_mode and m_closed after it.
class TestVISA : public ITagResources {
public:
    // While the object lives it is the provided component, so it has to outlive the code under
    // test.
    TestVISA() { Component<ITagResources>::Provide(this); }
    ~TestVISA() { Component<ITagResources>::Provide(nullptr); }

    int32_t OpenTagSession(uint32_t* manager) override { return *manager = 7, m_status; }
    int32_t GetAttribute(uint32_t, uint32_t attribute, void* value) override
    {
        // This attribute is written as 16 bits and others as 32, so the caller's variable must
        // have the matching width.
        if (attribute == 0x3FFF018F)
            *static_cast<uint16_t*>(value) = m_needsRefresh;
        else
            *static_cast<uint32_t*>(value) = m_mode;
        return 0;
    }
    int32_t SetAttribute(uint32_t, uint32_t, uint32_t value) override { return m_mode = value, 0; }
    int32_t FindRsrc(uint32_t, const char* expression, uint32_t* found, uint32_t* count, char* name) override
    {
        // With m_mode 1 the expression "X" is recorded as "X1", which shows the mode in force;
        // searches that find nothing are recorded too.
        m_searches.push_back(expression + std::to_string(m_mode));
        if (m_names.empty())
            return -1;
        *found = 9;
        *count = uint32_t(m_names.size()) + m_missing;
        // The first name is handed out by the search itself. With two names and m_missing 1 the
        // count is 3, but the second FindNext after the search fails.
        m_next = 0;
        return FindNext(9, name);
    }
    int32_t FindNext(uint32_t, char* name) override
    {
        if (m_next == m_names.size())
            return -1;
        strcpy(name, m_names[m_next++].c_str());
        return 0;
    }
    int32_t Close(uint32_t) override { return m_closed++, 0; }

    int32_t m_status = 0;
    uint16_t m_needsRefresh = 0;
    uint32_t m_mode = 1, m_missing = 0, m_closed = 0;
    size_t m_next = 0;
    std::vector<std::string> m_names{"GPIB0::2::INSTR", "ASRL1::INSTR"}, m_searches;
};

// Call after InitRefObjects. DisposeAllRefObjs ends the session.
inline RefObject* OpenSession(std::string_view name, RefObjKind kind)
{
    RefObject* object = new RefObject(kind);
    LText text(name);
    // The handle moves to the object; text must not keep it, or two owners would hold it.
    object->name = std::exchange(text.h, nullptr);
    RefObject* listed = nullptr;
    EXPECT_EQ(FindOrAddRefObj(object, &listed, kTakesLock), kNoErr);
    if (kind == kRefObjVisa) {
        VisaLostSession before;
        VAttachSession(object, 1, {}, &before);
    } else {
        (void)IVIAttachSession(object, 1, kIVIClassSession);
    }
    return object;
}
