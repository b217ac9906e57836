/*
 * Builds the packets that carry an element's value and its chart points to a panel, and follows
 * them from the packet builder up to two connected executions. A position per chart remembers how
 * far a receiver has got, so that a packet holds only newer points; it moves on only when the
 * points were really written. Resets, other plot counts and lost positions make the points go out
 * again. Other tests damage chart records, flattened values and remote calls, and expect an error
 * or an empty result instead of access outside the data.
 */
#include "exec/panel/DisplayPacket.h"
#include "core/memory/MemoryManager.h"
#include "exec/charts/ChartHistory.h"
#include "core/JQExcept.h"
#include "exec/charts/ChartPrevXValue.h"
#include "exec/charts/ChartTransfer.h"
#include "exec/charts/ChartWriters.h"
#include "exec/mirror/Wire.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/PanelData.h"
#include "exec/panel/RTTransfer.h"
#include "exec/units/KQExecutionInterface.h"
#include "components/IRemotePanel.h"
#include "support/ChartedKQ.h"
#include "support/DebugLines.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <random>

namespace {

using Numbers = std::vector<int32_t>;

// Returns the packet as words. Its header is empty.
Numbers PacketOf(Charted& unit, int32_t element, std::span<uint32_t> previousX)
{
    DisplayPacket packet;
    // A failed build gives an empty vector, which can't be mistaken for a packet, as that has at
    // least its header word. The 4 is the room for this header in bytes.
    if (BuildPacketForOpScheduleUpdateDCODisplay(unit.dataSpace, element, 4, previousX, &packet))
        return {};
    const std::span<uint8_t> bytes = packet.Bytes();
    return Numbers(reinterpret_cast<int32_t*>(bytes.data()), reinterpret_cast<int32_t*>(bytes.data() + bytes.size()));
}

}  // namespace

TEST(DisplayPacket, HasTheNewPointsOfEachChart)
{
    Charted unit;
    ChartPrevXValue sent;
    ASSERT_EQ(sent.Init(unit.Header()), kNoErr);
    // The span refers to the positions inside the object, so the test can change them here and see
    // what the packets and resets do to them.
    const std::span<uint32_t> x = sent.GetPreviousXValues(0);
    ASSERT_EQ(x.size(), 1u);
    // The words are: header, table (bytes, points, plots), value, chart (total, size, points).
    unit.Write({1, 2, 3});
    // The table's 20 bytes are the five chart words: total 3, size 3 and the three points.
    // Building the packet also moves the position to 3, so the next one has only total and size,
    // which are 8 bytes.
    EXPECT_EQ(PacketOf(unit, 0, x), Numbers({0, 20, 3, 1, 7, 3, 3, 1, 2, 3}));
    EXPECT_EQ(PacketOf(unit, 0, x), Numbers({0, 8, 0, 1, 7, 3, 0}));
    unit.Write({4, 5});
    EXPECT_EQ(PacketOf(unit, 0, x), Numbers({0, 16, 2, 1, 7, 5, 2, 4, 5}));
    unit.Write({6, 7, 8, 9, 10, 11});
    // Six points came since the last packet, but the history keeps four. So 6 and 7 are lost, and
    // the total of 11 tells the receiver about the gap.
    EXPECT_EQ(PacketOf(unit, 0, x), Numbers({0, 24, 4, 1, 7, 11, 4, 8, 9, 10, 11}));
    const DebugLines reports;
    // A position beyond the total of 11 can't be right. All points that are still kept are sent
    // again, as if nothing had been sent before.
    x[0] = 99;
    EXPECT_EQ(PacketOf(unit, 0, x), Numbers({0, 24, 4, 1, 7, 11, 4, 8, 9, 10, 11}));
    // The element has one chart, so index 1 is refused. Index 0 sets the position back to 0, which
    // the span shows.
    EXPECT_EQ(sent.ResetPreviousXValue(0, 1), kArgErr);
    EXPECT_EQ(sent.ResetPreviousXValue(0, 0), kNoErr);
    EXPECT_EQ(x[0], 0u);
}

