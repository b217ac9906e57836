#include "files/paths/PathItem.h"
#include "text/strings/CString.h"
#include "text/times/TimeManager.h"
#include <utility>

const char PathRef::CachedItem::MclassName[] = "CachedItem";
const char CachedBool::MclassName[] = "CachedBool";
const char CachedPath::MclassName[] = "CachedPath";

PathRef::CachedItem::CachedItem(uint32_t lifetimeMs, bool keep)
    : m_since(MilliSecs()), m_lifetime(lifetimeMs), m_dropOnInvalidate(!keep)
{
}

bool PathRef::CachedItem::IsA(const char* className) const { return StrEqual(className, MclassName); }
bool PathRef::CachedItem::Expired() const { return MilliSecs() - m_since >= m_lifetime; }
void PathRef::CachedItem::Reset(uint32_t lifetimeMs)
{
    m_since = MilliSecs();
    m_lifetime = lifetimeMs;
}
int32_t PathRef::CachedItem::Rotten() const
{
    const uint32_t age = MilliSecs() - m_since;
    return int32_t(std::min(age - std::min(age, m_lifetime), uint32_t(INT32_MAX)));
}

bool CachedBool::IsA(const char* className) const
{
    return StrEqual(className, MclassName) || CachedItem::IsA(className);
}

void CachedBool::ResetBool(uint32_t lifetimeMs, bool value)
{
    Reset(lifetimeMs);
    m_value = value;
}

bool CachedPath::IsA(const char* className) const
{
    return StrEqual(className, MclassName) || CachedItem::IsA(className);
}

void CachedPath::ResetPath(uint32_t lifetimeMs, const PathRef& path)
{
    Reset(lifetimeMs);
    m_path = path;
}

// The cache destroys accepted entries while it holds the element lock.
CachedPath::~CachedPath()
{
    if (m_accepted)
        m_path.SetItem(nullptr, kLockIsHeld);
}

PathRef::CachedItem* PathItemElement::FindCache(OrNull<PathItemElement*> item, const char* key, const char* className,
                                                PathCacheScope scope, OrNull<PathItemElement**> holder)
{
    const auto next = [top = item, scope](PathItemElement* at) {
        return scope == kCacheParentsToo    ? at->m_parent
               : scope == kCacheChildrenToo ? at->NextInSubtree(top)
                                            : nullptr;
    };
    for (; item; item = next(item)) {
        if (!item->m_cache)
            continue;
        const auto entry = item->m_cache->find(key);
        if (entry == item->m_cache->end())
            continue;
        if (holder)
            *holder = item;
        return entry->second->Expired() || !entry->second->IsA(className) ? nullptr : entry->second.get();
    }
    return nullptr;
}

MgErr PathItemElement::SetCache(PathItemElement* item, const char* key, OrNull<PathRef::CachedItem*> entryGivenAway)
{
    ThMutexHolder lock(mMutex);
    if (!entryGivenAway) {
        if (item->m_cache)
            item->m_cache->erase(key);
        return kNoErr;
    }
    try {
        if (!item->m_cache)
            item->m_cache = std::make_unique<PathItemCache>();
        (*item->m_cache)[key].reset(entryGivenAway);
    } catch (const std::bad_alloc&) {
        return kMemErr;
    }
    entryGivenAway->Accepted();
    return kNoErr;
}

static bool IsPurged(const PathRef::CachedItem& entry, PathPurgeMode mode)
{
    return mode == kPurgeAll || (mode == kPurgeInvalid && entry.Invalidate()) || entry.Expired();
}

// Cache entries may hold the last reference to other items, and then free them when they are deleted.
int32_t PathItemElement::PurgeCache(PathItemElement* item, PathPurgeMode mode)
{
    if (mode == kPurgeSubtree)
        return PurgeSubtree(item);
    if (!item->m_cache)
        return 0;
    if (item->RetainCount() == 0)
        mode = kPurgeAll;
    size_t freed = 0;
    for (auto entry = item->m_cache->begin(); entry != item->m_cache->end();) {
        if (IsPurged(*entry->second, mode)) {
            freed += entry->second->Size() + sizeof(*entry);
            entry = item->m_cache->erase(entry);
        } else {
            ++entry;
        }
    }
    if (item->m_cache->empty()) {
        item->m_cache.reset();
        freed += sizeof(PathItemCache);
    }
    return int32_t(freed);
}

int32_t PathItemElement::PurgeSubtree(PathItemElement* top)
{
    int32_t freed = 0;
    RetainPathItem(top);
    for (PathItemElement* item = top; item;) {
        freed += PurgeCache(item, kPurgeAll);
        // Hold a reference to the next item: an item that was kept alive only by this cache is freed here.
        PathItemElement* next = item->NextInSubtree(top);
        RetainPathItem(next);
        Release(item, kLockIsHeld);
        item = next;
    }
    return freed;
}

PathRef::CachedItem* PathRef::FindCache(const char* key, const char* className, PathCacheScope scope,
                                        OrNull<PathItemElement**> holder) const
{
    return PathItemElement::FindCache(m_pathElement, key, className, scope, holder);
}

MgErr PathRef::SetCache(const char* key, OrNull<CachedItem*> entryGivenAway) const
{
    return m_pathElement ? PathItemElement::SetCache(m_pathElement, key, entryGivenAway) : kArgErr;
}

int32_t PathRef::PurgeCache() const
{
    if (!m_pathElement)
        return 0;
    ThMutexHolder lock(PathItemElement::mMutex);
    return PathItemElement::PurgeCache(m_pathElement, kPurgeInvalid);
}

ThMutex* PathRef::ElementMutex() { return &PathItemElement::mMutex; }

// Calls `read` on the entry under the element lock. Debug mode makes a path text of every change; that is
// done after the lock is released.
template <class Entry, class Read>
static bool ReadCached(const PathRef& path, const char* key, PathCacheScope scope, OrNull<PathRef*> holder, Read read)
{
    PathItemElement* holderItem = nullptr;
    Entry* entry;
    {
        ThMutexHolder lock(PathItemElement::mMutex);
        entry = static_cast<Entry*>(path.FindCache(key, Entry::MclassName, scope, &holderItem));
        if (entry)
            read(*entry);
        if (!entry || !holder)
            holderItem = nullptr;
        RetainPathItem(holderItem);
    }
    if (holder)
        holder->AdoptItem(holderItem);
    return entry;
}

bool PathRef::GetCachedBool(const PathRef& path, const char* key, OrNull<bool*> found, PathCacheScope scope, OrNull<PathRef*> holder)
{
    bool value = false;
    const bool there = ReadCached<CachedBool>(path, key, scope, holder,
                                              [&](const CachedBool& entry) { value = entry.Value(); });
    if (found)
        *found = there;
    return value;
}

PathRef PathRef::GetCachedPath(const PathRef& path, const char* key, OrNull<bool*> found, PathCacheScope scope, OrNull<PathRef*> holder)
{
    PathItemElement* item = nullptr;
    const bool there = ReadCached<CachedPath>(path, key, scope, holder, [&](const CachedPath& entry) {
        item = entry.Path().Item();
        RetainPathItem(item);
    });
    if (found)
        *found = there;
    PathRef value;
    value.AdoptItem(item);
    return value;
}
