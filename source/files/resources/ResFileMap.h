// What a resource file says about its contents: the header, and the map of types, ids and names.
//
// On the disk: the 32-byte header; the data, blocks of a 32-bit length and the bytes, each padded to a multiple of
// 4; the map: a copy of the header, five words, the types, for each type its resources in the order of ids, the
// names. All numbers are big-endian; all offsets count from the start of the resource file, which in an
// application's file is not the start of the file.
#pragma once
#include "files/resources/ResFileStore.h"
#include <boost/container/small_vector.hpp>
#include <string>

struct RsrcHeader {
    QuadChar signature;  // 'RSRC'
    uint16_t lineEnds;   // 0x0D0A: damaged by a transfer as text when not
    int16_t version;     // 2 and 3 are read, 3 is written
    QuadChar type, creator;
    uint32_t mapOffset, mapSize;
    uint32_t dataOffset, dataSize;

    bool IsValid() const;
};
static_assert(sizeof(RsrcHeader) == 32);
RsrcHeader NewRsrcHeader(QuadChar type, QuadChar creator);

class JQResource;

struct ResEntry {
    ResEntry() {}  // in their dozens for each file: what has no constructor of its own is cleared before it is filled
    int32_t id = 0;
    ResAttribute attributes = kResNoAttributes;  // never with kResChanged, which callers may set and clear
    bool unsaved = false;          // what is in memory has to be written
    uint32_t dataOffset = 0;       // of its block, from the start of the data
    uint32_t nameOrder = 0;        // names keep their order in the file
    bool hasName = false;
    std::string name;
    JQResource* loaded = nullptr;  // the file's own
};

struct ResTypeList {
    _ResourceType type = 0;
    boost::container::small_vector<ResEntry, 1> entries;  // in the order of ids; most types have one
};

struct ResFileMap {
    RsrcHeader header{};
    uint32_t base = 0;              // where the resource file begins in its file
    uint32_t reserved[2] = {};
    std::vector<ResTypeList> types;
    uint32_t nextNameOrder = 0x80000000;  // behind every name that was read

    // Finds the header, also that of a resource file at the end of a read-only file.
    [[nodiscard]] MgErr ReadHeader(ResFileStore& store);
    // Every count, offset and length is checked: kIOErr for a damaged map.
    [[nodiscard]] MgErr Read(ResFileStore& store);
    std::vector<uint8_t> Flatten() const;  // with the header as it stands

    ResTypeList* FindType(_ResourceType type);
    ResEntry* Find(_ResourceType type, int32_t id);
    // null: there is one of that id.
    ResEntry* Insert(_ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone);
    void Remove(_ResourceType type, int32_t id);
};

constexpr uint32_t BlockSize(uint32_t size) { return (size + 7) & ~3u; }
