/*
 * Runs the service locator's client against a Locator that plays the server, and compares results
 * and the exact requests sent. Lookups are checked with a table of replies, registrations by the
 * order of their requests up to Uninit. Results arrive in callbacks without captures, so they pass
 * through static atomics on which the test's thread sleeps. One fixture starts the service with
 * lazy initialization, the other without it and with a main loop that the test steps by hand.
 */
#include "Locator.h"
#include "NetFixture.h"
#include "components/IJQMain.h"
#include "net/JQSocket.h"
#include "net/LocatorRequest.h"
#include "support/DebugLines.h"
#include "support/TestApp.h"

namespace {

struct ReplyCase {
    const char *name, *reply;
    MgErr err;
    // The port after the call. The test presets 9, so 9 means that the call left it alone, while 0
    // means that a good reply held no usable port.
    uint16_t port;
};
#define HEAD LOCATOR_HEAD
const ReplyCase kReplies[] = {
    {"Port", HEAD "Server: x\r\n\r\nPort=3363\r\n", kNoErr, 3363},
    {"OtherCaseAndNoLineEnd", HEAD "\r\nPORT=3363", kNoErr, 3363},
    {"SecondLine", HEAD "\r\nHello\r\nport=80\r\n", kNoErr, 80},
    {"Mapping", HEAD "\r\nmapping=81\r\n", kNoErr, 81},
    {"OnlyTheLowBits", HEAD "\r\nport=65537", kNoErr, 1},
    {"HeaderOverTwoLines", HEAD "no colon\r\nbut: here\r\n\r\nport=5", kNoErr, 5},
    {"NoNumber", HEAD "\r\nport=\r\nport=7", kNoServicePortErr, 0},
    {"BadNumber", HEAD "\r\nport=7x", kNoServicePortErr, 0},
    {"NoPort", HEAD "\r\nx", kNoServicePortErr, 0},
    {"NoBody", HEAD "\r\n", kBadLocatorReplyErr, 9},
    {"NoHeaderEnd", HEAD "a: b\r\n", kBadLocatorReplyErr, 9},
    {"NoStatus", "HTTP/1.0 abc OK\r\n\r\nport=7", kBadLocatorReplyErr, 9},
    {"NotFound", "HTTP/1.0 404 Not Found\r\n\r\nport=7", kLocatorRefusedErr, 9},
    {"Nothing", "", kBadLocatorReplyErr, 9},
    {"OtherProtocol", "220 ready\r\n\r\nport=7", kBadLocatorReplyErr, 9},
};

class ServiceLocatorTest : public NetTest {
protected:
    // With lazy initialization a lookup sends just its own request. The request that clears old
    // entries waits for the first registration.
    ServiceLocatorTest() : NetTest("serviceLocatorTimeout=60000\nServiceLocator.LazyInit=True\n")
    {
        EXPECT_EQ(GetServLocInterfaceService()->Init(), kNoErr);
    }
    ~ServiceLocatorTest() { EXPECT_EQ(GetServLocInterfaceService()->Uninit(), kNoErr); }

