/*
 * Maps the system's socket error codes to the engine's by a linear search in a constant table. The
 * switch for callback debugging is a global atomic, so threads can read and set it without a lock.
 * It changes only what is reported, not the result.
 */
#include "net/NetErrors.h"
#include "core/DebugStream.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <iterator>

static std::atomic<int32_t> gNCCallbackDebugging;
int32_t NCGetCallbackDebugging() { return gNCCallbackDebugging; }
void NCSetCallbackDebugging(bool on) { gNCCallbackDebugging = on; }

struct ErrorOfSocket {
    int32_t systemError;
    MgErr err;
};
// The search returns the first match, so codes that share a value on some platform, as EAGAIN and
// EWOULDBLOCK do on Linux, must map to the same result.
static constexpr ErrorOfSocket kErrors[] = {
    {0, kNoErr},
    {EAGAIN, kInProgressErr},       {EINPROGRESS, kInProgressErr},  {EWOULDBLOCK, kInProgressErr},
    {ENOMEM, kNoBufferSpaceErr},    {ENOBUFS, kNoBufferSpaceErr},   {EACCES, kBadAddressErr},
    {EADDRNOTAVAIL, kBadAddressErr}, {EINVAL, kConnClosedErr},      {EPIPE, kConnClosedErr},
    {ECONNRESET, kConnClosedErr},   {EMFILE, kTooManyFilesErr},     {EMSGSIZE, kMessageTooLongErr},
    {EDESTADDRREQ, kArgErr},        {EPROTOTYPE, kArgErr},          {ENOPROTOOPT, kArgErr},
    {EPROTONOSUPPORT, kArgErr},     {ESOCKTNOSUPPORT, kArgErr},     {ENOTSOCK, kArgErr},
    {EOPNOTSUPP, kProtocolErr},     {EPFNOSUPPORT, kProtocolErr},   {EAFNOSUPPORT, kProtocolErr},
    {EADDRINUSE, kAddressInUseErr}, {ENETUNREACH, kNetDownErr},     {ENETRESET, kNetDownErr},
    {ENETDOWN, kNetDownErr},        {EHOSTUNREACH, kNetDownErr},    {ECONNABORTED, kConnAbortedErr},
    {EISCONN, kIsConnectedErr},     {ENOTCONN, kNotConnectedErr},   {ETIMEDOUT, kNetTimeoutErr},
    {ECONNREFUSED, kConnRefusedErr}, {EALREADY, kConnBusyErr},
};

MgErr SockToMgErr(int32_t systemErrorOrNone)
{
    const auto found = std::ranges::find(kErrors, systemErrorOrNone, &ErrorOfSocket::systemError);
    // A code that isn't in the table becomes kFailureErr, while 0 has an entry of its own and
    // gives kNoErr.
    const MgErr err = found == std::end(kErrors) ? kFailureErr : found->err;
    if (gNCCallbackDebugging && err && err != kInProgressErr)
        DBG_REPORT(kDPrintf, "SockToMgErr: sErr=" << systemErrorOrNone << ": " << strerror(systemErrorOrNone));
    // Unknown codes are reported even with the switch off.
    if (found == std::end(kErrors))
        DBG_REPORT(kDPrintf, "SockToMgErr: bogus? sErr=" << systemErrorOrNone << ": \"" << strerror(systemErrorOrNone) << "\"");
    return err;
}
