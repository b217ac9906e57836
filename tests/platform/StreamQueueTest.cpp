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

// A pipe that takes 64 KB while it isn't read.
class PipeQueue {
public:
    PipeQueue() { EXPECT_EQ(m_error, 0); }
    ~PipeQueue()
    {
        for (const int end : m_ends)
            ::close(end);
    }
    void Write(const std::string& line, TextKind kind) { queue.Write(line + "\n", kind); }
    // Returns the lines up to `last`.
    std::vector<std::string> ReadTo(const std::string& last)
    {
        std::vector<std::string> lines;
        char bytes[4096];
        ssize_t count = 1;
        while (count > 0) {
            const size_t end = m_ahead.find('\n');
            if (end == m_ahead.npos) {
                count = ::read(m_ends[0], bytes, sizeof bytes);
                m_ahead.append(bytes, size_t(std::max<ssize_t>(count, 0)));
                continue;
            }
            lines.push_back(m_ahead.substr(0, end));
            m_ahead.erase(0, end + 1);
            if (lines.back() == last)
                break;
        }
        return lines;
    }

private:
    int m_ends[2];
    const int m_error = ::pipe2(m_ends, O_CLOEXEC);
    std::string m_ahead;
    const std::unique_ptr<char[]> m_room{new char[StreamQueue::kRoom]};

public:
    StreamQueue queue{m_ends[1], m_room.get()};
};

constexpr int32_t kMost = 60'000;

// On a crowded machine, a reader may stand still for a second. The queue then stops waiting for it. That doesn't happen each time, so the tests
// try several times.
constexpr int32_t kTries = 10;

// Waits until the queue's own thread has ended, as it uses the queue.
void AwaitThread(StreamQueue& queue)
{
    int32_t left = 0;
    while (left < kMost)
        queue.Finish(&(left = kMost));
    queue.Write("", TextKind::kPlain);  // returns only when the thread has released the lock, too
}

}  // namespace

TEST(StreamQueue, KeepsWhatMustBeReadAndSaysHowMuchElseIsMissing)
{
    constexpr int kLines = 4000, kDots = 5000;  // 20 MB in all
    PipeQueue pipe;
    for (int i = 0; i < kLines; i++) {
        pipe.Write("plain " + std::string(kDots, '.') + std::to_string(i), TextKind::kPlain);
        if (i % 10 == 0)
            pipe.Write("told " + std::to_string(i / 10), TextKind::kMustBeRead);
    }
    pipe.Write("the end", TextKind::kMustBeRead);
    int told = 0, plain = 0, missing = 0;
    for (const std::string& line : pipe.ReadTo("the end")) {
        if (line.starts_with("told")) {
            EXPECT_EQ(line, "told " + std::to_string(told++));
        } else if (line.starts_with("plain")) {
            EXPECT_EQ(std::stoi(line.substr(6 + kDots)), plain++ + missing);
        } else if (line.starts_with("(")) {
            missing += std::stoi(line.substr(1));
        }
    }
    EXPECT_EQ(told, kLines / 10);
    EXPECT_GT(missing, 0);
    EXPECT_EQ(plain + missing, kLines);

    AwaitThread(pipe.queue);
    pipe.Write("more", TextKind::kPlain);
    EXPECT_EQ(pipe.ReadTo("more").size(), 1u);
}

// The reader starts late, like a loop in a shell.
TEST(StreamQueue, KeepsAllLinesForASlowReader)
{
    constexpr int kLines = 20'000;
    PipeQueue pipe;
    for (int i = 0; i < kLines; i++)
        pipe.Write("line " + std::to_string(i) + " of a program", TextKind::kPlain);
    pipe.Write("the end", TextKind::kPlain);
    EXPECT_EQ(pipe.ReadTo("the end").size(), size_t(kLines) + 1);
    AwaitThread(pipe.queue);
}

// On a busy machine, each look at the stream takes long. If the queue counted looks instead of time, it would wait for a minute.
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
    for (int32_t tries = 0; tries < kTries && left >= kMost - 1500; tries++)
        pipe.queue.Finish(&(left = kMost));
    ends = true;
    busyMachine.join();
    EXPECT_LT(left, kMost - 1500);
    pipe.Write("the end", TextKind::kMustBeRead);
    (void)pipe.ReadTo("the end");
    AwaitThread(pipe.queue);
}

namespace {

// Returns the lines that a reader gets if the process crashes when a hundred other lines are still in the queue.
std::vector<std::string> LinesOfACrash(const std::string& line)
{
    PipeQueue pipe;
    for (int i = 0; i < 100; i++)
        pipe.Write(line, TextKind::kMustBeRead);
    std::vector<std::string> lines;
    std::thread reader([&] { lines = pipe.ReadTo("the end"); });
    pipe.queue.WriteFromHandler("crashed\n", kMost);
    AwaitThread(pipe.queue);
    pipe.Write("the end", TextKind::kMustBeRead);
    reader.join();
    AwaitThread(pipe.queue);
    lines.pop_back();
    return lines;
}

// Returns how many bytes a slow reader has read when the queue stops waiting for it at the end of the process.
size_t HeardAtTheEnd(size_t lines, const std::string& line)
{
    int ends[2];
    EXPECT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    const std::unique_ptr<char[]> room(new char[StreamQueue::kRoom]);
    StreamQueue queue(ends[1], room.get());
    std::atomic<size_t> heard = 0;
    std::atomic<bool> isSlow = true;
    std::thread reader([&] {
        char bytes[1024];
        for (ssize_t got = 0; (got = ::read(ends[0], bytes, sizeof bytes)) > 0; usleep(isSlow ? 60'000 : 0))
            heard += size_t(got);
    });
    for (size_t i = 0; i < lines; i++)
        queue.Write(line, TextKind::kMustBeRead);
    int32_t left = kMost;
    queue.Finish(&left);
    const size_t atTheEnd = heard;
    isSlow = false;
    AwaitThread(queue);
    ::close(ends[1]);
    reader.join();
    ::close(ends[0]);
    return atTheEnd;
}

}  // namespace

TEST(StreamQueue, WritesLastLinesBehindAllOthersIfSomebodyReads)
{
    const std::string line(1000, 'x');
    std::vector<std::string> awaited(100, line), lines;
    awaited.push_back("crashed");
    for (int32_t tries = 0; tries < kTries && lines != awaited; tries++)
        lines = LinesOfACrash(line);
    EXPECT_EQ(lines, awaited);
}

// The reader never pauses, but the stream holds far more than it reads in a second.
TEST(StreamQueue, WaitsAtTheEndForWhoReadsSlowly)
{
    constexpr size_t kLines = 1200, kInThePipe = 64 << 10, kPart = 4096;
    const std::string line = std::string(99, '.') + "\n";
    const size_t awaited = kLines * line.size() - kInThePipe - kPart;
    size_t heard = 0;
    for (int32_t tries = 0; tries < kTries && heard < awaited; tries++)
        heard = HeardAtTheEnd(kLines, line);
    EXPECT_GE(heard, awaited) << "lines were lost when the process ended";
}

// A signal can interrupt the thread without which the kept text isn't written. The handler's wait for that takes all its time.
TEST(StreamQueue, WritesWhatAHandlerSaysAlsoWhenItsTimeIsOver)
{
    PipeQueue pipe;
    pipe.queue.WriteFromHandler("stopping\n", 0);
    pipe.Write("the end", TextKind::kMustBeRead);
    EXPECT_EQ(pipe.ReadTo("the end"), (std::vector<std::string>{"stopping", "the end"}));
}