    static MgErr Ask(std::string_view name, uint16_t* port, uint32_t timeoutMs = 60000)
    {
        // Must be set before the call, as the callback may run before the call returns. -1 stands
        // for "no result yet", so a result of -1 would leave the wait below hanging.
        s_err = -1;
        SvcLocUtil_GetServicePort(0x7F000001, name, port, timeoutMs, {[](MgErr err, void*) { s_err = err; s_err.notify_all(); }, nullptr});
        // This blocks the thread without running the main loop, so the callback has to come from
        // elsewhere.
        s_err.wait(-1);
        return s_err;
    }
    // Static, so that it still exists if notify_all runs after the waiting test has seen the value
    // and gone on.
    static inline std::atomic<MgErr> s_err;

private:
    TestApp m_app;
};

TEST_F(ServiceLocatorTest, ReadsThePortInReplies)
{
    for (const ReplyCase& c : kReplies) {
        Locator locator(c.reply);
        uint16_t port = 9;
        EXPECT_EQ(Ask("/Demo Server/x", &port), c.err) << c.name;
        EXPECT_EQ(port, c.port) << c.name;
        // The leading slash is dropped, the space becomes %20 and the inner slash %2f.
        EXPECT_EQ(locator.Requests(1), std::vector<std::string>{"GET Demo%20Server%2fx? HTTP/1.0\r\n\r\n"});
    }
}

TEST_F(ServiceLocatorTest, EndlessRepliesEnd)
{
    // The status line is good, but 300000 bytes follow without the empty line that ends a header.
    Locator locator(HEAD + std::string(300000, 'x'));
    uint16_t port;
    EXPECT_EQ(Ask("x", &port), kBadLocatorReplyErr);
}

TEST_F(ServiceLocatorTest, WithoutALocatorOrTimeTheCallerHears)
{
    uint16_t port = 9;
    // With no time at all the call gives up, though the callback still runs.
    EXPECT_EQ(Ask("x", &port, 0), kNetTimeoutErr);
    const JQSocket bound(SocketOpen(false));  // reserves a port on which nothing listens
    SocketAddress own;
    SocketBind(bound.GetFd(), {0x7F000001, 0});
    SocketGetAddress(bound.GetFd(), &own);
    // The port is global, so it is put back below for the tests that follow. `bound` keeps its
    // port taken until then.
    gServiceLocatorPort = own.port;
    EXPECT_EQ(Ask("x", &port), kConnRefusedErr);
    EXPECT_EQ(port, 9);
    gServiceLocatorPort = 3580;
}

TEST_F(ServiceLocatorTest, WhatIsRegisteredIsRemovedAtTheEnd)
{
    DebugLines lines;
    Locator locator;
    EXPECT_EQ(SvcLocUtil_RegisterServiceBlocking("/one", 3363, 60000), kNoErr);
    // The first registration also removes the whole tree of earlier entries, and does so before it
    // publishes.
    const std::vector<std::string> first = locator.Requests(2);
    EXPECT_TRUE(first[0].starts_with("GET deletetree?Tarsenic%2fQuormex%2fQuormex%2f")) << first[0];
    // The published value is a complete HTTP reply, escaped. Its content length of 11 is the 9
    // characters of "Port=3363" plus the line end.
    EXPECT_EQ(first[1], "GET publish?one=HTTP%2f1.0%20200%20OK%0d%0aServer%3a%20Service%20Locator%0d%0aPragma%3a%20no-cache%0d%0a"
                        "Connection%3a%20Close%0d%0aContent-Length%3a%2011%0d%0aContent-Type%3a%20text%2fhtml%0d%0a%0d%0aPort%3d3363%0d%0a"
                        " HTTP/1.0\r\n\r\n");
    // This only notes the name for removal at the end; "two" isn't published here.
    EXPECT_EQ(ServLocRememberRegisteredServiceName("two"), kNoErr);
    EXPECT_EQ(ServLocRememberRegisteredServiceName(nullptr), kArgErr);
    EXPECT_EQ(SvcLocUtil_RegisterServiceBlocking("three", 1, 60000), kNoErr);
    EXPECT_EQ(SvcLocUtil_RemoveServiceBlocking("three", 60000, false), kNoErr);
    // The name is already gone, so this fails, but it still accounts for one of the three requests
    // awaited below.
    EXPECT_EQ(SvcLocUtil_RemoveServiceBlocking("three", 60000, false), kFailureErr);
    EXPECT_EQ(ServLocForgetRegisteredServiceName("none"), kFailureErr);
    locator.Requests(3);  // waits for the requests about the third name
    // Drops the lines so far, so that only those of Uninit are counted.
    lines.Take();
    EXPECT_EQ(GetServLocInterfaceService()->Uninit(), kNoErr);
    // "three" is missing here because it was removed before.
    const std::vector<std::string> last = locator.Requests(3);
    EXPECT_EQ(last[0], first[0]);
    EXPECT_EQ(last[1], "GET delete?one HTTP/1.0\r\n\r\n");
    EXPECT_EQ(last[2], "GET delete?two HTTP/1.0\r\n\r\n");
    int warnings = 0;
    for (const DebugLine& line : lines.Take())
        warnings += line.severity >= kDWarnInternal;
    EXPECT_EQ(warnings, 1);  // outside code registered the other name, and may leave its removal to the engine
    // The fixture's destructor calls Uninit again and expects success.
    EXPECT_EQ(GetServLocInterfaceService()->Init(), kNoErr);
}

// A main loop that runs posted work only when the test asks it to.
struct LaterMain : IJQMain {
    LaterMain() { Component<IJQMain>::Provide(this); }
    ~LaterMain() { Component<IJQMain>::Provide(nullptr); }
    // Holds one call: a second post replaces the first. Run leaves it in place, so running twice
    // repeats it.
    MgErr WPostUserProc(const PostedCall& call) override { return posted = call, kNoErr; }
    void Run() const { posted.proc(posted.args[0], posted.args[1], posted.args[2], posted.args[3]); }
    PostedCall posted;
};

struct EagerLocatorTest : NetTest {
    EagerLocatorTest() : NetTest("serviceLocatorTimeout=60000\n") {}
    // Declared before m_app, so it is provided before the app is built and withdrawn after the app
    // is gone.
    LaterMain m_main;
    TestApp m_app;
};

// Programs start before the main loop runs. So a registration that waits for its result must not need the main loop.
TEST_F(EagerLocatorTest, IsAskedWhenTheMainLoopComesToIt)
{
    DebugLines lines;
    Locator locator;
    EXPECT_EQ(GetServLocInterfaceService()->Init(), kNoErr);
    static std::atomic<MgErr> registered;
    registered = -1;
    SvcLocUtil_RegisterService("one", 3363, 60000, {[](MgErr err, void*) { registered = err; registered.notify_all(); }, nullptr});
    // The registration is held back until the posted work has run, so no result can be there yet.
    EXPECT_EQ(registered, -1);
    m_main.Run();
    registered.wait(-1);
    EXPECT_EQ(registered, kNoErr);
    const std::vector<std::string> requests = locator.Requests(2);
    EXPECT_TRUE(requests[0].starts_with("GET deletetree?")) << requests[0];
    EXPECT_TRUE(requests[1].starts_with("GET publish?one=")) << requests[1];
    EXPECT_EQ(GetServLocInterfaceService()->Uninit(), kNoErr);
    // Takes the requests of Uninit, so that the next part starts counting at its own.
    locator.Requests(2);

    EXPECT_EQ(GetServLocInterfaceService()->Init(), kNoErr);
    // Blocks the only thread that could call Run, so it must get the first request sent without
    // the main loop.
    EXPECT_EQ(SvcLocUtil_RegisterServiceBlocking("two", 1, 60000), kNoErr);
    EXPECT_TRUE(locator.Requests(2)[1].starts_with("GET publish?two="));
    m_main.Run();  // nothing is left to do for it
    EXPECT_EQ(GetServLocInterfaceService()->Uninit(), kNoErr);
    EXPECT_EQ(locator.Requests(2).size(), 2u);

    EXPECT_EQ(GetServLocInterfaceService()->Init(), kNoErr);
    EXPECT_EQ(ServLocRememberRegisteredServiceName("three"), kNoErr);  // now outside code registers this name
    // Remembering a name clears the old entries too, again without Run, so that this can't later
    // delete what outside code publishes.
    EXPECT_TRUE(locator.Requests(1)[0].starts_with("GET deletetree?"));
    EXPECT_EQ(GetServLocInterfaceService()->Uninit(), kNoErr);
    EXPECT_EQ(locator.Requests(2).size(), 2u);
}

}  // namespace
