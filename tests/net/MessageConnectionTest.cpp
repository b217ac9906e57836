// A small protocol for these tests: each message has a letter, the number of the message that it acknowledges, and a text.
#include "net/MessageConnection.h"
#include "context/ContextTesting.h"
#include "net/NetFixture.h"
#include "net/SocketClient.h"
#include "platform/Clock.h"
#include "support/EngineThread.h"

namespace {

// Travels as raw bytes in both directions: 1 + 1 + 2 + 4 = 8 bytes without gaps. The size counts
// the text only, not this header.
struct LetterHeader {
    char letter;
    uint8_t acknowledges;
    // Fills what would otherwise be padding, so that each byte sent has a defined value.
    uint16_t zero;
    uint32_t size;
};

struct Letter final : ConnWriteQueElm {
    Letter(char kind, const std::string& text, uint8_t acknowledges = 0) : letter(kind), packet(Bytes(kind, text, acknowledges)) {}
    int32_t CurrentOpCode() const override { return letter; }
    static std::string Bytes(char kind, const std::string& text, uint8_t acknowledges = 0)
    {
        const LetterHeader header{kind, acknowledges, 0, uint32_t(text.size())};
        return std::string(reinterpret_cast<const char*>(&header), sizeof header) + text;
    }

    // Only letters of kind n are subject to TakesAll; the others may overtake those that are held
    // back.
    bool PassesOthers() const override { return letter != 'n'; }
    uint32_t PacketSize() const override { return uint32_t(packet.size()); }

    const char letter;
    // PacketOf hands out a view of these bytes, so they must stay unchanged as long as the message
    // is being sent.
    const std::string packet;
};

enum Place { kNowhere, kAtHeader, kAtMessage, kAtPacket, kAtSent, kAtRead, kPlaces };

// The base class reads a header into m_header, asks BodySize how much follows, and passes the body
// to HandleMessage. Answers go out through Say, and the base asks PacketOf for their bytes and
// reports them to HasSent. MayEnd can end the connection or throw at each of these places.
class LetterConnection final : public MessageConnection {
public:
    explicit LetterConnection(uint32_t socket) : MessageConnection(NCAddr{}) { OpenWith(socket), s_live++; }
    ~LetterConnection() override { s_live--; }

    MgErr Say(char letter, const std::string& text = "", uint8_t acknowledges = 0)
    {
        return Send(std::make_unique<Letter>(letter, text, acknowledges));
    }
    bool IsThere() const { return IsOpen(); }
    void Finish() { End(kArgErr); }

    MgErr ReceivedError() const override { return kNoErr; }
    bool IsServer() const override { return true; }

    Place endsAt = kNowhere;
    bool lacksMemory = false;  // whether memory is short at that place
    std::string heard, answer;
    std::function<void()> untilAnswered;
    // One entry for each call of End, so the tests can see that a connection ends exactly once and
    // why.
    std::vector<MgErr> ends;
    uint32_t takesMs = 0;         // for each message
    static inline std::atomic<int32_t> s_live = 0;

private:
    std::span<uint8_t> HeaderPlace() override { return {reinterpret_cast<uint8_t*>(&m_header), sizeof m_header}; }
    uint32_t BodySize() override { return MayEnd(kAtHeader), m_header.size; }
    // 100 MiB, or 104857600 bytes. A body of one byte more is refused and skipped, but the
    // connection goes on.
    uint32_t LongestBody() const override { return 100 << 20; }
    void RefuseBody() override { (void)Say('r'); }
    bool HandleMessage(UHandle body) override
    {
        MayEnd(kAtMessage);
        AdvanceClock(takesMs);
        // A copy is needed, because the Listen call below lets the next message overwrite m_header
        // while this one is still being handled.
        const LetterHeader header = m_header;
        // The highest number counts, so a message that acknowledges nothing, with 0, takes nothing
        // back.
        m_acknowledged = std::max(m_acknowledged, header.acknowledges);
        if (header.letter == '?') {  // sends a question in return, and reads on while it waits for the answer
            (void)Say('?');
            Listen();
            untilAnswered();
        }
        // Keeps at most 8 letters of each text, so a long message doesn't swell the record. The
        // body is used only now, after a possible nested loop, and must still be intact.
        if (body)
            heard += std::string(reinterpret_cast<char*>(*body), std::min(header.size, 8u));
        // Kind l arranges the further reading itself and returns false, the other kinds return
        // true. Kind a is an answer and gets none in return.
        if (header.letter == 'l')
            ListenLater();
        else if (header.letter != 'a')
            (void)Say('a', answer);
        return header.letter != 'l';
    }
    std::span<const uint8_t> PacketOf(ConnWriteQueElm& message) override
    {
        MayEnd(kAtPacket);
        const std::string& packet = static_cast<Letter&>(message).packet;
        return {reinterpret_cast<const uint8_t*>(packet.data()), packet.size()};
    }
    // At most two letters of kind n may be out without acknowledgement: with none acknowledged the
    // third waits, with 1 acknowledged it goes and the fourth waits.
    bool TakesAll() const override { return m_sent < m_acknowledged + 2; }
    void HasSent(const ConnWriteQueElm& message) override { m_sent += message.CurrentOpCode() == 'n', MayEnd(kAtSent); }
    void HasRead() override { MayEnd(kAtRead); }
    void End(MgErr why) override
    {
        ends.push_back(why);
        (void)CloseSocket();
    }
    void MayEnd(Place place)
    {
        // Once the connection is closed, the later places do nothing, so End isn't called twice.
        if (endsAt != place || !IsOpen())
            return;
        // The base class has to catch this and end the connection with kMemErr.
        if (lacksMemory)
            throw std::bad_alloc();
        End(kArgErr);
    }

