// What clients may do that were admitted to call units. They connect over sockets, and send only references that they were given.
#include "config/ConfigManager.h"
#include "context/ContextConfig.h"
#include "context/JQTarget.h"
#include "engine/support/RunningEngine.h"
#include "platform/CpuLoad.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/TCPServerPacket.h"
#include "remotecall/TestClient.h"
#include "remotecall/TSServer.h"
#include "support/ClassFiles.h"
#include "support/Texts.h"
#include "server/refs/KQRef.h"
#include "server/running/RunKQMethod.h"
#include "server/ServerCalls.h"
#include "server/properties/ValueCell.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/TestDatum.h"
#include <fstream>
#include <tuple>

namespace {

using namespace std::string_literals;

// Both are loopback addresses, so one machine can play two. The fixture's settings admit both to
// the server, but only the first one matches RTTarget.TcpAccess and counts as a development host.
constexpr uint32_t kHostsAddress = 0x7F000001, kOthersAddress = 0x7F000002;
constexpr uint32_t kTargetClass = 91;

// A value of a type, as clients send it.
struct Value {
    // The constructors aren't explicit, so a list such as {Nothing(), "theirs", "7", 0u} turns
    // into Values by itself. An empty type leaves datum null, so Cell() may only be used on a
    // Value that has a type.
    Value(const TDR& itsType) : type(itsType), datum(itsType ? std::make_shared<TestDatum>(itsType) : nullptr) {}  // the type's default value
    // A std::string must be wrapped in a string_view by the caller, as C++ doesn't chain two
    // user-defined conversions.
    Value(std::string_view text) : Value(GetStringTD()) { Cell().PutText(text); }
    // Without this overload a literal would become a bool, because C++ converts a pointer to bool
    // more readily than to a string_view.
    Value(const char* text) : Value(std::string_view(text)) {}
    Value(const std::vector<std::string>& texts) : Value(GetStr1DTD()) { Cell().PutTexts(texts); }
    Value(const PathRef& path) : Value(GetPathTD()) { Cell().PutPath(&path); }
    Value(bool on) : Value(GetBoolTD()) { Cell().PutBool(on); }
    Value(uint32_t number) : Value(GetuL()) { Cell().PutNumber(number); }
    ValueCell Cell() const { return ValueCell(datum->Data()); }

    TDR type;
    // Copies of a Value share this datum, so a change through the Cell() of one copy shows in the
    // others.
    std::shared_ptr<TestDatum> datum;
    // Set if the client wants the value back. Ask() then sends the type without data.
    bool isRead = false;
};
// Makes a parameter or property that is to be answered: the request carries its type and the flag
// kParamIsRead, and the value comes back in the reply.
Value Wanted(const TDR& type)
{
    Value value(type);
    value.isRead = true;
    return value;
}
// A parameter that is left out. It has neither type nor datum, and Ask() sends it as a length of
// zero.
Value Nothing() { return Value(TDR()); }

// Builds requests word by word and sends them over the connection of TestClient. The public
// methods choose the message and the words at its head, and Ask() appends the values, sends
// everything and takes the error and the first value from the answer. Open() and
// CallWithoutValues() have layouts of their own and don't use Ask().
class RightsClient : public TestClient {
public:
    RightsClient(uint16_t port, RunUntil runUntil, uint32_t from) : TestClient(port, std::move(runUntil), from)
    {
        // A client that isn't admitted fails here already, and not only at its first request.
        EXPECT_EQ(Greet().header.err, kNoErr);
    }

    MgErr Call(uint32_t method, const std::vector<Value>& parameters, uint32_t* result = nullptr) { return CallOf(0, method, parameters, result); }
    MgErr CallOf(uint32_t app, uint32_t method, const std::vector<Value>& parameters, uint32_t* result = nullptr)
    {
        return Ask(kTSAppDoMethodSend, Longs({app, method}), 0, parameters, result);
    }
    MgErr CallUnit(uint32_t unit, uint32_t method, const std::vector<Value>& parameters, uint32_t* result = nullptr)
    {
        return Ask(kTSKQDoMethodSend, Longs({unit, kClassUnit, method}), 0, parameters, result);
    }
    MgErr Write(uint32_t property, const Value& value) { return Ask(kTSAppAttrVectorSend, Longs({0}), property, {value}, nullptr); }
    MgErr Read(uint32_t property, const TDR& type, uint32_t* value = nullptr, uint32_t app = 0)
    {
        return Ask(kTSAppAttrVectorSend, Longs({app}), property, {Wanted(type)}, value);
    }
    MgErr ReadOfTarget(uint32_t target, uint32_t property, const TDR& type)
    {
        return Ask(kTSJQTargetAttrVectorSend, Longs({target, kTargetClass}), property, {Wanted(type)}, nullptr);
    }
    MgErr CallTarget(uint32_t target, uint32_t method, const std::vector<Value>& parameters)
    {
        return Ask(kTSJQTargetMethSend, Longs({target, kTargetClass, method}), 0, parameters, nullptr);
    }
    // If this is false, Ask() returns kNoErr right after sending, so its result says nothing about
    // the request. Open() and CallWithoutValues() wait in either case.
    bool waits = true;  // for the answers

