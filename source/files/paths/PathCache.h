// A fact about the file that a path names. It is stored with the path's interned item for a limited time.
#pragma once
#include "files/paths/PathRef.h"

class PathRef::CachedItem {
public:
    static const char MclassName[];  // "CachedItem"

    // Unless `keep` is set, the entry is deleted as soon as the file system may have changed.
    CachedItem(uint32_t lifetimeMs, bool keep);
    CachedItem(const CachedItem&) = delete;
    CachedItem& operator=(const CachedItem&) = delete;

    virtual bool IsA(const char* className) const;  // true for its own class and its bases
    virtual ~CachedItem() = default;
    virtual bool Expired() const;
    virtual bool Invalidate() const { return m_dropOnInvalidate; }
    virtual void Reset(uint32_t lifetimeMs);
    virtual uint32_t Size() const { return sizeof(*this); }
    virtual int32_t Rotten() const;  // milliseconds since it expired
    virtual void Accepted() {}       // called when the cache has taken over the entry

private:
    uint32_t m_since, m_lifetime;  // in milliseconds; the last use may be weeks ago
    bool m_dropOnInvalidate;
};

class CachedBool : public PathRef::CachedItem {
public:
    static const char MclassName[];  // "CachedBool"

    CachedBool(uint32_t lifetimeMs, bool value, bool keep) : CachedItem(lifetimeMs, keep), m_value(value) {}
    bool IsA(const char* className) const override;
    uint32_t Size() const override { return sizeof(*this); }
    virtual void ResetBool(uint32_t lifetimeMs, bool value);
    bool Value() const { return m_value; }

private:
    bool m_value;
};

class CachedPath : public PathRef::CachedItem {
public:
    static const char MclassName[];  // "CachedPath"

    CachedPath(uint32_t lifetimeMs, const PathRef& path, bool keep) : CachedItem(lifetimeMs, keep), m_path(path) {}
    ~CachedPath() override;
    bool IsA(const char* className) const override;
    uint32_t Size() const override { return sizeof(*this); }
    void Accepted() override { m_accepted = true; }
    virtual void ResetPath(uint32_t lifetimeMs, const PathRef& path);
    const PathRef& Path() const { return m_path; }

private:
    PathRef m_path;
    bool m_accepted = false;
};

// Where to search besides the path's own item.
enum PathCacheScope : int32_t { kCacheParentsToo = 0, kCacheItemOnly = 1, kCacheChildrenToo = 2 };

// Which entries to delete from an item's cache.
enum PathPurgeMode : int32_t {
    kPurgeAll = 0,
    kPurgeInvalid = 1,  // entries that expired, or that a change in the file system can make wrong
    kPurgeExpired = 2,
    kPurgeSubtree = 3,  // all entries of the item and of all items below it
};
