// Tells the engine the types of files by their extensions, which it otherwise reads from its resource file:
//
//   SetMeaningsOfFiles({{"JQIN", "kq"}, {"LIBR", "jqlib"}});
#pragma once
#include "core/memory/MemoryManager.h"
#include "files/paths/PathRef.h"
#include <cstring>
#include <gtest/gtest.h>
#include <initializer_list>
#include <string>
#include <utility>

// Replaces what was set before in the same process, and remains until the next call.
inline void SetMeaningsOfFiles(std::initializer_list<std::pair<const char*, const char*>> typesWithExtensions)
{
    std::string list{0, 0, 0, char(typesWithExtensions.size())};
    for (const auto& [type, extension] : typesWithExtensions)
        list += type + std::string(extension).append(8 - std::strlen(extension), '\0');
    UHandle handle = nullptr;
    EXPECT_EQ(DSCopyBlockToHandle(&handle, list.data(), list.size()), kNoErr);
    PathRef::SetExtensionLists(nullptr, nullptr);
    PathRef::SetExtensionLists(handle, nullptr);
}
