// Data shared by all connections to panel clients and remote debuggers: a table of the connections, and their settings. Any thread may
// look up a connection, or call the functions for outside modules; everything else is for the main loop only.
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
    virtual JQContext* GetContext() const;  // clients see the units of this context

    uint32_t stallLimit = 60;        // seconds within which a client must read some of its waiting messages
    int32_t queueLimit = 500;        // messages that may wait for one client
    uint32_t connections = 0;        // made so far
    bool countsTraffic = false;      // while a program asks for it
    uint32_t netLoadInterval = 1;    // seconds
    uint32_t netLoadItems = 20;
};

class FPProtocolGlobals : public ProtocolGlobals {
public:
    void Init() override;

    uint32_t controlTime = 300;  // seconds
    // Whether calls from programs to panel objects are also sent to development hosts, or only to panel clients.
    bool asksHosts = true;
    bool checksInactivity = true;
    uint32_t pingInterval = 20000, inactivityLimit = 120000;  // milliseconds; 0: no pings, or no limit
};
extern FPProtocolGlobals gFP;

// -- The connections. Each has a unique number, and lives until it ends. Other objects store the number, not a pointer.
FPServerConnectionPtr HeldFPConnection(uint32_t conn);  // any thread. Null if it has ended
std::vector<FPServerConnectionPtr> AllFPConnections();
// Makes a connection for a socket of the connection layer. Returns null if there is no memory; the socket is then closed.
FPServerConnectionPtr NewFPServerConnection(ProtocolGlobals& globals, const NCAddr& peer, uint32_t socket, bool debugs);
// Call when a connection begins to end: the functions above no longer find it. It must still close its panels of units that are deleted before
// it has released them.
void HideFPConnection(uint32_t conn);
std::vector<FPServerConnectionPtr> HiddenFPConnections();
void ForgetFPConnection(uint32_t conn);  // call when a hidden connection has ended

// Says goodbye to all clients. Clients that don't respond remain connected.
void CleanUpFPPConnections();
// Ends the connection at once: a client that doesn't read at that moment misses the goodbye.
void EndWithGoodbye(FPServerConnection& connection);

MgErr StartFrontPanels();
void StopFrontPanels();