    MgErr ReadByPath(const std::vector<uint32_t>& path, const TDR& type)
    {
        // The path takes the place of the property number: ~0, the number of steps, then the
        // steps. {144, 122} becomes the words ~0, 2, 144, 122.
        m_path = Longs({~0u, uint32_t(path.size())});
        for (const uint32_t step : path)
            m_path += Longs({step});
        const MgErr err = Read(0, type);
        // Ask() sends the path with every property as long as m_path isn't empty, so it must be
        // cleared before the next request.
        m_path.clear();
        return err;
    }
    std::vector<uint32_t> Applications()
    {
        uint32_t count = 0;
        // Read() returns only the first word of the value, which is the length of the array, and
        // leaves all its words in m_words. The references stand behind the length, hence i + 1
        // below. After an error the count is 0 and the list stays empty.
        EXPECT_EQ(Read(104, GetAppRef1DTD(), &count), kNoErr);
        std::vector<uint32_t> refs(count);
        for (size_t i = 0; i < count; i++)
            refs[i] = m_words[i + 1];
        return refs;
    }
    MgErr Open(uint32_t app, const char* path, uint32_t* unit = nullptr)
    {
        const PathRef file(path, PathRef::kStringUnix);
        // The size of the path goes out before the path itself, so the path is first put into a
        // packet of its own, just to measure it.
        TCPServerPacket measured, packet;
        const auto size = uint32_t(measured.PutPath(file));
        EXPECT_EQ(packet.Build([&] {
            for (const uint32_t word : {app, 0u, size})
                packet.PutLong(word);
            packet.PutPath(file);
            // The path may have an odd length, and the word behind it has to start at an even
            // position.
            packet.Align2();
            packet.PutLong(0);
        }), kNoErr);
        Send(kTSGetKQRefSend, 5, Bytes(packet));
        const TSReply reply = Receive();
        // After an error the unit becomes 0, so the caller doesn't go on with a reference from an
        // earlier call.
        if (unit)
            *unit = reply.header.err ? 0 : Words(reply.body, 0)[0];
        return reply.header.err;
    }
    // Returns the error with which a call is refused, or the answer to a call without values.
    MgErr CallWithoutValues(uint32_t unit)
    {
        Send(kTSCallSend, 5, Longs({unit}) + std::string(64, '\0'));
        return Receive().header.err;
    }

private:
    static std::string Bytes(TCPServerPacket& packet)
    {
        // The size is taken first, while the packet still has its contents. ReleasePacket() then
        // hands the memory over to AutoDSPtr, which keeps it until the string has been copied.
        const uint32_t size = packet.GetSize();
        const AutoDSPtr<uint8_t*> bytes(packet.ReleasePacket());
        return std::string(bytes.Get(), bytes.Get() + size);
    }
    static std::vector<uint32_t> Words(const std::string& bytes, size_t at)
    {
        // An empty body gives three zeros, so Words(body, 0)[2] can be read even then. The
        // position must not lie behind the end of the bytes, as the subtraction below would wrap
        // around.
        std::vector<uint32_t> words(bytes.size() / sizeof(uint32_t) + 3);  // zeros at the end, as the connection may be closed
        std::memcpy(words.data(), bytes.data() + at, bytes.size() - at);
        return words;
    }
    // Sends the head, the number of values, and for each value its flags, its property number or
    // path, its size and its bytes. Methods have no property number, as their parameters go by
    // position. Requests for properties end with one more zero. Write(150, value) thus sends 0, 1,
    // 0, 150, the size, the bytes and 0.
    MgErr Ask(TSMessage message, const std::string& head, uint32_t property, const std::vector<Value>& values, uint32_t* result)
    {
        const bool isMethod = message != kTSAppAttrVectorSend && message != kTSJQTargetAttrVectorSend;
        std::string body = head + Longs({uint32_t(values.size())});
        for (const Value& value : values) {
            TCPServerPacket packet;
            EXPECT_EQ(packet.Build([&] {
                if (!value.type)
                    return;
                packet.PutTypeDescriptor(value.type, gJQEditorVersion);
                if (!value.isRead)
                    packet.PutData(value.datum->Data(), value.type, gJQEditorVersion);
                // A value such as a bool can end at an odd position, and the words of the next
                // value must start at an even one.
                packet.Align2();
            }), kNoErr);
            const std::string bytes = value.type ? Bytes(packet) : "";
            body += Longs({(value.isRead ? uint32_t(kParamIsRead) : 0) | (m_path.empty() ? 0 : uint32_t(kParamHasPath))});
            body += isMethod ? "" : m_path.empty() ? Longs({property}) : m_path;
            body += Longs({uint32_t(bytes.size())}) + bytes;
        }
        Send(message, 5, body + (isMethod ? "" : Longs({0})));
        // The answer stays in the connection. A later Receive() would get it instead of its own,
        // so a client that has stopped waiting shouldn't start again.
        if (!waits)
            return kNoErr;
        const TSReply reply = Receive();
        // A method has only the error in the header. A request for properties can succeed as a
        // whole although its one property failed, and that error is the third word of the body.
        const MgErr err = reply.header.err || isMethod ? reply.header.err : MgErr(Words(reply.body, 0)[2]);
        if (result)
            *result = err ? 0 : FirstNumber(reply.body, isMethod);
        return err;
    }
    // Returns the first value of the answer, which stands behind its type.
    uint32_t FirstNumber(const std::string& body, bool isMethod)
    {
        // The helper reads from a handle, so the body is copied into one that lives until this
        // method returns.
        const AutoDSHandle<UHandle> copy(DSNewHClr(body.size()));
        std::memcpy(*copy.Get(), body.data(), body.size());
        TCPPacketInflateHelper reader(nullptr, copy.Get());
        // Three words stand before the first value in the answer of a method, and six in the
        // answer for a property, among them the property's own error.
        reader.Skip((isMethod ? 3 : 6) * sizeof(uint32_t));
        (void)reader.ReadTypeDescriptor(true, gJQEditorVersion, nullptr);
        // The reader now stands behind the type, at the data. With 60 bytes in the body and 8 of
        // them left, the data starts at 60 - 8 = 52. All words from there on are kept, not only
        // the first.
        m_words = Words(body, body.size() - size_t(reader.Left()));
        reader.Skip(uint32_t(reader.Left()));
        return m_words[0];
    }

