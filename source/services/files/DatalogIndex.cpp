/*
 * Finds and adds the positions of records in a tree of blocks that lie between the records
 * themselves. A lookup goes from the root in the header down to a lowest block, and seven bits of
 * the record's number choose the entry at each level. Appending first makes the blocks that the
 * next record needs, then writes the data, their positions and at last the count. The height of
 * the tree isn't stored but derived from the count, so count and root must fit together.
 */
#include "services/files/DatalogIndex.h"
#include "core/ByteOrder.h"
#include "files/manager/FilePlaces.h"
#include <numeric>

constexpr uint32_t kBlockSize = 4 * kPlacesInBlock;
constexpr int32_t kBitsOfLevel = 7;

// Returns how many levels lie above the lowest blocks in a tree whose last record is `record`.
static int32_t HeightFor(uint32_t record)
{
    int32_t height = 0;
    // Each level multiplies the reach by 128: record 127 gives 0, 128 gives 1 and 16384 gives 2.
    while (record >>= kBitsOfLevel)
        height++;
    return height;
}

// Record 300 has entry 2 at level 1 (300 >> 7) and entry 44 at level 0 (300 & 127).
static uint32_t EntryAt(int32_t level, uint32_t record) { return record >> kBitsOfLevel * level & (kPlacesInBlock - 1); }

// Returns true if the record is the first one that a block of this level covers.
static bool BeginsBlock(int32_t level, uint32_t record) { return !(record & ((1ull << kBitsOfLevel * (level + 1)) - 1)); }

MgErr DatalogIndex::CheckBlock(uint32_t blockPlace) const
{
    return blockPlace < m_dataStart ? kCorruptErr : CheckPlace(m_file, int64_t(blockPlace) + kBlockSize);
}

MgErr DatalogIndex::ReadEntry(uint32_t blockPlace, uint32_t entryIndex, uint32_t* place) const
{
    const MgErr err = blockPlace < m_dataStart ? kCorruptErr : ReadPlace(m_file, int64_t(blockPlace) + 4 * entryIndex, 4, place);
    *place = ReadBE32(place);
    return err;
}

MgErr DatalogIndex::FindLeaf(uint32_t recordIndex, uint32_t* leaf) const
{
    *leaf = m_header->root;
    MgErr err = kNoErr;
    // The count must be at least 1, as count - 1 would wrap around. With a height of 0 the root
    // itself is the lowest block.
    for (int32_t level = HeightFor(m_header->count - 1); level > 0 && !err; level--)
        err = ReadEntry(*leaf, EntryAt(level, recordIndex), leaf);
    // ReadEntry checks the block it reads from, not the position it returns.
    return err ? err : *leaf >= m_dataStart ? kNoErr : kCorruptErr;
}

MgErr DatalogIndex::FindRecord(uint32_t recordIndex, uint32_t* place) const
{
    uint32_t leaf;
    MgErr err = FindLeaf(recordIndex, &leaf);
    if (!err)
        err = ReadEntry(leaf, EntryAt(0, recordIndex), place);
    return err ? err : *place >= int64_t(leaf) + kBlockSize ? kNoErr : kCorruptErr;  // a record lies behind the block that names it
}

MgErr DatalogIndex::ReadLeaf(uint32_t recordIndex, PlaceBlock* places) const
{
    uint32_t leaf;
    MgErr err = FindLeaf(recordIndex, &leaf);
    if (!err)
        err = ReadPlace(m_file, leaf, kBlockSize, places->data());
    for (uint32_t& place : *places)
        place = ReadBE32(&place);
    return err;
}

// -- Growing. New blocks are linked from the top down. After a failure the next attempt links the remaining ones.

MgErr DatalogIndex::FindEnd(int64_t* end) const
{
    *end = m_header->end;
    return *end ? kNoErr : FGetEOF64(m_file, end);
}

MgErr DatalogIndex::AddBlock(uint32_t* block) const
{
    static constexpr uint8_t kNothing[kBlockSize] = {};
    int64_t end;
    if (const MgErr err = FindEnd(&end))
        return err;
    // Positions are stored in 32 bits, so the block must end below 4 GiB.
    if (end > int64_t(UINT32_MAX - kBlockSize))
        return kDiskFullErr;
    *block = uint32_t(end);
    m_header->end = end + kBlockSize;
    return WritePlace(m_file, end, kBlockSize, kNothing);
}

static MgErr WriteEntry(File file, int64_t at, uint32_t place)
{
    uint8_t bytes[4];
    WriteBE32(bytes, place);
    return WritePlace(file, at, 4, bytes);
}

