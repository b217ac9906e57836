// Interned path elements. Under one parent a name has one item, so the same names always lead to the same
// item, and a path is known by its last one. Every item holds a reference on its parent.
#pragma once
#include "core/lists/HashChains.h"
#include "files/paths/PathCache.h"
#include "files/paths/PathFunctions.h"
#include "platform/OutsideApi.h"
#include <atomic>
#include <map>
#include <vector>

using PathFourCC = QuadChar;  // 'abs ', 'rel ', 'unc ' or '!pth'; others are refused

using PathItemCache = std::map<std::string, std::unique_ptr<PathRef::CachedItem>>;

class PathItemElement {
public:
    PathItemElement() = default;
    ~PathItemElement();
    PathItemElement(const PathItemElement&) = delete;
    PathItemElement& operator=(const PathItemElement&) = delete;

    // The lock is the element lock.
    // A new reference on the child; null when memory is exhausted.
    static PathItemElement* FindOrCreateChild(PathItemElement* parent, std::string_view nameOrUpDir, LockUse lock);
    // hash: TextHash of an item's name, with regard to case. 0 for a root.
    static PathItemElement* FindChild(const PathItemElement* parent, std::string_view nameOrUpDir, uint32_t hash);  // without one; with the lock
    // Drops a reference. Only the last one needs the lock: whoever finds an item through its parent holds it.
    static void Release(OrNull<PathItemElement*> item, LockUse lock)
    {
        if (item && !item->DropSharedReference())
            item->DropLastReference(lock);
    }
    static bool SanityCheck(const PathItemElement* item);  // of the ancestors too; reports what is wrong

    // Caches. FindCache and PurgeCache need the element lock.
    static PathRef::CachedItem* FindCache(OrNull<PathItemElement*> item, const char* key, const char* className,
                                          PathCacheScope scope, OrNull<PathItemElement**> holder);
    // The cache owns the entry from now on; null removes the key. On kMemErr it stays the caller's.
    static MgErr SetCache(PathItemElement* item, const char* key, OrNull<PathRef::CachedItem*> entryGivenAway);
    static int32_t PurgeCache(PathItemElement* item, PathPurgeMode mode);  // gives the bytes freed

    // These never change while somebody holds the item.
    const std::string& Name() const { return m_name; }
    PathItemElement* Parent() const { return m_parent; }
    const PathItemElement* Root() const { return m_root; }
    int32_t Depth() const { return m_depth; }  // 0 for a root
    bool InUse() const { return m_inUse; }

    int32_t RetainCount() const { return m_count.load(std::memory_order_relaxed); }

    static ThMutex mMutex;  // the element lock: links, the way of a count to zero, caches, free slots

private:
    friend class PathItemStorage;
    friend void RetainPathItem(OrNull<PathItemElement*> item);

    // All items below roots, by parent and name: a folder may have thousands, and each is soon found, added and removed.
    struct TableLink {
        static PathItemElement*& Next(PathItemElement* item) { return item->m_next; }
        static uint32_t Hash(const PathItemElement* item) { return HashBelow(item->m_parent, item->m_hash); }
    };
    using Table = HashChains<PathItemElement, TableLink>;
    static uint32_t HashBelow(const PathItemElement* parent, uint32_t hash)
    {
        hash = (hash + uint32_t(reinterpret_cast<uintptr_t>(parent))) * 0x9E3779B1;
        return hash ^ hash >> 15;
    }

    bool DropSharedReference()
    {
        int32_t seen = RetainCount();
        while (seen > 1) {
            if (m_count.compare_exchange_weak(seen, seen - 1, std::memory_order_release, std::memory_order_relaxed))
                return true;
        }
        return false;
    }
    void DropLastReference(LockUse lock);
    PathItemElement* Detach();
    void RemoveChild(const PathItemElement* child);
    void SortChildren();
    static int32_t PurgeSubtree(PathItemElement* top);
    PathItemElement* NextInSubtree(const PathItemElement* top);
    bool LinksAreSound() const;
    bool ChildrenAreSound() const;

    std::string m_name;  // empty for ".."
    PathItemElement* m_parent = nullptr;
    const PathItemElement* m_root = nullptr;
    std::atomic<int32_t> m_count = 0;
    uint32_t m_hash = 0;
    uint32_t m_place = 0;                      // among the parent's children
    std::vector<PathItemElement*> m_children;  // in the order of their hashes once somebody asks for it
    std::unique_ptr<PathItemCache> m_cache;
    int32_t m_depth = 0;
    PathItemElement* m_next = nullptr;  // in the table, or of the free slots
    bool m_inUse = false;
    bool m_childrenSorted = true;
    mutable bool m_childrenVerified = false;
};

