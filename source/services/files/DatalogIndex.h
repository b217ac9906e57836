// The index of a datalog whose records differ in size: blocks of 128 places in the file, big-endian. The lowest ones hold the
// places of records, those above them the places of blocks; a tree is as high as its number of records needs.
#pragma once
#include "services/files/Datalogs.h"
#include <array>
#include <span>

constexpr uint32_t kPlacesInBlock = 128;
using PlaceBlock = std::array<uint32_t, kPlacesInBlock>;

class DatalogIndex {
public:
    // The header's root follows the tree; writing the header is the caller's.
    DatalogIndex(File file, uint32_t dataStart, DatalogHeader* headerInOut) : m_file(file), m_dataStart(dataStart), m_header(headerInOut) {}

    [[nodiscard]] MgErr FindRecord(uint32_t recordIndex, uint32_t* place) const;
    [[nodiscard]] MgErr ReadLeaf(uint32_t recordIndex, PlaceBlock* places) const;  // the places of it and its neighbours
    // At the end of the file: records that fit into the present lowest block. The header gets their count, too.
    [[nodiscard]] MgErr Append(const uint8_t* data, std::span<const uint32_t> sizes);  // sizes: no more than fit into the lowest block
    [[nodiscard]] MgErr LowerTo(uint32_t keptCount);  // the root for so few records
    static int64_t SizeOfBlocksBefore(uint32_t recordPosition);  // those that are made with it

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