MgErr DatalogIndex::AddRoot()
{
    uint32_t root;
    MgErr err = AddBlock(&root);
    // The former tree becomes entry 0 of the new root, since all records so far have 0 at the new
    // level.
    if (!err && m_header->count)
        err = WriteEntry(m_file, root, m_header->root);
    if (!err)
        m_header->root = root;
    return err;
}

int64_t DatalogIndex::SizeOfBlocksBefore(uint32_t recordPosition)
{
    const int32_t height = HeightFor(recordPosition);
    // Must count the same blocks that PrepareEntry adds. Record 128 needs a new root and a lowest
    // block, 1024 bytes; record 256 only a lowest block, 512; record 129 nothing.
    int64_t blocks = !recordPosition || height > HeightFor(recordPosition - 1);  // the tree gets a new root
    for (int32_t level = 0; level < height; level++)
        blocks += BeginsBlock(level, recordPosition);
    return blocks * kBlockSize;
}

// Call before adding to the index: with a wrong count or root, the place of the next record would be written into a record.
MgErr DatalogIndex::CheckLast() const
{
    uint32_t place;
    const MgErr err = m_header->count ? FindRecord(m_header->count - 1, &place) : kNoErr;
    return err || !m_header->count ? err : CheckPlace(m_file, place);
}

// Finds where the index stores the place of the next record.
MgErr DatalogIndex::PrepareEntry(uint32_t* place)
{
    const uint32_t record = m_header->count;
    // While the lowest block has room, its remembered position saves the walk through the tree.
    if (m_header->leaf && !BeginsBlock(0, record)) {
        *place = m_header->leaf + 4 * EntryAt(0, record);
        return kNoErr;
    }
    if (const MgErr err = CheckLast())
        return err;
    const int32_t height = HeightFor(record);
    if (!record || height > HeightFor(record - 1))
        if (const MgErr err = AddRoot())
            return err;
    uint32_t block = m_header->root;
    for (int32_t level = height; level > 0; level--) {
        const uint32_t above = block, entry = EntryAt(level, record);
        // Record 128 begins a lowest block, which is added and linked as entry 1 of the root. For
        // record 300 the walk follows the existing entry 2.
        const bool isNew = BeginsBlock(level - 1, record);
        MgErr err = isNew ? CheckBlock(above) : ReadEntry(above, entry, &block);
        if (!err && isNew)
            err = AddBlock(&block);
        if (!err && isNew)
            err = WriteEntry(m_file, int64_t(above) + 4 * entry, block);
        if (err)
            return err;
    }
    *place = block + 4 * EntryAt(0, record);
    m_header->leaf = block;
    return CheckBlock(block);
}

MgErr DatalogIndex::AppendAt(uint32_t entry, const uint8_t* data, std::span<const uint32_t> sizes)
{
    const uint64_t size = std::accumulate(sizes.begin(), sizes.end(), uint64_t(0));
    int64_t end;
    if (const MgErr err = FindEnd(&end))
        return err;
    if (end + size > UINT32_MAX || size > INT32_MAX)
        return kDiskFullErr;
    PlaceBlock places;
    auto place = uint32_t(end);
    // With the end at 1000, sizes of 20 and 30 give the positions 1000 and 1020. `places` has room
    // for 128.
    for (size_t i = 0; i < sizes.size(); place += sizes[i++])
        WriteBE32(&places[i], place);
    MgErr err = WritePlace(m_file, end, int32_t(size), data);
    if (!err)
        err = WritePlace(m_file, entry, int32_t(4 * sizes.size()), places.data());
    // Takes the new records off again, so that a later search doesn't count them.
    if (err)
        (void)FSetEOF64(m_file, end);
    m_header->end = end + int64_t(size);
    return err;
}

MgErr DatalogIndex::Append(const uint8_t* data, std::span<const uint32_t> sizes)
{
    uint32_t entry;
    MgErr err = PrepareEntry(&entry);
    if (!err)
        err = AppendAt(entry, data, sizes);
    if (!err)
        m_header->count += uint32_t(sizes.size());
    return err;
}

MgErr DatalogIndex::LowerTo(uint32_t keptCount)
{
    uint32_t root = m_header->root;
    MgErr err = kNoErr;
    // Follows entry 0 through the levels that the smaller tree lacks. From 300 records to 100 the
    // height falls from 1 to 0, and the first lowest block becomes the root.
    for (int32_t level = HeightFor(m_header->count - 1); keptCount && level > HeightFor(keptCount - 1) && !err; level--)
        err = ReadEntry(root, 0, &root);
    if (!err)
        m_header->root = keptCount ? root : 0;
    return err;
}
