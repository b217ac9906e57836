// A client who passed the greeting, and then sends what looks like requests.
#include "ServerFixture.h"
#include "server/ThisApp.h"
#include <random>

namespace {

// Sends random messages with valid message numbers and checks that the server still answers.
// Request builds a message out of numbers from Word, and AnswersPing waits until the server has
// dealt with it.
class HostileClient : public RemoteServerTest {
protected:
    // Prefers numbers near limits: the app's own ref, the last 16 of 32 bits, both sides of
    // 0x80000000, single bits from 0x100 to 0x08000000, and 0 to 11.
    uint32_t Word()
    {
        switch (m_random() % 8) {
        case 0: return m_random();
        case 1: return m_context->GetThisApp()->GetSelfRef();
        case 2: return 0xFFFFFFFF - m_random() % 16;
        case 3: return 0x7FFFFFF0 + m_random() % 32;
        case 4: return 0x100 << m_random() % 20;
        default: return m_random() % 12;
        }
    }
    std::string Request()
    {
        uint32_t msg;
        do {
            msg = m_random() % kTSMessages;
        } while (!(gMsgProp[msg].flags & kTSToServer) || msg == kTSClientBye);
        std::string body;
        // About one piece in six is 0 to 6 equal bytes instead of a word, so later words may start
        // at odd places.
        for (uint32_t words = m_random() % 24; words; words--)
            body += m_random() % 6 ? Client::Longs({Word()}) : std::string(m_random() % 7, char(m_random()));
        return Client::Message(msg, Word(), body);
    }
    // Until the server has done everything before it, or has closed the connection.
    static bool AnswersPing(Client& client)
    {
        constexpr uint32_t kLast = 0xAB54A98C;
        client.Send(kTSPingSend, kLast);
        TSMessageHeader header{};
        while (!client.Receive(&header, sizeof header)) {
            if (header.msg == kTSPingReturn && header.uniqueID == kLast)
                return true;
            // The body has to be read even if it isn't wanted, or the next header would start
            // inside it.
            std::string body(header.length, 0);
            if (client.Receive(body.data(), int32_t(body.size())))
                return false;
        }
        return false;
    }

    std::mt19937 m_random{20};
};

TEST_F(HostileClient, GetsNothingButErrors)
{
    Client* client = &ConnectAndGreet();
    for (int32_t round = 0; round < 200; round++) {
        std::string requests;
        for (int32_t i = 0; i < 10; i++)
            requests += Request();
        client->SendBytes(requests);
        // Closing the connection is a permitted answer, so the test goes on with a new client.
        if (!AnswersPing(*client)) {
            m_clients.clear();
            client = &ConnectAndGreet();
        }
    }
    EXPECT_TRUE(AnswersPing(ConnectAndGreet()));
}

}  // namespace
