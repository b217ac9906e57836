// Messages to the development host while units run. The functions return 0 if the message was queued, or if there is no host; kArgErr
// without a data space; or the queue's error. Any thread may call them, unless a comment says otherwise.
#pragma once
#include "components/Forward.h"
#include "components/RemoteDialog.h"
#include "host/messages/OpCodes.h"
#include "host/notices/StatechartDebug.h"
#include <string>

struct QElement;

// -- Units
MgErr RJQKQStateInfo(DataSpace* dataSpace);
MgErr RJQSendAppState(DataSpace* dataSpace);  // of the unit and all units below it. Main thread only
// Call when an object is about to be deleted: removes what is stored about it for hosts and remote panels. Main thread only.
MgErr RJQCloseInstrument(LinkObj* object);
MgErr SendHiliteFlags(DataSpace* dataSpace);
MgErr SendProfileData(JQContext* context);  // kNotConnectedErr (64): the context has no protocol

// -- Panels
MgErr UpdateFPObserverExistence(Gexon* unit);  // tells which observer controls the unit's panel, and whether clients show it
MgErr RJQUpdateFPDCO(DataSpace* dataSpace, int32_t element);
MgErr UpdateAutoProbeVal(DataSpace* dataSpace, int32_t signal);
MgErr SendInvalAfterProbesButton(DataSpace* dataSpace, Bool32 areOn);
// Call after the code has initialised the record of the chart at that offset, or disposed of it. Returns kArgErr, and reports it, if
// there is no chart.
MgErr HJQInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init);
MgErr SendClearChartHistory(DataSpace* dataSpace, int32_t element, int32_t chart);  // also sends the points that were drawn since

// Ask the host to open or close the panel of the clump's unit. With `wait`, the clump stays out of its run queue until the host has
// done so; if no host does, it continues at once. SendExecOpenFP returns kNotConnectedErr (64) if the context has no protocol.
MgErr SendExecOpenFP(DataSpace* dataSpace, uint32_t panelWord, OrNull<QElement*> clump, bool wait);
MgErr SendExecCloseFP(DataSpace* dataSpace, uint32_t panelWord, OrNull<QElement*> clump, bool wait);

// -- Questions to the host's user. MsgInfoSetStringData explains the kinds of text; x and y are the message's distances in pixels from the
// left and from the top; 32767 means anywhere.

// Shows a message. On any thread but the main thread, it waits until the user has closed the message. Returns 0 without a protocol, and
// kNotConnectedErr (64) without a host.
MgErr SendOneButtonAlert(int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> label, uint32_t x, uint32_t y);
struct TwoButtons {
    ConstPStr first, second;  // null: no label
    uint32_t standard;        // the button that a key chooses: 1 or 2
};
// Returns the number of the chosen button, or 0 if there was no answer. On the main thread it waits in a nested event loop.
int32_t SendTwoButtonAlert(int32_t kind, OrNull<const void*> text, const TwoButtons& buttons, uint32_t x, uint32_t y);
// Shows a dialog for a program, which continues when it gets the answer. Returns kNoRemotePanel if there is no host. Main thread only.
RemoteDialogState ShowDialogOnHost(const RemoteDialog& dialog);

// -- Statecharts. *sentInOut becomes true if the message was queued.
MgErr SendStatechartMessage(DataSpace* dataSpace, StatechartNotice opCode, const std::string& name, uint32_t word1, uint32_t word2, bool* sentInOut);
