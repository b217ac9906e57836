// Clients on the network read properties, open units and call them.
#include "engine/support/GuestContext.h"
#include "engine/support/RunningEngine.h"
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "core/threads/ThEvent.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "loading/OpenInstrument.h"
#include "net/AccessQuestions.h"
#include "net/KnownNames.h"
#include "objects/sessions/GenClass.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/Messages.h"
#include "remotecall/ParamVector.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/ServerLog.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/TSServer.h"
#include "server/AccessSettings.h"
#include "server/AsyncRef.h"
#include "server/refs/KQRef.h"
#include "server/members/Members.h"
#include "support/ClassFiles.h"
#include "support/EngineThread.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include "units/KQDisposal.h"
#include <arpa/inet.h>
#include <atomic>
#include <fstream>
#include <functional>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// The client has a thread of its own. The test's thread is the main loop.
class RemoteCall : public RunningEngine {
protected:
    // One answer from the server. TakeReply replaces the body with a new handle of header.length
    // bytes, so the same Reply can take several answers one after another.
    struct Reply {
        TSMessageHeader header{};
        AutoDSHandle<UHandle> body;
    };

    RemoteCall() : RunningEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}
    ~RemoteCall() override { close(m_socket); }

    // The two units are put in place before connections are allowed, so they are there for the
    // first request. Tests that need further files place them before they call AsClient.
    void SetUp() override
    {
        RunningEngine::SetUp();
        Place("sum.kq");
        Place("endless.kq");
        TSAllowIncomingConnections();
    }

    // Runs `work` on the client's thread while this thread keeps the main loop going in RunUntil.
    // Both are needed: the client blocks in recv until the server has answered. The function
    // connects m_socket, of which a test has just one, so a test calls it once. Checks in `work`
    // are EXPECT and not ASSERT, since a return halfway through would skip the rest of the
    // client's steps unnoticed.
    void AsClient(const std::function<void()>& work, uint32_t version = gJQEditorVersion)
    {
        std::atomic<bool> done = false;
        const EngineThread client([&] {
            sockaddr_in address{};
            address.sin_family = AF_INET;
            address.sin_port = htons(PortForCallers());
            address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
            const int on = 1;
            // Header and body go out in separate writes. Without TCP_NODELAY the system could hold
            // back the small second write until the first is acknowledged, which would slow down
            // each request.
            EXPECT_EQ(setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on), 0);
            EXPECT_EQ(connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
            // The greeting has no body and carries the client's protocol version in the field that
            // otherwise holds the message's number. The server answers it before anything else, so
            // that answer has to be taken off the socket before `work` starts.
            Send(TSMessageHeader{0, kTSClientSaysHeaveno, version, 0});
            EXPECT_EQ(Receive().err, kNoErr);
            work();
            done = true;
        });
        RunUntil([&] { return done.load(); });
    }

    // The header's fields are the error, the message, the number that the answer repeats, and the
    // length of the body. A header with a length other than 0 must be followed by exactly that
    // many bytes, or the server would take the next header for part of this body.
    void Send(const TSMessageHeader& header) { EXPECT_EQ(write(m_socket, &header, sizeof header), ssize_t(sizeof header)); }
    TSMessageHeader Receive()
    {
        TSMessageHeader header{};
        // MSG_WAITALL makes recv wait for the whole header, which TCP may deliver in pieces. The
        // body stays in the socket: whoever wants to read a further message must take it first, as
        // TakeReply does.
        EXPECT_EQ(recv(m_socket, &header, sizeof header, MSG_WAITALL), ssize_t(sizeof header));
        return header;
    }

    // Sends a message with the body that `put` writes.
    template <class Packet = TCPServerPacket, class Put> void Say(TSMessage message, Put put, uint32_t id = 5)
    {
        Packet packet;
        uint32_t size = 0;
        // Packets with parameters keep a table of the parameters' sizes, which must have its
        // length before Build. Eight entries are enough here, because the highest index that the
        // tests give to PutTyped is 3.
        if constexpr (requires { packet.SetNParams(1); }) {
            EXPECT_EQ(packet.SetNParams(8), kNoErr);
        }
        // Build calls `put` twice, so `put` must write the same bytes both times and must not use
        // up what it reads. A value that changes from call to call has to be reset at its start,
        // as in SurvivesBodiesThatLie.
        EXPECT_EQ(packet.Build([&] { put(packet); }), kNoErr);
        size = packet.GetSize();
        // The size is fetched before this line because the packet gives its buffer away here. From
        // now on the buffer belongs to this function, which disposes of it after writing.
        uint8_t* const body = packet.ReleasePacket();
        Send(TSMessageHeader{0, message, id, size});
        EXPECT_EQ(write(m_socket, body, size), ssize_t(size));
        DSDisposePtr(body);
    }
    // Sends such a message, and returns the answer.
    template <class Packet = TCPServerPacket, class Put> void Ask(Reply* reply, TSMessage message, Put put, uint32_t id = 5)
    {
        Say<Packet>(message, put, id);
        TakeReply(reply);
    }
    // Takes the next message from the socket, whatever request it belongs to. Tests with several
    // requests under way must therefore know in which order the answers come, or check the
    // header's message and number.
    void TakeReply(Reply* reply)
    {
        reply->header = Receive();
        // The old body is disposed of and a cleared one of the announced length takes its place.
        // For an answer without a body this is an empty handle, and nothing more is read from the
        // socket.
        DSDisposeHandle(std::exchange(*reply->body.Slot(), DSNewHClr(reply->header.length)));
        if (reply->header.length) {
            EXPECT_EQ(recv(m_socket, *reply->body.Get(), reply->header.length, MSG_WAITALL), ssize_t(reply->header.length));
        }
    }

    // Writes a size, a type and, if there is a datum, its value. The size stands in front but is
    // known only at the end, so SetParamSize stores it for Build's second pass, where GetParamSize
    // puts it out. `i` is the entry in the table of sizes and need not be the parameter's
    // position, but parameters of one message need different entries. A null datum leaves the type
    // alone, as for values to be read.
    static void PutTyped(TCPServerParamPacket& packet, uint32_t i, const TDR& type, const void* datum)
    {
        packet.PutLong(packet.GetParamSize(i));
        const int32_t size = packet.PutTypeDescriptor(type, gJQEditorVersion) + (datum ? packet.PutData(datum, type, gJQEditorVersion) : 0);
        packet.SetParamSize(i, size + packet.Align2());
    }
    // The path's size goes in front of the path. To learn it, the path is first written to a
    // packet that is thrown away; PutPath returns the number of bytes. Padding isn't counted, so
    // the caller aligns afterwards.
    static void PutPathWithSize(TCPServerPacket& packet, const char* text)
    {
        const PathRef path(text, PathRef::kStringUnix);
        TCPServerPacket measured;
        packet.PutLong(uint32_t(measured.PutPath(path)));
        packet.PutPath(path);
    }

    // Makes the type of a unit's connector from its terminals, in their order. AppendTerminalFlags
    // belongs to the type that was added just before it, so the two calls must stay in pairs.
    static TDR Pane(std::initializer_list<std::pair<TDR, bool>> terminals)
    {
        TDWFunction pane(nullptr);
        for (const auto& [type, isOutput] : terminals) {
            pane << type;
            EXPECT_EQ(pane.AppendTerminalFlags(TerminalFlags(isOutput ? uint32_t(kTerminalOutput) : kTerminalPlain)), kNoErr);
        }
        return TDRFunction(pane);
    }
    // Asks for a reference to the unit at `path` and returns it, or 0 if the server refuses. The
    // error must be the expected one, so a test of a refusal passes it in `err`. An empty `pane`
    // is sent as a single 0 instead of a type, and the client then states no connector.
    uint32_t Open(const char* path, const TDR& pane, MgErr err = kNoErr, KQRefOptions options = kKQRefPlain)
    {
        Reply reply;
        Ask(&reply, kTSGetKQRefSend, [&](TCPServerPacket& packet) {
            packet.PutLong(0);
            packet.PutLong(options);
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

    // Writes the datum, or without one reads a number into *value. The type may differ from the declared one.
    MgErr Property(TSMessage message, uint32_t ref, uint32_t classId, uint32_t id, const TDR& type, const void* datum, uint32_t* value = nullptr)
    {
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, message, [&](TCPServerParamPacket& packet) {
            packet.PutLong(ref);
            // Requests to applications have no word for the class, so `classId` has no effect on
            // them. In requests to units and targets it follows the reference.
            if (message != kTSAppAttrVectorSend)
                packet.PutLong(classId);
            packet.PutLong(1);
            packet.PutLong(datum ? 0 : uint32_t(kParamIsRead));
            packet.PutLong(id);
            PutTyped(packet, 0, type, datum);
            packet.PutLong(0);
        });
        // A request can fail as a whole, which the header says, or for its single property, which
        // the body says. Callers get either error as the result and can't tell them apart.
        if (reply.header.err)
            return reply.header.err;
        TCPPacketInflateHelper reader(nullptr, reply.body);
        // The body begins with the number of properties and the number of failures. After the
        // error come the flags, the property's id and the size of the value, then its type and the
        // value itself.
        reader.Skip(2 * sizeof(uint32_t));
        const auto err = MgErr(reader.ReadLong());
        reader.Skip(3 * sizeof(uint32_t));
        if (value) {
            (void)reader.ReadTypeDescriptor(true, gJQEditorVersion, nullptr);
            *value = reader.ReadLong();
        }
        reader.Skip(uint32_t(reader.Left()));
        return err;
    }

    static void AllowUnits(const std::vector<std::string>& rules)
    {
        // The new rules replace the former list, they aren't added to it. With "+*" first and a
        // rule with "-" after it, everything is allowed except what the second rule matches.
        ServerAccess& units = GetMyComputerJQContext()->Config().kq;
        EXPECT_EQ(SetAppAccessList(rules, AccessListKind::kUnits, {182, nullptr}, &units.patterns, &units.list, nullptr), kNoErr);
    }

    // Does a step on the main loop, for the client's thread.
    static void OnMainLoop(std::function<void()> step)
    {
        // The posted call gets the addresses of `step` and `isDone`, which live on this stack, so
        // the function may not return before the step is done. It must be called from the client's
        // thread while the other thread is in RunUntil; on the main loop's own thread it would
        // wait for itself.
        std::atomic<bool> isDone = false;
        const PostedCall call{[](void* step, void* isDone, void*, void*) {
                                  (*static_cast<std::function<void()>*>(step))();
                                  *static_cast<std::atomic<bool>*>(isDone) = true;
                              },
                              {&step, &isDone}};
        EXPECT_EQ(Component<IJQMain>::Get().WPostUserProc(call), kNoErr);
        while (!isDone)
            ThSleep(1);
    }

    JQContext* m_served = nullptr;  // the application that the client connects to; null: the main one
    // Made with the fixture and closed in its destructor, so it is still open after AsClient has
    // returned. A test that wants the server to lose the client must shut it down itself.
    const int m_socket = socket(AF_INET, SOCK_STREAM, 0);
};

// The unit has two inputs and two outputs, and the call gives only "left". The unit then takes 2
// for "right": 40 gives a total of 42, and -2 gives 0. Two calls with one reference show that a
// value from the first doesn't linger in the second.
TEST_F(RemoteCall, UnitsAreCalledWithTheValuesThatAreGiven)
{
    AsClient([&] {
        const uint32_t unit = Open("/c/sum.kq", Pane({{TDRInt32("left"), false}, {TDRInt32("right"), false}, {TDRInt32("total"), true}, {TDRInt32("count"), true}}));
        EXPECT_TRUE(unit);
        for (const int32_t left : {40, -2}) {
            Reply reply;
            Ask<TCPServerParamPacket>(&reply, kTSCallSend, [&](TCPServerParamPacket& packet) {
                packet.PutLong(unit);
                // Each terminal has an entry, in the order of the pane: "left" with its type and
                // value, 0 for "right", which is not given, 1 for "total", which is wanted, and 0
                // for "count", which isn't.
                PutTyped(packet, 0, GetiL(), &left);
                packet.PutLong(0);
                packet.PutLong(1);
                packet.PutLong(0);
            });
            EXPECT_EQ(reply.header.err, kNoErr);
            TCPPacketInflateHelper reader(nullptr, reply.body);
            // The answer has the same four entries. Both inputs come back as 0, as they have
            // nothing to return.
            EXPECT_EQ(reader.ReadLong() + reader.ReadLong(), 0u);
            const uint32_t size = reader.ReadLong();
            uint32_t typeSize = 0;
            int32_t total = 0;
            EXPECT_TRUE(reader.ReadTypeDescriptor(true, gJQEditorVersion, &typeSize).IsNumeric());
            // The size covers the type and the data together, so the data is what remains after
            // the type's own size.
            EXPECT_EQ(reader.UnFlattenData(GetiL(), &total, gJQEditorVersion, 0, int32_t(size - typeSize), nullptr), kNoErr);
            EXPECT_EQ(total, left + 2);
            EXPECT_EQ(reader.ReadLong(), 0u) << "the client didn't ask for the count, but received it";
        }
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSCallSend, [&](TCPServerParamPacket& packet) {
            packet.PutLong(unit);
            // A floating-point number for an integer terminal must be refused, not converted. The
            // entries for the other three terminals can be left out, since the first one already
            // ends the request.
            const double wrong = 1;
            PutTyped(packet, 0, GetfD(), &wrong);
        });
        EXPECT_EQ(reply.header.err, kFailureErr);
        // The reason comes as a string with its length in the first byte: 0x25 is 37, the number
        // of characters after it.
        EXPECT_EQ(std::string(*reply.body.Get(), *reply.body.Get() + reply.header.length), "\x25\"left\" type descriptor does not match");
        // Releasing a reference brings no answer, so nothing is read here. The server takes a
        // connection's messages in order, and the call that follows already finds the reference
        // gone.
        Send(TSMessageHeader{0, kTSReleaseRef, unit, 0});
        Ask(&reply, kTSCallSend, [&](TCPServerPacket& packet) { packet.PutLong(unit); });
        EXPECT_EQ(reply.header.err, kArgErr) << "a released reference was called";
        EXPECT_EQ(Open("/c/missing.kq", TDR(), kNotFoundErr), 0u);
    });
}

