// The common part of all objects that are opened by address: a name, a class, and the state of
// opening. Each class overrides the operations that it supports; the others fail with
// kNotSupportedByObjectErr.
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
    void close(JQStatus& status) override;  // closes it even if the status has failed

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

    static MgErr createOpenMutex();  // called by VariableComponent, as is destroyOpenMutex
    static void destroyOpenMutex();

protected:
    // Call at the end of each successful open, while holding the lock.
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
    TDR m_type;  // null if closed
    PendingOpen m_pendingOpen;
    std::atomic<bool> m_isOpen = false, m_isExplicitOpen = false;  // a thread that reads true also sees the other members
    bool m_readsTimestamps = false;
};

class VariableBase : public virtual IVariable {};

// Prevents other threads from opening the object, and keeps it alive. If `use` is given, they can't
// read or write it either, because its type may change. Afterwards `use` gives access to the value.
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
    // The first member, so that no thread waits for an object's readers while it has the object's
    // lock.
    const OpenRefnums<IObject>::Alone m_alone;
    const SmartPtr<IObject> m_object;
};

// Compares the requested rights with those that an object grants. Optional rights that aren't
// granted are left out. If a required one is missing, returns false and raises kRightNotGrantedErr.
bool resolveAccess(AccessRights request, AccessRights allowed, uint32_t* granted, JQStatus& status);

}  // namespace fq::variable::dynamic
