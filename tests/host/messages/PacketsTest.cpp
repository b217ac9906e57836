/*
 * Queues messages of many opcodes for a connected host and checks the header and tail that arrive
 * there. A test fills the shared m_message through Make, sets its words or blocks, and then Sent
 * queues it and reads the host's next message. Silence is proved with a marker message, which must
 * be the first to arrive. Expected tails are put together with Bytes, as numbers are sent
 * big-endian unless the connection is told otherwise. A host must be connected, and for messages
 * about a unit also attached, before anything is queued.
 */
#include "core/ByteOrder.h"
#include "components/IAppServerExec.h"
#include "components/IProbeRuntime.h"
#include "exec/charts/ChartHistory.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/debugging/Debuggee.h"
#include "files/paths/PathFlatten.h"
#include "host/HostUnits.h"
#include "host/RTProtocolInterface.h"
#include "host/messages/PacketBuilder.h"
#include "host/notices/StatechartDebug.h"
#include "host/notices/TargetErrorLog.h"
#include "support/Texts.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <cstring>

namespace {

// Builds a message's data from big-endian words and texts.
struct Bytes {
    std::string text;
    // A plain int converts to uint32_t and so takes four bytes too: 4 becomes 00 00 00 04.
    Bytes& operator<<(uint32_t word)
    {
        char bytes[4];
        WriteBE32(bytes, word);
        text.append(bytes, 4);
        return *this;
    }
    // Adds only the characters, with no length before them and no zero after them. A test that
    // expects a counted name writes the count itself, as in Bytes() << 3 << "one".
    Bytes& operator<<(std::string_view more) { return text += more, *this; }
};

class Packets : public HostUnitTest {
protected:
    using HostUnitTest::HostUnitTest;
    using Message = Host::Message;

    // Prepares the shared m_message and returns a reference to it, so that a test can set further
    // words in place. With withUnit false the link object is null and the message belongs to no
    // unit.
    MsgInfo& Make(int32_t opCode, bool withUnit = true)
    {
        RTMsgInfoInit(m_context, &m_message, RTOpCode(opCode), withUnit ? static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj) : nullptr);
        return m_message;
    }
    // Returns whatever arrives next at the host that connected last. A message that was sent
    // earlier and not yet read would be returned instead, so tests read all that they cause.
    Message Sent()
    {
        EXPECT_EQ(RTProtocolQueueMessage(m_protocol, m_message), kNoErr);
        return m_hosts.back()->ReceiveMessage();
    }
    // Checks that nothing is sent for the message: the next one to arrive is another.
    void ExpectNothingSent()
    {
        EXPECT_EQ(RTProtocolQueueMessage(m_protocol, m_message), kNoErr);
        // This overwrites m_message, so a test has to call Make again before it goes on. The check
        // would prove nothing for a message that is itself a kOpSyncAck.
        Make(kOpSyncAck, false);
        EXPECT_EQ(Sent().header.opCode, kOpSyncAck);
    }
    // Makes a block for a message that takes it over, so the tests don't free it. They put its
    // address into a 32-bit argument, which needs a platform with 32-bit pointers.
    static void* NewBlock(std::string_view bytes)
    {
        void* const block = DSNewPtr(uint32_t(bytes.size()));
        std::memcpy(block, bytes.data(), bytes.size());
        return block;
    }

    // There is one message for the whole test. A reference from an earlier Make still names it
    // after the next Make.
    MsgInfo m_message;
};

}  // namespace

TEST_F(Packets, HaveTheMessagesWordsInTheirHeader)
{
    ConnectAndAttach();
    MsgInfo& message = Make(kOpSyncAck);
    // Three different values show that no word lands in another's field.
    message.answers = 5;
    message.error = 6;
    message.dataWord = 7;
    const RTCommandHeader header = Sent().header;
    EXPECT_EQ(header.hostChannel, kHostChannel);
    EXPECT_EQ(header.targetChannel, uint32_t(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel()));
    EXPECT_EQ(header.answers, 5u);
    EXPECT_EQ(header.error, 6);
    EXPECT_EQ(header.dataWord, 7u);
    EXPECT_EQ(header.args[0], 0u);
}