    // The words of the last value that was read, from which Applications() takes the elements of
    // the array. They are replaced only when a result was asked for and there was no error.
    std::vector<uint32_t> m_words;
    // Stands in for the property number while ReadByPath() runs, and is empty otherwise.
    std::string m_path;
};

// Clients may use only one unit, and only one machine may be a development host.
class ClientRights : public RunningEngine {
protected:
    // Port 0 lets the system choose a free port, which SetUp() asks for afterwards. The settings
    // of a derived fixture are appended as further lines, so each of them must end with a line
    // break.
    explicit ClientRights(const std::string& settings = "")
        : RunningEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.*\"\nserver.kq.access=\"+sum.kq\"\n"
                        "RTTarget.TcpAccess=\"+127.0.0.1\"\nRT_FPProtocol.Port=0\n" + settings) {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        // This unit matches server.kq.access and tally.kq doesn't, so the tests have one unit that
        // clients may open and one that they may not.
        Place("sum.kq");
        Place("tally.kq");
        TSAllowIncomingConnections();
        m_port = PortForCallers();
    }
    void TearDown() override
    {
        // This closes the connections, but the engine notices it only while it runs. Hence the
        // wait for the count to reach 0 before the engine itself is taken down.
        m_clients.clear();
        RunUntil([] { return !TSConnectionCount(); });
        RunningEngine::TearDown();
    }
    RightsClient& Connect(uint32_t from = kOthersAddress) { return ConnectTo(m_port, from); }
    RightsClient& ConnectTo(uint16_t port, uint32_t from)
    {
        // The clients are held by pointers, so the returned reference remains valid when the
        // vector grows and a test connects more of them. It ends with m_clients.clear(). The
        // lambda keeps the engine running while a client waits for its answer.
        return *m_clients.emplace_back(std::make_unique<RightsClient>(port, [](const auto& done) { RunUntil(done); }, from));
    }

    std::vector<std::unique_ptr<RightsClient>> m_clients;
    uint16_t m_port = 0;  // the port of the main application
};

}  // namespace

TEST_F(ClientRights, WriteNoSettingThatDecidesWhoMayWhat)
{
    RightsClient &client = Connect(), &host = Connect(kHostsAddress);
    const std::string before = GetPrefs();
    // Each combination of method, flag and name must be refused. One name has a space in front,
    // other capitals and a control character at its end, and must be treated like the plain name.
    for (const uint32_t method : {2108u, 2110u})
        for (const uint32_t inMemoryOnly : {0u, 1u})
            for (const std::string& name : {"RTTarget.TcpAccess"s, "server.kq.access"s, "RTTarget.ApplicationPath"s, " SERVER.tcp.Access\x7F"s,
                                            "AutoLaunchKQs"s, "WebServer.ConfigFilePath"s, "DWarnLogPath"s, "CheckSignaturesOnDownload"s})
                EXPECT_EQ(client.Call(method, {Nothing(), std::string_view(name), "+*", inMemoryOnly}), kForbiddenErr) << method << name;
    // The suffix s keeps the zero byte and the text behind it, where a plain literal would end at
    // the zero. As a whole this isn't the name of a protected setting, but the part before the
    // zero is, so the name must be rejected as an argument.
    const std::string endsEarly = "server.kq.access\0theirs"s;
    for (const uint32_t method : {2108u, 2110u})
        for (const uint32_t inMemoryOnly : {0u, 1u})
            EXPECT_EQ(client.Call(method, {Nothing(), std::string_view(endsEarly), "+*", inMemoryOnly}), kArgErr) << method;
    // "server.kq.access" has 16 characters, and 239 spaces fill it up to 255. If the rest were cut
    // off and the spaces trimmed, the protected name would be left, so this has to be refused like
    // the name itself.
    const std::string cutOff = "server.kq.access" + std::string(255 - 16, ' ') + "and more than a name has room for";
    EXPECT_EQ(client.Call(2110, {Nothing(), std::string_view(cutOff), "+*", 0u}), kForbiddenErr);
    EXPECT_EQ(GetPrefs(), before);
    // Other names can still be written, so the refusals above concern the names and not the
    // methods. The host may even write a name that was refused to the client.
    EXPECT_EQ(client.Call(2108, {Nothing(), "theirs", "7", 0u}), kNoErr);
    EXPECT_NE(GetPrefs().find("theirs=\"7\""), std::string::npos);
    EXPECT_EQ(host.Call(2110, {Nothing(), "RTTarget.TcpAccess", "+127.0.0.*", 0u}), kNoErr);
    EXPECT_NE(GetPrefs().find("127.0.0.*"), std::string::npos);
}

