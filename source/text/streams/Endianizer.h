// Byte order of stored and transmitted data. Three objects serve all threads of the process.
#pragma once
#include <cstdint>
#include <cstring>

// Pointers to data needn't be aligned. In memory the engine's extended value is a double; in stored
// data it usually has 16 bytes.
class Endianizer {
public:
    int16_t ReadAWord(const void* data) const { return Read<int16_t>(data); }
    int32_t ReadALong(const void* data) const { return Read<int32_t>(data); }
    void Read2ByteVal(const void* data, void* value) const { Move<uint16_t>(data, value); }
    void Read4ByteVal(const void* data, void* value) const { Move<uint32_t>(data, value); }
    void Read8ByteVal(const void* data, void* value) const { Move<uint64_t>(data, value); }
    void Read16ByteVal(const void* data, void* value) const { Move<Bytes16>(data, value); }
    void Write2ByteVal(const void* value, void* data) const { Move<uint16_t>(value, data); }
    void Write4ByteVal(const void* value, void* data) const { Move<uint32_t>(value, data); }
    void Write8ByteVal(const void* value, void* data) const { Move<uint64_t>(value, data); }
    void Write16ByteVal(const void* value, void* data) const { Move<Bytes16>(value, data); }

    virtual void ReadExtVal(const void* data, double* value) const = 0;
    virtual void WriteExtVal(const double* value, void* data) const = 0;
    virtual uint32_t SizeOfExt() const = 0;  // size of an extended value in the data

    bool IsSwapping() const { return m_swapping; }  // whether the data's byte order differs from the machine's

    // Reads a number of 1 to 8 bytes.
    template <class T> T Read(const void* data) const
    {
        T value;
        Move<typename Bytes<sizeof(T)>::Type>(data, &value);
        return value;
    }
    // For callers that already know the byte order.
    template <class T> static T ReadInOrder(const void* data)
    {
        T value;
        memcpy(&value, data, sizeof value);
        return value;
    }
    template <class T> static T ReadReversed(const void* data)
    {
        const auto bits = Reversed(ReadInOrder<typename Bytes<sizeof(T)>::Type>(data));
        return ReadInOrder<T>(&bits);
    }
    template <class T> void Write(T value, void* data) const
    {
        Move<typename Bytes<sizeof(T)>::Type>(&value, data);
    }
    template <class T> static void WriteInOrder(T value, void* data) { memcpy(data, &value, sizeof value); }
    template <class T> static void WriteReversed(T value, void* data) { WriteInOrder(ReadReversed<T>(&value), data); }

protected:
    explicit constexpr Endianizer(bool swapping) : m_swapping(swapping) {}
    ~Endianizer() = default;  // the objects live as long as the process

private:
    struct Bytes16 { uint64_t high, low; };
    template <uint32_t N> struct Bytes;

    static uint8_t Reversed(uint8_t v) { return v; }
    static uint16_t Reversed(uint16_t v) { return __builtin_bswap16(v); }
    static uint32_t Reversed(uint32_t v) { return __builtin_bswap32(v); }
    static uint64_t Reversed(uint64_t v) { return __builtin_bswap64(v); }
    static Bytes16 Reversed(Bytes16 v) { return {Reversed(v.low), Reversed(v.high)}; }

    template <class Unsigned> void Move(const void* from, void* to) const
    {
        Unsigned value;
        memcpy(&value, from, sizeof value);
        if (m_swapping)
            value = Reversed(value);
        memcpy(to, &value, sizeof value);
    }

    const bool m_swapping;
};
template <> struct Endianizer::Bytes<1> { using Type = uint8_t; };
template <> struct Endianizer::Bytes<2> { using Type = uint16_t; };
template <> struct Endianizer::Bytes<4> { using Type = uint32_t; };
template <> struct Endianizer::Bytes<8> { using Type = uint64_t; };

extern const Endianizer* const gNonSwappingEndianizer;
extern const Endianizer* const gSwappingEndianizer;
extern const Endianizer* const gNativeEndianizer;

// Big-endian, the byte order of files, flattened data and the network.
inline const Endianizer* GetNonSwappingEndianizer() { return gNonSwappingEndianizer; }
// Little-endian.
inline const Endianizer* GetSwappingEndianizer() { return gSwappingEndianizer; }
// The machine's own byte order, with extended values in 8 bytes.
inline const Endianizer* GetNativeEndianizer() { return gNativeEndianizer; }

// Finds the byte order that compiled code selects: 0 big-endian, 1 native, 2 little-endian. Any
// other value is reported and treated as 0.
const Endianizer* EndianizerFromSelector(int32_t selector);
