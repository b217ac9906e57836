// Asks whether an access list admits a client. Looking up host names takes seconds, so threads of their own do it,
// and the main loop gets the answer later. If the list has no names, the answer comes at once, inside the call. Main
// loop only.
#pragma once
#include "context/ContextConfig.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "net/AccessLists.h"
#include "net/NConn.h"
#include <functional>

// A null list admits no client.
struct AccessRules {
    AutoDSHandle<UHandle> list;
    bool strict = true;
    bool (*allow)(UHandle list, uint32_t ip, bool strict) = TcpAccessCheck;
};
// Returns the current rules. Called on the main loop; may throw std::bad_alloc. If the rules have changed by the time
// names have been looked up, the new rules decide.
using AccessRulesNow = std::function<AccessRules()>;
using AccessAnswer = std::function<void(bool isAllowed)>;

void AskAccessList(AccessRulesNow rulesNow, uint32_t ip, AccessAnswer answer);
void TellOfRefusal(const NCAddr& peer, const char* setting);  // on the console and in the log
// Asks about a client that has just connected. `setting` names the setting with the rules, for messages about
// refused clients. If a step fails, now or after the name has been looked up, the client is disconnected: else it
// would wait for ever.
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
            orDisconnect([&] {
                if (!isAllowed)
                    TellOfRefusal(peer, setting);
                letIn(isAllowed);
            });
        });
    });
}
// Returns the rules of a context's server or of its debuggers, as `which` says. Once the context has ended, they
// admit no client.
AccessRulesNow RulesOf(const JQContext* context, ServerAccess ContextConfig::* which);
AccessRules HostRules();

void AskWhetherHostMayConnect(uint32_t ip, AccessAnswer answer);         // by the setting for development hosts
void AskWhetherPanelClientMayWatch(uint32_t ip, AccessAnswer answer);    // by the setting of the web server
void AskWhetherPanelClientMayControl(uint32_t ip, AccessAnswer answer);  // by the setting of the web server
