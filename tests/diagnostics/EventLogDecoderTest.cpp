/*
 * Checks how EventLogDecoder turns the bytes of a recorded log into trace entries with a time, a
 * thread number and data. Log puts the bytes together event by event, and Decode calls Next until
 * there are no more entries and writes them as one text to compare. Thread numbers follow the
 * table of tasks at the beginning of the log, so a useful log starts with Tasks. Other tests cut
 * logs off or damage them, where decoding still has to come to an end.
 */
#include "diagnostics/EventLogDecoder.h"
#include "core/ByteOrder.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

constexpr uint32_t kMain = 100, kOther = 200;

// Builds a log as the recorder writes it: each event is a 16-bit id, followed by words, texts or bytes.
class Log {
public:
    Log& Event(uint16_t id, std::initializer_list<uint32_t> words = {}, const std::string& rest = "")
    {
        // Ids and words are stored with the highest byte first.
        m_bytes.insert(m_bytes.end(), {uint8_t(id >> 8), uint8_t(id)});
        for (uint32_t word : words) {
            // Makes room before taking the address, because resizing can move the bytes.
            m_bytes.resize(m_bytes.size() + 4);
            WriteBE32(&m_bytes[m_bytes.size() - 4], word);
        }
        m_bytes.insert(m_bytes.end(), rest.begin(), rest.end());
        return *this;
    }
    // Adds the table of tasks that begins every log.
    Log& Tasks()
    {
        Event(4, {0});
        // The fourth word is the task's id, and the last is the length of the name that follows
        // without a closing zero.
        for (auto& [id, name] : {std::pair(kMain, "tMain"), std::pair(kOther, "tOther")})
            Event(3, {0, 100, 0, id, 0, 0, uint32_t(strlen(name))}, name);
        return *this;
    }
    std::vector<uint8_t> Bytes(size_t zeros = 100) const
    {
        std::vector<uint8_t> bytes = m_bytes;
        // Zeros after the last event read as event 0, which the decoder reports as an unexpected
        // end.
        bytes.resize(bytes.size() + zeros);
        return bytes;
    }

private:
    std::vector<uint8_t> m_bytes;
};

// Returns the events as "time thread event(data...)", one after the other.
std::string Decode(const std::vector<uint8_t>& log, uint32_t highWord = 0)
{
    EventLogDecoder decoder(log, highWord);
    std::string text;
    char number[64];
    while (std::optional<TraceEntry> entry = decoder.Next()) {
        // The mask removes the top bit of the id, so 0x80000014 is written as 14.
        snprintf(number, sizeof number, "%s%llx %d %x(", text.empty() ? "" : " ", (unsigned long long)entry->time, entry->threadIndex,
                 entry->eventId & 0x7FFFFFFF);
        text += number;
        for (uint32_t word : entry->data)
            text += (text.back() == '(' ? "" : ",") + std::to_string(int32_t(word));
        text += ")";
    }
    return text;
}

// In the table, tMain has number 0, tOther 1, and the idle task 2.
TEST(EventLogDecoder, TellsWhatTasksDo)
{
    DebugLines lines;
    // "1 1 6()" is a switch to thread 1 at time 1. New tasks and interrupts get the next free
    // number, here 3. In the event of the engine, the six bytes "ABCDEF" become the words
    // 0x41424344 and 0x45460000: highest byte first, with zeros to fill the last one. An event
    // with task 0 belongs to the running thread.
    static const struct {
        const char* name;
        Log log;
        const char* entries;
    } kCases[] = {
        {"a switch", Log().Event(52, {1, kOther, 100}), "1 1 6()"},
        {"a switch to nothing", Log().Event(54, {1, kOther, 254}).Event(56, {2}), "1 2 6() 2 2 6()"},
        {"sleeping and waking", Log().Event(52, {1, kMain, 90}).Event(10002, {2, 0}).Event(52, {3, kOther, 100}).Event(52, {4, kMain, 90}),
         "1 0 6() 2 0 506() 3 1 6() 4 0 6() 4 0 508()"},
        {"a task that comes and goes", Log().Event(52, {1, kMain, 90}).Event(3, {0, 6, 0, 300, 0, 0, 3}, "new")
             .Event(10000, {2, 0, 0, 0, 6, 300}).Event(10001, {3, 0, 300}), "1 0 6() 2 0 8(3,-1,15) 3 0 a(3,1,-1)"},
        {"a priority", Log().Event(10003, {1, 255, 200, kOther}), "1 2 c(1,-15,-2)"},
        {"semaphores", Log().Event(10012, {1, 0, 0, 0}).Event(10015, {2, 0, 0, 0}).Event(10043, {3, kOther}).Event(10044, {4, 0, kMain}),
         "1 2 500() 2 2 502() 3 1 500() 4 0 502()"},
        {"an interrupt", Log().Event(52, {1, kOther, 90}).Event(3, {0, 0, 0, 8, 0, 0, 4}, "isr1").Event(110, {2}).Event(10015, {3, 0, 0, 0})
             .Event(101, {4}), "1 1 6() 2 3 6() 3 3 502() 4 1 6()"},
        {"an event of the engine", Log().Event(40007, {1, kMain, 6}, "ABCDEF"), "1 0 7(1094861636,1162215424)"},
        {"an event of the running task", Log().Event(52, {1, kOther, 90}).Event(40007, {2, 0, 0}), "1 1 6() 2 1 7()"},
        {"events that aren't shown", Log().Event(48).Event(57, {0}).Event(10067, {0, 0, 0}, "12").Event(10200, {0, 0, 0, 0, 0, 0, 0, 4})
             .Event(10082, {0, 3}, "abc" + std::string("\0\0\0\0\0\0\0\0\0\0\0\2xy", 14)).Event(52, {1, kMain, 90}), "1 0 6()"},
    };
    for (auto& c : kCases) {
        // The events follow the table without zeros between them, and event 40004 closes each
        // case. If the decoder took a wrong length for an event, even one that isn't shown, it
        // would miss the final "9 0 4()". The copy is needed because Event changes its object.
        std::vector<uint8_t> log = Log().Tasks().Bytes(0), events = Log(c.log).Event(40004, {9, kMain, 0}).Bytes();
        log.insert(log.end(), events.begin(), events.end());
        EXPECT_EQ(Decode(log), std::string(c.entries) + " 9 0 4()") << c.name;
        EXPECT_TRUE(lines.Take().empty()) << c.name;
    }
    // Each event 2 adds one to the upper half of the time: it starts at 1, is 3 after two of them,
    // and gives 0x300000009.
    EXPECT_EQ(Decode(Log().Tasks().Event(2, {0}).Event(2, {0}).Event(40004, {9, kMain, 0}).Bytes(), 1), "300000009 0 4()");
}

