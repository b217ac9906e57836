#include "core/JQExcept.h"
#include "platform/Tasks.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>
#include <new>
#include <stdexcept>
#include <typeinfo>

namespace {

TEST(JQExcept, CutsItsTextsToTheirFields)
{
    JQExcept plain(2, nullptr, "file", 7);
    EXPECT_STREQ(plain.what(), "JQExcept. Err=2, File=file, Line=7, Detail=''");

    JQExcept e(-3, std::string(200, 'd').c_str(), "0123456789_123456789_123456789_123456789", 7);
    EXPECT_STREQ(e.file(), "9_123456789_123456789_123456789");
    EXPECT_EQ(e.diag(), std::string(127, 'd'));
    EXPECT_EQ(std::string(e.what()), "JQExcept. Err=-3, File=9_123456789_123456789_123456789, Line=7, Detail='" +
                                         std::string(127, 'd') + "'");
    EXPECT_EQ(e.stack().Count(), 0u);
    EXPECT_EQ(e.stack().FrameDecoder()->GetStackCrawl()->count, 0u);
}

template <class E> JQExcept Convert(const E& thrown)
{
    try {
        throw thrown;
    } catch (...) {
        return GetExceptionInCatch("catcher", 9);
    }
}

TEST(JQExcept, StandsForWhateverIsCaught)
{
    struct { JQExcept e; MgErr err; const char* detail; } cases[] = {
        {Convert(JQExcept(123, "own", "thrower", 1)), 123, "own"},
        {Convert(std::bad_alloc()), 2, "converted from std::bad_alloc"},
        {Convert(std::bad_cast()), 42, "converted from std::bad_cast"},
        {Convert(std::out_of_range("")), 42, "converted from std::exception"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.e.err(), c.err);
        EXPECT_STREQ(c.e.diag(), c.detail);
    }
    DebugLines lines;
    EXPECT_THROW(Convert(5), int);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
                                {kDWarn, "GetExceptionInCatch() called from inside catch(...) -- catcher Line 9"}}));
}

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

}  // namespace