    LetterHeader m_header{};
    uint8_t m_acknowledged = 0;
    int32_t m_sent = 0;
};

class MessageConnections : public NetTest {
protected:
    ~MessageConnections() override
    {
        // The peer goes first, then the connection is closed and the test's reference dropped. The
        // turn of the loop after that lets pending calls finish, and only then may the count of
        // live connections be 0.
        m_peer.reset();
        if (m_connection && m_connection->IsThere())
            m_connection->Finish();
        m_connection = nullptr;
        RunLoop();
        EXPECT_EQ(LetterConnection::s_live, 0) << "a closed connection is still in memory";
    }

    void RunLoop()
    {
        ProcessThreadOccurrences();
        m_main.RunPosted();
        MessageConnection::ServeCalls();
    }
    void RunUntil(const std::function<bool()>& done)
    {
        while (!done()) {
            RunLoop();
            // Sleeps only if no call is waiting, so that pending work goes on without delay.
            if (!MessageConnection::AnyCalls())
                ThSleep(1);
        }
    }
    LetterConnection& Connect()
    {
        const uint32_t listener = Listen();
        // The client runs the main loop while it waits. Both ends share this thread, so a wait
        // that merely blocked would never see an answer.
        m_peer = std::make_unique<SocketClient>(m_port, [this](const auto& done) { RunUntil(done); });
        m_connection = std::make_shared<LetterConnection>(Accept(listener));
        NCClose(listener);
        m_connection->untilAnswered = [this] { RunUntil([this] { return m_connection->heard.ends_with("answer"); }); };
        m_connection->Listen();
        return *m_connection;
    }
    void Write(const std::string& bytes) { EXPECT_EQ(m_peer->Send(bytes.data(), int32_t(bytes.size())), kNoErr); }
    void Write(char letter, const std::string& text = "", uint8_t acknowledges = 0) { Write(Letter::Bytes(letter, text, acknowledges)); }
    char Read()  // returns 0 when the connection has ended
    {
        LetterHeader header{};
        if (m_peer->Receive(&header, sizeof header))
            return 0;
        // The text is read even though it is dropped, otherwise the next Read would take it for a
        // header.
        std::string text(header.size, 0);
        EXPECT_EQ(m_peer->Receive(text.data(), int32_t(text.size())), kNoErr);
        return header.letter;
    }

