/*
 * Turns access patterns into lists of fixed-size entries and decides with them about host
 * addresses and units. Build replaces a list with one block that holds a count and then an entry
 * for each pattern; the lookups walk it from the end, so the last pattern that fits decides. Hosts
 * are first judged without name lookups, and names are asked for through gHostNames only if they
 * could change the outcome. Units are compared by name or by the real location of their file.
 * Returned entries point into the list, so the list has to outlive them.
 */
#include "net/AccessLists.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/AutoFile.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/UnixPath.h"
#include "hyx/Exception.h"
#include "hyx/Utf8.h"
#include "net/NCAddr.h"
#include "platform/TextConversion.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cctype>
#include <optional>
#include <span>
#include <string_view>

// The first byte is the length. The view points into the Pascal string, so it mustn't outlive it.
static std::string_view ViewOf(ConstPStr text) { return {reinterpret_cast<const char*>(text + 1), text[0]}; }

static std::string Lower(std::string_view text)
{
    std::string lower(text);
    // The parameter is an unsigned char because tolower is undefined for negative values, which a
    // plain char above 127 can have.
    std::ranges::transform(lower, lower.begin(), [](unsigned char c) { return tolower(c); });
    return lower;
}

// -- Patterns

static std::string WithoutBlanks(std::string_view text)
{
    std::string trimmed(text);
    TrimStdString(trimmed, kTrimBoth);
    return trimmed;
}

// Parses "10.1.2.3", or "10.1.*" for all addresses that begin so.
static bool ParseAddress(std::string_view text, HostAccessEntry* entry)
{
    // The first number ends up in the highest byte. For "10.1.*" the loop stops with count 2 and
    // ip 0x0A01; the shift by 16 makes that ip 0x0A010000 with the mask 0xFFFF0000. At least one
    // number has been read by then, so the shift is 24 at most.
    uint32_t ip = 0, count = 0;
    while (true) {
        uint32_t number = 0, digits = 0;
        // Stopping at 256 keeps the number from overflowing however many digits follow: it can't
        // exceed 2559, and anything above 255 is refused below.
        for (; !text.empty() && isdigit(text[0]) && number < 256; text.remove_prefix(1), digits++)
            number = number * 10 + (text[0] - '0');
        if (!digits || number > 255)
            return false;
        ip = ip << 8 | number;
        count++;
        // The star may follow a number directly, so "10.1*" means the same as "10.1.*" and doesn't
        // include 10.10.0.0.
        const bool isNetwork = text == ".*" || text == "*";
        if (isNetwork ? count < 4 : text.empty() && count == 4) {
            entry->mask = ~uint32_t(0) << (4 - count) * 8;
            entry->ip = ip << (4 - count) * 8;
            entry->kind = isNetwork ? kHostNetwork : kHostAddress;
            return true;
        }
        if (count == 4 || !text.starts_with('.'))
            return false;
        text.remove_prefix(1);
    }
}

static bool IsHostName(std::string_view text)
{
    // A letter, hyphen or underscore is required, so a domain such as "*.1.2" is unusable. It also
    // ensures that the text isn't empty when front() and back() are called.
    const bool hasLetter = std::ranges::any_of(text, [](unsigned char c) { return isalpha(c) || c == '-' || c == '_'; });
    const bool isClean = std::ranges::all_of(text, [](unsigned char c) { return isalnum(c) || c == '-' || c == '_' || c == '.'; });
    return hasLetter && isClean && text.front() != '.' && text.back() != '.' && text.find("..") == text.npos;
}

static bool ParseHost(std::string_view text, HostAccessEntry* entry)
{
    if (text == "*") {
        entry->kind = kAccessAll;
        return true;
    }
    // Text made up of digits, dots and stars is taken as an address and never looked up as a name,
    // so "10.1" is unusable instead of being a host.
    if (!text.starts_with('*') && text.find_first_not_of("0123456789.*") == text.npos)
        return ParseAddress(text, entry);
    // The kind is set before the name is checked. FillEntry overwrites it if this returns false.
    entry->kind = text.starts_with("*.") ? kHostDomain : kHostName;
    return IsHostName(text.starts_with("*.") ? text.substr(2) : text);
}

