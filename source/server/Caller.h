// The origin of a request. A client has the rights of its connection, whatever object it reaches,
// so each server function checks here what the client may do. Call these functions on the main
// loop.
#pragma once
#include <cstdint>

enum MemberFlags : uint32_t;

class ContextConfig;
class Gexon;
class IRefnumExchange;
class JQContext;
class LinkIdentity;

struct Caller {
    bool isLocal = false;               // a program of this engine, or outside code in it. Both may do everything
    bool mayBeHost = false;             // the client's machine may be a development host
    uint32_t machine = 0;               // the client's IP address; 0 for this machine, or if there is no client
    // The application to whose port the client connected. If null, only the settings of the
    // application that it uses count.
    const JQContext* cameBy = nullptr;
    // Converts refnums in flattened values, where other clients get texts. Null if the refnums are
    // this engine's.
    IRefnumExchange* refnums = nullptr;
    // Tells whether the caller still waits for the answer; null if it always does. Ask after each step that may have let the main loop run: a
    // program that was stopped has freed its memory for results.
    bool (*isAwaited)(const void* waiter) = nullptr;
    const void* waiter = nullptr;
    const Gexon* program = nullptr;  // the program that calls a method, as long as it still waits; null for others
    bool StillWaits() const { return !isAwaited || isAwaited(waiter); }

    // Checks a switch of the settings. A client needs it to be on in the application that it uses,
    // and in the one to whose port it connected.
    bool May(int32_t ContextConfig::*what, const JQContext& there) const;
    // Checks the flags of a property or method. changes: the caller writes the property, or calls
    // the method.
    bool MayUse(MemberFlags memberFlags, bool changes) const;
    // Checks the access lists for units of both applications. They also apply to programs, unless
    // the request is trusted.
    bool MayOpen(const LinkIdentity& unit) const;
};

inline constexpr Caller kLocalCaller{.isLocal = true, .mayBeHost = true};