TEST_F(Packets, NameWhatCantBeClosedByThePathAtItsHost)
{
    ConnectAndAttach();
    const PathRef path("/projects/tank/panel.kq", PathRef::kStringUnix);
    static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->SetDownloadedPath(path);
    Make(kOpCloseInstrumentFailed);
    // The first call has no buffer and only yields the size; the second one writes into the string
    // of that size.
    std::string flat(FFlattenPath(&path, nullptr), 0);
    (void)FFlattenPath(&path, flat.data());
    EXPECT_EQ(Sent().tail, flat);
    // Without a unit there is no path to name, but the message is still sent, with an empty tail.
    Make(kOpCloseInstrumentFailed, false);
    EXPECT_EQ(Sent().tail, "");
}

TEST_F(Packets, AreNotSentForNothing)
{
    ConnectAndAttach();
    Make(kNoOp);
    ExpectNothingSent();
    Make(kOpDownLoadRequest);
    ExpectNothingSent();
    Make(kOpKQStateInfo, false);
    ExpectNothingSent();
    // Drops the lines logged so far, so that front() below is the line about 1104.
    m_lines.Take();
    Make(1104);
    ExpectNothingSent();
    EXPECT_EQ(m_lines.Take().front(), (DebugLine{kDAbort, "RTEbmConnection::BuildPacket: unhandled opCode 1104"}));
}

// A unit may be removed while messages about it wait to be sent.
TEST_F(Packets, OfUnitsWithoutDataEndNoConnection)
{
    ConnectAndAttach();
    // The unit stays known to the host but has no data block during the loop. The pointer is kept
    // to be put back at the end.
    DataSpace* const dataSpace = std::exchange(m_unit->m_execution.dataBlock, nullptr);
    for (int32_t opCode = kOpNoOpEJQ; opCode <= kOpReportOSMemStatAckEJQ; opCode++) {
        // Numbers without a name are gaps in the range. Each code that is left is tried with and
        // without a unit.
        if (opCode == kOpDisconnectAck || !GetOpCodeName(RTOpCode(opCode)))
            continue;
        for (const bool withUnit : {true, false}) {
            Make(opCode, withUnit);
            EXPECT_EQ(RTProtocolQueueMessage(m_protocol, m_message), kNoErr);
        }
        // An opcode may cause no message or several, so a ping answer with the data word 1 marks
        // the end. Reading goes on until it comes, which also shows that the connection is still
        // alive. A ping answer whose data word is 0 doesn't end the loop.
        Make(kOpPingAck, false).dataWord = 1;
        for (Message message = Sent(); message.header.opCode != kOpPingAck || !message.header.dataWord;)
            message = m_hosts.back()->ReceiveMessage();
    }
    m_unit->m_execution.dataBlock = dataSpace;
}

TEST_F(Packets, CarryBlocksThatTheMessageOwns)
{
    ConnectAndAttach();
    MsgInfo& message = Make(kOpDoDDOAttrCall);
    message.args[0] = 3;
    message.args[1] = uint32_t(NewBlock("abc"));
    for (uint32_t i = 2; i < 9; i++)
        message.args[i] = i;
    const Message call = Sent();
    // The block goes into the tail, followed by args[4] to args[8]. The header keeps args[0] and
    // args[2], and its second word is 3 in place of the block's address, which would mean nothing
    // to the host.
    EXPECT_EQ(call.tail, (Bytes() << "abc" << 4 << 5 << 6 << 7 << 8).text);
    EXPECT_EQ(call.header.args[0], 3u);
    EXPECT_EQ(call.header.args[1], 3u);
    EXPECT_EQ(call.header.args[2], 2u);

    Make(kOpFPDSStatusUpdate);
    message.args[0] = 1;
    // For this opcode the block is in args[3] and its length, 5 for "state", in args[4].
    message.args[3] = uint32_t(NewBlock("state"));
    message.args[4] = 5;
    const Message status = Sent();
    EXPECT_EQ(status.tail, "state");
    EXPECT_EQ(status.header.args[4], 5u);
}

