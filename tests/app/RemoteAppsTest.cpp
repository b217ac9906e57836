// This engine opens itself over the network: it is client and server at once.
#include "app/ClientEngine.h"
#include "remotecall/TSServer.h"

namespace {

class RemoteApps : public ClientEngine {
protected:
    RemoteApps() : ClientEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        ClientEngine::SetUp();
        Place("sum.kq");
        TSAllowIncomingConnections();
    }
    static uint32_t Port() { return GetRemoteCallServer()->ListeningPort(GetMyComputerJQContext()); }
};

TEST_F(RemoteApps, ShareAConnection)
{
    Answer<GetAppAsyncRef> first, second;
    EXPECT_EQ(Start(&first, Port()), kDoneLaterErr);
    EXPECT_EQ(Start(&second, Port()), kDoneLaterErr);
    RunUntil([&] { return first.hasCome && second.hasCome; });
    EXPECT_EQ(first.err | second.err, kNoErr);
    EXPECT_NE(first.ref, second.ref);
    const uint32_t third = Open(Port());
    EXPECT_EQ(TSConnectionCount(), 2) << "both ends";
    EXPECT_TRUE(CompareJQAppRefs(first.ref, third));
    EXPECT_FALSE(CompareJQAppRefs(first.ref, GetMyComputerJQContext()->GetImportedHandle()));
    for (const uint32_t ref : {first.ref, second.ref, third}) {
        EXPECT_EQ(TSConnectionCount(), 2);
        EXPECT_EQ(JQAppRefRelease(ref), kNoErr);
    }
}

TEST_F(RemoteApps, TellAboutThemselvesAndTheirUnits)
{
    const uint32_t app = Open(Port());
    EXPECT_EQ(ReadText(app, kClassApplication, kAppName), ReadText(GetMyComputerJQContext()->GetImportedHandle(), kClassApplication, kAppName));
    const uint32_t unit = OpenUnit(app, "/c/sum.kq", TDR());
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq");
    EXPECT_EQ(OpenUnit(app, "/c/missing.kq", TDR(), kNotFoundErr), 0u);
    EXPECT_EQ(gKQRefJar.Size(), 2) << "one there, and one here";

    uint32_t again = 0, itsApp = 0, itsAppAgain = 0;
    EXPECT_EQ(Read(unit, kClassUnit, kUnitsRef, &again), kNoErr);
    EXPECT_EQ(ReadText(again, kClassUnit, kUnitName), "sum.kq");
    EXPECT_EQ(KQRefRelease(again), kNoErr);
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq") << "it was given twice, and is still wanted";

    EXPECT_EQ(Read(unit, kClassUnit, kUnitsApp, &itsApp) | Read(unit, kClassUnit, kUnitsApp, &itsAppAgain), kNoErr);
    EXPECT_EQ(itsApp, itsAppAgain);
    EXPECT_NE(itsApp, app);
    EXPECT_FALSE(ReadText(itsApp, kClassApplication, kAppName).empty());
    EXPECT_EQ(JQAppRefRelease(itsApp), kNoErr);

    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
    EXPECT_EQ(ReadText(unit, kClassUnit, kUnitName), "sum.kq") << "the unit keeps the connection";
    EXPECT_EQ(KQRefRelease(unit), kNoErr);
}

TEST_F(RemoteApps, AreUsedByPrograms)
{
    Gexon* const unit = LoadElsewhere(int32_t(Port()), "/c/sum.kq");
    for (int32_t run = 0; run < 2; run++)
        ExpectGoodRun(unit);
    RemoveUnit(unit);
}

}  // namespace
