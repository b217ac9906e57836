/*
 * Lets hosts vanish and checks what the engine then does with their channels, units and waiting
 * elements. A test usually attaches the unit, marks it as downloaded by hand and calls Disconnect,
 * which returns once the engine no longer lists the connection. Whether the unit stays loaded
 * depends on whether it was attached to a channel. The last two tests make the clean-up itself run
 * into failures, and repeat it to see that another host can still attach.
 */
#include "components/IProbeRuntime.h"
#include "core/memory/AllocTracker.h"
#include "host/HostUnits.h"

namespace {

class HostCleanUp : public HostUnitTest {
protected:
    DownLoadableLinkObj* Object() const { return static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj); }
    void Disconnect()
    {
        // Closes the host's end only. The engine learns of it on its loop and does the clean-up
        // there, so nothing may be checked before the wait is over.
        m_hosts.clear();
        RunLoopUntil([this] { return !m_protocol->ListedConnection(); });
    }
};

}  // namespace

TEST_F(HostCleanUp, LeavesDeployedUnitsLoaded)
{
    ConnectAndAttach();
    Object()->SetFlags(DownLoadableLinkObj::kDownloaded);
    EXPECT_EQ(m_protocol->ListedConnection()->channelCount, 1);
    Disconnect();
    // An ASSERT, because Object() below goes through the unit, which must still be there.
    ASSERT_EQ(m_context->FirstKQ(), m_unit);
    EXPECT_EQ(Object()->GetEjqChannel(), 0);
    EXPECT_FALSE(Object()->HasFlags(DownLoadableLinkObj::kDownloaded));
    EXPECT_TRUE(bool(m_unit->m_flags5 & kKQKeptForHost));
}

TEST_F(HostCleanUp, UnitsWorkForNobodyWhoHasGone)
{
    ConnectAndAttach();
    m_unit->m_execution.SetDSFPHeapStatus(true, Recording::kOff);
    ASSERT_TRUE(Header()->fpHeapStatus);
    Disconnect();
    EXPECT_FALSE(Header()->fpHeapStatus);
    EXPECT_FALSE(Header()->windowOpen);
}

TEST_F(HostCleanUp, EndOfADeploymentLeavesWhatTheHostKnows)
{
    Host& host = ConnectAndAttach();
    Object()->SetFlags(DownLoadableLinkObj::kDownloaded);
    host.SendCommand(kOpBeginDeployment);
    host.SendCommand(kOpEndDeployment);
    // The commands for deployments aren't answered. With the ping's answer, the end of the
    // deployment has been handled.
    host.SendCommand(kOpPing);
    EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpPingAck);
    EXPECT_EQ(m_context->FirstKQ(), m_unit);
}

TEST_F(HostCleanUp, DeploymentsWithoutBeginOrEndAreLogged)
{
    Host& host = ConnectAndAttach();
    const auto warnings = [&](std::initializer_list<int32_t> commands) {
        // Throws away earlier lines, so that only those of these commands are returned.
        m_lines.Take();
        for (const int32_t command : commands)
            host.SendCommand(command);
        host.SendCommand(kOpPing);
        EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpPingAck);
        std::vector<DebugLine> found = m_lines.Take();
        // Leaves out the first letter, to find both "Deployment" and "deployment".
        std::erase_if(found, [](const DebugLine& line) { return std::string(line.text).find("eployment") == std::string::npos; });
        return found;
    };
    using Lines = std::vector<DebugLine>;
    EXPECT_EQ(warnings({kOpEndDeployment}), (Lines{{kDWarnInternal, "Deployment ended that was never started!"}, {kDPrintf, "Deployment ended that was never started!"}}));
    // Only the second begin is logged. It leaves a deployment open, which is why the single end
    // below brings no line.
    EXPECT_EQ(warnings({kOpBeginDeployment, kOpBeginDeployment}),
              (Lines{{kDWarnInternal, "Deployment started without ending previous one!"}, {kDWarn, "New deployment started without ending previous one!"}}));
    EXPECT_EQ(warnings({kOpEndDeployment}), Lines());
}

TEST_F(HostCleanUp, RemovesUnitsThatNobodyUses)
{
    // The host doesn't attach, so the unit is marked as downloaded but has no channel. That is the
    // difference from the unit that stays loaded above.
    ConnectAndEstablish();
    Object()->SetFlags(DownLoadableLinkObj::kDownloaded);
    Disconnect();
    EXPECT_EQ(m_context->FirstKQ(), nullptr);
}

