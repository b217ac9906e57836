/*
 * Sends commands of a host to the engine over a socket and checks both the messages that come back
 * and the state of a unit in the same process. HostCommands attaches the unit first and then
 * mostly sends through Ask, which expects the next message to be the answer. HostDebugging
 * provides an editor and the debugger's methods before the host connects, and reads the messages
 * that attaching brings one by one. BusyLoop takes the place of the main loop to hold back or
 * refuse posted work. The last tests send meaningless data and let allocations fail.
 */
#include "host/HostUnits.h"
#include "components/IDebugger.h"
#include "debugger/DebugMethods.h"
#include "exec/mirror/RemoteKQObj.h"
#include "host/RTEmbEditor.h"
#include "host/TalkingHost.h"
#include "host/commands/HostCommand.h"
#include "net/Errands.h"
#include "net/PacketBlocks.h"
#include "panels/units/UnitState.h"
#include "panels/viewers/FPObserver.h"
#include "support/FailingMemory.h"
#include <fstream>
#include <set>

static std::string Words(const std::vector<uint32_t>& words)  // this machine is big-endian
{
    return {reinterpret_cast<const char*>(words.data()), words.size() * sizeof(uint32_t)};
}

// Commands of hosts for units that they know by a channel.
class HostCommands : public HostUnitTest {
protected:
    HostCommands() { Begin(); }
    // Connects a host and reads the channel that the engine gave to the unit. It is called again
    // after a lost connection, since both the host and the channel belong to one connection.
    void Begin()
    {
        host = &ConnectAndAttach();
        channel = uint32_t(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel());
    }
    // Sends to the unit's channel unless `target` is given, so a target of 0 can't be asked for
    // here. It reads one message only. Commands that bring other messages before their answer, or
    // none, need SendCommand and ReceiveMessage.
    Host::Message Ask(int32_t opCode, const std::string& tail = "", std::initializer_list<uint32_t> args = {}, uint32_t target = 0)
    {
        host->SendCommand(opCode, tail, target ? target : channel, args);
        const Host::Message answer = host->ReceiveMessage();
        EXPECT_EQ(answer.header.answers, host->Sequence()) << opCode << " " << answer.header.opCode;
        return answer;
    }
    // The name is counted twice: "ab" becomes the size 6, the size 2 and the two letters, 10 bytes
    // in all.
    static std::string CountedText(const std::string& text) { return Counted(Counted(text)); }

    Host* host;
    uint32_t channel;
};

TEST_F(HostCommands, ChangeTheStateOfUnits)
{
    constexpr uint32_t kSuspend = 0x1000;
    // The first argument says whether the flags in the second are set (1) or cleared (0).
    EXPECT_EQ(Ask(kOpSetOrClearKQFlags, "", {1, kSuspend}).header.opCode, kOpSetOrClearKQFlagsEJQ);
    EXPECT_TRUE(m_unit->m_execution.IsSuspendOnCall());
    EXPECT_TRUE(Header()->suspendOnCall);
    EXPECT_TRUE(Header()->needsDebugCheck) << "calls must check the data space for debuggers";
    Ask(kOpSetOrClearKQFlags, "", {0, kSuspend});
    EXPECT_FALSE(Header()->suspendOnCall);
    m_unit->m_persistFlags1 |= kKQBadSubKQLink;
    // Asks to clear every flag at once, so the error flag set just above is among them.
    Ask(kOpSetOrClearKQFlags, "", {0, ~0u});
    EXPECT_TRUE(m_unit->IsBad(kAllKQErrors)) << "a host must not clear the error of a unit that lacks a callee";
    m_unit->m_persistFlags1 &= ~kKQBadSubKQLink;
    EXPECT_EQ(Ask(kOpSetKQState, "", {0x80001, 1}).header.error, kNoErr);
    // The whole field is compared, so a bit beyond these two would fail the test as well.
    EXPECT_EQ(m_unit->m_instrState, kKQEditing | kKQAfterProbesOn);
    // Only the field is set and nothing really runs, so it is put back by hand below.
    m_unit->m_execution.execState = kKQActive;
    Ask(kOpSetKQState, "", {0, kKQIdle});
    EXPECT_EQ(m_unit->m_execution.GetKQExecState(), kKQActive) << "a host that doesn't know yet that the unit runs has marked it as idle";
    m_unit->m_execution.execState = kKQIdle;
    // No unit has channel 999. The command must still be answered, with an error, or Ask would
    // wait.
    EXPECT_EQ(Ask(kOpResetKQ, "", {}, 999).header.error, 1026);
}