// A client asks for names that only the driver's device knows, and the device is slow.
TEST_F(RemoteCall, SlowTagDriversKeepNobodyElseWaiting)
{
    constexpr uint32_t kListNames = 2091, kDescribeName = 2092, kAppName = 122;
    InstallModule("slowtags.out");
    ASSERT_EQ(GMRegisterClass({TDRUserDefinedDAZu(kUserDefinedTagKind, "Pumps", "Thing"), "slowtags.out", {}, -1}), kNoErr);
    ExtLib_t* driver = nullptr;
    // Two functions of the driver let the test steer it: one tells whether the device has been
    // asked, the other lets it answer. They are valid only while the driver is loaded, so it is
    // unloaded after the client has finished.
    void *isAsked = nullptr, *letAnswer = nullptr;
    ASSERT_EQ(LoadExternalLib("slowtags.out", &driver), kNoErr);
    ASSERT_EQ(LoadExternalFunc("SlowTagsAreAsked", &driver, &isAsked), kNoErr);
    ASSERT_EQ(LoadExternalFunc("LetSlowTagsAnswer", &driver, &letAnswer), kNoErr);
    const AutoDSHandle<LStrHandle> tagClass(NewLStrFromStdString("Pumps"));
    // Sends the request without waiting for the answer, so that the client can do something else
    // in between. The first parameter is the place for the returned list of names, the second the
    // class of the tags.
    const auto ask = [&](uint32_t method) {
        Say<TCPServerParamPacket>(kTSAppDoMethodSend, [&](TCPServerParamPacket& packet) {
            for (const uint32_t word : {0u, method, 2u, uint32_t(kParamIsRead)})
                packet.PutLong(word);
            PutTyped(packet, 0, GetStr1DTD(), nullptr);
            packet.PutLong(0);
            const LStrHandle text = tagClass.Get();
            PutTyped(packet, 1, GetStringTD(), &text);
        });
    };
    AsClient([&] {
        ask(kListNames);
        // The device must really be busy before the next request goes out. Otherwise that request
        // could be served before the device is asked, and the test would show nothing.
        while (!reinterpret_cast<int (*)()>(isAsked)())
            ThSleep(1);
        // Property takes the next message from the socket as its answer. The device answers only
        // after the next line, so this one can arrive only if the server goes on working while the
        // driver waits.
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kAppName, GetStringTD(), nullptr), kNoErr);
        reinterpret_cast<void (*)()>(letAnswer)();
        for (const uint32_t method : {kListNames, kDescribeName}) {
            Reply reply;
            // The first round takes the answer to the request that has been waiting since the
            // beginning. The second sends a request of its own, when the device no longer holds
            // back its answers.
            if (method != kListNames)
                ask(method);
            TakeReply(&reply);
            EXPECT_EQ(reply.header.msg, uint32_t(kTSAppDoMethodReturn));
            EXPECT_EQ(reply.header.err, kNoErr);
            EXPECT_NE(std::string_view(reinterpret_cast<const char*>(*reply.body.Get()), reply.header.length).find("pump"), std::string_view::npos);
        }
    });
    UnloadExternalLib(driver);
}

