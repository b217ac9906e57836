#include "core/JQExcept.h"
#include "platform/Tasks.h"
#include <gtest/gtest.h>

TEST(ErrnoToMgErr, MapsTheTargetsErrors)
{
    struct { int32_t systemError; MgErr err; } cases[] = {
        {0, 0}, {0x8011, 10}, {17, 6}, {0x380003, 7}, {0x38000C, 12}, {0xD40010, 4}, {0x803F, 5}, {0x8063, 6}};
    for (const auto& c : cases) {
        errnoSet(c.systemError);
        EXPECT_EQ(ErrnoToMgErr(-1), c.err) << std::hex << c.systemError;
        EXPECT_EQ(ErrnoToMgErr(c.systemError), c.err) << std::hex << c.systemError;
    }
}
