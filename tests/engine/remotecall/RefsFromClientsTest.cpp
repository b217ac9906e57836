// A client sends references back to the engine: to units and events. Whatever number it sends, it reaches only what it was given itself.
#include "engine/support/Peers.h"
#include "engine/support/RunningEngine.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/TestClient.h"
#include "remotecall/TSServer.h"
#include "server/properties/KQPropertyTable.h"
#include "server/properties/ValueCell.h"
#include "server/refs/KQRef.h"
#include "server/running/RunKQMethod.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/TestDatum.h"

namespace {

class RefsFromClients : public RunningEngine {
protected:
    RefsFromClients() : RunningEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* const unit : {"tally.kq", "sum.kq", "summons.kq", "offers.kq", "rings.kq", "pledges.kq"})
            Place(unit);
        std::filesystem::copy_file(RootFolder() + "/c/summons.kq", RootFolder() + "/c/later.kq");
        TSAllowIncomingConnections();
        m_client = std::make_unique<TestClient>(PortForCallers(), [](const auto& done) { RunUntil(done); });
        ASSERT_EQ(m_client->Greet().header.err, kNoErr);
    }
    void TearDown() override
    {
        m_client = nullptr;
        RunningEngine::TearDown();
    }

    TSReply Ask(TSMessage message, const std::string& body)
    {
        m_client->Send(message, 5, body);
        return m_client->Receive();
    }
    static uint32_t FirstWord(const TSReply& reply)
    {
        uint32_t word = 0;
        if (!reply.header.err && reply.body.size() >= sizeof word)
            std::memcpy(&word, reply.body.data(), sizeof word);
        return word;
    }
    uint32_t Open(const std::string& path, const TDR& pane = TDR()) { return FirstWord(Ask(kTSGetKQRefSend, RequestForUnit(path, pane))); }
    uint32_t OpenToCall(const std::string& path) { return Open(path, PaneOf(Open(path))); }
    // Returns the pane as the engine describes it.
    TDR PaneOf(uint32_t unit)
    {
        constexpr uint32_t kTypeOfPane = 637;
        const TSReply reply = Ask(kTSKQAttrVectorSend, TestClient::Longs({unit, kClassUnit, 1, kParamIsRead, kTypeOfPane}) + Value(GetJqVariantTD(), nullptr) +
                                                           NoValue());
        TDR pane;
        ReadVariant(reply, 5 * sizeof(uint32_t), [&](const JqVariant& type) { pane = type.GetType(); });
        return pane;
    }

    // A value as it is sent, behind its size. Without a datum it is only the type, as for a value that is requested.
    static std::string Value(const TDR& type, const void* datum)
    {
        std::string value = BodyOf([&](TCPServerPacket& packet) {
            packet.PutTypeDescriptor(type, gJQEditorVersion);
            if (datum)
                packet.PutData(datum, type, gJQEditorVersion);
        });
        value.resize((value.size() + 1) & ~1u);
        return TestClient::Longs({uint32_t(value.size())}) + value;
    }
    static const std::string& NoValue()
    {
        static const std::string none = TestClient::Longs({0});
        return none;
    }

    MgErr Do(uint32_t unit, uint32_t method, const std::vector<std::string>& values, TSReply* reply = nullptr)
    {
        std::string body = TestClient::Longs({unit, kClassUnit, method, uint32_t(values.size())});
        for (const std::string& value : values)
            body += TestClient::Longs({reply && &value == values.data() ? uint32_t(kParamIsRead) : 0}) + value;
        const TSReply answer = Ask(kTSKQDoMethodSend, body);
        if (reply)
            *reply = answer;
        return answer.header.err;
    }
    void Write(uint32_t unit, const char* terminal, const TDR& type, const void* datum)
    {
        JqVariant variant;
        const JqVariant* const slot = &variant;
        EXPECT_EQ(variant.SetContents(datum, type), kNoErr);
        EXPECT_EQ(Do(unit, 1051, {NoValue(), Text(terminal), Value(GetJqVariantTD(), &slot)}), kNoErr) << terminal;
    }
    uint32_t Read(uint32_t unit, const char* terminal)
    {
        TSReply reply;
        uint32_t word = 0;
        EXPECT_EQ(Do(unit, 1052, {Value(GetJqVariantTD(), nullptr), Text(terminal)}, &reply), kNoErr) << terminal;
        ReadVariant(reply, 2 * sizeof(uint32_t), [&](const JqVariant& value) {
            if (value.GetData())
                std::memcpy(&word, value.GetData(), sizeof word);
        });
        return word;
    }
    // Reads the variant at that place of the answer, behind its size.
    template <class Take> static void ReadVariant(const TSReply& reply, uint32_t place, Take take)
    {
        const AutoDSHandle<UHandle> body = HandleOf(reply.body);
        TCPPacketInflateHelper reader(GetMyComputerJQContext(), body);
        reader.Skip(place);
        const uint32_t size = reader.ReadLong();
        uint32_t typeSize = 0;
        (void)reader.ReadTypeDescriptor(false, gJQEditorVersion, &typeSize);
        TestDatum value(GetJqVariantTD());
        EXPECT_EQ(reader.UnFlattenData(GetJqVariantTD(), value.Data(), gJQEditorVersion, int32_t(typeSize), int32_t(size - typeSize), nullptr), kNoErr);
        reader.Skip(uint32_t(reader.Left()));
        if (const JqVariant* const variant = *static_cast<JqVariant**>(value.Data()))
            take(*variant);
    }
    static std::string Text(const char* text)
    {
        TestDatum string(GetStringTD());
        EXPECT_EQ(CToLHStr(text, static_cast<LStrHandle*>(string.Data())), kNoErr);
        return Value(GetStringTD(), string.Data());
    }
    // Writes the refnum as a text that has the value in its flattened form.
    void WriteFlat(uint32_t unit, const char* terminal, const TDR& type, uint32_t refnum)
    {
        TestDatum words(GetInt1DTD());
        ValueCell(words.Data()).PutWords(FlatWords(type));
        const std::string flat = TestClient::Longs({refnum});
        TestDatum text(GetStringTD());
        ValueCell(text.Data()).PutText(std::string_view(flat));
        EXPECT_EQ(Do(unit, 1009, {NoValue(), Text(terminal), Value(GetInt1DTD(), words.Data()), Value(GetStringTD(), text.Data())}), kNoErr) << terminal;
    }
    uint32_t ReadFlat(uint32_t unit, const char* terminal)
    {
        TSReply reply;
        EXPECT_EQ(Do(unit, 1010, {Value(GetStringTD(), nullptr), Text(terminal), NoValue()}, &reply), kNoErr) << terminal;
        const AutoDSHandle<UHandle> body = HandleOf(reply.body);
        TCPPacketInflateHelper reader(GetMyComputerJQContext(), body);
        reader.Skip(3 * sizeof(uint32_t));
        (void)reader.ReadTypeDescriptor(true, gJQEditorVersion, nullptr);
        EXPECT_EQ(reader.ReadLong(), sizeof(uint32_t)) << "the value must be a text with one refnum";
        const uint32_t refnum = reader.ReadLong();
        reader.Skip(uint32_t(reader.Left()));
        return refnum;
    }
    void Run(uint32_t unit, bool waits)
    {
        const uint8_t wait = waits, releases = false;
        EXPECT_EQ(Do(unit, kRunMethod, {NoValue(), Value(GetBoolTD(), &wait), Value(GetBoolTD(), &releases)}), kNoErr);
    }

    struct Outcome {
        int32_t count, error;
    };
    // Calls "summons.kq" with values for its two inputs, and returns its two outputs.
    Outcome Summon(uint32_t unit, const std::string& callee, const std::string& several)
    {
        const TSReply reply = Ask(kTSCallSend, TestClient::Longs({unit}) + callee + several + TestClient::Longs({1, 1}));
        EXPECT_EQ(reply.header.err, kNoErr);
        EXPECT_EQ(reply.header.msg, uint32_t(kTSCallReturn));
        const AutoDSHandle<UHandle> body = HandleOf(reply.body);
        TCPPacketInflateHelper reader(GetMyComputerJQContext(), body);
        reader.Skip(2 * sizeof(uint32_t));
        int32_t outputs[2] = {};
        for (int32_t& output : outputs) {
            uint32_t typeSize = 0;
            const uint32_t size = reader.ReadLong();
            (void)reader.ReadTypeDescriptor(true, gJQEditorVersion, &typeSize);
            output = int32_t(reader.ReadLong(false));
            reader.Skip(size - typeSize);
        }
        return {outputs[0], outputs[1]};
    }

    static AutoDSHandle<UHandle> HandleOf(const std::string& bytes)
    {
        AutoDSHandle<UHandle> handle(DSNewHandle(uint32_t(bytes.size())));
        MoveBlock(bytes.data(), *handle.Get(), uint32_t(bytes.size()));
        return handle;
    }
    TDR TerminalOf(uint32_t unit, uint32_t terminal) { return TDRFunction(PaneOf(unit)).GetEltTD(terminal); }

    std::unique_ptr<TestClient> m_client;
};

