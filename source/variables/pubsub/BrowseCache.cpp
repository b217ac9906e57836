#include "variables/pubsub/BrowseCache.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDVoid.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/pubsub/KavloBrowser.h"
#include <future>
#include <map>

namespace fq::variable {

struct BrowsedItem : OwnedBrowseItem {
    BrowsedItem(OwnedBrowseItem&& item, uint32_t time) : OwnedBrowseItem(std::move(item)), listedAt(time) {}
    uint32_t listedAt;
};

namespace {

constexpr uint32_t kMaxAge = 2000;

using Folder = std::map<hyx::WString, BrowsedItem>;  // the names are compared without regard to case

// The result of listing a folder. The first thread that asks lists it, and the others wait for the result.
struct Listing {
    std::shared_ptr<const Folder> folder;  // null if listing failed; then code says why
    int32_t code = kNoErr;
    uint32_t fillTime = 0;
};
struct CacheEntry {
    std::shared_future<Listing> underWay;
    std::shared_ptr<const Folder> folder;  // null while the folder is being listed
    uint32_t fillTime = 0;
};

}  // namespace

// Guards gCache. No thread may browse while it holds this lock.
static constinit ThMutex gCacheMutex = nullptr;
// Never deleted, because a process that ends without stopping the engine clears it after all static objects.
static auto& gCache = *new std::map<hyx::String, CacheEntry>;

void InitBrowseCache()
{
    static constinit bool wasCalled = false;
    if (std::exchange(wasCalled, true))
        DBG_REPORT(kDWarn, "SortedBrowserCache::Init() called twice.");
    if (ThMutexCreate(&gCacheMutex, "WSQ Feature Pack Sorted Browser Cache mutex"))
        DBG_REPORT(kDWarn, "Failed to create mutex for SortedBrowserCache");
}

void UninitBrowseCache()
{
    gCache.clear();
    ThMutexDestroy(gCacheMutex);
    gCacheMutex = nullptr;
}

// -- Folders

BrowsePlace::BrowsePlace(const URL& address)
    : folder(address.parent()), folderKey(folder ? folder->normalizedURLStr(false).c_str() : ""), name(address.lastSegment())
{
}

static void DropOldFolders()
{
    const uint32_t now = MilliSecs();
    std::erase_if(gCache, [=](const auto& entry) {
        const bool isOld = entry.second.folder && now - entry.second.fillTime > kMaxAge;
        if (isOld)
            DBG_REPORT(kDPrintf, "Removing item from Shared Variable dynamic API browse cache: " << entry.first.c_str());
        return isOld;
    });
}

// Lists the folder. Its age counts from the end of the listing, which may take longer than kMaxAge.
static Listing Browse(const WSQ_URL& address)
{
    Listing listing;
    JQStatus status;
    const MgErr thrown = CodeOf([&] {
        const auto folder = std::make_shared<Folder>();
        AutoKavloBrowser browser(address.kavloURL(true), status);
        browser.VisitItems(AutoKavloBrowser::kAllFields, status, [&](OwnedBrowseItem& item) {
            if (IsShownKind(item.kind))
                folder->try_emplace(hyx::WString(item.name), std::move(item), MilliSecs());
        });
        listing.fillTime = MilliSecs();
        listing.folder = folder;
    });
    listing.code = thrown ? int32_t(thrown) : status.code();
    if (listing.code)
        listing.folder = nullptr;
    return listing;
}

// Stores the listing. A folder that couldn't be listed is removed, so that the next thread that asks tries again.
static void EnterFolder(const hyx::String& key, const Listing& listing)
{
    const ThMutexHolder hold(gCacheMutex);
    if (listing.code)
        gCache.erase(key);
    else
        gCache[key] = {{}, listing.folder, listing.fillTime};
}

static Listing ListFolder(const BrowsePlace& place)
{
    std::promise<Listing> promise;
    std::shared_future<Listing> underWay;
    {
        const ThMutexHolder hold(gCacheMutex);
        DropOldFolders();
        const auto [entry, isFirst] = gCache.try_emplace(place.folderKey);
        if (entry->second.folder)
            return {entry->second.folder};
        if (isFirst)
            entry->second.underWay = promise.get_future().share();
        else
            underWay = entry->second.underWay;
    }
    if (underWay.valid())
        return underWay.get();
    const Listing listing = Browse(static_cast<const WSQ_URL&>(*place.folder));
    EnterFolder(place.folderKey, listing);
    promise.set_value(listing);
    return listing;
}

// -- Items

static TDR TypeOfItem(const KavloBrowseItem& item, JQStatus& status)
{
    if (!(item.fields & KavloBrowseItem::kTypeData) || !item.typeData || !item.typeDataSize) {
        status.raise(kNoValueYetErr);
        return GetVoidTD();
    }
    const PubSubEntries* const module = GetPubSubLibrary();
    const AutoRelease<JqVariant> value(new JqVariant);
    if (!module || !module->serializedDataToVariant)
        status.raise(kNoPubSubLibraryErr);
    else
        status.merge(CallModule([&] { return module->serializedDataToVariant(item.typeData, item.typeDataSize, value); }, int32_t(kFailureErr)), true);
    JqVariant* nested = nullptr;
    return JqVariantGetDataPtrAsJqVariant(value, &nested) ? value->GetType() : *JqVariantGetType(nested);
}

// Returns null if the status has failed.
static std::shared_ptr<const BrowsedItem> FindItem(const BrowsePlace& place, JQStatus& status)
{
    if (!place.folder) {
        DBG_REPORT(kDWarnInternal, "getBrowseAttributes does not yet support root containers");
        status.raise(kArgErr);
        return nullptr;
    }
    const Listing listing = ListFolder(place);
    status.merge(listing.code, true);
    if (!listing.folder)
        return nullptr;
    const auto found = listing.folder->find(place.name);
    if (found != listing.folder->end())
        return {listing.folder, &found->second};
    status.raise(kBrowseFailedErr);
    return nullptr;
}

bool getBrowseAttributes(const BrowsePlace& place, OrNull<uint32_t*> flags, OrNull<uint32_t*> access, OrNull<TDR*> type, JQStatus& status)
{
    if (status.failed())
        return false;
    std::shared_ptr<const BrowsedItem> item = place.found;
    if (!item || MilliSecs() - item->listedAt > kMaxAge)
        place.found = item = FindItem(place, status);
    if (!item)
        return false;
    if (flags)
        *flags = item->flags;
    if (access)
        *access = item->access;
    if (type)
        *type = TypeOfItem(*item, status);
    return true;
}

}  // namespace fq::variable