static void FillEntry(ConstPStr pattern, HostAccessEntry* entry)
{
    const std::string text = WithoutBlanks(ViewOf(pattern));
    // Without a sign the prefix is 0, and the pattern is unusable whatever follows.
    const size_t prefix = text.starts_with("c+") ? 2 : text.starts_with('+') || text.starts_with('-') ? 1 : 0;
    const std::string host = WithoutBlanks(text.substr(prefix));
    const bool isUsable = prefix && ParseHost(host, entry);
    if (!isUsable)
        entry->kind = kUnusableAccess;
    // Unusable patterns get these flags as well. Decides needs them to tell a broken "+" pattern,
    // which it passes over, from a broken "-" pattern, which refuses everyone if strict.
    if (prefix == 2)
        entry->kind |= kAccessAllowed | kAccessControls;
    else if (text.starts_with('+') || text.empty())  // an empty pattern refuses no address
        entry->kind |= kAccessAllowed;
    // A usable entry keeps just the host, which the lookups compare with. An unusable one keeps
    // the whole pattern, so that it can be reported as it was written.
    StdStringToPStr(isUsable ? host : text, entry->text);
}

static size_t PlaceOfSign(std::string_view text) { return std::min(text.find_first_not_of("0123456789"), text.size()); }

static void FillEntry(ConstPStr pattern, UnitAccessEntry* entry)
{
    const std::string text = WithoutBlanks(ViewOf(pattern));
    const size_t sign = PlaceOfSign(text);
    // The minimum keeps the start within the text, since substr throws if it lies beyond the end,
    // as it would for a pattern of digits alone.
    const std::string unit = WithoutBlanks(text.substr(std::min(sign + 1, text.size())));
    const bool hasSign = sign < text.size() && (text[sign] == '+' || text[sign] == '-');
    const bool isUsable = hasSign && !unit.empty() && text.find_first_of("\"<>|") == text.npos;
    // The limit keeps the level from wrapping round. It is cut to 429496728 before each step, so
    // the largest result is 4294967289, and "99999999999" ends there. The sum relies on Build
    // having cleared the entry to zero.
    for (char digit : std::string_view(text).substr(0, sign))
        entry->level = std::min<uint32_t>(entry->level, UINT32_MAX / 10 - 1) * 10 + (digit - '0');
    // The default is copied into the entry when the list is built, so a later change of it doesn't
    // affect existing lists.
    if (!sign)
        entry->level = gDefaultUnitAccessLevel;
    const AccessKind kind = unit == "*" ? kAccessAll : unit.find('/') != unit.npos ? kUnitPath : kUnitName;
    entry->kind = isUsable ? kind : kUnusableAccess;
    if (hasSign && text[sign] == '+')
        entry->kind |= kAccessAllowed;
    StdStringToPStr(isUsable ? unit : text, entry->text);
}

// The count comes first in the block and the entries follow it directly; Build allocates the same
// layout. A null list gives an empty span, so the searches find nothing in it.
template <class Entry> static std::span<Entry> EntriesOf(OrNull<UHandle> list)
{
    return list ? std::span(reinterpret_cast<Entry*>(*list + sizeof(uint32_t)), *reinterpret_cast<uint32_t*>(*list)) : std::span<Entry>();
}

template <class Entry> static MgErr Build(UHandle* list, OrNull<CPStrHandle> patterns)
{
    const uint32_t count = patterns ? (*patterns)->count : 0;
    // The old list goes first, so the handle is null if there are no patterns or no memory.
    DSDisposeHandleAndClear(list);
    if (!count)
        return kNoErr;
    *list = DSNewHClr(sizeof(uint32_t) + count * sizeof(Entry));
    if (!*list)
        return kMemErr;
    *reinterpret_cast<uint32_t*>(**list) = count;
    const MgErr err = CodeOf([&] {
        int32_t index = 0;
        for (Entry& entry : EntriesOf<Entry>(*list))
            FillEntry(CPStrIndex(patterns, index++), &entry);
    });
    // A list that is filled only in part could lack a refusing pattern, so it is disposed of as a
    // whole.
    if (err)
        DSDisposeHandleAndClear(list);
    return err;
}

MgErr BuildAccessList(UHandle* list, OrNull<CPStrHandle> patterns) { return Build<HostAccessEntry>(list, patterns); }
MgErr BuildKQAccessList(UHandle* list, OrNull<CPStrHandle> patterns) { return Build<UnitAccessEntry>(list, patterns); }

