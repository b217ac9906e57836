// Services that are started in the order of their dependencies and stopped in reverse,
// and the accessor of a component's one interface object.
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

// A service that starts and stops nothing by itself: others name it as their dependency, or derive from
// it what has to be started. Made on first use by its accessor:
//     IServiceObject* ThMutexService() { static BasicService service("ThMutex", {ThEventService()}); return &service; }
class BasicService : public IServiceObject {
public:
    BasicService(const char* nameToKeep, std::initializer_list<IServiceObject*> dependencies);

    // A dependency that lives in a higher layer; the start-up code hands it over. At most 8 in all.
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
    // 0 or the error of the first service that fails; what had started then stays started for RunUninit.
    // When the dependencies name a missing service or form a cycle, kFailureErr, and nothing starts.
    virtual MgErr RunInit() = 0;
    // Stops what was started, newest first, up to the first service that fails: the next call tries it again.
    virtual MgErr RunUninit() = 0;
    virtual void Release() = 0;  // stops nothing: run RunUninit first

protected:
    virtual ~IServiceRegistry() = default;
};

// The array ends with null. Null for a null array or without memory. Nothing is started yet. Services that
// could start at the same time do so in the order of their names. Only the start-up thread uses a registry.
OUTSIDE_API IServiceRegistry* CreateServiceRegistry(IServiceObject** nullEndedServices);

// The one T, made on first use. Without a lock: first calls happen on the start-up thread.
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
