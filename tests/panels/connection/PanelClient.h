// A panel client that the test controls, connected over a socket. It runs on the thread that is also the engine's main loop.
#pragma once
#include "../../net/SocketClient.h"
#include "core/JQExcept.h"
#include "panels/connection/FPMsgInfo.h"

class PanelClient : public SocketClient {
public:
    using SocketClient::SocketClient;

    struct Message {
        FPHeader header;
        std::string data;
    };
    void Say(int32_t opCode, const std::string& data = "", std::array<uint32_t, 7> args = {}, uint32_t answers = 0)
    {
        SayOf(0, opCode, data, args, answers);
    }
    void SayOf(uint32_t unit, int32_t opCode, const std::string& data = "", std::array<uint32_t, 7> args = {}, uint32_t answers = 0)
    {
        const FPHeader header{unit, m_sequence++, FPOpCode(opCode), answers, kNoErr, args, uint32_t(data.size())};
        SendBytes(std::string(reinterpret_cast<const char*>(&header), sizeof header) + data);
    }
    void SendBytes(const std::string& bytes) { OrThrow(Send(bytes.data(), int32_t(bytes.size()))); }
    Message Hear()
    {
        Message message{};
        OrThrow(Receive(&message.header, sizeof message.header));  // otherwise a test that waits for a certain message would wait for ever
        message.data.resize(message.header.length);
        OrThrow(Receive(message.data.data(), int32_t(message.data.size())));
        return message;
    }
    // Returns the next message about units, and acknowledges messages as the engine expects it.
    Message HearOfUnits()
    {
        while (true) {
            const Message message = Hear();
            if (message.header.sequence % 5 == 0 && message.header.sequence)
                Say(kFPAck, "", {}, message.header.sequence);
            if (message.header.opCode != kFPAck && message.header.opCode != kFPKeepAlive)
                return message;
        }
    }
    bool IsClosed()
    {
        uint8_t byte;
        return Receive(&byte, 1) == kConnClosedErr;
    }
    // Returns the error from the answer.
    MgErr AskIn(uint32_t protocol = 17, uint32_t version = 0x10008000)
    {
        Say(kFPConnectRequest, "\4Anna", {version, 0, protocol});
        const Message reply = Hear();
        EXPECT_EQ(reply.header.opCode, kFPConnectReply);
        EXPECT_EQ(reply.header.answers, m_sequence - 1);
        return reply.header.error;
    }

private:
    uint32_t m_sequence = 0;
};
