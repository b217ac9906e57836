// Takes resources out of a unit's file, changes them, and puts them back. Most tables of a unit are compressed.
#pragma once
#include "core/ByteOrder.h"
#include "files/paths/PathRef.h"
#include "files/resources/ResourceManager.h"
#include <gtest/gtest.h>
#include <optional>
#include <string>
#include <zlib.h>

struct UnitTable {
    QuadChar type;
    int32_t id = 0;
    bool isPacked = false;
    uint32_t believedFrom = 0;  // from here on machine code, which the engine can't check
};
inline constexpr UnitTable kUnitTables[] = {
    {MakeQuadChar("JQSR")}, {MakeQuadChar("vers"), 4}, {MakeQuadChar("VCTP"), 0, true}, {MakeQuadChar("TM80"), 0, true}, {MakeQuadChar("CONP")},
    {MakeQuadChar("DFDS"), 0, true}, {MakeQuadChar("KQCD"), 0, true, 32}, {MakeQuadChar("LIds")}, {MakeQuadChar("LIkq")}};

inline std::string Unpacked(const std::string& bytes)
{
    std::string plain(ReadBE32(bytes.data()), '\0');
    uLongf size = plain.size();
    EXPECT_EQ(uncompress(reinterpret_cast<Bytef*>(plain.data()), &size, reinterpret_cast<const Bytef*>(bytes.data()) + 4, bytes.size() - 4), Z_OK);
    return plain;
}

inline std::string Packed(const std::string& plain)
{
    uLongf size = compressBound(plain.size());
    std::string bytes(4 + size, '\0');
    WriteBE32(bytes.data(), int32_t(plain.size()));
    EXPECT_EQ(compress(reinterpret_cast<Bytef*>(bytes.data()) + 4, &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size()), Z_OK);
    bytes.resize(4 + size);
    return bytes;
}

// Calls change(bytes) with the table's contents, and writes its result to the file. If it returns nothing, the table is removed.
template <class Change> void ChangeTable(const std::string& path, const UnitTable& table, Change change)
{
    const PathRef place(path, PathRef::kStringUnix);
    int32_t refnum = 0;
    UHandle handle = nullptr;
    ASSERT_EQ(ROpenFile(&place, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    ASSERT_EQ(RGet(refnum, table.type, table.id, &handle), kNoErr);
    const std::optional<std::string> changed = change(std::string(reinterpret_cast<char*>(*handle), DSGetHandleSize(handle)));
    ASSERT_EQ(RRemove(handle, refnum), kNoErr);
    if (changed) {
        handle = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&handle, changed->data(), changed->size()), kNoErr);
        ASSERT_EQ(RAdd(handle, refnum, table.type, table.id, nullptr), kNoErr);
    }
    ASSERT_EQ(RCloseFile(refnum), kNoErr);
}

// Turns the unit into one that was saved without compiled code. Statecharts may lack code, and so may units that say so.
enum class WithoutCode { kStatechart, kToBeCompiled };
inline void TakeCodeOut(const std::string& path, WithoutCode how)
{
    constexpr size_t kStateOfUnit = 24, kKindOfUnit = 34;
    constexpr uint32_t kMayLackCode = 0x2000, kStatechart = 14;
    ChangeTable(path, {MakeQuadChar("JQSR")}, [=](std::string bytes) {
        if (how == WithoutCode::kStatechart)
            WriteBE16(&bytes[kKindOfUnit], kStatechart);
        else
            WriteBE32(&bytes[kStateOfUnit], kMayLackCode);
        return std::optional(bytes);
    });
    ChangeTable(path, {MakeQuadChar("KQCD")}, [](const std::string&) { return std::optional<std::string>(); });
}