template <class Entry> static std::vector<std::string> Unusable(UHandle list)
{
    std::vector<std::string> patterns;
    // The mask removes the flags, which unusable entries may carry too. Empty patterns have the
    // length 0 and aren't reported.
    for (const Entry& entry : EntriesOf<Entry>(list))
        if ((entry.kind & kAccessKindMask) == kUnusableAccess && entry.text[0])
            patterns.emplace_back(ViewOf(entry.text));
    return patterns;
}

std::vector<std::string> UnusableHostPatterns(OrNull<UHandle> list) { return Unusable<HostAccessEntry>(list); }
std::vector<std::string> UnusableUnitPatterns(OrNull<UHandle> list) { return Unusable<UnitAccessEntry>(list); }

// -- Hosts

static std::string NameOf(uint32_t ip)
{
    uint8_t name[256] = {};
    const bool isKnown = !NCIPToStr2(ip, name, 0) && name[0] && !isdigit(name[1]);
    return isKnown ? std::string(ViewOf(name)) : "";
}

static std::vector<uint32_t> AddressesOf(const std::string& name)
{
    uint8_t text[256];
    AutoDSHandle<IPListHandle> list;
    StdStringToPStr(name, text);
    if (NCStrToIPArray(text, nullptr, list.Slot()))
        return {};
    const IPList& found = **list.Get();
    // The addresses are copied into the vector before the handle that holds them is disposed of.
    return {found.ips, found.ips + found.count};
}

constinit HostNames gHostNames = {NameOf, AddressesOf};

namespace {

// A peer that asks for access. Its name is looked up at most once.
class Peer {
public:
    explicit Peer(uint32_t ip) : m_ip(ip) {}

    // Returns nothing if the pattern can't be used.
    std::optional<bool> Fits(const HostAccessEntry& entry)
    {
        switch (entry.kind & kAccessKindMask) {
        case kAccessAll: return true;
        case kHostAddress:
        case kHostNetwork: return (m_ip & entry.mask) == entry.ip;
        case kHostName: return IsNamed(std::string(ViewOf(entry.text)));
        case kHostDomain: return IsInDomain(entry);
        default: return std::nullopt;
        }
    }

private:
    std::optional<bool> IsNamed(const std::string& name) const
    {
        const std::vector<uint32_t> addresses = gHostNames.addressesOf(name);
        // No addresses means that the lookup gave no answer, which differs from an answer without
        // the peer's address. Decides treats the two differently.
        if (addresses.empty())
            return std::nullopt;
        return std::ranges::find(addresses, m_ip) != addresses.end();
    }
    // Returns whether the peer's name is in the domain, or nothing if that isn't certain. The owner of an address can give it any name. So
    // a name that fits is enough to refuse the peer, but allows it only if the name leads back to the address.
    std::optional<bool> IsInDomain(const HostAccessEntry& entry)
    {
        // A failed lookup leaves an empty name, not an unset one, so it isn't repeated for the
        // next domain pattern.
        if (!m_name) {
            m_name = Lower(gHostNames.nameOf(m_ip));
            m_isTheirs = !m_name->empty() && IsNamed(*m_name).value_or(false);
        }
        // Leaving out the star keeps the dot: "*.example.org" becomes ".example.org", which fits
        // "a.example.org" but neither "example.org" nor "badexample.org".
        const std::string dotDomain = Lower(ViewOf(entry.text).substr(1));
        const bool fits = m_name->size() > dotDomain.size() && m_name->ends_with(dotDomain);
        if (m_isTheirs || (fits && !(entry.kind & kAccessAllowed)))
            return fits;
        return std::nullopt;
    }

    const uint32_t m_ip;
    std::optional<std::string> m_name;
    bool m_isTheirs = false;
};

}  // namespace

static bool IsByName(const HostAccessEntry& entry)
{
    const AccessKind kind = entry.kind & kAccessKindMask;
    return kind == kHostName || kind == kHostDomain;
}

static bool Decides(Peer& peer, const HostAccessEntry& entry, bool strict)
{
    const std::optional<bool> fits = peer.Fits(entry);
    // Without a certain answer, an entry that allows is passed over. One that refuses counts as a
    // match if strict, so with "+*" followed by "-*.example.org" a peer whose name can't be found
    // is refused.
    return fits ? *fits : strict && !(entry.kind & kAccessAllowed);
}

