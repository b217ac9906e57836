// Clients that read properties, open units and call them, at the engine as people start it.
#include "app/EngineLink.h"
#include "remotecall/ParamVector.h"
#include "remotecall/Messages.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/TestDatum.h"
#include <filesystem>

namespace {

class RemoteCall : public EngineLink, AlignedTypes {
protected:
    struct Reply {
        TSMessageHeader header{};
        AutoDSHandle<UHandle> body;
    };

    RemoteCall()
    {
        PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n");
        for (const char* name : {"sum.kq", "endless.kq"})
            std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + name, m_root.HostPath() + "/c/" + name);
        m_engine = std::make_unique<Program>(ENGINE_PROGRAM, m_root.HostPath().c_str());
        ConnectTo(*m_engine, "TSSetServerStatus: Listener Created on Port ");
        EXPECT_TRUE(m_engine->WaitFor("Welcome")) << m_engine->Seen();
        Send(TSMessageHeader{0, kTSClientSaysHeaveno, gJQEditorVersion, 0});
        EXPECT_EQ(Receive<TSMessageHeader>().err, kNoErr);
    }
    ~RemoteCall() override { EXPECT_EQ(m_engine->End(SIGINT), 0) << m_engine->Seen(); }

    // Sends what put writes, and gives the answer.
    template <class Packet = TCPServerPacket, class Put> void Ask(Reply* reply, TSMessage message, Put put, uint32_t id = 5)
    {
        Packet packet;
        uint32_t size = 0;
        if constexpr (requires { packet.SetNParams(1); })
            EXPECT_EQ(packet.SetNParams(8), kNoErr);
        EXPECT_EQ(packet.Build([&] { put(packet); }), kNoErr);
        size = packet.GetSize();
        uint8_t* const body = packet.ReleasePacket();
        Send(TSMessageHeader{0, message, id, size});
        EXPECT_EQ(write(m_socket, body, size), ssize_t(size));
        DSDisposePtr(body);
        TakeReply(reply);
    }
    void TakeReply(Reply* reply)
    {
        reply->header = Receive<TSMessageHeader>();
        DSDisposeHandle(std::exchange(*reply->body.Slot(), DSNewHClr(reply->header.length)));
        if (reply->header.length)
            EXPECT_EQ(recv(m_socket, *reply->body.Get(), reply->header.length, MSG_WAITALL), ssize_t(reply->header.length));
    }

    static void PutTyped(TCPServerParamPacket& packet, uint32_t i, const TDR& type, const void* datum)
    {
        packet.PutLong(packet.GetParamSize(i));
        const int32_t size = packet.PutTypeDescriptor(type, gJQEditorVersion) + (datum ? packet.PutData(datum, type, gJQEditorVersion) : 0);
        packet.SetParamSize(i, size + packet.Align2());
    }
    static void PutPathWithSize(TCPServerPacket& packet, const char* text)
    {
        const PathRef path(text, PathRef::kStringUnix);
        TCPServerPacket measured;
        packet.PutLong(uint32_t(measured.PutPath(path)));
        packet.PutPath(path);
    }

    // Four numbers: two in, two out.
    static TDR Pane(std::initializer_list<std::pair<const char*, bool>> terminals)
    {
        TDWFunction pane(nullptr);
        for (const auto& [name, isOutput] : terminals) {
            pane << TDRInt32(name);
            EXPECT_EQ(pane.AppendTerminalFlags(isOutput ? uint32_t(kTerminalOutput) : 0), kNoErr);
        }
        return TDRFunction(pane);
    }
    uint32_t Open(const char* path, const TDR& pane, MgErr err = kNoErr)
    {
        Reply reply;
        Ask(&reply, kTSGetKQRefSend, [&](TCPServerPacket& packet) {
            packet.PutLong(0);
            packet.PutLong(0);
            PutPathWithSize(packet, path);
            packet.Align2();
            if (pane)
                packet.PutTypeDescriptor(pane, gJQEditorVersion);
            else
                packet.PutLong(0);
        });
        EXPECT_EQ(reply.header.err, err);
        EXPECT_EQ(reply.header.msg, uint32_t(kTSGetKQRefReturn));
        return reply.header.err ? 0 : TCPPacketInflateHelper(nullptr, reply.body, 4).ReadLong();
    }

    std::unique_ptr<Program> m_engine;
};

TEST_F(RemoteCall, UnitsAreCalledWithTheValuesThatAreGiven)
{
    const uint32_t unit = Open("/c/sum.kq", Pane({{"left", false}, {"right", false}, {"total", true}, {"count", true}}));
    ASSERT_TRUE(unit);
    for (const int32_t left : {40, -2}) {
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSCallSend, [&](TCPServerParamPacket& packet) {
            packet.PutLong(unit);
            PutTyped(packet, 0, GetiL(), &left);
            packet.PutLong(0);
            packet.PutLong(1);
            packet.PutLong(0);
        });
        ASSERT_EQ(reply.header.err, kNoErr);
        TCPPacketInflateHelper reader(nullptr, reply.body);
        EXPECT_EQ(reader.ReadLong() + reader.ReadLong(), 0u);
        const uint32_t size = reader.ReadLong();
        uint32_t typeSize = 0;
        int32_t total = 0;
        EXPECT_TRUE(reader.ReadTypeDescriptor(true, gJQEditorVersion, &typeSize).IsNumeric());
        EXPECT_EQ(reader.UnFlattenData(GetiL(), &total, gJQEditorVersion, 0, int32_t(size - typeSize), nullptr), kNoErr);
        EXPECT_EQ(total, left + 2);
        EXPECT_EQ(reader.ReadLong(), 0u) << "nobody wants the count";
    }
    Reply reply;
    Ask<TCPServerParamPacket>(&reply, kTSCallSend, [&](TCPServerParamPacket& packet) {
        packet.PutLong(unit);
        const double wrong = 1;
        PutTyped(packet, 0, GetfD(), &wrong);
    });
    EXPECT_EQ(reply.header.err, kFailureErr);
    Send(TSMessageHeader{0, kTSReleaseRef, unit, 0});
    Ask(&reply, kTSCallSend, [&](TCPServerPacket& packet) { packet.PutLong(unit); });
    EXPECT_EQ(reply.header.err, kArgErr) << "it has been released";
    EXPECT_EQ(Open("/c/missing.kq", TDR(), kNotFoundErr), 0u);
}

