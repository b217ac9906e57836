// Installs a driver in the old format, made from one of the test objects, where the engine looks for drivers.
#pragma once
#include "external/ReadObject.h"
#include "files/resources/ResourceManager.h"
#include "support/Texts.h"
#include <algorithm>
#include <gtest/gtest.h>

inline void InstallDriver(const std::string& file, const char* name, QuadChar type = MakeQuadChar("JQSB"), const char* objectFile = "driver.o")
{
    constexpr QuadChar kCode = MakeQuadChar("JQSB");
    const std::vector<char> object = ReadObject(objectFile);
    const UHandle code = DSNewHandle(uint32_t(object.size()));
    std::ranges::copy(object, *code);
    const PathRef path(file, PathRef::kStringUnix);
    int32_t refnum = 0;
    ASSERT_EQ(RCreateFile(&path, 1, 0, type, 0666), kNoErr);
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    ASSERT_EQ(RAdd(code, refnum, kCode, 128, PText(name)), kNoErr);
    ASSERT_EQ(RCloseFile(refnum), kNoErr);
}
