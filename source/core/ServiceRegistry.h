// Services that are started in the order of their dependencies and stopped in reverse,
// and the accessor of a component's one interface object.
#pragma once
#include "core/MgErr.h"
#include "core/SingletonDeletors.h"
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

class IServiceRegistry {
public:
    // 0 or the error of the first service that fails. A dependency cycle is an error too.
    virtual MgErr RunInit() = 0;
    virtual MgErr RunUninit() = 0;
    virtual void Release() = 0;  // stops nothing: run RunUninit first

protected:
    virtual ~IServiceRegistry() = default;
};

// The array ends with null. Null for a null array. Nothing is started yet.
IServiceRegistry* CreateServiceRegistry(IServiceObject** services);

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
