// Whether a list lets somebody in who connects. Names take seconds to look up: threads of their own do that, and the main loop hears
// the answer later. Without names in the list it comes at once, inside the call. Main loop.
#pragma once
#include "context/ContextConfig.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "diagnostics/AlwaysLogged.h"
#include "net/AccessLists.h"
#include "net/DbgFmtAddr.h"
#include "net/NConn.h"
#include <functional>

struct AccessRules {
    AutoDSHandle<UHandle> list;  // null: nobody may
    bool strict = true;
    bool (*allow)(UHandle list, uint32_t ip, bool strict) = TcpAccessCheck;
};
// The rules as they are now, asked for on the main loop; std::bad_alloc. Others may hold by the time names have been looked up: then
// these count.
using AccessRulesNow = std::function<AccessRules()>;
using AccessAnswer = std::function<void(bool isAllowed)>;

void AskAccessList(AccessRulesNow rulesNow, uint32_t ip, AccessAnswer answer);
// For somebody who has just connected, by the rules of that setting. When a step on his way in fails, now or once his name is known, he is
// disconnected: else he would wait for ever. Who is refused is told of in the log.
template <class LetIn> void AskForNewcomer(uint32_t socket, const AccessRulesNow& rulesNow, const char* setting, const NCAddr& peer, LetIn letIn)  // letIn(bool isAllowed)
{
    const auto orDisconnect = [socket](const auto& step) {
        if (const MgErr err = CodeOf(step)) {
            DBG_REPORT(kDPrintf, "Somebody who connects can't be served, err=" << err);
            (void)NCClose(socket);
        }
    };
    orDisconnect([&] {
        AskAccessList(rulesNow, peer.ip, [=](bool isAllowed) {
            if (!isAllowed) {
                const AlwaysLogged event;
                DBG_REPORT(kDPrintf, DbgFmtAddr(peer) << " may not connect: " << setting << " doesn't let it in");
            }
            orDisconnect([&] { letIn(isAllowed); });
        });
    });
}
// Of a context's server, or of its debuggers'. Nobody may once the context has gone.
AccessRulesNow RulesOf(const JQContext* context, ServerAccess ContextConfig::* which);
AccessRules HostRules();

void AskWhetherHostMayConnect(uint32_t ip, AccessAnswer answer);         // by the setting for development hosts
void AskWhetherPanelClientMayWatch(uint32_t ip, AccessAnswer answer);    // by that of the web server
void AskWhetherPanelClientMayControl(uint32_t ip, AccessAnswer answer);  // the same