TEST(EventLogDecoder, EndsWithTheThreadsWhenTheLogBreaksOff)
{
    DebugLines lines;
    static const struct {
        uint16_t id;
        const char* report;
    } kCases[] = {{0, "Tracetool Parser: Unexpected end of tracetool log encountered."},
                  {7, "Tracetool parser: Assumption violated about control events."},
                  {9999, "Tracetool log parser: Unknown event ID 0x0000270f.  Stopping trace."}};
    for (auto& c : kCases) {
        Log log;
        // The switch at time 6 lies behind the break and must not appear. The list of threads and
        // the closing entry keep time 5, the last one known.
        log.Tasks().Event(52, {5, kOther, 90}).Event(c.id).Event(52, {6, kMain, 90});
        std::string entries = Decode(log.Bytes(), 1);
        EXPECT_EQ(entries.substr(0, 30), "100000005 1 6() 100000005 1 14") << c.id;
        // The search skips the final parenthesis and finds the one before it, which leaves the
        // last entry alone.
        EXPECT_EQ(entries.substr(entries.rfind(')', entries.size() - 2) + 1), " 100000005 1 3()") << c.id;
        EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, c.report}}));
    }
}

TEST(EventLogDecoder, ListsTheThreadsWithTheirNamesInGroups)
{
    DebugLines lines;
    Log log;
    // The third word counts the bytes that follow: 13 is four for the id, four for the length and
    // five for "abcde". Task 77 isn't in the table, so its name gives the warning, and "old"
    // doesn't replace the name that tMain already got.
    log.Tasks().Event(40014, {1, kOther, 13, kMain, 5}, "abcde").Event(40014, {1, 0, 9, 77, 1}, "x").Event(40020, {2, kMain, 3}, "old");
    EventLogDecoder decoder(log.Bytes(), 0);
    std::optional<TraceEntry> entry = decoder.Next();
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->eventId, 0x80000014);
    // After the length 5, the name is packed with its first letter in the lowest byte: 'a' is
    // 0x61, at the end of 0x64636261.
    const std::vector<uint32_t> kFirst = {0, 0, 5, 0x64636261, 0x00000065};
    EXPECT_EQ(std::vector<uint32_t>(entry->data.begin(), entry->data.begin() + 5), kFirst);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Cannot rename a thread that is not already in gTaskList"}}));
}

// Whatever a log contains, decoding ends, and reads nothing beyond the log.
TEST(EventLogDecoder, SurvivesBrokenLogs)
{
    DebugLines lines;
    Log whole;
    whole.Tasks().Event(52, {1, kOther, 100}).Event(40007, {1, kMain, 6}, "ABCDEF").Event(40014, {1, kOther, 13, kMain, 5}, "abcde");
    // No zeros here, so that the vector ends exactly with the last event.
    std::vector<uint8_t> bytes = whole.Bytes(0);
    for (size_t length = 0; length < bytes.size(); length++)
        Decode({bytes.begin(), bytes.begin() + length});
    for (size_t i = 0; i < bytes.size(); i++) {
        // Changes one byte at a time, which also spoils ids and lengths. The results aren't
        // compared; decoding only has to come to an end.
        std::vector<uint8_t> broken = bytes;
        broken[i] = 0xFF;
        Decode(broken);
    }
    // The event claims 4 GB of data but has a single byte, so it gives no entry.
    EXPECT_EQ(Decode(Log().Event(40007, {1, kMain, 0xFFFFFFFF}, "x").Bytes(0)), "");
}

TEST(VxPriorityToTracePriority, HasSixSteps)
{
    // The numbers are the ends of each range: 255 alone, 254 to 110, 109 to 100, 99 to 90, 89 to
    // 7, and 6 to 0. A lower priority number means a more urgent task and gives a higher step.
    static constexpr int32_t kCases[][2] = {{255, -15}, {254, -2}, {200, -2}, {110, -2}, {109, 0}, {100, 0},
                                            {99, 1},    {90, 1},   {89, 2},   {7, 2},    {6, 15},  {0, 15}};
    for (auto& [priority, step] : kCases)
        EXPECT_EQ(VxPriorityToTracePriority(priority), step) << priority;
}

}  // namespace
