/*
 * Calls the functions by which the engine tells a host about its units, and checks what arrives
 * there. With no host connected they succeed without sending. The panel tests follow a queue
 * element that waits for the host's answer: the connection lists it in pendingSyncs, and the tests
 * check what puts it back into its run queue. The last test sends from two threads while hosts
 * connect and leave.
 */
#include "host/notices/Notifications.h"
#include "core/ByteOrder.h"
#include "core/memory/AllocTracker.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/ESystem.h"
#include "host/HostUnits.h"
#include "host/RTProtocolInterface.h"
#include "support/FailingMemory.h"
#include <set>
#include <thread>

namespace {

class Notifications : public HostUnitTest {
protected:
    using HostUnitTest::HostUnitTest;
    using Message = Host::Message;
    // The place is an offset in bytes, not the number of a word.
    static uint32_t Word(const Message& message, size_t place) { return ReadBE32(&message.tail[place]); }
    static std::vector<uint32_t> Args(const Message& message, size_t count)
    {
        return std::vector<uint32_t>(message.header.args, message.header.args + count);
    }
    using Words = std::vector<uint32_t>;
};

}  // namespace

TEST_F(Notifications, GoNowhereWithoutAHost)
{
    EXPECT_EQ(RJQKQStateInfo(Space()), kNoErr);
    EXPECT_EQ(RJQSendAppState(Space()), kNoErr);
    EXPECT_EQ(RJQCloseInstrument(m_unit->m_linkObj), kNoErr);
    EXPECT_EQ(SendExecOpenFP(Space(), 1, nullptr, 0), kNoErr);
    EXPECT_EQ(SendOneButtonAlert(52, "text", nullptr, 0, 0), kNoErr);
    // A missing data space is an error even when there is nobody to tell.
    EXPECT_EQ(RJQKQStateInfo(nullptr), kArgErr);
    EXPECT_EQ(SendProfileData(nullptr), 64);
}

TEST_F(Notifications, TellTheUnitsState)
{
    Host& host = ConnectAndAttach();
    Header()->suspendOnCall = 1;
    m_unit->m_instrState = KQInstrState(0x80001);
    ASSERT_EQ(RJQSendAppState(Space()), kNoErr);
    const Message state = host.ReceiveMessage();
    EXPECT_EQ(state.header.opCode, kOpKQStateInfo);
    EXPECT_EQ(state.header.hostChannel, kHostChannel);
    ASSERT_EQ(state.tail.size(), 304u);
    EXPECT_EQ(Word(state, 0), 0x80001u);
    EXPECT_EQ(Word(state, 4), m_unit->m_execution.GetKQExecState());
    // Byte 27 shows the suspendOnCall set above. The name starts at byte 36, with its length 8 in
    // front.
    EXPECT_EQ(state.tail[27], 1);
    EXPECT_EQ(state.tail.substr(36, 9), "\x08panel.kq");
}

TEST_F(Notifications, CarryTheirWords)
{
    Host& host = ConnectAndAttach();
    ASSERT_EQ(SendInvalAfterProbesButton(Space(), 7), kNoErr);
    EXPECT_EQ(Args(host.ReceiveMessage(), 2), (Words{0, 7}));
    ASSERT_EQ(SendExecCloseFP(Space(), 5, nullptr, 0), kNoErr);
    // The second word isn't passed by the caller: it is the channel by which the host knows the
    // unit.
    EXPECT_EQ(Args(host.ReceiveMessage(), 4), (Words{5, kHostChannel, 0, 0}));
}

