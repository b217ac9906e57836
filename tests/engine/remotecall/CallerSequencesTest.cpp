// Clients on the network open a unit, call it and release it. They connect and disconnect at any time, also during a call or a message, while
// the unit's file is replaced: clients that have the unit keep the old one. When memory is short, clients are told so or disconnected, and no
// client waits for ever. A model says what each client has to receive.
#include "engine/support/Peers.h"
#include "engine/support/RunningEngine.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/TestClient.h"
#include "remotecall/TSServer.h"
#include "server/refs/KQRef.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDFunction.h"
#include <functional>
#include <set>

namespace {

constexpr const char* kPlace = "/c/calc.kq";

class CallerSequences : public RunningEngine {
protected:
    CallerSequences() : RunningEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        TSAllowIncomingConnections();
        Gexon* const unit = Load("sum.kq");
        m_pane = unit->GetCPTM();
        RemoveUnit(unit);
        m_typeSize = BodyOf([this](TCPServerPacket& packet) { packet.PutTypeDescriptor(TDRFunction(m_pane).GetEltTD(2), gJQEditorVersion); }).size();
    }
    void TearDown() override
    {
        m_callers.clear();
        RunningEngine::TearDown();
    }

    struct Caller {
        std::unique_ptr<TestClient> line;
        std::vector<uint32_t> refs;
        bool isCutOff = false;
    };
    // The unit that all clients open and call.
    struct Unit {
        std::string file;
        uint32_t runs = 0;    // runs that clients were told of
        uint32_t unsure = 0;  // runs that may have happened besides, as no client was told of their end
    };

    // -- Messages

    static constexpr uint32_t kRequest = 77;
    static constexpr uint32_t kNotMine = 0x12345;

    static std::string Number(int32_t value)
    {
        const std::string bytes = BodyOf([&](TCPServerPacket& packet) {
            packet.PutTypeDescriptor(GetiL(), gJQEditorVersion);
            packet.PutData(&value, GetiL(), gJQEditorVersion);
        });
        return TestClient::Longs({uint32_t(bytes.size())}) + bytes;
    }
    static std::string Call(uint32_t ref, int32_t left, int32_t right)
    {
        return TestClient::Message(kTSCallSend, kRequest, TestClient::Longs({ref}) + Number(left) + Number(right) + TestClient::Longs({1, 1}));
    }
    static uint32_t LongAt(const std::string& bytes, size_t place)
    {
        uint32_t value = 0;
        if (place + sizeof value <= bytes.size())
            std::memcpy(&value, &bytes[place], sizeof value);  // this machine is big-endian
        return value;
    }
    // The two inputs come first, without values. Then each output has its size, its type and its value.
    std::pair<int32_t, uint32_t> Results(const std::string& body) const
    {
        constexpr size_t kLong = sizeof(uint32_t), kTotal = 2 * kLong;
        const size_t count = kTotal + kLong + LongAt(body, kTotal);
        return {int32_t(LongAt(body, kTotal + kLong + m_typeSize)), LongAt(body, count + kLong + m_typeSize)};
    }
    // Serves these clients until each of them has an answer or was disconnected.
    void Serve(const std::vector<Caller*>& asking)
    {
        std::optional<FailingAllocation> failing;
        if (m_sequence->OneIn(3)) {
            const auto after = int32_t(m_sequence->Below(1u << m_sequence->Below(12)));
            m_sequence->Note("(no memory after " + std::to_string(after) + ")");
            failing.emplace(after);
        }
        RunUntil([&] { return std::ranges::all_of(asking, [](const Caller* caller) { return caller->line->HasNews(); }); });
        m_wasShort |= failing && FailingAllocation::HasFailed();
    }
    // Returns the answer's body; nothing if memory was short, and the client was told so or disconnected.
    std::optional<std::string> Hear(Caller& caller, MgErr expected = kNoErr)
    {
        TSReply reply{};
        if (const MgErr err = caller.line->Receive(&reply.header, sizeof reply.header)) {
            EXPECT_TRUE(m_wasShort) << err;
            caller.isCutOff = true;
            return {};
        }
        reply.body.resize(reply.header.length);
        EXPECT_EQ(caller.line->Receive(reply.body.data(), int32_t(reply.body.size())), kNoErr);
        EXPECT_TRUE(reply.header.msg == kTSServerSaysHeaveno || reply.header.uniqueID == kRequest);
        EXPECT_TRUE(reply.header.err == expected || (m_wasShort && reply.header.err)) << reply.header.err;
        return reply.header.err ? std::nullopt : std::optional(reply.body);
    }
    std::optional<std::string> Ask(Caller& caller, const std::string& message, MgErr expected = kNoErr)
    {
        caller.line->SendBytes(message);
        Serve({&caller});
        return Hear(caller, expected);
    }
    // The engine may have run out of memory after it had sent its answers. So this asks each client whether it is still connected.
    void ForgetWhoWasCutOff()
    {
        for (Caller& caller : m_callers)
            if (m_wasShort && !caller.isCutOff) {
                TSMessageHeader answer{};
                caller.line->Send(kTSPingSend, kRequest);
                caller.isCutOff = caller.line->Receive(&answer, sizeof answer) != kNoErr;
            }
        m_wasShort = false;
        std::erase_if(m_callers, [](const Caller& caller) { return caller.isCutOff; });
    }