TEST(DisplayPacket, HasAllLinesOnceTheyHaveAnotherNumberOfPlots)
{
    // Takes the place of the panel server: the history calls it when its lines get another number
    // of plots, and it sets the sent position back.
    struct Viewer : IRemotePanel {
        Viewer() { Component<IRemotePanel>::Provide(this); }
        ~Viewer() { Component<IRemotePanel>::Provide(nullptr); }
        void FPServerClearChartHistoryXValues(Gexon*, int32_t element, int32_t chart) override { (void)sent.ResetPreviousXValue(element, chart); }
        ChartPrevXValue sent;
    } viewer;
    Charted unit;
    StripChart& chart = unit.Chart();
    chart.dims = 2;
    // The sizes of the two dimensions, 4 bytes each, come before the data.
    chart.dataOffset = 8;
    const auto write = [&](Numbers lines) {  // writes an array of two dimensions
        UHandle array = DSNewHandle(lines.size() * sizeof(int32_t));
        std::ranges::copy(lines, reinterpret_cast<int32_t*>(*array));
        EXPECT_EQ(SpectroAccum(4, 8, {&array}, &chart.history, {nullptr, 0, unit.Unit(), 0, 0}), kNoErr);
        DSDisposeHandle(array);
    };
    ASSERT_EQ(viewer.sent.Init(unit.Header()), kNoErr);
    const std::span<uint32_t> x = viewer.sent.GetPreviousXValues(0);
    // The first two numbers are the dimensions: 3 lines of 2 plots.
    write({3, 2, 1, 2, 3, 4, 5, 6});
    // Nine words make 36 bytes: the total, two sizes and six values.
    EXPECT_EQ(PacketOf(unit, 0, x), Numbers({0, 36, 3, 2, 7, 3, 3, 2, 1, 2, 3, 4, 5, 6}));
    write({4, 1, 7, 8, 9, 10});
    // The history starts anew with one plot, so the total is 4 and not 7. With the old position of
    // 3, only the last of the four lines would be new; the reset lets all of them through.
    EXPECT_EQ(PacketOf(unit, 0, x), Numbers({0, 28, 4, 1, 7, 4, 4, 1, 7, 8, 9, 10}));
}

TEST(DisplayPacket, EmptiesTheUpdateRingWithoutXValues)
{
    Charted unit;
    const int32_t points[] = {1, 2, 3, 4, 5};
    // Sets up the protected record before the first write. The same call with 0 at the end
    // disposes of it.
    ASSERT_EQ(InitDisposeProtectedStripChartRec(unit.Header(), unit.ChartOffset(), 1), kNoErr);
    EXPECT_EQ(WriteVectStripChartHistoryDataUID(unit.Header(), points, 5, unit.ChartOffset(), 0, unit.Unit(), 0, 0), kNoErr);
    EXPECT_EQ(WriteVectStripChartHistoryDataUID(unit.Header(), points, 5, -4, 0, unit.Unit(), 0, 0), kArgErr);
    // Without positions, the packet takes its points out of the update ring, and the next one
    // finds none. The table counts all 5 written points, though only the last 4 are there to
    // follow; the chart's total stays 0.
    EXPECT_EQ(PacketOf(unit, 0, {}), Numbers({0, 24, 5, 1, 7, 0, 4, 2, 3, 4, 5}));
    EXPECT_EQ(PacketOf(unit, 0, {}), Numbers({0, 8, 0, 1, 7, 0, 0}));
    EXPECT_EQ(InitDisposeProtectedStripChartRec(unit.Header(), unit.ChartOffset(), 0), kNoErr);
}

TEST(DisplayPacket, StaysInsideDamagedRecords)
{
    Charted unit;
    EXPECT_EQ(PacketOf(unit, 1, {}), Numbers({0, 0})) << "the packet must have an empty text and no chart";
    EXPECT_EQ(PacketOf(unit, 2, {}), Numbers());
    unit.Write({1, 2, 3});
    // Each damage is made to the live record and undone from this copy, so the cases don't add up.
    const StripChart sound = unit.Chart();
    const DebugLines reports;
    const auto isEmpty = [&](auto damage) {
        uint32_t x = 0;
        damage(unit.Chart());
        const Numbers packet = PacketOf(unit, 0, {&x, 1});
        unit.Chart() = sound;
        // Seven words are the header, three table words, the value, and the chart's total and
        // size. The position starts at 0, so a sound record would have 3 points here and not 0.
        return packet.size() >= 7 && packet[2] == 0;
    };
    EXPECT_TRUE(isEmpty([](StripChart& chart) { chart.dims = 3; }));
    EXPECT_TRUE(isEmpty([](StripChart& chart) { chart.eltSize = 2; }));
    EXPECT_TRUE(isEmpty([](StripChart& chart) { chart.eltSize = 400; }));
    // The ring has four places, so the next one can't be 5.
    EXPECT_TRUE(isEmpty([](StripChart& chart) { chart.history.next = 5; }));
    EXPECT_TRUE(isEmpty([](StripChart& chart) { chart.history.buffer = nullptr; }));
    // A record that can't be located is worse than one with wrong contents: the whole packet fails
    // instead of having an empty chart.
    FindChartGroup(unit.Header(), 0)->Entries()[0].offset = 1 << 30;
    EXPECT_EQ(PacketOf(unit, 0, {}), Numbers());
    FindChartGroup(unit.Header(), 0)->count = 9999;
    EXPECT_EQ(FindChartGroup(unit.Header(), 0), nullptr);
    EXPECT_EQ(PacketOf(unit, 0, {}), Numbers()) << "a chart without histories must not be in the packet";
}

