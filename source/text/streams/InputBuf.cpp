/*
 * Serves readers from a block of memory that the caller keeps, or from a handle that the buffer
 * takes over. Readers step directly from m_next towards m_end, and GetDataPointer handles what
 * this can't, such as a lack of bytes, peeking and partial reads.
 */
#include "text/streams/InputBuf.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/LString.h"
#include <algorithm>
#include <utility>

MemInputBuf::MemInputBuf(OrNull<const void*> dataToKeep, uint32_t length) : MemInputBuf(dataToKeep, length, "MemInputBuf", kNoErr) {}

MemInputBuf::MemInputBuf(OrNull<const void*> dataToKeep, uint32_t length, const char* nameToKeep, MgErr error)
    : m_name(nameToKeep), m_error(error), m_start(static_cast<const uint8_t*>(dataToKeep))
{
    m_next = m_start;
    m_end = dataToKeep ? EndOf(m_start, length) : m_start;
}

MemInputBuf::~MemInputBuf()
{
    if (m_error)
        DBG_REPORT(kDPrintf, m_name << " finished with " << m_error << " error");
}

const uint8_t* MemInputBuf::GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual, Bool32 peek)
{
    if (!m_error && !Has(n) && !actual) {
        m_error = kCorruptErr;
        // Stops the direct reads too: with 3 bytes left, a failed request for 4 must not be
        // followed by a successful one for 2.
        m_end = m_next;
    }
    err = m_error;
    uint32_t granted = std::min(n, Left());
    if (actual)
        *actual = granted;
    if (granted == 0)
        return nullptr;
    return peek ? m_next : Take(granted);
}

InputBuf* NewMemInputBuf(OrNull<const void*> dataToKeep, uint32_t length) { return new MemInputBuf(dataToKeep, length); }

// The base class is initialized before m_handle, so the text is looked up before std::exchange
// empties the caller's variable.
LStrInputBuf::LStrInputBuf(LStrHandle* filledTextGivenAway)
    : MemInputBuf(LHStrBuf(*filledTextGivenAway), uint32_t(LHStrLen(*filledTextGivenAway)), "LStrInputBuf", *filledTextGivenAway ? kNoErr : kArgErr),
      m_handle(std::exchange(*filledTextGivenAway, nullptr))
{
}

LStrInputBuf::~LStrInputBuf() { DSDisposeHandle(m_handle); }