TEST_F(RemoteCall, ACallCanBeStopped)
{
    const uint32_t unit = Open("/c/endless.kq", Pane({}));
    ASSERT_TRUE(unit);
    TCPServerPacket packet;
    ASSERT_EQ(packet.Build([&] { packet.PutLong(unit); }), kNoErr);
    uint8_t* const body = packet.ReleasePacket();
    Send(TSMessageHeader{0, kTSCallSend, 77, 4});
    EXPECT_EQ(write(m_socket, body, 4), 4);
    DSDisposePtr(body);
    Send(TSMessageHeader{0, kTSResetDownSend, unit, 0});
    const auto answer = Receive<TSMessageHeader>();
    EXPECT_EQ(answer.msg, uint32_t(kTSResetDownReturn));
    EXPECT_EQ(answer.uniqueID, 77u) << "it answers the call";
}

TEST_F(RemoteCall, PropertiesAreReadAndMethodsCalled)
{
    constexpr uint32_t kUnitName = 500, kAppVersion = 2, kNoSuchMethod = 4711;
    const uint32_t unit = Open("/c/sum.kq", TDR());
    ASSERT_TRUE(unit);
    const auto readText = [&](TSMessage message, uint32_t ref, uint32_t property) {
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, message, [&](TCPServerParamPacket& packet) {
            packet.PutLong(ref);
            if (message == kTSKQAttrVectorSend)
                packet.PutLong(2);
            packet.PutLong(1);
            packet.PutLong(kParamIsRead);
            packet.PutLong(property);
            PutTyped(packet, 0, GetStringTD(), nullptr);
            packet.PutLong(0);
        });
        EXPECT_EQ(reply.header.err, kNoErr);
        TCPPacketInflateHelper reader(nullptr, reply.body);
        const uint32_t count = reader.ReadLong(), failing = reader.ReadLong(), err = reader.ReadLong(), flags = reader.ReadLong(), id = reader.ReadLong();
        EXPECT_EQ((std::vector<uint32_t>{count, failing, err, flags, id}), (std::vector<uint32_t>{1, 0, 0, kParamIsRead, property}));
        (void)reader.ReadLong();
        (void)reader.ReadTypeDescriptor(true, gJQEditorVersion, nullptr);
        const AutoDSHandle<LStrHandle> text(reader.ReadLStrHandle());
        reader.Skip(uint32_t(reader.Left()));
        return std::string(LHStrBuf(text), LHStrBuf(text) + LHStrLen(text));
    };
    EXPECT_EQ(readText(kTSKQAttrVectorSend, unit, kUnitName), "sum.kq");
    EXPECT_FALSE(readText(kTSAppAttrVectorSend, 0, kAppVersion).empty());

    Reply reply;
    Ask(&reply, kTSKQDoMethodSend, [&](TCPServerPacket& packet) {
        for (const uint32_t word : {unit, 2u, kNoSuchMethod})
            packet.PutLong(word);
    });
    EXPECT_EQ(reply.header.err, 1036);
    Ask(&reply, kTSTypeCastObjSend, [&](TCPServerPacket& packet) { packet.PutLong(unit); });
    EXPECT_EQ(reply.header.err, kNotSupportedErr);
}

// Whatever the bodies say, each request is answered, and the next client is served.
TEST_F(RemoteCall, SurvivesBodiesThatLie)
{
    const uint32_t unit = Open("/c/sum.kq", Pane({{"left", false}, {"right", false}, {"total", true}, {"count", true}}));
    uint32_t seed = 1;
    const auto next = [&] { return seed = seed * 1664525 + 1013904223, seed >> 16; };
    for (const TSMessage message : {kTSAppAttrVectorSend, kTSKQAttrVectorSend, kTSCallSend, kTSKQDoMethodSend, kTSObjAttrVectorSend, kTSObjDoMethodSend,
                                    kTSJQTargetAttrVectorSend, kTSObjAttrVectorSendForPlugInObject, kTSGetKQRefSend})
        for (int32_t round = 0; round < 25; round++) {
            Reply reply;
            Ask(&reply, message, [&, start = seed](TCPServerPacket& packet) {
                seed = start;  // it is called twice
                packet.PutLong(message == kTSAppAttrVectorSend ? 0 : unit);
                for (int32_t i = 0; i < 20; i++)
                    packet.PutLong(next() % 3 ? next() % 6 : next() % 2 ? ~0u : next() * 65536 + next());
            });
            EXPECT_EQ(reply.header.uniqueID, 5u);
        }
    Send(TSMessageHeader{0, kTSPingSend, 9, 0});
    EXPECT_EQ(Receive<TSMessageHeader>().uniqueID, 9u);
}

}  // namespace
