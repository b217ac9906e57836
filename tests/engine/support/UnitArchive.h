// An archive with units from tests/engine/support/units, as built applications and libraries have them in their own file.
#pragma once
#include "config/KQFlags.h"
#include "core/ByteOrder.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/FileManager.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveEdit.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "platform/FileSystem.h"
#include "support/Places.h"
#include "support/Texts.h"
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

// Changes the unit's file, as programs see it, so that the unit runs as soon as it is opened. This is an option that its author can set.
inline void MarkToRunWhenOpened(const char* unit)
{
    constexpr uint32_t kFlags = 4;  // in the unit's own record
    const PathRef path(unit, PathRef::kStringUnix);
    int32_t file = 0;
    UHandle record = nullptr;
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &file, nullptr, nullptr), kNoErr);
    ASSERT_EQ(RGet(file, MakeQuadChar("JQSR"), 0, &record), kNoErr);
    WriteBE32(*record + kFlags, ReadBE32(*record + kFlags) | uint32_t(kKQRunsWhenOpened.GetBits()));
    EXPECT_EQ(RChanged(record), kNoErr);
    RCloseFile(file);
}

// If the archive is a library, like a statechart's file, `description` is that of the library; otherwise it is empty.
inline void PutUnitArchive(const std::string& name, std::initializer_list<const char*> units, const std::string& folder = UNIT_FILES,
                           ArchiveAddFlags flags = kAddPlain, const std::string& description = "")
{
    int32_t archive = 0;
    ASSERT_EQ(ArchiveCreateInMemory(&archive), kNoErr);
    const auto add = [&](const char* file, const std::string& bytes, QuadChar type) {
        UHandle data = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&data, bytes.data(), bytes.size()), kNoErr);
        ASSERT_EQ(ArchiveAddMemoryFile(archive, data, PText(file), {20, 10, type, 0x10008000, type != MakeQuadChar("TEXT"), flags}, nullptr, nullptr), kNoErr);
    };
    if (!description.empty())
        add(kEmbeddedDescription, description, MakeQuadChar("TEXT"));
    for (const char* const unit : units) {
        std::ifstream file(folder + "/" + unit);
        add(unit, {std::istreambuf_iterator<char>(file), {}}, MakeQuadChar("JQIN"));
    }
    UHandle image = nullptr;
    ASSERT_EQ(RGetResFile(archive)->RGetMemFileHandle(&image), kNoErr);
    std::ofstream(RootFolder() + "/c/" + name).write(reinterpret_cast<char*>(*image), DSGetHandleSize(image));
    DSDisposeHandle(image);
    RCloseFile(archive);
}
