// Connections over this machine's loopback. The test's thread is the main loop: it runs callbacks while it waits.
#pragma once
#include "core/signals/Occurrence.h"
#include "core/threads/ThEvent.h"
#include "net/NConn.h"
#include "support/SettingsServices.h"
#include <gtest/gtest.h>
#include <string>
#include <vector>

// Connections report to Note, which appends each event to s_events, and Next takes the oldest one
// out again. The queue is static because Note gets no pointer to the fixture, so the constructor
// empties it for each test. Listen must come before Connect, since it stores the port that Connect
// uses.
class NetTest : public testing::Test {
protected:
    explicit NetTest(const std::string& settings = "") : m_settings(settings)
    {
        // The settings are already in place here, because members are built before this body runs.
        // The destructor ends the two services in the opposite order.
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(ConnectionManagerService()->Init(), kNoErr);
        s_events.clear();
    }
    ~NetTest()
    {
        EXPECT_EQ(ConnectionManagerService()->Uninit(), kNoErr);
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    }

    struct Event {
        uint32_t what, conn;
        MgErr err;
        uint32_t refcon;
        int32_t count;
        uint32_t newConn;
    };
    static void Note(NCEvt* event, uint32_t conn)
    {
        Event seen{event->what, conn, event->err, event->refcon, 0, 0};
        if (event->what == kNCRead || event->what == kNCWritten)
            seen.count = event->transfer.actCount;
        if (event->what == kNCReadFrom)
            seen.count = event->peer.actCount;
        if (event->what == kNCAccepted)
            seen.newConn = event->peer.newConn;
        s_events.push_back(seen);
    }
    static Event Next()
    {
        // There is no time limit: a test that expects an event which doesn't come hangs here.
        while (s_events.empty()) {
            ProcessThreadOccurrences();
            ThSleep(1);
        }
        const Event event = s_events.front();
        s_events.erase(s_events.begin());
        return event;
    }

    static NCAddr Local(uint16_t port = 0)
    {
        NCAddr addr{};
        addr.ip = 0x7F000001;
        addr.port = port;
        return addr;
    }
    uint32_t Listen(int32_t monitorThread = 0)
    {
        uint32_t listener = 0;
        const NCAddr addr = Local();
        // Port 0 lets the system choose a free port, which lands in m_port. A second call replaces
        // it.
        EXPECT_EQ(NCCreateListenerLow(&addr, &listener, monitorThread, &m_port), kNoErr);
        return listener;
    }
    uint32_t Connect()
    {
        uint32_t conn = 0;
        const NCAddr addr = Local(m_port);
        const MgErr err = NCConnectLow(nullptr, &addr, Note, 7, -1, &conn, 0, nullptr, false);
        // A connection made at once has no event to wait for. Otherwise its event is taken here,
        // so that a later Next doesn't return it.
        if (err) {
            EXPECT_EQ(err, kInProgressErr);
            const Event event = Next();
            EXPECT_EQ(event.what, kNCConnected);
            EXPECT_EQ(event.err, kNoErr);
            EXPECT_EQ(event.conn, conn);
        }
        return conn;
    }
    uint32_t Accept(uint32_t listener)
    {
        uint32_t conn = 0;
        NCAddr peer;
        const MgErr err = NCWaitOnListen(listener, -1, Note, 0, &conn, &peer);
        if (!err)
            return conn;
        EXPECT_EQ(err, kInProgressErr);
        return Next().newConn;
    }
    // Makes both ends of a connection.
    void Pair(uint32_t* client, uint32_t* server)
    {
        const uint32_t listener = Listen();
        *client = Connect();
        *server = Accept(listener);
        NCClose(listener);
    }
    static void Send(uint32_t conn, const std::string& text)
    {
        auto count = int32_t(text.size());
        // The write must finish at once, so the text has to fit into the socket's buffer.
        EXPECT_EQ(NCWriteTimed(conn, text.data(), &count, -1, Note, 0), kNoErr);
    }

    uint16_t m_port = 0;
    static inline std::vector<Event> s_events;

private:
    SettingsServices m_settings;
};
