// The service locator of a host tells at which port a named service listens. The engine publishes the names of its own
// services there, and asks it before it connects to others.
//
// Any thread may call. An operation ends with exactly one call of its procedure: on the start-up thread where that is asked
// for, else on the one that finishes it. A name may begin with a slash, which doesn't count; it must not be empty.
#pragma once
#include "core/Types.h"
#include "net/NetErrors.h"
#include "platform/OutsideApi.h"
#include <string>
#include <string_view>

struct LocatorDone {
    void (*proc)(MgErr err, void* data);  // null: nobody wants to know
    void* data;
    int32_t inUserThread = 0;
    // Asked now and then until the end: false brings that about, with kStoppedErr. Null: the locator may take as long as it has.
    bool (*isWanted)(void* data) = nullptr;
    bool IsWanted() const { return !isWanted || isWanted(data); }
};

// *portWhenDone is written before the end, and stays valid until then; 0: the reply names none.
void SvcLocUtil_GetServicePort(uint32_t ip, std::string_view name, uint16_t* portWhenDone, uint32_t timeoutMs, LocatorDone done);
// At the locator of this machine. What is registered is remembered, and removed when the engine stops.
void SvcLocUtil_RegisterService(std::string_view name, uint16_t port, uint32_t timeoutMs, LocatorDone done);
void SvcLocUtil_RemoveService(std::string_view name, uint32_t timeoutMs, bool ignoreReply, LocatorDone done);
void SvcLocUtil_RemoveServiceTree(std::string_view name, uint32_t timeoutMs, bool ignoreReply, LocatorDone done);
// These wait. On the start-up thread, events are handled meanwhile.
OUTSIDE_API MgErr SvcLocUtil_RegisterServiceBlocking(std::string_view name, uint16_t port, uint32_t timeoutMs);
OUTSIDE_API MgErr SvcLocUtil_RemoveServiceBlocking(std::string_view name, uint32_t timeoutMs, bool ignoreReply);
MgErr SvcLocUtil_RemoveServiceTreeBlocking(std::string_view name, uint32_t timeoutMs, bool ignoreReply);

uint32_t SvcLocUtil_GetServiceLocatorTimeout();  // "serviceLocatorTimeout", in milliseconds
const std::string& SvcLocUtil_GetJQTreeName();   // above the names of this engine's services

// For outside code that registers services by itself, afterwards, and wants them removed with the engine's. kArgErr: no name. kMemErr.
// kFailureErr: it was not remembered.
OUTSIDE_API extern "C" MgErr ServLocRememberRegisteredServiceName(const char* name);
OUTSIDE_API extern "C" MgErr ServLocForgetRegisteredServiceName(const char* name);

class BasicService;
BasicService* GetServLocInterfaceService();

// Tests have a locator of their own.
inline constinit uint16_t gServiceLocatorPort = 3580;