TEST_F(HostCommands, AttachAndCloseUnits)
{
    const std::string name = CountedText(m_unit->m_identity.SimpleName());
    // A unit is attached by name, so these commands go out without a channel, which Ask would fill
    // in.
    host->SendCommand(kOpAttach, name);
    EXPECT_EQ(host->ReceiveMessage().header.error, 1011);  // the host already knows this channel by another number
    host->SendCommand(kOpAttach, CountedText("nobody.kq"));
    EXPECT_EQ(host->ReceiveMessage().header.error, 1004);
    // The size claims 0xFFFFFFFF bytes where one follows. The engine must treat this like an
    // unknown name and not read on past the data.
    host->SendCommand(kOpAttach, "\xFF\xFF\xFF\xFFx");
    EXPECT_EQ(host->ReceiveMessage().header.error, 1004);

    EXPECT_EQ(Ask(kOpCloseApp).header.opCode, kOpCloseAppAck);
    EXPECT_EQ(m_context->FirstKQ(), nullptr);
    // The channel went with the unit, so closing it a second time finds nothing.
    EXPECT_EQ(Ask(kOpCloseApp).header.error, 1004);
}

// The command only says which units the profiler shows. Whether a unit fits its callees is decided by the engine, so that flag stays.
TEST_F(HostCommands, SayWhichUnitsTheProfilerShows)
{
    // Turns the profiler on and off again and returns the flags that this leaves. The data are 12
    // zero bytes and three words, 24 bytes in all.
    const auto start = [this](uint32_t flags) {
        std::string data(12, '\0');
        for (const uint32_t word : {kHostChannel, flags, uint32_t(m_unit->Kind())})
            data.append(reinterpret_cast<const char*>(&word), sizeof word);
        host->SendCommand(kOpTurnProfileOn, data);
        host->SendCommand(kOpTurnProfileOff);
        // Ask takes the next message for the answer, so this also shows that the two profiler
        // commands send none. Once the sync is answered, both have been carried out and the flags
        // can be read.
        Ask(kOpSync);
        return m_unit->m_persistFlags2;
    };
    m_unit->m_persistFlags2 = kKQFitsItsCallees;
    EXPECT_EQ(start(0x8), kKQVisible | kKQFitsItsCallees);
    // The call before left kKQVisible set, so this one shows that the flag is also taken away when
    // 0x8 is missing. 0x108 below has both bits and shows the unit again.
    EXPECT_EQ(start(0x100), kKQFitsItsCallees);
    EXPECT_EQ(start(0x108), kKQVisible | kKQFitsItsCallees);
}

// Once a host has got the unit's state, it is told of each change in the debugger.
class HostDebugging : public HostUnitTest {
protected:
    // Both must be in place before a host attaches, so the tests connect in their own bodies and
    // not here.
    HostDebugging()
    {
        Component<IEditor>::Provide(GetRTEmbEditorInterface());
        EXPECT_EQ(fq::jq::remoteobject::RegisterDbgMethods(), kNoErr);
    }
    // Takes the editor out again, so that it doesn't stay provided for tests that run later in
    // this process.
    ~HostDebugging() override { Component<IEditor>::Provide(nullptr); }

    // Returns who controls the unit's panel, according to the message.
    static int32_t ControlOf(const Host::Message& message)
    {
        EXPECT_EQ(message.header.opCode, kOpUpdateFPObserverStatus);
        return int32_t(message.header.args[0]);
    }
};