TEST(ChartTransfer, ForgetsNothingThatWasNotWritten)
{
    Charted unit;
    unit.Write({1, 2, 3});
    // One of three points is known, so total, size and two points need 16 bytes, but the buffer
    // has 12. The position must stay at 1, or the two points would never be sent.
    uint32_t x = 1;
    uint8_t bytes[12];
    StaticOutputBuf output(bytes, sizeof bytes);
    const DebugLines reports;
    EXPECT_NE(CodeOf([&] { return GetStripChartHistory(&unit.Chart(), GetiL(), &output, &x), kNoErr; }), kNoErr);
    EXPECT_EQ(x, 1u);
}

TEST(PanelValue, IsNotWrittenBeyondItsRoom)
{
    Charted unit;
    uint8_t bytes[8] = {};
    EXPECT_EQ(RTTransferFlatSize(GetiL(), &unit.number, 0x2000, unit.Header()), 4u);
    // Returns the place behind the written bytes. The number is stored with its highest byte
    // first, so its 7 is in the last byte.
    EXPECT_EQ(RTTransferFlattenToBuffer(bytes, 4, GetiL(), &unit.number, 0x2000, unit.Header()), bytes + 4);
    EXPECT_EQ(bytes[3], 7);
    const DebugLines reports;
    // Three bytes are too few for this number. The result is null, and the byte behind the room
    // stays 0.
    EXPECT_EQ(RTTransferFlattenToBuffer(bytes + 4, 3, GetiL(), &unit.number, 0x2000, unit.Header()), nullptr);
    EXPECT_EQ(bytes[7], 0);
}

TEST(PanelValue, ReachesTheCodeWholeOrNotAtAll)
{
    Charted unit;
    // A flattened text is a count of four bytes, highest first, and then the letters. The second
    // one promises 3 letters but has 2.
    const uint8_t good[] = {0, 0, 0, 2, 'o', 'k'}, longer[] = {0, 0, 0, 3, 'o', 'k'};
    EXPECT_EQ(UpdateDCOFromOperateBuffer(unit.Header(), 1, good, sizeof good), kNoErr);
    const DebugLines reports;
    EXPECT_EQ(UpdateDCOFromOperateBuffer(unit.Header(), 1, longer, sizeof longer), kFlattenedDataErr);
    // Leaves out the last letter, so the count of 2 is too large for the 5 bytes.
    EXPECT_EQ(UpdateDCOFromOperateBuffer(unit.Header(), 1, good, 5), kFlattenedDataErr);
    EXPECT_EQ(UpdateDCOFromOperateBuffer(unit.Header(), 9, good, sizeof good), kNoErr);
    ASSERT_TRUE(unit.text);
    // The refused buffers changed neither the unit's own text nor the transfer value, which the
    // code can still fetch as "ok".
    EXPECT_EQ((*unit.text)->cnt, 2);
    LStrHandle fetched = nullptr;
    EXPECT_EQ(ReadDCOTransferData(unit.Header(), 1, &fetched, kTransferCode, nullptr, nullptr), kNoErr);
    ASSERT_TRUE(fetched);
    EXPECT_EQ(std::string((*fetched)->str, (*fetched)->str + (*fetched)->cnt), "ok");
    DSDisposeHandle(fetched);
}