// The engine reads the whole file at each start, and writes it with each setting.
TEST_F(ClientRights, FillNoSettingsFile)
{
    RightsClient &client = Connect(), &host = Connect(kHostsAddress);
    // These are 102400 and 51200 bytes. A single value of the first size is refused to a client,
    // and one of the second size is accepted.
    const std::string tooLong(100 << 10, 'x'), isLong(50 << 10, 'x');
    for (const uint32_t method : {2108u, 2110u}) {
        EXPECT_EQ(client.Call(method, {Nothing(), "theirs", std::string_view(tooLong), 0u}), kForbiddenErr);
        EXPECT_EQ(client.Call(method, {Nothing(), "theirs", std::string_view(isLong), 0u}), kNoErr);
    }
    MgErr err = kNoErr;
    // A hundred values of 50 KB would come to about 5 MB, so a limit on the whole must end the
    // loop early. Below 2 MB there is room for some 40 of them.
    for (int32_t i = 0; i < 100 && !err; i++)
        err = client.Call(2108, {Nothing(), std::string_view("theirs" + std::to_string(i)), std::string_view(isLong), 0u});
    EXPECT_EQ(err, kForbiddenErr);
    EXPECT_LT(GetPrefs().size(), 2u << 20);
    // Neither limit holds for the host: the value was too long for the client, and the settings
    // are already full for it.
    EXPECT_EQ(host.Call(2108, {Nothing(), "the host's", std::string_view(tooLong), 0u}), kNoErr);
}

// A PC program may set some values, start a unit and end without waiting for the answers.
TEST_F(ClientRights, IncludeWhatTheyAskForBeforeTheyLeave)
{
    constexpr int32_t kCount = 3, kRuns = 10;
    EXPECT_EQ(Connect().Open(0, "/c/sum.kq"), kNoErr);
    Gexon* const unit = Find("/c/sum.kq");
    ASSERT_TRUE(unit);
    // Otherwise the unit could be unloaded when its last client leaves, and both the pointer and
    // the count of its runs would be lost between the rounds.
    unit->SetPurgeability(false);
    for (int32_t i = 1; i <= kRuns; i++) {
        uint32_t ref = 0;
        RightsClient& client = Connect();
        EXPECT_EQ(client.Open(0, "/c/sum.kq", &ref), kNoErr);
        client.waits = false;
        // The answers to these reads are never fetched. They stand before the run, so the run may
        // still be waiting when the connection closes, which is the case to be tested.
        for (int32_t asked = 0; asked < 5; asked++)
            (void)client.Read(2, GetStringTD());
        (void)client.CallUnit(ref, kRunMethod, {Nothing(), false, false});
        // In the first round this also closes the client that opened the unit before the loop.
        m_clients.clear();
        // Both conditions are needed: the connection may be gone while the unit is still running,
        // and the count would be read too early.
        RunUntil([=] { return !TSConnectionCount() && !IsActive(unit); });
        // After round i the unit must have run exactly i times, so no run was dropped and none was
        // done twice.
        ASSERT_EQ(Get(unit, kCount), i);
    }
    unit->SetPurgeability(true);
}

