#include "core/JQExcept.h"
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

}  // namespace
