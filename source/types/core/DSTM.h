// The type map of a data space: what lies where in the storage of one program unit. Entry 0 is the data space's
// header; compiled code and everybody else name a datum by the index of its entry, which never changes.
//
// Who owns the data space makes the map with new and deletes it. One thread fills it before the data space is
// used; from then on any thread may read it.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <vector>

// Compiled code's name for a target: kThisPlatform, or another.
using PlatformCode = QuadChar;

// Compiled code's name for the target we run on.
constexpr QuadChar kThisPlatform = MakeQuadChar("POWE");

// Flags of an entry, as saved maps hold them. The map itself only knows the second; other bits, and the map's own flags,
// belong to those who read them.
enum : uint32_t {
    kTMEOperateData = 0x4,    // of a terminal
    kTMENoStorage = 0x8,      // the datum takes no room in the data space
    kTMEChartHistory = 0x10,
};

class TypeMapEntry {
public:
    constexpr TypeMapEntry() = default;  // without a type
    // flags: of an entry: kTMENoStorage and the others below, added up, with whatever bits a file has for those who read them.
    TypeMapEntry(const TDR& td, uint32_t flags) : m_td(td), m_flags(flags) {}

    const TDR& GetTD() const { return m_td; }
    uint32_t GetFlags() const { return m_flags; }
    bool HasStorage() const { return !(m_flags & kTMENoStorage); }
    int32_t GetDSOffset() const { return m_dsOffset; }
    void SetDSOffset(int32_t offset) { m_dsOffset = offset; }
    int32_t GetTargetOffset() const { return m_targetOffset; }  // where the map's platform has the datum
    void SetTargetOffset(int32_t offset) { m_targetOffset = offset; }

private:
    TDR m_td;
    int32_t m_dsOffset = 0;
    uint32_t m_flags = 0;
    int32_t m_targetOffset = 0;
};
static_assert(sizeof(TypeMapEntry) == 16);

class DSTM {
public:
    // For another platform, entries get a second offset. Without memory the map stays without entries, and says so.
    explicit DSTM(PlatformCode platform = kThisPlatform);
    DSTM(const DSTM&) = delete;
    DSTM& operator=(const DSTM&) = delete;

    // Places the datum behind the last one; the entry's own offsets don't matter. *index, unless null, becomes the new
    // entry's index, or 0. target lays out the second offset. kArgErr: the data space would outgrow its offsets;
    // kFailureErr: a map without memory. Throws std::bad_alloc. No failure changes the map.
    [[nodiscard]] MgErr AddEntry(const TypeMapEntry& entry, OrNull<uint32_t*> index = nullptr, OrNull<ITargetPlatformAlignment*> target = nullptr);

    bool IsInitialized() const { return m_entries.capacity(); }
    uint32_t GetSize() const { return m_entries.size(); }
    // An entry without a type, and a report, for an index outside.
    const TypeMapEntry& GetTME(uint32_t index) const;
    int32_t GetDSOffset(uint32_t index) const { return index < GetSize() ? m_entries[index].GetDSOffset() : -1; }
    int32_t GetDSSize() const;  // the bytes that all data take

    uint32_t GetFlags() const { return m_flags; }
    // flags: the bits that the map's file has. They are only kept.
    void SetFlags(uint32_t flags) { m_flags = flags; }

private:
    std::vector<TypeMapEntry> m_entries;  // with room for some from the start
    uint32_t m_flags = 0;
    QuadChar m_platform;
};
