#include "core/ResultCodes.h"
#include <gtest/gtest.h>

TEST(ResultCodes, MapErrorsToResultsAndBack)
{
    const struct { MgErr err; uint32_t result; } toResults[] = {
        {0, 0}, {1, 0x80070057}, {2, 0x8007000E}, {53, 0x80004001}, {1072, 0x80004001}, {42, 0x80004005}, {-5, 0x80004005}, {1304, 0x80004005},
    };
    for (const auto& c : toResults)
        EXPECT_EQ(uint32_t(MgErrToHResult(c.err)), c.result) << c.err;

    const struct { uint32_t result; MgErr err; } toErrors[] = {
        {0, 0}, {1, 0}, {0x7FFFFFFF, 0}, {0x80004001, 1072}, {0x80004002, 42}, {0x80004003, 1}, {0x80004005, 42}, {0x80070005, 1101},
        {0x8ABD0003, 1141}, {0x8ABE0001, 1181}, {0x8ABF0002, 1178}, {0xC0040007, 1185}, {0xFFFFFFFF, 42},
    };
    for (const auto& c : toErrors)
        EXPECT_EQ(HResultToMgErr(int32_t(c.result)), c.err) << std::hex << c.result;
}
