/*
 * Turns the map of a resource file into lists that can be searched and changed, and turns them
 * back into bytes. ReadHeader comes first, because Read relies on the header and base that it
 * finds. Find, Insert and Remove then work on the lists, whose entries stay sorted by id for their
 * binary searches. Flatten computes the map's inner offsets from the counts, but copies the header
 * as it stands, so the caller must bring that up to date before.
 */
#include "files/resources/ResFileMap.h"
#include <algorithm>
#include <cstring>
#include <span>

namespace {

constexpr QuadChar kSignature = MakeQuadChar("RSRC");
constexpr uint16_t kLineEnds = 0x0D0A;
// The head is the 32-byte header and five words: 32 + 5 * 4 = 52. A type takes three words and an
// entry five.
constexpr uint32_t kMapHead = 52, kTypeSize = 12, kEntrySize = 20;

// Reads the map's bytes, and remembers whether a read went outside them.
class MapReader {
public:
    explicit MapReader(std::span<const uint8_t> map) : m_map(map) {}

    uint32_t Word(uint64_t offset)
    {
        uint32_t value = 0;
        // The offset has 64 bits so that the sum can't wrap: 0xFFFFFFFF + 4 would be 3 in 32 bits
        // and pass the test. After a bad read the value is 0.
        if (offset + 4 <= m_map.size())
            std::memcpy(&value, &m_map[size_t(offset)], 4);
        else
            m_damaged = true;
        return value;
    }

    std::string Name(uint64_t offset)
    {
        // The byte at offset is the length. With 10 bytes left in the map it may be at most 9,
        // since it takes one byte itself.
        if (offset < m_map.size() && m_map[size_t(offset)] < m_map.size() - offset)
            return std::string(reinterpret_cast<const char*>(&m_map[size_t(offset) + 1]), m_map[size_t(offset)]);
        m_damaged = true;
        return {};
    }

    // Reads a count, which is stored as count - 1. A count too large for the map's bytes means that the file
    // is damaged.
    uint32_t Count(uint64_t offset, uint32_t itemSize)
    {
        // A stored 0xFFFFFFFF wraps to 0, which is how Flatten writes an empty list.
        uint32_t count = Word(offset) + 1;
        // The limit keeps reserve from asking for huge amounts: a map of 1000 bytes can hold at
        // most 50 entries of 20 bytes.
        if (count <= m_map.size() / itemSize)
            return count;
        m_damaged = true;
        return 0;
    }

    bool IsDamaged() const { return m_damaged; }

private:
    const std::span<const uint8_t> m_map;
    bool m_damaged = false;
};

void ReadEntry(MapReader& map, uint64_t at, uint32_t names, ResEntry& entry)
{
    entry.id = int32_t(map.Word(at));
    entry.attributes = ResAttribute(int32_t(map.Word(at + 8)) & ~kResChanged);
    entry.dataOffset = map.Word(at + 12);
    entry.nameOrder = map.Word(at + 4);
    entry.hasName = entry.nameOrder != UINT32_MAX;
    if (entry.hasName)
        entry.name = map.Name(uint64_t(names) + entry.nameOrder);
}

void ReadType(MapReader& map, uint64_t at, uint32_t types, uint32_t names, ResTypeList& list)
{
    list.type = map.Word(at);
    uint32_t count = map.Count(at + 4, kEntrySize);
    uint64_t entry = uint64_t(types) + map.Word(at + 8);
    list.entries.reserve(count);
    for (; count > 0 && !map.IsDamaged(); count--, entry += kEntrySize)
        ReadEntry(map, entry, names, list.entries.emplace_back());
    // Find needs this order. A stable sort keeps entries with equal ids in the order of the file,
    // so Find returns the first of them.
    if (!std::ranges::is_sorted(list.entries, {}, &ResEntry::id))
        std::ranges::stable_sort(list.entries, {}, &ResEntry::id);
}

bool SameFile(const RsrcHeader& a, const RsrcHeader& b)
{
    return a.signature == b.signature && a.lineEnds == b.lineEnds && a.version == b.version && a.type == b.type && a.creator == b.creator;
}

MgErr ReadAt(ResFileStore& store, uint32_t offset, RsrcHeader* header)
{
    const uint32_t size = store.Size();
    if (size < sizeof(RsrcHeader) || offset > size - sizeof(RsrcHeader))
        return kEndOfFileErr;
    return store.Read(offset, header, sizeof(RsrcHeader));
}

class MapWriter {
public:
    void Word(uint32_t value) { Bytes(&value, 4); }
    void Bytes(const void* from, size_t count)
    {
        const uint8_t* bytes = static_cast<const uint8_t*>(from);
        m_map.insert(m_map.end(), bytes, bytes + count);
    }
    std::vector<uint8_t> Take() { return std::move(m_map); }

private:
    std::vector<uint8_t> m_map;
};

}  // namespace