// Finds the entry for an address without looking up names, which can take long or fail. Returns nothing if an entry by name may decide
// otherwise.
static std::optional<const HostAccessEntry*> FindWithoutNames(UHandle list, uint32_t ip, bool strict)
{
    // No entry at all gives the same value as an entry that refuses, since neither grants a right.
    const auto says = [](const HostAccessEntry* entry) { return entry ? entry->kind & (kAccessAllowed | kAccessControls) : AccessKind(); };
    Peer peer(ip);
    const auto entries = EntriesOf<HostAccessEntry>(list);
    const auto found = std::find_if(entries.rbegin(), entries.rend(), [&](const auto& entry) { return !IsByName(entry) && Decides(peer, entry, strict); });
    const HostAccessEntry* const entry = found == entries.rend() ? nullptr : &*found;
    // Names matter only in patterns after the one found, and only if they would grant other
    // rights. In "+*.example.org", "-*" the last pattern settles it; in "-*", "+*.example.org" the
    // name is needed, so nothing is returned. A null entry inside the optional is a settled
    // answer: no right is granted.
    const bool isSettled = std::all_of(entries.rbegin(), found, [&](const auto& later) { return !IsByName(later) || says(&later) == says(entry); });
    return isSettled ? std::optional(entry) : std::nullopt;
}

const HostAccessEntry* FindAccessEntry(OrNull<UHandle> list, uint32_t ip, bool strict)
{
    if (const auto known = FindWithoutNames(list, ip, strict))
        return *known;
    Peer peer(ip);
    const auto entries = EntriesOf<HostAccessEntry>(list);
    // The search ends at the first entry that decides, counted from the end, so names in earlier
    // patterns aren't looked up.
    const auto found = std::find_if(entries.rbegin(), entries.rend(), [&](const auto& entry) { return Decides(peer, entry, strict); });
    return found == entries.rend() ? nullptr : &*found;
}

static bool Allows(OrNull<const HostAccessEntry*> entry) { return entry && entry->kind & kAccessAllowed; }

// Returns all addresses of this machine, or none if `ip` isn't one of them.
static std::vector<uint32_t> OwnAddressesWith(uint32_t ip)
{
    AutoDSHandle<IPListHandle> list;
    const uint8_t noName[] = {0};
    // This address is included even if the lookup below fails, so a connection from it is still
    // recognised as one from this machine.
    std::vector<uint32_t> own{kThisMachine};
    if (!NCStrToIPArray(noName, nullptr, list.Slot()))
        own.insert(own.end(), (**list.Get()).ips, (**list.Get()).ips + (**list.Get()).count);
    return std::ranges::count(own, ip) ? own : std::vector<uint32_t>();
}

bool TcpAccessCheck(OrNull<UHandle> list, uint32_t ip, bool strict)
{
    if (!list)
        return false;
    if (Allows(FindAccessEntry(list, ip, strict)))
        return true;
    // Reached only if the address itself isn't admitted, since listing the machine's addresses and
    // judging each of them costs more.
    return std::ranges::any_of(OwnAddressesWith(ip), [=](uint32_t own) { return Allows(FindAccessEntry(list, own, strict)); });
}

// Looks at the given address alone. Unlike in TcpAccessCheck, another address of this machine
// doesn't help.
bool TcpAccessHasCRight(OrNull<UHandle> list, uint32_t ip, bool strict)
{
    const HostAccessEntry* const entry = FindAccessEntry(list, ip, strict);
    return entry && entry->kind & kAccessControls;
}

bool NeedsNames(OrNull<UHandle> list, uint32_t ip, bool strict)
{
    // Follows the steps of TcpAccessCheck and has to change along with it: an address that is
    // settled and allowed needs nothing more, while a refused one leads to the machine's other
    // addresses, each of which must be settled as well.
    const auto known = FindWithoutNames(list, ip, strict);
    const bool mayHaveOthers = known && !Allows(*known);
    return !known || (mayHaveOthers && std::ranges::any_of(OwnAddressesWith(ip), [=](uint32_t own) { return !FindWithoutNames(list, own, strict); }));
}

