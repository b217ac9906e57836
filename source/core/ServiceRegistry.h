// Services, which are started in the order of their dependencies and stopped in reverse, and the accessor for a
// component's only interface object.
#pragma once
#include "core/MgErr.h"
#include "core/SingletonDeletors.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <array>
#include <initializer_list>
#include <new>

class IServiceDependencyList;

class IServiceObject {
public:
    virtual MgErr Init() = 0;
    virtual MgErr Uninit() = 0;
    virtual const char* GetName() const = 0;
    virtual void GetDependencies(IServiceDependencyList* list) const = 0;

protected:
    ~IServiceObject() = default;
};

class IServiceDependencyList {
public:
    virtual void Add(IServiceObject* service) = 0;

protected:
    ~IServiceDependencyList() = default;
};

// A service that starts and stops nothing. Other services name it as their dependency; services that do start
// something derive from it. Its accessor makes it on first use:
//     IServiceObject* ThMutexService() { static BasicService service("ThMutex", {ThEventService()}); return &service; }
class BasicService : public IServiceObject {
public:
    BasicService(const char* nameToKeep, std::initializer_list<IServiceObject*> dependencies);

    // Adds a dependency on a service of a higher layer. The start-up code calls this. A service has at most 8
    // dependencies in all.
    void StartAfter(IServiceObject* service);

    MgErr Init() override { return kNoErr; }
    MgErr Uninit() override { return kNoErr; }
    const char* GetName() const override { return m_name; }
    void GetDependencies(IServiceDependencyList* list) const override;

private:
    const char* m_name;
    std::array<IServiceObject*, 8> m_dependencies{};
};

class IServiceRegistry {
public:
    // Starts the services. Returns 0, or the error of the first service that fails; services already started remain
    // started until RunUninit. If a dependency is missing or the dependencies form a cycle, it returns kFailureErr
    // and starts nothing.
    virtual MgErr RunInit() = 0;
    // Stops the started services, the newest first. Stops at the first service that fails; the next call tries that
    // service again.
    virtual MgErr RunUninit() = 0;
    virtual void Release() = 0;  // stops no service: call RunUninit first

protected:
    virtual ~IServiceRegistry() = default;
};

// Makes a registry of the services in the array, which ends with null. Starts nothing yet. Returns null for a null
// array or if memory is exhausted. Services that could start at the same time are started in the order of their
// names. Only the start-up thread may use a registry.
CPP_API IServiceRegistry* CreateServiceRegistry(IServiceObject** nullEndedServices);

// Returns the only object of type T, made by the first call. The first call must come from the start-up thread,
// because there is no lock.
template <class T> T* GetModularizationInterface()
{
    static T* S__INSTANCE__ = nullptr;
    alignas(T) static unsigned char s__BUFF__S__INSTANCE__[sizeof(T)];
    if (!S__INSTANCE__) {
        S__INSTANCE__ = new (s__BUFF__S__INSTANCE__) T;
        MGRegisterPlacementDelete(S__INSTANCE__);
    }
    return S__INSTANCE__;
}
