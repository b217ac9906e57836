#include "platform/StreamQueue.h"
#include "platform/Clock.h"
#include <algorithm>
#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// A pipe that takes 64 KB as long as nobody reads.
class PipeQueue {
public:
    PipeQueue() { EXPECT_EQ(m_error, 0); }
    ~PipeQueue()
    {
        for (const int end : m_ends)
            ::close(end);
    }
    void Write(const std::string& line, TextKind kind) { queue.Write(line + "\n", kind); }
    // Up to the line given.
    std::vector<std::string> ReadTo(const std::string& last)
    {
        std::vector<std::string> lines{""};
        for (char byte; ::read(m_ends[0], &byte, 1) == 1 && !(byte == '\n' && lines.back() == last);)
            if (byte == '\n')
                lines.emplace_back();
            else
                lines.back() += byte;
        return lines;
    }

private:
    int m_ends[2];
    const int m_error = ::pipe2(m_ends, O_CLOEXEC);
    const std::unique_ptr<char[]> m_room{new char[StreamQueue::kRoom]};

public:
    StreamQueue queue{m_ends[1], m_room.get()};
};

constexpr int32_t kMost = 60'000;

}  // namespace

TEST(StreamQueue, KeepsWhatMustBeReadAndSaysHowMuchElseIsMissing)
{
    constexpr int kLines = 4000;
    PipeQueue pipe;
    for (int i = 0; i < kLines; i++) {
        pipe.Write("plain " + std::string(80, '.') + std::to_string(i), TextKind::kPlain);
        if (i % 10 == 0)
            pipe.Write("told " + std::to_string(i / 10), TextKind::kMustBeRead);
    }
    pipe.Write("the end", TextKind::kMustBeRead);
    int told = 0, plain = 0, missing = 0;
    for (const std::string& line : pipe.ReadTo("the end")) {
        if (line.starts_with("told")) {
            EXPECT_EQ(line, "told " + std::to_string(told++));
        } else if (line.starts_with("plain")) {
            EXPECT_EQ(std::stoi(line.substr(86)), plain++ + missing);
        } else if (line.starts_with("(")) {
            missing += std::stoi(line.substr(1));
        }
    }
    EXPECT_EQ(told, kLines / 10);
    EXPECT_GT(missing, 0);
    EXPECT_EQ(plain + missing, kLines);

    int32_t patience = kMost;
    pipe.queue.Finish(&patience);
    pipe.Write("more", TextKind::kPlain);
    EXPECT_EQ(pipe.ReadTo("more").size(), 1u);
}

// On a busy machine each look at the stream takes long, and a thousand of them took a minute.
TEST(StreamQueue, CountsTimeByTheClockWhenNobodyReads)
{
    PipeQueue pipe;
    for (int i = 0; i < 100; i++)
        pipe.Write(std::string(1000, 'x'), TextKind::kMustBeRead);
    std::atomic<bool> ends = false;
    std::thread busyMachine([&] {
        for (; !ends; usleep(1000))
            AdvanceClock(100);
    });
    int32_t left = kMost;
    pipe.queue.Finish(&left);
    ends = true;
    busyMachine.join();
    EXPECT_LT(left, kMost - 1500);
    pipe.Write("the end", TextKind::kMustBeRead);
    (void)pipe.ReadTo("the end");
    pipe.queue.Finish(&(left = kMost));  // its thread has ended
}

TEST(StreamQueue, WritesLastLinesBehindAllOthersIfSomebodyReads)
{
    PipeQueue pipe;
    const std::string line(1000, 'x');
    for (int i = 0; i < 100; i++)
        pipe.Write(line, TextKind::kMustBeRead);
    std::vector<std::string> lines;
    std::thread reader([&] { lines = pipe.ReadTo("crashed"); });
    pipe.queue.WriteFromHandler("crashed\n", kMost);
    reader.join();
    ASSERT_EQ(lines.size(), 101u);
    EXPECT_EQ(std::ranges::count(lines, line), 100);
}

// He never pauses, but the stream holds far more than he takes in a second.
TEST(StreamQueue, WaitsAtTheEndForWhoReadsSlowly)
{
    constexpr size_t kLines = 1200, kInThePipe = 64 << 10, kPart = 4096;
    int ends[2];
    ASSERT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    const std::unique_ptr<char[]> room(new char[StreamQueue::kRoom]);
    StreamQueue queue(ends[1], room.get());
    std::atomic<size_t> heard = 0;
    std::thread reader([&] {
        char bytes[1024];
        for (ssize_t got = 0; (got = ::read(ends[0], bytes, sizeof bytes)) > 0; usleep(60'000))
            heard += size_t(got);
    });
    const std::string line = std::string(99, '.') + "\n";
    for (size_t i = 0; i < kLines; i++)
        queue.Write(line, TextKind::kMustBeRead);
    int32_t left = 60'000;
    queue.Finish(&left);
    EXPECT_GE(heard + kInThePipe + kPart, kLines * line.size()) << "the process would end here";
    while (heard + kInThePipe < kLines * line.size())
        usleep(1000);
    ::close(ends[1]);
    reader.join();
    ::close(ends[0]);
}