TEST_F(HostDebugging, TakesControlOfPanels)
{
    Host& host = ConnectAndEstablish();
    host.SendCommand(kOpAttach, Counted(Counted(m_unit->m_identity.SimpleName())));
    // The engine reports who controls the panel before it acknowledges the attachment, so the two
    // messages must be read in this order.
    EXPECT_EQ(ControlOf(host.ReceiveMessage()), FPObserver::kControls);
    EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpAttachAck);
    const uint32_t channel = static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel();
    host.SendCommand(kOpControlKQ, "", channel, {1});
    EXPECT_EQ(ControlOf(host.ReceiveMessage()), FPObserver::kTookControl);
    EXPECT_EQ(FindControllingFPObserver(m_unit), GetLocalFPObserver(m_unit));
    // Drops the host without a farewell. The engine notices this on its loop, so the new status of
    // the local observer has to be waited for.
    m_hosts.clear();
    RunLoopUntil([this] { return GetLocalFPObserver(m_unit)->GetStatus() == FPObserver::kControls; });
}

TEST_F(HostDebugging, BeginsAsTheHostAttaches)
{
    Host& host = ConnectAndEstablish();
    const std::string name = m_unit->m_identity.SimpleName();
    host.SendCommand(kOpAttach, Counted(Counted(name)));
    EXPECT_EQ(ControlOf(host.ReceiveMessage()), FPObserver::kControls);
    const Host::Message attached = host.ReceiveMessage();
    EXPECT_EQ(attached.header.opCode, kOpAttachAck);
    EXPECT_EQ(attached.header.error, kNoErr);
    // The state is followed by 12 more bytes. This must be an ASSERT, because the copy below reads
    // sizeof state bytes from the tail.
    ASSERT_EQ(attached.tail.size(), sizeof(HostUnitState) + 12);
    HostUnitState state;
    std::memcpy(&state, attached.tail.data(), sizeof state);
    IDebugger* const debugger = m_unit->GetDebugger();
    ASSERT_TRUE(debugger);
    EXPECT_EQ(state.debuggerRef, debugger->GetServerRef());
    EXPECT_NE(state.debuggerRef, 0u);
    debugger->HiliteOn();
    const Host::Message change = host.ReceiveMessage();
    EXPECT_EQ(change.header.opCode, kOpRTransaction);
    // The third word is the reference from the attach answer, by which the host can tell whose
    // change this is.
    EXPECT_EQ(change.tail, Words({0, 0, state.debuggerRef, 1, 12, 0, 4, 1}));

    // The host uses the same reference in the other direction. The test reads no answer to this
    // call and waits for its effect instead.
    host.SendCommand(kOpRAsyncMethod, Words({state.debuggerRef, 12, 0, 1, 1}));
    RunLoopUntil([=] { return debugger->IsPaused(); });
    // The debugger is still paused as the host goes. It must be released all the same.
    m_hosts.clear();
    RunLoopUntil([=] { return !debugger->isBeingDebugged(); });
}

// Hosts get these names with the state of a unit.
TEST_F(HostDebugging, FindsMembersOfLibrariesByTheirWholeNames)
{
    Host& host = ConnectAndEstablish();
    const LinkIdentity plain = m_unit->m_identity;
    QualifiedName member(plain.SimpleName());
    // Part 0 goes to the front, which makes the whole name "Pumps.jqlib:panel.kq".
    ASSERT_EQ(member.InsertPart("Pumps.jqlib", 0), kNoErr);
    ASSERT_EQ(m_unit->m_identity.SetName(member), kNoErr);
    // The library's name alone must not find its member. The name that succeeds comes last,
    // because a successful attachment sends more than one message and the loop reads just one for
    // each name.
    for (const auto& [name, error] : {std::pair("Pumps.jqlib", 1004), {"Pumps.jqlib:panel.kq", kNoErr}}) {
        host.SendCommand(kOpAttach, Counted(Counted(name)));
        EXPECT_EQ(host.ReceiveMessage().header.error, error) << name;
    }
    m_unit->m_identity = plain;
}