// A command of the target needs a place for its output, even if nobody reads it.
TEST_F(ClientRights, IncludeCommandsOfTheTargetBeforeTheyLeave)
{
    constexpr uint32_t kTarget = 131, kCommand = 0x5D37BC02;
    const uint8_t on = 1;
    Value input(GetJqVariantTD());
    input.Cell().PutVariant(GetBoolTD(), &on);
    RightsClient& client = Connect();
    uint32_t target = 0;
    ASSERT_EQ(client.Read(kTarget, GetJQJQTargetObjRefTD(), &target), kNoErr);
    // From here on no answers are read, so the command below can be judged only by its effect on
    // the engine.
    client.waits = false;
    for (int32_t asked = 0; asked < 5; asked++)
        (void)client.Read(2, GetStringTD());
    (void)client.CallTarget(target, kCommand, {Nothing(), "SetCPUMonitoring", input, Wanted(GetJqVariantTD())});
    m_clients.clear();
    RunUntil([] { return !TSConnectionCount(); });
    CPUUsage usage;
    ThreadTimeGetPrioritizedCPUUsage(&usage);
    // Nobody has received an answer, so the effect has to show that the command was done: with
    // monitoring switched on, the two shares add up to 100.
    EXPECT_DOUBLE_EQ(usage.idle + usage.normal, 100);
    // The switch doesn't belong to the fixture, so the test turns it off again itself.
    SetRTTargetCPULoadMonitoringEnabledState(false);
}

// Clients can't do so by properties and methods of the application either.
TEST_F(ClientRights, OpenNoOtherDoor)
{
    RightsClient &client = Connect(), &host = Connect(kHostsAddress);
    const std::vector<std::string> all = {"+*"};
    const PathRef path("/c/tmp/theirs.txt", PathRef::kStringUnix);
    const std::string before = GetPrefs();
    // Pairs of a property number and the value that the client tries to write. Where only a type
    // is given, as for 48 and 88, the type's default value is sent.
    const std::pair<uint32_t, Value> properties[] = {
        {26, all}, {27, all}, {32, false}, {39, true}, {40, path}, {46, true}, {47, path}, {48, Value(GetuW())}, {49, 1u}, {50, true}, {51, path},
        {52, all}, {53, all}, {78, path}, {88, Value(GetPath1DTD())}, {93, 1u}, {148, "theirs"}, {152, true}, {153, all}};
    for (const auto& [number, value] : properties)
        EXPECT_EQ(client.Write(number, value), kForbiddenErr) << number;
    EXPECT_EQ(client.Call(2019, {Nothing()}), kForbiddenErr) << "a client that isn't the host could disconnect the host";
    EXPECT_EQ(client.Call(2327, {Nothing(), path}), kForbiddenErr);
    EXPECT_EQ(GetPrefs(), before);
    // A refusal alone wouldn't show that nothing was written, so the test also looks for the file
    // that the path names.
    EXPECT_FALSE(std::filesystem::exists(RootFolder() + "/c/tmp/theirs.txt"));
    // Only writing is refused: the same property 27 can be read.
    EXPECT_EQ(client.Read(27, GetStr1DTD()), kNoErr);
    EXPECT_EQ(client.Write(150, Value(GetiL())), kNoErr) << "the compression level affects no access rights, but the client couldn't set it";
    // Once the host has written property 26, the client may open tally.kq, which the settings had
    // kept from it. The client would have gained just that by writing the property itself.
    EXPECT_EQ(host.Write(26, all), kNoErr);
    EXPECT_EQ(client.Open(0, "/c/tally.kq"), kNoErr);
}

// An application remains as long as a client holds it. Other clients can't end that, but the holder can, also over a new connection.
TEST_F(ClientRights, EndNoApplicationThatOthersHold)
{
    constexpr uint32_t kHold = 2147, kLetGo = 2148;
    // These are three different addresses. Holds belong to the address and not to the connection,
    // as the last loop shows.
    RightsClient &holder = Connect(), &stranger = Connect(0x7F000003), &host = Connect(kHostsAddress);
    uint32_t holders = 0;
    EXPECT_EQ(stranger.Call(kLetGo, {Wanted(GetuL())}, &holders), kNoErr) << "a client that holds no unit must get no error";
    for (const uint32_t expected : {1u, 2u, 3u}) {
        EXPECT_EQ(holder.Call(kHold, {Wanted(GetuL())}, &holders), kNoErr);
        EXPECT_EQ(holders, expected);
    }
    EXPECT_EQ(stranger.Call(kLetGo, {Wanted(GetuL())}), kForbiddenErr);
    // With a hold of its own the stranger may end that one, but no more: the count goes from 3 to
    // 4 and back to 3, and the next attempt is refused again.
    EXPECT_EQ(stranger.Call(kHold, {Wanted(GetuL())}), kNoErr);
    EXPECT_EQ(stranger.Call(kLetGo, {Wanted(GetuL())}), kNoErr);
    EXPECT_EQ(stranger.Call(kLetGo, {Wanted(GetuL())}), kForbiddenErr);
    // The host may end a hold of others, so 3 becomes 2.
    EXPECT_EQ(host.Call(kLetGo, {Wanted(GetuL())}, &holders), kNoErr);
    EXPECT_EQ(holders, 2u);
    // Each round connects anew from the holder's address and ends one of the two holds that
    // remain.
    for (const uint32_t expected : {1u, 0u}) {
        EXPECT_EQ(Connect().Call(kLetGo, {Wanted(GetuL())}, &holders), kNoErr);
        EXPECT_EQ(holders, expected);
    }
}

