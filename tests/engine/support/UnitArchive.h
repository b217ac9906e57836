// An archive with units from tests/engine/support/units, as built applications and libraries have them in their own file.
#pragma once
#include "core/memory/MemoryManager.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveEdit.h"
#include "platform/FileSystem.h"
#include "support/Places.h"
#include "support/Texts.h"
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

inline void PutUnitArchive(const std::string& name, std::initializer_list<const char*> units)
{
    int32_t archive = 0;
    ASSERT_EQ(ArchiveCreateInMemory(&archive), kNoErr);
    for (const char* const unit : units) {
        std::ifstream file(std::string(UNIT_FILES) + "/" + unit);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        UHandle data = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&data, bytes.data(), bytes.size()), kNoErr);
        ASSERT_EQ(ArchiveAddMemoryFile(archive, data, PText(unit), {20, 10, MakeQuadChar("JQIN"), 0x10008000, true, 0}, nullptr, nullptr), kNoErr);
    }
    UHandle image = nullptr;
    ASSERT_EQ(RGetResFile(archive)->RGetMemFileHandle(&image), kNoErr);
    std::ofstream(RootFolder() + "/c/" + name).write(reinterpret_cast<char*>(*image), DSGetHandleSize(image));
    DSDisposeHandle(image);
    RCloseFile(archive);
}
