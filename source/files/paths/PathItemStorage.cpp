/*
 * Hands out path elements from blocks of slots, and keeps the roots and the named paths. Free
 * slots of all blocks form one list through m_next, the field that also chains used items in the
 * hash table. Where locks are nested, the element lock comes first, then the storage lock, then
 * the base lock. Init must run before the first item is created; Uninit drops the names, caches
 * and roots, and then frees the blocks that have become empty.
 */
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathItem.h"
#include <algorithm>
#include <utility>

ThMutex PathItemStorage::mMutex;
ThMutex PathItemStorage::mBaseMutex;
PathItemElement* PathItemStorage::mStandard[5];
PathItemStorage* PathItemStorage::mHead;
PathItemElement* PathItemStorage::mFirstFree;
PathItemElement::Table* PathItemStorage::mItems;

using NamedPaths = std::map<std::string, PathItemElement*>;
// A non-null value holds a reference. A null value marks a name that was given up and can be
// registered again.
static NamedPaths* gNames;

// False once the table of roots has been read. Changing the table after that is an error.
static std::atomic<bool> gOkToSetStandardLocations = true;

MgErr PathItemStorage::Init()
{
    if (MgErr err = ThMutexCreate(&mMutex, "PathItemStorage::mMutex"))
        return err;
    const MgErr err = CodeOf([] {
        // The table outlives Uninit, so a second start must keep it: items still in use from
        // before are chained in it.
        if (!mItems)
            mItems = new PathItemElement::Table;
        gNames = new NamedPaths;
        return kNoErr;
    });
    if (err)
        return err;
    return ThMutexCreate(&mBaseMutex, "PathItemStorage::mBaseMutex");
}

bool PathItemStorage::AddBlock()
{
    auto* block = new (std::nothrow) PathItemStorage;
    if (!block)
        return false;
    ThMutexHolder storageLock(mMutex);
    {
        // The chain changes under the base lock, because IsInStorage walks it with that lock
        // alone.
        ThMutexHolder baseLock(mBaseMutex);
        block->m_next = mHead;
        mHead = block;
    }
    block->OfferFreeSlots();
    return true;
}

// Offers the free slots; the last one is used first.
void PathItemStorage::OfferFreeSlots()
{
    for (PathItemElement& slot : m_slots) {
        if (slot.m_inUse)
            continue;
        slot.m_next = mFirstFree;
        mFirstFree = &slot;
    }
}

void PathItemStorage::FreeSlot(PathItemElement* item)
{
    // Small buffers stay with the slot for its next item: a name capacity of 32 is kept, a larger
    // one is freed.
    constexpr size_t kKeptName = 32, kKeptChildren = 4;
    // Free the memory of a long name or a large folder, which the next item in this slot won't need.
    if (item->m_name.capacity() > kKeptName)
        std::string().swap(item->m_name);
    if (item->m_children.capacity() > kKeptChildren)
        decltype(item->m_children)().swap(item->m_children);
    item->m_depth = 0;
    item->m_inUse = false;
    item->m_next = mFirstFree;
    mFirstFree = item;
}

