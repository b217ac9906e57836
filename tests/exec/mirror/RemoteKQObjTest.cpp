/*
 * Checks that a unit and its mirror keep the same state by sending each other methods, and that
 * these methods are written and read as agreed. In the Mirrored tests a server and a client are
 * joined by two Wires: a change at one side goes out over its channel and is applied at the other,
 * and each wire counts what it sent. The record tests work without that pair and compare bytes,
 * equality and texts, or feed in broken input. RegisterRKQMethods() has to come before records are
 * read.
 */
#include "context/IKQExecutionState.h"
#include "context/KQTypes.h"
#include "context/TargetExecBehavior.h"
#include "exec/mirror/Wire.h"
#include "exec/units/KQExecutionInterface.h"
#include "support/DebugLines.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <barrier>
#include <thread>

using namespace fq::jq::remoteobject;

namespace {

JQContext* FakeContext(uintptr_t number) { return reinterpret_cast<JQContext*>(number); }

struct Unit {
    Unit(uintptr_t context, bool isServer)
        : execution(reinterpret_cast<Gexon*>(this), kStandardKQ, {flags, priority, system}, FakeContext(context), isServer)
    {
        execution.execState = kKQIdle;
    }
    // These three are declared before execution because its constructor is handed them, and
    // members are initialised in the order of declaration.
    KQPersistFlags1 flags;
    int16_t priority = 1;
    int32_t system = -1;
    KQExecutionInterface execution;
};

// A unit that runs here, and its mirror at a development host.
class Mirrored : public testing::Test {
protected:
    Mirrored()
    {
        EXPECT_EQ(RegisterRKQMethods(), kNoErr);
        m_toClient.other = &m_toServer;
        m_toServer.other = &m_toClient;
        m_client.execution.SetServerRef(m_server.execution.GetSelfRef());
        EXPECT_EQ(m_server.execution.AddRChannel(&m_toClient), kNoErr);
        EXPECT_EQ(m_client.execution.AddRChannel(&m_toServer), kNoErr);
    }
    ~Mirrored() override
    {
        // The channels are taken out here because the wires, declared after the units, are
        // destroyed before them. The counts then show that the test left no method or transaction
        // behind.
        m_server.execution.RemoveRChannel(&m_toClient);
        m_client.execution.RemoveRChannel(&m_toServer);
        EXPECT_EQ(RMethod::LiveCount(), 0);
        EXPECT_EQ(RTransaction::LiveCount(), 0);
    }

    Unit m_server{8, true}, m_client{16, false};
    // Each wire belongs to the unit that sends over it and names the context at the far end: 16 is
    // the client's and 8 the server's.
    Wire m_toClient{&m_server.execution, 16}, m_toServer{&m_client.execution, 8};
};

}  // namespace

TEST_F(Mirrored, TheClientFollowsTheServer)
{
    KQExecutionInterface& server = m_server.execution;
    const KQExecutionInterface& client = m_client.execution;
    server.SetKQActive();
    EXPECT_EQ(client.GetKQExecState(), uint32_t(kKQActive));
    server.SetKQFreeRun(true);
    EXPECT_TRUE(client.GetKQFreeRun());
    server.IncDecReservedCount(2);
    // The count stops at 0: 2 - 3 doesn't become -1, at the server or at the client.
    server.IncDecReservedCount(-3);
    EXPECT_EQ(server.reservedCount, 0);
    EXPECT_EQ(client.reservedCount, 0);
    server.SetSubKQNotReservable(true);
    EXPECT_TRUE(client.IsSubKQNotReservable());
    server.SetKQIdle();
    EXPECT_EQ(client.GetKQExecState(), uint32_t(kKQIdle));
    EXPECT_FALSE(client.GetKQFreeRun());
    EXPECT_EQ(m_toServer.sent, 0) << "a change that came from the server was sent back to it";
    server.SetKQIdle();
    const int32_t sent = m_toClient.sent;
    server.UpdateRunningState();  // the client doesn't need this
    EXPECT_EQ(m_toClient.sent, sent);
}

// A client never sees a unit that is reserved but has a count of 0, or is idle with another count.
TEST_F(Mirrored, AReservationArrivesWhole)
{
    // State and count must travel in one message, hence 1 sent here and 2 after the clearing. With
    // separate messages the client would show a half-changed unit in between.
    m_server.execution.KQIsReserved(false);
    EXPECT_EQ(m_toClient.sent, 1);
    EXPECT_EQ(m_client.execution.GetKQExecState(), uint32_t(kKQReserved));
    EXPECT_EQ(m_client.execution.reservedCount, 1);
    m_server.execution.KQIsReservedClear();
    EXPECT_EQ(m_toClient.sent, 2);
    EXPECT_EQ(m_client.execution.GetKQExecState(), uint32_t(kKQIdle));
    EXPECT_EQ(m_client.execution.reservedCount, 0);
}