// The unit runs until it is stopped, so an answer can come only from the stop. The call is written
// by hand, because Ask would wait for an answer before the stop could be sent.
TEST_F(RemoteCall, ACallCanBeStopped)
{
    AsClient([&] {
        const uint32_t unit = Open("/c/endless.kq", Pane({{TDRUInt32("count"), true}}));
        EXPECT_TRUE(unit);
        TCPServerPacket packet;
        EXPECT_EQ(packet.Build([&] { packet.PutLong(unit), packet.PutLong(0); }), kNoErr);
        uint8_t* const body = packet.ReleasePacket();
        Send(TSMessageHeader{0, kTSCallSend, 77, 8});
        EXPECT_EQ(write(m_socket, body, 8), 8);
        DSDisposePtr(body);
        // The stop names the unit's reference in the field for the message's number, not the
        // call's number 77. The server has to find the call that is running for this reference and
        // answer under 77.
        Send(TSMessageHeader{0, kTSResetDownSend, unit, 0});
        const auto answer = Receive();
        EXPECT_EQ(answer.msg, uint32_t(kTSResetDownReturn));
        EXPECT_EQ(answer.uniqueID, 77u) << "the answer must have the call's number";
    });
}

// The client stops a call that has just ended.
TEST_F(RemoteCall, AStopThatComesLateLeavesTheNextCallAlone)
{
    Place("metronome.kq");
    AsClient([&] {
        const uint32_t unit = Open("/c/metronome.kq", TDR(), kNoErr, kKQRefOwnChoiceOfDS);
        // The body is two words, the reference and a 0, which makes the 8 bytes that the header
        // announces.
        const auto call = [&] {
            Send(TSMessageHeader{0, kTSCallSend, 77, 8});
            const uint32_t body[] = {unit, 0};
            EXPECT_EQ(write(m_socket, body, sizeof body), ssize_t(sizeof body));
        };
        const auto expectReturn = [&] {
            Reply reply;
            TakeReply(&reply);
            EXPECT_EQ(reply.header.msg, uint32_t(kTSCallReturn));
        };
        // Each round sends two calls and a stop between them, and takes exactly two answers. If
        // the late stop were answered or hit the second call, an answer other than kTSCallReturn
        // would turn up. Ten rounds give the stop and the next call several chances to meet at
        // different moments.
        for (int32_t calls = 0; calls < 10; calls++) {
            call();
            expectReturn();
            Send(TSMessageHeader{0, kTSResetDownSend, unit, 0});
            call();
            expectReturn();
        }
    });
}

TEST_F(RemoteCall, PropertiesAreReadAndMethodsCalled)
{
    AsClient([&] {
        constexpr uint32_t kUnitName = 500, kAppVersion = 2, kNoSuchMethod = 4711;
        const uint32_t unit = Open("/c/sum.kq", TDR());
        EXPECT_TRUE(unit);
        // Reads one text property and checks the words in front of the value, which Property
        // passes over. Requests to units carry the class 2 after the reference, requests to
        // applications don't.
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
            // The variables are initialised from left to right, so the order of the names here is
            // the order of the words in the body: how many properties, how many failures, and for
            // the first one its error, flags and id.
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
            // The request ends after the method's number. An unknown method is refused with an
            // error in the header, so the missing parameters don't matter.
            for (const uint32_t word : {unit, 2u, kNoSuchMethod})
                packet.PutLong(word);
        });
        EXPECT_EQ(reply.header.err, 1036);
        // A kind of message that the server doesn't support must still be answered, or the client
        // would wait for ever.
        Ask(&reply, kTSTypeCastObjSend, [&](TCPServerPacket& packet) { packet.PutLong(unit); });
        EXPECT_EQ(reply.header.err, kNotSupportedErr);
    });
}

// Units are listed also in the moment after they were opened.
TEST_F(RemoteCall, UnitsAreListedAsLongAsSomebodyHasThem)
{
    constexpr uint32_t kUnitsForClients = 8, kExportedUnits = 28;
    // Asks the application for a list of names and looks for the unit in the raw bytes of the
    // answer, without taking the list apart.
    const auto lists = [&](uint32_t property) {
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSAppAttrVectorSend, [&](TCPServerParamPacket& packet) {
            for (const uint32_t word : {0u, 1u, uint32_t(kParamIsRead), property})
                packet.PutLong(word);
            PutTyped(packet, 0, GetStr1DTD(), nullptr);
            packet.PutLong(0);
        });
        EXPECT_EQ(reply.header.err, kNoErr);
        return std::string(*reply.body.Get(), *reply.body.Get() + reply.header.length).find("sum.kq") != std::string::npos;
    };
    AsClient([&] {
        for (int32_t round = 0; round < 10; round++) {
            const uint32_t unit = Open("/c/sum.kq", TDR());
            EXPECT_TRUE(lists(kUnitsForClients)) << round;
            EXPECT_TRUE(lists(kExportedUnits)) << round;
            Send(TSMessageHeader{0, kTSReleaseRef, unit, 0});
            // The release isn't answered, and the unit may leave the list a little later, so the
            // client asks again until it is gone. The next round then opens a unit that is no
            // longer listed. If a released unit stayed in the list, this loop wouldn't end.
            while (lists(kExportedUnits)) {}
        }
    });
}

