/*
 * Gives packets to the printer of debug messages and checks the line that it logs for each. Print
 * builds a packet from a header and a tail, turns gDebugging on just for the call and returns only
 * the lines logged by it. The last test leaves the flag on instead and lets the host send a ping,
 * so that the line comes from the connection itself.
 */
#include "host/messages/PrintMessage.h"
#include "core/ByteOrder.h"
#include "diagnostics/DebugTools.h"
#include "host/HostUnits.h"

namespace {

class PrintMessageTest : public HostUnitTest {
protected:
    PrintMessageTest() { ConnectAndAttach(); }
    // The flag is global, and the test that sets it by itself leaves it on until here.
    ~PrintMessageTest() override { gDebugging = 0; }

    std::vector<DebugLine> Print(int32_t opCode, std::initializer_list<uint32_t> args, std::vector<uint8_t> tail = {}, bool debugging = true)
    {
        RTCommandHeader header = {};
        header.sequence = 7;
        header.opCode = RTOpCode(opCode);
        header.targetChannel = uint32_t(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel());
        // Arguments that aren't given stay 0. The list must not be longer than header.args.
        std::copy(args.begin(), args.end(), header.args);
        header.tailLength = uint32_t(tail.size());
        const auto* const bytes = reinterpret_cast<const uint8_t*>(&header);
        std::vector<uint8_t> packet(bytes, bytes + sizeof header);
        packet.insert(packet.end(), tail.begin(), tail.end());
        // Drops the lines from connecting or from an earlier call, so that the result holds only
        // those of this packet.
        m_lines.Take();
        gDebugging = debugging;
        PrintMessage(false, m_protocol->ListedConnection(), packet);
        gDebugging = 0;
        return m_lines.Take();
    }
};

}  // namespace

TEST_F(PrintMessageTest, SaysWhatIsInTheMessage)
{
    // An empty line means that the wording isn't compared, only that exactly one line comes out.
    const struct {
        int32_t opCode;
        std::initializer_list<uint32_t> args;
        std::vector<uint8_t> tail;
        const char* line;
    } cases[] = {
        {kOpUQSynchronize, {3}, {}, "Sent 7:0: kOpUQSynchronize qeIndex=3; panel.kq, msgTailSz=0"},
        {kOpScheduleUpdateDCODisplay, {1, 4, 0}, {0, 0, 0, 3},
         "Sent 7:0: kOpScheduleUpdateDCODisplay dcoIdx=1,fltSz=4,nExtra=0 [3 data bytes]; panel.kq, msgTailSz=4"},
        {kOpOneButtonAlert, {}, {}, "Sent 7:0: kOpOneButtonAlert (no info); panel.kq, msgTailSz=0"},
        {kOpPingAck, {}, {}, "Sent 7:0: kOpPingAck ; panel.kq, msgTailSz=0"},
        {kOpDownLoadImage, {}, std::vector<uint8_t>(18, 200), ""},  // the data end within the unit's name
    };
    for (const auto& [opCode, args, tail, line] : cases) {
        const auto lines = Print(opCode, args, tail);
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_TRUE(!*line || lines[0] == (DebugLine{kDPrintf, line})) << lines[0].text;
    }
    EXPECT_EQ(Print(1101, {}).back().text, "Sent 7:0: [opCode 1101 ???] ; panel.kq, msgTailSz=0");
    EXPECT_TRUE(Print(kOpPingAck, {}, {}, false).empty());
}

TEST_F(PrintMessageTest, DoesNotTrustReceivedTransactions)
{
    // Bytes of 0xFF make a length or count read from the tail huge or negative, and 3 bytes are
    // too few even for one 32-bit word. Something must still be printed each time.
    for (const int32_t opCode : {kOpRTransaction, kOpRTxList, kOpRAsyncMethod})
        for (const size_t size : {0, 3, 4, 17, 40})
            EXPECT_FALSE(Print(opCode, {}, std::vector<uint8_t>(size, 0xFF)).empty());
}

TEST_F(PrintMessageTest, ShowsWhatTheHostSends)
{
    gDebugging = 1;
    m_lines.Take();
    m_hosts.back()->SendCommand(kOpPing, "abc");
    // Once the answer is here, the ping has been handled, so its line can be looked for.
    EXPECT_EQ(m_hosts.back()->ReceiveMessage().header.opCode, kOpPingAck);
    const auto lines = m_lines.Take();
    EXPECT_NE(std::ranges::find(lines, DebugLine{kDPrintf, "Recv 1:0: kOpPing(err=0), ; , tailSz=3"}), lines.end());
}
