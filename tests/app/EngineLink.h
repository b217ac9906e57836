// An engine as people start it, and a client of the test at one of its listeners.
#pragma once
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

class EngineLink : public testing::Test {
protected:
    ~EngineLink() override { close(m_socket); }

    // At the listener whose port stands behind that text.
    void ConnectTo(Program& engine, const std::string& before = "Protocol Server started on Internet on port = ")
    {
        ASSERT_TRUE(engine.WaitFor(before)) << engine.Seen();
        const std::string seen = engine.Seen();
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(std::stoi(seen.substr(seen.find(before) + before.size()))));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        ASSERT_EQ(connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    }
    template <class Header> void Send(const Header& header) { ASSERT_EQ(write(m_socket, &header, sizeof header), ssize_t(sizeof header)); }
    template <class Header> Header Receive()
    {
        Header header{};
        EXPECT_EQ(recv(m_socket, &header, sizeof header, MSG_WAITALL), ssize_t(sizeof header));
        return header;
    }

    TempRoot m_root;
    const int m_socket = socket(AF_INET, SOCK_STREAM, 0);
};
