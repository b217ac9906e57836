// Commands of the host for the engine itself, and its answers to the engine's questions.
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "exec/profiling/KQProfile.h"
#include "files/manager/FileManager.h"
#include "files/manager/ReplaceFile.h"
#include "files/paths/PathFunctions.h"
#include "components/IContextProfiler.h"
#include "components/IJQMain.h"
#include "host/commands/HostCommand.h"
#include "host/notices/HostErrorTexts.h"
#include "host/notices/Notifications.h"
#include "net/DbgFmtAddr.h"
#include "net/MachineAliases.h"
#include "net/PacketBlocks.h"
#include "host/connection/RTRChannel.h"
#include "panels/asking/ObjectCalls.h"
#include "text/streams/Endianizer.h"
#include "text/streams/InputBuf.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"

// -- Files

static MgErr TakeFile(std::span<const uint8_t> data)
{
    MemInputBuf buffer(data.data(), data.size());
    PathRef path;
    if (CodeOf([&] { path = PathRef(&buffer, GetNonSwappingEndianizer()); }) || !path.IsValid())
        return kArgErr;
    PathRef folder = path;
    if (FDirName(&folder, &folder))
        return kMemErr;
    const MgErr err = FNewDirAndParents(&folder);
    return err ? err : ReplaceFile(&path, data.subspan(buffer.GetBytesRead()));
}

static void TransferFile(HostCommand& command) { command.AcknowledgeBare(TakeFile(command.Data())); }

// -- Texts

static void TakeErrorTexts(HostCommand& command)
{
    const std::span<const uint8_t> data = command.Data();
    const LStrHandle text = NewLStrFromStdString({data.begin(), data.end()});
    (void)LoadErrorCodesFromData(text);  // errors in the texts are reported there
    DSDisposeHandle(text);
}

// Takes the next of several texts, each with its length in front.
static bool TakeText(std::span<const uint8_t>* data, std::string* text)
{
    std::span<const uint8_t> block;
    const bool isThere = TakeBlock(data, &block);
    text->assign(block.begin(), block.end());
    return isThere;
}

static void TakeAliases(HostCommand& command)
{
    std::span<const uint8_t> data = command.Data();
    MachineAliasStore* const aliases =
        GetDefaultMachineAliasNameProvider(command.Context()) ? MachineAliasNameProvider::gDefaultAliases : nullptr;
    if (!aliases || data.size() < 8)
        return;
    uint32_t count = ReadBE32(data.data());
    data = data.subspan(8);
    for (std::string name, address; count && TakeText(&data, &name) && TakeText(&data, &address); count--) {
        DBG_REPORT(kDPrintf, "Adding Alias: " << name.c_str() << "=" << address.c_str());
        aliases->Set(fq::hyx::WString(name.c_str()), fq::hyx::WString(address.c_str()));
    }
}

// -- The profiler

struct ProfiledUnit {  // named as the host knows it
    uint32_t hostChannel, flags, kind;
};

static void MarkProfiled(const ProfiledUnit& entry, const JQContext* context)
{
    DownLoadableLinkObj* const object = FindDownloadedLinkObjByHostChannel(entry.hostChannel, const_cast<JQContext*>(context));
    Gexon* const unit = object && object->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(object) : nullptr;
    if (!unit)
        DBG_REPORT(kDWarn, "GetKQFlagsAndSetProfOn: KQ not found");
    else if (unit->Kind() != int32_t(entry.kind))
        DBG_REPORT(kDWarn, "GetKQFlagsAndSetProfOn: remote and embedded KQ types don't match");
    else
        unit->m_persistFlags2 = (unit->m_persistFlags2 & ~kKQVisible) | (KQPersistFlags2(entry.flags) & kKQVisible);
}

static void StartProfiler(HostCommand& command)
{
    const std::span<const uint8_t> data = command.Data();
    constexpr size_t kEntry = 12;
    if (data.size() >= kEntry)
        gKQProfile.withMemory = data[7];
    for (size_t at = kEntry; at + kEntry <= data.size(); at += kEntry)
        MarkProfiled({ReadBE32(&data[at]), ReadBE32(&data[at + 4]), ReadBE32(&data[at + 8])}, command.Context());
    Component<IContextProfiler>::Get().SetProfilerState(true, command.Context());
}