TEST_F(HostCommands, ResetUnitsOnTheMainLoop)
{
    host->SendCommand(kOpDoResetCommand, "", channel);
    std::set<int32_t> answers;
    // The two messages may come in either order, hence the set. Two of the same kind would leave
    // one entry and fail the comparison.
    for (int i = 0; i < 2; i++)
        answers.insert(host->ReceiveMessage().header.opCode);
    EXPECT_EQ(answers, (std::set<int32_t>{kOpDoResetCommandAck, kOpKQStateInfo}));
}

// A main loop that is busy with something else.
struct BusyLoop : IJQMain {
    // `usual` is initialized before this body runs, so it still refers to the loop that was
    // provided before.
    BusyLoop() { Component<IJQMain>::Provide(this); }
    ~BusyLoop() { Component<IJQMain>::Provide(usual); }
    // Makes the engine believe that it is inside a nested loop, where work for the outermost one
    // has to wait.
    bool WIsAtRootLevel() override { return false; }
    MgErr WPostUserProc(const PostedCall& call) override
    {
        // Only the first call is held back. Later ones go to the usual loop, so that the rest of
        // the engine keeps running. Without memory every call is refused.
        if (hasMemory && !later.empty())
            return usual->WPostUserProc(call);
        return hasMemory ? later.push_back(call), kNoErr : kMemErr;
    }

    IJQMain* const usual = &Component<IJQMain>::Get();
    bool hasMemory = true;
    std::vector<PostedCall> later;  // the first call waits for the outermost loop
};

TEST_F(HostCommands, SayThatNothingIsCleanedUp)
{
    BusyLoop loop;
    loop.hasMemory = false;
    // The clean-up can't be posted, so the host must hear of the error, and the unit must stay.
    EXPECT_EQ(Ask(kOpCleanUpTestSet).header.error, kMemErr);
    EXPECT_EQ(m_context->FirstKQ(), m_unit);
}

TEST_F(HostCommands, CleanUpThoughTheHostHasGone)
{
    // Declared outside the block, as the held call has to outlive BusyLoop and run when the usual
    // loop is back.
    std::vector<PostedCall> later;
    {
        BusyLoop loop;
        host->SendCommand(kOpCleanUpTestSet);
        RunLoopUntil([&] { return !loop.later.empty(); });
        later = loop.later;
    }
    m_hosts.clear();
    RunLoopUntil([this] { return !m_protocol->ListedConnection(); });
    // Losing the host hasn't removed the unit, so its removal below is the work of the held call.
    EXPECT_EQ(m_context->FirstKQ(), m_unit);
    // Runs the calls with the arguments they were posted with, although the connection they came
    // from is no longer listed.
    for (const PostedCall& call : later)
        call.proc(call.args[0], call.args[1], call.args[2], call.args[3]);
    EXPECT_EQ(m_context->FirstKQ(), nullptr);
}

TEST_F(HostCommands, WriteFiles)
{
    const PathRef path("/c/new/folder/file.txt", PathRef::kStringUnix);
    UHandle flat = nullptr;
    uint32_t size = 0;
    ASSERT_EQ(FlattenPathToHandle(&path, &size, &flat), kNoErr);
    // Copied, because the handle is disposed of on the next line. The flat path opens the message,
    // and the content follows it without a size of its own.
    const std::string start(reinterpret_cast<char*>(*flat), size);
    DSDisposeHandle(flat);
    EXPECT_EQ(Ask(kOpTransferFile, start + "content").header.error, kNoErr);
    std::ifstream file(RootFolder() + "/c/new/folder/file.txt");
    std::string text;
    std::getline(file, text);
    EXPECT_EQ(text, "content");
    // One byte short, the path itself is incomplete, which is an error of the arguments and not an
    // empty file.
    EXPECT_EQ(Ask(kOpTransferFile, start.substr(0, size - 1)).header.error, kArgErr);
    EXPECT_EQ(Ask(kOpTransferFile).header.error, kArgErr);
}