static MgErr BuildListOfSetting(int32_t number, UHandle* list)
{
    // Held until the list is built, because BuildAccessList reads the setting's patterns in place.
    // The finished list has its own copies and needs no lock.
    const std::lock_guard hold(gAccessPatternsLock);
    const AccessSetting* const setting = GetAccessSetting(number);
    return setting ? BuildAccessList(list, setting->rules) : kArgErr;
}

MgErr BuildHostAccessList(UHandle* list) { return BuildListOfSetting(kHostAccessSetting, list); }
MgErr BuildPanelAccessList(UHandle* list) { return BuildListOfSetting(kPanelAccessSetting, list); }

int32_t JQSTcpAccessAllowed(const char* addressText)
{
    uint8_t text[256];
    uint32_t ip = 0;
    if (!addressText || !*addressText)
        return 0;
    StdStringToPStr(addressText, text);
    AutoDSHandle<UHandle> list;
    // The list is built anew for each call, so changes of the setting apply at once. An address
    // that can't be converted or a list that can't be built gives 0, and so does a setting without
    // patterns, whose list is null.
    return !NCStrToIPs(text, &ip) && !BuildPanelAccessList(list.Slot()) && TcpAccessCheck(list, ip, true);
}

// -- Units

// Returns the text with its characters in UTF-8 as they are in Windows-1252. All others remain as they are.
static std::string InWindows1252(std::string_view text)
{
    std::string converted;
    while (!text.empty()) {
        char16_t character = 0;
        // These values hold if decoding throws: one byte is then copied unchanged. So "é" as C3 A9
        // becomes E9, and a lone E9 stays E9, which makes both spellings equal.
        char byte = text[0];
        size_t size = 1;
        int32_t isLacking = 0;
        try {
            size = fq::hyx::DecodeUtf8(text.data(), text.data() + text.size(), &character);
            WideCharToMultiByte(0, 0, &character, 1, &byte, 1, nullptr, &isLacking);
        } catch (const fq::hyx::exception::InvalidSequence&) {
        }
        // A character that the code page lacks keeps its UTF-8 bytes, so it can't become equal to
        // another one through a substitute.
        converted += isLacking ? text.substr(0, size) : std::string_view(&byte, 1);
        text.remove_prefix(size);
    }
    return converted;
}

// Clients, files and settings can have a unit's name in UTF-8 or in Windows-1252.
static bool FitsPattern(std::string_view pattern, std::string_view text)
{
    const auto fits = [](std::string_view one, std::string_view other) {
        const auto bytes = [](std::string_view view) { return reinterpret_cast<const uint8_t*>(view.data()); };
        return FStrFitsPat(bytes(one), bytes(other), int32_t(one.size()), int32_t(other.size()));
    };
    // The texts are compared as they are first, and converted only if that fails.
    return fits(pattern, text) || fits(InWindows1252(pattern), InWindows1252(text));
}

// Returns the pattern with the real path of its folder, which may be behind a link.
static std::string LocatedPattern(std::string_view pattern)
{
    const size_t wildcard = pattern.find_first_of("*?");
    // Only the part before the first wildcard can be a real folder. With "/srv/link" leading to
    // "/data", "/srv/link/a*" becomes "/data/a*". Without a wildcard the whole pattern is located.
    const size_t folderEnd = wildcard == pattern.npos ? pattern.size() : pattern.rfind('/', wildcard);
    if (!pattern.starts_with('/') || !folderEnd)
        return std::string(pattern);
    std::string located = target::location(std::string(pattern.substr(0, folderEnd)).c_str());
    // The rest begins with a slash, so keeping this one would give "//a*", which no located path
    // fits.
    if (located == "/")
        located.clear();
    return located.append(pattern.substr(folderEnd));
}

// Both are compared because a file's id is unique only on its own disk.
static bool IsSameFile(const target::FileStatus& one, const target::FileStatus& other) { return one.id == other.id && one.disk == other.disk; }

