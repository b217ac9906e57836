// Passes each packet of a client on to all others, and answers with an empty packet. Each packet follows its length, little-endian.
#pragma once
#include <arpa/inet.h>
#include <atomic>
#include <map>
#include <netinet/tcp.h>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

class PacketPeer {
public:
    PacketPeer()
    {
        m_listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        (void)bind(m_listener, reinterpret_cast<sockaddr*>(&address), size);
        (void)listen(m_listener, 5);
        (void)getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
        m_port = ntohs(address.sin_port);
        m_thread = std::thread([this] { Run(); });
    }
    ~PacketPeer()
    {
        m_ends = true;
        m_thread.join();
        HangUp();
        close(m_listener);
    }
    std::string Address() const { return "127.0.0.1:" + std::to_string(m_port); }
    void VanishNow() { m_vanishes = true; }  // closes all its connections
    void FallSilent(bool on) { m_isSilent = on; }

private:
    void HangUp()
    {
        for (const auto& [client, unread] : m_clients)
            close(client);
        m_clients.clear();
    }
    static void Send(int client, std::string_view bytes)
    {
        while (!bytes.empty()) {
            const ssize_t sent = send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent <= 0)
                return;
            bytes.remove_prefix(size_t(sent));
        }
    }
    void PassOn(int from, std::string& unread)
    {
        while (unread.size() >= 4) {
            const auto byte = [&](int i) { return uint32_t(uint8_t(unread[size_t(i)])) << 8 * i; };
            const size_t size = 4 + (byte(0) | byte(1) | byte(2) | byte(3));
            if (unread.size() < size)
                return;
            if (!m_isSilent) {
                Send(from, std::string_view("\0\0\0\0", 4));
                for (const auto& [client, ignored] : m_clients)
                    if (client != from)
                        Send(client, std::string_view(unread).substr(0, size));
            }
            unread.erase(0, size);
        }
    }
    void Run()
    {
        while (!m_ends) {
            if (m_vanishes.exchange(false))
                HangUp();
            std::vector<pollfd> waits{{m_listener, POLLIN, 0}};
            for (const auto& [client, unread] : m_clients)
                waits.push_back({client, POLLIN, 0});
            if (poll(waits.data(), waits.size(), 20) <= 0)
                continue;
            for (const pollfd& wait : waits)
                if (wait.revents)
                    Serve(wait.fd);
        }
    }
    void Serve(int fd)
    {
        if (fd == m_listener) {
            const int client = accept(fd, nullptr, nullptr), on = 1;
            (void)setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);  // the packets are small and many
            m_clients[client];
            return;
        }
        char bytes[65536];
        const ssize_t count = recv(fd, bytes, sizeof bytes, 0);
        if (count <= 0) {
            close(fd);
            m_clients.erase(fd);
            return;
        }
        m_clients[fd].append(bytes, size_t(count));
        PassOn(fd, m_clients[fd]);
    }

    int m_listener = -1;
    uint16_t m_port = 0;
    std::atomic<bool> m_ends = false, m_vanishes = false, m_isSilent = false;
    std::map<int, std::string> m_clients;  // with the bytes of an incomplete packet
    std::thread m_thread;
};
