// Packets for the host's user and files: dialogs, reports, and requests for files.
#include "components/IContextProfiler.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatString.h"
#include "files/paths/PathFlatten.h"
#include "host/messages/PacketBuilder.h"
#include "host/notices/StatechartDebug.h"
#include "host/notices/TargetErrorLog.h"
#include "text/strings/CPStr.h"
#include "text/strings/LString.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariantInterface.h"
#include <cstring>

static constexpr uint32_t kWord = sizeof(uint32_t);

// -- Dialogs. The tail begins with as many of the message's bytes as its kind uses

static void BuildAlert(PacketBuilder& packet)
{
    constexpr uint32_t kSecondLabel = 260, kLastWords = 520, kText = 528;
    const MsgInfo& message = packet.Message();
    const auto text = reinterpret_cast<LStrHandle>(message.data);
    const uint32_t length = text ? uint32_t(LHStrLen(text)) : 0;
    uint8_t* const tail = packet.MakeTail(kText + (text ? kWord + length : 0));
    std::memcpy(tail, message.bytes, message.opCode == kOpTwoButtonAlert ? kLastWords : kSecondLabel);
    std::memcpy(tail + kLastWords, message.bytes + kLastWords, kText - kLastWords);
    if (!text)
        return;
    WriteBE32(tail + kText, length);
    std::memcpy(tail + kText + kWord, LHStrBuf(text), length);
}

// -- Files

static void BuildLibraryRequest(PacketBuilder& packet)
{
    constexpr uint32_t kNames = 512;
    const uint8_t* const names = packet.Message().bytes;
    std::memcpy(packet.MakeTail(kNames + 2 * kWord), names, kNames);
    DBG_REPORT(kDPrintf, "DLLRequest: dllFullName=" << reinterpret_cast<const char*>(names) << "\n tFileName="
                                                     << reinterpret_cast<const char*>(names + kNames / 2));
}

static void BuildDownloadRequest(PacketBuilder& packet)
{
    const auto* const path = reinterpret_cast<ConstPath>(packet.Message().args[0]);
    if (!path)
        return packet.Drop();
    (void)FFlattenPath(path, packet.MakeTail(FFlattenPath(path, nullptr)));
}

static void BuildErrorListRequest(PacketBuilder& packet)
{
    const auto names = reinterpret_cast<CPStrHandle>(packet.Message().data);
    const int32_t count = names ? (*names)->count : 0;
    uint32_t length = kWord;
    for (int32_t i = 0; i < count; i++)
        length += kWord + CPStrIndex(names, i)[0];
    uint8_t* at = packet.MakeTail(length);
    WriteBE32(at, count);
    at += kWord;
    for (int32_t i = 0; i < count; i++) {
        const ConstPStr name = CPStrIndex(names, i);
        WriteBE32(at, name[0]);
        std::memcpy(at + kWord, name + 1, name[0]);
        at += kWord + name[0];
    }
}

// -- Reports

static void BuildErrorLog(PacketBuilder& packet)
{
    uint32_t size = 0;
    PackageTargetErrorLog(packet.Packet(), &size, &packet.Connection().fetchedErrors);
}

static void BuildLibraryTest(PacketBuilder& packet)
{
    AutoDSHandle<UHandle> result(std::exchange(packet.Protocol().libraryTestResult, nullptr));
    const uint32_t size = result ? DSGetHandleSize(result) : 0;
    uint8_t* const tail = packet.MakeTail(std::max(size, kWord));
    if (size)
        std::memcpy(tail, *result.Get(), size);
}

static void BuildProfile(PacketBuilder& packet)
{
    OrThrow(packet.Message().error);
    IContextProfiler& profiler = Component<IContextProfiler>::Get();
    const uint32_t size = profiler.ProfileDataSize(packet.Message().context);
    profiler.WriteProfileData(packet.MakeTail(size), size, packet.Message().context);
}

// -- Statecharts