// What a client says about a value's type decides neither its layout nor what is done with it.
TEST_F(RemoteCall, ValuesHaveTheTypesOfTheirMembers)
{
    AsClient([&] {
        constexpr uint32_t kUnitName = 500, kAbort = 1004, kSetControlValue = 1051, kAppClass = 1, kUnitClass = 2;
        const uint32_t unit = Open("/c/sum.kq", TDR());
        const int32_t number = 0x1234;
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSKQAttrVectorSend, [&](TCPServerParamPacket& packet) {
            // The reference is a unit's, but the class given is that of applications. The header
            // reports no error in such a case; the body counts one failure and holds its error.
            for (const uint32_t word : {unit, kAppClass, 1u, uint32_t(kParamIsRead), kUnitName})
                packet.PutLong(word);
            PutTyped(packet, 0, GetiL(), nullptr);
            packet.PutLong(0);
        });
        EXPECT_EQ(reply.header.err, kNoErr);
        TCPPacketInflateHelper reader(nullptr, reply.body);
        const uint32_t count = reader.ReadLong(), failing = reader.ReadLong(), err = reader.ReadLong();
        reader.Skip(uint32_t(reader.Left()));
        EXPECT_EQ((std::vector<uint32_t>{count, failing, err}), (std::vector<uint32_t>{1, 1, kFailureErr})) << "applications don't have this property";

        Ask<TCPServerParamPacket>(&reply, kTSKQDoMethodSend, [&](TCPServerParamPacket& packet) {
            // After the method and the number of parameters, each parameter has a word of flags
            // and a size. Here the first two have 0 and 0, and the ninth word is the third one's
            // flags, so PutTyped supplies the value of the third parameter although it uses entry
            // 0 of the table.
            for (const uint32_t word : {unit, kUnitClass, kSetControlValue, 3u, 0u, 0u, 0u, 0u, 0u})
                packet.PutLong(word);
            PutTyped(packet, 0, GetiL(), &number);
        });
        EXPECT_EQ(reply.header.err, kFailureErr) << "a number was accepted as a variant";

        Ask(&reply, kTSKQDoMethodSend, [&](TCPServerPacket& packet) {
            // One parameter is announced, with 0 for its flags and 0 for its size. The error must
            // come from the state of the unit, which isn't running, and not from the number of
            // parameters.
            for (const uint32_t word : {unit, kUnitClass, kAbort, 1u, 0u, 0u})
                packet.PutLong(word);
        });
        EXPECT_EQ(reply.header.err, kWrongStateErr) << "the method has no parameter, but a place for a result";
    });
}

// Clients send a choice as an enum, a number or a Boolean. Some send flags of their own along.
TEST_F(RemoteCall, ChoicesHaveOneOfThreeTypes)
{
    AsClient([&] {
        constexpr uint32_t kTypedef = 598, kDependencies = 1146, kParameters = 14, kNames = 1, kClones = 8, kUnitClass = 2;
        const uint32_t unit = Open("/c/sum.kq", TDR());
        for (const TDR& type : {GetTypedefTypeTD(), GetuL()})
            EXPECT_EQ(Property(kTSKQAttrVectorSend, unit, kUnitClass, kTypedef, type, nullptr), kNoErr);
        for (const TDR& type : {GetDependRentrantClonesTD(), GetuB(), GetBoolTD()})
            for (const uint32_t flags : {uint32_t(kParamIsWritten), uint32_t(kParamHasOwnFlags)}) {
                Reply reply;
                Ask<TCPServerParamPacket>(&reply, kTSKQDoMethodSend, [&](TCPServerParamPacket& packet) {
                    // PutData reads as many bytes as the type says, starting at this one. It can
                    // stand for all three types because each of them takes a single byte.
                    const uint8_t choice = 1;
                    for (const uint32_t word : {unit, kUnitClass, kDependencies, kParameters})
                        packet.PutLong(word);
                    // All 14 places must be written, the unused ones as flags 0 and size 0. The
                    // two parameters with a type use the entries 0 and 1 of the table and not
                    // their positions, since position 8 would lie outside the eight entries that
                    // Say sets up.
                    for (uint32_t i = 0; i < kParameters; i++) {
                        packet.PutLong(i == kNames ? uint32_t(kParamIsRead) : i == kClones ? flags : 0);
                        if (i == kNames)
                            PutTyped(packet, 0, GetStr1DTD(), nullptr);
                        else if (i == kClones)
                            PutTyped(packet, 1, type, &choice);
                        else
                            packet.PutLong(0);
                    }
                });
                EXPECT_EQ(reply.header.err, kNoErr) << type.GetTypeCode() << " with the flags " << flags;
            }
    });
}

// The engine's own programs and other clients have references, too, and a client must not use these.
TEST_F(RemoteCall, ClientsUseOnlyWhatTheyWereGiven)
{
    // A valid reference that was not given to the client: the test gets it directly from the
    // engine. The client then learns its number, as if it had guessed it.
    uint32_t others = 0;
    const PathRef path("/c/endless.kq", PathRef::kStringUnix);
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    ASSERT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefTrusted}, &others), kNoErr);
    AsClient([&] {
        constexpr uint32_t kName = 500, kReference = 554, kApp = 623, kAppName = 122, kHandOver = 1148;
        EXPECT_EQ(Property(kTSKQAttrVectorSend, others, 2, kName, GetStringTD(), nullptr), kBadKQRefErr);
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0x12345, 1, kAppName, GetStringTD(), nullptr), kBadAppRefErr);
        const uint32_t unit = Open("/c/sum.kq", TDR());
        Reply reply;
        for (const TSMessage message : {kTSCallSend, kTSKQDoMethodSend}) {
            // Both messages get the same words. They would mean different things after the first
            // one, but the reference is refused before that matters, by each message with an error
            // of its own.
            Ask(&reply, message, [&](TCPServerPacket& packet) {
                for (const uint32_t word : {others, 2u, 1004u, 1u, 0u, 0u})
                    packet.PutLong(word);
            });
            EXPECT_EQ(reply.header.err, message == kTSCallSend ? kArgErr : kBadKQRefErr);
        }
        Ask<TCPServerParamPacket>(&reply, kTSKQDoMethodSend, [&](TCPServerParamPacket& packet) {
            // Here the client uses its own unit properly and names the foreign reference only as a
            // value, in the second parameter. Values that are references have to be checked like
            // the reference at the start of the message.
            for (const uint32_t word : {unit, 2u, kHandOver, 2u, 0u, 0u, 0u})
                packet.PutLong(word);
            PutTyped(packet, 1, GetKQObjRefTD(), &others);
        });
        EXPECT_EQ(reply.header.err, 1055) << "the client could pass on another client's reference";

        // References that the server itself returns as values do count as given. The application's
        // reference works in the next request, and asking a unit for its own reference yields the
        // number that Open returned.
        uint32_t given = 0;
        EXPECT_EQ(Property(kTSKQAttrVectorSend, unit, 2, kApp, GetJQObjAppRefTD(), nullptr, &given), kNoErr);
        EXPECT_EQ(Property(kTSAppAttrVectorSend, given, 1, kAppName, GetStringTD(), nullptr), kNoErr);
        EXPECT_EQ(Property(kTSKQAttrVectorSend, unit, 2, kReference, GetKQObjRefTD(), nullptr, &given), kNoErr);
        EXPECT_EQ(given, unit);
    });
    // The release succeeds only if none of the client's attempts has closed the reference.
    EXPECT_EQ(KQRefRelease(others), kNoErr);
}

