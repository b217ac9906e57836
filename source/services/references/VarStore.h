// The data values of one application context, behind their refnums.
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
    std::unique_ptr<UnitAccessRec, AccessDeleter> access;  // for one clump at a time
    uint32_t refnum = 0;           // 0: it was deleted, or is free
    VarStore* store = nullptr;
    uint32_t number = 0;           // its refnum, also when it was deleted and somebody still uses it
    int32_t users = 0;             // its refnum, its clean-up, and those between Use and Done
    int32_t locks = 0;             // of the clump that has the right,
    const QElement* locker = nullptr;  // which is this one, also when the value was deleted
    std::list<VarValue>::iterator place{};  // in its list
};

// Free records are used again, the one that has been free for longest first: who still knows an old one finds its refnum gone.
class VarStore {
public:
    static std::unique_ptr<VarStore> New();  // null: no memory
    ~VarStore();
    VarStore(const VarStore&) = delete;
    VarStore& operator=(const VarStore&) = delete;

    uint32_t Keep(std::unique_ptr<JqVariant> value);  // its refnum; 0: no memory
    bool IsLive(uint32_t refnum) const { return m_jar.IsACookie(refnum); }
    enum Deletion { kDeleted, kDeletedInUse, kNotLive };
    // A value that is being worked on stays until it is unlocked: *value is null then, as without a live refnum.
    Deletion Delete(uint32_t refnum, std::unique_ptr<JqVariant>* value);

    MgErr GetType(uint32_t refnum, TDR* type);  // kArgErr: it isn't live

    VarValue* Use(uint32_t refnum);        // null: it isn't live. Done gives it back
    void Done(VarValue* value);
    // The element has got the right. false: it hasn't really, or the value was deleted meanwhile
    bool Lock(VarValue* value, const QElement* clump);
    void Unlock(uint32_t refnum, QElement* clump);  // also when the value was deleted meanwhile. Nothing without a lock

private:
    VarStore() = default;
    std::list<VarValue>::iterator TakeFree();
    VarValue* TakeLock(uint32_t refnum, const QElement* clump);  // null: it has none

    CookieJar<VarValue*> m_jar;
    ::Lock<"VarStore"> m_lock;
    std::list<VarValue> m_used, m_free;
};