// Versions above 3 pass as well, so that ReadHeader can return kNewerFileErr for them instead of
// kNotResourceFileErr.
bool RsrcHeader::IsValid() const { return signature == kSignature && (version == 2 || (version > 2 && lineEnds == kLineEnds)); }

RsrcHeader NewRsrcHeader(QuadChar type, QuadChar creator)
{
    return {kSignature, kLineEnds, 3, type, creator, sizeof(RsrcHeader), 0, sizeof(RsrcHeader), 0};
}

MgErr ResFileMap::ReadHeader(ResFileStore& store)
{
    base = 0;
    if (MgErr err = ReadAt(store, 0, &header))
        return err;
    if (!header.IsValid() && store.isReadOnly) {
        // The last four bytes may hold the position of the resource file: in a file of 1000 bytes,
        // 600 at offset 996 makes base 600. The first ReadAt has shown that there are at least 32
        // bytes, so the subtraction can't wrap.
        if (MgErr err = store.Read(store.Size() - 4, &base, 4))
            return err;
        if (ReadAt(store, base, &header))
            return kNotResourceFileErr;
    }
    if (!header.IsValid())
        return kNotResourceFileErr;
    return header.version > 3 ? kNewerFileErr : kNoErr;
}

MgErr ResFileMap::Read(ResFileStore& store)
{
    types.clear();
    if (header.mapSize == 0)
        return kNoErr;
    uint32_t room = store.Size() - base;
    // Differences are compared because sums could wrap: 0xFFFFFFF0 + 0x20 is 0x10 in 32 bits. The
    // lower limit on mapSize ensures that the copy of the header can be read below.
    if (header.mapOffset > room || header.mapSize > room - header.mapOffset || header.mapSize < sizeof(RsrcHeader) ||
        header.dataOffset > room || header.dataSize > room - header.dataOffset)
        return kIOErr;
    std::vector<uint8_t> read;
    const uint8_t* bytes = store.AtHand(base + header.mapOffset, header.mapSize);
    if (!bytes) {
        read.resize(header.mapSize);
        if (MgErr err = store.Read(base + header.mapOffset, read.data(), header.mapSize))
            return err;
        bytes = read.data();
    }
    RsrcHeader copy;
    std::memcpy(&copy, bytes, sizeof(copy));
    if (!SameFile(header, copy))
        return kIOErr;
    if (header.mapSize <= kMapHead)
        return kNoErr;

    MapReader map({bytes, header.mapSize});
    reserved[0] = map.Word(32);
    reserved[1] = map.Word(36);
    uint32_t typeList = map.Word(44), names = map.Word(48);
    uint32_t count = map.Count(typeList, kTypeSize);
    types.reserve(count);
    for (uint32_t i = 0; i < count && !map.IsDamaged(); i++)
        ReadType(map, uint64_t(typeList) + 4 + i * kTypeSize, typeList, names, types.emplace_back());
    // After kIOErr the lists may be incomplete and must not be used.
    return map.IsDamaged() ? kIOErr : kNoErr;
}