namespace {

// Adds the ways to open a unit through a method of the application instead of a message for
// opening. Here the list of hosts counts as well as the list of units, and tests can set both.
class RemoteOpening : public RemoteCall {
protected:
    static void AllowHosts(const char* rule)
    {
        EXPECT_EQ(SetAppAccessList({rule}, AccessListKind::kHosts, 233, &GetAccessSetting(233)->rules, nullptr, nullptr), kNoErr);
    }
    // Sends the request to open "sum.kq" in the folder "/c" and leaves the answer in the socket,
    // so that a test can act before the answer comes. OpenNamed is for tests that just want the
    // result.
    void SayOpenNamed()
    {
        constexpr uint32_t kOpenNamedKQ = 2038;
        LStrHandle name = nullptr;
        EXPECT_EQ(CToLHStr("sum.kq", &name), kNoErr);
        const PathRef path("/c", PathRef::kStringUnix);
        // PutTyped takes the address of the datum, and the datum of a path is itself a pointer.
        // Hence the pointer to a pointer.
        const PathRef* const given = &path;
        Say<TCPServerParamPacket>(kTSAppDoMethodSend, [&](TCPServerParamPacket& packet) {
            // Of the four parameters, the first is left empty with flags and size 0. The last word
            // is the flags of the second, the place for the new reference, whose type comes next.
            for (const uint32_t word : {0u, kOpenNamedKQ, 4u, 0u, 0u, uint32_t(kParamIsRead)})
                packet.PutLong(word);
            PutTyped(packet, 1, GetKQObjRefTD(), nullptr);
            packet.PutLong(0);
            PutTyped(packet, 2, GetStringTD(), &name);
            packet.PutLong(0);
            PutTyped(packet, 3, GetPathTD(), &given);
        });
        // The name may be disposed of only after Say, since `put` reads it in both passes.
        DSDisposeHandle(name);
    }
    MgErr OpenNamed()
    {
        Reply reply;
        SayOpenNamed();
        TakeReply(&reply);
        return reply.header.err;
    }
};

}  // namespace

// Options that are meant for the engine itself don't open to clients what the lists of units and hosts forbid.
TEST_F(RemoteOpening, HiddenUnitsStayHidden)
{
    ServerAccess& units = GetMyComputerJQContext()->Config().kq;
    const auto allow = [&](const char* rule) {
        EXPECT_EQ(SetAppAccessList({rule}, AccessListKind::kUnits, 182, &units.patterns, &units.list, nullptr), kNoErr);
        AllowHosts(rule);
    };
    // The client sends these options as a plain number in the third parameter. They lift checks
    // when the engine uses them, but must not when they come from outside.
    constexpr uint32_t kOpenSystemKQ = 2317, kTrusted = kKQRefTrusted | kKQRefNoAccessCheck | kKQRefAnyKind;
    const auto open = [&] {
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSAppDoMethodSend, [&](TCPServerParamPacket& packet) {
            const PathRef path("/c/sum.kq", PathRef::kStringUnix);
            const PathRef* const given = &path;
            for (const uint32_t word : {0u, kOpenSystemKQ, 3u, uint32_t(kParamIsRead)})
                packet.PutLong(word);
            PutTyped(packet, 0, GetKQObjRefTD(), nullptr);
            packet.PutLong(0);
            PutTyped(packet, 1, GetPathTD(), &given);
            packet.PutLong(0);
            PutTyped(packet, 2, GetuL(), &kTrusted);
        });
        return reply.header.err;
    };
    allow("-*");
    AsClient([&] {
        EXPECT_EQ(open(), kForbiddenErr);
        EXPECT_EQ(OpenNamed(), kForbiddenErr);
        // The same requests now succeed, which shows that the lists caused the refusals before,
        // and not some mistake in the message.
        allow("+*");
        EXPECT_EQ(open(), kNoErr);
        EXPECT_EQ(OpenNamed(), kNoErr);
    });
}

// Rules for folders hold for all files in them, by whatever path a client asks for these.
TEST_F(RemoteCall, UnitsAreHiddenByTheirFolders)
{
    namespace fs = std::filesystem;
    const fs::path disk = fs::path(RootFolder()) / "c";
    // The path has 308 characters, more than fit in a length of one byte, while each folder's name
    // stays at 150, which file systems accept. Checking rules must not fail on such a path.
    const std::string far = std::string(150, 'f') + "/" + std::string(150, 'a') + "/far.kq";
    for (const std::string& copy : {std::string("secret/hidden.kq"), std::string("tmp/known.kq"), far}) {
        fs::create_directories((disk / copy).parent_path());
        fs::copy_file(disk / "sum.kq", disk / copy);
    }
    // Two more ways to the hidden file. The symbolic link's target is relative to the link's own
    // folder. The hard link is the same file under a second name, so no amount of resolving the
    // path leads from it to "secret"; the files themselves have to be compared.
    fs::create_directory_symlink("secret", disk / "door");
    fs::create_hard_link(disk / "secret/hidden.kq", disk / "linked.kq");
    const auto areHidden = [this](std::initializer_list<const char*> paths) {
        for (const char* const path : paths)
            EXPECT_FALSE(Open(path, TDR(), kForbiddenErr)) << path;
    };
    AllowUnits({"+*", "-/c/secret/**"});
    AsClient([&] {
        // In turn: the plain path, a detour above the root, other capitals, the symbolic link and
        // the hard link.
        areHidden({"/c/secret/hidden.kq", "/../c/secret/hidden.kq", "/C/Secret/Hidden.kq", "/c/door/hidden.kq", "/c/linked.kq"});
        // Rules that name a file, with or without a wildcard, must cover its hard link just as
        // rules for its folder do.
        for (const char* const rule : {"-/c/*/hidden.kq", "-/c/secret/hidden.kq"}) {
            AllowUnits({"+*", rule});
            areHidden({"/c/linked.kq"});
        }
        // Neither rule matches the hidden file, so its hard link may be opened. This guards
        // against refusing linked files altogether.
        AllowUnits({"+*", "-/c/*.txt", "-/c/secret/other.kq"});
        EXPECT_TRUE(Open("/c/linked.kq", TDR()));
        AllowUnits({"+*", "-/c/secret/**"});
        EXPECT_TRUE(Open(("/c/" + far).c_str(), TDR()));
        AllowUnits({"-/tmp/**"});
        EXPECT_FALSE(Open("/c/tmp/known.kq", TDR(), kForbiddenErr));
        // The file lies in the folder "tmp" under "c" and can also be asked for as
        // "/tmp/known.kq". The list now contains a single permission, so a unit outside that
        // folder is refused.
        AllowUnits({"+/tmp/**"});
        EXPECT_TRUE(Open("/tmp/known.kq", TDR()));
        EXPECT_FALSE(Open("/c/sum.kq", TDR(), kForbiddenErr));
    });
}

// Loaded units are found by name, so a client that opens another file of that name would get the hidden unit.
TEST_F(RemoteCall, AHiddenUnitIsNotOpenedInPlaceOfAnother)
{
    std::filesystem::create_directory(RootFolder() + "/c/secret");
    std::filesystem::copy_file(RootFolder() + "/c/sum.kq", RootFolder() + "/c/secret/sum.kq");
    AllowUnits({"+*", "-/c/secret/**"});
    const PathRef path("/c/secret/sum.kq", PathRef::kStringUnix);
    // The test's own reference keeps the hidden unit loaded while the client asks for the other
    // file. No rule forbids "/c/sum.kq" itself, so the refusal comes from the loaded unit with the
    // same name.
    uint32_t own = 0;
    ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted}, &own), kNoErr);
    AsClient([&] { EXPECT_FALSE(Open("/c/sum.kq", TDR(), kForbiddenErr)); });
    EXPECT_EQ(KQRefRelease(own), kNoErr);
}