    // -- Actions of the clients

    uint32_t Below(uint32_t limit) { return m_sequence->Below(limit); }
    size_t Users() const
    {
        size_t users = 0;
        for (const Caller& caller : m_callers)
            users += caller.refs.size();
        return users;
    }
    void Come()
    {
        m_sequence->Note("a client connects");
        const auto port = PortForCallers();
        constexpr uint32_t kThisMachine = 0x7F000001;
        m_callers.push_back({std::make_unique<TestClient>(port, [](const auto& done) { RunUntil(done); }, kThisMachine), {}});
        Caller& caller = m_callers.back();
        const bool isIn = Ask(caller, TestClient::Message(kTSClientSaysHeaveno, 6, TestClient::Longs({gJQEditorVersion, 0}))).has_value();
        caller.isCutOff = !isIn;
        if (isIn && m_sequence->OneIn(2)) {
            m_sequence->Note("the client sends its user's name");
            (void)Ask(caller, TestClient::Message(kTSSecCredentialsSend, kRequest, TestClient::Longs({4}) + "Anna"));
        }
    }
    void Open(Caller& caller)
    {
        m_sequence->Note("a client opens the unit");
        const bool isFirst = !Users();
        const std::optional<std::string> answer = Ask(caller, TestClient::Message(kTSGetKQRefSend, kRequest, RequestForUnit(kPlace, m_pane)));
        if (!answer)
            return;
        if (isFirst)
            m_unit = {m_file};
        caller.refs.push_back(LongAt(*answer, 0));
    }
    void GiveBack(Caller& caller)
    {
        std::swap(caller.refs[Below(uint32_t(caller.refs.size()))], caller.refs.back());
        m_sequence->Note("a client releases its reference");
        const std::string release = TestClient::Message(kTSReleaseRef, caller.refs.back());
        caller.refs.pop_back();
        (void)Ask(caller, release + TestClient::Message(kTSPingSend, kRequest));
    }
    void CallWrongly(Caller& caller)
    {
        m_sequence->Note("a client calls by a reference that isn't its own");
        uint32_t ref = kNotMine;
        for (const Caller& other : m_callers)
            if (&other != &caller && !other.refs.empty())
                ref = other.refs.front();
        (void)Ask(caller, Call(ref, 1, 2), kArgErr);
    }
    // All clients that have the unit call it at once, and each must get its own result.
    void CallTogether()
    {
        m_sequence->Note("all clients call the unit at once");
        struct Asked {
            Caller* caller;
            int32_t left, right;
        };
        std::vector<Asked> all;
        std::vector<Caller*> asking;
        for (Caller& caller : m_callers)
            if (!caller.refs.empty()) {
                const auto left = int32_t(Below(1000)), right = int32_t(Below(1000));
                all.push_back({&caller, left, right});
                asking.push_back(&caller);
                caller.line->SendBytes(Call(caller.refs[Below(uint32_t(caller.refs.size()))], left, right));
            }
        Serve(asking);
        std::set<uint32_t> counts{m_unit.runs};
        const uint32_t most = m_unit.runs + m_unit.unsure + uint32_t(all.size());
        for (const Asked& asked : all) {
            const std::optional<std::string> answer = Hear(*asked.caller);
            if (!answer)
                continue;
            const auto [total, count] = Results(*answer);
            EXPECT_EQ(total, m_unit.file == "sum.kq" ? asked.left + asked.right : asked.left - asked.right);
            EXPECT_TRUE(count > m_unit.runs && count <= most) << count;
            EXPECT_TRUE(counts.insert(count).second) << "two calls have the same run number";
        }
        m_unit.runs = *counts.rbegin();
        m_unit.unsure = most - m_unit.runs;
    }
    void Leave()
    {
        const size_t who = Below(uint32_t(m_callers.size()));
        Caller& caller = m_callers[who];
        switch (Below(4)) {
        case 0:
            m_sequence->Note("a client says goodbye");
            caller.line->Send(kTSClientBye, 0);
            break;
        case 1: {
            const std::string message = TestClient::Message(kTSGetKQRefSend, kRequest, RequestForUnit(kPlace, m_pane));
            m_sequence->Note("a client vanishes in the middle of a message");
            caller.line->SendBytes(message.substr(0, Below(uint32_t(message.size()))));
            break;
        }
        case 2:
            if (!caller.refs.empty()) {
                m_sequence->Note("a client vanishes in the middle of a call");
                caller.line->SendBytes(Call(caller.refs.back(), 1, 2));
                m_unit.unsure++;
                break;
            }
            [[fallthrough]];
        default: m_sequence->Note("a client vanishes");
        }
        m_callers.erase(m_callers.begin() + int32_t(who));
    }
    void Replace()
    {
        static const char* const kFiles[] = {"sum.kq", "less.kq"};
        m_file = m_sequence->OneOf(kFiles);
        m_sequence->Note("the unit's file is replaced by " + m_file);
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + m_file, RootFolder() + kPlace, std::filesystem::copy_options::overwrite_existing);
    }
    void Step()
    {
        if (m_callers.empty() || (m_callers.size() < 4 && m_sequence->OneIn(5)))
            return Come();
        Caller& caller = m_callers[Below(uint32_t(m_callers.size()))];
        switch (Below(10)) {
        case 0: return Leave();
        case 1: return Replace();
        case 2: return CallWrongly(caller);
        case 3: case 4: return caller.refs.empty() ? Open(caller) : GiveBack(caller);
        case 5: case 6: return Open(caller);
        default: CallTogether();
        }
    }
    // The unit must be loaded as long as a client has it, and each client must have its connection.
    void Compare()
    {
        RunUntil([this] {
            return TSConnectionCount() == int32_t(m_callers.size()) && gKQRefJar.Size() == int32_t(Users()) && !Find(kPlace) == !Users();
        });
    }

    Sequence* m_sequence = nullptr;
    bool m_wasShort = false;  // memory was short in this step
    TDR m_pane;
    size_t m_typeSize = 0;  // the size of an output's type in messages, the same for both outputs, as their names are equally long
    std::string m_file;  // the name of the file that was copied there last
    Unit m_unit;
    std::vector<Caller> m_callers;
};

}  // namespace