TEST_F(Notifications, SayThatAUnitIsGone)
{
    Host& host = ConnectAndAttach();
    ASSERT_EQ(RJQKQStateInfo(Space()), kNoErr);  // nothing waits for this message any more
    // Noted before the close, because the checks below need the number when the channel is gone.
    const auto channel = uint32_t(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel());
    ASSERT_EQ(RJQCloseInstrument(m_unit->m_linkObj), kNoErr);
    // The closing message is the first to arrive, so the state queued before it was dropped.
    const Message closed = host.ReceiveMessage();
    EXPECT_EQ(closed.header.opCode, kOpInstrumentClosed);
    EXPECT_EQ(closed.header.targetChannel, channel);
    EXPECT_EQ(LookupChannel(m_protocol, channel), nullptr);
}

TEST_F(Notifications, NameStatecharts)
{
    Host& host = ConnectAndAttach();
    bool sent = false;
    ASSERT_EQ(SendStatechartMessage(Space(), kOpStatechartHilite, "chart", 3, 4, &sent), kNoErr);
    EXPECT_TRUE(sent);
    // The first word is 9, for the length word and the 5 characters after it; 3 and 4 follow. The
    // literal is split after \x05 because the c of "chart" is a hex digit and would be read as
    // part of the escape.
    EXPECT_EQ(host.ReceiveMessage().tail, std::string("\0\0\0\x09\0\0\0\x05""chart\0\0\0\x03\0\0\0\x04", 21));
}

// -- Panels that the code opens

class PanelRequests : public Notifications {
protected:
    QElement& Element() { return Header()->goElement; }
};

TEST_F(PanelRequests, HoldTheElementUntilTheHostHasAnswered)
{
    Host& host = ConnectAndAttach();
    ASSERT_EQ(SendExecOpenFP(Space(), 3, &Element(), 1), kNoErr);
    EXPECT_EQ(Args(host.ReceiveMessage(), 4), (Words{3, kHostChannel, kQEGo, 1}));
    const auto& waiting = m_protocol->ListedConnection()->pendingSyncs;
    ASSERT_EQ(waiting.size(), 1u);
    EXPECT_EQ(waiting[0], (RTPendingSync{kQEGo, Space()}));
    // No host answers in this test, so the entry is taken out by hand.
    m_protocol->ListedConnection()->pendingSyncs.clear();
}

// Tests whether the element is resumed.
class PanelCatchesUp : public PanelRequests {
protected:
    // Gives the element a runner with a run queue of its own, so that a resumed element lands in
    // m_system, where GoesOn can find it.
    PanelCatchesUp()
    {
        m_runner.system = &m_system;
        Element().runner = &m_runner;
    }
    // The runner is destroyed before the unit that the base class holds, so the element must not
    // keep pointing to it.
    ~PanelCatchesUp() override { Element().runner = nullptr; }
    // Also takes the element out of the queue, so each call answers for one resumption only.
    bool GoesOn() { return RemESystemRunQ(&m_system, &Element()); }
    void Synchronize() { EXPECT_EQ(m_interface->RJQUQSynchronize(Space(), kQEGo), kNoErr); }

    IRTProtocol* const m_interface = GetRTProtocolInterface();  // made here, as the first use needs memory
    PrEQ m_system;
    EContext m_runner;
};

TEST_F(PanelCatchesUp, OnlyAtHostsThatKnowTheUnit)
{
    // The host is connected but not attached, so it has no channel for the unit.
    ConnectAndEstablish();
    Synchronize();
    EXPECT_TRUE(m_protocol->ListedConnection()->pendingSyncs.empty()) << "the engine waits for an answer that no host would send";
    EXPECT_TRUE(GoesOn());
}

TEST_F(PanelCatchesUp, UntilTheHostClosesTheUnit)
{
    ConnectAndAttach();
    Synchronize();
    EXPECT_FALSE(GoesOn()) << "the program must wait for the host's answer";
    // Closing the channel means that no answer can come any more, so it has to resume the element
    // itself.
    EXPECT_EQ(CloseChannel(m_protocol->ListedConnection(), LinkObjOfDataSpace(Space())->GetEjqChannel()), kNoErr);
    EXPECT_TRUE(GoesOn());
}

