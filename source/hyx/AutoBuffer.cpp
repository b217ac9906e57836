/*
 * Implements a byte buffer with copy on write. Copying adds a reference to the shared block, and
 * append moves to a block of its own if others use the old one or it is too small.
 */
#include "hyx/AutoBuffer.h"
#include "core/Types.h"
#include "hyx/Memory.h"
#include "hyx/SafeInteger.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

namespace fq::hyx {

AutoBuffer::AutoBuffer(const void* bytes, uint32_t count) { append(bytes, count); }

AutoBuffer::AutoBuffer(const AutoBuffer& other) : m_shared(other.m_shared)
{
    if (m_shared)
        m_shared->references.increment();
}

// The parameter is already a copy, so after the swap its destructor releases the old block.
// Assigning a buffer to itself works too.
AutoBuffer& AutoBuffer::operator=(AutoBuffer other) noexcept
{
    std::swap(m_shared, other.m_shared);
    return *this;
}

AutoBuffer::~AutoBuffer() { Release(m_shared); }

AutoBuffer::Shared* AutoBuffer::NewShared(uint32_t capacity)
{
    // Held by a unique_ptr, so that it is freed if Allocate throws.
    auto shared = std::make_unique<Shared>();
    shared->begin = shared->end = static_cast<uint8_t*>(Allocate(capacity));
    shared->capacity = capacity;
    return shared.release();
}

void AutoBuffer::Release(OrNull<Shared*> shared)
{
    if (shared && !shared->references.decrement()) {
        Free(shared->begin);
        delete shared;
    }
}

static uint32_t GrownCapacity(uint32_t size)
{
    // A size of 50 gives 178, and 2000 gives 2200. If the sum wraps around, the exact size is
    // used.
    uint32_t capacity = size + std::max(size / 10, AutoBuffer::REALLOC_SIZE);
    return capacity < size ? size : capacity;
}

void AutoBuffer::append(const void* bytes, uint32_t count)
{
    if (!count)
        return;
    uint32_t newSize = (SafeInteger(size()) + count).value();
    Shared* old = nullptr;  // freed at the end, because the new bytes may be part of the old buffer
    // Without a block the capacity is 0, so the first test is true and m_shared isn't read.
    if (newSize > capacity() || m_shared->references.isGreaterThan(1)) {
        Shared* larger = NewShared(GrownCapacity(newSize));
        larger->end = std::copy_n(data(), size(), larger->begin);
        old = std::exchange(m_shared, larger);
    }
    std::memcpy(m_shared->end, bytes, count);
    m_shared->end += count;
    Release(old);
}

void CopyReversed(uint32_t size, void* to, const void* from)
{
    auto bytes = static_cast<const uint8_t*>(from);
    std::reverse_copy(bytes, bytes + size, static_cast<uint8_t*>(to));
}

}  // namespace fq::hyx
