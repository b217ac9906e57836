// A client of the server of remote calls, on the thread that is also the server's main loop.
#pragma once
#include "../net/SocketClient.h"
#include "remotecall/Messages.h"
#include <string>

struct TSReply {
    TSMessageHeader header;
    std::string body;
};

class TestClient : public SocketClient {
public:
    using SocketClient::Receive;
    using SocketClient::SocketClient;

    // Fails only if memory is short: then nothing was sent, and the test would wait for an answer for ever. The server may have disconnected.
    void SendBytes(const std::string& bytes) { EXPECT_NE(SocketClient::Send(bytes.data(), int32_t(bytes.size())), kMemErr); }
    static std::string Message(uint32_t msg, uint32_t uniqueID, const std::string& body = "", MgErr err = kNoErr)
    {
        return Longs({uint32_t(err), msg, uniqueID, uint32_t(body.size())}) + body;
    }
    static std::string Longs(std::initializer_list<uint32_t> values)
    {
        std::string bytes;
        for (const uint32_t value : values)
            for (int32_t shift = 24; shift >= 0; shift -= 8)
                bytes += char(value >> shift);
        return bytes;
    }
    void Send(uint32_t msg, uint32_t uniqueID, const std::string& body = "", MgErr err = kNoErr) { SendBytes(Message(msg, uniqueID, body, err)); }

    TSReply Receive()
    {
        TSReply reply{};
        EXPECT_EQ(Receive(&reply.header, sizeof reply.header), kNoErr);
        reply.body.resize(reply.header.length);
        EXPECT_EQ(Receive(reply.body.data(), int32_t(reply.body.size())), kNoErr);
        return reply;
    }
    bool IsClosed()  // returns whether the server has closed the connection without sending more
    {
        uint8_t byte;
        return Receive(&byte, 1) != kNoErr;
    }

    TSReply Greet(uint32_t version = gJQEditorVersion)
    {
        Send(kTSClientSaysHeaveno, 6, Longs({version, 0}));
        return Receive();
    }
};
