#include "host/messages/PrintMessage.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "host/connection/Channels.h"
#include "text/streams/BinDataReader.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <algorithm>
#include <cstdio>

using namespace fq::jq::remoteobject;

namespace {

constexpr int32_t kHeaderSize = sizeof(RTCommandHeader);

// A message in big-endian order. Reading beyond its end gives 0.
class PrintedMessage {
public:
    PrintedMessage(std::span<const uint8_t> header, std::span<const uint8_t> tail) : m_header(header), m_tail(tail) {}

    std::span<const uint8_t> Tail() const { return m_tail; }
    int32_t Word(uint32_t offset) const
    {
        const auto bytes = At(offset);
        return bytes.size() < 4 ? 0 : int32_t(ReadBE32(bytes.data()));
    }
    int32_t Short(uint32_t offset) const
    {
        const auto bytes = At(offset);
        return bytes.size() < 2 ? 0 : ReadBE16(bytes.data());
    }
    std::string PString(uint32_t offset) const
    {
        const auto bytes = At(offset);
        return bytes.empty() ? std::string() : Text(bytes.subspan(1).first(std::min<size_t>(bytes[0], bytes.size() - 1)));
    }
    std::string CString(uint32_t offset) const
    {
        const auto bytes = At(offset);
        return Text(bytes.first(std::ranges::find(bytes, 0) - bytes.begin()));
    }

private:
    static std::string Text(std::span<const uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }
    std::span<const uint8_t> At(uint32_t offset) const
    {
        const auto part = offset < kHeaderSize ? m_header : m_tail;
        return part.subspan(std::min<size_t>(offset < kHeaderSize ? offset : offset - kHeaderSize, part.size()));
    }