namespace {

struct VariantDeletor {
    void operator()(JqVariant* variant) const { (void)JqVariantDestroy(variant); }
};

// Builds a packet with the name of a session and the data that its code has published.
class StatechartPacket {
public:
    explicit StatechartPacket(PacketBuilder& packet) : m_packet(packet), m_writer(&m_output, gJQAPIVersion, GetNonSwappingEndianizer())
    {
        const ConstPStr name = packet.Message().bytes;
        OrThrow(SetLStrHandleText(m_name.Slot(), name + 1, name[0]));
        WriteBlock(name + 1, name[0], true);
    }

    void WriteWord(uint32_t place)
    {
        uint32_t word;
        std::memcpy(&word, m_packet.Message().bytes + place, sizeof word);
        m_writer.WriteU32(word);
    }
    void WriteSession(bool withList)
    {
        AutoDSHandle<UHandle> list;
        JqVariant* published = nullptr;
        OrThrow(GetStatechartDebugSessionData(&m_packet.Unit(), m_name, withList ? list.Slot() : nullptr, &published));
        const AutoDeletor<JqVariant*, VariantDeletor> data(published);
        if (withList)
            WriteData(GetStatechartDebugListTD(), list.Slot());
        WriteData(GetJqVariantTD(), &published);
    }
    void Finish()
    {
        OrThrow(m_writer.GetError());
        m_packet.TakeTail(&m_output);
    }

private:
    void WriteBlock(const void* bytes, uint32_t size, bool isText)
    {
        m_writer.WriteU32(size + (isText ? kWord : 0));
        if (isText)
            m_writer.WriteU32(size);
        m_writer.WriteBytes(bytes, size);
    }
    void WriteData(const TDR& type, OrNull<const void*> datum)
    {
        const AutoDSHandle<UHandle> flat(OrThrow(FlattenInHandle(nullptr, type, datum, gJQAPIVersion, GetNonSwappingEndianizer())));
        WriteBlock(*flat.Get(), DSGetHandleSize(flat), false);
    }

    PacketBuilder& m_packet;
    TailBuf m_output;
    JQDataWriter m_writer;
    AutoDSHandle<LStrHandle> m_name;
};

constexpr uint32_t kFirstWord = 256, kSecondWord = 260;

}  // namespace

static void BuildStatechartStep(PacketBuilder& packet)
{
    StatechartPacket chart(packet);
    chart.WriteWord(kFirstWord);
    chart.WriteWord(kSecondWord);
    chart.Finish();
}

static void BuildStatechartName(PacketBuilder& packet) { StatechartPacket(packet).Finish(); }

static void BuildStatechartSession(PacketBuilder& packet)
{
    StatechartPacket chart(packet);
    chart.WriteSession(true);
    chart.Finish();
}

static void BuildStatechartProbe(PacketBuilder& packet)
{
    StatechartPacket chart(packet);
    chart.WriteWord(kFirstWord);
    chart.WriteSession(false);
    chart.Finish();
}

std::span<const PacketKind> PacketsForTheUser()
{
    static constexpr PacketKind kKinds[] = {
        {kOpOneButtonAlert, BuildAlert}, {kOpTwoButtonAlert, BuildAlert}, {kOpDllRequest, BuildLibraryRequest},
        {kOpDownLoadRequest, BuildDownloadRequest}, {kOpRequestErrorList, BuildErrorListRequest}, {kOpGetEJQErrorsAck, BuildErrorLog},
        {kOpTestDLLLoadableAck, BuildLibraryTest}, {kOpUpdateRemoteTagListAck, BuildTagList}, {kOpGetCfgInfoAck, BuildCfgInfoPacket}, {kOpGetEmbeddedPathAck, BuildEmbeddedPath},
        {kOpRJQRetProfileData, BuildProfile}, {kOpStatechartHilite, BuildStatechartStep}, {kOpStatechartAttachDbg, BuildStatechartName},
        {kOpStatechartSyncDbg, BuildStatechartSession}, {kOpStatechartSyncDbgNoOcc, BuildStatechartSession},
        {kOpStatechartUpProbe, BuildStatechartProbe},
    };
    return kKinds;
}
