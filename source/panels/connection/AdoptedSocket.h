// Panel clients connect through the web server, an outside module: it accepts them, and then hands their connections to the engine.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <cstdint>

class FPPAdoptedConn;

// An object of the module. The module is compiled separately, so the order of these functions must never change.
class FPPAdoptedConn {
public:
    virtual ~FPPAdoptedConn() = default;
    virtual void Release() = 0;  // closes the socket and deletes the object
    virtual int32_t Port() = 0;
    virtual const char* Address() = 0;  // as text
    virtual int32_t Descriptor() = 0;
    virtual int32_t SetBlocking(Bool32 on) = 0;  // 0 if it succeeded
    // These return the number of bytes. 0 from Receive: the peer has closed the connection. -1: nothing can be transferred now. Below
    // -1: the system's error as a negative number.
    virtual int32_t Receive(char* to, int32_t size) = 0;
    virtual int32_t Send(const char* from, int32_t size) = 0;
};

// Any thread may call it. The engine releases the object in every case.
extern "C" int32_t FPPAdoptConnection(FPPAdoptedConn* adopted);
// Call when the module ends: afterwards none of its objects is used any more. Returns kTimeoutErr if the main loop didn't respond.
MgErr ReleaseAdoptedConns();
// Call when the list of clients that may watch and control panels has changed. Connected clients stay connected, and keep the control
// that they have.
void FindRightsOfPanelClients();