TEST_F(RefsFromClients, LeadToUnitsThatTheyHaveOpened)
{
    const uint32_t summons = OpenToCall("/c/summons.kq"), later = Open("/c/later.kq"), tally = OpenToCall("/c/tally.kq"), sum = OpenToCall("/c/sum.kq");
    const PathRef path("/c/tally.kq", PathRef::kStringUnix);
    uint32_t ofProgram = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.type = PaneOf(tally), .options = kKQRefTrusted | kKQRefClonesHere}, &ofProgram), kNoErr);
    const struct {
        const char* whose;
        uint32_t ref;
        MgErr err;
    } cases[] = {{"own", tally, kNoErr}, {"a program's", ofProgram, kBadKQRefErr}, {"one with other terminals", sum, kBadKQRefErr}, {"own, again", tally, kNoErr}};
    for (const auto& [whose, ref, err] : cases) {
        SCOPED_TRACE(whose);
        const uint32_t list[] = {1, ref};
        const AutoDSHandle<UHandle> several = HandleOf({reinterpret_cast<const char*>(list), sizeof list});
        const TDR one = TerminalOf(summons, 0), array = TerminalOf(summons, 1);
        const uint32_t none = 0;
        EXPECT_EQ(Summon(summons, Value(one, &ref), NoValue()).error, err);
        EXPECT_EQ(Summon(summons, Value(one, &none), Value(array, &several)).error, err) << "wrong error for a reference in an array";
        Write(later, "callee", one, &ref);
        Run(later, true);
        EXPECT_EQ(MgErr(Read(later, "error")), err) << "wrong error for a reference in a variant";
    }
    EXPECT_EQ(KQRefRelease(ofProgram), kNoErr);
}

