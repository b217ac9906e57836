// The service locator of a host tells on which port a named service listens. The engine registers its own services
// there, and asks it before connecting to the services of others.
//
// Any thread may call these functions. Each operation ends with exactly one call of its procedure: on the start-up
// thread if inUserThread is set, else on the thread that finishes the operation. Names must not be empty; a leading
// slash is ignored.
#pragma once
#include "core/Types.h"
#include "net/NetErrors.h"
#include "platform/OutsideApi.h"
#include <string>
#include <string_view>

struct LocatorDone {
    void (*proc)(MgErr err, void* data);  // null: the caller isn't notified
    void* data;
    int32_t inUserThread = 0;
    // Called now and then until the operation ends. If it returns false, the operation ends with kStoppedErr. Null:
    // the operation can't be stopped.
    bool (*isWanted)(void* data) = nullptr;
    bool IsWanted() const { return !isWanted || isWanted(data); }
};

// *portWhenDone is written before the operation ends, and must stay valid until then. It is 0 if the reply names no
// port.
void SvcLocUtil_GetServicePort(uint32_t ip, std::string_view name, uint16_t* portWhenDone, uint32_t timeoutMs, LocatorDone done);
// Registers a service with the locator of this machine. The engine remembers its services, and removes them when it
// stops.
void SvcLocUtil_RegisterService(std::string_view name, uint16_t port, uint32_t timeoutMs, LocatorDone done);
void SvcLocUtil_RemoveService(std::string_view name, uint32_t timeoutMs, bool ignoreReply, LocatorDone done);
void SvcLocUtil_RemoveServiceTree(std::string_view name, uint32_t timeoutMs, bool ignoreReply, LocatorDone done);
// These functions block until the operation is over. On the start-up thread, events are handled meanwhile.
CPP_API MgErr SvcLocUtil_RegisterServiceBlocking(std::string_view name, uint16_t port, uint32_t timeoutMs);
CPP_API MgErr SvcLocUtil_RemoveServiceBlocking(std::string_view name, uint32_t timeoutMs, bool ignoreReply);
MgErr SvcLocUtil_RemoveServiceTreeBlocking(std::string_view name, uint32_t timeoutMs, bool ignoreReply);

uint32_t SvcLocUtil_GetServiceLocatorTimeout();  // "serviceLocatorTimeout", in milliseconds
const std::string& SvcLocUtil_GetJQTreeName();   // the names of this engine's services begin with it

// For outside code that registers services itself: call afterwards, and they are removed together with the engine's.
// Returns kArgErr without a name, kMemErr, or kFailureErr if a name to forget wasn't remembered.
OUTSIDE_API extern "C" MgErr ServLocRememberRegisteredServiceName(const char* name);
OUTSIDE_API extern "C" MgErr ServLocForgetRegisteredServiceName(const char* name);

class BasicService;
BasicService* GetServLocInterfaceService();

// Tests change it to reach a locator of their own.
inline constinit uint16_t gServiceLocatorPort = 3580;
