// Reads flat type descriptors in place. External code, peers and older files use this form. Each descriptor is a
// record of big-endian 16-bit words: its length, its type, the records of the types inside it, and last its label.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/core/variants/DataVersion.h"

constexpr uint16_t kFlatMark = 0x8000;
constexpr uint16_t kFlatLabel = 0x4000;
// Two records of kTCPolyKQ follow the elements of the function.
constexpr uint16_t kFlatExtraWords = 0x0800;
constexpr uint16_t kFlatEphemeral = 0x0200;   // for booleans: their mark
constexpr uint32_t kMaxFlatSize = 0xFFFF;

// Returns how many bytes a Pascal string of this length takes if words follow it.
constexpr uint32_t PaddedPStrSize(uint32_t length) { return (length + 2) & ~1u; }

// A record, or null. It always lies within the record around it, and the nesting is limited. A walk through a damaged
// record therefore ends, and never leaves the record.
class FlatTD {
public:
    FlatTD() = default;
    // Null if the record is larger than `room`.
    FlatTD(OrNull<const void*> start, uint32_t room) : FlatTD(static_cast<const uint8_t*>(start), room, 0) {}
    // For records from external code in this process, which must guarantee the size.
    explicit FlatTD(OrNull<const int16_t*> start) : FlatTD(start, start ? kMaxFlatSize : 0) {}

    explicit operator bool() const { return m_start; }
    const uint8_t* Start() const { return m_start; }
    const uint8_t* End() const { return m_start + m_size; }
    uint32_t Size() const { return m_size; }
    uint16_t TypeWord() const { return U16(2); }
    TDTypeCode TypeCode() const { return m_start ? TDTypeCode(m_start[3]) : kTCNone; }
    // `flag` is a bit in the upper byte of the record's second word.
    bool HasFlag(uint16_t flag) const { return TypeWord() & flag; }

    // Offsets count from the start of the record. Reading beyond its end returns 0 or null.
    bool Has(uint32_t offset, uint32_t count) const { return offset <= m_size && count <= m_size - offset; }
    uint8_t U8(uint32_t offset) const { return Has(offset, 1) ? m_start[offset] : 0; }
    uint16_t U16(uint32_t offset) const;
    uint32_t U32(uint32_t offset) const;
    ConstPStr PStr(uint32_t offset) const;
    FlatTD Part(uint32_t offset) const;  // returns the record at this offset

    // Returns the record without the bytes from `offset` on, for example without its label.
    FlatTD CutAt(uint32_t offset) const;

private:
    FlatTD(OrNull<const uint8_t*> start, uint32_t room, int32_t level);

    const uint8_t* m_start = nullptr;
    uint32_t m_size = 0;
    int32_t m_level = 0;
};

// Reads the fields of a record one after the other. If a field isn't complete, Failed() becomes true, and this and
// all later fields are 0 or null.
class FlatFields {
public:
    explicit FlatFields(const FlatTD& record, uint32_t offset = 4) : m_record(record), m_offset(offset), m_failed(!record.Has(offset, 0)) {}

    bool Failed() const { return m_failed; }
    uint32_t Offset() const { return m_offset; }
    uint32_t Left() const { return m_failed ? 0 : m_record.Size() - m_offset; }
    bool AtEnd() const { return !Left(); }
    // Returns true at the label or at the end. Use it only if the record was not shortened by CutAt.
    bool AtLabel() const;

    uint8_t U8() { return m_record.U8(Take(1)); }
    uint16_t U16() { return m_record.U16(Take(2)); }
    uint32_t U32() { return m_record.U32(Take(4)); }
    double F64();
    ConstPStr PStr();        // the next field follows without padding
    ConstPStr PaddedPStr();  // the next field starts at an even distance
    FlatTD Part();
    void Skip(uint32_t count) { Take(count); }
    void Fail() { m_failed = true; }
    void SkipParts(uint32_t count);

private:
    // Returns the offset of these bytes, or an offset beyond the record if they are missing.
    uint32_t Take(uint32_t count);

    FlatTD m_record;
    uint32_t m_offset;
    bool m_failed;
};

// Returns the record inside the typedefs around it. Call this before checking the type of a record.
FlatTD SkipTypedefs(FlatTD record);

// Returns the element of a cluster, function or repeated block at `position`. If `position` is the number of
// elements, returns the end of the last one. Returns null for other types, and reports it.
const uint8_t* NthTD(const FlatTD& containerRecord, int32_t position);

// Returns the label, or null if there is none. `versionOrOwn` is the version of the record.
ConstPStr TDNameLocation(const FlatTD& record, uint32_t versionOrOwn = gJQAPIVersion);
// Returns the record without its label. An optional field is present if the result is long enough for it.
FlatTD WithoutLabel(const FlatTD& record, uint32_t versionOrOwn = gJQAPIVersion);

// Returns 0 if the record is not measurement data.
int32_t GetMDTFlavor(const FlatTD& record);
