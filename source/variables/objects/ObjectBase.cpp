/*
 * Keeps an object's type, rights and open flags, and makes operations that a derived class doesn't
 * override fail. A successful open ends in markOpened, reopen then widens the rights, and close
 * resets the state but keeps the name, so the object can be opened again. The default open lock is
 * one mutex shared by all objects that use it, so createOpenMutex must succeed before the first
 * lockForOpen.
 */
#include "variables/objects/ObjectBase.h"
#include "types/kinds/numbers/TDVoid.h"

namespace fq::variable::dynamic {

constinit ThMutex ObjectBase::m_openMutex = nullptr;

MgErr ObjectBase::createOpenMutex() { return ThMutexCreate(&m_openMutex, "Variable Open Mutex"); }

void ObjectBase::destroyOpenMutex()
{
    ThMutexDestroy(m_openMutex);
    m_openMutex = nullptr;
}

void ObjectBase::lockForOpen(JQStatus&) { ThMutexAcquire(m_openMutex); }
void ObjectBase::unlockForOpen(JQStatus&) { ThMutexRelease(m_openMutex); }

// Copies both texts before it changes a member: either may be the text that it replaces.
void ObjectBase::init(const char* nameOrNone, const char* className, JQStatus& status)
{
    if (status.failed())
        return;
    std::string newName = nameOrNone, newClass = className;
    m_name.swap(newName);
    m_className.swap(newClass);
}

void ObjectBase::markOpened(uint32_t access, const TDR& type, bool readTimestamps, JQStatus& status)
{
    if (status.failed())
        return;
    m_type = type;
    m_access = access;
    m_readsTimestamps = readTimestamps;
    // Set last, because isOpenFor runs without the lock: a thread that reads true must find the
    // type and rights already stored.
    m_isOpen = true;
}

void ObjectBase::setExplicitOpen(bool isExplicit, JQStatus& status)
{
    if (status.failed())
        return;
    m_isExplicitOpen = isExplicit;
    if (isExplicit)
        m_pendingOpen.isImplicit = false;  // an explicit open also finishes a pending one
}

void ObjectBase::reopen(uint32_t access, bool readTimestamps, JQStatus& status)
{
    if (status.failed())
        return;
    // Rights are only added, so earlier users keep theirs: an object open for reading and reopened
    // for writing has both.
    m_access |= access;
    m_readsTimestamps |= readTimestamps;
}

void ObjectBase::reopen(uint32_t access, bool readTimestamps, uint32_t* occurrence, int32_t*, JQStatus& status)
{
    if (occurrence)
        *occurrence = 0;
    // Calls the virtual overload, so a class that overrides only that one changes both. An
    // occurrence of 0 tells OpenCheck that there is nothing to wait for.
    reopen(access, readTimestamps, status);
}

void ObjectBase::close(JQStatus&)
{
    m_access = 0;
    m_isOpen = m_isExplicitOpen = false;
    m_type = TDR();
    m_pendingOpen = {};
}

bool ObjectBase::isSyncOpenInProgress(uint32_t, uint32_t* occurrence, JQStatus&) const
{
    if (occurrence)
        *occurrence = 0;
    // With this answer WaitsForPendingOpen lets its caller go on at once.
    return false;
}

// -- Defaults for operations that only some kinds of objects have

void ObjectBase::open(uint32_t, const TDR&, bool, OrNull<uint32_t*>, OrNull<int32_t*>, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::syncOpen(uint32_t, const TDR&, bool, uint32_t*, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::asyncOpen(uint32_t, const TDR&, bool, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::finishSyncOpen(uint32_t, const TDR&, bool, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::read(void*, OrNull<ATime128*>, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::scannedRead(void*, OrNull<ATime128*>, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::directRead(void*, OrNull<ATime128*>, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::blockingRead(void*, OrNull<ATime128*>, uint8_t*, uint32_t*, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::write(const void*, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::scannedWrite(const void*, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::directWrite(const void*, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }
void ObjectBase::blockingWrite(const void*, uint8_t*, uint32_t*, JQStatus& status) { status.raise(kNotSupportedByObjectErr); }

uint32_t ObjectBase::getAllowedAccess(JQStatus& status) const
{
    status.raise(kNotSupportedByObjectErr);
    return 0;
}

TDR ObjectBase::getActualTDR(JQStatus& status) const
{
    status.raise(kNotSupportedByObjectErr);
    return GetVoidTD();
}

bool resolveAccess(AccessRights request, AccessRights allowed, uint32_t* granted, JQStatus& status)
{
    // An optional right has its plain bit set and also the same bit shifted up by kOptionalShift.
    // Say read and write are requested, write is optional and only read is allowed: `optional` is
    // write, the mask drops it, and read is granted. Were write not optional, it would stay in
    // *granted and the test below would raise the error.
    const uint32_t optional = (request & IObject::kOptionalAccessMask) >> IObject::kOptionalShift;
    *granted = request & ~uint32_t(IObject::kOptionalAccessMask) & (allowed | ~optional);
    if (*granted & ~allowed & IObject::kAllAccessMask)
        status.raise(kRightNotGrantedErr);
    // Also false if the status had failed before the call, although *granted is set even then.
    return !status.failed();
}

}  // namespace fq::variable::dynamic
