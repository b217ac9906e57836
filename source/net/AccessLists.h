// Who may connect, and which program units clients may use: lists of patterns that stand in the settings, such as "+*", "-10.0.0.*",
// "c+panel.example.org", or "5+Pump*.kq". The last entry that fits decides.
//
// A list is a handle, built from its patterns; null refuses everybody. A check of hosts may ask for names, which can take seconds.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include "text/strings/CPStr.h"

enum AccessEntryFlags : uint32_t {
    kAccessKindMask = 0xF,
    kAccessAllowed = 0x20000,
    kAccessMayControl = 0x40000,  // the "c" of "c+"
};

struct HostAccessEntry {
    enum Kind : uint32_t { kUnusable = 1, kEveryHost, kAddress, kHostName, kAddresses, kDomain };
    uint32_t flags;
    uint32_t mask;      // of the address, whose first byte is the highest
    uint32_t address;
    uint8_t text[256];  // without its prefix; of what is unusable, everything

    uint32_t GetKind() const { return flags & kAccessKindMask; }
};
static_assert(sizeof(HostAccessEntry) == 268);

struct KQAccessEntry {
    enum Kind : uint32_t { kUnusable = 1, kEveryKQ, kName, kPath };
    uint32_t flags;
    uint8_t text[256];
    int32_t level;

    uint32_t GetKind() const { return flags & kAccessKindMask; }
};
static_assert(sizeof(KQAccessEntry) == 264);

// False: the pattern is unusable. The entry has it nevertheless.
bool ParseAccessPattern(ConstPStr pattern, HostAccessEntry* entry);
bool ParseKQAccessPattern(ConstPStr pattern, KQAccessEntry* entry);

// In place of what *list held. kMemErr; then, and without patterns, *list is null.
MgErr BuildAccessList(UHandle* list, CPStrHandle patterns);
MgErr BuildKQAccessList(UHandle* list, CPStrHandle patterns);

// The address in network byte order. Strict: a host refused by a name that nobody knows is refused. This machine has two
// addresses, its own and the loopback; an entry for one counts for both.
bool TcpAccessCheck(UHandle list, uint32_t ip, bool strict);
bool TcpAccessHasCRight(UHandle list, uint32_t ip, bool strict);

// By the whole name of the unit, or its path, which may be null.
bool KQAccessAllowed(UHandle list, const std::string& name, ConstPath path);
int32_t KQAccessLevel(UHandle list, const std::string& name, ConstPath path);  // 0: no entry fits

inline constinit int32_t gDefaultKQAccessLevel = 0;  // of units whose pattern begins without a number

class IKQServerSecurity;
IKQServerSecurity* GetKQServerSecurity();  // for the contexts
