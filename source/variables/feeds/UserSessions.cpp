/*
 * Maps names to provider functions in a table of slots that one mutex guards. InitUserSessions
 * must run first, as it creates the mutex and the one manager; modules then get the manager from
 * GetUserSessionManager and register providers or request sessions through it.
 */
#include "variables/feeds/UserSessions.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include "text/strings/StringUtils.h"
#include <memory>
#include <utility>

static constinit ThMutex gManagerMutex = nullptr;
static constinit std::unique_ptr<JQUserSessionManager> gManager;

static bool IsEmpty(OrNull<const IFQStr*> text) { return !text || text->GetSize() <= 0 || !text->GetReadPtr(); }

// Hold the mutex for the call and for as long as the result is used: a registration can move the
// slots. Free slots don't match.
JQUserSessionManager::Slot* JQUserSessionManager::Find(const IFQStr* name)
{
    for (Slot& slot : m_slots)
        if (!slot.name.empty() && int32_t(slot.name.size()) == name->GetSize() &&
            !PtrLenStrCaseCmp(slot.name.data(), name->GetSize(), name->GetReadPtr(), name->GetSize()))
            return &slot;
    return nullptr;
}

int32_t JQUserSessionManager::RegisterSessionProvider(const IFQStr* name, SessionProvider provider)
{
    if (IsEmpty(name) || !provider)
        return kBadArgumentResult;
    const ThMutexHolder holder(gManagerMutex);
    // Copying the name or enlarging the table can run out of memory. The new slot is complete
    // before the table changes, so the table is then as before.
    const MgErr err = CodeOf([&] {
        if (Slot* const known = Find(name)) {
            known->provider = provider;
            return;
        }
        Slot made{{name->GetReadPtr(), size_t(name->GetSize())}, provider};
        // Freed slots are used first. After registering A and B, removing A and adding C, C is in
        // slot 0 and Slots() is still 2.
        for (Slot& slot : m_slots)
            if (slot.name.empty()) {
                slot = std::move(made);
                return;
            }
        m_slots.push_back(std::move(made));
    });
    return err ? kNoMemoryResult : 0;
}

int32_t JQUserSessionManager::UnregisterSessionProvider(const IFQStr* name)
{
    if (IsEmpty(name))
        return kBadArgumentResult;
    const ThMutexHolder holder(gManagerMutex);
    Slot* const slot = Find(name);
    if (!slot)
        return kFailedResult;
    *slot = {};
    return 0;
}

int32_t JQUserSessionManager::GetUserSession(const IFQStr* name, const IFQStr* user, IUnknown** session)
{
    if (!name || !session)
        return kBadArgumentResult;
    const ThMutexHolder holder(gManagerMutex);
    const Slot* const slot = Find(name);
    // Because the provider runs under the mutex, UnregisterSessionProvider on another thread
    // returns only after it has finished.
    return slot ? slot->provider(user, session) : kFailedResult;
}

MgErr InitUserSessions()
{
    if (const MgErr err = ThMutexCreate(&gManagerMutex, "user sessions")) {
        DBG_REPORT(kDWarn, "Failed to allocate UserSessionManager mutex.");
        return err;
    }
    gManager.reset(new (std::nothrow) JQUserSessionManager);
    return gManager ? kNoErr : kMemErr;
}

void UninitUserSessions()
{
    // Release only counts, so this is what deletes the manager. Pointers from
    // GetUserSessionManager are invalid from here on.
    gManager.reset();
    ThMutexDestroy(std::exchange(gManagerMutex, nullptr));
}

JQUserSessionManager* GetUserSessionManager()
{
    if (!gManager) {
        DBG_REPORT(kDWarn, "UserSessionManager not initialized.");
        return nullptr;
    }
    gManager->AddRef();
    return gManager.get();
}
