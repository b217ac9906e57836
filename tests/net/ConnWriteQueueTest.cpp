#include "net/ConnWriteQueue.h"
#include <gtest/gtest.h>
#include <string>

// A text about a subject. A newer text about the same subject replaces the older one, unless both are equal.
class Note final : public ConnWriteQueElm {
public:
    Note(char subject, std::string text) : m_subject(subject), m_text(std::move(text)) { s_live++; }
    ~Note() override { s_live--; }
    int32_t CurrentOpCode() const override { return m_subject; }
    bool ForChannel(uint32_t channel) const override { return s_askedForChannel++, channel == uint32_t(m_subject); }
    uint32_t Channel() const override { return uint32_t(m_subject); }
    uint32_t DuplicateKey() const override { return m_subject == '+' ? 0 : uint32_t(m_subject) / 2 + 1; }
    bool IsDuplicate(const ConnWriteQueElm& newer, bool* replaceOld) const override
    {
        const Note& other = static_cast<const Note&>(newer);
        s_compared++;
        *replaceOld = m_text != other.m_text;
        return m_subject == other.m_subject;
    }
    bool Coalesce(ConnWriteQueElm& next) override
    {
        const Note& other = static_cast<const Note&>(next);
        if (m_subject == '+' && other.m_subject == '+')
            m_text += other.m_text;
        return m_subject == '+' && other.m_subject == '+';
    }
    bool PassesOthers() const override { return s_asked++, m_subject == '!'; }
    std::string Text() const { return m_subject + m_text; }

    static inline int s_live = 0, s_compared = 0, s_asked = 0, s_askedForChannel = 0;

private:
    char m_subject;
    std::string m_text;
};

class ConnWriteQueueTest : public testing::Test {
protected:
    ~ConnWriteQueueTest() override { EXPECT_EQ(Note::s_live, 0); }

    bool Add(char subject, const char* text, ConnWriteQueue::Options options = {true, false})
    {
        bool added = false;
        m_queue->Enqueue(std::make_unique<Note>(subject, text), options, &added);
        return added;
    }
    std::string TakeAll()
    {
        std::string all;
        while (const auto element = m_queue->Dequeue())
            all += static_cast<Note&>(*element).Text() + " ";
        EXPECT_EQ(m_queue->Count(), 0);
        return all;
    }

    std::unique_ptr<ConnWriteQueue> m_queue = std::make_unique<ConnWriteQueue>();
};

TEST_F(ConnWriteQueueTest, LeavesOutWhatOneElementMakesRedundant)
{
    EXPECT_TRUE(Add('a', "1"));
    EXPECT_TRUE(Add('b', "1"));
    EXPECT_FALSE(Add('a', "1"));
    EXPECT_TRUE(Add('b', "2"));  // replaces the last one
    EXPECT_TRUE(Add('c', "1"));
    EXPECT_TRUE(Add('a', "2"));
    EXPECT_EQ(m_queue->Count(), 3);
    EXPECT_TRUE(Add('c', "1", {false, false}));
    EXPECT_EQ(TakeAll(), "b2 c1 a2 c1 ");
}

TEST_F(ConnWriteQueueTest, MergesThoseThatFollowEachOther)
{
    EXPECT_TRUE(Add('+', "1"));
    EXPECT_TRUE(Add('+', "2"));
    EXPECT_EQ(m_queue->Count(), 2);
    EXPECT_TRUE(Add('a', "1"));
    EXPECT_TRUE(Add('+', "3"));
    EXPECT_TRUE(Add('+', "0", {true, true}));  // passes all others
    EXPECT_EQ(TakeAll(), "+012 a1 +3 ");
}

TEST_F(ConnWriteQueueTest, ForgetsAChannelWithItsEnds)
{
    for (const char* subjects : {"a", "aba", "bab", "aab", "baa"}) {
        for (const char* subject = subjects; *subject; subject++)
            Add(*subject, "1", {false, false});
        m_queue->RemoveForChannel('a');
        Add('z', "1");
        const std::string rest = TakeAll();
        EXPECT_EQ(rest.find('a'), rest.npos) << subjects;
        EXPECT_EQ(rest.substr(rest.size() - 3), "z1 ") << subjects;
    }
    Add('a', "1");
    m_queue = nullptr;  // deletes what is left in the queue
}

// Thousands of units may be closed one by one, so each removal may only look at few messages.
TEST_F(ConnWriteQueueTest, AsksFewWhetherTheyAreForAChannel)
{
    constexpr int kMany = 100;
    for (char subject = 1; subject <= kMany; subject++)
        EXPECT_TRUE(Add(subject, "1"));
    Note::s_askedForChannel = 0;
    for (char subject = 1; subject <= kMany; subject++)
        m_queue->RemoveForChannel(uint32_t(subject));
    EXPECT_EQ(m_queue->Count(), 0);
    EXPECT_LE(Note::s_askedForChannel, 3 * kMany);
}

// Programs add messages while a peer reads nothing, so each new one may only be compared with few others.
TEST_F(ConnWriteQueueTest, ComparesANewOneWithFew)
{
    constexpr int kMany = 100;
    Note::s_compared = 0;
    for (char subject = 1; subject <= kMany; subject++)
        EXPECT_TRUE(subject == '+' || Add(subject, "1"));
    for (char subject = 1; subject <= kMany; subject++)
        EXPECT_FALSE(subject != '+' && Add(subject, "1"));
    EXPECT_LE(Note::s_compared, 3 * kMany);
    (void)TakeAll();
}

// While a peer accepts only messages that may pass others, the queue must not search all waiting messages each time.
TEST_F(ConnWriteQueueTest, FindsThoseThatPassOthersAtOnce)
{
    const auto takePassing = [this] {
        const auto element = m_queue->Dequeue(true);
        return element ? static_cast<Note&>(*element).Text() : "none";
    };
    for (const char* text : {"1", "2", "3"}) {
        Add('a', text, {false, false});
        Add('!', text, {false, false});
    }
    Add('!', "0", {false, true});
    Note::s_asked = 0;
    EXPECT_EQ(takePassing(), "!0");
    EXPECT_EQ(takePassing(), "!1");
    EXPECT_EQ(TakeAll(), "a1 a2 !2 a3 !3 ");
    Add('a', "4");
    EXPECT_EQ(takePassing(), "none");
    EXPECT_EQ(Note::s_asked, 1);
    EXPECT_EQ(TakeAll(), "a4 ");
}
