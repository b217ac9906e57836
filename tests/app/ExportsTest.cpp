// What external code calls by name has to be in the engine, whether or not the engine calls it, too.
#include "app/interfaces/SmallExports.h"
#include <fstream>
#include <gtest/gtest.h>
#include <string>

// Searches the bytes of the engine's program for each name with a zero on both sides, as a table
// of symbol names has them. Without the last zero, GVariantTDR_ModifyRefnum would be found within
// GVariantTDR_ModifyRefnumContainedType even if it were missing itself.
static void ExpectExports(const std::string& prefix, std::initializer_list<const char*> names)
{
    std::ifstream file(ENGINE_PROGRAM, std::ios::binary);
    const std::string engine{std::istreambuf_iterator<char>(file), {}};
    // A missing name doesn't end the loop, so one run tells all that are missing. If the file
    // can't be read, the text is empty and each name is reported.
    for (const char* name : names)
        EXPECT_NE(engine.find('\0' + prefix + name + '\0'), std::string::npos) << name;
}

TEST(Exports, AreInTheEngine)
{
    ExpectExports("", {"GetALong", "DisableCursorClick", "EventLoggingEnumLogEntry", "GValidateErrorCodes", "GetErrorPaths",
                       "CreateJQClassInstance", "BitwiseFlattenTDR", "DNReleaseCookie", "SCHasConfigDialog", "SCDbgNotify",
                       "FpgaSdkConvertVariantData", "JQClassPathFromInstance", "JQClassDefaultInstanceFromPath", "RefStoreSupport_Run",
                       "REdLoadResFile", "REdSaveResFile", "GetHiResRelativeSeconds", "PostJQUserEvent", "JQGetExampleDescription",
                       "JQSetDefaultPrinter", "JQImageToGIF"});
}

TEST(Exports, HaveTheTypesOfVariants)
{
    // The prefix is joined to each name before the search: GetInfo is looked for as
    // GVariantTDR_GetInfo.
    ExpectExports("GVariantTDR_",
                  {"ContainsTypeDef", "DisconnectFromTypeDef", "GetArrayInfo", "GetClusterInfo", "GetColumnVectorInfo", "GetEnumInfo",
                   "GetGenericity", "GetInfo", "GetJQClassInfo", "GetKQInfo", "GetMDTInfo", "GetNumericFxpInfo", "GetNumericInfo",
                   "GetPolyKQInfo", "GetRandomNumberForType", "GetRefnumInfo", "GetStringInfo", "GetTagInfo", "GetTypedefPath", "GetUnitInfo",
                   "GetUserDefinedClassRelationship", "GetUserDefinedRefnumInfo", "GetUserDefinedTagInfo", "GetUserDefinedTagRefnumInfo",
                   "ModifyArray", "ModifyCluster", "ModifyColumnVector", "ModifyGenericity", "ModifyKQ", "ModifyName", "ModifyNumeric",
                   "ModifyNumericFxpBitInfo", "ModifyNumericFxpIncludeOverflowStatus", "ModifyNumericFxpRangeInfo", "ModifyRefnum",
                   "ModifyRefnumContainedType", "ModifyString", "ModifyTag", "ModifyUserDefinedRefnum", "ModifyUserDefinedTag",
                   "ModifyUserDefinedTagRefnum"});
}

TEST(Exports, WriteNumbersAtAnyAddress)
{
    // Six bytes leave room for a number of four at offset 1, which is not a multiple of its size.
    uint8_t bytes[6] = {};
    EXPECT_EQ(SetALong(bytes + 1, -2), -2);
    // The highest byte comes first: -2 is FF FF FF FE, so FF stands at offset 1 and FE at offset
    // 4. In the other order they would be exchanged.
    EXPECT_EQ(bytes[1], 0xFF);
    EXPECT_EQ(bytes[4], 0xFE);
    EXPECT_EQ(GetALong(bytes + 1), -2);
}
