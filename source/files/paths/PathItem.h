// Interned path elements. Each name exists once below its parent, so equal names always lead to the same item, and
// the last item identifies the whole path. Each item holds a reference to its parent.
#pragma once
#include "core/lists/HashChains.h"
#include "files/paths/PathCache.h"
#include "files/paths/PathFunctions.h"
#include "platform/OutsideApi.h"
#include <atomic>
#include <map>
#include <vector>

using PathItemCache = std::map<std::string, std::unique_ptr<PathRef::CachedItem>>;

class PathItemElement {
public:
    PathItemElement() = default;
    ~PathItemElement();
    PathItemElement(const PathItemElement&) = delete;
    PathItemElement& operator=(const PathItemElement&) = delete;

    // `lock` tells whether the function takes the element lock.
    // Adds a reference to the child for the caller. Returns null if memory runs out.
    static PathItemElement* FindOrCreateChild(PathItemElement* parent, std::string_view nameOrUpDir, LockUse lock);
    // Finds a child without adding a reference. Call with the element lock held. hash is the TextHash of the name,
    // minding case; 0 for a root.
    static PathItemElement* FindChild(const PathItemElement* parent, std::string_view nameOrUpDir, uint32_t hash);
    // Releases a reference. Only releasing the last one needs the lock, because finding an item through its parent
    // requires that lock, too.
    static void Release(OrNull<PathItemElement*> item, LockUse lock)
    {
        if (item && !item->DropSharedReference())
            item->DropLastReference(lock);
    }
    static bool SanityCheck(const PathItemElement* item);  // also checks the ancestors; reports each fault

    // Cached facts. Call FindCache and PurgeCache with the element lock held.
    static PathRef::CachedItem* FindCache(OrNull<PathItemElement*> item, const char* key, const char* className,
                                          PathCacheScope scope, OrNull<PathItemElement**> holder);
    // The cache takes over the entry; null deletes the key. After kMemErr the entry still belongs to the caller.
    static MgErr SetCache(PathItemElement* item, const char* key, OrNull<PathRef::CachedItem*> entryGivenAway);
    static int32_t PurgeCache(PathItemElement* item, PathPurgeMode mode);  // returns the number of bytes freed

    // These values never change while the caller has a reference to the item.
    const std::string& Name() const { return m_name; }
    PathItemElement* Parent() const { return m_parent; }
    const PathItemElement* Root() const { return m_root; }
    int32_t Depth() const { return m_depth; }  // 0 for a root
    bool InUse() const { return m_inUse; }

    int32_t RetainCount() const { return m_count.load(std::memory_order_relaxed); }

    static ThMutex mMutex;  // the element lock: protects links, counts that drop to zero, caches and free slots

private:
    friend class PathItemStorage;
    friend void RetainPathItem(OrNull<PathItemElement*> item);

    // All items except roots, by parent and name. A folder may have thousands of items, and a hash table finds,
    // adds and removes each one quickly.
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
    uint32_t m_place = 0;                      // index among the parent's children
    std::vector<PathItemElement*> m_children;  // sorted by their hashes when that order is first needed
    std::unique_ptr<PathItemCache> m_cache;
    int32_t m_depth = 0;
    PathItemElement* m_next = nullptr;  // next item in the table, or next free slot
    bool m_inUse = false;
    bool m_childrenSorted = true;
    mutable bool m_childrenVerified = false;
};

// A block of items, and the data shared by all blocks.
class PathItemStorage {
public:
    static MgErr Init();
    static MgErr Uninit();  // blocks with items still in use aren't freed

    // Call these functions with the element lock held.
    static PathItemElement* CreateElement(std::string_view nameOrNone, uint32_t hash, OrNull<PathItemElement*> parent);
    static void SetStandard(PathRef::PathType pathType, OrNull<PathItemElement*> item);
    static void SetNamed(const char* name, OrNull<PathItemElement*> item);
    static bool RegisterNamed(const char* name, OrNull<PathItemElement*> item);  // returns false if the name is taken
    static bool IsInStorage(const void* pointer);
    // mode 0 frees nothing; any other value frees all unused blocks. Returns the bytes freed.
    static uint32_t GarbageCollect(int32_t mode);

    static ThMutex mMutex;      // the storage lock: protects named paths, and adding and removing blocks
    static ThMutex mBaseMutex;  // the base lock: protects the chain of blocks
    static PathItemElement* mStandard[5];  // the roots, by PathRef::PathType; written only at start and stop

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
    static PathItemElement::Table* mItems;  // not deleted at the stop, because paths may be released later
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
CPP_API MgErr ClearPathItemSlot(PathItemElement** slotInOut);  // releases the item, and clears the slot
inline int32_t PathItemDepth(OrNull<const PathItemElement*> item) { return item ? item->Depth() : 0; }
// Index 0 is the first element below the root, -1 the item itself. Never returns a root.
PathItemElement* PathItemAncestor(OrNull<PathItemElement*> item, int32_t index);
PathRef::PathType PathKindOfItem(OrNull<const PathItemElement*> item);
// Stores the root of that kind in the slot, with a reference; null for kNotAPath.
MgErr GetStandardPathItem(PathItemElement** slotInOut, PathRef::PathType kind);
inline bool IsExactCaseMode(PathCaseMode caseMode) { return caseMode == kExactCase; }

// Convert the path functions' numbers, and the characters in flattened paths, to kinds of paths. Return kArgErr
// for unknown codes.
MgErr PathKindFromCode(PathCode code, PathRef::PathType* kind);
MgErr PathKindFromFourCC(QuadChar code, PathRef::PathType* kind);  // 'abs ', 'rel ', 'unc ' or '!pth'

// The elements of a path, from the first below the root to the last. Valid while the caller holds the path.
class PathItemChain {
public:
    // Throws kCorruptErr with the detail if parents are missing, and an exception if memory is exhausted.
    explicit PathItemChain(OrNull<PathItemElement*> last, OrNull<const char*> detail = "Corrupt Path");
    PathItemChain(const PathItemChain&) = delete;
    PathItemChain& operator=(const PathItemChain&) = delete;

    int32_t Count() const { return m_count; }
    PathItemElement* operator[](int32_t index) const { return m_items[index]; }
    PathItemElement* const* begin() const { return m_items; }
    PathItemElement* const* end() const { return m_items + m_count; }

private:
    int32_t m_count;
    PathItemElement* m_few[16];  // most paths fit here, and need no allocation
    std::unique_ptr<PathItemElement*[]> m_many;
    PathItemElement** m_items = m_few;
};
