// Modules request sessions of users by name. This manager has the providers that create them. Any
// thread may ask; a provider is called under the manager's lock.
#pragma once
#include "core/Types.h"
#include "text/strings/InterfaceString.h"
#include <atomic>
#include <string>
#include <vector>

using SessionProvider = int32_t (*)(const IFQStr* text, IUnknown** session);

// Modules depend on the order of these functions.
class IUserSessionManager : public IUnknown {
public:
    virtual int32_t GetUserSession(const IFQStr* name, const IFQStr* user, IUnknown** session) = 0;
    virtual int32_t RegisterSessionProvider(const IFQStr* name, SessionProvider provider) = 0;  // replaces the former one
    virtual int32_t UnregisterSessionProvider(const IFQStr* name) = 0;
    virtual ~IUserSessionManager() = default;
};

// Counts references, but is deleted when the engine stops, whatever the count is.
class JQUserSessionManager final : public IUserSessionManager {
public:
    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override { return ++m_references; }
    uint32_t Release() override { return --m_references; }
    int32_t GetUserSession(const IFQStr* name, const IFQStr* user, IUnknown** session) override;
    int32_t RegisterSessionProvider(const IFQStr* name, SessionProvider provider) override;
    int32_t UnregisterSessionProvider(const IFQStr* name) override;

    size_t Slots() const { return m_slots.size(); }

private:
    struct Slot {
        std::string name;  // empty if the slot is free
        SessionProvider provider;
    };
    Slot* Find(const IFQStr* name);

    std::atomic<uint32_t> m_references = 1;
    std::vector<Slot> m_slots;
};

[[nodiscard]] MgErr InitUserSessions();
void UninitUserSessions();
JQUserSessionManager* GetUserSessionManager();  // adds a reference for the caller. Returns null, and reports it, if there is none