// Sends every command with empty, meaningless or too many data. The engine has to go on.
TEST_F(HostCommands, SurviveAnyData)
{
    std::string noise(600, '\0');
    // The same bytes in each run, so a failure can be repeated: byte 1 is 37, and byte 7 is 259 +
    // 1, cut to 4.
    for (size_t i = 0; i < noise.size(); i++)
        noise[i] = char(i * 37 + i / 7);
    for (int32_t opCode = 0; opCode <= kLastHostOpCode; opCode++) {
        // The connection has to last until the sync at the end.
        if (opCode == kOpDisconnect || opCode == kOpQuit)
            continue;
        // The tails are empty, shorter than one word, led by a size of 0xFFFFFFFF, and plain
        // noise. Odd commands go to the real unit and even ones to channel 77.
        for (const std::string& tail : {std::string(), std::string(3, '\xFF'), std::string(4, '\xFF') + noise, noise})
            host->SendCommand(opCode, tail, opCode % 2 ? channel : 77, {0xFFFFFFFF, 0xFFFFFFFF, 1, 2, 3, 0x7FFFFFFF});
        m_lines.Take();
    }
    host->SendCommand(kOpSync);
    // Skips whatever the commands before have brought. If the engine had dropped the host,
    // ReceiveMessage would throw and fail the test.
    while (host->ReceiveMessage().header.opCode != kOpSyncAck) {
    }
}

// The engine's allocations fail one by one. A host that gets no answer is disconnected, and can connect again.
TEST_F(HostCommands, AreAnsweredWhateverFails)
{
    const std::string unit = CountedText(m_unit->m_identity.SimpleName()), noise(40, '\x01');
    const std::pair<int32_t, std::string> questions[] = {
        {kOpAttach, unit},          {kOpAttachJQLib, noise},      {kOpUpdateCloneMap, noise},       {kOpGetCfgInfo, ""},
        {kOpGetEmbeddedPath, ""},   {kOpGetEJQErrors, ""},        {kOpGetAPData, ""},               {kOpUpdateRemoteTagList, noise},
        {kOpTransferFile, noise},   {kOpTestDLLLoadable, noise},  {kOpDownLoadJQSB, noise},         {kOpResetKQ, ""},
        {kOpDoResetCommand, ""},    {kOpDownloadManifest, noise}, {kOpReportOSMemStatAck, ""},      {kOpRunSmartProbe, ""},
    };
    for (const auto& [opCode, tail] : questions) {
        bool hasFailed = true;
        // `after` is how many allocations succeed first. It grows by 1 up to 16, then faster: 16
        // is followed by 18, and 32 by 35. The loop ends with the first round in which nothing
        // failed, as the command then got all the memory it needed.
        for (int32_t after = 0; hasFailed && !HasFailure(); after += 1 + after / 16) {
            // The round before may have cost the host its connection, so the next one starts with
            // a new host.
            if (!m_protocol->HasHost()) {
                m_hosts.clear();
                Begin();
            }
            host->SendCommand(opCode, tail, channel, {}, kHostChannel);
            const uint32_t asked = host->Sequence();
            {
                const FailingAllocation failing(after);
                RunLoopUntil([=, this] {
                    // Looked up anew each time, since the connection may go while the loop runs.
                    const RTConnection* const connection = m_protocol->ListedConnection();
                    return !connection || (connection->lastReceived == asked && !MessageConnection::AnyCalls());
                });
                EXPECT_TRUE(AwaitErrands(ErrandFor::kSearches, 60'000));  // another thread makes the list of tags
                RunLoop();
                // Has to be asked while `failing` still exists, after all work for the command is
                // done.
                hasFailed = FailingAllocation::HasFailed();
            }
            bool isAnswered = false;
            try {
                // Memory is available again here. The answer to the sync marks the end of what the
                // command can have sent.
                host->SendCommand(kOpSync);
                for (Host::Message message = host->ReceiveMessage(); message.header.opCode != kOpSyncAck; message = host->ReceiveMessage())
                    isAnswered |= message.header.answers == asked;
            } catch (const std::runtime_error&) {
                // A lost connection is accepted only if an allocation did fail. Otherwise the
                // missing answer is an error.
                isAnswered = hasFailed;
            }
            EXPECT_TRUE(isAnswered) << GetOpCodeName(RTOpCode(opCode)) << " wasn't answered, with no memory after " << after << " allocations";
        }
    }
}
