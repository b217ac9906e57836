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

namespace {

using Folder = std::map<hyx::WString, OwnedBrowseItem>;  // names differ in more than their case

// Who comes first browses, and the others wait for what he finds.
struct Listing {
    std::shared_ptr<const Folder> folder;  // null: the code says why
    int32_t code = kNoErr;
};
struct CacheEntry {
    std::shared_future<Listing> underWay;
    std::shared_ptr<const Folder> folder;  // null: it is being listed
    uint32_t fillTime = 0;

    bool IsOld() const { return folder && MilliSecs() - fillTime > kMaxAge; }
    static constexpr uint32_t kMaxAge = 2000;
};

}  // namespace

// The lock guards the map. Nobody browses under it.
static constinit ThMutex gCacheMutex = nullptr;
static std::map<hyx::String, CacheEntry> gCache;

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

static std::shared_ptr<const Folder> FindFolder(const hyx::String& key)
{
    const ThMutexHolder hold(gCacheMutex);
    const auto entry = gCache.find(key);
    return entry == gCache.end() || entry->second.IsOld() ? nullptr : entry->second.folder;
}

static void DropOldFolders()
{
    std::erase_if(gCache, [](const auto& entry) {
        const bool isOld = entry.second.IsOld();
        if (isOld)
            DBG_REPORT(kDPrintf, "Removing item from Shared Variable dynamic API browse cache: " << entry.first.c_str());
        return isOld;
    });
}

static Listing Browse(const WSQ_URL& address)
{
    Listing listing;
    JQStatus status;
    const MgErr thrown = CodeOf([&] {
        const auto folder = std::make_shared<Folder>();
        AutoKavloBrowser browser(address.kavloURL(true), status);
        browser.VisitItems(AutoKavloBrowser::kAllFields, status, [&](OwnedBrowseItem& item) {
            if (IsShownKind(item.kind))
                folder->try_emplace(hyx::WString(item.name), std::move(item));
        });
        listing.folder = folder;
    });
    listing.code = thrown ? int32_t(thrown) : status.code();
    if (listing.code)
        listing.folder = nullptr;
    return listing;
}

// A folder that couldn't be listed is looked at anew by the next who asks.
static void EnterFolder(const hyx::String& key, const Listing& listing, uint32_t fillTime)
{
    const ThMutexHolder hold(gCacheMutex);
    if (listing.code)
        gCache.erase(key);
    else
        gCache[key] = {{}, listing.folder, fillTime};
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
    const uint32_t fillTime = MilliSecs();
    const Listing listing = Browse(static_cast<const WSQ_URL&>(*place.folder));
    EnterFolder(place.folderKey, listing, fillTime);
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

bool getBrowseAttributes(const BrowsePlace& place, uint32_t* flags, uint32_t* access, TDR* type, JQStatus& status)
{
    if (status.failed())
        return false;
    if (!place.folder) {
        DBG_REPORT(kDWarnInternal, "getBrowseAttributes does not yet support root containers");
        status.raise(kArgErr);
        return false;
    }
    std::shared_ptr<const Folder> folder = FindFolder(place.folderKey);
    if (!folder) {
        const Listing listing = ListFolder(place);
        status.merge(listing.code, true);
        folder = listing.folder;
    }
    if (!folder)
        return false;
    const auto found = folder->find(place.name);
    if (found == folder->end()) {
        status.raise(kBrowseFailedErr);
        return false;
    }
    if (flags)
        *flags = found->second.flags;
    if (access)
        *access = found->second.access;
    if (type)
        *type = TypeOfItem(found->second, status);
    return true;
}

}  // namespace fq::variable
