/*
 * Asks the application in Init for a run of texts with consecutive selectors and keeps them in one
 * handle until Uninit, so that Text needs no call to the application.
 */
#include "diagnostics/ApplicationStrings.h"
#include "core/MGAppInterface.h"
#include "core/memory/MemoryManager.h"

ApplicationStrings::ApplicationStrings(const char* nameToKeep, int32_t firstSelector, int32_t count)
    : BasicService(nameToKeep, {}), m_firstSelector(firstSelector), m_count(count)
{
}

// If there is no memory, all texts are empty.
MgErr ApplicationStrings::Init()
{
    // An empty text is a single length byte of 0, so the cleared block is already a list of empty
    // texts: 3 texts take 4 + 3 bytes.
    m_strings = reinterpret_cast<CPStrHandle>(DSNewHClr(uint32_t(sizeof(int32_t) + m_count)));
    if (!m_strings)
        return kNoErr;
    (*m_strings)->count = m_count;
    uint8_t text[256];
    for (int32_t i = 0; gMGApp && i < m_count; i++)
        if (gMGApp->GetApplicationString(m_firstSelector + i, text, nullptr) == 0)
            (void)CPStrReplace(m_strings, text, i);
    return kNoErr;
}

MgErr ApplicationStrings::Uninit()
{
    DSDisposeHandleAndClear(&m_strings);
    return kNoErr;
}

ConstPStr ApplicationStrings::Text(int32_t index) const
{
    ConstPStr text = m_strings ? CPStrIndex(m_strings, index) : nullptr;
    // A text that the application didn't supply is still empty and comes back as null.
    return text && text[0] ? text : nullptr;
}