// A block of items, and what all blocks share.
class PathItemStorage {
public:
    static MgErr Init();
    static MgErr Uninit();  // blocks that somebody still uses stay

    // With the element lock held.
    static PathItemElement* CreateElement(std::string_view nameOrNone, uint32_t hash, OrNull<PathItemElement*> parent);
    static void SetStandard(PathRef::PathType pathType, OrNull<PathItemElement*> item);
    static void SetNamed(const char* name, OrNull<PathItemElement*> item);
    static bool RegisterNamed(const char* name, OrNull<PathItemElement*> item);  // false: the name has an item
    static bool IsInStorage(const void* pointer);
    // mode: 0 frees nothing, any other value everything that is unused.
    static uint32_t GarbageCollect(int32_t mode);  // 0 frees nothing; gives the bytes freed

    static ThMutex mMutex;      // the storage lock: named paths, and blocks that come or go
    static ThMutex mBaseMutex;  // the base lock: the chain of blocks
    static PathItemElement* mStandard[5];  // the roots, by PathRef::PathType; written at start and stop only

private:
    friend class PathItemElement;
    static constexpr int32_t kSlots = 512;

    PathItemStorage() = default;
    static bool AddBlock();
    static void FreeSlot(PathItemElement* item);
    void OfferFreeSlots();
    int32_t LiveItems() const;
    void ReportLiveItems() const;

    PathItemElement m_slots[kSlots];
    PathItemStorage* m_next = nullptr;

    static PathItemStorage* mHead;
    static PathItemElement* mFirstFree;
    static PathItemElement::Table* mItems;  // stays after the stop: whoever still holds a path releases it later
};

inline PathItemElement* PathItemElement::FindChild(const PathItemElement* parent, std::string_view nameOrUpDir, uint32_t hash)
{
    return PathItemStorage::mItems->Find(HashBelow(parent, hash),
                                         [&](const PathItemElement* item) { return item->m_parent == parent && item->m_name == nameOrUpDir; });
}

inline void RetainPathItem(OrNull<PathItemElement*> item)
{
    if (item)
        item->m_count.fetch_add(1, std::memory_order_relaxed);
}
OUTSIDE_API MgErr ClearPathItemSlot(PathItemElement** slotInOut);  // releases what it holds
inline int32_t PathItemDepth(OrNull<const PathItemElement*> item) { return item ? item->Depth() : 0; }
// Index 0 is the first element below the root, -1 the item itself. Never a root.
PathItemElement* PathItemAncestor(OrNull<PathItemElement*> item, PathIndex index);
PathRef::PathType PathKindOfItem(OrNull<const PathItemElement*> item);
// The slot gets a reference on the root of that kind, none for kNotAPath.
MgErr GetStandardPathItem(PathItemElement** slotInOut, PathRef::PathType kind);
inline bool IsExactCaseMode(PathCaseMode caseMode) { return caseMode == kExactCase; }

// Codes of kinds elsewhere: the path functions' numbers, and the characters of flattened paths. kArgErr: none.
MgErr PathKindFromCode(PathCode code, PathRef::PathType* kind);
MgErr PathKindFromFourCC(PathFourCC code, PathRef::PathType* kind);

// The elements of a path from the first below the root to the last, for as long as somebody holds the path.
class PathItemChain {
public:
    // Throws kCorruptErr with the detail when parents are missing, and when memory is exhausted.
    explicit PathItemChain(OrNull<PathItemElement*> last, OrNull<const char*> detail = "Corrupt Path");
    PathItemChain(const PathItemChain&) = delete;
    PathItemChain& operator=(const PathItemChain&) = delete;

    int32_t Count() const { return m_count; }
    PathItemElement* operator[](int32_t index) const { return m_items[index]; }
    PathItemElement* const* begin() const { return m_items; }
    PathItemElement* const* end() const { return m_items + m_count; }

private:
    int32_t m_count;
    PathItemElement* m_few[16];  // most paths need no memory
    std::unique_ptr<PathItemElement*[]> m_many;
    PathItemElement** m_items = m_few;
};
