// A client of the server of remote calls, on the thread that is also the server's main loop.
#pragma once
#include "net/NConn.h"
#include "remotecall/Messages.h"
#include <functional>
#include <gtest/gtest.h>
#include <string>

struct TSReply {
    TSMessageHeader header;
    std::string body;
};

// Closed with the object. Whoever makes it says how the main loop runs until something is so.
class TestClient {
public:
    using RunUntil = std::function<void(const std::function<bool()>& done)>;

    TestClient(uint16_t port, RunUntil runUntil) : m_runUntil(std::move(runUntil))
    {
        NCAddr addr{};
        addr.ip = 0x7F000001;
        addr.port = port;
        EXPECT_EQ(Await(NCConnectLow(nullptr, &addr, Done, reinterpret_cast<uint32_t>(this), -1, &m_socket, 0, nullptr, 0)), kNoErr);
    }
    ~TestClient() { NCClose(m_socket); }
    TestClient(const TestClient&) = delete;

    uint32_t Socket() const { return m_socket; }
    void SendBytes(const std::string& bytes)
    {
        auto size = int32_t(bytes.size());
        (void)Await(NCWriteTimed(m_socket, bytes.data(), &size, -1, Done, reinterpret_cast<uint32_t>(this)));
    }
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

    MgErr Receive(void* data, int32_t size)
    {
        return Await(NCReadTimed(m_socket, data, &size, -1, Done, reinterpret_cast<uint32_t>(this), kReadAll));
    }
    TSReply Receive()
    {
        TSReply reply{};
        EXPECT_EQ(Receive(&reply.header, sizeof reply.header), kNoErr);
        reply.body.resize(reply.header.length);
        EXPECT_EQ(Receive(reply.body.data(), int32_t(reply.body.size())), kNoErr);
        return reply;
    }
    bool IsClosed()  // with nothing more to come
    {
        uint8_t byte;
        return Receive(&byte, 1) != kNoErr;
    }

    TSReply Greet(uint32_t version = gJQEditorVersion)
    {
        Send(kTSClientSaysHeaveno, 6, Longs({version, 0}));
        return Receive();
    }

private:
    static void Done(NCEvt* event, uint32_t)
    {
        auto* const client = reinterpret_cast<TestClient*>(event->refcon);
        client->m_result = event->err;
        client->m_done = true;
    }
    MgErr Await(MgErr err)
    {
        if (err != kInProgressErr)
            return err;
        m_runUntil([this] { return std::exchange(m_done, false); });
        return m_result;
    }

    const RunUntil m_runUntil;
    uint32_t m_socket = 0;
    bool m_done = false;
    MgErr m_result = kNoErr;
};