TEST_F(HostCleanUp, LetsWaitingElementsGo)
{
    const RTPendingSync waiting{999, Space()};  // there is no element 999, so nothing has to run
    // Without a host there is no one to wait for, so the element isn't parked.
    EXPECT_FALSE(ParkElement(m_protocol, waiting));
    ConnectAndAttach();
    EXPECT_TRUE(ParkElement(m_protocol, waiting));
    // Is never resumed and has no data space. The clean-up must cope with it too.
    EXPECT_TRUE(ParkElement(m_protocol, {2, nullptr}));
    // Keeps the connection alive beyond Disconnect, so that its list can still be looked at.
    const auto connection = HeldConnection(m_protocol);
    EXPECT_TRUE(ResumeWaitingElement(*connection, waiting));
    // Resuming takes the element off the list, so a second answer for it finds nothing.
    EXPECT_FALSE(ResumeWaitingElement(*connection, waiting));
    EXPECT_TRUE(ParkElement(m_protocol, waiting));
    Disconnect();
    EXPECT_TRUE(connection->pendingSyncs.empty());
}

TEST_F(HostCleanUp, ForgetsAChannelThatIsClosed)
{
    ConnectAndAttach();
    ChanInfo* info = nullptr;
    const auto channel = uint32_t(Object()->GetEjqChannel());
    EXPECT_EQ(LookupChannel(m_protocol, channel, &info), Object());
    EXPECT_EQ(LookupHostChannel(m_protocol, Object()), kHostChannel);
    EXPECT_EQ(FindDownloadedLinkObjByHostChannel(kHostChannel, m_context), Object());
    ChanInfo* again = nullptr;
    // The object already has a channel, so it gets the same entry back and no second one.
    EXPECT_EQ(CreateChannel(Object(), &again), kNoErr);
    EXPECT_EQ(again, info);
    RTConnection* const connection = m_protocol->ListedConnection();
    EXPECT_EQ(CloseChannel(connection, channel), kNoErr);
    EXPECT_EQ(connection->channelCount, 0);
    EXPECT_EQ(Object()->GetEjqChannel(), 0);
    EXPECT_EQ(LookupChannel(m_protocol, channel, &info), nullptr);
    // A second close is refused, and the count of channels can't go below 0.
    EXPECT_NE(CloseChannel(connection, channel), kNoErr);
}

namespace {
// Throws in the middle of the clean-up, when the probes of a unit are to be purged.
struct ProbesWithoutMemory : IProbeRuntime {
    void PurgeProbesOf(Gexon*, int32_t) override { throw std::bad_alloc(); }
};
}  // namespace

TEST_F(HostCleanUp, LetsTheNextHostInWhateverFails)
{
    const Provided<IProbeRuntime, ProbesWithoutMemory> probes;
    // The second round shows that the first has left nothing behind that keeps a host from
    // attaching.
    for (int32_t hosts = 0; hosts < 2; hosts++) {
        ConnectAndAttach();
        Object()->SetFlags(DownLoadableLinkObj::kDownloaded);
        Disconnect();
        EXPECT_FALSE(Object()->HasFlags(DownLoadableLinkObj::kDownloaded));
    }
}

// Without memory, the clean-up must still disconnect the host, and the next host must find the units free.
TEST_F(HostCleanUp, NeedsNoMemoryToCloseChannels)
{
    for (int32_t hosts = 0; hosts < 2; hosts++) {
        ConnectAndAttach();
        EXPECT_TRUE(IsWatched(m_protocol->ListedConnection()->Socket()));
        EXPECT_TRUE(ParkElement(m_protocol, {999, Space()}));
        const auto connection = HeldConnection(m_protocol);
        // Refuses every allocation, whatever its size, during the direct call of the clean-up.
        gAllocRefuseProc = [](size_t) { return true; };
        (void)m_protocol->CleanUpConnection(false);
        // Lifted before the expectations, which may need memory themselves.
        gAllocRefuseProc = nullptr;
        EXPECT_EQ(Object()->GetEjqChannel(), 0);
        EXPECT_EQ(connection->channelCount, 0);
        EXPECT_TRUE(connection->pendingSyncs.empty());
        EXPECT_FALSE(Header()->windowOpen);
        // Memory is back, so the host can now be dropped in the usual way before the next one
        // connects.
        Disconnect();
    }
}
