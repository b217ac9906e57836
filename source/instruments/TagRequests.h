// Requests for I/O names, and what the lists of names remember: texts, requests and peers. Types, subtypes and devices are stored as
// numbers of shared texts, so that filters only compare numbers.
#pragma once
#include "core/Flags.h"
#include "core/threads/ThMutex.h"
#include "core/Types.h"
#include <string>
#include <string_view>
#include <vector>

// Hold it while using a list, its records or the texts. The first call makes it, and throws if memory is short.
ThMutex TagRights();

constexpr int32_t kNoTagString = -1;
// Returns the number of a text. Case doesn't matter, and only the first 255 characters count. Returns kNoTagString for an empty text,
// or if there is no memory.
int32_t InternTagString(std::string_view textOrNone);
std::string GetTagString(int32_t indexOrNone);  // empty if no text has that number
void DisposeTagStrings();

enum TagDisplayFilter : uint32_t {
    kFilterNothing = 0,
    kFilterTypeClass = 0x1,
    kFilterSubTypeClass = 0x2,
    kFilterDevice = 0x4,
    kShowAllTags = 0x8,  // also unavailable ones
    kTagCategories = 0xFFFFF000,
};
FLAGS(TagDisplayFilter)

struct CompatibilityTagInfo {
    int32_t tagType = 0;  // as in TDTagBaseImp
    int32_t typeClass = kNoTagString;  // typeClass, subTypeClass and device: from InternTagString, or kNoTagString
    uint32_t displayFilter = 0;  // TagDisplayFilter bits
    int32_t subTypeClass = kNoTagString;
    int32_t device = kNoTagString;
    int32_t forceRefresh = 0;  // isn't compared: not part of the question

    bool operator==(const CompatibilityTagInfo& other) const
    {
        return tagType == other.tagType && typeClass == other.typeClass && displayFilter == other.displayFilter &&
               subTypeClass == other.subTypeClass && device == other.device;
    }
};

// The requests that have been answered since a list changed. When memory is short a request may be missing, and is then answered again.
class TagInfoSet {
public:
    void Clear() { m_infos.clear(); }
    bool Contains(const CompatibilityTagInfo& info) const;
    bool AddIfAbsent(const CompatibilityTagInfo& info);  // false if it was there already

private:
    std::vector<CompatibilityTagInfo> m_infos;
};

// The peers that have the current copy of a list. When memory is short a peer may be missing, and then gets another copy.
class TagPeerList {
public:
    bool NoteCurrent(ConstPStr address, int32_t port);  // returns true if its copy was out of date, or it had none
    void MarkStale(ConstPStr address, int32_t portOrNone);
    void MarkAllStale() { m_current.clear(); }

private:
    struct Peer {
        std::string address;
        int32_t port;
        bool operator==(const Peer&) const = default;
    };
    std::vector<Peer> m_current;
};