TEST_F(Mirrored, TheServerFollowsTheClient)
{
    m_client.execution.SetKQFreeRun(true);
    EXPECT_TRUE(m_server.execution.GetKQFreeRun());
    for (const uint32_t own : {uint32_t(kKQIdle), uint32_t(kKQActive)})
        for (const uint32_t told : {uint32_t(kKQBad), uint32_t(kKQReserved)}) {
            // The state is written directly, so that the client isn't told and only its own
            // request is tested. Of the four pairs, just an idle server told kKQBad changes; the
            // other three keep their state.
            m_server.execution.execState = KQExecState(own);
            m_client.execution.SetKQExecState(KQExecState(told), false);
            EXPECT_EQ(m_server.execution.GetKQExecState(), own == kKQIdle && told == kKQBad ? told : own) << "only an idle unit may become bad";
        }
    m_server.execution.execState = kKQIdle;
    DebugLines reports;
    // Go() returns kNoErr even though the refused rights are reported, exactly once. Without a
    // server reference it fails with kNoExecBehaviorErr.
    EXPECT_EQ(m_client.execution.Go(), kNoErr);
    const std::vector<DebugLine> lines = reports.Take();
    EXPECT_EQ(std::count(lines.begin(), lines.end(), DebugLine{0, "Failed to acquire the GoRights reply = 1003"}), 1);
    m_client.execution.SetServerRef(0);
    EXPECT_EQ(m_client.execution.Go(), kNoExecBehaviorErr);
}

TEST_F(Mirrored, OtherContextsAreOutOfReach)
{
    Unit stranger(24, false);
    Wire toServer(&stranger.execution, 32);  // connects to another context than that of the unit
    toServer.other = &m_toClient;
    stranger.execution.SetServerRef(m_server.execution.GetSelfRef());
    stranger.execution.AddRChannel(&toServer);
    const DebugLines reports;
    // The message does leave, as sent shows, and the reference names the real server. The server
    // must still ignore it, because it comes over a wire for context 32.
    stranger.execution.SetKQFreeRun(true);
    EXPECT_EQ(toServer.sent, 1);
    EXPECT_FALSE(m_server.execution.GetKQFreeRun());
    stranger.execution.RemoveRChannel(&toServer);
}

TEST_F(Mirrored, ChangesFromManyThreadsArriveWhileChannelsComeAndGo)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            for (int round = 0; round < 300; round++)
                m_server.execution.SetKQFreeRun(round & 1);
        });
    for (int round = 0; round < 300; round++) {
        Wire passing(&m_server.execution, 16);
        EXPECT_EQ(m_server.execution.AddRChannel(&passing), kNoErr);
        // The wire is destroyed at the end of this round, so once the call returns no other thread
        // may still be sending over it.
        EXPECT_EQ(m_server.execution.RemoveRChannel(&passing), kNoErr);
    }
    for (std::thread& thread : threads)
        thread.join();
    m_server.execution.SetKQFreeRun(true);
    EXPECT_TRUE(m_client.execution.GetKQFreeRun());
    EXPECT_GT(m_toClient.sent, 0);
}

TEST(RemoteKQObj, ChannelsAreListedOnce)
{
    Unit unit(8, true);
    Wire wire(&unit.execution, 16);
    EXPECT_FALSE(unit.execution.HasMirrors());
    EXPECT_EQ(unit.execution.AddRChannel(&wire), kNoErr);
    // A second Add succeeds but makes no second entry: one Remove empties the list, and the next
    // one gets kArgErr.
    EXPECT_EQ(unit.execution.AddRChannel(&wire), kNoErr);
    EXPECT_EQ(unit.execution.RemoveRChannel(&wire), kNoErr);
    EXPECT_EQ(unit.execution.RemoveRChannel(&wire), kArgErr);
    EXPECT_FALSE(unit.execution.HasMirrors());
}