// The program is unloaded when it ends, and has no references: only its run keeps it loaded.
TEST_F(RemoteCall, AHiddenProgramGoesOnWhenAnotherOfItsNameIsAskedFor)
{
    std::filesystem::create_directory(RootFolder() + "/c/secret");
    std::filesystem::copy_file(RootFolder() + "/c/endless.kq", RootFolder() + "/c/secret/endless.kq");
    AllowUnits({"+*", "-/c/secret/**"});
    const PathRef path("/c/secret/endless.kq", PathRef::kStringUnix);
    Gexon* program = nullptr;
    ASSERT_EQ(OpenInstrument(GetMyComputerJQContext(), &path, &program, LoadStateFlags::kForceRun | LoadStateFlags::kIdleClose), kNoErr);
    // The program must be running before the client asks, because only its run keeps it loaded.
    RunUntil([=] { return KQIsActive(program); });
    AsClient([&] { EXPECT_FALSE(Open("/c/endless.kq", TDR(), kForbiddenErr)); });
    // A posted step gives the main loop another turn after the client has finished. The program is
    // examined after that, so a closing that takes place in this turn would be noticed.
    bool wasClosed = false;
    ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = [](void* closed, void*, void*, void*) { *static_cast<bool*>(closed) = true; },
                                                   .args = {&wasClosed}, .disturbs = Disturbs::kCalls}), kNoErr);
    RunUntil([&] { return wasClosed; });
    // The comparison comes first, so KQIsActive is asked only if the program found is still the
    // same one.
    EXPECT_TRUE(FindOriginalKQByIdentity(LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext())) == program && KQIsActive(program));
}

TEST_F(RemoteOpening, ByNameAsksForHostsOnOtherThreadsThanTheMainLoops)
{
    // Stands in for the lookup of names and counts which thread asks. The rules contain names, so
    // the server has to look up the client's address. A lookup may take long, and on the main loop
    // it would hold up everything else.
    const KnownNames names;
    AsClient([&] {
        AllowHosts("+other.example");
        EXPECT_EQ(OpenNamed(), kForbiddenErr);
        AllowHosts("+panel.example");
        EXPECT_EQ(OpenNamed(), kNoErr);
    });
    EXPECT_GT(names.ByOthers(), 0);
    EXPECT_EQ(names.ByMainLoop(), 0);
}

TEST_F(RemoteOpening, ByNameOpensNothingForWhoHasGoneMeanwhile)
{
    // The replaced lookup functions capture nothing, so they reach these flags because they are
    // static. Static variables keep their values when a test is repeated in one process, so both
    // are set again here.
    static std::atomic<bool> asks, answers;
    asks = answers = false;
    const HostNames real = std::exchange(gHostNames, {[](uint32_t) {
                                                          asks = true;
                                                          while (!answers)
                                                              ThSleep(1);
                                                          return std::string("panel.example");
                                                      },
                                                      [](const std::string&) { return std::vector<uint32_t>{0x7F000001}; }});
    AllowHosts("+*.example");
    AsClient([&] {
        SayOpenNamed();
        // The client leaves only when the lookup has begun, so the request is already accepted and
        // waiting for its permission.
        while (!asks)
            ThSleep(1);
        EXPECT_EQ(shutdown(m_socket, SHUT_RDWR), 0);
    });
    // The order matters: first the connection must be gone, then the lookup may answer. The
    // permission thus arrives for a client that no longer exists.
    RunUntil([] { return !TSConnectionCount(); });
    answers = true;
    bool isKnown = false;
    // A second question about the same address shows when answers have got through to the main
    // loop. After that no reference may have been made, because nobody would be there to release
    // it.
    AskWhetherHostMayConnect(INADDR_LOOPBACK, [&](bool) { isKnown = true; });
    RunUntil([&] { return isKnown; });
    EXPECT_EQ(gKQRefJar.Size(), 0);
    // The real lookup is put back only now, when the waiting question has been answered.
    gHostNames = real;
}

// Clients of one application can't reach through it another application that wouldn't admit them.
TEST_F(RemoteCall, ApplicationsAdmitTheirOwnClients)
{
    constexpr uint32_t kMainApp = 144, kAppName = 122, kOpenMainApp = 2078;
    // The client connects to this second application. The main application has its own list of
    // clients, which decides whether this client may reach it.
    m_served = OpenGuestContext();
    ASSERT_EQ(TSSetServerStatus(m_served, true), kNoErr);
    // The property itself succeeds in any case. An application that doesn't admit the client shows
    // up as the reference 0, while the method in openMainApp reports kForbiddenErr.
    const auto mainApp = [this] {
        uint32_t ref = 0;
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kMainApp, GetJQObjAppRefTD(), nullptr, &ref), kNoErr);
        return ref;
    };
    const auto openMainApp = [this] {
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSAppDoMethodSend, [&](TCPServerParamPacket& packet) {
            for (const uint32_t word : {0u, kOpenMainApp, 1u, uint32_t(kParamIsRead)})
                packet.PutLong(word);
            PutTyped(packet, 0, GetJQObjAppRefTD(), nullptr);
        });
        return reply.header.err;
    };
    const auto readName = [this](uint32_t app) { return Property(kTSAppAttrVectorSend, app, 1, kAppName, GetStringTD(), nullptr); };
    const auto admit = [](const char* rule) {
        ServerAccess& clients = GetMyComputerJQContext()->Config().tcp;
        EXPECT_EQ(SetAppAccessList({rule}, AccessListKind::kHosts, {181, nullptr}, &clients.patterns, &clients.list, nullptr), kNoErr);
        // Changing the list isn't enough: the server has to be told, so that it judges again those
        // who are already connected. Both happen in one step on the main loop.
        TSHandleACLChange(GetMyComputerJQContext());
    };
    const KnownNames names;
    AsClient([&] {
        const uint32_t given = mainApp();
        EXPECT_EQ(readName(given), kNoErr);
        OnMainLoop([&] { admit("-*"); });
        // A reference from before the change stops working, too. Otherwise a client could keep its
        // access for as long as it stayed connected.
        EXPECT_EQ(readName(given), kBadAppRefErr);
        EXPECT_FALSE(mainApp());
        EXPECT_EQ(openMainApp(), kForbiddenErr);
        OnMainLoop([&] { admit("+panel.example"); });  // the client's name is looked up meanwhile
        EXPECT_EQ(readName(mainApp()), kNoErr);
        EXPECT_EQ(openMainApp(), kNoErr);
        // An application whose server is off admits nobody, even if its list would let the client
        // in.
        OnMainLoop([] { EXPECT_EQ(TSSetServerStatus(GetMyComputerJQContext(), false), kNoErr); });
        EXPECT_FALSE(mainApp());
    });
    // The application may be closed only when nobody is connected to it any more, so its server is
    // switched off first and the main loop runs until the connections have ended.
    EXPECT_EQ(TSSetServerStatus(m_served, false), kNoErr);
    RunUntil([] { return !TSConnectionCount(); });
    (void)CloseJQContextObj(&m_served);
}

// A refused request is told the reason, whatever type of value it has brought.
TEST_F(RemoteCall, RefusalsComeBeforeTypes)
{
    AsClient([&] {
        constexpr uint32_t kEditedElsewhere = 505, kPanelElsewhere = 1006;
        const uint32_t unit = Open("/c/sum.kq", TDR());
        const int32_t number = 1;
        // Neither type suits the property, one for reading and one for writing. The client must
        // learn that the property isn't available here; a complaint about the type, which would be
        // kFailureErr, would send it looking in the wrong place.
        EXPECT_EQ(Property(kTSKQAttrVectorSend, unit, 2, kEditedElsewhere, GetfD(), nullptr), kNotInThisSystemErr);
        EXPECT_EQ(Property(kTSKQAttrVectorSend, unit, 2, kEditedElsewhere, GetiL(), &number), kNotInThisSystemErr);
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSKQDoMethodSend, [&](TCPServerParamPacket& packet) {
            for (const uint32_t word : {unit, 2u, kPanelElsewhere, 2u, 0u, 0u, 0u})
                packet.PutLong(word);
            PutTyped(packet, 1, GetiL(), &number);
        });
        EXPECT_EQ(reply.header.err, kNotInThisSystemErr);
    });
}

