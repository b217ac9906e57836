// What all objects that are opened by address have in common: a name, a class, and how they are open. A kind overrides what
// it can do; all else fails with kNotSupportedByObjectErr.
#pragma once
#include "core/threads/ThMutex.h"
#include "variables/objects/IObject.h"
#include "variables/objects/OpenRefnums.h"

namespace fq::variable::dynamic {

class ObjectBase : public VirtualRefCountedImplementation<IObject> {
public:
    virtual void init(const char* nameOrNone, const char* className, JQStatus& status);
    const std::string& omClassName(JQStatus& status) const override { return m_className; }
    const std::string& name(JQStatus& status) const override { return m_name; }

    void lockForOpen(JQStatus& status) override;
    void unlockForOpen(JQStatus& status) override;
    void open(AccessRights access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
              JQStatus& status) override;
    void syncOpen(AccessRights access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status) override;
    void asyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override;
    void finishSyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override;
    bool isSyncOpenInProgress(AccessRights access, uint32_t* occurrence, JQStatus& status) const override;
    bool isOpen(JQStatus& status) const override { return Load(m_isOpen); }
    bool isExplicitOpen(JQStatus& status) const override { return Load(m_isExplicitOpen); }
    void setExplicitOpen(bool isExplicit, JQStatus& status) override;
    virtual void reopen(AccessRights access, bool readTimestamps, JQStatus& status);
    void reopen(AccessRights access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status) override;
    PendingOpen& pendingOpen() override { return m_pendingOpen; }
    const PendingOpen& pendingOpen() const { return m_pendingOpen; }
    void close(JQStatus& status) override;  // whatever the status says

    void read(void* data, OrNull<ATime128*> time, JQStatus& status) override;
    void scannedRead(void* data, OrNull<ATime128*> time, JQStatus& status) override;
    void directRead(void* data, OrNull<ATime128*> time, JQStatus& status) override;
    void blockingRead(void* data, OrNull<ATime128*> time, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) override;
    void write(const void* data, JQStatus& status) override;
    void scannedWrite(const void* data, JQStatus& status) override;
    void directWrite(const void* data, JQStatus& status) override;
    void blockingWrite(const void* data, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) override;

    uint32_t getAllowedAccess(JQStatus& status) const override;
    uint32_t getAccess(JQStatus& status) const override { return m_access; }
    const TDR& getDataTDR(JQStatus& status) const override { return m_type; }
    TDR getActualTDR(JQStatus& status) const override;
    bool isReadingTimestamps(JQStatus& status) const override { return m_readsTimestamps; }
    bool isOpenFor(AccessRights access, const TDR& type, bool readTimestamps) const final
    {
        return Load(m_isOpen) && m_type == type && !(access & ~m_access) && readTimestamps <= m_readsTimestamps;
    }

    static MgErr createOpenMutex();  // VariableComponent has it made and destroyed
    static void destroyOpenMutex();

protected:
    // What each successful open ends with. The caller holds the lock.
    void markOpened(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status);

private:
    static bool Load(const std::atomic<bool>& flag)
    {
        const bool value = flag.load(std::memory_order_relaxed);
        std::atomic_thread_fence(std::memory_order_acquire);
        return value;
    }
    static ThMutex m_openMutex;

    std::string m_name, m_className;
    uint32_t m_access = 0;
    TDR m_type;  // null: closed
    PendingOpen m_pendingOpen;
    std::atomic<bool> m_isOpen = false, m_isExplicitOpen = false;  // who finds them true sees the rest, too
    bool m_readsTimestamps = false;
};

class VariableBase : public virtual IVariable {};

// Keeps everybody else from opening an object, and the object alive. With the use of its refnum also from reading and writing
// it: its type may change. Afterwards the user may do both.
class ObjectOpenLock {
public:
    explicit ObjectOpenLock(IObject* object, OrNull<ObjectUse*> use) : m_alone(use), m_object(object)
    {
        JQStatus scratch;
        m_object->lockForOpen(scratch);
    }
    ~ObjectOpenLock()
    {
        JQStatus scratch;
        m_object->unlockForOpen(scratch);
    }
    ObjectOpenLock(const ObjectOpenLock&) = delete;
    ObjectOpenLock& operator=(const ObjectOpenLock&) = delete;

private:
    const OpenRefnums<IObject>::Alone m_alone;  // first: who has an object's lock never waits for its readers
    const SmartPtr<IObject> m_object;
};

// Rights that are asked for, against those an object grants: an optional one that it doesn't is left out. False, with
// kRightNotGrantedErr: a required one is lacking.
bool resolveAccess(AccessRights request, AccessRights allowed, uint32_t* granted, JQStatus& status);

}  // namespace fq::variable::dynamic
