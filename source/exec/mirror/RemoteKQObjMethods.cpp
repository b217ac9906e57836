/*
 * Turns changes of a unit into method calls for its mirrors and carries them out where they
 * arrive. A MirroredChange opens a transaction with a RemoteKQMethod, and Serialize later writes
 * it for a channel, after the method's row in kKinds has brought copies of its words, flags and
 * data up to date. At the other end, Read restores words and data, and Execute runs the function
 * from the same row on the unit there. A row thus settles a method's layout, comparison, log text
 * and behaviour at both ends, so the two ends have to agree on the table.
 */
#include "exec/mirror/RemoteKQObjMethods.h"
#include "components/IEditor.h"
#include "components/IFrontPanelExec.h"
#include "components/IProbeRuntime.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/mirror/RemoteKQObj.h"
#include "exec/mirror/ToldState.h"
#include "exec/panel/DisplayPacket.h"
#include "exec/panel/PanelData.h"
#include "exec/panel/RTTransfer.h"
#include "exec/units/KQExecutionRecord.h"
#include "objects/remote/MethodKinds.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <algorithm>

namespace fq::jq::remoteobject {

using Words = RemoteKQMethod::Words;

// Null while the unit has no data space. What depends on the header is then left out.
static DSHeader* HeaderOf(const RemoteKQObj& unit) { return unit.DataBlock() ? unit.DataBlock()->Header() : nullptr; }

// -- What is added when a method is sent

// A method that is being sent on one channel.
struct Sending {
    ISetKQRunState& sender;
    const RChannel* channel;
    // Refers to a copy made by Serialize, as data does. A prepare function can overwrite both
    // without changing the method itself, which may be written again for another channel.
    Words& words;
    RMethodFlags flags;
    std::string* data;
};

static bool BelongsToSmartProbe(const ISetKQRunState& unit)
{
    DSHeader* const header = HeaderOf(unit);
    int32_t result = 0;
    return header && header->unit && Component<IProbeRuntime>::Get().IsSubKQOfSmartProbe(result, header->unit);
}

// Completes a state change, in which word 0 is the new state and word 1 the old one. Clients never
// add the header's bytes; the server adds them unless the method is marked kNotExecutedLocally.
static void AddRunningBytes(Sending& sending)
{
    const KQExecState state = KQExecState(sending.words[0]), old = KQExecState(sending.words[1]);
    if (!sending.sender.IsServer()) {
        // True if running is the only bit that was added. From kKQActive to kKQActive |
        // kKQRunning, just kKQRunning is left; if kKQReserved came along with it, the comparison
        // fails.
        if ((state & ~old) == kKQRunning)
            sending.flags |= kNotExecutedLocally;
        return;
    }
    if (IsAtRest(state) && BelongsToSmartProbe(sending.sender))
        sending.flags |= kNotExecutedLocally;
    if (sending.flags & kNotExecutedLocally)
        return;
    const DSHeader* const header = HeaderOf(sending.sender);
    // Tells SetState on the client that words 4 and 5 are filled in. They hold the bytes as they
    // are at the time of sending. Without a data space both are sent as 0, which clears the
    // mirror's bytes.
    sending.words[3] = true;
    sending.words[4] = header ? header->running : 0;
    sending.words[5] = header ? header->resume : 0;
}

// Sends the setting that the unit has now instead of the recorded one, which may be outdated by
// the time the transaction is written. Without a data space, the recorded word is sent.
static void TakePresentFreeRun(Sending& sending)
{
    if (HeaderOf(sending.sender))
        sending.words[0] = sending.sender.GetKQFreeRun();
}

// Does the same for the running byte, so several quick changes leave the mirrors with the latest
// one.
static void TakePresentRunningFlag(Sending& sending)
{
    if (const DSHeader* const header = HeaderOf(sending.sender))
        sending.words[0] = header->running;
}

static void AddDisplayPacket(Sending& sending)
{
    if (!sending.sender.IsServer())
        sending.flags |= kNotExecutedLocally;
    // Data are present only in a method that was received. They are passed on with words 1 and 2
    // as they came, because those two describe this very packet.
    if (!sending.data->empty())
        return;
    const int32_t element = sending.words[0];
    DisplayPacket packet;
    // The packet depends on the channel, since PreviousXValues tells how much of each chart this
    // channel has carried already. That is why it is built here and not when the change is made.
    // If there is no such value, the method goes out with no data and with words 1 and 2
    // unchanged.
    if (const MgErr err = BuildPacketForOpScheduleUpdateDCODisplay(sending.sender.DataBlock(), element, DisplayPacket::kHeaderSize,
                                                                   sending.sender.PreviousXValues(sending.channel, element), &packet))
        return OrThrow(err == kMemErr ? err : kNoErr);  // any other error means that there is no such value
    const std::span<uint8_t> bytes = packet.Bytes();
    sending.data->assign(bytes.begin(), bytes.end());
    sending.words[1] = packet.chartCount;
    sending.words[2] = int32_t(packet.flatSize);
}

// Adds the unit's value to the method. When one mirror has set a value, the others get the value that the unit now
// has, whether it accepted the new one or not.
static void AddOperateValue(Sending& sending)
{
    constexpr int32_t kValueMode = 0x2000;
    // A client passes on a received value as it is. The server continues even if there are data
    // and replaces them with its own value, as that is the one that counts.
    if (!sending.data->empty() && !sending.sender.IsServer())
        return;
    DSHeader* const header = HeaderOf(sending.sender);
    const int32_t element = sending.words[0];
    const OperateValue value = OperateValueOf(header, element);
    // The data then stay as they were: empty, or those that were received.
    if (!value)
        return;
    HandleOutputBuf output(256);
    RTTransferDataWriter writer(&output, kValueMode, header);
    writer.WriteData(value.type, value.datum, 1);
    OrThrow(writer.GetError());
    sending.data->assign(reinterpret_cast<const char*>(*OrThrow(output.GetHandle(false))), output.GetBytesWritten());
}

// -- What a method does where it arrives

template <class T> static T FromWord(int32_t word)
{
    if constexpr (std::is_same_v<T, bool>)
        return word != 0;
    else
        return T(word);
}

// Calls the operation of the same name, with the method's first words as its arguments.
template <class Result, class... Params>
static void Call(ISetKQRunState& unit, Result (ISetKQRunState::*operation)(Params...), const Words& words)
{
    // The number of parameters decides how many words are used. With two parameters, kIndex runs
    // over 0 and 1, and the operation gets words[0] and words[1], each converted to its
    // parameter's type; further words are ignored. An operation can't have more than the six
    // parameters that Words has room for.
    [&]<size_t... kIndex>(std::index_sequence<kIndex...>) {
        (void)(unit.*operation)(FromWord<Params>(words[kIndex])...);
    }(std::index_sequence_for<Params...>());
}
template <auto kOperation> static void Do(const RemoteKQMethod& method, ISetKQRunState& unit) { Call(unit, kOperation, method.Arguments()); }

// Drops the method silently on a mirror.
template <auto kOperation> static void DoOnServer(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    if (unit.IsServer())
        Do<kOperation>(method, unit);
}

template <auto kOperation> static void DoOnClient(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    if (!unit.IsServer())
        Do<kOperation>(method, unit);
}

// For rows whose senderWord is 0. Serialize has set that word to whether the server sent the
// method, so a call that comes from another client has no effect, and neither has one that reaches
// the server.
template <auto kOperation> static void DoOnClientOfServer(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    if (method.Arguments()[0])
        DoOnClient<kOperation>(method, unit);
}

static void SetState(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    const Words& words = method.Arguments();
    // Set only where the unit runs, so only there can a reported state be turned down. A mirror
    // has no better knowledge and takes what it is told.
    const auto* const own = unit.IsServer() ? dynamic_cast<const IKQExecutionState*>(&unit) : nullptr;
    // Just the four bits in the mask are passed on; anything else in word 0 is dropped. Word 2
    // says whether to notify the user interface.
    if (!own || TakesToldState(*own, KQExecState(uint32_t(words[0]))))
        unit.SetKQExecStatePrivate(KQExecState(words[0] & (kKQRunning | kKQReserved | kKQActive | kKQIdle)), words[2]);
    DSHeader* const header = HeaderOf(unit);
    // This applies even if the state above was refused. The engine that runs the unit never lets a
    // message overwrite its running and resume bytes, whatever word 3 says.
    if (!words[3] || unit.IsServer() || !header)
        return;
    header->running = uint8_t(words[4]);
    header->resume = uint8_t(words[5]);
}

// Counts reservations made by mirrors. Where the unit runs they are counted apart from those of its callers, because
// they end when the mirror that made them disconnects.
static void CountReservations(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    auto* const own = unit.IsServer() ? dynamic_cast<KQExecutionRecord*>(&unit) : nullptr;
    // The word is signed: 1 adds a reservation and -1 takes one back. It is cut to 16 bits first,
    // so 65537 counts as 1. The sum is kept between 0 and 16383: at a count of 0, another -1
    // leaves 0, so a surplus release can't use up a later reservation.
    if (own)
        own->reservedCount2 = int16_t(std::clamp(own->reservedCount2 + int16_t(method.Arguments()[0]), 0, INT16_MAX / 2));
    else
        unit.IncDecReservedCountPrivate(int16_t(method.Arguments()[0]));
}

// Handles a client's panel that was opened or closed.
static void SetPanelStatus(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    const auto [isPresent, records, fromServer, a, b, c] = method.Arguments();
    // A mirror, or a unit that gets the server's own report, only records the status. Everything
    // below is for the server when a client's panel has changed.
    if (fromServer || !unit.IsServer()) {
        unit.SetDSFPHeapStatusPrivate(isPresent, records);
        return;
    }
    DSHeader* const header = HeaderOf(unit);
    if (!header)
        return;
    if (isPresent) {
        // A failure is only logged. The panel still counts as present, and the steps below are
        // carried out as usual.
        if (const MgErr err = EnsureUpdateQueue(header))
            DBG_REPORT(kDWarn, "A panel's values can't be sent to the host, error " << err);
        Component<IRTProtocol>::Get().RJQKQStateInfo(unit.DataBlock());
    }
    // One client closing its panel doesn't mean that the others have: the status stays present as
    // long as the unit has any remote client. HostShowsPanel, in contrast, is told about this one
    // panel.
    unit.SetDSFPHeapStatusPrivate(isPresent || ExecUnits().KQHasRemoteClients(unit.OwnerKQ()), records);
    Component<IRemotePanel>::Get().HostShowsPanel(unit.OwnerKQ(), isPresent);
    Component<IRTProtocol>::Get().EJQUpdateFPObserverExistence(unit.OwnerKQ());
}

// Hands over the method itself and not just its words, so that the packet in Data() can be
// reached. The cast is there because the editor's function takes a pointer to non-const.
static void ShowExecValue(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    Component<IEditor>::Get().ExecuteUpdateDCOFromExecData(const_cast<RemoteKQMethod*>(&method), &unit);
}

static void TakeOperateValue(const RemoteKQMethod& method, ISetKQRunState& unit)
{
    const std::string& data = method.Data();
    DSHeader* const header = HeaderOf(unit);
    // Without data, this engine has set the value. Its code and panel clients have it already, and may have set another one since.
    if (!header || data.empty())
        return;
    // A refusal ends the method here: panel clients aren't told of a new value, and the element is
    // left to ShowWhatTheCodeHas.
    if (const MgErr err = UpdateDCOFromOperateBuffer(header, method.Arguments()[0], data.data(), data.size())) {
        DBG_REPORT(kDWarnInternal, "A value that a host has set was refused, error " << err);
        return ShowWhatTheCodeHas(header, method.Arguments()[0]);
    }
    Component<IRemotePanel>::Get().FPPUpdateFPDCO(header->owner, method.Arguments()[0]);  // mirrors are told by this method itself
    ShowWhatBecameOf(header, method.Arguments()[0], {reinterpret_cast<const uint8_t*>(data.data()), data.size()});
}

// -- The methods

using Unit = ISetKQRunState;

// One row of the table below. Methods keep a reference to their row, and copies share it, so rows
// have to exist as long as the program runs.
struct RemoteKQMethod::Kind {
    RemoteKQMethodID id;
    // How many words are transmitted, at most 6. Both Serialize and Read go by it, so changing it
    // changes the transmitted format.
    uint8_t words;
    // Bit i stands for word i: 0b1100 marks words 2 and 3.
    uint8_t truths;      // bits of the words that can only be true or false
    // With 0b101, words 0 and 2 are compared. Two state changes that differ only in word 1, the
    // old state, are therefore equal.
    uint8_t compared;    // bits of the words in which two methods can differ
    int8_t senderWord;   // index of the word that says whether the server sent the method; -1 if it has none
    bool isQuiet;        // left out of transactions where it arrives from the server
    void (*execute)(const RemoteKQMethod&, ISetKQRunState&);
    const char* text;    // log text: $0 is the first word, #0 the first word unsigned, $s the size of the data
    // Called by Serialize just before writing, if the object is a unit. Null if the words are sent
    // as recorded.
    void (*prepare)(Sending&) = nullptr;
    // If true, a 32-bit size and that many bytes follow the words, even when the size is 0.
    bool hasData = false;
};

// The rows have to stay in the order of the method numbers, because RowOf computes the position
// instead of searching for it.
static constexpr RemoteKQMethod::Kind kKinds[] = {  // ORDER KQMETHODS
    {kSetKQExecStatePrivate, 6, 0b1100, 0b101, -1, false, SetState,
     "SetKQExecStatePrivate(executionState=$0, oldExec= $1, m_notifyUI = $2, updatarunning = $3, runningFlag= $4m_DSsuspendFlag == $5)",
     AddRunningBytes},
    {kSetKQFreeRunPrivate, 1, 1, 1, -1, false, Do<&Unit::SetKQFreeRunPrivate>, "SetKQFreeRunPrivate(m_FreeRunOn=$0)", TakePresentFreeRun},
    {kSetSubKQNotReservablePrivate, 1, 1, 1, -1, false, Do<&Unit::SetSubKQNotReservablePrivate>,
     "SetSubKQNotReservablePrivate(m_NotReservable=$0)"},
    {kIncDecReservedCountPrivate, 2, 0b10, 1, 1, false, CountReservations,
     "IncDecReservedCountPrivate(ReservedCnt=$0) (m_FromServer = $1)"},
    {kSetSuspendOnCallPrivate, 1, 1, 1, -1, false, Do<&Unit::SetSuspendOnCallPrivate>, "SetSuspendOnCallPrivate(m_set=$0)"},
    {kGoPrivate, 0, 0, 0, -1, false, DoOnServer<&Unit::GoPrivate>, "GoPrivate()"},
    {kKQIsReservedPrivate, 2, 0, 0b11, -1, false, Do<&Unit::KQIsReservedPrivate>,
     "KQIsReservedPrivate(m_running=$0, m_oldExecState = $1)"},
    {kKQIsReservedClearPrivate, 0, 0, 0, -1, false, Do<&Unit::KQIsReservedClearPrivate>, "KQIsReservedClearPrivate()"},
    {kResumePrivate, 0, 0, 0, -1, false, DoOnServer<&Unit::ResumePrivate>, "ResumePrivate()"},
    {kRetryPrivate, 0, 0, 0, -1, false, DoOnServer<&Unit::RetryPrivate>, "RetryPrivate()"},
    {kCallCleanupProcsPrivate, 1, 1, 1, 0, false, DoOnClientOfServer<&Unit::CallCleanupProcsPrivate>,
     "CallCleanupProcsPrivate(m_FromServer = $0)"},
    {kCallResetCleanupProcsPrivate, 1, 1, 1, 0, false, DoOnClientOfServer<&Unit::CallResetCleanupProcsPrivate>,
     "CallResetCleanupProcsPrivate(m_FromServer = $0)"},
    {kSignalFPActivityPrivate, 1, 1, 1, 0, true, DoOnServer<&Unit::SignalFPActivityPrivate>, "SignalFPActivityPrivate(m_FromServer = $0)"},
    {kUpdateRunningStatePrivate, 0, 0, 0, -1, false, DoOnServer<&Unit::UpdateRunningStatePrivate>, "UpdateRunningStatePrivate()"},
    {kUpdateDCOFromExecData, 4, 0, 1, -1, false, ShowExecValue,
     "UpdateDCOFromExecData(m_dcoIdx=#0,m_nExtra= $1, m_fltSz = $2, hndlSz= $s)", AddDisplayPacket, true},
    {kUpdateDCOFromOpData, 1, 0, 1, -1, false, TakeOperateValue, "UpdateDCOFromOpData(m_dcoIdx=#0, m_fltSz = $s)", AddOperateValue, true},
    {kSetDSRunningFlagPrivate, 1, 0, 1, -1, false, DoOnClient<&Unit::SetDSRunningFlagPrivate>, "SetDSRunningFlagPrivate(mRunning=$0)",
     TakePresentRunningFlag},
    {kSetDSFPHeapStatusPrivate, 3, 0b100, 0b11, 2, true, SetPanelStatus,
     "SetDSFPHeapStatusPrivate(m_fpHPresent=$0, m_recordForThisDSH= $1)"},
    {kFPDCOOpFlagsSetPrivate, 4, 0b1000, 0b111, 3, true, Do<&Unit::FPDCOOpFlagsSetPrivate>,
     "FPDCOOpFlagsSetPrivate(m_dcoIdx=$0, m_setFlags= $1m_clrFlags = $2)"},
    {kSetDSWindowStatusPrivate, 1, 0, 1, -1, false, Do<&Unit::SetDSWindowStatusPrivate>, "SetDSWindowStatusPrivate(m_open=$0)"},
    {kOpValueUpdatePrivate, 2, 0, 1, -1, false, Do<&Unit::OpValueUpdatePrivate>, "OpValueUpdatePrivate(m_dcoIdx=$0)"},
    {kSetDefaultValPrivate, 2, 0, 0b11, -1, false, Do<&Unit::SetDefaultValPrivate>, "SetDefaultValPrivate(m_dcoIdx=$0, m_dir = $1)"},
};
// One row for number 21 and 21 rows for numbers 23 to 43. A new method needs a row and a higher
// count here.
static_assert(std::size(kKinds) == 22);

// Number 22 isn't in use, so 21 gives row 0, 23 gives row 1 and 43 gives row 21, the last one. The
// number isn't checked; it has to be one from the enumeration.
static constexpr size_t RowOf(RemoteKQMethodID id) { return id == kSetKQExecStatePrivate ? 0 : id - kSetKQFreeRunPrivate + 1; }
// Checks during compilation that RowOf finds each row at its own place, so a row that is out of
// order doesn't compile.
static_assert([] {
    for (size_t row = 0; row < std::size(kKinds); row++)
        if (RowOf(kKinds[row].id) != row)
            return false;
    return true;
}());

RemoteKQMethod::RemoteKQMethod(RemoteKQMethodID id, std::initializer_list<int32_t> arguments, RMethodFlags flags)
    : AsyncMethod(id, flags | (IsServerOnly(id) ? kServerOnly : kPlainMethod)), m_kind(kKinds[RowOf(id)])
{
    // The list isn't checked against the size of m_words and must not have more than six elements.
    // Words that aren't given stay 0, such as words 3 to 5 of a state change, which
    // AddRunningBytes fills in later.
    std::copy(arguments.begin(), arguments.end(), m_words.begin());
    // Replaces whatever was passed for this word. It is a default: Serialize puts in the sender's
    // real role if it has a unit, and Read overwrites it with the received word.
    if (m_kind.senderWord >= 0)
        m_words[m_kind.senderWord] = true;
}

bool RemoteKQMethod::Equal(const RMethod* other) const
{
    // Has to come first, as the cast below relies on the other method being of this class.
    if (!RMethod::Equal(other))
        return false;
    const Words& others = static_cast<const RemoteKQMethod*>(other)->m_words;
    // Data are never compared. Two updates of element 5 are equal even if the value changed in
    // between, since the value is fetched when the method is sent.
    for (size_t i = 0; i < m_words.size(); i++)
        if (m_kind.compared >> i & 1 && m_words[i] != others[i])
            return false;
    return true;
}

void RemoteKQMethod::DbgPrint(DebugStream& text) const { PrintPattern(text, m_kind.text, m_words, uint32_t(m_data.size())); }

void RemoteKQMethod::Serialize(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const
{
    Words words = m_words;
    std::string data = m_data;
    RMethodFlags flags = Flags();
    // The type test is what makes the cast to ISetKQRunState valid. Without a unit, words, flags
    // and data are written as recorded.
    if (obj && obj->InheritsFrom(MakeQuadChar("KQRS"))) {
        Sending sending{static_cast<ISetKQRunState&>(*obj), channel, words, flags, &data};
        if (m_kind.senderWord >= 0)
            words[m_kind.senderWord] = obj->IsServer();
        if (m_kind.isQuiet && obj->IsServer())
            sending.flags |= kNotExecutedLocally;
        if (m_kind.prepare)
            m_kind.prepare(sending);
        // The flags were held by value in sending, so additions made by the lines above have to be
        // copied back.
        flags = sending.flags;
    }
    // The header with the flags comes first in the output, so everything that may still change
    // them has to be done by now.
    WriteHeader(writer, flags);
    for (int32_t i = 0; i < m_kind.words; i++)
        writer.WriteI32(words[i]);
    if (!m_kind.hasData)
        return;
    writer.WriteU32(data.size());
    writer.WriteBytes(data.data(), data.size());
}

MgErr RemoteKQMethod::Read(BinDataReader& reader)
{
    for (int32_t i = 0; i < m_kind.words; i++) {
        const int32_t word = reader.ReadI32();
        // Words that are truths become exactly 0 or 1: a received 256 is stored as 1. Equal can
        // then compare them as numbers.
        m_words[i] = m_kind.truths >> i & 1 ? word != 0 : word;
    }
    const uint32_t size = m_kind.hasData ? reader.ReadU32() : 0;
    // One check covers all reads above, and it comes before the size is used for anything.
    if (const MgErr err = reader.GetError())
        return err;
    if (size == 0)
        return kNoErr;
    MgErr err = kNoErr;
    // The buffer is asked for all the bytes before the string allocates memory, so a size larger
    // than what is left fails here with the error that the buffer sets.
    const uint8_t* const data = reader.GetBuffer()->GetDataPointer(size, err);
    // The assignment can throw if memory is exhausted; CodeOf turns that into the returned error.
    return data ? CodeOf([&] { m_data.assign(data, data + size); }) : err;
}

void RemoteKQMethod::Execute(RemoteObj* obj) const
{
    if (obj && obj->InheritsFrom(MakeQuadChar("KQRS")))
        m_kind.execute(*this, static_cast<ISetKQRunState&>(*obj));
    else
        DBG_REPORT(kDWarnInternal, "method " << ID() << " was sent to an object that is no unit");
}

MgErr RegisterRKQMethods()
{
    // Passes the numbers of all rows as template arguments of a single call, so a new row is
    // registered without any change here.
    return []<size_t... kRow>(std::index_sequence<kRow...>) {
        return RegisterMethodKinds<RemoteKQMethod, kKinds[kRow].id...>();
    }(std::make_index_sequence<std::size(kKinds)>());
}

}  // namespace fq::jq::remoteobject

// -- Sending

using namespace fq::jq::remoteobject;

void MirroredChange::Begin(ISetKQRunState* unit, RemoteKQMethodID id, std::initializer_list<int32_t> arguments)
{
    // A server-only change made on the server has nothing to do on the mirrors. No transaction is
    // opened then, and IsSent() stays false.
    if ((IsServerOnly(id) && unit->IsServer()) || !RemoteKQObjReady(unit->OwnerKQ()))
        return;
    TxBuilder* const builder = unit->GetTxBuilder();
    const RTxID kind = id == kGoPrivate ? kGenericTxID : kExecDebugEventRTxID;
    // The method is constructed inside the lambda, so an exception from that is handled like a
    // failure to begin the transaction.
    if (const MgErr err = CodeOf([&] { return builder->BeginTransaction(RemoteKQMethod(id, arguments), kind); })) {
        DBG_REPORT(kDWarn, "Hosts weren't notified of the change " << id << " of a unit, error " << err);
        // The mirrors now differ from the unit, which therefore has to know. m_builder stays null,
        // so the destructor doesn't end a transaction that never began.
        unit->MirrorsMissChange(err);
    } else
        m_builder = builder;
}

MirroredChange::MirroredChange(ISetKQRunState* unit, RTxID txID, bool lockUI)
{
    // Tests for mirrors here, which the other constructor does before it calls Begin.
    TxBuilder* const builder = unit->HasMirrors() && RemoteKQObjReady(unit->OwnerKQ()) ? unit->GetTxBuilder() : nullptr;
    // A failure isn't reported: only the grouping is lost, because each MirroredChange inside the
    // scope still begins a transaction of its own.
    if (builder && builder->BeginTransaction(txID, lockUI) == kNoErr)
        m_builder = builder;
}