    Provided<IJQMain, TestMain> m_main;
    std::unique_ptr<SocketClient> m_peer;
    std::shared_ptr<LetterConnection> m_connection;
};

TEST_F(MessageConnections, HandleManyMessagesInTheirOrder)
{
    Connect();
    std::string sent, heard;
    for (char text = 'A'; text <= 'Z'; text++)
        for (const char kind : {'m', 'l', 'a', 'm'}) {
            sent += Letter::Bytes(kind, std::string(1, text));
            heard += text;
        }
    Write(sent);
    Write('m', std::string(300000, 'x'));
    // Of the four messages for each letter only the two of kind m are answered: 26 * 2 = 52, and
    // the long message makes 53.
    for (int32_t answers = 0; answers < 53; answers++)
        ASSERT_EQ(Read(), 'a');
    EXPECT_EQ(m_connection->heard, heard + "xxxxxxxx");
}

TEST_F(MessageConnections, LetACommandReadOnAndKeepItsBody)
{
    Connect();
    // Both messages go out at once, so the answer is there while the command still waits in its
    // handler. The answer is recorded first, and the command's own text after it.
    Write(Letter::Bytes('?', "command") + Letter::Bytes('a', "answer"));
    EXPECT_EQ(Read(), '?');
    EXPECT_EQ(Read(), 'a');
    EXPECT_EQ(m_connection->heard, "answercommand");
}

TEST_F(MessageConnections, HoldBackWhatMayNotGoYet)
{
    LetterConnection& connection = Connect();
    for (const char letter : {'n', 'n', 'n', 'n', 'b'})
        EXPECT_EQ(connection.Say(letter), kNoErr);
    // Two n go out and use up the allowance, then b overtakes the two that are left. Each
    // acknowledgement below releases one of them.
    for (const char letter : {'n', 'n', 'b'})
        EXPECT_EQ(Read(), letter);
    Write('a', "", 1);
    EXPECT_EQ(Read(), 'n');
    Write('a', "", 2);
    EXPECT_EQ(Read(), 'n');
}

TEST_F(MessageConnections, MayEndAnywhere)
{
    for (const Place place : {kAtHeader, kAtMessage, kAtPacket, kAtSent, kAtRead}) {
        Connect().endsAt = place;
        Write('m', "text");
        // Reads until the peer sees the end. At the later places an answer may still arrive before
        // that.
        while (Read()) {}
        EXPECT_EQ(m_connection->ends, std::vector<MgErr>{kArgErr}) << place;
        EXPECT_EQ(m_connection->Say('m'), kConnClosedErr);
        Connect().endsAt = place;
        m_connection->lacksMemory = true;
        Write('m', "text");
        while (Read()) {}
        EXPECT_EQ(m_connection->ends, std::vector<MgErr>{kMemErr}) << place;
    }
    Connect().EndSoon(kMemErr);
    EXPECT_EQ(Read(), 0);
    EXPECT_EQ(m_connection->ends, std::vector<MgErr>{kMemErr});
    Connect();
    // The header takes 8 of the 10 bytes, so only 2 of the 4 letters arrive before the peer goes.
    // The incomplete message ends the connection with kConnClosedErr.
    Write(Letter::Bytes('m', "half").substr(0, 10));
    m_peer.reset();
    RunUntil([&] { return !m_connection->IsThere(); });
    EXPECT_EQ(m_connection->ends, std::vector<MgErr>{kConnClosedErr});
}

TEST_F(MessageConnections, GiveMemoryOnlyForWhatHasCome)
{
    Connect();
    static size_t largest;
    largest = 0;
    // Refuses nothing and only records the largest request. The variable is static because a
    // lambda that captures can't become a plain function pointer.
    gAllocRefuseProc = [](size_t size) { return largest = std::max(largest, size), false; };
    // Announces 99 MiB, which is below the limit and so accepted, but sends 3 bytes. Memory must
    // grow with what arrives, not with what is promised.
    const LetterHeader header{'m', 0, 0, 99 << 20};
    Write(std::string(reinterpret_cast<const char*>(&header), sizeof header) + "abc");
    for (int32_t turn = 0; turn < 20; turn++)
        RunLoop();
    gAllocRefuseProc = nullptr;
    EXPECT_LT(largest, 1u << 20);
}

TEST_F(MessageConnections, SkipABodyThatIsTooLong)
{
    constexpr uint32_t kTooLong = (100 << 20) + 1;
    Connect();
    const LetterHeader header{'m', 0, 0, kTooLong};
    Write(std::string(reinterpret_cast<const char*>(&header), sizeof header));
    EXPECT_EQ(Read(), 'r');
    const std::string part(1 << 20, 'x');
    for (int32_t i = 0; i < 100; i++)
        Write(part);
    // The 100 parts of 1 MiB and this x make up exactly the refused length, so the next byte
    // starts a new header. One byte more or less skipped would garble the message.
    Write("x" + Letter::Bytes('m', "next"));
    EXPECT_EQ(Read(), 'a');
    EXPECT_EQ(m_connection->heard, "next");
}

TEST_F(MessageConnections, DontListenToWhoReadsNothing)
{
    LetterConnection& connection = Connect();
    SetBuffer(connection.Socket(), SocketOption::kSendBuffer);
    SetBuffer(m_peer->Socket(), SocketOption::kReceiveBuffer);
    // This long message blocks the way while the peer reads nothing, so the answers to the
    // questions below pile up in the queue.
    EXPECT_EQ(connection.Say('m', std::string(1 << 17, 'x')), kNoErr);
    constexpr int32_t kMessages = 400;
    std::string sent;
    for (int32_t i = 0; i < kMessages; i++)
        sent += Letter::Bytes('m', ".");
    Write(sent);
    for (int32_t turn = 0; turn < 200; turn++)
        RunLoop();
    // Without a bound, the answers to all 400 questions could wait here. The reads below show that
    // the questions held back are answered later and none is lost.
    EXPECT_LE(connection.Queue().Count(), 257);
    EXPECT_EQ(Read(), 'm');
    for (int32_t i = 0; i < kMessages; i++)
        ASSERT_EQ(Read(), 'a');
}

// A few large answers fill the memory as well as many small ones do, so the engine has to stop reading further questions.
TEST_F(MessageConnections, TakeNoFurtherQuestionsWhileLargeAnswersWait)
{
    constexpr size_t kAnswer = 20 << 20, kMessages = 10;
    Connect().answer.assign(kAnswer, 'x');
    std::string sent;
    for (size_t i = 0; i < kMessages; i++)
        sent += Letter::Bytes('m', ".");
    Write(sent);
    for (int32_t turn = 0; turn < 50; turn++)
        RunLoop();
    // Each question adds one letter to heard, so its size is the number of messages handled. If
    // all were, 200 MiB of answers would be waiting.
    EXPECT_LT(m_connection->heard.size(), kMessages);
    for (size_t i = 0; i < kMessages; i++)
        ASSERT_EQ(Read(), 'a');
    EXPECT_EQ(m_connection->heard.size(), kMessages);
}

// A client that sends many slow requests must not keep the main loop from serving others.
TEST_F(MessageConnections, TakeTurnsWhenTheirMessagesTakeLong)
{
    constexpr size_t kMessages = 10, kOfATurn = 2;  // messages that were sent, and the most that one turn may handle
    Connect().takesMs = 100;
    std::string sent;
    for (size_t i = 0; i < kMessages; i++)
        sent += Letter::Bytes('m', ".");
    Write(sent);
    // Compares the count before and after each single turn: after 2 messages it may be 4 at most.
    for (size_t before = 0; m_connection->heard.size() < kMessages; before = m_connection->heard.size()) {
        RunLoop();
        ASSERT_LE(m_connection->heard.size(), before + kOfATurn);
    }
}

// The answers find no reader any more, but the work may be what the peer wanted.
TEST_F(MessageConnections, HandleAllThatWasSentByWhoHasGone)
{
    constexpr size_t kMessages = 50;
    Connect();
    std::string sent;
    for (size_t i = 0; i < kMessages; i++)
        sent += Letter::Bytes('m', ".");
    Write(sent);
    // The peer leaves without reading an answer, so the engine must go on reading what was sent
    // although its answers may fail.
    m_peer.reset();
    RunUntil([&] { return !m_connection->IsThere(); });
    EXPECT_EQ(m_connection->heard.size(), kMessages);
}

TEST_F(MessageConnections, AnyThreadSendsWhilePeersComeAndGo)
{
    std::mutex lock;
    std::shared_ptr<LetterConnection> current;
    std::atomic<bool> isOver = false;
    const auto send = [&] {
        while (!isOver) {
            // This reference keeps the connection alive during Say, even if the main thread closes
            // or replaces it meanwhile. The lock covers only the copy, so a slow send holds up
            // nobody.
            std::shared_ptr<LetterConnection> held;
            {
                const std::lock_guard holder(lock);
                held = current;
            }
            if (held)
                (void)held->Say('t', "from a thread");
            ThSleep(1);
        }
    };
    {
        EngineThread threads[] = {EngineThread(send), EngineThread(send), EngineThread(send)};
        for (int32_t peers = 0; peers < 10; peers++) {
            Connect();
            {
                const std::lock_guard holder(lock);
                current = m_connection;
            }
            // The peer sends nothing, so only letters from the three threads can arrive. They come
            // whole, even though the threads send at the same time.
            for (int32_t i = 0; i < 20; i++)
                ASSERT_EQ(Read(), 't');
            m_peer.reset();
            RunUntil([&] { return !m_connection->IsThere(); });
        }
        // Must be set while the threads still exist, since it is the only thing that ends their
        // loops.
        isOver = true;
    }
    current = nullptr;
}

}  // namespace
