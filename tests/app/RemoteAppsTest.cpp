// This engine opens itself over the network: it is client and server at once.
#include "app/RunningEngine.h"
#include "remotecall/client/OpenApp.h"
#include "remotecall/client/ProxyApp.h"
#include "remotecall/TSServer.h"
#include "server/members/Members.h"
#include "server/objects/JQObjRef.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

namespace {

class RemoteApps : public RunningEngine {
protected:
    RemoteApps() : RunningEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        Place("sum.kq");
        TSAllowIncomingConnections();
        m_refs = gAppRefJar.Size();
    }
    void TearDown() override
    {
        RunUntil([] { return !TSConnectionCount(); });
        EXPECT_EQ(gAppRefJar.Size(), m_refs);
        EXPECT_EQ(gKQRefJar.Size(), 0);
        EXPECT_EQ(AsyncRef::M_refJar.Size(), 0);
        RunningEngine::TearDown();
    }

    // What comes later, as it is when it has come.
    template <class Ref> struct Answer {
        bool hasCome = false;
        MgErr err = kNoErr;
        uint32_t ref = 0;

        void Await(Ref* async)
        {
            async->uDat = this;
            async->cbak = [](auto* answered, void* self) {
                auto* const answer = static_cast<Answer*>(self);
                answer->hasCome = true;
                answer->err = answered->err;
                if constexpr (requires { answered->aRef; })
                    answer->ref = answered->aRef;
                if constexpr (requires { answered->vRef; })
                    answer->ref = answered->vRef;
            };
        }
    };

    uint32_t Port() const { return GetRemoteCallServer()->ListeningPort(GetMyComputerJQContext()); }
    MgErr Start(Answer<GetAppAsyncRef>* answer, uint32_t port, int32_t timeoutMs = 30000)
    {
        GetAppAsyncRef* async = nullptr;
        const MgErr err = NewAppRefObjByTCP(GetMyComputerJQContext(), reinterpret_cast<ConstPStr>("\011127.0.0.1"), uint16_t(port), timeoutMs, &answer->ref, nullptr, &async);
        if (err == kDoneLaterErr)
            answer->Await(async);
        return err;
    }
    uint32_t Open()
    {
        Answer<GetAppAsyncRef> answer;
        EXPECT_EQ(Start(&answer, Port()), kDoneLaterErr);
        RunUntil([&] { return answer.hasCome; });
        EXPECT_EQ(answer.err, kNoErr);
        return answer.ref;
    }

    // For a type the unit may be called.
    uint32_t OpenUnit(uint32_t app, const char* name, const TDR& type, MgErr err = kNoErr)
    {
        Answer<GetKQAsyncRef> answer;
        GetKQAsyncRef* async = nullptr;
        const PathRef path(name, PathRef::kStringUnix);
        EXPECT_EQ(KQRefGetByPath(app, &path, type, kKQRefTrusted | kKQRefClonesHere, nullptr, nullptr, &answer.ref, nullptr, &async), kDoneLaterErr);
        answer.Await(async);
        RunUntil([&] { return answer.hasCome; });
        EXPECT_EQ(answer.err, err);
        return answer.ref;
    }
    MgErr Read(uint32_t ref, int32_t classId, uint32_t property, void* value)
    {
        Answer<PropAsyncRefBase> answer;
        PropAsyncRefBase* async = nullptr;
        int32_t error = 0;
        uint32_t failing = 0;
        JQObjParamRec entry;
        InitObjParamRec(&entry, property, value, true, classId);
        const MgErr err = classId == kClassApplication
                              ? JQAppRefAttrVector(ref, nullptr, 1, &entry, {}, &error, &failing, nullptr, &async)
                              : KQRefAttrVector(ref, nullptr, 1, &entry, {}, &error, &failing, nullptr, &async, nullptr);
        if (err != kDoneLaterErr)
            return err;
        answer.Await(async);
        RunUntil([&] { return answer.hasCome; });
        return answer.err;
    }
    std::string ReadText(uint32_t ref, int32_t classId, uint32_t property)
    {
        AutoDSHandle<LStrHandle> text;
        EXPECT_EQ(Read(ref, classId, property, text.Slot()), kNoErr);
        return StdStringFromLStr(text);
    }

    static constexpr uint32_t kUnitName = 500, kUnitsRef = 554, kUnitsApp = 623, kAppName = 122;
    uint32_t m_refs = 0;
};

TEST_F(RemoteApps, ShareAConnection)
{
    Answer<GetAppAsyncRef> first, second;
    EXPECT_EQ(Start(&first, Port()), kDoneLaterErr);
    EXPECT_EQ(Start(&second, Port()), kDoneLaterErr);
    RunUntil([&] { return first.hasCome && second.hasCome; });
    EXPECT_EQ(first.err | second.err, kNoErr);
    EXPECT_NE(first.ref, second.ref);
    const uint32_t third = Open();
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
    const uint32_t app = Open();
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

}  // namespace
