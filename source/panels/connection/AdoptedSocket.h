// Panel clients come through the web server, a module from outside: it accepts them, and hands their connections over.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <cstdint>

class FPPAdoptedConn;
// The engine releases it in every case: it is the caller's no more.
using GivenAwayConn = FPPAdoptedConn*;

// The module's object, which is compiled apart: the order of its functions never changes.
class FPPAdoptedConn {
public:
    virtual ~FPPAdoptedConn() = default;
    virtual void Release() = 0;  // closes the socket, and ends the object
    virtual int32_t Port() = 0;
    virtual const char* Address() = 0;  // as text
    virtual int32_t Descriptor() = 0;
    virtual int32_t SetBlocking(Bool32 on) = 0;  // 0: done
    // The number of bytes; 0 from Receive: the peer has closed. -1: none now. Below: the system's error, negative.
    virtual int32_t Receive(char* to, int32_t size) = 0;
    virtual int32_t Send(const char* from, int32_t size) = 0;
};

// Any thread. The engine releases the object in every case.
extern "C" int32_t FPPAdoptConnection(GivenAwayConn adopted);
// For the module's end: none of its objects is used any more afterwards. kTimeoutErr: the main loop didn't come by.
MgErr ReleaseAdoptedConns();
// The list of who may watch and control panels is another one. Who is here stays, and keeps what he controls.
void FindRightsOfPanelClients();
