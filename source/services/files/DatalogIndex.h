// The index of a datalog whose records differ in size. It is a tree of blocks, each with 128 file positions, big-endian. The
// lowest blocks hold the positions of records, the others the positions of blocks. The height of the tree depends on the
// number of records.
#pragma once
#include "services/files/Datalogs.h"
#include <array>
#include <span>

constexpr uint32_t kPlacesInBlock = 128;
using PlaceBlock = std::array<uint32_t, kPlacesInBlock>;

class DatalogIndex {
public:
    // Updates the root in *headerInOut when the tree changes. The caller writes the header to the file.
    DatalogIndex(File file, uint32_t dataStart, DatalogHeader* headerInOut) : m_file(file), m_dataStart(dataStart), m_header(headerInOut) {}

    [[nodiscard]] MgErr FindRecord(uint32_t recordIndex, uint32_t* place) const;
    [[nodiscard]] MgErr ReadLeaf(uint32_t recordIndex, PlaceBlock* places) const;  // the positions of the record and its neighbours
    // Appends records at the end of the file, at most as many as fit into the present lowest block. Also adds them to the
    // header's count.
    [[nodiscard]] MgErr Append(const uint8_t* data, std::span<const uint32_t> sizes);
    [[nodiscard]] MgErr LowerTo(uint32_t keptCount);  // sets the root for this smaller number of records
    static int64_t SizeOfBlocksBefore(uint32_t recordPosition);  // size in bytes of the index blocks that are added before this record

private:
    MgErr FindEnd(int64_t* end) const;
    MgErr CheckBlock(uint32_t blockPlace) const;
    MgErr ReadEntry(uint32_t blockPlace, uint32_t entryIndex, uint32_t* place) const;
    MgErr FindLeaf(uint32_t recordIndex, uint32_t* leaf) const;
    MgErr AddBlock(uint32_t* block) const;
    MgErr AddRoot();
    MgErr CheckLast() const;
    MgErr PrepareEntry(uint32_t* place);
    MgErr AppendAt(uint32_t place, const uint8_t* data, std::span<const uint32_t> sizes);

    File m_file;
    uint32_t m_dataStart;
    DatalogHeader* m_header;
};
