// Reads values from a buffer in the byte order of an Endianizer.
#pragma once
#include "text/streams/Endianizer.h"
#include "text/streams/InputBuf.h"
#include <string>

class PathRef;

// The first error is kept. From then on every read returns 0 or null and doesn't change the buffer,
// so a caller can read a whole structure and call GetError once. Alignments must be at least 1. The
// functions for numbers are final so that they can be inlined, since data may contain millions of
// numbers.
class BinDataReader {
public:
    // The reader owns neither the buffer nor the Endianizer.
    BinDataReader(InputBuf* buffer, const Endianizer* endianizer)
        : m_inOrder(endianizer->IsSwapping() ? &gNothingAhead : buffer), m_ahead(buffer), m_endianizer(endianizer), m_buffer(buffer) {}

    virtual void Align(uint32_t align);  // skips to the next multiple of align bytes from the buffer's start
    virtual InputBuf* GetBuffer() final { return m_buffer; }
    virtual MgErr GetError() final { return m_error || m_ahead->Has(1) ? m_error : GetErrorOfBuffer(); }
    virtual int8_t ReadI8() final { return ReadNumber<int8_t>(); }
    virtual uint8_t ReadU8() final { return ReadNumber<uint8_t>(); }
    virtual int16_t ReadI16() final { return ReadNumber<int16_t>(); }
    virtual uint16_t ReadU16() final { return ReadNumber<uint16_t>(); }
    virtual int32_t ReadI32() final { return ReadNumber<int32_t>(); }
    virtual uint32_t ReadU32() final { return ReadNumber<uint32_t>(); }
    virtual int64_t ReadI64() final { return ReadNumber<int64_t>(); }
    virtual uint64_t ReadU64() final { return ReadNumber<uint64_t>(); }
    // Reads several numbers that lie one after the other, with a single check of the buffer.
    template <class... T> void ReadNumbers(T&... values)
    {
        constexpr uint32_t size = (sizeof(T) + ...);
        if (m_ahead->Has(size)) {
            const uint8_t* data = m_ahead->Take(size);
            ((values = m_endianizer->Read<T>(data), data += sizeof(T)), ...);
        } else {
            ((values = ReadNumber<T>()), ...);
        }
    }
    virtual QuadChar Read4Char();  // big-endian whatever the byte order
    virtual float ReadF32() final { return ReadNumber<float>(); }
    virtual double ReadF64() final { return ReadNumber<double>(); }
    virtual double ReadFX();
    virtual uint8_t ReadBool() { return ReadU8(); }  // returns the byte as it was stored, which may be neither 0 nor 1
    virtual PathRef* ReadPath();                     // returns a new path that the caller owns, or null
    // Reads the length byte, the text, and further bytes until the total is a multiple of align.
    // The buffer `to` needs 256 bytes.
    virtual void ReadPStr(PStr to, uint32_t align);
    virtual void ReadPStrAsNarrow(std::string* out, uint32_t align);
    virtual void ReadLStrAsNarrow(std::string* out);
    // Returns a new handle that the caller owns, or null for an empty text. If the data end too
    // early, the handle contains zeros.
    virtual LStrHandle ReadLStr();
    virtual void ReadBytes(OrNull<void*> to, uint32_t n);  // null skips the bytes; after an error they are 0
    virtual void Skip(uint32_t n) { ReadBytes(nullptr, n); }
    virtual ~BinDataReader() = default;

    // Returns the next n bytes, which are valid until the next call. Null after an error.
    const uint8_t* Next(uint32_t n) { return m_ahead->Has(n) ? m_ahead->Take(n) : Take(n); }

    const Endianizer* GetEndianizer() const { return m_endianizer; }
    void SetError(MgErr error)  // ignored if there is an error already
    {
        if (m_error || !error)
            return;
        m_error = error;
        m_inOrder = m_ahead = &gNothingAhead;
    }

private:
    static inline constinit BytesAhead gNothingAhead;

    const uint8_t* Take(uint32_t n) { return m_error ? nullptr : m_buffer->GetDataPointer(n, m_error); }
    MgErr GetErrorOfBuffer();
    int32_t ReadCount();

    template <class T> T ReadNumber()
    {
        if (sizeof(T) > 1 && m_inOrder->Step(sizeof(T)))
            return Endianizer::ReadInOrder<T>(m_inOrder->Next() - sizeof(T));
        if (m_ahead->Step(sizeof(T)))
            return Endianizer::ReadReversed<T>(m_ahead->Next() - sizeof(T));
        return ReadNumberSlowly<T>();
    }

    template <class T> [[gnu::noinline]] T ReadNumberSlowly()
    {
        const uint8_t* data = Take(sizeof(T));
        return data ? m_endianizer->Read<T>(data) : T(0);
    }

    // What the buffer has ahead; nothing after an error. m_inOrder has bytes only if they needn't
    // be swapped, so that one test covers both.
    BytesAhead* m_inOrder;
    BytesAhead* m_ahead;
    const Endianizer* m_endianizer;
    MgErr m_error = kNoErr;
    InputBuf* m_buffer;
};