PathItemElement* PathItemStorage::CreateElement(std::string_view nameOrNone, uint32_t hash, OrNull<PathItemElement*> parent)
{
    if (!mFirstFree && !AddBlock())
        return nullptr;
    PathItemElement* item = mFirstFree;
    // Both steps that may need memory here come before the slot leaves the free list. If the
    // second one fails, the slot is still first in the list and the parent has no new child.
    try {
        item->m_name = nameOrNone;
        if (parent)
            parent->m_children.push_back(item);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    // Must be read before the item is added to the table, which uses m_next for its own chain.
    mFirstFree = item->m_next;
    item->m_hash = hash;
    item->m_parent = parent;
    item->m_root = parent ? parent->m_root : item;
    if (parent) {
        item->m_place = uint32_t(parent->m_children.size()) - 1;
        // The new child was put at the end, whatever its hash, so the row counts as unsorted and
        // must be verified again.
        parent->m_childrenSorted = parent->m_childrenVerified = false;
        RetainPathItem(parent);
        mItems->Add(item);
    }
    item->m_depth = parent ? parent->m_depth + 1 : 0;
    // This reference belongs to the caller. The table of items holds none, or no item would ever
    // be freed.
    item->m_count = 1;
    item->m_inUse = true;
    return item;
}

void PathItemStorage::SetStandard(PathRef::PathType pathType, OrNull<PathItemElement*> item)
{
    if (!gOkToSetStandardLocations.load(std::memory_order_relaxed))
        DBG_REPORT(kDWarnInternal,
                   "Possible threading issue, see documentation note for PathItemStorage::SetStandard!");
    // Retain before release: if the same item is set again, its count goes from 1 to 2 and back,
    // instead of dropping to 0.
    RetainPathItem(item);
    PathItemElement::Release(mStandard[pathType], kTakesLock);
    mStandard[pathType] = item;
}

MgErr GetStandardPathItem(PathItemElement** slotInOut, PathRef::PathType kind)
{
    if (!slotInOut || kind > PathRef::kNull)
        return kArgErr;
    gOkToSetStandardLocations.store(false, std::memory_order_relaxed);
    PathItemElement* root = PathItemStorage::mStandard[kind];
    RetainPathItem(root);
    PathItemElement::Release(*slotInOut, kTakesLock);
    *slotInOut = root;
    // The slot has been changed even when this fails: with a missing root it now holds null. For
    // kNotAPath null is the right result.
    return root || kind == PathRef::kNotAPath ? kNoErr : kNotFoundErr;
}

PathRef::PathType PathKindOfItem(OrNull<const PathItemElement*> item)
{
    if (!item)
        return PathRef::kNotAPath;
    // The position in the table is the kind. An item whose root is no longer in the table counts
    // as "not a path".
    const auto* root = std::ranges::find(PathItemStorage::mStandard, item->Root());
    return root == std::end(PathItemStorage::mStandard) ? PathRef::kNotAPath
                                                        : PathRef::PathType(root - PathItemStorage::mStandard);
}

void PathItemStorage::SetNamed(const char* name, OrNull<PathItemElement*> item)
{
    PathItemElement* replaced = nullptr;
    {
        ThMutexHolder lock(mMutex);
        auto entry = gNames->find(name);
        if (entry == gNames->end()) {
            if (!item)
                return;
            entry = gNames->emplace(name, nullptr).first;
        }
        RetainPathItem(item);
        // The entry itself stays in the map even for a null item, so Uninit can call this function
        // while it loops over the names.
        replaced = std::exchange(entry->second, item);
    }
    // Called without the storage lock, since the element lock must be taken first.
    PathItemElement::Release(replaced, kTakesLock);
}

bool PathItemStorage::RegisterNamed(const char* name, OrNull<PathItemElement*> item)
{
    ThMutexHolder lock(mMutex);
    const auto entry = gNames->find(name);
    if (entry != gNames->end() && entry->second)
        return false;
    // The storage lock is taken a second time in there. The old value is null at this point, so
    // nothing is released while the lock is held.
    SetNamed(name, item);
    return true;
}

bool PathItemStorage::IsInStorage(const void* pointer)
{
    ThMutexHolder lock(mBaseMutex);
    for (const PathItemStorage* block = mHead; block; block = block->m_next) {
        // Compares addresses without reading the item, so the pointer may be stale. A free slot
        // also counts as being in storage.
        if (pointer >= std::begin(block->m_slots) && pointer < std::end(block->m_slots))
            return true;
    }
    return false;
}

int32_t PathItemStorage::LiveItems() const
{
    return int32_t(std::ranges::count_if(m_slots, &PathItemElement::InUse));
}

uint32_t PathItemStorage::GarbageCollect(int32_t mode)
{
    ThMutexHolder elementLock(PathItemElement::mMutex);
    ThMutexHolder storageLock(mMutex);
    uint32_t reclaimed = 0;
    PathItemStorage** link = &mHead;
    while (mode != 0 && *link) {
        PathItemStorage* block = *link;
        if (block->LiveItems() > 0) {
            link = &block->m_next;
            continue;
        }
        {
            ThMutexHolder baseLock(mBaseMutex);
            *link = block->m_next;
        }
        delete block;
        // sizeof uses just the type, so it may follow the delete.
        reclaimed += sizeof(*block);
    }
    // The old list may run through slots of deleted blocks, so it is built anew from the blocks
    // that remain.
    mFirstFree = nullptr;
    for (PathItemStorage* block = mHead; block; block = block->m_next)
        block->OfferFreeSlots();
    DBG_REPORT(kDPrintf, "Path Garbage Collect: " << reclaimed << " bytes reclaimed");
    return reclaimed;
}

void PathItemStorage::ReportLiveItems() const
{
    for (const PathItemElement& item : m_slots) {
        if (!item.m_inUse)
            continue;
        DBG_REPORT(kDTrace, "element= " << static_cast<const void*>(&item));
        DBG_REPORT(kDTrace, "name= " << item.m_name.c_str());
        DBG_REPORT(kDTrace, "parent= " << static_cast<const void*>(item.m_parent));
    }
    DBG_REPORT(kDWarnInternal, "Killing a storage buffer with " << LiveItems() << " live object(s)");
}

MgErr PathItemStorage::Uninit()
{
    if (gNames)  // null if the start has failed early
        for (const auto& entry : *gNames)
            SetNamed(entry.first.c_str(), nullptr);
    // Purge all caches before releasing the first root, since a cached path may lie below any of them.
    for (PathItemElement* root : mStandard) {
        ThMutexHolder lock(PathItemElement::mMutex);
        if (root)
            PathItemElement::PurgeCache(root, kPurgeSubtree);
    }
    for (uint32_t kind = 0; kind < std::size(mStandard); ++kind) {
        gOkToSetStandardLocations = true;
        // One reference belongs to the table of roots. A higher count means that children or paths
        // still refer to this root.
        if (mStandard[kind] && mStandard[kind]->RetainCount() > 1)
            DBG_REPORT(kDTrace, "Possible path leak, unable to purge elements of base #" << kind);
        SetStandard(PathRef::PathType(kind), nullptr);
    }
    GarbageCollect(2);
    // Items in use stay in memory, because their paths are released later.
    for (const PathItemStorage* block = mHead; block; block = block->m_next)
        block->ReportLiveItems();
    delete std::exchange(gNames, nullptr);
    ThMutexDestroy(std::exchange(mMutex, nullptr));
    ThMutexDestroy(std::exchange(mBaseMutex, nullptr));
    return kNoErr;
}