TEST_F(PanelCatchesUp, UnlessMemoryIsShort)
{
    ConnectAndAttach();
    // A lambda without captures can use only a static variable like this one. As it is
    // thread_local, just the allocations of this thread are refused.
    static thread_local bool isShort;
    gAllocRefuseProc = [](size_t) { return isShort; };
    isShort = true;
    const MgErr err = CodeOf([this] { Synchronize(); });
    // Memory is given back before the checks, which may need some themselves. The element must go
    // on: with no request sent, it would wait for an answer that never comes.
    isShort = false;
    gAllocRefuseProc = nullptr;
    EXPECT_EQ(err, kNoErr);
    EXPECT_TRUE(GoesOn());
}

TEST_F(PanelCatchesUp, WhenMemoryIsShortByThen)
{
    ConnectAndAttach();
    Synchronize();
    RTConnection& connection = *m_protocol->ListedConnection();
    // A copy, which stays valid whatever the call below does to the list.
    const RTPendingSync waiting = connection.pendingSyncs.at(0);
    {
        const FailingAllocation failing(0);
        EXPECT_TRUE(ResumeWaitingElement(connection, waiting));
    }
    EXPECT_TRUE(GoesOn());
}

// -- A unit and what it calls

class AppState : public Notifications {
protected:
    AppState() : Notifications("callee.kq") { m_caller = Load("caller.kq"); }
    Gexon* m_caller;
};

TEST_F(AppState, IsThatOfEachUnitTheHostKnows)
{
    Host& host = ConnectAndAttach();
    ChanInfo* channel = nullptr;
    // Attaching gave a channel to m_unit only, so the caller needs its own to be known to the
    // host.
    ASSERT_EQ(CreateChannel(static_cast<DownLoadableLinkObj*>(m_caller->m_linkObj), &channel), kNoErr);
    ASSERT_EQ(m_caller->m_callees.Count(), 1);
    ASSERT_EQ(RJQSendAppState(m_caller->m_execution.dataBlock), kNoErr);
    std::set<std::string> names;
    // Byte 36 is the length, so the name starts at 37, and both names have 9 characters. The set
    // makes the order of the two messages irrelevant.
    for (int i = 0; i < 2; i++)
        names.insert(host.ReceiveMessage().tail.substr(37, 9));
    EXPECT_EQ(names, (std::set<std::string>{"caller.kq", "callee.kq"}));
}

// A host is disconnected if thousands of messages wait for it. The test sends fewer, even if the main thread stands still for long.
TEST_F(Notifications, ComeFromOtherThreadsWhileHostsComeAndGo)
{
    constexpr int32_t kBeforeHeComes = 500, kForHim = 3000;  // rounds of three messages
    std::atomic<int32_t> rounds = 0;
    // Declared after rounds, so the threads are stopped and joined before the counter they use is
    // gone.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 2; i++)
        threads.emplace_back([&](std::stop_token stop) {
            for (; !stop.stop_requested(); std::this_thread::yield()) {
                // The test and the decrement are separate steps, so both threads may pass with 1
                // left and bring the counter to -1. Hence the comparison with <= 0.
                if (rounds <= 0) {
                    ThSleep(1);
                    continue;
                }
                rounds--;
                (void)RJQKQStateInfo(Space());
                (void)SendInvalAfterProbesButton(Space(), 1);
                (void)SendExecCloseFP(Space(), 1, nullptr, 0);
            }
        });
    for (int i = 0; i < 10; i++) {
        rounds = kBeforeHeComes;
        Host& host = ConnectAndAttach();
        rounds = kForHim;
        for (int messages = 0; messages < 5; messages++)
            EXPECT_NE(GetOpCodeName(host.ReceiveMessage().header.opCode), nullptr);
        // The host goes away while the threads may still be sending to it.
        m_hosts.clear();
        // The next host would be refused as long as the engine still lists this connection.
        RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
    }
}