static void StopProfiler(HostCommand& command)
{
    Component<IContextProfiler>::Get().SetProfilerState(false, command.Context());
}

// -- Answers about objects of panels on the host, of which code here has asked something

static void FinishAttributeCall(HostCommand& command)
{
    const RTCommandHeader& header = command.Header();
    if (command.Space())
        FinishObjectCall({header.answers, kNoErr, header.args[1], header.args[0], command.Data()}, command.Space(), command.Connection().attributeCalls,
                         command.Connection().objects);
}

// -- The rest

static void TakePingReply(HostCommand& command)
{
    RTEmbConnection& host = command.Connection();
    host.toldValues.PingIsAnswered(command.Header().answers);
    PingHostForValues(host);
    ReceivedAck(&host);
}

static void TakeDialogAnswer(HostCommand& command)
{
    const RTCommandHeader& answer = command.Header();
    command.Connection().FinishDialog(answer.answers, int32_t(answer.dataWord));
    ReceivedAck(&command.Connection());  // outside code may have asked the question
}

static void Quit(HostCommand& command)
{
    (void)CodeOf([&] { TellUser("The development host " + TextOf(command.Connection().Peer()) + " ends the engine", kDPrintf); });
    Component<IJQMain>::Get().WQuit();
}

std::span<const HostCommandKind> CommandsForTheEngine()
{
    // The answer's packet is built with its data when it is sent.
    static constexpr auto kJustAnswers = [](HostCommand& command) { command.AcknowledgeBare(); };
    static constexpr auto kReceived = [](HostCommand& command) { ReceivedAck(&command.Connection()); };
    static constexpr HostCommandKind kKinds[] = {
        {kNoOp, [](HostCommand&) {}},
        {kOpGetCfgInfo, kJustAnswers, kOpGetCfgInfoAck},
        {kOpSendCfgInfo, FinishSetCfgInfo},
        {kOpUpdateRemoteTagList, UpdateRemoteTagList, kOpUpdateRemoteTagListAck},
        {kOpGetEmbeddedPath, kJustAnswers, kOpGetEmbeddedPathAck},
        {kOpPing, kJustAnswers, kOpPingAck},
        {kOpDisconnect, kJustAnswers, kOpDisconnectAck},  // the answer ends the connection; if the host closes it first, the reader notices
        {kOpQuit, Quit},
        {kOpSync, kJustAnswers, kOpSyncAck},
        {kOpSendAliasInfo, TakeAliases},
        {kOpDoDDOAttrCallDone, FinishAttributeCall},
        {kOpDebuging, [](HostCommand&) { gDebugging = !gDebugging; }},
        {kOpTurnProfileOn, StartProfiler},
        {kOpTurnProfileOff, StopProfiler},
        {kOpHJQReqProfileData, [](HostCommand& command) { (void)SendProfileData(command.Context()); }},
        {kOpOneButtonAlertAck, TakeDialogAnswer},
        {kOpTwoButtonAlertAck, TakeDialogAnswer},
        {kOpDownLoadRequestAck, kReceived},
        {kOpPingReplyToEjq, TakePingReply},
        {kOpRequestLinkObjImageAck, kReceived},
        {kOpKQHasReferences, [](HostCommand& command) { command.Acknowledge(); }, kOpKQHasReferencesAck},
        {kOpGetEJQErrors, kJustAnswers, kOpGetEJQErrorsAck},
        {kOpTransferFile, TransferFile, kOpTransferFileAck},
        {kOpReleaseAppRes, [](HostCommand& command) { command.AcknowledgeBare(Component<IJQMain>::Get().ReleaseAppResources()); }, kOpReleaseAppResAck},
        {kOpTestDLLLoadable, FinishTestDLLLoadable, kOpTestDLLLoadableAck},
        {kOpDownLoadJQSB, FinishDownLoadJQSB, kOpDownLoadedJQSBAck},
        {kOpDownloadErrorList, TakeErrorTexts},
        {kOpRTransaction, [](HostCommand& command) { ReceiveTransaction(command.Connection()); }},
        {kOpRAsyncMethod, [](HostCommand& command) { ReceiveAsyncMethod(command.Connection()); }},
        {kOpReportOSMemStatAck, kJustAnswers, kOpReportOSMemStatAckEJQ},
        {kOpRTxList, [](HostCommand& command) { ReceiveTxList(command.Connection()); }},
    };
    return kKinds;
}
