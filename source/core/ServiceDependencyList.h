// A list of the services that a service depends on, or that depend on it.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"

class ServiceDependencyList : public IServiceDependencyList {
public:
    static constexpr int32_t kMaxDependencies = 1024;

    void Add(IServiceObject* service) override;  // reports and ignores null, and services beyond the maximum number
    int32_t Count() const { return m_count; }
    IServiceObject* At(int32_t index) const;     // returns null and reports the error if there is none
    void Clear() { m_count = 0; }

private:
    IServiceObject* m_services[kMaxDependencies];
    int32_t m_count = 0;
};
