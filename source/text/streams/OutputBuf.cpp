/*
 * Gives writers room in one of three ways: by just counting, in a fixed block, or in a handle that
 * grows. Writers fill the space between m_next and m_end directly, and GetDataPointer steps in
 * when it is too small. In a handle the data may follow a header, whose count stays unset until
 * GetHandle trims the handle and returns it.
 */
#include "text/streams/OutputBuf.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include <algorithm>
#include <utility>

static void ReportError(const char* name, MgErr error)
{
    if (error)
        DBG_REPORT(kDPrintf, name << " finished with " << error << " error");
}

uint8_t* PreflightOutputBuf::GetDataPointer(uint32_t n, MgErr& err)
{
    err = kNoErr;
    m_count += n;
    // Null without an error makes the writer's Put skip the filling but still return n.
    return nullptr;
}

StaticOutputBuf::StaticOutputBuf(void* bufferToKeep, uint32_t capacity) : m_block(static_cast<uint8_t*>(bufferToKeep))
{
    m_next = m_block;
    m_end = EndOf(m_block, capacity);
}

StaticOutputBuf::~StaticOutputBuf() { ReportError("StaticOutputBuf", m_error); }

uint8_t* StaticOutputBuf::GetDataPointer(uint32_t n, MgErr& err)
{
    if (!Has(n)) {
        m_error = kCorruptErr;
        // Closes the remaining room, so that no smaller value can land where the one that didn't
        // fit belongs.
        m_end = m_next;
    }
    err = m_error;
    if (err || n == 0)
        return nullptr;
    return Take(n);
}

HandleOutputBuf::HandleOutputBuf(uint32_t capacity) : HandleOutputBuf(nullptr, capacity, 0, "HandleOutputBuf") {}

HandleOutputBuf::HandleOutputBuf(OrNull<UHandle> handleGivenAway, uint32_t capacity, uint32_t headerSize, const char* nameToKeep)
    : m_name(nameToKeep), m_header(headerSize), m_handle(handleGivenAway)
{
    Resize(capacity);
}

HandleOutputBuf::~HandleOutputBuf()
{
    ReportError(m_name, m_error);
    DSDisposeHandle(m_handle);
}

void HandleOutputBuf::Resize(uint64_t capacity)
{
    // Kept as an offset, because resizing may move the block and leave m_start and m_next pointing
    // to its old place.
    uint32_t position = GetBytesWritten();
    // In 64 bits the sum can't wrap around to a small size that would pass the test against
    // INT32_MAX.
    uint64_t size = m_header + capacity;
    m_error = size > INT32_MAX ? kMemErr : DSSetHandleSizeOrNewHandle(&m_handle, uint32_t(size));
    if (m_error) {
        m_end = m_next;
        return;
    }
    m_start = *m_handle + m_header;
    m_next = m_start + position;
    m_end = m_start + capacity;
}

uint8_t* HandleOutputBuf::GetDataPointer(uint32_t n, MgErr& err)
{
    if (!m_error && !Has(n)) {
        uint64_t end = uint64_t(GetBytesWritten()) + n;
        if (m_handle)
            Resize(end + std::clamp<uint64_t>(end / 4, 256, 4096));
        else
            m_error = kArgErr;
    }
    err = m_error;
    if (err || n == 0)
        return nullptr;
    return Take(n);
}

// Moves the data to a new handle of exactly their size, because readers take the length from
// the handle. Needed while handles are set never to shrink.
void HandleOutputBuf::MoveToFittingHandle()
{
    const uint32_t size = GetBytesWritten();
    const UHandle fitting = DSNewHandle(size);
    if (!fitting) {
        m_error = kMemErr;
        return;
    }
    MoveBlock(*m_handle, *fitting, size);
    DSDisposeHandle(std::exchange(m_handle, fitting));
    // The size fits already, but the pointers still lead into the disposed handle and must be set
    // again.
    Resize(size);
}

UHandle HandleOutputBuf::GetHandle(bool release)
{
    if (!m_error && !m_handle)
        m_error = kArgErr;
    // Trimming also leaves no room ahead. After a release, the next value therefore can't go
    // directly into the handle given away, but reaches GetDataPointer, which finds m_handle null
    // and sets kArgErr.
    if (!m_error)
        Resize(GetBytesWritten());
    // With a header, the count tells the length, so a larger handle does no harm.
    if (!m_error && !m_header && DSGetHandleSize(m_handle) != GetBytesWritten())
        MoveToFittingHandle();
    if (m_error)
        return nullptr;
    if (m_header)
        reinterpret_cast<LStrHandle>(m_handle)[0]->cnt = int32_t(GetBytesWritten());
    UHandle h = m_handle;
    // Without a release, the buffer remains the owner and its destructor disposes of the handle.
    if (release)
        m_handle = nullptr;
    return h;
}

LStrOutputBuf::LStrOutputBuf(uint32_t capacity) : HandleOutputBuf(nullptr, capacity, kLStrHeader, "LStrOutputBuf") {}

// std::max keeps the unsigned subtraction from wrapping around if the handle is smaller than its
// header.
static uint32_t Room(OrNull<LStrHandle> h) { return h ? std::max(DSGetHandleSize(h), kLStrHeader) - kLStrHeader : 4096; }

LStrOutputBuf::LStrOutputBuf(OrNull<LStrHandle> handleGivenAway, uint32_t capacity)
    : HandleOutputBuf(reinterpret_cast<UHandle>(handleGivenAway), capacity ? capacity : Room(handleGivenAway), kLStrHeader, "LStrOutputBuf")
{
}

LStrHandle LStrOutputBuf::GetLStrHandle(bool release) { return reinterpret_cast<LStrHandle>(GetHandle(release)); }
