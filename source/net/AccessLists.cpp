#include "net/AccessLists.h"
#include "context/ContextImports.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "net/NCAddr.h"
#include <algorithm>
#include <charconv>
#include <cstring>
#include <span>
#include <string_view>

static std::string_view TextOf(ConstPStr text) { return {reinterpret_cast<const char*>(text + 1), text[0]}; }
static bool IsDigit(char c) { return '0' <= c && c <= '9'; }
static bool IsLetter(char c) { return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z'); }

static void Store(std::string_view text, uint8_t (&out)[256])
{
    out[0] = uint8_t(text.size());
    std::copy(text.begin(), text.end(), out + 1);
}

// -- Lists: a count, then the entries

template <class Entry> struct AccessList {
    int32_t count;
    Entry entries[1];
};

template <class Entry> static std::span<const Entry> EntriesOf(UHandle list)
{
    auto* const block = list ? reinterpret_cast<const AccessList<Entry>*>(*list) : nullptr;
    return block ? std::span<const Entry>(block->entries, size_t(block->count)) : std::span<const Entry>();
}

template <class Entry> static MgErr Build(UHandle* list, CPStrHandle patterns, bool (*parse)(ConstPStr, Entry*))
{
    DSDisposeHandleAndClear(list);
    if (!patterns)
        return kNoErr;
    const int32_t count = (*patterns)->count;
    *list = DSNewHClr(uint32_t(sizeof(int32_t) + size_t(count) * sizeof(Entry)));
    if (!*list)
        return kMemErr;
    auto* const block = reinterpret_cast<AccessList<Entry>*>(**list);
    block->count = count;
    for (int32_t i = 0; i < count; i++)
        (void)parse(CPStrIndex(patterns, i), &block->entries[i]);  // what is unusable is kept, and fits nobody
    return kNoErr;
}

MgErr BuildAccessList(UHandle* list, CPStrHandle patterns) { return Build<HostAccessEntry>(list, patterns, ParseAccessPattern); }
MgErr BuildKQAccessList(UHandle* list, CPStrHandle patterns) { return Build<KQAccessEntry>(list, patterns, ParseKQAccessPattern); }

// -- Hosts

// "10.1.2.3", or fewer numbers and a star.
static uint32_t ParseNumbers(std::string_view text, HostAccessEntry* entry)
{
    int32_t count = 0;
    for (; count < 4 && !text.empty() && text[0] != '*'; count++) {
        uint32_t number = 0;
        const auto [end, err] = std::from_chars(text.data(), text.data() + text.size(), number);
        if (err != std::errc() || number > 255)
            return HostAccessEntry::kUnusable;
        text.remove_prefix(size_t(end - text.data()));
        entry->address = entry->address << 8 | number;
        entry->mask = entry->mask << 8 | 0xFF;
        if (count < 3 && text.starts_with("."))
            text.remove_prefix(1);
        else if (count < 3 && !text.starts_with("*"))
            return HostAccessEntry::kUnusable;
    }
    if (count == 4 && text.empty())
        return HostAccessEntry::kAddress;
    if (count == 0 || count == 4 || text != "*")
        return HostAccessEntry::kUnusable;
    entry->address <<= 8 * (4 - count);
    entry->mask <<= 8 * (4 - count);
    return HostAccessEntry::kAddresses;
}

static bool IsHostName(std::string_view name)
{
    const auto isOther = [](char c) { return IsLetter(c) || c == '-' || c == '_'; };
    return !name.empty() && name.front() != '.' && name.back() != '.' && name.find("..") == name.npos && std::ranges::any_of(name, isOther) &&
           std::ranges::all_of(name, [=](char c) { return isOther(c) || IsDigit(c) || c == '.'; });
}

static uint32_t ParseHost(std::string_view text, HostAccessEntry* entry)
{
    if (text == "*")
        return HostAccessEntry::kEveryHost;
    if (!text.starts_with("*") && std::ranges::all_of(text, [](char c) { return IsDigit(c) || c == '.' || c == '*'; }))
        return ParseNumbers(text, entry);
    const bool isDomain = text.starts_with("*.");
    if (!IsHostName(isDomain ? text.substr(2) : text))
        return HostAccessEntry::kUnusable;
    return isDomain ? HostAccessEntry::kDomain : HostAccessEntry::kHostName;
}

bool ParseAccessPattern(ConstPStr pattern, HostAccessEntry* entry)
{
    static constexpr struct {
        std::string_view text;
        uint32_t flags;
    } kPrefixes[] = {{"+", kAccessAllowed}, {"-", 0}, {"c+", kAccessAllowed | kAccessMayControl}};
    *entry = HostAccessEntry();
    const std::string_view text = TextOf(pattern);
    for (const auto& prefix : kPrefixes)
        if (text.starts_with(prefix.text)) {
            const std::string_view host = text.substr(prefix.text.size());
            const uint32_t kind = ParseHost(host, entry);
            if (kind == HostAccessEntry::kUnusable)
                break;
            entry->flags = kind | prefix.flags;
            Store(host, entry->text);
            return true;
        }
    *entry = HostAccessEntry();
    entry->flags = HostAccessEntry::kUnusable;
    Store(text, entry->text);
    return false;
}

namespace {

enum class Fit { kNo, kYes, kUnknown };

class PeerHost {
public:
    explicit PeerHost(uint32_t ip) : m_ip(ip) {}

    Fit Fits(const HostAccessEntry& entry)
    {
        switch (entry.GetKind()) {
        case HostAccessEntry::kEveryHost: return Fit::kYes;
        case HostAccessEntry::kAddress: return entry.address == m_ip ? Fit::kYes : Fit::kNo;
        case HostAccessEntry::kAddresses: return (entry.address ^ m_ip) & entry.mask ? Fit::kNo : Fit::kYes;
        case HostAccessEntry::kHostName: return HasName(entry);
        case HostAccessEntry::kDomain: return IsInDomain(TextOf(entry.text).substr(1));
        default: return Fit::kUnknown;
        }
    }

private:
    Fit HasName(const HostAccessEntry& entry) const
    {
        uint32_t ip = 0;
        return NCStrToIPs(entry.text, &ip) ? Fit::kUnknown : ip == m_ip ? Fit::kYes : Fit::kNo;
    }

    Fit IsInDomain(std::string_view domain)
    {
        if (!m_asked) {
            m_asked = true;
            uint8_t name[256] = {};
            if (!NCIPToStr2(m_ip, name, 0) && name[0] && !IsDigit(char(name[1])))
                m_name = TextOf(name);
        }
        if (m_name.empty())
            return Fit::kUnknown;
        const bool isIn = m_name.size() > domain.size() && std::equal(domain.rbegin(), domain.rend(), m_name.rbegin(), [](char a, char b) {
                              return (IsLetter(a) ? a | 0x20 : a) == (IsLetter(b) ? b | 0x20 : b);
                          });
        return isIn ? Fit::kYes : Fit::kNo;
    }

    const uint32_t m_ip;
    bool m_asked = false;
    std::string m_name;  // empty: it has none
};

}  // namespace

static const HostAccessEntry* FindAccessEntry(UHandle list, uint32_t ip, bool strict)
{
    PeerHost peer(ip);
    const auto entries = EntriesOf<HostAccessEntry>(list);
    for (size_t i = entries.size(); i-- > 0;) {
        const Fit fit = peer.Fits(entries[i]);
        if (fit == Fit::kYes || (fit == Fit::kUnknown && strict && !(entries[i].flags & kAccessAllowed)))
            return &entries[i];
    }
    return nullptr;
}

static bool Allows(UHandle list, uint32_t ip, bool strict)
{
    const HostAccessEntry* const entry = FindAccessEntry(list, ip, strict);
    return entry && entry->flags & kAccessAllowed;
}

bool TcpAccessCheck(UHandle list, uint32_t ip, bool strict)
{
    constexpr uint32_t kLoopback = 0x7F000001;
    if (!list)
        return false;
    if (Allows(list, ip, strict))
        return true;
    uint32_t own = 0;
    if (NCStrToIPs(nullptr, &own) || (ip != kLoopback && ip != own))
        return false;
    return Allows(list, ip == own ? kLoopback : own, strict);
}

bool TcpAccessHasCRight(UHandle list, uint32_t ip, bool strict)
{
    const HostAccessEntry* const entry = FindAccessEntry(list, ip, strict);
    return entry && entry->flags & kAccessMayControl;
}

// -- Units

bool ParseKQAccessPattern(ConstPStr pattern, KQAccessEntry* entry)
{
    *entry = KQAccessEntry();
    const std::string_view text = TextOf(pattern);
    const size_t sign = std::min(text.find_first_not_of("0123456789"), text.size());
    entry->level = gDefaultKQAccessLevel;
    const bool hasLevel = sign > 0 && std::from_chars(text.data(), text.data() + sign, entry->level).ec == std::errc();
    const std::string_view name = text.substr(std::min(sign + 1, text.size()));
    const bool isSigned = sign < text.size() && (text[sign] == '+' || text[sign] == '-');
    if (!isSigned || name.empty() || text.find_first_of("\"<>|") != text.npos || (sign > 0 && !hasLevel)) {
        entry->flags = KQAccessEntry::kUnusable;
        Store(text, entry->text);
        return false;
    }
    entry->flags = name == "*" ? KQAccessEntry::kEveryKQ : name.find('/') != name.npos ? KQAccessEntry::kPath : KQAccessEntry::kName;
    if (text[sign] == '+')
        entry->flags |= kAccessAllowed;
    Store(name, entry->text);
    return true;
}

static const KQAccessEntry* FindKQAccessEntry(UHandle list, const std::string& name, ConstPath path)
{
    std::string pathText;
    if (path && path->IsValid())
        (void)path->ToStringCore(&pathText, PathRef::kStringUnix);
    const auto fits = [](const KQAccessEntry& entry, const std::string& text) {
        return FStrFitsPat(entry.text + 1, reinterpret_cast<const uint8_t*>(text.data()), entry.text[0], int32_t(text.size())) != 0;
    };
    const auto entries = EntriesOf<KQAccessEntry>(list);
    for (size_t i = entries.size(); i-- > 0;) {
        const KQAccessEntry& entry = entries[i];
        const uint32_t kind = entry.GetKind();
        if (kind == KQAccessEntry::kEveryKQ || (kind == KQAccessEntry::kName && fits(entry, name)) ||
            (kind == KQAccessEntry::kPath && fits(entry, pathText)))
            return &entry;
    }
    return nullptr;
}

bool KQAccessAllowed(UHandle list, const std::string& name, ConstPath path)
{
    const KQAccessEntry* const entry = FindKQAccessEntry(list, name, path);
    return entry && entry->flags & kAccessAllowed;
}

int32_t KQAccessLevel(UHandle list, const std::string& name, ConstPath path)
{
    const KQAccessEntry* const entry = FindKQAccessEntry(list, name, path);
    return entry ? entry->level : 0;
}

static constinit struct : IKQServerSecurity {
    void BuildAccessList(UHandle* list, CPStrHandle text) override { (void)::BuildAccessList(list, text); }  // without memory it refuses everybody
    void BuildKQAccessList(UHandle* list, CPStrHandle text) override { (void)::BuildKQAccessList(list, text); }
} gSecurity;

IKQServerSecurity* GetKQServerSecurity() { return &gSecurity; }
