#include "net/Listening.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"

static void GoOn(uint32_t listener, AdmitProc admit);

static void HasCome(NCEvt* event, uint32_t listener)
{
    const auto admit = reinterpret_cast<AdmitProc>(event->refcon);
    if (event->err && NCIsValidConnection(listener))  // otherwise the listener has been closed
        DBG_REPORT(kDPrintf, "A client could not be accepted, err=" << event->err);
    if (!event->err)
        admit(listener, event->peer.newConn, event->peer.addr);
    GoOn(listener, admit);
}

MgErr KeepListening(uint32_t listener, AdmitProc admit)
{
    MgErr err = kNoErr;
    // Tries again after one error, which may come from a client that disconnected before it was accepted.
    for (int32_t errors = 0; errors < 2; errors += err != kNoErr) {
        uint32_t socket = 0;
        NCAddr peer{};
        err = NCWaitOnListen(listener, -1, HasCome, uint32_t(reinterpret_cast<uintptr_t>(admit)), &socket, &peer);
        if (err == kInProgressErr)
            return kNoErr;
        if (!err)
            admit(listener, socket, peer);
    }
    return err;
}

// Accepts the next clients. If that fails, for example for lack of memory, it is posted to the main loop again, because no other event
// would do it.
static void GoOn(uint32_t listener, AdmitProc admit)
{
    constexpr MgErr kIsClosed = kArgErr;
    const MgErr err = KeepListening(listener, admit);
    if (!err || err == kIsClosed)
        return;
    const LettingGo reserve;
    if (PostWork<GoOn>({}, listener, admit))
        DBG_REPORT(kDWarn, "A port accepts no more connections: err=" << err);
}

std::string WhyNotOpen(const std::string& setting, int32_t port, MgErr err)
{
    constexpr int32_t kFirstForEverybody = 1024;
    const std::string named = "the setting " + setting + " names port " + std::to_string(port);
    if (!IsPort(port))
        return named + ", and ports end at 65535";
    if (err == kBadAddressErr && port < kFirstForEverybody)
        return named + ". The engine's user has no right to ports below 1024: choose a higher one";
    return named + ", which can't be opened, error " + std::to_string(err);
}

std::string WhoHasPort(const std::string& setting, int32_t port)
{
    return "another program, perhaps another engine, has port " + std::to_string(port) + ". If several engines run here, give each a port of its own by " + setting;
}