    std::span<const uint8_t> m_header, m_tail;
};

template <class... Values> std::string Format(const char* format, Values... values)
{
    char text[256];
    std::snprintf(text, sizeof text, format, values...);
    return text;
}

struct Range {
    int16_t first, last;
};
// Codes of messages that have no details worth a line in the log.
constexpr Range kNoInfo[] = {
    {1, 1}, {4, 4}, {6, 8}, {15, 15}, {21, 23}, {25, 26}, {28, 30}, {32, 36}, {38, 40}, {42, 44}, {47, 52}, {54, 58}, {60, 60}, {63, 63},
    {65, 65}, {67, 67}, {72, 74}, {77, 77}, {80, 87}, {89, 89}, {91, 95}, {98, 98}, {102, 103}, {1102, 1102}, {1104, 1107}, {1110, 1111},
    {1113, 1113}, {1116, 1116}, {1128, 1128}, {1130, 1131}, {1133, 1137}, {1139, 1145}, {1147, 1151}, {1153, 1164}, {1166, 1168},
    {1170, 1177}, {1180, 1182}, {1187, 1187}, {1190, 1191}, {1193, 1195}, {1198, 1201}, {1203, 1214}, {1216, 1216}, {1220, 1220},
};

// Prints each transaction of the message to the log itself, so the text for the message's own line is empty.
std::string TraceTransactions(const PrintedMessage& message, bool received, uint32_t count, uint32_t start)
{
    const char* const before = received ? "Tx being received:" : "Tx to be sent:";
    const auto bytes = message.Tail().subspan(std::min<size_t>(start, message.Tail().size()));
    MemInputBuf input(bytes.data(), uint32_t(bytes.size()));
    BinDataReader reader(&input, GetNonSwappingEndianizer());
    for (uint32_t i = 0; i < count; i++) {
        CountedPtr<RTransaction> transaction;
        if (RTransaction::UnFlatten(0, reader, &transaction))
            break;
        transaction->Print(before);
    }
    return {};
}

std::string TraceTransactionList(const PrintedMessage& message, bool received)
{
    const uint32_t count = uint32_t(message.Word(kHeaderSize));
    DBG_REPORT(kDPrintf, count << (received ? " in TxList being received:" : " in TxList to be sent:"));
    return TraceTransactions(message, received, count, sizeof(uint32_t));
}

std::string MethodText(const PrintedMessage& message)
{
    const auto bytes = message.Tail().subspan(std::min<size_t>(sizeof(uint32_t), message.Tail().size()));
    MemInputBuf input(bytes.data(), uint32_t(bytes.size()));
    BinDataReader reader(&input, GetNonSwappingEndianizer());
    DebugStream text(_fileName_, __LINE__, _rcsid_, kDPrintf);
    text << "TargetRef=" << uint32_t(message.Word(kHeaderSize)) << ' ';
    CountedPtr<RMethod> method;
    if (RMethodDeSerializers::QueryUnFlatten(reader, &method) == kNoErr)
        method->DbgPrint(text);
    return text.Text();
}

std::string SentDetail(RTOpCode opCode, const PrintedMessage& m)
{
    switch (opCode) {
    case kOpDownLoadImage: return "kqName=" + m.PString(kHeaderSize + 16);
    case kOpDownLoadJQSB: return "jqsbname=" + m.PString(kHeaderSize + 8);
    case kOpSetKQState: return Format("instState=0x%x and exectState=0x%x", m.Word(36), m.Word(40));
    case kOpEnQRunQ:
        return Format("qeIndex=%d, curNIdx=%d, lstNIdx=%d,nodeIndex =%d", m.Word(56), m.Word(60), m.Word(64), m.Word(68));
    case kOpSetOrClearKQFlags: return Format("kqFlag: set=0x%x, mask=0x%x", m.Word(36), m.Word(40));
    case kOpSetkqSuspendFlag: return Format("kqSuspendFlag=%d", m.Short(48));
    case kOpDllImage:
        return m.CString(kHeaderSize) + Format(" size=%d(0 means Not Found), attrib=%d", m.Word(kHeaderSize + 512), m.Word(kHeaderSize + 516));
    case kOpScheduleUpdateDCODisplay:
        return Format("dcoIdx=%d,fltSz=%d,nExtra=%d [%d data bytes]", m.Word(36), m.Word(40), m.Word(44), m.Word(kHeaderSize));
    case kOpIncDecReservedCount: return Format("reservedCount=%d", m.Short(52));
    case kOpUQSynchronize: return Format("qeIndex=%d", m.Word(36));
    case kOpDoDDOAttrCall: return Format("flat attr size=%d", m.Word(96));
    case kOpInsertSubPanelKQ: return "subpanel inserting KQ";
    case kOpInvalAfterProbesButton: return Format("instState=0x%x", m.Word(40));
    default: break;
    }
    const bool noInfo = std::ranges::any_of(kNoInfo, [=](Range range) { return range.first <= opCode && opCode <= range.last; });
    return noInfo ? "(no info)" : "";
}

std::string ReceivedDetail(RTOpCode opCode, const PrintedMessage& m)
{
    switch (opCode) {
    case kOpSetKQState: return Format("instrState = 0x%x, execState = 0x%x", m.Word(36), m.Word(40));
    case kOpEnQRunQ: return Format("qeIndex=%d", m.Word(56));
    case kOpSetOrClearKQFlags: return Format("set = 0x%x, mask = 0x%x", m.Word(36), m.Word(40));
    case kOpScheduleUpdateDCODisplay: return Format("dcoIdx=%d", m.Word(36));
    case kOpKQStateInfo:
        return Format("insSt=0x%x, exSt=0x%x, rsvdCnt=%d, steppingFlag=%d,suspFlg=%d, updtFlg=%d,logFlg=%d,runingFlag=%d, dbgFlgs=%d",
                      m.Word(kHeaderSize), m.Word(kHeaderSize + 4), m.Word(kHeaderSize + 8), m.Short(kHeaderSize + 12), m.Short(kHeaderSize + 26), m.Short(kHeaderSize + 16),
                      m.Short(kHeaderSize + 18), m.Short(kHeaderSize + 22), m.Short(kHeaderSize + 28));
    case kOpIncDecReservedCount: return Format("kOpIncDecReservedCount=%d", m.Short(52));
    case kOpUQSynchronize: return Format("qeIndex = %d", m.Word(36));
    case kOpDllRequest: return m.CString(kHeaderSize) + " (" + m.CString(kHeaderSize + 256) + ")";
    case kOpInsertSubPanelKQ: return "subpanel inserting KQ";
    default: return {};
    }
}

std::string DetailOf(RTOpCode opCode, const PrintedMessage& message, bool received)
{
    switch (opCode) {
    case kOpRTransaction: return TraceTransactions(message, received, 1, 0);
    case kOpRTxList: return TraceTransactionList(message, received);
    case kOpRAsyncMethod: return MethodText(message);
    default: return received ? ReceivedDetail(opCode, message) : SentDetail(opCode, message);
    }
}

std::string ObjectName(const RTConnection* connection, const PrintedMessage& message)
{
    const bool isServer = !connection->Protocol() || connection->Protocol()->RTProtoServer();
    DownLoadableLinkObj* const object = ChannelLookupInContext(connection->Context(), uint32_t(message.Word(isServer ? 12 : 8)));
    return object ? object->Identity().GetDelimitedName() : "";
}

void Print(const RTConnection* connection, const PrintedMessage& m, bool received)
{
    const auto opCode = RTOpCode(m.Word(4));
    const char* const known = GetOpCodeName(opCode);
    if (!known && received) {
        DBG_REPORT(kDPrintf, "Recv Unknown OpCode = " << opCode);
        DBG_REPORT(kDWarnInternal, "PrintMessage: Unknown opcode");
        return;
    }
    if (!known)
        DBG_REPORT(kDWarnInternal, "PrintMessage got unhandled opcode");
    const std::string name = known ? known : Format("[opCode %d ???]", opCode);
    const std::string detail = DetailOf(opCode, m, received), object = ObjectName(connection, m);
    if (received)
        DBG_REPORT(kDPrintf, "Recv " << m.Word(0) << ':' << m.Word(16) << ": " << name.c_str() << "(err=" << m.Word(20) << "), "
                                     << detail.c_str() << "; " << object.c_str() << ", tailSz=" << m.Word(96));
    else
        DBG_REPORT(kDPrintf, "Sent " << m.Word(0) << ':' << m.Word(16) << ": " << name.c_str() << ' ' << detail.c_str() << "; "
                                     << object.c_str() << ", msgTailSz=" << m.Word(96));
}

// Writes a line about the message. If memory is short, only the line is lost.
void PrintLine(const RTConnection* connection, const PrintedMessage& message, bool received)
{
    (void)CodeOf([&] { Print(connection, message, received); });
}

}  // namespace

void PrintMessage(bool received, OrNull<const RTConnection*> connection, std::span<const uint8_t> packet)
{
    if (!connection || !gDebugging)
        return;
    if (received)
        return PrintLine(connection, {{reinterpret_cast<const uint8_t*>(&connection->Header()), kHeaderSize}, connection->Tail()}, true);
    if (packet.size() < kHeaderSize) {
        DBG_REPORT(kDPrintf, "PrintMessage: sending, but no data!");
        return;
    }
    PrintLine(connection, {packet.first(kHeaderSize), packet.subspan(kHeaderSize)}, false);
}
