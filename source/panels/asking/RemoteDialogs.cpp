/*
 * Shows a program's dialog at the client that controls its panel, and lets the program continue
 * once the dialog has ended. ShowRemoteDialog finds the connection, and Ask lists a question there
 * and sends the packed texts with its number. Until the answer comes, *pending holds that number.
 * FPDialogAsyncRef then stores the choice, clears *pending and signals the posted record.
 */
#include "panels/asking/RemoteDialogs.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/posted/ExecPostedProc.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/viewers/PanelControl.h"
#include "text/streams/BinDataWriter.h"

namespace {

// Writes to the program's memory only while the run that asked continues.
class FPDialogAsyncRef final : public FPAsyncRef {
public:
    FPDialogAsyncRef(OrNull<const Gexon*> controlled, const RemoteDialog& dialog) : FPAsyncRef(controlled), m_dialog(dialog) {}

    void TakeAnswer(int32_t buttonNumberOrNone) override { m_answer = buttonNumberOrNone; }
    void Finish() override
    {
        // Once the run has ended, the dialog's pointers may lead to memory that is no longer the
        // program's, so nothing is written. The record is disposed of either way.
        if (!m_isCancelled && ExecPostedProcRec::StillValid(m_dialog.record))
            Answer();
        ExecPostedProcRec::Dispose(m_dialog.record);
    }

private:
    void Answer()
    {
        // Answer 0 stores false and 1 stores true. If the client never chose, m_answer is still
        // -1: the results stay untouched, but the program continues all the same.
        if (m_answer >= 0 && m_dialog.tookFirst)
            *m_dialog.tookFirst = m_answer != 0;
        if (m_answer >= 0 && m_dialog.button)
            *m_dialog.button = m_answer;
        *m_dialog.pending = nullptr;
        // Comes last, because the signalled run may read the results immediately.
        ExecPostedProcRec::Signal(m_dialog.record);
    }

    const RemoteDialog m_dialog;
    int32_t m_answer = -1;
};

}  // namespace

std::unique_ptr<FPAsyncRef> NewDialogAnswer(OrNull<const Gexon*> controlled, const RemoteDialog& dialog)
{
    return std::make_unique<FPDialogAsyncRef>(controlled, dialog);
}

static void WriteLabel(BinDataWriter& writer, OrNull<ConstPStr> label)
{
    // A single zero length byte, which is an empty Pascal string.
    static constexpr uint8_t kNone[1] = {};
    writer.WritePStr(label ? label : kNone, 1);
}

// Packs the dialog's position, its number and its texts.
static UHandle Flatten(const RemoteDialog& dialog, uint32_t number)
{
    constexpr uint32_t kRoom = 256, kCentred = 32767, kDefaultButton = 1;
    HandleOutputBuf output(kRoom);
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    for (const uint32_t word : {kDefaultButton, kCentred, kCentred, number})
        writer.WriteU32(word);
    writer.WriteLStr(dialog.message ? *dialog.message : nullptr);
    WriteLabel(writer, dialog.first);
    // A notice has no second label. The message's opcode, question or notice, tells the client
    // which layout to expect.
    if (dialog.asks)
        WriteLabel(writer, dialog.second);
    OrThrow(writer.GetError());
    return OrThrow(output.GetHandle(true));
}

static MgErr Send(FPServerConnection& connection, const RemoteDialog& dialog, uint32_t number)
{
    FPMsgInfo message(dialog.asks ? kFPQuestion : kFPNotice, connection.units.ServerRefnumOfKQ(dialog.caller->unit));
    // Flatten throws when it fails; here that becomes an error code.
    const MgErr err = CodeOf([&] { message.data.Reset(Flatten(dialog, number)); });
    return err ? err : connection.SendPacket(std::move(message));
}

// Asks the client. It answers as long as it shows the panel that it controls, which may be the panel of a caller.
static MgErr Ask(FPServerConnection& connection, OrNull<const Gexon*> controlled, const RemoteDialog& dialog)
{
    uint32_t number = 0;
    // Added before sending, because the message must contain the number.
    if (const MgErr err = connection.questions.Add(NewDialogAnswer(controlled, dialog), &number))
        return err;
    *dialog.pending = reinterpret_cast<void*>(uintptr_t(number));
    const MgErr err = Send(connection, dialog, number);
    // Take drops the question without calling Finish, so the record is not disposed of here and
    // stays with the caller.
    if (err)
        (void)connection.questions.Take(number);
    return err;
}

RemoteDialogState ShowRemoteDialog(const RemoteDialog& dialog)
{
    const auto [connection, controlled] = CheckCallersForRemoteController(dialog.caller);
    if (!connection)
        return kNoRemotePanel;
    // Making the answer object can throw as well as return an error; both end up in err.
    const MgErr err = CodeOf([&] { return Ask(*connection, controlled, dialog); });
    if (!err)
        return kDialogSent;
    DBG_REPORT(kDWarn, "A dialog can't be shown to a panel client, err=" << err);
    *dialog.pending = nullptr;
    return kDialogNotSent;
}
