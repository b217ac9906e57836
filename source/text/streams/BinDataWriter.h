// Writes values to a buffer in the byte order of an Endianizer.
#pragma once
#include "text/streams/Endianizer.h"
#include "text/streams/OutputBuf.h"
#include <string>

class PathRef;

// Each write function returns the number of bytes that the value takes, even if the buffer only
// measures. The first error is kept; from then on every write returns 0 and doesn't change the
// buffer. Alignments must be at least 1. The functions for numbers are final so that they can be
// inlined, since data may contain millions of numbers.
class BinDataWriter {
public:
    // The writer owns neither the buffer nor the Endianizer.
    BinDataWriter(OrNull<OutputBuf*> buffer, const Endianizer* endianizer) : m_endianizer(endianizer), m_buffer(buffer) { LookAhead(); }

    virtual MgErr GetError() final { return m_error || m_ahead->Has(1) ? m_error : GetErrorOfBuffer(); }
    virtual OutputBuf* GetBuffer() { return m_buffer; }
    virtual OutputBuf* SetBuffer(OrNull<OutputBuf*> buffer);  // returns the previous buffer; an error is kept
    virtual uint32_t Align(uint32_t align);                   // writes zeros up to the next multiple of align bytes from the buffer's start
    virtual uint32_t WriteI8(int8_t value) final { return WriteNumber(value); }
    virtual uint32_t WriteU8(uint8_t value) final { return WriteNumber(value); }
    virtual uint32_t WriteI16(int16_t value) final { return WriteNumber(value); }
    virtual uint32_t WriteU16(uint16_t value) final { return WriteNumber(value); }
    virtual uint32_t WriteI32(int32_t value) final { return WriteNumber(value); }
    virtual uint32_t WriteU32(uint32_t value) final { return WriteNumber(value); }
    virtual uint32_t WriteI64(int64_t value) final { return WriteNumber(value); }
    virtual uint32_t WriteU64(uint64_t value) final { return WriteNumber(value); }
    virtual uint32_t Write4Char(QuadChar code);  // big-endian whatever the byte order
    virtual uint32_t WriteF32(float value) final { return WriteNumber(value); }
    virtual uint32_t WriteF64(double value) final { return WriteNumber(value); }
    virtual uint32_t WriteFX(double value);
    virtual uint32_t WriteBool(uint8_t value) { return WriteU8(value); }
    virtual uint32_t WritePath(OrNull<PathRef*> path);
    // Writes the length byte, the text, and zeros until the total is a multiple of align. Writes
    // nothing for null.
    virtual uint32_t WritePStr(OrNull<ConstPStr> p, uint32_t align);
    virtual uint32_t WritePStrFromNarrow(const std::string& s, uint32_t align);  // cut at 255 characters
    virtual uint32_t WriteLStrFromNarrow(const std::string& s);
    virtual uint32_t WriteLStr(OrNull<const LStr*> s);  // null stands for the empty text
    virtual uint32_t WriteBytes(const void* bytes, uint32_t n);
    virtual ~BinDataWriter();  // writes an error that is still there to the debug stream

    // Returns room for the next n bytes, which the caller must fill before the next write. Null
    // after an error, and when the buffer only measures.
    uint8_t* Next(uint32_t n) { return m_ahead->Has(n) ? m_ahead->Take(n) : NextOfBuffer(n); }

    const Endianizer* GetEndianizer() const { return m_endianizer; }
    void SetError(MgErr error);  // ignored if there is an error already

protected:
    MgErr KeptError() const { return m_error; }  // the writer's own error, without asking the buffer

private:
    static inline constinit RoomAhead gNoRoomAhead;

    void LookAhead()
    {
        m_ahead = m_buffer && !m_error ? m_buffer : &gNoRoomAhead;
        m_inOrder = m_endianizer->IsSwapping() ? &gNoRoomAhead : m_ahead;
    }

    MgErr GetErrorOfBuffer();
    uint8_t* NextOfBuffer(uint32_t n);

    // Reserves n bytes, and fills them unless the buffer only measures. Returns n, or 0 after an
    // error.
    template <class Fill> uint32_t Put(uint32_t n, Fill fillBytes)  // fillBytes(uint8_t* data)
    {
        if (uint8_t* data = Next(n))
            fillBytes(data);
        return m_error ? 0 : n;
    }

    template <class T> uint32_t WriteNumber(T value)
    {
        if (sizeof(T) > 1 && m_inOrder->Step(sizeof(T)))
            Endianizer::WriteInOrder(value, m_inOrder->Next() - sizeof(T));
        else if (m_ahead->Step(sizeof(T)))
            Endianizer::WriteReversed(value, m_ahead->Next() - sizeof(T));
        else
            return WriteNumberSlowly(value);
        return sizeof(T);
    }

    template <class T> [[gnu::noinline]] uint32_t WriteNumberSlowly(T value)
    {
        return Put(sizeof(T), [=, this](uint8_t* data) { m_endianizer->Write(value, data); });
    }

    uint32_t WriteText(const void* text, uint32_t length);

    // Room left in the buffer; none after an error. m_inOrder has room only if bytes needn't be
    // swapped, so that one test covers both.
    RoomAhead* m_inOrder;
    RoomAhead* m_ahead;
    const Endianizer* m_endianizer;
    MgErr m_error = kNoErr;
    OutputBuf* m_buffer;
};