std::vector<uint8_t> ResFileMap::Flatten() const
{
    std::vector<const ResEntry*> named;
    uint32_t entries = 0;
    for (const ResTypeList& list : types) {
        entries += uint32_t(list.entries.size());
        for (const ResEntry& entry : list.entries)
            if (entry.hasName)
                named.push_back(&entry);
    }
    // Names keep the order they had in the file; those added later follow, as their numbers start
    // at 0x80000000.
    std::ranges::stable_sort(named, {}, &ResEntry::nameOrder);
    std::vector<std::pair<const ResEntry*, uint32_t>> places;  // position of each name
    MapWriter names;
    uint32_t place = 0;
    for (const ResEntry* entry : named) {
        places.push_back({entry, place});
        uint8_t length = uint8_t(entry->name.size());
        names.Bytes(&length, 1);
        names.Bytes(entry->name.data(), length);
        place += 1 + length;
    }
    std::ranges::sort(places);
    auto nameOffset = [&](const ResEntry& entry) {
        return entry.hasName ? std::ranges::lower_bound(places, &entry, {}, &std::pair<const ResEntry*, uint32_t>::first)->second : UINT32_MAX;
    };

    uint32_t typeListSize = 4 + kTypeSize * uint32_t(types.size());
    MapWriter map;
    map.Bytes(&header, sizeof(header));
    map.Word(reserved[0]);
    map.Word(reserved[1]);
    map.Word(0);
    map.Word(kMapHead);
    // For 2 types and 3 entries the type list takes 4 + 2 * 12 = 28 bytes, and the names begin at
    // 52 + 28 + 3 * 20 = 140.
    map.Word(named.empty() ? 0 : kMapHead + typeListSize + entries * kEntrySize);
    map.Word(uint32_t(types.size()) - 1);
    uint32_t entriesBefore = 0;
    for (const ResTypeList& list : types) {
        map.Word(list.type);
        map.Word(uint32_t(list.entries.size()) - 1);
        // If the first of 2 types has 2 entries, the offsets are 28 and 28 + 2 * 20 = 68. The loop
        // below must write the entries in the same order.
        map.Word(typeListSize + entriesBefore * kEntrySize);
        entriesBefore += uint32_t(list.entries.size());
    }
    for (const ResTypeList& list : types) {
        for (const ResEntry& entry : list.entries) {
            map.Word(uint32_t(entry.id));
            map.Word(nameOffset(entry));
            map.Word(uint32_t(entry.attributes));
            map.Word(entry.dataOffset);
            map.Word(0);
        }
    }
    std::vector<uint8_t> nameBytes = names.Take();
    map.Bytes(nameBytes.data(), nameBytes.size());
    return map.Take();
}

ResTypeList* ResFileMap::FindType(_ResourceType type)
{
    auto found = std::ranges::find(types, type, &ResTypeList::type);
    return found == types.end() ? nullptr : &*found;
}

ResEntry* ResFileMap::Find(_ResourceType type, int32_t id)
{
    ResTypeList* list = FindType(type);
    if (!list)
        return nullptr;
    // The search gives the first entry whose id isn't smaller, so the id must still be compared.
    // The pointer returned is valid only until the list changes.
    auto found = std::ranges::lower_bound(list->entries, id, {}, &ResEntry::id);
    return found == list->entries.end() || found->id != id ? nullptr : &*found;
}

ResEntry* ResFileMap::Insert(_ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone)
{
    if (Find(type, id))
        return nullptr;
    ResEntry entry;
    entry.id = id;
    entry.unsaved = true;
    if (nameOrNone && nameOrNone[0]) {
        entry.hasName = true;
        entry.name.assign(reinterpret_cast<const char*>(nameOrNone + 1), nameOrNone[0]);
        entry.nameOrder = nextNameOrder++;
    }
    ResTypeList* list = FindType(type);
    if (!list) {
        ResTypeList made{type, {}};
        made.entries.push_back(std::move(entry));
        types.push_back(std::move(made));
        return &types.back().entries.front();
    }
    auto place = std::ranges::lower_bound(list->entries, id, {}, &ResEntry::id);
    return &*list->entries.insert(place, std::move(entry));
}

// The entry must exist, so call Find first. Its loaded object isn't deleted here, since the file
// owns it.
void ResFileMap::Remove(_ResourceType type, int32_t id)
{
    ResTypeList* list = FindType(type);
    // Remove only the entry that Find returns: damaged files have several with equal type and id.
    list->entries.erase(std::ranges::lower_bound(list->entries, id, {}, &ResEntry::id));
    // A type without entries is dropped. The types after it move, so pointers to them become
    // invalid.
    if (list->entries.empty())
        types.erase(types.begin() + (list - types.data()));
}