TEST(RemoteKQObj, NoMirrorIsOverlookedWhileAnotherOneGoes)
{
    Unit unit(8, true);
    Wire staying(&unit.execution, 16), leaving(&unit.execution, 16);
    constexpr int32_t kRounds = 300;
    std::barrier together(2);
    std::thread other([&] {
        for (int32_t i = 0; i < kRounds; i++) {
            // The first meeting lets the removal here and the adding of staying start together;
            // the second makes sure that both are done before HasMirrors() is asked. Both loops
            // need the same number of rounds, or one thread would wait forever.
            together.arrive_and_wait();
            unit.execution.RemoveRChannel(&leaving);
            together.arrive_and_wait();
        }
    });
    int32_t overlooked = 0;
    for (int32_t i = 0; i < kRounds; i++) {
        unit.execution.AddRChannel(&leaving);
        together.arrive_and_wait();
        unit.execution.AddRChannel(&staying);
        together.arrive_and_wait();
        // Now staying is certainly listed. A false answer means that the removal took the list for
        // empty and overwrote what the adding had noted.
        overlooked += !unit.execution.HasMirrors();
        unit.execution.RemoveRChannel(&staying);
    }
    other.join();
    EXPECT_EQ(overlooked, 0);
}

// -- Records

static std::string Hex(const RMethod& method, RemoteObj* sender)
{
    uint8_t bytes[64];
    StaticOutputBuf output(bytes, sizeof bytes);
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    method.Serialize(writer, sender, nullptr);
    std::string text;
    for (uint32_t i = 0; i < output.GetBytesWritten(); i++) {
        char digits[4];
        snprintf(digits, sizeof digits, i % 4 ? "%02x" : " %02x", bytes[i]);
        text += digits;
    }
    return text;
}

