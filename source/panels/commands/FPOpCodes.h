// The messages between this engine and the clients that show or debug its panels on other machines. Peers rely on the numbers. Some
// numbers mean one thing when a client sends them, and another when the engine does.
#pragma once
#include "core/Flags.h"
#include <cstdint>

// What a client needs to be allowed to send a command.
enum FPRight : uint8_t {
    kFPNothing = 0,        // unknown clients may send it, too
    kFPAccepted = 0x1,
    kFPServesUnit = 0x3,   // the unit that the message names is open on this connection
    kFPControls = 0x7,     // the client controls that unit's panel
    kFPDebugs = 0x9,
    kFPDebugsUnit = 0xB,
    // Added to a right: while the unit has no data space, the command does nothing and isn't answered.
    kFPLoaded = 0x10,
};
FLAGS(FPRight)

// X(name, number, rights that the sender needs, function declared in ClientCommand.h)
#define FP_COMMANDS(X) \
    X(kFPConnectRequest, 0, kFPNothing, Connect) \
    X(kFPClose, 1, kFPNothing, CloseConnection) \
    X(kFPClientKQRequest, 2, kFPAccepted, RequestPanel) \
    X(kFPClientDownloadKQAck, 3, kFPServesUnit, PanelHasArrived) \
    X(kFPRun, 4, kFPControls | kFPLoaded, Run) \
    X(kFPRunContinuously, 5, kFPControls | kFPLoaded, RunContinuously) \
    X(kFPAbort, 6, kFPControls | kFPLoaded, Abort) \
    X(kFPSetControlValues, 7, kFPControls | kFPLoaded, SetControlValue) \
    X(kFPAttrVectorReply, 8, kFPServesUnit | kFPLoaded, ObjectAnswered) \
    X(kFPKQMessage, 9, kFPControls | kFPLoaded, SetAllDefaults) \
    X(kFPRequestControl, 10, kFPServesUnit | kFPLoaded, RequestControl) \
    X(kFPControlAccepted, 11, kFPServesUnit | kFPLoaded, AcceptControl) \
    X(kFPCloseKQ, 12, kFPServesUnit, ClosePanel) \
    X(kFPPanelActivity, 13, kFPControls | kFPLoaded, NoteActivity) \
    X(kFPReleaseControl, 14, kFPControls | kFPLoaded, ReleaseControl) \
    X(kFPLoadProbe, 17, kFPDebugs, LoadUnit) \
    X(kFPDisposeKQ, 29, kFPServesUnit, DisposeUnit) \
    X(kFPPanelEvent, 30, kFPControls | kFPLoaded, ClearChart) \
    X(kFPAck, 31, kFPNothing, TakeAcknowledgement) \
    X(kFPSubKQDone, 38, kFPAccepted, Answered) \
    X(kFPClientDownloadKQAckWithRef, 39, kFPServesUnit, CalledPanelHasArrived) \
    X(kFPDialogDone, 40, kFPAccepted, Answered) \
    X(kFPDialogAnswer, 41, kFPAccepted, DialogAnswered) \
    X(kFPMenuDone, 50, kFPControls, Answered) \
    X(kFPClientDownloadSubKQAck, 60, kFPServesUnit, PanelHasArrived) \
    X(kFPTagRequest, 61, kFPAccepted, SendTagList) \
    X(kFPDbgKQsRequest, 65, kFPAccepted, RequestUnits) \
    X(kFPNodeFlagsRequest, 66, kFPServesUnit | kFPLoaded, SendNodeFlags) \
    X(kFPNodeFlags, 67, kFPServesUnit | kFPLoaded, TakeNodeFlags) \
    X(kFPDoneHiliting, 70, kFPDebugsUnit, DoneHiliting) \
    X(kFPClearHiliteQueue, 71, kFPDebugsUnit, ClearHiliteQueue) \
    X(kFPSetKQFlags, 72, kFPDebugsUnit, SetUnitFlags) \
    X(kFPChangeNodeDbgFlags, 73, kFPDebugsUnit, ChangeNodeFlags) \
    X(kFPDebugFire, 75, kFPDebugsUnit, Fire) \
    X(kFPLoadProbeAgain, 77, kFPDebugs, LoadUnit) \
    X(kFPSetAfterProbes, 78, kFPDebugsUnit, SetAfterProbes) \
    X(kFPGetProbeValue, 79, kFPDebugsUnit, SendProbeValue) \
    X(kFPReserveKQ, 83, kFPDebugsUnit, ReserveUnit) \
    X(kFPSetCallerFlags, 86, kFPDebugsUnit, SetCallerFlags) \
    X(kFPGetCaller, 94, kFPDebugsUnit, SendCaller) \
    X(kFPNodeFlagsStatus, 95, kFPAccepted, TakeCloseNotice) \
    X(kFPClientStatus96, 96, kFPAccepted, TakeCloseNotice) \
    X(kFPClientStatus97, 97, kFPAccepted, TakeCloseNotice) \
    X(kFPClientStatus102, 102, kFPAccepted, TakeCloseNotice) \
    X(kFPKQInfoRequest, 104, kFPServesUnit | kFPLoaded, SendInfo) \
    X(kFPClientStatus111, 111, kFPAccepted, TakeCloseNotice) \
    X(kFPCancelAsync, 113, kFPServesUnit, Cancelled) \
    X(kFPClientDownloadMainKQAck, 114, kFPServesUnit, PanelHasArrived) \
    X(kFPKeepAliveReply, 118, kFPAccepted, DoNothing) \
    X(kFPTransactionCommit, 120, kFPAccepted, TakeTransaction) \
    X(kFPPing, 121, kFPNothing, Ping) \
    X(kFPCloseNotice, 122, kFPAccepted, TakeCloseNotice) \
    X(kFPAsyncMethodCall, 123, kFPAccepted, TakeMethod)

