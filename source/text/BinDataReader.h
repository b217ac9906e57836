// Reads values from a buffer in the byte order of an Endianizer.
#pragma once
#include "text/Endianizer.h"
#include "text/InputBuf.h"
#include <string>

class PathRef;

// The first error stays. From then on every read gives 0 or null and leaves the buffer alone, so a caller
// reads a whole structure and asks GetError once. Alignments are at least 1.
class BinDataReader {
public:
    // Neither is owned.
    BinDataReader(InputBuf* buffer, const Endianizer* endianizer);

    virtual void Align(uint32_t n);  // to the next multiple of n bytes from the buffer's start
    virtual InputBuf* GetBuffer();
    virtual MgErr GetError();
    virtual int8_t ReadI8();
    virtual uint8_t ReadU8();
    virtual int16_t ReadI16();
    virtual uint16_t ReadU16();
    virtual int32_t ReadI32();
    virtual uint32_t ReadU32();
    virtual int64_t ReadI64();
    virtual uint64_t ReadU64();
    virtual uint32_t Read4Char();  // big-endian in every stream
    virtual float ReadF32();
    virtual double ReadF64();
    virtual double ReadFX();
    virtual uint8_t ReadBool();    // the byte as it was stored
    virtual PathRef* ReadPath();   // a new path of the caller, or null
    // The length byte, the text, and bytes up to a multiple of align for the whole; to has 256 bytes.
    virtual void ReadPStr(PStr to, uint32_t align);
    virtual void ReadPStrAsNarrow(std::string* out, uint32_t align);
    virtual void ReadLStrAsNarrow(std::string* out);
    // A new handle of the caller, also when an error follows it; null for an empty text.
    virtual LStrHandle ReadLStr();
    virtual void ReadBytes(void* to, uint32_t n);  // null: passes over them. Zeros after an error
    virtual void Skip(uint32_t n);
    virtual ~BinDataReader() = default;

    void SetError(MgErr error);  // kept unless there is one already

private:
    const Endianizer* m_endianizer;
    MgErr m_error = kNoErr;
    InputBuf* m_buffer;
};
