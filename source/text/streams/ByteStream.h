// The same interface for reading and writing text in memory and open files.
#pragma once
#include "core/Types.h"

// Moving, reading or writing beyond the end does as much as possible and returns kEndOfFileErr. The
// stream can still be used.
class ByteStream {
public:
    virtual ~ByteStream() = default;
    virtual int32_t GetPos() = 0;
    virtual bool IsValid() = 0;  // whether the stream has a text or a file
    virtual MgErr Move(int32_t distance) = 0;
    virtual MgErr PeekCh(uint8_t& c) const = 0;  // c is 0 at the end
    virtual MgErr GetCh(uint8_t& c) = 0;
    virtual MgErr ReadBytes(int32_t n, OrNull<int32_t*> actual, uint8_t* to) = 0;  // n = 0 leaves *actual unchanged
    virtual MgErr PutCh(uint8_t c) = 0;
    virtual MgErr WriteBytes(const uint8_t* from, int32_t n) = 0;
    virtual MgErr FillBytes(uint8_t c, int32_t n) = 0;
    virtual int32_t Printf(const char* format, ...) = 0;  // the format is that of SPrintf; returns the text's length
    // Returns the next n bytes as one block and moves the cursor behind them, or null if fewer are
    // left. The block is valid until the next call of the stream, or until KillCharBuf.
    virtual uint8_t* MakeCharBuf(int32_t n) = 0;
    virtual void KillCharBuf() = 0;

    int32_t Remaining() const { return m_remaining; }  // bytes from the cursor to the end

protected:
    int32_t m_remaining = 0;
};

// A stream for text in memory. The caller must keep the text, which never grows.
class StringByteStream : public ByteStream {
public:
    StringByteStream() = default;
    explicit StringByteStream(OrNull<LStrHandle> h);  // valid until the handle is resized
    StringByteStream(const void* textToKeep, int32_t length);
    void Attach(OrNull<LStrHandle> h);

    int32_t GetPos() override;
    bool IsValid() override { return m_start != nullptr; }
    MgErr Move(int32_t distance) override;
    MgErr PeekCh(uint8_t& c) const override;
    MgErr GetCh(uint8_t& c) override;
    MgErr ReadBytes(int32_t n, OrNull<int32_t*> actual, uint8_t* to) override;
    MgErr PutCh(uint8_t c) override;
    MgErr WriteBytes(const uint8_t* from, int32_t n) override;
    MgErr FillBytes(uint8_t c, int32_t n) override;
    int32_t Printf(const char* format, ...) override;
    uint8_t* MakeCharBuf(int32_t n) override;
    void KillCharBuf() override {}

private:
    uint8_t* Advance(int32_t n);  // not beyond the end

    uint8_t* m_start = nullptr;
    uint8_t* m_cursor = nullptr;
};

// The interface through which scanners of characters read.
class CharBufferIterator {
public:
    virtual uint8_t operator*() const = 0;  // 0 at the end
    virtual void operator++() = 0;
    virtual void operator--() = 0;
    virtual void operator+=(int32_t n) = 0;
    virtual void operator-=(int32_t n) = 0;
    virtual ~CharBufferIterator() = default;
};

class ByteStreamIterator : public CharBufferIterator {
public:
    explicit ByteStreamIterator(ByteStream& stream) : m_stream(&stream) {}
    uint8_t operator*() const override;
    void operator++() override;
    void operator--() override;
    void operator+=(int32_t n) override;
    void operator-=(int32_t n) override;

private:
    ByteStream* m_stream;
};
