// What is asked of the lists of I/O names, and the texts, requests and peers that the lists remember. Types, subtypes
// and devices are numbers of texts that everybody shares, so that filters compare numbers.
#pragma once
#include "core/Flags.h"
#include "core/threads/ThMutex.h"
#include "core/Types.h"
#include <string>
#include <string_view>
#include <vector>

// Held by everybody who uses a list, its records or the texts. Made on first use; throws when memory is short.
ThMutex TagRights();

constexpr int32_t kNoTagString = -1;
// The number of a text, whatever the case of its letters; the first 255 characters count. kNoTagString: an empty text, or no memory.
int32_t InternTagString(std::string_view textOrNone);
std::string GetTagString(int32_t indexOrNone);  // empty for a number that no text has
void DisposeTagStrings();

enum TagDisplayFilter : uint32_t {
    kFilterNothing = 0,
    kFilterTypeClass = 0x1,
    kFilterSubTypeClass = 0x2,
    kFilterDevice = 0x4,
    kShowAllTags = 0x8,  // available or not
    kTagCategories = 0xFFFFF000,
};
FLAGS(TagDisplayFilter)

struct CompatibilityTagInfo {
    int32_t tagType = 0;  // a TagTypeNumber
    int32_t typeClass = kNoTagString;  // this, subTypeClass and device: a number of InternTagString, or kNoTagString
    uint32_t displayFilter = 0;  // of TagDisplayFilter, added up
    int32_t subTypeClass = kNoTagString;
    int32_t device = kNoTagString;
    int32_t forceRefresh = 0;  // no part of what is asked

    bool operator==(const CompatibilityTagInfo& other) const
    {
        return tagType == other.tagType && typeClass == other.typeClass && displayFilter == other.displayFilter &&
               subTypeClass == other.subTypeClass && device == other.device;
    }
};

// The requests that were answered since a list changed. When memory is short, one is forgotten and answered again.
class TagInfoSet {
public:
    void Clear() { m_infos.clear(); }
    bool Contains(const CompatibilityTagInfo& info) const;
    bool AddIfAbsent(const CompatibilityTagInfo& info);  // false: it was there

private:
    std::vector<CompatibilityTagInfo> m_infos;
};

// Which peers hold the current copy of a list. One that is forgotten for lack of memory gets its copy again.
class TagPeerList {
public:
    bool NoteCurrent(ConstPStr address, int32_t port);  // true: its copy was old, or it had none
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
