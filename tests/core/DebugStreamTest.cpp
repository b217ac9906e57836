#include "core/DebugStream.h"
#include "support/DebugLines.h"
#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <thread>

namespace {

DebugStream& operator<<(DebugStream&& stream, const auto& value) { return stream << value; }
DebugStream Stream() { return DebugStream("file", 1, "", kDPrintf); }

TEST(DebugStream, WritesEachKindOfValue)
{
    alignas(LStr) uint8_t bytes[] = {0, 0, 0, 3, 'a', 'b', 'c'};
    auto text = reinterpret_cast<LStr*>(bytes);
    const uint8_t pascal[] = {2, 'p', 's'};
    struct { std::string text; const char* expected; } cases[] = {
        {(Stream() << short(-1)).Text(), "-1"},
        {(Stream() << (unsigned short)65535).Text(), "65535"},
        {(Stream() << (unsigned char)200).Text(), "200"},
        {(Stream() << 0xFFFFFFFFu).Text(), "4294967295"},
        {(Stream() << -7 << ' ' << "x").Text(), "-7 x"},
        {(Stream() << text).Text(), "abc"},
        {(Stream() << &text << (const char*)nullptr << (const LStr*)nullptr << (LStrHandle)nullptr).Text(), "abc"},
        {(Stream() << DbgFmtPStr(pascal) << DbgFmtPStr(nullptr) << DbgFmtCStr(nullptr)).Text(), "ps"},
        {(Stream() << DbgFmtPtr((void*)0xABC)).Text(), "0x00000abc"},
        {(Stream() << DbgFmtHex(0xABC, "0x%04x") << DbgFmtNum(-5, "%4d")).Text(), "0x0abc  -5"},
        {(Stream() << DbgFmtHex(1, "%x%x")).Text(), "__DbgFmtType: Bad Format__"},
        {(Stream() << DbgFmtQuadChar(0x41420A7F)).Text(), "AB  "},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.text, c.expected);
}

TEST(DebugStream, KeepsTheFirst255Characters)
{
    DebugStream stream("file", 1, "", kDPrintf);
    stream << std::string(300, 'a').c_str() << 'b' << 12;
    EXPECT_EQ(stream.Text(), std::string(255, 'a'));
}

TEST(DebugStream, CountsConversions)
{
    struct { const char* format; bool one; } cases[] = {
        {"%d", true}, {"%%", false}, {"%% %x", true}, {"%d%d", false}, {"", false}, {nullptr, false}, {"100%", true}};
    for (const auto& c : cases)
        EXPECT_EQ(FormatHasOneConversion(c.format), c.one) << c.format;
}

TEST(DebugStream, HandsEachMessageToTheHandler)
{
    DebugLines lines;
    DBG_REPORT(kDWarn, "Bad index " << 3);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Bad index 3"}}));
}

// Memory is refused to all threads, but not to the notes that the test itself takes.
TEST(DebugStream, ManyThreadsReportWithoutMemory)
{
    constexpr int32_t kThreads = 4, kReports = 500;
    DebugLines lines;
    std::atomic<bool> mayReport = false;
    std::vector<std::jthread> threads;
    for (int32_t i = 0; i < kThreads; i++)
        threads.emplace_back([&] {
            while (!mayReport)
                std::this_thread::yield();
            for (int32_t report = 0; report < kReports; report++)
                DBG_REPORT(kDWarn, "a report that is too long for the place that a string has in itself");
        });
    gAllocRefuseProc = [](size_t) { return true; };
    mayReport = true;
    for (std::jthread& thread : threads)
        thread.join();
    EXPECT_TRUE(std::exchange(gAllocRefuseProc, nullptr));
    EXPECT_EQ(lines.Take().size(), size_t(kThreads * kReports));
}

TEST(DebugStream, NeedsNoMemoryToGoOn)
{
    SetDbgOutputHandler([](const char*, int32_t, const char*, _DebugOutputLevel, const char*) { throw std::bad_alloc(); });
    EXPECT_NO_THROW(DBG_REPORT(kDWarn, "a report that nobody can note"));
    SetDbgOutputHandler(nullptr);
}

TEST(DebugStreamWithoutHandler, PrintsFailuresAndStopsAtFatalOnes)
{
    testing::internal::CaptureStderr();
    DbgOutput("file", 12, "", kDWarnInternal, "quiet");
    DbgOutput("file", 12, "", kDWarn, "loud");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "file(12): loud");
    EXPECT_DEATH(DbgOutput("file", 13, "", kDAbort, "the end"), "file\\(13\\): the end");
}

}  // namespace
