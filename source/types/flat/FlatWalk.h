// Flat type descriptors where they lie: the form in which external code, peers and older files hold them. Each is a
// record of big-endian 16-bit words. The first says how long it is, the second which type it is, and inside are the
// records of the types it is made of. A label comes last.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/core/variants/DataVersion.h"

constexpr uint16_t kFlatMark = 0x8000;
constexpr uint16_t kFlatLabel = 0x4000;
constexpr uint16_t kFlatExtraWords = 0x0800;  // of a function: two records of kTCPolyKQ follow its elements
constexpr uint16_t kFlatEphemeral = 0x0200;   // or a boolean's mark
constexpr uint32_t kMaxFlatSize = 0xFFFF;

// The bytes a Pascal string of that length takes where words follow it.
constexpr uint32_t PaddedPStrSize(uint32_t length) { return (length + 2) & ~1u; }

// A record, or null. It lies within the record around it, and not too deep in others; so whoever walks through a
// damaged one comes to an end, inside it.
class FlatTD {
public:
    FlatTD() = default;
    // Null when the room is too small for the record.
    FlatTD(OrNull<const void*> start, uint32_t room) : FlatTD(static_cast<const uint8_t*>(start), room, 0) {}
    // As this process's external code hands it over, which vouches for the size.
    explicit FlatTD(OrNull<const int16_t*> start) : FlatTD(start, start ? kMaxFlatSize : 0) {}

    explicit operator bool() const { return m_start; }
    const uint8_t* Start() const { return m_start; }
    const uint8_t* End() const { return m_start + m_size; }
    uint32_t Size() const { return m_size; }
    uint16_t TypeWord() const { return U16(2); }
    TDTypeCode TypeCode() const { return m_start ? TDTypeCode(m_start[3]) : kTCNone; }
    // flag: a bit of the upper byte of the record's second word.
    bool HasFlag(uint16_t flag) const { return TypeWord() & flag; }

    // Offsets count from the record's start. What lies outside is 0 or null.
    bool Has(uint32_t offset, uint32_t count) const { return offset <= m_size && count <= m_size - offset; }
    uint8_t U8(uint32_t offset) const { return Has(offset, 1) ? m_start[offset] : 0; }
    uint16_t U16(uint32_t offset) const;  // 0 outside
    uint32_t U32(uint32_t offset) const;  // 0 outside
    ConstPStr PStr(uint32_t offset) const;  // null outside
    FlatTD Part(uint32_t offset) const;  // the record there; null outside

    // Without the bytes from there on, such as a label.
    FlatTD CutAt(uint32_t offset) const;

private:
    FlatTD(OrNull<const uint8_t*> start, uint32_t room, int32_t level);

    const uint8_t* m_start = nullptr;
    uint32_t m_size = 0;
    int32_t m_level = 0;
};

// Reads a record's fields in turn. From the first that is not all there they are 0 or null, and Failed() says so.
class FlatFields {
public:
    explicit FlatFields(const FlatTD& record, uint32_t offset = 4) : m_record(record), m_offset(offset), m_failed(!record.Has(offset, 0)) {}

    bool Failed() const { return m_failed; }
    uint32_t Offset() const { return m_offset; }
    uint32_t Left() const { return m_failed ? 0 : m_record.Size() - m_offset; }
    bool AtEnd() const { return !Left(); }
    bool AtLabel() const;  // or at the end, in a record that has not been cut

    uint8_t U8() { return m_record.U8(Take(1)); }
    uint16_t U16() { return m_record.U16(Take(2)); }
    uint32_t U32() { return m_record.U32(Take(4)); }
    double F64();
    ConstPStr PStr();        // the next field follows at once
    ConstPStr PaddedPStr();  // or at an even distance
    FlatTD Part();
    void Skip(uint32_t count) { Take(count); }
    void Fail() { m_failed = true; }
    void SkipParts(uint32_t count);

private:
    uint32_t Take(uint32_t count);  // where they were; beyond the record when they are not there

    FlatTD m_record;
    uint32_t m_offset;
    bool m_failed;
};

// The record behind the typedefs around it. Whatever asks about a record's type does this first.
FlatTD SkipTypedefs(FlatTD record);

// The element of a cluster, a function or a repeated block; for the number of elements, where the last one ends. Null,
// reported, for others.
const uint8_t* NthTD(const FlatTD& containerRecord, int32_t position);

// The label; null without one. versionOrOwn is the record's.
ConstPStr TDNameLocation(const FlatTD& record, uint32_t versionOrOwn = gJQAPIVersion);
// The record without its label. A field that may be missing is there if this has more bytes.
FlatTD WithoutLabel(const FlatTD& record, uint32_t versionOrOwn = gJQAPIVersion);

// Of measurement data; 0 for others.
int32_t GetMDTFlavor(const FlatTD& record);