TEST_F(RemoteCall, UnitsOfLibrariesAreFoundByTheirNames)
{
    SetMeaningsOfClassFiles();
    ClassFile pump("Pump.jqclass");
    pump.members = {{"flow.kq", true}};
    pump.Write();
    Place("flow.kq");
    AsClient([&] {
        // The client keeps this reference, so the unit stays loaded while its names are tried.
        EXPECT_TRUE(Open("/c/flow.kq", TDR()));
        // A member is known by its library's name and its own, so the bare name isn't found, nor
        // is the library's name without its extension. A colon at the end makes no difference.
        for (const auto& [name, err] : {std::pair("Pump.jqclass:flow.kq", 0), {"flow.kq", 1004}, {"Pump.jqclass:flow.kq:", 0}, {"Pump:flow.kq", 1004}}) {
            Reply reply;
            Ask(&reply, kTSGetKQRefSend, [&, text = name](TCPServerPacket& packet) {
                // The third word is the size of the path. With 0 there is no path, and the name
                // that follows decides.
                for (const uint32_t word : {0u, 0u, 0u})
                    packet.PutLong(word);
                packet.PutLStr(text);
                packet.Align2();
                packet.PutLong(0);
            });
            EXPECT_EQ(reply.header.err, err) << name;
        }
    });
}

// The client gets its answer at the old port, and other clients connect at the new one.
TEST_F(RemoteCall, ClientsMoveTheServer)
{
    constexpr uint32_t kPort = 93;
    AsClient([&] {
        uint32_t before = 0, now = 0;
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kPort, GetuL(), nullptr, &before), kNoErr);
        const int taken = socket(AF_INET, SOCK_STREAM, 0), free = socket(AF_INET, SOCK_STREAM, 0);
        const auto listenAnywhere = [](int socket) {
            sockaddr_in own{};
            socklen_t size = sizeof own;
            own.sin_family = AF_INET;
            EXPECT_EQ(bind(socket, reinterpret_cast<sockaddr*>(&own), size) | listen(socket, 1) | getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size), 0);
            return uint32_t(ntohs(own.sin_port));
        };
        // The system chooses the port, and the socket goes on listening, so the server can't have
        // this port.
        const uint32_t takenPort = listenAnywhere(taken);
        EXPECT_NE(Property(kTSAppAttrVectorSend, 0, 1, kPort, GetuL(), &takenPort), kNoErr);
        // After a failed move the server must still listen where it did before, and say so.
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kPort, GetuL(), nullptr, &now), kNoErr);
        EXPECT_EQ(now, before);
        // A port that the system has just handed out and got back is very likely still free for
        // the server.
        const uint32_t freePort = listenAnywhere(free);
        close(free);
        if (const MgErr err = Property(kTSAppAttrVectorSend, 0, 1, kPort, GetuL(), &freePort); !err) {  // otherwise another program has taken the port
            EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kPort, GetuL(), nullptr, &now), kNoErr);
            EXPECT_EQ(now, freePort);
        }
        close(taken);
        // The old connection outlives the move: the client can still open units through it.
        EXPECT_TRUE(Open("/c/sum.kq", TDR()));
    });
}

TEST_F(RemoteCall, TheServerTellsPeopleWhereItListens)
{
    InstallTexts();
    JQContext* const context = GetMyComputerJQContext();
    const auto expectStatus = [&](bool listens, const std::string& expected) {
        // The text has its length in the first byte, so 256 bytes hold the longest one possible.
        uint8_t text[256] = {};
        EXPECT_EQ(TSGetServerStatusText(context, text), listens);
        EXPECT_EQ(StdStringFromPStr(text), expected);
    };
    expectStatus(true, "Listening on port " + std::to_string(GetRemoteCallServer()->ListeningPort(context)));
    EXPECT_EQ(TSSetServerStatus(context, false), kNoErr);
    expectStatus(false, "Not listening");
    // Ports end at 65535, so starting the server with this number has to fail. The status then
    // also tells the error.
    context->Config().tcpPort = 70000;
    EXPECT_EQ(TSSetServerStatus(context, true), 8);
    expectStatus(false, "Not listening, error 8");
    // This time the server is listening when the impossible port is set. The attempt fails with
    // the same error, but the former port stays in use. Switching the server off afterwards gives
    // the plain text again, without the error of the failed attempt.
    context->Config().tcpPort = 0;
    EXPECT_EQ(TSSetServerStatus(context, true), kNoErr);
    context->Config().tcpPort = 70000;
    EXPECT_EQ(TSSetServerStatus(context, true), 8);
    EXPECT_TRUE(TSGetServerStatusText(context, nullptr)) << "the server must stay on its former port";
    EXPECT_EQ(TSSetServerStatus(context, false), kNoErr);
    expectStatus(false, "Not listening");
}

TEST_F(RemoteCall, TargetsAreReadAndTakeCommands)
{
    AsClient([&] {
        constexpr uint32_t kTarget = 131, kTargetClass = 91, kClassName = 0x5D37C000, kResolvePath = 0x5D37C005;
        uint32_t target = 0;
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kTarget, GetJQJQTargetObjRefTD(), nullptr, &target), kNoErr);
        EXPECT_TRUE(target);
        const uint32_t place = 0x1234;  // the place to which the engine would write
        // The class's name can be read but not written, and then only as a text. Each attempt with
        // a number must end in an error, before anything is done with that number.
        EXPECT_EQ(Property(kTSJQTargetAttrVectorSend, target, kTargetClass, kClassName, GetuL(), &place), 1029);
        EXPECT_EQ(Property(kTSJQTargetAttrVectorSend, target, kTargetClass, kClassName, GetuL(), nullptr), kFailureErr) << "a text was returned as a number";
        EXPECT_EQ(Property(kTSJQTargetAttrVectorSend, target, kTargetClass, kClassName, GetStringTD(), nullptr), kNoErr);
        Reply reply;
        Ask<TCPServerParamPacket>(&reply, kTSJQTargetMethSend, [&](TCPServerParamPacket& packet) {
            const PathRef path("/c/sum.kq", PathRef::kStringUnix);
            const PathRef* const given = &path;
            // The first parameter is empty, with flags and size 0, and the last word is the flags
            // of the second, the path. The third is marked for reading and receives the resolved
            // paths.
            for (const uint32_t word : {target, kTargetClass, kResolvePath, 3u, 0u, 0u, 0u})
                packet.PutLong(word);
            PutTyped(packet, 1, GetPathTD(), &given);
            packet.PutLong(kParamIsRead);
            PutTyped(packet, 2, GetPath1DTD(), nullptr);
        });
        EXPECT_EQ(reply.header.err, kNoErr);
        EXPECT_NE(std::string(reinterpret_cast<const char*>(*reply.body.Get()), reply.header.length).find("sum.kq"), std::string::npos);
    });
}

