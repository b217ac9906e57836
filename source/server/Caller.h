// Who asks for something. A client has the rights of his connection, and keeps them wherever he gets to: whoever serves him asks here what
// he may do. Main loop.
#pragma once
#include <cstdint>

enum MemberFlags : uint32_t;

class ContextConfig;
class IRefnumExchange;
class JQContext;
class LinkIdentity;

struct Caller {
    bool isLocal = false;               // a program of this engine, or outside code in it: nothing is refused to them
    bool mayBeHost = false;             // his machine may be a development host
    uint32_t machine = 0;               // its address; 0: this one, or nobody asks
    const JQContext* cameBy = nullptr;  // the application by whose port he came. Null: for him the rules of each place hold alone
    IRefnumExchange* refnums = nullptr; // of flattened values, which are texts for all others. Null: they are this engine's

    // What a switch of the settings turns off for clients is off there, and for those who came by an application where it is.
    bool May(int32_t ContextConfig::*what, const JQContext& there) const;
    // By the flags of a property or method. Changes: he writes it, or calls it.
    bool MayUse(MemberFlags memberFlags, bool changes) const;
    // By the lists of units of both. They hold for programs, too, unless the request is a trusted one.
    bool MayOpen(const LinkIdentity& unit) const;
};

inline constexpr Caller kLocalCaller{.isLocal = true, .mayBeHost = true};