enum FPOpCode : int32_t {
#define FP_NUMBER(name, number, rights, work) name = number,
    FP_COMMANDS(FP_NUMBER)
#undef FP_NUMBER
    // Messages that only the engine sends, or that mean something else when it does.
    kFPConnectReply = 15,
    kFPDisconnect = 16,
    kFPKQDownload = 17,
    kFPControlValue = 20,
    kFPKQState = 22,
    kFPAttrVector = 23,
    kFPKQRefused = 24,
    kFPStripChartRec = 25,
    kFPControlGranted = 26,
    kFPControlLost = 28,
    kFPChartReset = 30,
    kFPKQReserved = 34,
    kFPGiveUpControl = 35,
    kFPShowPanel = 36,
    kFPCloseSubKQ = 37,
    kFPOpenSubKQ = 42,
    kFPNotice = 43,    // a dialog with one button
    kFPQuestion = 44,  // a dialog whose answer matters
    kFPKQClosed = 56,
    kFPControlTime = 58,
    kFPInsertedKQDownload = 59,  // of a unit that is shown inside another unit's panel
    kFPTagReply = 62,
    kFPPanelClosed = 64,
    kFPKQInfoFollowUp = 69,
    kFPProbeValue = 74,
    kFPProbeValueReply = 80,
    kFPKQInfoWithDebugState = 84,
    kFPKQInfo = 85,
    kFPSubKQIdentity = 88,
    kFPLibraryDownload = 89,
    kFPSubKQShown = 90,
    kFPRequestedKQDownload = 91,
    kFPPanelRefresh = 92,
    kFPLoadProbeReply = 105,
    kFPHilitingDone = 98,
    kFPHiliteQueueCleared = 99,
    kFPKQFlagsSet = 100,
    kFPNodeDbgFlagsChanged = 101,
    kFPDebugFired = 103,
    kFPAfterProbesSet = 106,
    kFPReservedForDebugger = 107,
    kFPCallerFlagsSet = 110,
    kFPMainKQDone = 112,    // the debugger has received all units
    kFPCallerReply = 115,
    kFPKQsAnnounced = 116,  // units are about to be sent
    kFPKeepAlive = 117,
    kFPPingReply = 122,
};

struct ClientCommand;

struct FPCommandInfo {
    FPOpCode number;
    const char* name;
    FPRight rights;
    void (*run)(ClientCommand& command);

    bool Needs(FPRight right) const { return (rights & right) == right; }
};
const FPCommandInfo* FindFPCommand(FPOpCode number);  // null if clients don't send that number