// Returns whether one of the file's names may fit the pattern. A file with hard links has several, and the client may have used any of
// them. The search is limited, because others wait meanwhile.
static bool AnyNameMayFit(const std::string& pattern, const target::FileStatus& file)
{
    target::FileStatus found;
    const size_t wildcard = pattern.find_first_of("*?");
    // Without a wildcard the pattern names one file, so no folder has to be searched.
    if (wildcard == pattern.npos)
        return !target::stat(pattern.c_str(), &found) && IsSameFile(found, file);
    const auto depth = [](std::string_view path) { return std::ranges::count(path, '/'); };
    const bool isForAllBelow = pattern.find("**") != pattern.npos;
    // Shared by all folders of the search, not counted anew for each. After 2000 names the next
    // one ends it, and the result is then true, which refuses the unit.
    int32_t left = kMostNamesLookedAt;
    std::vector<std::string> folders = {pattern.substr(0, pattern.rfind('/', wildcard) + 1)};
    while (!folders.empty()) {
        const std::string folder = std::move(folders.back());
        folders.pop_back();
        const AutoFolder open(target::opendir(folder.c_str()));
        for (const char* name; open && !target::readdir(open, &name) && name;) {
            const std::string path = folder + name;
            if (!left--) {
                DBG_REPORT(kDPrintf, "A unit is refused, because its file has several names, and there are too many files to compare it with at " << pattern.c_str());
                return true;
            }
            // A symbolic link isn't another hard link of the file, and following links to folders
            // could lead the search round in circles.
            if (target::isLink(path.c_str()) || target::stat(path.c_str(), &found))
                continue;
            if (found.IsFolder() && (isForAllBelow || depth(path) < depth(pattern)))
                folders.push_back(path + "/");
            else if (IsSameFile(found, file) && FitsPattern(pattern, path))
                return true;
        }
    }
    return false;
}

namespace {

// Judges one unit against the entries of a list. It keeps views of the name and the file, not
// copies, so both must outlive it. The file is looked up when a path pattern first needs it, and
// the result serves all later ones.
class ServedUnit {
public:
    ServedUnit(std::string_view name, ConstPath file) : m_name(name), m_file(file) {}

    bool Fits(const UnitAccessEntry& entry)
    {
        switch (entry.kind & kAccessKindMask) {
        case kAccessAll: return true;
        case kUnitName: return FitsPattern(ViewOf(entry.text), m_name);
        case kUnitPath: return FIsAbsPath(m_file) && LiesAt(entry);
        // An unusable pattern that refuses units may mean any unit, so it refuses all.
        case kUnusableAccess: return Refuses(ViewOf(entry.text));
        default: return false;
        }
    }

private:
    static bool Refuses(std::string_view pattern)
    {
        // The stored text of an unusable pattern still has its level, which is skipped: "5-<x>"
        // refuses, whereas "-" alone, with no unit behind it, doesn't.
        const std::string_view units = pattern.substr(PlaceOfSign(pattern));
        return units.starts_with('-') && units.size() > 1;
    }

    // Returns whether the unit's file fits the pattern. If that can't be found out, entries that refuse fit, and others don't.
    bool LiesAt(const UnitAccessEntry& entry)
    {
        if (!m_location) {
            const UnixPath path(m_file);
            // An empty location marks a file that couldn't be located. It is kept like any other
            // result, so the attempt isn't repeated.
            m_location = path.Error() ? "" : target::location(path);
            m_hasMoreNames = !path.Stat(&m_status) && m_status.IsFile() && m_status.names > 1;
        }
        const bool isRefused = !(entry.kind & kAccessAllowed);
        if (m_location->empty())
            return isRefused;
        const std::string pattern = LocatedPattern(ViewOf(entry.text));
        // The folders are searched last, and only for a refusing pattern and a file with several
        // names, because that can mean reading thousands of names. An allowing pattern has to fit
        // the location itself.
        return FitsPattern(pattern, *m_location) || (isRefused && m_hasMoreNames && AnyNameMayFit(pattern, m_status));
    }

    const std::string_view m_name;
    const ConstPath m_file;
    std::optional<std::string> m_location;  // looked up with the next two members for the first pattern that needs them
    target::FileStatus m_status;
    bool m_hasMoreNames = false;
};

}  // namespace

const UnitAccessEntry* FindKQAccessEntry(OrNull<UHandle> list, std::string_view name, OrNull<ConstPath> file)
try {
    ServedUnit unit(name, file);
    const auto entries = EntriesOf<UnitAccessEntry>(list);
    const auto found = std::find_if(entries.rbegin(), entries.rend(), [&](const auto& entry) { return unit.Fits(entry); });
    return found == entries.rend() ? nullptr : &*found;
} catch (const std::bad_alloc&) {
    // Running out of memory looks like no match to the caller, so it can't lead to a unit being
    // allowed.
    return nullptr;
}
