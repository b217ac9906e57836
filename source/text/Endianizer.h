// The byte order of stored and transmitted data. Three objects serve the whole process and every thread.
#pragma once
#include <cstdint>

// Pointers into data need no alignment. The engine's extended value is a double in memory;
// data usually holds it in 16 bytes.
class Endianizer {
public:
    virtual ~Endianizer() = default;
    virtual int16_t ReadAWord(const void* data) const = 0;
    virtual int32_t ReadALong(const void* data) const = 0;
    virtual void Read2ByteVal(const void* data, void* value) const = 0;
    virtual void Read4ByteVal(const void* data, void* value) const = 0;
    virtual void Read8ByteVal(const void* data, void* value) const = 0;
    virtual void ReadExtVal(const void* data, double* value) const = 0;
    virtual void Read16ByteVal(const void* data, void* value) const = 0;
    virtual void Write2ByteVal(const void* value, void* data) const = 0;
    virtual void Write4ByteVal(const void* value, void* data) const = 0;
    virtual void Write8ByteVal(const void* value, void* data) const = 0;
    virtual void WriteExtVal(const double* value, void* data) const = 0;
    virtual void Write16ByteVal(const void* value, void* data) const = 0;
    virtual uint32_t SizeOfExt() const = 0;
    virtual bool IsSwapping() const = 0;  // the data's order is not the machine's
};

extern const Endianizer* const gNonSwappingEndianizer;
extern const Endianizer* const gSwappingEndianizer;
extern const Endianizer* const gNativeEndianizer;

const Endianizer* GetNonSwappingEndianizer();  // big-endian: files, flattened data, network
const Endianizer* GetSwappingEndianizer();     // little-endian
const Endianizer* GetNativeEndianizer();       // the machine's own, extended values in 8 bytes

// What compiled code chooses: 0 big-endian, 1 native, 2 little-endian. Anything else is reported and means 0.
const Endianizer* EndianizerFromSelector(int32_t selector);
