// Stores the data values of one application context, and finds them by refnum.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/threads/Lock.h"
#include "exec/systems/UnitAccess.h"
#include "types/core/variants/JqVariant.h"
#include <list>
#include <memory>

class VarStore;

struct VarValue {
    struct AccessDeleter {
        void operator()(UnitAccessRec* record) const { DisposeUnitAccessRecord(record); }
    };

    std::unique_ptr<JqVariant> value;
    std::unique_ptr<UnitAccessRec, AccessDeleter> access;  // gives access to one clump at a time
    uint32_t refnum = 0;           // 0 if the value is deleted or the record is free
    VarStore* store = nullptr;
    uint32_t number = 0;           // the refnum, kept while a deleted value is still in use
    int32_t users = 0;             // counts the refnum, its clean-up, and each caller between Use and Done
    int32_t locks = 0;             // number of locks that `locker` holds
    const QElement* locker = nullptr;  // the clump that holds the lock, even if the value is deleted
    std::list<VarValue>::iterator place{};  // position in its list
};

// Free records are reused, the longest free first. A caller that still has a pointer to an old record sees that its refnum
// has changed.
class VarStore {
public:
    static std::unique_ptr<VarStore> New();  // null if there is no memory
    ~VarStore();
    VarStore(const VarStore&) = delete;
    VarStore& operator=(const VarStore&) = delete;

    uint32_t Keep(std::unique_ptr<JqVariant> value);  // returns the value's refnum, or 0 if there is no memory
    bool IsLive(uint32_t refnum) const { return m_jar.IsACookie(refnum); }
    enum Deletion { kDeleted, kDeletedInUse, kNotLive };
    // Deletes a value and returns it in *value. *value is null if the refnum doesn't exist, or if the value is locked; it is
    // then deleted when it is unlocked.
    Deletion Delete(uint32_t refnum, std::unique_ptr<JqVariant>* value);

    MgErr GetType(uint32_t refnum, TDR* type);  // returns kArgErr if the refnum doesn't exist

    VarValue* Use(uint32_t refnum);        // Returns null if the refnum doesn't exist. Call Done when finished with the value.
    void Done(VarValue* value);
    // Call when the clump has been given access. Returns false if it doesn't really have access, or if the value has been
    // deleted in the meantime.
    bool Lock(VarValue* value, const QElement* clump);
    // Also works if the value has been deleted in the meantime. Does nothing if the clump has no lock.
    void Unlock(uint32_t refnum, QElement* clump);

private:
    VarStore() = default;
    std::list<VarValue>::iterator TakeFree();
    VarValue* TakeLock(uint32_t refnum, const QElement* clump);  // null if the clump has no lock

    CookieJar<VarValue*> m_jar;
    ::Lock<"VarStore"> m_lock;
    std::list<VarValue> m_used, m_free;
};
