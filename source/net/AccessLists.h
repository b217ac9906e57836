// Who may connect, and which units clients may reach. Each list is made of patterns, of which the last one that fits decides;
// without a list everybody is refused.
//
// Hosts: "+" allows, "-" refuses, "c+" allows and lets control; then "*", an address, "10.1.*", a name or "*.example.org". Names
// are looked up when somebody asks, which can take seconds: the main loop asks by AccessQuestions.h.
// Units: perhaps a level, then "+" or "-", then "*", a unit's name or, with a slash in it, its path; names may have wildcards. Both a unit's
// path and that in a pattern mean the place where it leads, so that nobody gets round a rule by a link or "..".
//
// Blanks around a pattern don't count, and an empty one says nothing. One that can't be used lets nobody in; where it was to refuse, it
// refuses whomever no later one allows.
#pragma once
#include "core/Flags.h"
#include "core/threads/Lock.h"
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include "text/strings/CPStr.h"
#include <string>
#include <string_view>
#include <vector>

enum AccessKind : uint32_t {
    kUnusableAccess = 1,
    kAccessAll,
    kHostAddress,
    kHostName,
    kHostNetwork,
    kHostDomain,
    kUnitName = 3,
    kUnitPath,

    kAccessKindMask = 0xF,
    kAccessAllowed = 0x20000,
    kAccessControls = 0x40000,
};
FLAGS(AccessKind)

struct HostAccessEntry {
    AccessKind kind;
    uint32_t mask, ip;
    uint8_t text[256];
};

struct UnitAccessEntry {
    AccessKind kind;
    uint8_t text[256];
    uint32_t level;
};

// Each replaces the list. No patterns, or kMemErr: it becomes null.
[[nodiscard]] MgErr BuildAccessList(UHandle* list, OrNull<CPStrHandle> patterns);
[[nodiscard]] MgErr BuildKQAccessList(UHandle* list, OrNull<CPStrHandle> patterns);
// The patterns of such a list that can't be used, as they stand in it.
std::vector<std::string> UnusableHostPatterns(OrNull<UHandle> list);
std::vector<std::string> UnusableUnitPatterns(OrNull<UHandle> list);

// How addresses and names find each other; tests bring their own. Empty: nobody knows.
struct HostNames {
    std::string (*nameOf)(uint32_t ip);
    std::vector<uint32_t> (*addressesOf)(const std::string& name);
};
extern HostNames gHostNames;

// The entry that decides about an address, which is in network byte order; null: none. Strict: a pattern that refuses and can't
// be used, or looked up, refuses everybody.
const HostAccessEntry* FindAccessEntry(OrNull<UHandle> list, uint32_t ip, bool strict);
bool TcpAccessCheck(OrNull<UHandle> list, uint32_t ip, bool strict);  // this machine's own addresses count as one
bool TcpAccessHasCRight(OrNull<UHandle> list, uint32_t ip, bool strict);
bool NeedsNames(OrNull<UHandle> list, uint32_t ip, bool strict);  // false: these two answer at once for the address

// A file with several names is refused by each of them. Where more files than these lie below a pattern that refuses, nobody looks
// through them all while others wait: files with several names are refused then, wherever they are asked for.
constexpr int32_t kMostNamesLookedAt = 2000;
inline constinit uint32_t gDefaultUnitAccessLevel = 0;  // of patterns that name none; the server of panels sets it
// The entry that decides about a unit; null: none fits, or there is no memory. The file may be null.
const UnitAccessEntry* FindKQAccessEntry(OrNull<UHandle> list, std::string_view name, OrNull<ConstPath> file);

// Whoever replaces the patterns of a setting holds it: those that ask below may be on any thread.
inline constinit Lock<"gAccessPatternsLock"> gAccessPatternsLock;
[[nodiscard]] MgErr BuildHostAccessList(UHandle* list);   // of the setting for development hosts
[[nodiscard]] MgErr BuildPanelAccessList(UHandle* list);  // of that of the web server
extern "C" int32_t JQSTcpAccessAllowed(const char* addressText);  // whether a panel client may watch. 1: yes