// The outer panel is named by the place on it, which the unit's code lists with a number.
TEST_F(Packets, PutAPanelIntoAnother)
{
    ConnectAndAttach();
    struct { int32_t unused, number; } place{0, 77};
    // The list with its single entry is laid over the data of the first panel element, so the test
    // needs no room of its own in the data space.
    Header()->listH = DSFPElement(Header(), 0)->dataOffset;
    Header()->listHCount = 1;
    std::memcpy(DSData(Header(), Header()->listH), &place, sizeof place);
    const std::string name = m_unit->m_identity.GetDelimitedName();
    // For 77 the first word is 77 - 77 = 0, the index of the entry in the list. 78 isn't listed,
    // and its word is 78 - 77 = 1, which equals the length of the list.
    for (const uint32_t number : {77, 78}) {
        MsgInfo& message = Make(kOpInsertSubPanelKQ);
        message.args[0] = uint32_t(m_unit);
        message.args[1] = number;
        EXPECT_EQ(Sent().tail, (Bytes() << number - 77 << uint32_t(name.size()) << name).text);
    }
}

TEST_F(Packets, AskTheUser)
{
    ConnectAndAttach();
    for (const int32_t opCode : {kOpOneButtonAlert, kOpTwoButtonAlert}) {
        MsgInfo& message = Make(opCode, false);
        ASSERT_EQ(MsgInfoSetStringData(&message, 52, "Really?", PText("Yes"), 11, 12), kNoErr);
        // The second button's name is written straight into its field, as a length byte and two
        // characters, because the call above takes only one button.
        std::memcpy(message.bytes + 260, "\x02No", 3);
        const Message alert = Sent();
        // The fixed part has 528 bytes, of which the last eight are the words 11 and 12. The text
        // follows with a length of four bytes and its 7 characters, 539 bytes in all.
        ASSERT_EQ(alert.tail.size(), 528 + 4 + 7u);
        EXPECT_EQ(alert.tail.substr(4, 4), "\x03Yes");
        // An alert with one button has zeros here, although the message held a second name.
        EXPECT_EQ(alert.tail.substr(260, 3), (opCode == kOpTwoButtonAlert ? std::string("\x02No") : std::string(3, '\0')));
        EXPECT_EQ(alert.tail.substr(520), (Bytes() << 11 << 12 << 7 << "Really?").text);
    }
}

TEST_F(Packets, ListNames)
{
    ConnectAndAttach();
    UHandle names = nullptr;
    // The nine bytes are the count 2, the name "one" with its length byte, and the zero that ends
    // the literal. That zero serves as the length of the second, empty name.
    ASSERT_EQ(DSCopyBlockToHandle(&names, "\0\0\0\x02\x03one", 9), kNoErr);
    Make(kOpRequestErrorList).SetData(names, true);
    EXPECT_EQ(Sent().tail, (Bytes() << 2 << 3 << "one" << 0).text);
}

TEST_F(Packets, ShowPanelValues)
{
    ConnectAndAttach();
    Operate<int32_t>(0) = 77;
    Make(kOpScheduleUpdateDCODisplay).args[0] = 0;
    const Message update = Sent();
    EXPECT_EQ(update.tail, (Bytes() << 77).text);
    // The words are the element's index, the size of its value (4 for an int32_t) and 0 for
    // nothing extra.
    EXPECT_EQ(std::vector(update.header.args, update.header.args + 3), (std::vector<uint32_t>{0, 4, 0}));
    EXPECT_EQ(m_hosts.back()->ReceiveMessage().header.opCode, kOpPingFromEJQ) << "the host must be asked whether it has seen the value, because it may set it itself";
    Make(kOpScheduleUpdateDCODisplay).args[0] = 99;
    ExpectNothingSent();
}

// A client can't be asked before it has introduced itself as a host. Another host that connects before that must not change this.
TEST_F(Packets, AskWhoHasSeenValuesAlsoIfSomebodyElseCameBeforeHeWasAHost)
{
    Host& host = Connect();
    EXPECT_EQ(Connect().ReceiveAnswer().result, uint32_t(kOtherHostConnected));
    EXPECT_EQ(host.Establish(), 0u);
    Attach();
    Make(kOpScheduleUpdateDCODisplay).args[0] = 0;
    // Sent() would read from the host that connected last, which is the refused one, so the
    // message is queued and read by hand.
    EXPECT_EQ(RTProtocolQueueMessage(m_protocol, m_message), kNoErr);
    EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpScheduleUpdateDCODisplay);
    // The ping makes sure that something arrives. If the engine didn't ask its question, the
    // answer to the ping would come instead, and the test would fail rather than wait.
    host.SendCommand(kOpPing);
    EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpPingFromEJQ);
}

