// The services that one service lists, or that list it.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"

class ServiceDependencyList : public IServiceDependencyList {
public:
    static constexpr int32_t kMaxDependencies = 1024;

    void Add(IServiceObject* service) override;  // null and whatever is too many is reported and left out
    int32_t Count() const { return m_count; }
    IServiceObject* At(int32_t index) const;     // null, reported, when there is none
    void Clear() { m_count = 0; }

private:
    IServiceObject* m_services[kMaxDependencies];
    int32_t m_count = 0;
};