// The terminals, texts and values of a closed unit are closed, too.
TEST_F(ClientRights, LearnNothingOfUnitsThatAreClosed)
{
    const Value nothing = Nothing(), text = Wanted(GetStringTD()), number = Wanted(GetuL()), variant = Wanted(GetJqVariantTD());
    const PathRef open("/c/sum.kq", PathRef::kStringUnix), closed("/c/tally.kq", PathRef::kStringUnix);
    RightsClient& client = Connect();
    for (const PathRef& path : {open, closed}) {
        // Pairs of a method and its parameters, with the path in the second place.
        const std::pair<uint32_t, std::vector<Value>> methods[] = {
            {2053, {nothing, path, text}}, {2054, {nothing, path, text}}, {2107, {nothing, path, number}}, {2143, {nothing, path, number}},
            {2180, {Wanted(GetBoolTD()), path, "tag", variant}}, {2198, {Wanted(GetBoolTD()), path, Wanted(GetStr1DTD())}},
            {2330, {nothing, path, variant}}, {2384, {nothing, path, Wanted(GetPathTD()), text}}};
        // Only the refusal counts, and it must come for tally.kq alone. For sum.kq another error
        // will do, since a method may not find what it looks for, such as the tag.
        for (const auto& [method, parameters] : methods)
            EXPECT_EQ(client.Call(method, parameters) == kForbiddenErr, path.Name() == "tally.kq") << method;
    }
}

// The engine has applications of its own, which have no rules, and clients can make new ones.
TEST_F(ClientRights, AreTheSameInAllApplications)
{
    RightsClient& client = Connect();
    std::vector<uint32_t> applications = client.Applications();
    EXPECT_GE(applications.size(), 4u);
    // Makes room for the new application's reference, which the next call writes into the last
    // element. If that fails, the 0 is caught in the loop.
    applications.push_back(0);
    EXPECT_EQ(client.Call(2069, {Wanted(GetJQObjAppRefTD()), "theirs", Nothing(), Nothing(), Nothing()}, &applications.back()), kNoErr);
    for (const uint32_t application : applications) {
        ASSERT_TRUE(application);
        EXPECT_EQ(client.Open(application, "/c/tally.kq"), kForbiddenErr);
        EXPECT_EQ(client.Open(application, "/c/sum.kq"), kNoErr);
    }
}