TEST_F(Packets, TurnForALittleEndianHost)
{
    ConnectAndAttach();
    m_protocol->ListedConnection()->SetHostIsLittleEndian(true);
    Make(kOpUQSynchronize).args[0] = 1;
    const Message message = Sent();
    // The test's host goes on reading words as big-endian, so those sent for a little-endian host
    // look reversed: 1 arrives as 0x01000000.
    EXPECT_EQ(message.header.opCode, int32_t(__builtin_bswap32(kOpUQSynchronize)));
    EXPECT_EQ(message.header.args[0], 0x01000000u);
}

TEST_F(Packets, TellWhatTheDebuggerHighlights)
{
    ConnectAndAttach();
    gNewStyleNodeDebug = true;
    Header()->goElement.codeWords[0] = 5;
    Make(kOpRJQRetHiliteFlags);
    const std::string tail = Sent().tail;
    // The flag is global, so it is cleared before the checks. The second message below is then
    // built in the old style, with a word and one byte for each debug node.
    gNewStyleNodeDebug = false;
    EXPECT_EQ(tail.size(), 16 + 4 * Header()->clumpCount);
    // The first word counts the bytes after itself: 16 + 4 * clumpCount in all, less its own 4.
    // The next is the code word 5 set above.
    EXPECT_EQ(tail.substr(0, 8), (Bytes() << 12 + 4 * Header()->clumpCount << 5).text);
    Make(kOpRJQRetHiliteFlags);
    EXPECT_EQ(Sent().tail.size(), 4 + uint32_t(Header()->debugNodeCount));
}

// -- The units in this engine

class Hierarchy : public Packets {
protected:
    // callee.kq becomes m_unit and caller.kq is loaded after it, so the engine holds two units of
    // which one calls the other.
    Hierarchy() : Packets("callee.kq") { Load("caller.kq"); }
};

TEST_F(Hierarchy, ListsWhoCallsWhom)
{
    ConnectAndAttach();
    m_protocol->hierarchyWord = 1;
    Make(kOpJQHierInfo, false);
    const std::string tail = Sent().tail;
    // The tail starts with the number of bytes after the first word, the host's word 1 and the
    // number of units, 2.
    EXPECT_EQ(tail.substr(0, 12), (Bytes() << uint32_t(tail.size() - 4) << 1 << 2).text);
    EXPECT_NE(tail.find("caller.kq"), std::string::npos);
    // Tag and channel together find the callee's record wherever it stands in the list. Its other
    // fields begin 8 bytes further on and take 2 + 5 * 4 = 22 bytes.
    const size_t callee = tail.find("BSKQ" + (Bytes() << uint32_t(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel())).text);
    ASSERT_NE(callee, std::string::npos);
    // The fields are: kind, the host's word, a flag, callers, callees, clumps.
    EXPECT_EQ(tail.substr(callee + 8, 22), std::string("\0\x02", 2) + (Bytes() << 0 << 0 << 1 << 0 << 1).text);
}

TEST_F(Packets, ListNoUnitsWhenThereAreNone)
{
    RemoveUnit(m_unit);
    ConnectAndEstablish();
    m_protocol->hierarchyWord = 1;
    Make(kOpJQHierInfo, false);
    // Only two words follow the size, hence 8. The host's word is 0 here, although 1 was set, and
    // so is the number of units.
    EXPECT_EQ(Sent().tail, (Bytes() << 8 << 0 << 0).text);
    EXPECT_EQ(m_protocol->hierarchyWord, 0u);
}

// -- Probes

namespace {
// Knows a single probe, number 1. The type is given for other numbers too, so only a null datum
// says that there is nothing to show.
struct OneProbe : IProbeRuntime {
    void* GetProbeData(int32_t probe, DataSpace*, TDR* type) override
    {
        *type = m_type;
        return probe == 1 ? m_datum : nullptr;
    }
    TDR m_type;
    // Points to a variable of the test, which must live as long as the probe is read.
    void* m_datum = nullptr;
};
}  // namespace

