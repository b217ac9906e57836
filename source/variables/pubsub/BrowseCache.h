// What there is on the network transport, and what each item is. Listings of folders are kept for two seconds. Any thread
// may ask; only those who want the same folder wait for each other.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "variables/JQStatus.h"
#include "variables/addresses/URL.h"
#include <string>

namespace fq::variable {

constexpr int32_t kBrowseFailedErr = int32_t(0x8ABC700A);  // no such item, or it can't be browsed

// An item as the browser module fills it. The module's texts and data belong to whoever has the item.
struct KavloBrowseItem {
    enum Field : uint32_t { kName = 0x1, kText24 = 0x10, kText56 = 0x1000, kTypeData = 0x4000 };  // those to be freed
    enum Flags : uint16_t { kLeaf = 0x1 };
    enum Kind : uint16_t { kHost = 1 };
    enum Access : uint16_t { kReadable = 0x1, kWritable = 0x2 };

    uint32_t fields;  // that are filled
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
constexpr bool IsShownKind(uint32_t kind) { return kind < 32 && (1u << kind & (1 << 1 | 1 << 2 | 1 << 4 | 1 << 5 | 1 << 7 | 1 << 11 | 1 << 12)); }
void FreeBrowseItem(KavloBrowseItem* item);

// The module's own: its functions are called by their places in the table.
class KavloBrowser {
public:
    virtual void unused0() = 0;
    virtual void unused1() = 0;
    virtual void release() = 0;
    virtual int32_t browseTo(const char16_t* location) = 0;          // negative: it failed
    virtual int32_t getLocation(char16_t** location) = 0;            // for hyx::FreeArray
    virtual int32_t nextItem(uint32_t fields, KavloBrowseItem* item) = 0;  // negative: there is none left

protected:
    ~KavloBrowser() = default;
};

// A browser that stands at a place, from a pool of one. What the module remembers of a place gets old after two seconds.
class AutoKavloBrowser {
public:
    explicit AutoKavloBrowser(const hyx::KavloURL& location);
    ~AutoKavloBrowser();  // back into the pool
    AutoKavloBrowser(const AutoKavloBrowser&) = delete;
    AutoKavloBrowser& operator=(const AutoKavloBrowser&) = delete;

    int32_t error() const { return m_error; }  // kNoPubSubLibraryErr, kBrowseFailedErr; then there is no browser
    KavloBrowser* operator->() const { return m_browser; }

private:
    KavloBrowser* m_browser = nullptr;
    int32_t m_error;
};

// Whether there is such an item. Outputs may be null. An item without type data has the status kNoValueYetErr if asked for
// its type, and is there all the same.
bool getBrowseAttributes(const WSQ_URL& address, uint32_t* flags, uint32_t* access, TDR* type, JQStatus& status);

void InitBrowseCache();    // by the publish-subscribe feature pack
void UninitBrowseCache();

}  // namespace fq::variable