// Each application needs memory, and the engine's own programs must always get theirs.
TEST_F(ClientRights, EndWithAThousandApplications)
{
    constexpr int32_t kNewApplication = 2069;
    constexpr size_t kMost = 1000;
    std::vector<uint32_t> made;
    // Makes an application by a direct call on behalf of the given caller, without a socket, and
    // notes its reference. The number in the name keeps the names apart.
    const auto make = [&](const Caller& caller) {
        const AutoDSHandle<LStrHandle> name(NewLStrFromStdString("Number " + std::to_string(made.size())));
        uint32_t app = 0, flags = 0, selector = 1;
        LStrHandle title = name.Get();
        uint8_t stays = 0;
        // The order is that of the method's parameters, and the reference of the new application
        // comes first. The loop below copies each type and pointer into its parameter.
        const std::pair<TDR, void*> values[] = {{GetJQObjAppRefTD(), &app}, {GetStringTD(), &title}, {GetuL(), &selector}, {GetuL(), &flags}, {GetBoolTD(), &stays}};
        JQObjParamRec parameters[std::size(values)];
        for (size_t i = 0; i < std::size(values); i++)
            std::tie(parameters[i].type, parameters[i].data) = values[i];
        const MgErr err = JQAppRefDoMethod(kLocalAppRef, {.method = kNewApplication, .count = 5, .parameters = parameters, .caller = caller});
        if (app)
            made.push_back(app);
        return err;
    };
    // The two differ only in their machine, so the test can show that one machine's applications
    // don't count against another's.
    const Caller client{.mayBeHost = true}, another{.mayBeHost = true, .machine = 0x0A000001};
    // A failed call adds nothing to the list, so without the ASSERT this loop wouldn't end.
    while (made.size() < kMost)
        ASSERT_EQ(make(client), kNoErr) << made.size() << " applications were made";
    EXPECT_EQ(make(client), kMemErr);
    EXPECT_EQ(make(another), kNoErr);
    EXPECT_EQ(make(kLocalCaller), kNoErr);
    // The context is looked up while the reference is still valid. After the release the pointer
    // serves only for the question whether the context still exists.
    const JQContext* const closed = GetContextFromAppRef(made.front());
    EXPECT_EQ(JQAppRefRelease(made.front()), kNoErr);
    // The application ends while the engine runs, not at the release itself, and only then does
    // the client have room for another one.
    RunUntil([=] { return !JQContext::IsValidContext(closed); });
    // The entry is set to 0 and not erased, so the size stays 1002 and the next name is "Number
    // 1002". After an erasure it would be "Number 1001", which the local caller's application
    // already has.
    made.front() = 0;
    EXPECT_EQ(make(client), kNoErr) << "the client has closed an application";
    std::erase(made, 0u);
    for (const uint32_t app : made)
        EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

// A program has loaded another unit in that application.
TEST_F(ClientRights, ListTheirUnitsInAllApplications)
{
    constexpr uint32_t kUnitsForClients = 8;
    RightsClient& client = Connect();
    uint32_t application = 0, unit = 0, ofProgram = 0, count = 0;
    ASSERT_EQ(client.Call(2069, {Wanted(GetJQObjAppRefTD()), "theirs", Nothing(), Nothing(), Nothing()}, &application), kNoErr);
    ASSERT_EQ(client.Open(application, "/c/sum.kq", &unit), kNoErr);
    const PathRef path("/c/tally.kq", PathRef::kStringUnix);
    // This call comes from within the engine and not from a client, so it can load tally.kq, which
    // the client may not open.
    ASSERT_EQ(KQRefGetByPath(application, &path, {.options = kKQRefTrusted}, &ofProgram), kNoErr);
    TestDatum all(GetStr1DTD());
    JQObjParamRec entry{.flags = kParamIsRead, .id = kUnitsForClients, .type = GetStr1DTD(), .data = all.Data()};
    VectorOutcome outcome;
    EXPECT_EQ(JQAppRefAttrVector(application, {{&entry, 1}, kLocalCaller}, &outcome), kNoErr);
    // The local caller sees both units, so the single one in the client's list below is due to the
    // rules and not to a unit that wasn't loaded.
    EXPECT_EQ(ValueCell(all.Data()).Texts().size(), 2u);
    // The first word of an array is its length, so count is the number of units listed.
    EXPECT_EQ(client.Read(kUnitsForClients, GetStr1DTD(), &count, application), kNoErr);
    EXPECT_EQ(count, 1u) << "the client must see only the unit that it may open";
    EXPECT_EQ(KQRefRelease(ofProgram), kNoErr);
}

namespace {

// The same rules as before, but with calls and properties of units switched off. Units can still
// be opened.
class ClientsWithoutCalls : public ClientRights {
protected:
    ClientsWithoutCalls() : ClientRights("server.kq.callsEnabled=False\nserver.kq.propertiesEnabled=False\n") {}
};

}  // namespace

TEST_F(ClientsWithoutCalls, CallNowhere)
{
    constexpr uint32_t kRun = 1003, kReadValue = 1052;
    RightsClient& client = Connect();
    for (const uint32_t application : client.Applications()) {
        uint32_t unit = 0;
        // Opening has to succeed, so that the refusals below come from the switches and not from a
        // missing reference.
        ASSERT_EQ(client.Open(application, "/c/sum.kq", &unit), kNoErr);
        EXPECT_EQ(client.CallWithoutValues(unit), kForbiddenErr);
        EXPECT_EQ(client.CallUnit(unit, kRun, {Nothing(), true, false}), kForbiddenErr);
        EXPECT_EQ(client.CallUnit(unit, kReadValue, {Wanted(GetJqVariantTD()), "a"}), kForbiddenErr);
    }
}

// A client that may use one member of a library doesn't get the next member through it.
TEST_F(ClientRights, DontReachTheNeighboursOfTheirUnits)
{
    constexpr uint32_t kBefore = 1150, kBehind = 1151;
    SetMeaningsOfClassFiles();
    // The stream is a temporary, so the file is complete and closed at the end of this statement.
    // The library lists the forbidden unit directly before the one that the client may use.
    std::ofstream(RootFolder() + "/c/Crane.jqlib") << "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'>"
                                                   << ClassFile::Item("gantry.kq", "KQ", "", "../gantry.kq")
                                                   << ClassFile::Item("holds.kq", "KQ", "", "../holds.kq") << "</Library>";
    Place("gantry.kq");
    Place("holds.kq");
    RightsClient &client = Connect(), &host = Connect(kHostsAddress);
    // This replaces the rule of the fixture. From now on clients may open only this one member of
    // the library.
    EXPECT_EQ(host.Write(26, std::vector<std::string>{"+Crane.jqlib:holds.kq"}), kNoErr);
    uint32_t unit = 0, neighbour = 0;
    ASSERT_EQ(client.Open(0, "/c/holds.kq", &unit), kNoErr) << Lines();
    for (const uint32_t method : {kBefore, kBehind}) {
        EXPECT_EQ(client.CallUnit(unit, method, {Wanted(GetKQObjRefTD())}), kForbiddenErr);
        // An error alone isn't enough: the unit must not even have been loaded on the way to the
        // refusal.
        EXPECT_FALSE(Find("/c/gantry.kq")) << "the forbidden unit was loaded";
    }
    // Once everything is allowed, the same call returns a reference. The refusals above were thus
    // due to the rule and not to an unusable library.
    EXPECT_EQ(host.Write(26, std::vector<std::string>{"+*"}), kNoErr);
    EXPECT_EQ(client.CallUnit(unit, kBehind, {Wanted(GetKQObjRefTD())}, &neighbour), kNoErr);
    EXPECT_TRUE(neighbour);
}

// The application's switch also holds for requests about targets.
TEST_F(ClientRights, EndWithTheSwitchForTargetsToo)
{
    constexpr uint32_t kTarget = 131, kFolder = 0x5D37C007, kAttribute = 0x5D37BC00;
    RightsClient& client = Connect();
    uint32_t target = 0;
    ASSERT_EQ(client.Read(kTarget, GetJQJQTargetObjRefTD(), &target), kNoErr);
    EXPECT_EQ(client.ReadOfTarget(target, kFolder, GetPathTD()), kNoErr);
    // The switch is turned off only now, as the reference to the target had to be read through a
    // property of the application first. The same read that has just succeeded must then be
    // refused.
    GetMyComputerJQContext()->Config().appPropertiesEnabled = 0;
    EXPECT_EQ(client.ReadOfTarget(target, kFolder, GetPathTD()), kForbiddenErr);
    EXPECT_EQ(client.CallTarget(target, kAttribute, {Nothing(), "name", Wanted(GetStringTD())}), kForbiddenErr);
}

namespace {

// Another application, with a port and rules of its own.
class ClientsOfTwoApplications : public ClientRights {
protected:
    ClientsOfTwoApplications() : ClientRights("AutoLaunchApps=/c/second.ini\n") {}

    void SetUp() override
    {
        // The file must exist before ClientRights::SetUp() starts the engine, which is told by
        // AutoLaunchApps to open it. Its rule admits only kOthersAddress.
        std::ofstream(RootFolder() + "/c/second.ini")
            << "[jqrt]\nurl=Second\nRT_FPProtocol.Port=0\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.2\"\n";
        ClientRights::SetUp();
        m_second = GetMyComputerJQContext()->FindSibling(PText("Second"));
        ASSERT_TRUE(m_second);
        // With two applications listening, index 1 gives the port of the main application, and
        // PortForCallers() without an index that of the second one. Connect() therefore still goes
        // to the main application, whose rule also admits the third address.
        m_port = PortForCallers(1);
    }
    // Returns the number of applications that admit the client.
    static int64_t CountOpen(RightsClient& client) { return std::ranges::count_if(client.Applications(), [](uint32_t app) { return app != 0; }); }

    JQContext* m_second = nullptr;
};

}  // namespace

TEST_F(ClientsOfTwoApplications, GetOnlyWhereTheyAreAdmitted)
{
    constexpr uint32_t kMainApp = 144, kName = 122;
    constexpr uint32_t kThirdAddress = 0x7F000003;
    RightsClient &admitted = Connect(), &other = Connect(kThirdAddress);
    // Applications that don't admit a client appear to it as 0 and aren't counted. The second
    // application admits only the first of these clients, hence the difference of one.
    EXPECT_EQ(CountOpen(admitted), CountOpen(other) + 1);
    ASSERT_EQ(TSSetServerStatus(m_second, false), kNoErr);
    EXPECT_EQ(CountOpen(admitted), CountOpen(other)) << "an application whose server is off must not be listed";
    ASSERT_EQ(TSSetServerStatus(m_second, true), kNoErr);

    // The port is looked up only after the server was turned on again, because a port configured
    // as 0 may be another one each time.
    RightsClient& ofSecond = ConnectTo(PortForCallers(), kOthersAddress);
    uint32_t mainApp = 0, made = 0;
    EXPECT_EQ(ofSecond.Read(kMainApp, GetJQObjAppRefTD(), &mainApp), kNoErr);
    EXPECT_TRUE(mainApp);
    // Reads the name of the main application in one request, by way of the property that refers to
    // it.
    EXPECT_EQ(ofSecond.ReadByPath({kMainApp, kName}, GetStringTD()), kNoErr);
    // The main application now admits only the host's address. The client of the second one
    // thereby loses it, although its own connection remains.
    EXPECT_EQ(Connect(kHostsAddress).Write(27, std::vector<std::string>{"+127.0.0.1"}), kNoErr);
    // The reference that was given out before the change must end, too.
    EXPECT_EQ(ofSecond.Open(mainApp, "/c/sum.kq"), kBadAppRefErr);
    // The property itself can still be read, but it now gives 0, whereas the path through it is
    // refused.
    EXPECT_EQ(ofSecond.Read(kMainApp, GetJQObjAppRefTD(), &mainApp), kNoErr);
    EXPECT_FALSE(mainApp);
    EXPECT_EQ(ofSecond.ReadByPath({kMainApp, kName}, GetStringTD()), kForbiddenErr);
    EXPECT_EQ(CountOpen(ofSecond), 1) << "the client must see only the application that it is connected to";
    EXPECT_EQ(ofSecond.Call(2069, {Wanted(GetJQObjAppRefTD()), "theirs", Nothing(), Nothing(), Nothing()}, &made), kNoErr);
    EXPECT_EQ(ofSecond.Open(made, "/c/sum.kq"), kNoErr) << "the client can't open units in an application that it made itself";
}
