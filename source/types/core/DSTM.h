// The type map of a data space: it says which datum lies where in the storage of one program unit. Entry 0 is the
// data space's header. Compiled code and the rest of the engine refer to a datum by the index of its entry, which
// never changes.
//
// The owner of the data space creates the map with new and deletes it. One thread fills the map before the data space
// is used; afterwards any thread may read it.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <vector>

// The platform that the engine runs on.
constexpr QuadChar kThisPlatform = MakeQuadChar("POWE");

// Flags of an entry, as saved maps hold them. The map itself uses only kTMENoStorage. It keeps all other bits, and
// its own flags, for the code that reads them.
enum : uint32_t {
    kTMEOperateData = 0x4,    // the datum belongs to a terminal
    kTMENoStorage = 0x8,      // the datum takes no room in the data space
    kTMEChartHistory = 0x10,
};

class TypeMapEntry {
public:
    constexpr TypeMapEntry() = default;  // an entry without a type
    // `flags` is a sum of kTMENoStorage and the other kTME flags. Further bits from a file are kept for the code that
    // reads them.
    TypeMapEntry(const TDR& td, uint32_t flags) : m_td(td), m_flags(flags) {}

    const TDR& GetTD() const { return m_td; }
    uint32_t GetFlags() const { return m_flags; }
    bool HasStorage() const { return !(m_flags & kTMENoStorage); }
    int32_t GetDSOffset() const { return m_dsOffset; }
    void SetDSOffset(int32_t offset) { m_dsOffset = offset; }
    int32_t GetTargetOffset() const { return m_targetOffset; }  // offset of the datum on the map's platform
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
    // A map for another platform keeps a second offset for each entry. If memory is short, the map has no entries and
    // IsInitialized returns false.
    explicit DSTM(QuadChar platform = kThisPlatform);
    DSTM(const DSTM&) = delete;
    DSTM& operator=(const DSTM&) = delete;

    // Places the datum behind the last one; offsets in `entry` are ignored. *index becomes the index of the new
    // entry, or 0 after a failure; `index` may be null. `target` is used to compute the second offset.
    // Returns kArgErr if the data space would outgrow its offsets, kFailureErr if the map has no memory. Throws
    // std::bad_alloc. A failure leaves the map unchanged.
    [[nodiscard]] MgErr AddEntry(const TypeMapEntry& entry, OrNull<uint32_t*> index = nullptr, OrNull<ITargetPlatformAlignment*> target = nullptr);

    bool IsInitialized() const { return m_entries.capacity(); }
    uint32_t GetSize() const { return m_entries.size(); }
    // Returns an entry without a type, and reports it, if the index is out of range.
    const TypeMapEntry& GetTME(uint32_t index) const;
    int32_t GetDSOffset(uint32_t index) const { return index < GetSize() ? m_entries[index].GetDSOffset() : -1; }
    int32_t GetDSSize() const;  // number of bytes that all data take

    uint32_t GetFlags() const { return m_flags; }
    // The map keeps these bits from its file, but doesn't use them.
    void SetFlags(uint32_t flags) { m_flags = flags; }

private:
    std::vector<TypeMapEntry> m_entries;  // the constructor reserves room
    uint32_t m_flags = 0;
    QuadChar m_platform;
};
