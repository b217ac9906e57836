// What the connections to panel clients and remote debuggers share: their table, and their settings. All is the main loop's, but the
// look-up of a connection, and what outside modules call.
#pragma once
#include "components/Forward.h"
#include "net/NCAddr.h"
#include <memory>
#include <vector>

class FPServerConnection;
using FPServerConnectionPtr = std::shared_ptr<FPServerConnection>;

class ProtocolGlobals {
public:
    constexpr virtual ~ProtocolGlobals() = default;
    virtual void Init();  // reads the settings
    virtual JQContext* GetContext() const;  // whose units the clients get to see

    uint32_t stallLimit = 60;        // seconds, in which a client has to take something of what waits for him
    int32_t queueLimit = 500;        // messages that may wait for one
    uint32_t connections = 0;        // until now
    bool countsTraffic = false;      // while a program wants it
    uint32_t netLoadInterval = 1;    // seconds
    uint32_t netLoadItems = 20;
};

class FPProtocolGlobals : public ProtocolGlobals {
public:
    void Init() override;

    uint32_t controlTime = 300;  // seconds
    bool asksHosts = true;       // for what programs want of objects on panels; else only panel clients are asked
    bool checksInactivity = true;
    uint32_t pingInterval = 20000, inactivityLimit = 120000;  // milliseconds; 0: no pings, and nobody is too silent
};
extern FPProtocolGlobals gFP;

// -- The connections. Each has a number, which is never used again, and lives until it ends. Others keep the number.
FPServerConnectionPtr HeldFPConnection(uint32_t conn);  // any thread. Null: it has ended
std::vector<FPServerConnectionPtr> AllFPConnections();
// For a socket of the connection layer. Null: no memory, and the socket is closed.
FPServerConnectionPtr NewFPServerConnection(ProtocolGlobals& globals, const NCAddr& peer, uint32_t socket, bool debugs);
void ForgetFPConnection(uint32_t conn);

// Says goodbye to all clients; those who don't listen are still there.
void CleanUpFPPConnections();
void EndWithGoodbye(FPServerConnection& connection);  // now: who doesn't read misses it

MgErr StartFrontPanels();
void StopFrontPanels();
