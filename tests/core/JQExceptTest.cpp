#include "core/Guarded.h"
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

enum Fault { kNone, kNoMemory, kOwnCode, kUnknown };
void Fail(Fault fault)
{
    if (fault == kUnknown)
        throw 5;
    OrThrow(fault == kOwnCode ? kNotFoundErr : kNoErr);
    OrThrow(fault == kNoMemory ? nullptr : "made");
}
MgErr CodeRoutine(Fault fault) { return Fail(fault), kNoErr; }
int32_t CountRoutine(Fault fault) { return Fail(fault), 7; }
const char* TextRoutine(Fault fault) { return Fail(fault), "text"; }
void VoidRoutine(Fault fault, int32_t* calls) { ++*calls, Fail(fault); }
int32_t CannotFail(Fault) noexcept { return 7; }

TEST(Guarded, AnswersInPlaceOfTheException)
{
    const struct { Fault fault; MgErr err; } cases[] = {
        {kNone, kNoErr}, {kNoMemory, kMemErr}, {kOwnCode, kNotFoundErr}, {kUnknown, kFailureErr}};
    for (const auto& c : cases) {
        DebugLines lines;
        int32_t calls = 0;
        EXPECT_EQ((Guarded<&CodeRoutine, kErrorCode>(c.fault)), c.err);
        EXPECT_EQ((Guarded<&CountRoutine, -1>(c.fault)), c.err ? -1 : 7);
        EXPECT_STREQ(Guarded<&TextRoutine>(c.fault), c.err ? nullptr : "text");
        Guarded<&VoidRoutine>(c.fault, &calls);
        EXPECT_EQ(calls, 1);
    }
    EXPECT_EQ(Guarded<&CannotFail>, &CannotFail);
}

}  // namespace
