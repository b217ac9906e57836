// What external code calls by name has to be in the engine, whether or not the engine calls it, too.
#include "app/interfaces/SmallExports.h"
#include <fstream>
#include <gtest/gtest.h>
#include <string>

TEST(Exports, AreInTheEngine)
{
    std::ifstream file(ENGINE_PROGRAM, std::ios::binary);
    const std::string engine{std::istreambuf_iterator<char>(file), {}};
    for (const char* name : {"GetALong", "DisableCursorClick", "EventLoggingEnumLogEntry", "GValidateErrorCodes", "GetErrorPaths",
                             "CreateJQClassInstance", "BitwiseFlattenTDR", "DNReleaseCookie", "SCHasConfigDialog", "SCDbgNotify", "FpgaSdkConvertVariantData",
                             "JQClassPathFromInstance", "JQClassDefaultInstanceFromPath", "RefStoreSupport_Run", "REdLoadResFile", "REdSaveResFile",
                             "GetHiResRelativeSeconds", "PostJQUserEvent", "JQGetExampleDescription"})
        EXPECT_NE(engine.find('\0' + std::string(name) + '\0'), std::string::npos) << name;
}

TEST(Exports, WriteNumbersAtAnyAddress)
{
    uint8_t bytes[6] = {};
    EXPECT_EQ(SetALong(bytes + 1, -2), -2);
    EXPECT_EQ(bytes[1], 0xFF);
    EXPECT_EQ(bytes[4], 0xFE);
    EXPECT_EQ(GetALong(bytes + 1), -2);
}
