/*
 * Turns posted dialog requests into remote dialogs. The service registers its handlers by
 * selector; each handler fills a RemoteDialog from its request block and passes it to Show, which
 * tries a remote panel and then the host. A handler returns 1 if the answer will arrive later.
 * Otherwise it returns 0, and the handlers that have a result may first write a default there.
 */
#include "app/events/DialogService.h"
#include "app/AppState.h"
#include "app/interfaces/JQMainImports.h"
#include "components/IEditor.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/QElement.h"
#include "files/resources/ResourceManager.h"
#include "text/strings/LString.h"
#include "text/strings/StringUtils.h"

// A label in the form that alerts take; null if there is no label.
class Label {
public:
    explicit Label(OrNull<LStrHandle> text) : m_isThere(text != nullptr)
    {
        if (text)
            LToPStr(*text, m_text);
    }
    // The pointer leads into this object, so a Label must outlive the call to Show that uses it.
    operator ConstPStr() const { return m_isThere ? m_text : nullptr; }

private:
    uint8_t m_text[256];
    bool m_isThere;
};

// Shows the dialog on a remote panel or on the host. Returns 1 if it was sent, and the program waits for the
// answer; otherwise no answer will come.
static int32_t Show(RemoteDialog dialog, DialogPB* pb)
{
    dialog.caller = pb->clump ? pb->clump->dataSpace : nullptr;
    dialog.record = pb->record;
    dialog.pending = &pb->pending;
    RemoteDialogState state = kNoRemotePanel;
    // A remote panel is tried only if the request comes from a data space with a unit. Either
    // import may be null, and then that way is skipped.
    if (dialog.caller && dialog.caller->unit && gJQMainImports.showRemoteDialog)
        state = gJQMainImports.showRemoteDialog(dialog);
    // The host is asked only when there is no remote panel. A remote attempt that ended in another
    // state isn't repeated here.
    if (state == kNoRemotePanel && gJQMainImports.showDialogOnHost)
        state = gJQMainImports.showDialogOnHost(dialog);
    return state == kDialogSent;
}

int32_t OneButtonDialogEventProc(void* nButtonDialogPB)
{
    auto* const pb = static_cast<NButtonDialogPB*>(nButtonDialogPB);
    const Label label(pb->first);
    return Show({.message = pb->message, .first = label}, pb);
}

int32_t TwoButtonDialogEventProc(void* nButtonDialogPB)
{
    auto* const pb = static_cast<NButtonDialogPB*>(nButtonDialogPB);
    const Label first(pb->first), second(pb->second);
    if (Show({.message = pb->message, .first = first, .second = second, .asks = true, .tookFirst = pb->result}, pb))
        return 1;
    // Nobody will answer, so the first button counts as not chosen. The result belongs to the
    // caller and is written only while its record is still valid.
    if (pb->result && ExecPostedProcRec::StillValid(pb->record))
        *pb->result = 0;
    return 0;
}

// -- Dialogs that the engine itself shows

struct KnownDialog {
    std::string message;
    uint8_t button[256];
};

// Only the first %d gives way to the parameter: with 5, "%d of %d" becomes "5 of %d". A message
// without %d stays as it is.
static MgErr ReadKnownDialog(int32_t parameter, KnownDialog* dialog)
{
    constexpr int32_t kTexts = 701, kMessage = 8, kButton = 12;
    const int32_t file = GetAppState()->m_resourceFile;
    if (const MgErr err = RGetIndStringToStdString(file, &dialog->message, kTexts, kMessage))
        return err;
    // replaced by hand: text from a file must not be used as a format
    if (const size_t at = dialog->message.find("%d"); at != std::string::npos)
        dialog->message.replace(at, 2, std::to_string(parameter));
    return RGetIndString(file, dialog->button, kTexts, kButton);
}

static int32_t ShowKnownDialog(KnownNButtonDialogPB* pb, const KnownDialog& dialog)
{
    AutoDSHandle<LStrHandle> message;
    OrThrow(SetLStrHandleText(message.Slot(), dialog.message.data(), int32_t(dialog.message.size())));
    // The answer goes straight into the request block, which must therefore last until it arrives.
    // The message handle is freed on return.
    return Show({.message = message, .first = dialog.button, .asks = true, .button = &pb->result}, pb);
}

int32_t KnownNBDialogEventProc(void* knownNButtonDialogPB)
{
    auto* const pb = static_cast<KnownNButtonDialogPB*>(knownNButtonDialogPB);
    // Only dialog 0 exists; for other numbers the result is left alone.
    if (pb->dialog) {
        DBG_REPORT(kDWarn, "unknown dialog " << pb->dialog);
        return 0;
    }
    int32_t answer = 0, isSent = 0;
    const MgErr err = CodeOf([&]() -> MgErr {
        KnownDialog dialog;
        if (const MgErr missing = ReadKnownDialog(pb->parameter, &dialog))
            return missing;
        // A setting other than 0 is itself the answer, and no dialog appears. The texts are read
        // first, so a missing text is an error even then.
        answer = ReadSetting("silentDatalogConvert");
        if (!answer)
            isSent = ShowKnownDialog(pb, dialog);
        return kNoErr;
    });
    // Once the dialog is sent, result is left for the answer. Otherwise an error gives 0, and a
    // setting of 2 gives 2.
    if (!isSent && (err || ExecPostedProcRec::StillValid(pb->record)))
        pb->result = err ? 0 : answer;
    return isSent;
}

namespace {

class DialogService final : public BasicService {
public:
    DialogService() : BasicService("Dialog", {}) {}
    MgErr Init() override
    {
        struct Handler {
            int32_t selector;
            ExecPostedProc proc;
        };
        // The first selector that can't be registered ends the loop, and its error becomes the
        // result of Init.
        for (const Handler& handler : {Handler{1, OneButtonDialogEventProc}, Handler{2, TwoButtonDialogEventProc}, Handler{8, KnownNBDialogEventProc}})
            if (const MgErr err = RegisterExecPostedProc(handler.selector, handler.proc))
                return err;
        return kNoErr;
    }
};

}  // namespace

IServiceObject* GetDialogService()
{
    static DialogService service;
    return &service;
}