TEST(PanelValue, TravelsBetweenAUnitAndItsMirror)
{
    ASSERT_EQ(RegisterRKQMethods(), kNoErr);
    Charted here, there;
    KQPersistFlags1 flags;
    const int16_t priority = 1;
    const int32_t system = -1;
    // The contexts are only the numbers 8 and 16 here. Each Wire below gets the number of the
    // opposite side.
    KQExecutionInterface server(here.Unit(), kStandardKQ, {flags, priority, system}, reinterpret_cast<JQContext*>(8), true);
    KQExecutionInterface client(there.Unit(), kStandardKQ, {flags, priority, system}, reinterpret_cast<JQContext*>(16), false);
    server.dataBlock = here.dataSpace;
    client.dataBlock = there.dataSpace;
    client.SetServerRef(server.GetSelfRef());
    Wire toClient(&server, 16), toServer(&client, 8);
    // The wires must know each other before anything is sent, because what goes into one comes out
    // at the other.
    toClient.other = &toServer;
    toServer.other = &toClient;
    ASSERT_EQ(server.AddRChannel(&toClient) + client.AddRChannel(&toServer), kNoErr);

    // The receiver has handled the message when EndTransaction returns, so the tests look at the
    // results right after a send.
    const auto send = [](RemoteKQObj& from, const RemoteKQMethod& method) {
        EXPECT_EQ(from.GetTxBuilder()->BeginTransaction(method, kUpdateDCOValueRtxID), kNoErr);
        from.GetTxBuilder()->EndTransaction();
    };
    there.number = 42;
    send(client, RemoteKQMethod(kUpdateDCOFromOpData, {0}));
    // The value reaches both the unit's own data and the transfer buffer, from which the code
    // fetches it below.
    EXPECT_EQ(here.number, 42);
    int32_t fetched = 0;
    EXPECT_EQ(ReadDCOTransferData(here.Header(), 0, &fetched, kTransferCode, nullptr, nullptr), kNoErr);
    EXPECT_EQ(fetched, 42);

    // Each connection has its own position in the chart.
    here.Write({1, 2, 3});
    // The packet is a header of 100 bytes, the table (12), the number (4) and the chart's total
    // and size (8). Each point adds 4, so three points make 16 + 28 + 124 + 12 = 180 bytes.
    constexpr uint32_t kTransaction = 16, kMethod = 28, kPacket = 100 + 12 + 4 + 8;
    send(server, RemoteKQMethod(kUpdateDCOFromExecData, {0}));
    EXPECT_EQ(toClient.lastSize, kTransaction + kMethod + kPacket + 3 * 4);
    Wire second(&server, 16), third(&server, 16);
    server.AddRChannel(&second);
    server.AddRChannel(&third);
    // Removing one connection must not mix up the positions of the others: the first has already
    // had its three points and gets none, while the second still gets all three.
    server.RemoveRChannel(&third);
    send(server, RemoteKQMethod(kUpdateDCOFromExecData, {0}));
    EXPECT_EQ(toClient.lastSize, kTransaction + kMethod + kPacket);
    EXPECT_EQ(second.lastSize, kTransaction + kMethod + kPacket + 3 * 4);
    // After a reset of the chart, the first new points are sent, even if there are more than before the reset.
    here.execution = &server;
    ResetChartHistory(&here.Chart().history, {nullptr, 0, here.Unit(), 0, 0});
    here.Write({1, 2, 3, 4});
    send(server, RemoteKQMethod(kUpdateDCOFromExecData, {0}));
    EXPECT_EQ(toClient.lastSize, kTransaction + kMethod + kPacket + 4 * 4);
    // Drops the positions of the connections, so the same four points go out once more.
    server.ForgetCharts();
    send(server, RemoteKQMethod(kUpdateDCOFromExecData, {0}));
    EXPECT_EQ(toClient.lastSize, kTransaction + kMethod + kPacket + 4 * 4);
    here.execution = nullptr;
    // The wires are destroyed before the executions, so they have to be taken out of the channel
    // lists first.
    server.RemoveRChannel(&second);
    server.RemoveRChannel(&toClient);
    client.RemoveRChannel(&toServer);
}

// Peers may send any numbers. Orders to run are left out: a connected peer may give them.
TEST(RemoteKQMethod, LeavesTheUnitWholeWhateverItSays)
{
    ASSERT_EQ(RegisterRKQMethods(), kNoErr);
    const DebugLines reports;
    // The fixed seed gives the same sequence in each run, so a failure can be repeated.
    std::mt19937 random(1);
    const int32_t numbers[] = {0, 1, 2, 3, 8, 13, 30000, -1, -2, INT16_MIN, INT32_MAX, INT32_MIN};
    const auto any = [&] { return numbers[random() % std::size(numbers)]; };
    for (const bool isServer : {true, false}) {
        Charted unit;
        KQPersistFlags1 flags;
        const int16_t priority = 1;
        const int32_t system = -1;
        KQExecutionInterface execution(unit.Unit(), kStandardKQ, {flags, priority, system}, reinterpret_cast<JQContext*>(8), isServer);
        execution.dataBlock = unit.dataSpace;
        for (int32_t i = 0; i < 3000; i++) {
            // The first word picks one of 23 consecutive methods. The others are mostly limits and
            // small numbers, which reach more checks than evenly spread ones.
            uint32_t words[9] = {kSetKQExecStatePrivate + random() % 23, random() % 8};
            for (uint32_t at = 2; at < std::size(words); at++)
                words[at] = any();
            if (words[0] == kUpdateDCOFromOpData)
                words[3] = random() % 24;
            if (words[0] == kGoPrivate || words[0] == kResumePrivate || words[0] == kRetryPrivate)
                continue;
            MemInputBuf input(words, sizeof words);
            BinDataReader reader(&input, GetNonSwappingEndianizer());
            CallReturned result;
            (void)RMethodDeSerializers::DeSerializeAndExecute(reader, &execution, &result);
            // Refusing a call is fine, so its result is ignored. What counts is that no call
            // releases more reservations than were made.
            ASSERT_GE(execution.reservedCount, 0) << words[0];
        }
        // The calls may have left the unit marked as running, and this is cleared before it is
        // torn down.
        unit.Header()->running = 0;
    }
}
