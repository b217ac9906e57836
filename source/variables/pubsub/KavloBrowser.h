// Browsers of the network transport. An outside module creates them, so there are none without it.
#pragma once
#include "hyx/KavloURL.h"
#include "variables/Listing.h"
#include <utility>

namespace fq::variable {

// An item as the browser fills it. The texts and data belong to the holder of the item.
struct KavloBrowseItem {
    enum Field : uint32_t { kName = 0x1, kText24 = 0x10, kText56 = 0x1000, kTypeData = 0x4000 };  // fields with memory that must be freed
    enum Flags : uint16_t { kLeaf = 0x1 };
    enum Kind : uint16_t { kHost = 1 };
    enum Access : uint16_t { kReadable = 0x1, kWritable = 0x2 };

    uint32_t fields;  // flags of the fields that are filled
    char16_t* name;
    uint32_t unused8[3];
    uint16_t flags;
    uint16_t kind;
    void* text24;
    uint16_t unused28;
    uint16_t access;
    uint32_t unused32[6];
    void* text56;
    uint32_t unused60;
    uint32_t typeDataSize;
    void* typeData;
};
static_assert(sizeof(KavloBrowseItem) == 72);
void FreeBrowseItem(KavloBrowseItem* item);
constexpr bool IsShownKind(uint32_t kind) { return kind < 32 && (1u << kind & (1 << 1 | 1 << 2 | 1 << 4 | 1 << 5 | 1 << 7 | 1 << 11 | 1 << 12)); }

class OwnedBrowseItem : public KavloBrowseItem {
public:
    OwnedBrowseItem() : KavloBrowseItem{} {}
    OwnedBrowseItem(OwnedBrowseItem&& other) noexcept : KavloBrowseItem(std::exchange<KavloBrowseItem>(other, {})) {}
    ~OwnedBrowseItem() { FreeBrowseItem(this); }
    OwnedBrowseItem& operator=(OwnedBrowseItem&&) = delete;
};

// The module's own browser object. Its functions are called by their positions in the table.
class KavloBrowser {
public:
    virtual void unused0() = 0;
    virtual void unused1() = 0;
    virtual void release() = 0;
    // Moves to a location such as \\rig\line, or \\ for the root. Returns a negative code if that
    // fails.
    virtual int32_t browseTo(const char16_t* location) = 0;
    virtual int32_t getLocation(char16_t** location) = 0;                  // free the text with hyx::FreeArray
    // Reads the next item. fields is the sum of the AutoKavloBrowser::Fields that the caller wants.
    virtual int32_t nextItem(uint32_t fields, KavloBrowseItem* item) = 0;  // negative if there are no more items

protected:
    ~KavloBrowser() = default;
};

// A browser from a pool, positioned at a location. What the module has cached of a location is
// outdated after two seconds.
class AutoKavloBrowser {
public:
    enum Fields : uint32_t { kAllFields = 0x7FFF, kOfChildren = 0xC9, kOfHosts = 0x89 };  // which fields are requested of each item

    AutoKavloBrowser(const hyx::KavloURL& location, JQStatus& status);  // raises kNoPubSubLibraryErr or kBrowseFailedErr
    ~AutoKavloBrowser();                                                // returns the browser to the pool
    AutoKavloBrowser(const AutoKavloBrowser&) = delete;
    AutoKavloBrowser& operator=(const AutoKavloBrowser&) = delete;

    // Calls visitItem(item) for each item directly below the location, until the status fails. It
    // fails at the latest when the list has become too large.
    template <class Visit> void VisitItems(Fields fields, JQStatus& status, Visit visitItem)
    {
        while (!status.failed()) {
            OwnedBrowseItem item;
            if (!Next(fields, &item, status))
                return;
            visitItem(item);
        }
    }

private:
    AutoKavloBrowser() = default;
    bool Next(Fields fields, KavloBrowseItem* item, JQStatus& status);

    KavloBrowser* m_browser = nullptr;
    size_t m_locationLength = 0;
    ListedItems m_listed;
};

void UnloadBrowserLibrary();  // call only when no thread is browsing

}  // namespace fq::variable
