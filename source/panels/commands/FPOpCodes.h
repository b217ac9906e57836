// The messages between this engine and those who show or debug its panels on other machines. Peers know the numbers, and some mean
// one thing when a client sends them and another when the engine does.
#pragma once
#include <cstdint>

// What the sender of a command must have.
enum FPRight : uint8_t {
    kFPNothing = 0,        // strangers may send it, too
    kFPAccepted = 0x1,
    kFPServesUnit = 0x3,   // the unit that the message names is open on this connection
    kFPControls = 0x7,     // its client operates that unit's panel
    kFPDebugs = 0x9,
    kFPDebugsUnit = 0xB,
};

// X(name, number, what the sender must have)
#define FP_COMMANDS(X) \
    X(kFPConnectRequest, 0, kFPNothing) \
    X(kFPClose, 1, kFPNothing) \
    X(kFPClientKQRequest, 2, kFPAccepted) \
    X(kFPClientDownloadKQAck, 3, kFPServesUnit) \
    X(kFPRun, 4, kFPControls) \
    X(kFPRunContinuously, 5, kFPControls) \
    X(kFPAbort, 6, kFPControls) \
    X(kFPSetControlValues, 7, kFPControls) \
    X(kFPAttrVectorReply, 8, kFPServesUnit) \
    X(kFPKQMessage, 9, kFPControls) \
    X(kFPRequestControl, 10, kFPServesUnit) \
    X(kFPControlAccepted, 11, kFPServesUnit) \
    X(kFPCloseKQ, 12, kFPServesUnit) \
    X(kFPPanelActivity, 13, kFPControls) \
    X(kFPReleaseControl, 14, kFPControls) \
    X(kFPLoadProbe, 17, kFPDebugs) \
    X(kFPDisposeKQ, 29, kFPServesUnit) \
    X(kFPPanelEvent, 30, kFPControls) \
    X(kFPAck, 31, kFPNothing) \
    X(kFPSubKQDone, 38, kFPAccepted) \
    X(kFPClientDownloadKQAckWithRef, 39, kFPServesUnit) \
    X(kFPDialogDone, 40, kFPAccepted) \
    X(kFPDialogAnswer, 41, kFPAccepted) \
    X(kFPMenuDone, 50, kFPControls) \
    X(kFPClientDownloadSubKQAck, 60, kFPServesUnit) \
    X(kFPTagRequest, 61, kFPAccepted) \
    X(kFPDbgKQsRequest, 65, kFPDebugs) \
    X(kFPNodeFlagsRequest, 66, kFPServesUnit) \
    X(kFPNodeFlags, 67, kFPServesUnit) \
    X(kFPDoneHiliting, 70, kFPDebugsUnit) \
    X(kFPClearHiliteQueue, 71, kFPDebugsUnit) \
    X(kFPSetKQFlags, 72, kFPDebugsUnit) \
    X(kFPChangeNodeDbgFlags, 73, kFPDebugsUnit) \
    X(kFPDebugFire, 75, kFPDebugsUnit) \
    X(kFPLoadProbeAgain, 77, kFPDebugs) \
    X(kFPSetAfterProbes, 78, kFPDebugsUnit) \
    X(kFPGetProbeValue, 79, kFPDebugsUnit) \
    X(kFPReserveKQ, 83, kFPDebugsUnit) \
    X(kFPSetCallerFlags, 86, kFPDebugsUnit) \
    X(kFPGetCaller, 94, kFPDebugsUnit) \
    X(kFPNodeFlagsStatus, 95, kFPAccepted) \
    X(kFPClientStatus96, 96, kFPAccepted) \
    X(kFPClientStatus97, 97, kFPAccepted) \
    X(kFPClientStatus102, 102, kFPAccepted) \
    X(kFPKQInfoRequest, 104, kFPServesUnit) \
    X(kFPClientStatus111, 111, kFPAccepted) \
    X(kFPCancelAsync, 113, kFPServesUnit) \
    X(kFPClientDownloadMainKQAck, 114, kFPServesUnit) \
    X(kFPKeepAliveReply, 118, kFPAccepted) \
    X(kFPTransactionCommit, 120, kFPAccepted) \
    X(kFPPing, 121, kFPNothing) \
    X(kFPCloseNotice, 122, kFPAccepted) \
    X(kFPAsyncMethodCall, 123, kFPAccepted)

enum FPOpCode : int32_t {
#define FP_NUMBER(name, number, right) name = number,
    FP_COMMANDS(FP_NUMBER)
#undef FP_NUMBER
    // What only the engine sends, or means otherwise.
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
    kFPQuestion = 44,  // one whose answer matters
    kFPKQClosed = 56,
    kFPControlTime = 58,
    kFPInsertedKQDownload = 59,  // of a unit that is shown in another one's panel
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
    kFPMainKQDone = 112,    // the debugger has got all units
    kFPCallerReply = 115,
    kFPKQsAnnounced = 116,  // they are on their way
    kFPKeepAlive = 117,
    kFPPingReply = 122,
};

struct FPCommandInfo {
    int32_t number;
    const char* name;
    uint8_t rights;  // FPRight

    bool Needs(FPRight right) const { return (rights & right) == right; }
};
const FPCommandInfo* FindFPCommand(int32_t number);  // null: no client sends that
