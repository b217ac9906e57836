// Plays another engine, which the real one calls. It runs on a thread of its own, and knows only what it is sent.
#pragma once
#include "net/JQSocket.h"
#include "remotecall/Messages.h"
#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

class PlayedEngine {
public:
    struct Message {
        TSMessageHeader header;
        std::string body;
        int32_t client = 0;  // the number of the connection by which it came
    };
    using Messages = std::vector<Message>;
    // Returns the answers to a message other than a greeting. The units of this engine have the number 0x77.
    using Behaviour = std::function<Messages(const Message& asked)>;
    static constexpr uint32_t kUnit = 0x77;

    // Serves the first clients, each until it says goodbye or disconnects.
    explicit PlayedEngine(Behaviour behaviour, uint32_t version = gJQEditorVersion, int32_t clients = 1)
        : m_behaviour(std::move(behaviour)), m_version(version)
    {
        SocketAddress address{0x7F000001, 0};
        EXPECT_EQ(SocketBind(m_listener.GetFd(), address) | SocketListen(m_listener.GetFd(), 1) | SocketGetAddress(m_listener.GetFd(), &address), 0);
        m_port = address.port;
        for (int32_t i = 0; i < clients; i++)
            m_threads.emplace_back([=, this] { Serve(); });
    }
    ~PlayedEngine()
    {
        if (m_threads.size() > 1)
            (void)SocketStopListening(m_listener.GetFd());  // not all clients may have come
        for (std::thread& thread : m_threads)
            thread.join();
    }

    uint16_t Port() const { return m_port; }

    static Message Answer(const Message& asked, uint32_t message, const std::string& body = "", MgErr err = kNoErr)
    {
        return {{err, TSMessage(message), asked.header.uniqueID, uint32_t(body.size())}, body};
    }
    static std::string Words(std::initializer_list<uint32_t> words)  // this machine is big-endian
    {
        return {reinterpret_cast<const char*>(words.begin()), words.size() * sizeof(uint32_t)};
    }
    static Message OpenedUnit(const Message& asked) { return Answer(asked, kTSGetKQRefReturn, Words({kUnit, 0})); }

private:
    void Serve()
    {
        SocketAddress peer;
        JQSocket client(SocketAccept(m_listener.GetFd(), &peer));
        Message asked;
        asked.client = m_clients++;
        while (Hear(client, &asked) && asked.header.msg != kTSClientBye)
            if (asked.header.msg == kTSClientSaysHeaveno)
                Say(client, {{kNoErr, kTSServerSaysHeaveno, m_version, 0}, ""});
            else
                for (const Message& answer : m_behaviour(asked))
                    Say(client, answer);
    }
    static bool Receive(JQSocket& from, void* data, size_t size)
    {
        for (size_t done = 0; done < size;) {
            const int32_t got = from.Recv(static_cast<char*>(data) + done, int32_t(size - done));
            if (got <= 0)
                return false;
            done += size_t(got);
        }
        return true;
    }
    static bool Hear(JQSocket& from, Message* message)
    {
        if (!Receive(from, &message->header, sizeof message->header))
            return false;
        message->body.resize(message->header.length);
        return Receive(from, message->body.data(), message->body.size());
    }
    static void Say(JQSocket& to, const Message& message)
    {
        const std::string bytes = std::string(reinterpret_cast<const char*>(&message.header), sizeof message.header) + message.body;
        for (size_t done = 0; done < bytes.size();) {
            const int32_t sent = to.Send(bytes.data() + done, int32_t(bytes.size() - done));
            if (sent <= 0)
                return;  // the client has disconnected
            done += size_t(sent);
        }
    }

    const Behaviour m_behaviour;
    const uint32_t m_version;
    const JQSocket m_listener{SocketOpen(false)};
    uint16_t m_port = 0;
    std::atomic<int32_t> m_clients = 0;
    std::vector<std::thread> m_threads;
};
