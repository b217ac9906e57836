// Where binary readers get their bytes from. After an error, a buffer keeps that error and its
// position. An error that is still there when the buffer is deleted is written to the debug stream.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "text/streams/BytesAhead.h"

// After an error there are no bytes ahead. If too few bytes are ahead, GetDataPointer decides.
class InputBuf : public BytesAhead {
public:
    // Returns the next n bytes, or null. Stores the buffer's error in `err`, even for n = 0.
    // If fewer than n bytes are left and `actual` is null, the error is kCorruptErr. If `actual` isn't
    // null, the bytes that are left are returned, and their number is stored there. If `peek` is set,
    // the position doesn't change.
    virtual const uint8_t* GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual = nullptr, Bool32 peek = 0) = 0;
    virtual uint32_t GetBytesRead() = 0;
    virtual uint32_t GetSize() = 0;  // total size, including bytes already read; 0 after an error
    virtual ~InputBuf() = default;
};

// Reads from a block of memory that the caller keeps.
class MemInputBuf : public InputBuf {
public:
    MemInputBuf(OrNull<const void*> dataToKeep, uint32_t length);
    ~MemInputBuf() override;
    MemInputBuf(const MemInputBuf&) = delete;
    MemInputBuf& operator=(const MemInputBuf&) = delete;
    const uint8_t* GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual = nullptr, Bool32 peek = 0) override;
    uint32_t GetBytesRead() override { return uint32_t(m_next - m_start); }
    uint32_t GetSize() override { return m_error ? 0 : GetBytesRead() + Left(); }

protected:
    MemInputBuf(OrNull<const void*> dataToKeep, uint32_t length, const char* nameToKeep, MgErr error);

private:
    const char* m_name;
    MgErr m_error;
    const uint8_t* m_start;
};
CPP_API InputBuf* NewMemInputBuf(OrNull<const void*> dataToKeep, uint32_t length);

// Reads from the text of a handle. Takes the handle out of the caller's variable, and disposes of
// it when the buffer is deleted. A null handle gives kArgErr.
class LStrInputBuf : public MemInputBuf {
public:
    explicit LStrInputBuf(LStrHandle* filledTextGivenAway);
    ~LStrInputBuf() override;

private:
    LStrHandle m_handle;
};
