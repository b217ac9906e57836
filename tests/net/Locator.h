#pragma once
#include "net/JQSocket.h"
#include "net/ServiceLocator.h"
#include "platform/Sockets.h"
#include "support/EngineThread.h"
#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <vector>

#define LOCATOR_HEAD "HTTP/1.0 200 OK\r\n"

// A service locator that gives each request the same reply, and records the request lines. It serves one client after the other.
class Locator {
public:
    explicit Locator(std::string reply = LOCATOR_HEAD "\r\nport=1")
        : m_reply(std::move(reply)), m_socket(SocketOpen(false)), m_thread([this] { Serve(); })
    {
    }
    ~Locator()
    {
        m_isOver = true;
        shutdown(m_socket.GetFd(), SHUT_RDWR);  // otherwise a client that is still connecting could wait for minutes
        m_thread.Join();
        gServiceLocatorPort = 3580;
    }
    // Waits for so many requests: a client that ignores the reply may have finished before its request is read.
    std::vector<std::string> Requests(size_t count)
    {
        std::unique_lock lock(m_lock);
        m_came.wait(lock, [&] { return m_requests.size() >= count; });
        return std::exchange(m_requests, {});
    }

    // Returns whether a request arrived while another name was still being deleted.
    bool WasHurried() const { return m_wasHurried; }

private:
    void WaitForOthers()
    {
        constexpr int kMs = 100;
        pollfd waiting{m_socket.GetFd(), POLLIN, 0};
        m_wasHurried = m_wasHurried || poll(&waiting, 1, kMs) > 0;
    }
    bool Listen()
    {
        SocketAddress own;
        SocketBind(m_socket.GetFd(), {0x7F000001, 0});
        SocketListen(m_socket.GetFd(), 5);
        SocketGetAddress(m_socket.GetFd(), &own);
        gServiceLocatorPort = own.port;
        return true;
    }
    void Serve()
    {
        while (!m_isOver) {
            SocketAddress peer;
            const auto client = m_socket.Accept(&peer);
            std::string request;
            char letters[1000];
            for (int32_t size = 1; size > 0 && !request.ends_with("\r\n\r\n"); request.append(letters, size_t(std::max(size, 0))))
                size = client->Recv(letters, sizeof letters);
            if (request.empty())
                continue;
            {
                std::lock_guard lock(m_lock);
                m_requests.push_back(request);
            }
            m_came.notify_all();
            if (request.starts_with("GET delete?"))
                WaitForOthers();
            client->Send(m_reply.data(), int32_t(m_reply.size()));
        }
    }

    const std::string m_reply;
    std::mutex m_lock;
    std::condition_variable m_came;
    std::vector<std::string> m_requests;
    std::atomic<bool> m_isOver{false}, m_wasHurried{false};
    JQSocket m_socket;
    const bool m_listens = Listen();
    EngineThread m_thread;
};
