/*
 * Defines the three shared Endianizer objects and picks one by number. They differ in the base
 * class's swapping flag and in the stored form of extended values: 16 bytes for the big-endian and
 * little-endian objects, a plain 8-byte double for the native one. The flag is their only state
 * and is constant, so threads need no lock.
 */
#include "text/streams/Endianizer.h"
#include "core/DebugStream.h"
#include "core/FloatingPointSupport.h"
#include <bit>
#include <iterator>

// On a little-endian machine, the class that doesn't swap would produce little-endian data.
static_assert(std::endian::native == std::endian::big, "the machine's order is that of flattened data");

namespace {

class _NonSwappingEndianizer : public Endianizer {
public:
    constexpr _NonSwappingEndianizer() : Endianizer(false) {}
    void ReadExtVal(const void* data, double* value) const override { FloatExtToFloat64(data, value); }
    void WriteExtVal(const double* value, void* data) const override { Float64ToFloatExt(value, data); }
    uint32_t SizeOfExt() const override { return 16; }
};

class _SwappingEndianizer : public Endianizer {
public:
    constexpr _SwappingEndianizer() : Endianizer(true) {}

    void ReadExtVal(const void* data, double* value) const override
    {
        uint8_t ext[16];
        // Reverses all 16 bytes into a local copy, since the conversion takes the same big-endian
        // form that the non-swapping class passes to it directly.
        Read16ByteVal(data, ext);
        FloatExtToFloat64(ext, value);
    }

    void WriteExtVal(const double* value, void* data) const override
    {
        uint8_t ext[16];
        Float64ToFloatExt(value, ext);
        Write16ByteVal(ext, data);
    }

    uint32_t SizeOfExt() const override { return 16; }
};

class _NativeEndianizer : public _NonSwappingEndianizer {
public:
    void ReadExtVal(const void* data, double* value) const override { Read8ByteVal(data, value); }
    void WriteExtVal(const double* value, void* data) const override { Write8ByteVal(value, data); }
    // Must match WriteExtVal: callers reserve this many bytes, and with 16 the last 8 would stay
    // unfilled.
    uint32_t SizeOfExt() const override { return 8; }
};

// constinit makes the objects ready before any initializer that runs at startup can use them.
constinit const _NonSwappingEndianizer kNonSwapping;
constinit const _SwappingEndianizer kSwapping;
constinit const _NativeEndianizer kNative;

}  // namespace

constinit const Endianizer* const gNonSwappingEndianizer = &kNonSwapping;
constinit const Endianizer* const gSwappingEndianizer = &kSwapping;
constinit const Endianizer* const gNativeEndianizer = &kNative;

const Endianizer* EndianizerFromSelector(int32_t selector)
{
    static const Endianizer* const choices[] = {&kNonSwapping, &kNative, &kSwapping};
    // The cast turns -1 into 4294967295, so one comparison also rejects negative selectors.
    if (uint32_t(selector) < std::size(choices))
        return choices[selector];
    DBG_REPORT(kDWarnInternal, "Unknown endian input");
    return &kNonSwapping;
}
