// A client that has connected properly sends random data in the form of requests.
#include "engine/support/Peers.h"
#include "engine/support/RunningEngine.h"
#include "remotecall/TCPServerPacket.h"
#include "remotecall/TestClient.h"
#include "remotecall/TSServer.h"
#include "server/AccessSettings.h"
#include "server/members/Members.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/TestDatum.h"
#include <random>

namespace {

class HostileClient : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        m_context = GetMyComputerJQContext();
        TSAllowIncomingConnections();
        Place("sum.kq");
    }
    void TearDown() override
    {
        m_client = nullptr;
        RunningEngine::TearDown();
    }
    TestClient& Connect()
    {
        m_client = nullptr;
        // The client may have changed these settings, too.
        ContextConfig& config = m_context->Config();
        config.tcpPort = 0;
        config.kqCallsEnabled = config.kqPropertiesEnabled = 1;
        EXPECT_EQ(SetAppAccessList({"+*"}, AccessListKind::kHosts, 181, &config.tcp.patterns, &config.tcp.list, nullptr), kNoErr);
        EXPECT_EQ(SetAppAccessList({"+*"}, AccessListKind::kUnits, 182, &config.kq.patterns, &config.kq.list, nullptr), kNoErr);
        EXPECT_EQ(TSSetServerStatus(m_context, false), kNoErr);
        EXPECT_EQ(TSSetServerStatus(m_context, true), kNoErr);
        m_client = std::make_unique<TestClient>(PortForCallers(), [](const auto& done) { RunUntil(done); });
        EXPECT_EQ(m_client->Greet().header.err, kNoErr);
        m_client->Send(kTSGetKQRefSend, 5, RequestForUnit("/c/sum.kq", TDR()));
        m_unit = WordOf(m_client->Receive(), 0);
        constexpr uint32_t kMainApp = 144;
        const std::string type = Value(GetJQObjAppRefTD(), false);
        m_client->Send(kTSAppAttrVectorSend, 5, TestClient::Longs({0, 1, kParamIsRead, kMainApp, uint32_t(type.size())}) + type + TestClient::Longs({0}));
        m_app = WordOf(m_client->Receive(), 6 * sizeof(uint32_t) + type.size());
        return *m_client;
    }

    // Returns the word at that place in the answer; 0 if the answer is too short or an error.
    static uint32_t WordOf(const TSReply& reply, size_t place)
    {
        uint32_t word = 0;
        if (!reply.header.err && reply.body.size() >= place + sizeof word)
            std::memcpy(&word, &reply.body[place], sizeof word);
        return word;
    }

    uint32_t Word()
    {
        switch (m_random() % 8) {
        case 0: return m_random();
        case 5: return m_unit;
        case 1: return m_app;
        case 2: return 0xFFFFFFFF - m_random() % 16;
        case 3: return 0x7FFFFFF0 + m_random() % 32;
        case 4: return 0x100 << m_random() % 20;
        default: return m_random() % 12;
        }
    }
    template <class T> T OneOf(std::initializer_list<T> choices) { return choices.begin()[m_random() % choices.size()]; }

    std::string Value(const TDR& type, bool withData)
    {
        TestDatum datum(type);
        if (type.IsNumeric())
            for (int32_t i = 0; i < type.DataSize(); i++)
                static_cast<uint8_t*>(datum.Data())[i] = uint8_t(m_random() % 3 ? 0 : m_random());
        TCPServerPacket packet;
        EXPECT_EQ(packet.Build([&] {
            packet.PutTypeDescriptor(type, gJQEditorVersion);
            if (withData)
                packet.PutData(datum.Data(), type, gJQEditorVersion);
        }), kNoErr);
        const uint32_t size = packet.GetSize();
        const AutoDSPtr<uint8_t*> bytes(packet.ReleasePacket());
        return std::string(bytes.Get(), bytes.Get() + size);
    }

    // Returns a request's entry for one value, with a property's name among its words. Mostly the type is the declared one.
    std::string Entry(const std::string& name, TDR type, bool hasOwnFlags)
    {
        const uint32_t flags = m_random() % 4 ? m_random() % 2 : m_random() % 16;
        std::string entry = TestClient::Longs({flags});
        if (hasOwnFlags || flags & kParamHasOwnFlagsAndDescriptor)
            entry += TestClient::Longs({Word(), Word()});
        if (flags & kParamHasOwnFlagsAndDescriptor)
            entry += TestClient::Longs({0});
        entry += name;
        if (!name.empty() && flags & kParamHasPath)
            entry += TestClient::Longs({2, Word(), Word()});
        if (!type || m_random() % 8 == 0)
            type = OneOf({GetStringTD(), GetuL(), GetiL(), GetuW(), GetBoolTD(), GetPathTD(), GetStr1DTD(), GetfD(), GetULong1DTD()});
        const std::string value = Value(type, !(flags & kParamIsRead));
        return entry + TestClient::Longs({m_random() % 20 ? uint32_t(value.size()) : Word()}) + value;
    }
    std::string Property(int32_t classId, bool hasOwnFlags)
    {
        const uint32_t id = (m_random() % 2 ? 0 : 400) + m_random() % 300;
        return Entry(TestClient::Longs({id}), FindProperty(classId, id).TypeFor(true), hasOwnFlags);
    }

    std::string Vector(uint32_t msg)
    {
        const bool ofApp = msg == kTSAppAttrVectorSend || msg == kTSAppDoMethodSend;
        const bool isMethod = msg == kTSAppDoMethodSend || msg == kTSKQDoMethodSend || msg == kTSObjDoMethodSend || msg == kTSJQTargetMethSend;
        const uint32_t classId = ofApp ? 1 : OneOf<uint32_t>({2, 2, 2, 6, 8, 91, Word()});
        const uint32_t method = 1000 * (ofApp ? OneOf<uint32_t>({0, 2}) : 1) + m_random() % 160;
        std::string body = TestClient::Longs({m_random() % 4 ? Ref(msg) : Word()});
        if (!ofApp)
            body += TestClient::Longs({classId});
        if (isMethod)
            body += TestClient::Longs({method});
        const uint32_t count = isMethod && m_random() % 8 ? uint32_t(FindMethod(int32_t(classId), method).types.size()) : m_random() % 5;
        body += TestClient::Longs({m_random() % 30 ? count : Word()});
        for (uint32_t i = 0; i < count; i++)
            body += isMethod ? Entry("", FindMethod(int32_t(classId), method).TypeOf(int32_t(i)), false)
                             : Property(int32_t(classId), msg == kTSObjAttrVectorSendForPlugInObject);
        if (!isMethod)
            body += TestClient::Longs({Word()});
        if (m_random() % 6 == 0)
            body[m_random() % body.size()] = char(m_random());
        return body;
    }
    uint32_t Ref(uint32_t msg) const
    {
        return msg == kTSAppAttrVectorSend || msg == kTSAppDoMethodSend ? m_app : m_unit;
    }

    std::string Request()
    {
        if (m_random() % 3) {
            const uint32_t msg = OneOf<uint32_t>({kTSAppAttrVectorSend, kTSAppDoMethodSend, kTSKQAttrVectorSend, kTSKQDoMethodSend, kTSObjAttrVectorSend,
                                                  kTSObjDoMethodSend, kTSJQTargetAttrVectorSend, kTSJQTargetMethSend,
                                                  kTSObjAttrVectorSendForPlugInObject, kTSAppAttrVectorSend, kTSAppDoMethodSend});
            return TestClient::Message(msg, Word(), Vector(msg));
        }
        uint32_t msg;
        do {
            msg = m_random() % kTSMessages;
        } while (!(gMsgProp[msg].flags & kTSToServer) || msg == kTSClientBye);
        std::string body;
        for (uint32_t words = m_random() % 24; words; words--)
            body += m_random() % 6 ? TestClient::Longs({Word()}) : std::string(m_random() % 7, char(m_random()));
        return TestClient::Message(msg, Word(), body);
    }
    // Waits until the server has done everything that was sent before, or has closed the connection.
    static bool AnswersPing(TestClient& client)
    {
        constexpr uint32_t kLast = 0xAB54A98C;
        client.Send(kTSPingSend, kLast);
        TSMessageHeader header{};
        while (!client.Receive(&header, sizeof header)) {
            if (header.msg == kTSPingReturn && header.uniqueID == kLast)
                return true;
            std::string body(header.length, 0);
            if (client.Receive(body.data(), int32_t(body.size())))
                return false;
        }
        return false;
    }

    JQContext* m_context = nullptr;
    uint32_t m_unit = 0, m_app = 0;
    std::unique_ptr<TestClient> m_client;
    std::mt19937 m_random{20};
};

TEST_F(HostileClient, GetsNothingButErrors)
{
    TestClient* client = &Connect();
    ASSERT_TRUE(m_unit && m_app);
    for (int32_t round = 0; round < 200; round++) {
        std::string requests;
        for (int32_t i = 0; i < 10; i++)
            requests += Request();
        client->SendBytes(requests);
        if (!AnswersPing(*client))
            client = &Connect();
    }
    EXPECT_TRUE(AnswersPing(Connect()));
}

}  // namespace
