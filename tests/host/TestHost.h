// A development host that the test controls, connected over a socket.
#pragma once
#include "../net/SocketClient.h"
#include "host/connection/RTEstablish.h"
#include <algorithm>
#include <stdexcept>
#include <string>

// Numbers its own commands and takes messages off the socket one at a time, in the order in which
// the engine sends them. A failed handshake is recorded as a failed expectation and the test runs
// on, while a failure in SendCommand or ReceiveMessage throws.
class TestHost : public SocketClient {
public:
    using SocketClient::SocketClient;

    // Returns the result from the engine's answer.
    uint32_t Establish(uint32_t verifier = kRTVerifier, uint32_t version = kRTProtocolVersion)
    {
        RTEstablishHeader header{};
        header.verifier = verifier;
        header.protocolVersion = version;
        EXPECT_EQ(Send(&header, sizeof header), kNoErr);
        return ReceiveAnswer().result;
    }
    RTEstablishHeader ReceiveAnswer()
    {
        RTEstablishHeader answer{};
        EXPECT_EQ(Receive(&answer, sizeof answer), kNoErr);
        return answer;
    }

    struct Message {
        RTCommandHeader header;
        std::string tail;
    };
    void SendCommand(int32_t opCode, const std::string& tail = "", uint32_t targetChannel = 0, std::initializer_list<uint32_t> args = {},
                     uint32_t hostChannel = 0)
    {
        RTCommandHeader header{};
        // Counted up before sending, so the first command has number 1, and Sequence() gives the
        // number that an answer to it carries in `answers`.
        header.sequence = ++m_sequence;
        header.opCode = RTOpCode(opCode);
        header.targetChannel = targetChannel;
        header.hostChannel = hostChannel;
        // The list must not be longer than header.args. Words that it leaves out stay 0.
        std::copy(args.begin(), args.end(), header.args);
        header.tailLength = uint32_t(tail.size());
        const std::string bytes = std::string(reinterpret_cast<char*>(&header), sizeof header) + tail;
        ThrowIf(Send(bytes.data(), int32_t(bytes.size())));
    }
    Message ReceiveMessage()
    {
        Message message{};
        ThrowIf(Receive(&message.header, sizeof message.header));
        // The length of the tail is only known from the header, so the header has to be read whole
        // first.
        message.tail.resize(message.header.tailLength);
        ThrowIf(Receive(message.tail.data(), int32_t(message.tail.size())));
        return message;
    }
    uint32_t Sequence() const { return m_sequence; }  // of the last command that was sent

private:
    static void ThrowIf(MgErr err)
    {
        if (err)
            throw std::runtime_error("the engine has gone, err=" + std::to_string(err));  // otherwise the test would wait for ever
    }
    uint32_t m_sequence = 0;
};
