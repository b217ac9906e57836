// Decides which hosts may connect, and which units clients may reach. A list consists of patterns, and the last
// pattern that matches decides. Without a list everything is refused.
//
// Hosts: "+" allows, "-" refuses, "c+" allows the client to control as well; then "*", an address, "10.1.*", a name
// or "*.example.org". Names are looked up at the time of the question, which can take seconds: the main loop uses
// AccessQuestions.h instead.
// Units: optionally a level, then "+" or "-", then "*", a unit's name or, if it contains a slash, its path; names may
// have wildcards. Links and ".." are resolved in the unit's path and in the pattern's, so they can't be used to get
// round a rule.
//
// Blanks around a pattern are ignored, and so are empty patterns. An unusable pattern never allows anything. If it
// was meant to refuse, it refuses everything that no later pattern allows.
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

// Both functions replace the list. It becomes null if there are no patterns, or with kMemErr.
[[nodiscard]] MgErr BuildAccessList(UHandle* list, OrNull<CPStrHandle> patterns);
[[nodiscard]] MgErr BuildKQAccessList(UHandle* list, OrNull<CPStrHandle> patterns);
// Return the unusable patterns of a list, as they are written in it.
std::vector<std::string> UnusableHostPatterns(OrNull<UHandle> list);
std::vector<std::string> UnusableUnitPatterns(OrNull<UHandle> list);

// How host names and addresses are looked up; tests replace it. An empty result means unknown.
struct HostNames {
    std::string (*nameOf)(uint32_t ip);
    std::vector<uint32_t> (*addressesOf)(const std::string& name);
};
extern HostNames gHostNames;

// Finds the entry that decides about an address in network byte order. Returns null if none matches. If `strict`, a
// refusing pattern that is unusable, or whose name can't be looked up, refuses every address.
const HostAccessEntry* FindAccessEntry(OrNull<UHandle> list, uint32_t ip, bool strict);
bool TcpAccessCheck(OrNull<UHandle> list, uint32_t ip, bool strict);  // if the address is this machine's, any of its addresses may be admitted
bool TcpAccessHasCRight(OrNull<UHandle> list, uint32_t ip, bool strict);
// Returns false if TcpAccessCheck and TcpAccessHasCRight need no name server for this address.
bool NeedsNames(OrNull<UHandle> list, uint32_t ip, bool strict);

// A file with several names (hard links) is refused if any of its names is. Looking for them means reading the
// folders below refusing patterns. If these hold more files than this, the search is given up so that other requests
// don't wait, and all files with several names are refused.
constexpr int32_t kMostNamesLookedAt = 2000;
inline constinit uint32_t gDefaultUnitAccessLevel = 0;  // for patterns without a level; set by the server of panels
// Finds the entry that decides about a unit. Returns null if none matches, or if there is no memory. The file may be
// null.
const UnitAccessEntry* FindKQAccessEntry(OrNull<UHandle> list, std::string_view name, OrNull<ConstPath> file);

// Hold it while replacing the patterns of a setting, because any thread may read them to build a list.
inline constinit Lock<"gAccessPatternsLock"> gAccessPatternsLock;
[[nodiscard]] MgErr BuildHostAccessList(UHandle* list);   // from the setting for development hosts
[[nodiscard]] MgErr BuildPanelAccessList(UHandle* list);  // from the setting of the web server
extern "C" int32_t JQSTcpAccessAllowed(const char* addressText);  // returns 1 if a panel client may watch
