// The error codes of connections, and of everything that answers later.
#pragma once
#include "core/MgErr.h"

enum : MgErr {
    kBadAddressErr = 54,        // or an unknown host
    kInProgressErr = 55,        // no failure: the answer follows
    kNetTimeoutErr = 56,
    kConnBusyErr = 57,
    kProtocolErr = 58,          // protocol or operation that this target doesn't have
    kNetDownErr = 59,           // down, unreachable or reset
    kAddressInUseErr = 60,      // also: somebody waits at the listener already
    kNoBufferSpaceErr = 61,
    kConnAbortedErr = 62,
    kConnRefusedErr = 63,
    kNotConnectedErr = 64,
    kIsConnectedErr = 65,
    kConnClosedErr = 66,        // by the peer, or by NCClose
    kMulticastOnPlainErr = 108,
    kPlainOnMulticastErr = 109,
    kNoMulticastGroupErr = 110,
    kReceiveOnlyErr = 111,
    kSendOnlyErr = 112,
    kMessageTooLongErr = 113,
};

// What the system said of a socket.
MgErr SockToMgErr(int32_t systemError);

// Writes every error of the system to the debug stream, but that an operation goes on.
int32_t NCGetCallbackDebugging();
void NCSetCallbackDebugging(int32_t on);