// A client that can't open the unit for lack of memory doesn't disturb clients that have it or open it later.
TEST_F(CallerSequences, OpenItOnceThereIsMemory)
{
    const TimeLimit limit;
    Place("sum.kq");
    const std::string open = TestClient::Message(kTSGetKQRefSend, kRequest, RequestForUnit("/c/sum.kq", m_pane));
    const auto port = PortForCallers();
    const auto come = [=] {
        auto client = std::make_unique<TestClient>(port, [](const auto& done) { RunUntil(done); });
        EXPECT_EQ(client->Greet().header.err, kNoErr);
        return client;
    };
    const auto first = come();
    first->SendBytes(open);
    const uint32_t ref = LongAt(first->Receive().body, 0);
    bool hasFailed = true;
    for (int32_t after = 0; hasFailed && !HasFailure(); after++) {
        SCOPED_TRACE(after);
        const auto unlucky = come();
        unlucky->SendBytes(open);
        {
            const FailingAllocation fails(after);
            RunUntil([&] { return unlucky->HasNews(); });
            hasFailed = FailingAllocation::HasFailed();
        }
        const auto next = come();
        next->SendBytes(open);
        EXPECT_EQ(next->Receive().header.err, kNoErr);
        first->SendBytes(Call(ref, 1, 2));
        EXPECT_EQ(Results(first->Receive().body).first, 3);
    }
}

