// The header and map of a resource file, which list its contents by type, id and name.
//
// Format on the disk: the 32-byte header; the data, as blocks of a 32-bit length and the bytes, each padded to a
// multiple of 4; then the map: a copy of the header, five words, the types, each type's resources in the order of
// ids, and the names. All numbers are big-endian. Offsets count from the beginning of the resource file, which may
// lie inside an application's file.
#pragma once
#include "files/resources/ResFileStore.h"
#include <boost/container/small_vector.hpp>
#include <string>

struct RsrcHeader {
    QuadChar signature;  // 'RSRC'
    uint16_t lineEnds;   // 0x0D0A; any other value means that a transfer as text has damaged the file
    int16_t version;     // versions 2 and 3 can be read; 3 is written
    QuadChar type, creator;
    uint32_t mapOffset, mapSize;
    uint32_t dataOffset, dataSize;

    bool IsValid() const;
};
static_assert(sizeof(RsrcHeader) == 32);
RsrcHeader NewRsrcHeader(QuadChar type, QuadChar creator);

class JQResource;

struct ResEntry {
    ResEntry() {}  // leaves initialising to the members, which is faster: a file has dozens of entries
    int32_t id = 0;
    ResAttribute attributes = kResNoAttributes;  // without kResChanged, which callers may set and clear
    bool unsaved = false;          // the data in memory must be written
    uint32_t dataOffset = 0;       // offset of its block from the start of the data
    uint32_t nameOrder = 0;        // keeps the order that the names have in the file
    bool hasName = false;
    std::string name;
    JQResource* loaded = nullptr;  // owned by the file
};

struct ResTypeList {
    _ResourceType type = 0;
    boost::container::small_vector<ResEntry, 1> entries;  // in the order of ids; most types have only one
};

struct ResFileMap {
    RsrcHeader header{};
    uint32_t base = 0;              // position of the resource file in its file
    uint32_t reserved[2] = {};
    std::vector<ResTypeList> types;
    uint32_t nextNameOrder = 0x80000000;  // greater than that of all names read

    // Finds the header, also if the resource file lies at the end of a read-only file.
    [[nodiscard]] MgErr ReadHeader(ResFileStore& store);
    // Reads the map, and checks each count, offset and length. Returns kIOErr for a damaged map.
    [[nodiscard]] MgErr Read(ResFileStore& store);
    std::vector<uint8_t> Flatten() const;  // contains the header unchanged

    ResTypeList* FindType(_ResourceType type);
    ResEntry* Find(_ResourceType type, int32_t id);
    // Returns null if a resource with that id exists.
    ResEntry* Insert(_ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone);
    void Remove(_ResourceType type, int32_t id);
};

constexpr uint32_t BlockSize(uint32_t size) { return (size + 7) & ~3u; }
