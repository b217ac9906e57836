// Outside code uses an application on another machine through the same functions. Here that is the engine itself: it is client and
// server at once.
#include "../WebServerFiles.h"
#include "HostThreads.h"
#include "remotecall/TSServer.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/Members.h"
#include "server/cinterface/References.h"
#include "server/KQRef.h"

namespace {

class Elsewhere : public OutsideCode {
protected:
    Elsewhere() : OutsideCode("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        InstallWebServer();
        OutsideCode::SetUp();
        Place("sum.kq");
        TSAllowIncomingConnections();
        m_port = GetRemoteCallServer()->ListeningPort(GetMyComputerJQContext());
        ASSERT_TRUE(m_port) << Lines();
    }
    uint32_t Open()
    {
        uint32_t app = 0;
        EXPECT_EQ(OpenAppRef("127.0.0.1", m_port, 10000, &app, m_text), kNoErr) << m_text;
        return app;
    }

    uint32_t m_port = 0;
    char m_text[256] = "";
};

TEST_F(Elsewhere, UnitsAreCalledByAModule)
{
    LoadModule("outsider.out");
    const auto sum = Find<MgErr(uint32_t, const int32_t*, int32_t*, int32_t, char*, char*)>("SumByTable");
    AsHost([&] {
        const int32_t numbers[] = {1, -20, 300};
        for (int32_t round = 0; round < 3; round++) {
            int32_t sums[3] = {};
            char name[64] = "";
            EXPECT_EQ(sum(m_port, numbers, sums, 3, name, m_text), kNoErr) << m_text << Lines();
            EXPECT_EQ(std::vector(sums, sums + 3), std::vector({1001, 980, 1300}));
            EXPECT_STREQ(name, "sum.kq");
        }
    });
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

TEST_F(Elsewhere, TheWebServerIsSwitchedOnAndOff)
{
    constexpr uint32_t kStatus = 46, kPort = 48;
    constexpr uint8_t kOn = 1, kOff = 0;
    AsHost([&] {
        uint32_t app = Open();
        uint16_t port = 0;
        EXPECT_EQ(JQSetAppProperty(app, kStatus, &kOn, m_text), kNoErr) << m_text;
        while (!port)
            ASSERT_EQ(JQGetAppProperty(app, kPort, &port, m_text), kNoErr) << m_text;
        EXPECT_EQ(port, 8000);
        EXPECT_EQ(JQSetAppProperty(app, kStatus, &kOff, m_text), kNoErr);
        while (port)
            ASSERT_EQ(JQGetAppProperty(app, kPort, &port, m_text), kNoErr);
        EXPECT_EQ(CloseAppRef(&app), kNoErr);
    });
}

// On the main thread the answer comes only if its loop goes on.
TEST_F(Elsewhere, TheMainThreadReadsItsOwnAnswers)
{
    uint32_t app = Open(), version = 0;
    ASSERT_EQ(JQGetAppProperty(app, 55, &version, m_text), kNoErr) << m_text;
    EXPECT_NE(version, 0u);
    uint32_t unit = 0;
    KQParam* params = nullptr;
    TypeDesc pane = nullptr;
    ASSERT_EQ(OpenKQRefTypeDesc(app, "/c/sum.kq", nullptr, 0, &unit, nullptr, nullptr, m_text), kNoErr) << m_text;
    EXPECT_EQ(JQCallEx(unit, 0, nullptr, m_text), kNotReservedErr);
    ASSERT_EQ(ReserveKQForCallTypeDesc(unit, &params, &pane, m_text), kNoErr) << m_text;
    *static_cast<int32_t*>(params[0].value) = 40;
    params[0].size = params[2].size = 0;
    ASSERT_EQ(JQCallEx(unit, 0, nullptr, m_text), kNoErr) << m_text;
    EXPECT_EQ(*static_cast<int32_t*>(params[2].value), 42) << "the unit's own value is 2";
    EXPECT_EQ(UnReserveKQ(unit, m_text), kNoErr) << m_text;
    EXPECT_EQ(CloseKQRef(&unit), kNoErr);
    EXPECT_EQ(OpenKQRefByPath(app, "/c/none.kq", nullptr, 0, &unit, nullptr, nullptr, m_text), 7) << "the other engine's error";
    EXPECT_EQ(CloseAppRef(&app), kNoErr);
}

}  // namespace