// The engine sends nothing else in place of a value that lacks memory, however long the shortage lasts.
TEST_F(CallerSequences, HearWholeValuesOrThatMemoryIsShort)
{
    constexpr uint32_t kUnits = 2, kReads = 1, kName = 500;
    Place("sum.kq");
    const auto port = uint16_t(GetRemoteCallServer()->ListeningPort(GetMyComputerJQContext()));
    std::unique_ptr<TestClient> client;
    uint32_t ref = 0;
    const auto come = [&] {
        client = std::make_unique<TestClient>(port, [](const auto& done) { RunUntil(done); });
        EXPECT_EQ(client->Greet().header.err, kNoErr);
        client->SendBytes(TestClient::Message(kTSGetKQRefSend, kRequest, RequestForUnit("/c/sum.kq", m_pane)));
        ref = LongAt(client->Receive().body, 0);
    };
    const std::string text = BodyOf([](TCPServerPacket& packet) { packet.PutTypeDescriptor(GetStringTD(), gJQEditorVersion), packet.Align2(); });
    const auto call = [&] { return TestClient::Message(kTSCallSend, kRequest, TestClient::Longs({ref}) + Number(40) + Number(2) + TestClient::Longs({1, 0})); };
    const auto askForName = [&] {
        return TestClient::Message(kTSKQAttrVectorSend, kRequest,
                                   TestClient::Longs({ref, kUnits, 1, kReads, kName, uint32_t(text.size())}) + text + TestClient::Longs({0}));
    };
    for (const std::function<std::string()>& request : {std::function<std::string()>(call), std::function<std::string()>(askForName)}) {
        come();
        client->SendBytes(request());
        const std::string whole = client->Receive().body;
        EXPECT_GT(whole.size(), 10u);
        for (const int32_t inARow : {1, 4}) {
            bool hasFailed = true;
            for (int32_t after = 0; hasFailed && !HasFailure(); after++) {
                SCOPED_TRACE(std::to_string(inARow) + " after " + std::to_string(after));
                client->SendBytes(request());
                {
                    const FailingAllocation fails(after, inARow);
                    RunUntil([&] { return client->HasNews(); });
                    hasFailed = FailingAllocation::HasFailed();
                }
                TSReply reply{};
                if (client->Receive(&reply.header, sizeof reply.header)) {
                    come();  // the client was disconnected
                    continue;
                }
                reply.body.resize(reply.header.length);
                EXPECT_EQ(client->Receive(reply.body.data(), int32_t(reply.body.size())), kNoErr);
                const auto err = MgErr(reply.header.err || reply.body == whole ? reply.header.err : LongAt(reply.body, 2 * sizeof(uint32_t)));
                EXPECT_TRUE(reply.body == whole || err == kMemErr) << err;
            }
        }
    }
}

TEST_F(CallerSequences, HearWhatTheirUnitSays)
{
    RunSequences(10, [this](Sequence& sequence) {
        const TimeLimit limit;
        m_sequence = &sequence;
        Replace();
        for (int32_t i = 0; i < 60 && !HasFailure(); i++) {
            Step();
            ForgetWhoWasCutOff();
            Compare();
        }
        m_callers.clear();
        Compare();
    });
}