TEST_F(RemoteCall, TheServersLogSaysWhatClientsAskFor)
{
    // Names of callers have their length in front, here 4.
    constexpr uint8_t kCaller[] = "\4Test";
    ASSERT_EQ(TSSetLogPath(PathRef("/c/asked.txt", PathRef::kStringUnix), kCaller), kNoErr);
    ASSERT_EQ(TSSetLogging(true, kCaller), kNoErr);
    // Declared out here because the expected text at the end contains the reference.
    uint32_t unit = 0;
    AsClient([&] {
        constexpr uint32_t kAppVersion = 2, kTarget = 131, kUnitName = 500, kAbort = 1004, kTargetClass = 91, kClassName = 0x5D37C000, kResolvePath = 0x5D37C005;
        uint32_t target = 0;
        unit = Open("/c/sum.kq", TDR());
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kAppVersion, GetStringTD(), nullptr), kNoErr);
        EXPECT_EQ(Property(kTSKQAttrVectorSend, unit, 2, kUnitName, GetStringTD(), nullptr), kNoErr);
        EXPECT_EQ(Property(kTSAppAttrVectorSend, 0, 1, kTarget, GetJQJQTargetObjRefTD(), nullptr, &target), kNoErr);
        EXPECT_EQ(Property(kTSJQTargetAttrVectorSend, target, kTargetClass, kClassName, GetStringTD(), nullptr), kNoErr);
        for (const auto& [message, ref, classId, method] : {std::tuple(kTSKQDoMethodSend, unit, 2u, kAbort), {kTSJQTargetMethSend, target, kTargetClass, kResolvePath}}) {
            Reply reply;
            Ask(&reply, message, [&](TCPServerPacket& packet) {
                for (const uint32_t word : {ref, classId, method, 1u, 0u, 0u})
                    packet.PutLong(word);
            });
        }
    });
    // Logging is switched off before the file is read, so that nothing is added to it meanwhile.
    ASSERT_EQ(TSSetLogging(false, kCaller), kNoErr);

    std::ifstream file(RootFolder() + "/c/asked.txt");
    std::vector<std::string> asked;
    // `title` is the line before `line`, as it is set after each round. The details that count
    // here stand directly below a title, whose message begins after "## ". The first two
    // characters of the details are tabs and are cut off.
    for (std::string title, line; std::getline(file, line); title = line)
        if (line.starts_with("\t\tnAttrs=") || line.starts_with("\t\tkqRef="))
            asked.push_back(title.substr(title.find("## ") + 3) + ": " + line.substr(2));
    char abort[80];
    snprintf(abort, sizeof abort, "kTSKQDoMethodSend: kqRef=0x%08X; meth=1004 (Abort)", unit);
    // Of the client's requests after Open, four have details of these two kinds. The property of
    // the unit and the method of the target don't, so they are missing here.
    EXPECT_EQ(asked, (std::vector<std::string>{"kTSAppAttrVectorSend: nAttrs=1", "kTSAppAttrVectorSend: nAttrs=1", "kTSJQTargetAttrVectorSend: nAttrs=1", abort}));
}

TEST_F(RemoteCall, OldClientsMayLeaveOutTheName)
{
    // The client states this version in its greeting. Its message ends after two words, without a
    // path or a name. It gets an error as an answer, so the server neither waits for the rest nor
    // drops the client.
    constexpr uint32_t kOldProtocol = 6;
    AsClient([&] {
        Reply reply;
        Ask(&reply, kTSGetKQRefSend, [&](TCPServerPacket& packet) { packet.PutLong(0), packet.PutLong(0); });
        EXPECT_EQ(reply.header.err, kFailureErr);
    }, kOldProtocol);
}

TEST_F(RemoteCall, UnitsAreNotCalledWhereThatIsOff)
{
    // Open still succeeds with this setting; what is refused is the call.
    GetMyComputerJQContext()->Config().kqCallsEnabled = 0;
    AsClient([&] {
        const uint32_t unit = Open("/c/sum.kq", TDR());
        Reply reply;
        Ask(&reply, kTSCallSend, [&](TCPServerPacket& packet) {
            for (const uint32_t word : {unit, 0u, 0u, 0u, 0u})
                packet.PutLong(word);
        });
        EXPECT_EQ(reply.header.err, kForbiddenErr);
    });
}

TEST_F(RemoteCall, EveryPropertyIsAnswered)
{
    AsClient([&] {
        const uint32_t unit = Open("/c/sum.kq", TDR());
        // In this test, ids from 500 on are asked of the unit and lower ones of the application.
        const auto ofUnit = [](uint32_t id) { return id >= 500; };
        const auto read = [&](uint32_t id, const TDR& type, uint32_t flags) {
            Reply reply;
            Ask<TCPServerParamPacket>(&reply, ofUnit(id) ? kTSKQAttrVectorSend : kTSAppAttrVectorSend, [&](TCPServerParamPacket& packet) {
                packet.PutLong(ofUnit(id) ? unit : 0);
                if (ofUnit(id))
                    packet.PutLong(2);
                packet.PutLong(1);
                packet.PutLong(kParamIsRead | flags);
                packet.PutLong(id);
                PutTyped(packet, 0, type, nullptr);
                packet.PutLong(0);
            });
            // The header must be without error even where a property can't be read, because
            // failures of single properties are reported in the body. What the body says isn't
            // examined.
            EXPECT_EQ(reply.header.uniqueID, 5u) << id;
            EXPECT_EQ(reply.header.err, kNoErr) << id;
        };
        for (uint32_t id = 1; id < 700; id++) {
            // Properties that can be read have a type, and are read with it. All ids, known or
            // not, are then also asked for as a Boolean with flags of the client's own, so each of
            // the 699 gets at least one answer.
            if (const TDR& type = FindProperty(ofUnit(id) ? 2 : 1, id).TypeFor(true))
                read(id, type, 0);
            read(id, GetBoolTD(), kParamHasOwnFlags);
        }
    });
}

TEST_F(RemoteCall, ClientsMayLeaveDuringTheirCalls)
{
    AsClient([&] {
        const uint32_t unit = Open("/c/endless.kq", Pane({{TDRUInt32("count"), true}}));
        TCPServerPacket packet;
        EXPECT_EQ(packet.Build([&] { packet.PutLong(unit), packet.PutLong(0); }), kNoErr);
        const AutoDSPtr<uint8_t*> body(packet.ReleasePacket());
        Send(TSMessageHeader{0, kTSCallSend, 77, 8});
        EXPECT_EQ(write(m_socket, body, 8), 8);
        // The client goes without reading anything, while the endless unit is being called. The
        // call can't end by itself, so the server has to notice that the client has left and give
        // the connection up; until then RunUntil below doesn't return.
        EXPECT_EQ(shutdown(m_socket, SHUT_RDWR), 0);
    });
    RunUntil([] { return !TSConnectionCount(); });
}

// Whatever a message's body says, each request is answered, and the next client is served.
TEST_F(RemoteCall, SurvivesBodiesThatLie)
{
    AsClient([&] {
        const uint32_t unit = Open("/c/sum.kq", Pane({{TDRInt32("left"), false}, {TDRInt32("right"), false}, {TDRInt32("total"), true}, {TDRInt32("count"), true}}));
        uint32_t seed = 1;
        // A simple generator of numbers with a fixed start, so each run sends the same bodies. It
        // wraps round at 32 bits and gives out the upper 16, which vary better than the lower
        // ones. The first step turns 1 into 1015568748 and returns 15496.
        const auto next = [&] { return seed = seed * 1664525 + 1013904223, seed >> 16; };
        for (const TSMessage message : {kTSAppAttrVectorSend, kTSKQAttrVectorSend, kTSCallSend, kTSKQDoMethodSend, kTSObjAttrVectorSend, kTSObjDoMethodSend,
                                        kTSJQTargetAttrVectorSend, kTSObjAttrVectorSendForPlugInObject, kTSGetKQRefSend})
            for (int32_t round = 0; round < 10; round++) {
                Reply reply;
                Ask(&reply, message, [&, start = seed](TCPServerPacket& packet) {
                    seed = start;  // this function is called twice
                    // The first word is a genuine reference, or 0 for the application, so that
                    // requests to units get past the check of the reference and the rest of the
                    // body is read.
                    packet.PutLong(message == kTSAppAttrVectorSend ? 0 : unit);
                    for (int32_t i = 0; i < 20; i++)
                        packet.PutLong(next() % 3 ? next() % 6 : next() % 2 ? ~0u : next() * 65536 + next());
                });
                EXPECT_EQ(reply.header.uniqueID, 5u);
            }
        // A ping with a number of its own shows that the connection is still in step. If a request
        // had been answered twice, or with a body of another length than announced, something else
        // would be read here.
        Send(TSMessageHeader{0, kTSPingSend, 9, 0});
        EXPECT_EQ(Receive().uniqueID, 9u);
    });
}

}  // namespace
