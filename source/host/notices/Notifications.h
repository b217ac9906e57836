// What the development host is told while units run. Each sender answers 0 when the message waits to be sent, or when there is
// no host to tell; kArgErr without a data space; or the queue's error. Any thread may call, unless a line says otherwise.
#pragma once
#include "components/Forward.h"
#include "components/RemoteDialog.h"
#include "host/messages/OpCodes.h"
#include "host/notices/StatechartDebug.h"
#include <string>

struct QElement;

// -- Units
MgErr RJQKQStateInfo(DataSpace* dataSpace);
MgErr RJQSendAppState(DataSpace* dataSpace);  // of the unit and all below it. Main thread
// The object is about to go: forgets what is kept of it for hosts and remote panels. Main thread
MgErr RJQCloseInstrument(LinkObj* object);
MgErr SendHiliteFlags(DataSpace* dataSpace);
MgErr SendProfileData(JQContext* context);  // 64: the context has no protocol

// -- Panels
MgErr UpdateFPObserverExistence(Gexon* unit);  // who controls the unit's panel here, and whether clients show it
MgErr RJQUpdateFPDCO(DataSpace* dataSpace, int32_t element);
MgErr UpdateAutoProbeVal(DataSpace* dataSpace, int32_t signal);
MgErr SendInvalAfterProbesButton(DataSpace* dataSpace, Bool32 areOn);
// The code has made the record of the chart at that offset ready, or is done with it. kArgErr, reported: there is no chart.
MgErr HJQInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init);
MgErr SendClearChartHistory(DataSpace* dataSpace, int32_t element, int32_t chart);  // and what it has drawn since

// With wait the element stays out of its run queue until the host has opened or closed the panel, which is that of the
// element's unit. When no host does it, it goes on at once. 64: the context has no protocol.
MgErr SendExecOpenFP(DataSpace* dataSpace, CalledPanelFlags panelWord, OrNull<QElement*> clump, bool wait);
MgErr SendExecCloseFP(DataSpace* dataSpace, CalledPanelFlags panelWord, OrNull<QElement*> clump, bool wait);

// -- Questions to the user there. The kinds of text are those of MsgInfoSetStringData.
// Who calls on another thread than the main one waits until it has been read. 0 without a protocol; 64 without a host.
// x: an AlertPlace, as messages have it.
MgErr SendOneButtonAlert(TextPointerKind kind, OrNull<const void*> text, OrNull<ConstPStr> label, uint32_t x, uint32_t y);
struct TwoButtons {
    ConstPStr first, second;  // null: no label
    uint32_t standard;        // the one that a key chooses: 1 or 2
};
// Waits for the button, on the main thread in a nested event loop; 0: nobody answered.
int32_t SendTwoButtonAlert(TextPointerKind kind, OrNull<const void*> text, const TwoButtons& buttons, uint32_t x, uint32_t y);
// Of a program, which goes on with the answer. kNoRemotePanel: there is no host. Main thread
RemoteDialogState ShowDialogOnHost(const RemoteDialog& dialog);

// -- Statecharts. *sentInOut becomes true when the message waits.
MgErr SendStatechartMessage(DataSpace* dataSpace, StatechartNotice opCode, const std::string& name, uint32_t word1, uint32_t word2, bool* sentInOut);