// Events aren't opened: the client knows this one from a panel.
TEST_F(RefsFromClients, LeadToEventsThatTheyHaveSeen)
{
    const uint32_t offers = Open("/c/offers.kq"), rings = Open("/c/rings.kq");
    Run(offers, false);
    const TimeLimit limit;
    const TDR type = TerminalOf(offers, 0);
    uint32_t event = 0;
    RunUntil([&] { return (event = Get<uint32_t>(Find("/c/offers.kq"), 0)) != 0; });
    const auto ring = [&] {
        Write(rings, "event", type, &event);
        Run(rings, true);
        return MgErr(Read(rings, "error"));
    };
    EXPECT_NE(ring(), kNoErr) << "the client could use an event's number that it had only guessed";
    EXPECT_EQ(Read(offers, "event"), event);
    EXPECT_EQ(ring(), kNoErr);
    EXPECT_EQ(Do(offers, 1004, {NoValue()}), kNoErr);
}

// A client's machine may connect anew at any time, and one program may have several connections.
TEST_F(RefsFromClients, LeadToEventsThatTheirMachineHasSeen)
{
    const uint32_t offers = Open("/c/offers.kq");
    Run(offers, false);
    const TimeLimit limit;
    const TDR type = TerminalOf(offers, 0);
    RunUntil([&] { return Get<uint32_t>(Find("/c/offers.kq"), 0) != 0; });
    const uint32_t event = Read(offers, "event");
    std::unique_ptr<TestClient> first = std::move(m_client);
    for (const char* const when : {"beside the first connection", "after it"}) {
        m_client = std::make_unique<TestClient>(PortForCallers(), [](const auto& done) { RunUntil(done); });
        ASSERT_EQ(m_client->Greet().header.err, kNoErr);
        const uint32_t rings = Open("/c/rings.kq");
        Write(rings, "event", type, &event);
        Run(rings, true);
        EXPECT_EQ(MgErr(Read(rings, "error")), kNoErr) << when;
        first = nullptr;
    }
}

TEST_F(RefsFromClients, LeadToEventsThatTheyHaveSeenInTexts)
{
    const uint32_t offers = Open("/c/offers.kq"), rings = Open("/c/rings.kq");
    Run(offers, false);
    const TDR type = TerminalOf(offers, 0);
    uint32_t event = 0;
    RunUntil([&] { return (event = Get<uint32_t>(Find("/c/offers.kq"), 0)) != 0; });
    const auto ring = [&] {
        WriteFlat(rings, "event", type, event);
        Run(rings, true);
        return MgErr(Read(rings, "error"));
    };
    EXPECT_NE(ring(), kNoErr) << "the client could use an event's number that it had only guessed";
    EXPECT_EQ(ReadFlat(offers, "event"), event);
    EXPECT_EQ(ring(), kNoErr);
    EXPECT_EQ(Do(offers, 1004, {NoValue()}), kNoErr);
}

// The types of the terminals tell which kind of reference these have.
TEST_F(RefsFromClients, ComeBackToQueuesNotifiersEventsAndValues)
{
    constexpr const char* kNames[][2] = {{"queue", "itsQueue"}, {"notifier", "itsNotifier"}, {"event", "itsEvent"}, {"value", "itsValue"}};
    const uint32_t pledges = Open("/c/pledges.kq");
    Gexon* const unit = Find("/c/pledges.kq");
    Run(pledges, false);
    RunUntil([=] { return Get<uint8_t>(unit, 8) != 0; });
    for (uint32_t i = 0; i < std::size(kNames); i++) {
        const uint32_t ref = Read(pledges, kNames[i][1]);
        EXPECT_NE(ref, 0u) << kNames[i][1];
        Write(pledges, kNames[i][0], TerminalOf(pledges, i), &ref);
        EXPECT_EQ(Get<uint32_t>(unit, int32_t(i)), ref) << kNames[i][0];
    }
    RunForAWhileUntil([=] { return !IsActive(unit); });
    EXPECT_FALSE(IsActive(unit)) << "the unit still waits for references that it has received";
}

}  // namespace
