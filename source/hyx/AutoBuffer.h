// Byte buffers whose copies share one block until one of them is appended to.
#pragma once
#include "core/Types.h"
#include "hyx/Forward.h"
#include "hyx/osdep/AtomicInt32.h"

namespace fq::hyx {

// Bytes owned by the caller, in the form in which outside libraries pass them.
struct BufferWrapper {
    const uint8_t* data;
    uint32_t size;
};

// Copies share one block, also across threads. Only one thread at a time may use each copy.
class AutoBuffer {
public:
    static constexpr uint32_t REALLOC_SIZE = 128;

    AutoBuffer() = default;
    AutoBuffer(const void* bytes, uint32_t count);
    AutoBuffer(const AutoBuffer& other);
    AutoBuffer& operator=(AutoBuffer other) noexcept;
    ~AutoBuffer();

    const uint8_t* data() const { return m_shared ? m_shared->begin : nullptr; }
    uint32_t size() const { return m_shared ? m_shared->end - m_shared->begin : 0; }
    uint32_t capacity() const { return m_shared ? m_shared->capacity : 0; }
    // The bytes may be part of this buffer. If the call fails, the buffer is unchanged.
    void append(const void* bytes, uint32_t count);

private:
    struct Shared {
        osdep::AtomicInt32 references{1};
        uint8_t* begin = nullptr;
        uint32_t capacity = 0;
        uint8_t* end = nullptr;
    };
    static Shared* NewShared(uint32_t capacity);
    static void Release(OrNull<Shared*> shared);

    Shared* m_shared = nullptr;
};

void CopyReversed(uint32_t size, void* to, const void* from);  // copies the bytes in reverse order

}  // namespace fq::hyx