TEST(RemoteKQMethod, IsWrittenAsOthersReadIt)
{
    Unit server(8, true), client(16, false);
    KQExecutionInterface *const atServer = &server.execution, *const atClient = &client.execution;
    // A record starts with the method's number and a word of flags, followed by the arguments; -3
    // is written as fffffffd. Some methods add a word for the sender: kCallCleanupProcsPrivate
    // from the server ends with 1, kIncDecReservedCountPrivate from the client with 0. In
    // kSetKQExecStatePrivate that word is the sixth, with two more behind it.
    const struct {
        RemoteKQMethod method;
        RemoteObj* sender;
        const char* bytes;
    } cases[] = {
        {{kGoPrivate, {}}, nullptr, " 0000001b 00000004"},
        {{kSetKQFreeRunPrivate, {1}}, nullptr, " 00000017 00000000 00000001"},
        {{kSetDSFPHeapStatusPrivate, {1, 0}}, atServer, " 00000027 00000001 00000001 00000000 00000001"},
        {{kSetKQExecStatePrivate, {10, 2, 1}}, atClient, " 00000015 00000001 0000000a 00000002 00000001 00000000 00000000 00000000"},
        {{kSetKQExecStatePrivate, {11, 2, 1}}, atClient, " 00000015 00000000 0000000b 00000002 00000001 00000000 00000000 00000000"},
        {{kSetKQExecStatePrivate, {2, 1, 0}}, atServer, " 00000015 00000000 00000002 00000001 00000000 00000001 00000000 00000000"},
        {{kIncDecReservedCountPrivate, {-3}}, atClient, " 00000019 00000000 fffffffd 00000000"},
        {{kCallCleanupProcsPrivate, {}}, atServer, " 00000020 00000000 00000001"},
        {{kFPDCOOpFlagsSetPrivate, {3, 1, 2}}, atClient, " 00000028 00000000 00000003 00000001 00000002 00000000"},
        {{kUpdateDCOFromOpData, {5}}, nullptr, " 00000025 00000000 00000005 00000000"},
        {{kUpdateDCOFromExecData, {5, 0, 0, 9}, fq::jq::remoteobject::RMethodFlags(2)}, nullptr, " 00000024 00000002 00000005 00000000 00000000 00000009 00000000"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Hex(c.method, c.sender), c.bytes);
}

TEST(RemoteKQMethod, CarriesReceivedValuesOn)
{
    ASSERT_EQ(RegisterRKQMethods(), kNoErr);
    // The words are number, flags, four arguments, the length of the data in bytes and the 4 bytes
    // themselves.
    const uint32_t record[] = {kUpdateDCOFromExecData, 2, 5, 1, 4, 9, 4, 0x01020304};
    MemInputBuf input(record, sizeof record);
    BinDataReader reader(&input, GetNonSwappingEndianizer());
    CountedPtr<RMethod> method;
    ASSERT_EQ(RMethodDeSerializers::QueryUnFlatten(reader, &method), kNoErr);
    Unit server(8, true), client(16, false);
    EXPECT_EQ(Hex(*method, &server.execution), " 00000024 00000002 00000005 00000001 00000004 00000009 00000004 01020304");
    // Passed on by the client, the record differs only in its flags, which go from 2 to 3; the
    // data must arrive unchanged.
    EXPECT_EQ(Hex(*method, &client.execution), " 00000024 00000003 00000005 00000001 00000004 00000009 00000004 01020304");
}

TEST(RemoteKQMethod, TellsWhatADuplicateIs)
{
    // What counts differs by method. Here only the first argument does, so {5, 1, 2, 3} equals
    // {5}. For kSetKQExecStatePrivate the first and third count, and the second may differ.
    EXPECT_TRUE(RemoteKQMethod(kUpdateDCOFromExecData, {5, 1, 2, 3}) == RemoteKQMethod(kUpdateDCOFromExecData, {5}));
    EXPECT_FALSE(RemoteKQMethod(kUpdateDCOFromExecData, {5}) == RemoteKQMethod(kUpdateDCOFromExecData, {6}));
    EXPECT_TRUE(RemoteKQMethod(kSetKQExecStatePrivate, {2, 1, 1}) == RemoteKQMethod(kSetKQExecStatePrivate, {2, 5, 1}));
    EXPECT_FALSE(RemoteKQMethod(kSetKQExecStatePrivate, {2, 1, 1}) == RemoteKQMethod(kSetKQExecStatePrivate, {2, 1, 0}));
    EXPECT_FALSE(RemoteKQMethod(kResumePrivate, {}) == RemoteKQMethod(kRetryPrivate, {}));
}

TEST(RemoteKQMethod, SaysWhatItIs)
{
    DebugStream text("", 0, "", kDPrintf);
    RemoteKQMethod(kIncDecReservedCountPrivate, {-3}).DbgPrint(text);
    RemoteKQMethod(kUpdateDCOFromOpData, {-1}).DbgPrint(text);
    // Both texts land in one stream without a separator. The count is printed with its sign but
    // the index as unsigned, so -1 appears as 4294967295.
    EXPECT_STREQ(text.Text(), "IncDecReservedCountPrivate(ReservedCnt=-3) (m_FromServer = 1)UpdateDCOFromOpData(m_dcoIdx=4294967295, m_fltSz = 0)");
}

TEST(RemoteKQMethod, BrokenRecordsAreRefused)
{
    ASSERT_EQ(RegisterRKQMethods(), kNoErr);
    Unit unit(8, true);
    const DebugLines reports;
    for (uint32_t id = kSetKQExecStatePrivate; id <= kSetDefaultValPrivate; id++) {
        if (id == 22)
            continue;
        HandleOutputBuf output(64);
        BinDataWriter writer(&output, GetNonSwappingEndianizer());
        RemoteKQMethod(RemoteKQMethodID(id), {}).Serialize(writer, &unit.execution, nullptr);
        const uint32_t size = output.GetBytesWritten();
        const bool hasData = id == kUpdateDCOFromExecData || id == kUpdateDCOFromOpData;
        if (hasData)
            std::fill_n(*output.GetHandle(false) + size - 4, 4, 0xFF);  // the text claims to have 4 GB
        // Tries every length that cuts the record short. Most methods stop at size - 1, as the
        // whole record would be valid: a kCallCleanupProcsPrivate of 12 bytes is tried with 0 to
        // 11. The two with data also try the full size, since their false length makes even that
        // broken.
        for (uint32_t received = 0; received <= size - !hasData; received++) {
            // Reading uses up an input, so reading alone and reading with execution each get their
            // own. Both ways must refuse the record.
            MemInputBuf input(*output.GetHandle(false), received), again(*output.GetHandle(false), received);
            BinDataReader reader(&input, GetNonSwappingEndianizer()), executing(&again, GetNonSwappingEndianizer());
            CountedPtr<RMethod> method;
            CallReturned result;
            EXPECT_EQ(RMethodDeSerializers::QueryUnFlatten(reader, &method), kCorruptErr) << id << " " << received;
            EXPECT_EQ(RMethodDeSerializers::DeSerializeAndExecute(executing, &unit.execution, &result), kCorruptErr) << id;
        }
    }
}

TEST(RemoteKQMethod, LeavesObjectsOfOtherKindsAlone)
{
    class Other : public RemoteObj {
    public:
        Other() : RemoteObj(8, true) {}
    } other;
    DebugLines reports;
    // A method for units reaches an object that isn't a KQExecutionInterface. It must notice this
    // before using the object as one, and leave exactly one report.
    other.CommitLocal(RemoteKQMethod(kSetKQFreeRunPrivate, {1}));
    EXPECT_EQ(reports.Take().size(), 1u);
}