TEST_F(Packets, ShowWhatIsOnAWire)
{
    ConnectAndAttach();
    Provided<IProbeRuntime, OneProbe> probes;
    int32_t number = 42;
    probes.m_type = GetiL();
    probes.m_datum = &number;
    Make(kOpAutoProbeVal).args[0] = 1;
    const Message value = Sent();
    EXPECT_EQ(value.tail, (Bytes() << 42).text);
    EXPECT_EQ(std::vector(value.header.args, value.header.args + 2), (std::vector<uint32_t>{1, 4}));
    Make(kOpAutoProbeVal).args[0] = 2;
    ExpectNothingSent();
    // An update can be left out, but a request needs its answer, so here the unknown probe 2
    // yields an error instead of silence.
    Make(kOpGetAPDataAck).dataWord = 2;
    EXPECT_EQ(Sent().header.error, kArgErr);

    UHandle array = nullptr;
    probes.m_type = TDRArray(2, GetiL());
    // The datum of an array is the address of its handle. That handle is still null, and no value
    // is sent for it.
    probes.m_datum = &array;
    Make(kOpAutoProbeVal).args[0] = 1;
    ExpectNothingSent();
    // This is an array of 1 by 2: two sizes of 4 bytes and two elements of 4 bytes, 16 in all. The
    // elements' content doesn't matter, as the answer below holds just the number of dimensions
    // and the sizes.
    ASSERT_EQ(DSCopyBlockToHandle(&array, "\0\0\0\x01\0\0\0\x02        ", 16), kNoErr);
    Make(kOpGetAPDataAck).dataWord = 1;
    EXPECT_EQ(Sent().tail, (Bytes() << 2 << 1 << 2).text);
    DSDisposeHandle(array);
}

// -- Statecharts

namespace {
// Gives the same data space for whatever reference is asked, so the value of ref in the test is of
// no importance.
struct OneUnit : IAppServerExec {
    DataSpace* TargetDS(uint32_t) override { return dataSpace; }
    DataSpace* dataSpace = nullptr;
};
}  // namespace

TEST_F(Packets, ShowTheSessionOfAStatechart)
{
    ConnectAndAttach();
    Provided<IAppServerExec, OneUnit> server;
    server.dataSpace = Space();
    Component<IStatechartHost>::Provide(GetStatechartHost());
    static uint16_t times = 0;  // a new number for each run, as a session only ends with the run of a program
    const JQGuidType chart = {1, 2, ++times, {4, 5, 6, 7, 8, 9, 10, 11}};
    // Has room for the 36 characters of a GUID's text and the zero after them.
    char name[37];
    ASSERT_EQ(GUIDToText(&chart, name), kNoErr);
    const uint32_t ref = 1;
    int32_t wait = 0;
    uint32_t occurrence = 0;
    ASSERT_EQ(SCDbgNotify(&ref, &chart, 5, 1, &wait, &occurrence), kNoErr);
    // 40 is the size of what follows: 4 bytes for the length 36, and the 36 characters.
    const std::string flatName = (Bytes() << 40 << 36 << name).text;
    EXPECT_EQ(m_hosts.back()->ReceiveMessage().tail, flatName);

    HandleStatechartRTOp(m_unit, LText(name).h, kOpStatechartConnectSess);
    const Message session = m_hosts.back()->ReceiveMessage();
    EXPECT_EQ(session.header.opCode, kOpStatechartSyncDbgNoOcc);
    // 12 bytes follow the first word: one activity, with the component 5 and the kind 1 that were
    // notified above.
    const std::string activities = (Bytes() << 12 << 1 << 5 << 1).text;
    EXPECT_EQ(session.tail.substr(0, flatName.size() + activities.size()), flatName + activities);
    const std::string variant = session.tail.substr(flatName.size() + activities.size());
    // The published data come last, with their own size in front. Their content isn't checked,
    // only that the size reaches exactly to the end of the tail.
    EXPECT_EQ(ReadBE32(variant.data()) + 4, variant.size());
    Component<IStatechartHost>::Provide(nullptr);
}

TEST_F(Packets, CarryTheErrorsOfThisTarget)
{
    ConnectAndAttach();
    Make(kOpGetEJQErrorsAck, false);  // takes the errors that other tests have left
    (void)Sent();
    ASSERT_EQ(EJQLog(2, 17, "wrong"), kNoErr);
    Make(kOpKQStateInfo);
    // Byte 31 of the state tells whether errors wait to be fetched. It is 0 again below, because
    // fetching the list empties it.
    EXPECT_EQ(Sent().tail[31], 1);
    Make(kOpGetEJQErrorsAck, false);
    EXPECT_EQ(ReadBE32(Sent().tail.data()), 1u);
    Make(kOpKQStateInfo);
    EXPECT_EQ(Sent().tail[31], 0);
}
