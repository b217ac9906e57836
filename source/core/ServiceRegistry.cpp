#include "core/ServiceRegistry.h"
#include "core/DebugStream.h"
#include "core/ServiceDependencyList.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

BasicService::BasicService(const char* nameToKeep, std::initializer_list<IServiceObject*> dependencies) : m_name(nameToKeep)
{
    for (IServiceObject* service : dependencies)
        StartAfter(service);
}

void BasicService::StartAfter(IServiceObject* service)
{
    auto free = std::ranges::find(m_dependencies, nullptr);
    if (free == m_dependencies.end())
        DBG_REPORT(kDAbort, "Too many service dependencies (" << int(m_dependencies.size()) << ").");
    else
        *free = service;
}

void BasicService::GetDependencies(IServiceDependencyList* list) const
{
    for (IServiceObject* service : m_dependencies)
        if (service)
            list->Add(service);
}

void ServiceDependencyList::Add(IServiceObject* service)
{
    if (!service)
        DBG_REPORT(kDWarnInternal, "Cannot add null service dependency to dependency list.");
    else if (m_count == kMaxDependencies)
        DBG_REPORT(kDAbort, "Too many service dependencies (" << kMaxDependencies << ").");
    else
        m_services[m_count++] = service;
}

IServiceObject* ServiceDependencyList::At(int32_t index) const
{
    if (index >= 0 && index < m_count)
        return m_services[index];
    if (m_count)
        DBG_REPORT(kDAbort, "Service dependency index " << index << " not in range 0.." << m_count);
    else
        DBG_REPORT(kDAbort, "Service dependency index " << index << " not in range - no dependencies in list.");
    return nullptr;
}

namespace {

struct ServiceEntry {
    IServiceObject* service;
    int32_t pendingDependencies = 0;  // number of dependencies that aren't in the order yet
    ServiceDependencyList dependents;
};

class ServiceRegistry : public IServiceRegistry {
public:
    void Register(IServiceObject* service);
    void OrderServices();

    MgErr RunInit() override;
    MgErr RunUninit() override;
    void Release() override { delete this; }

private:
    ServiceEntry* Find(const IServiceObject* service) const;
    void LinkDependencies(ServiceEntry* entry);
    void Place(ServiceEntry* entry);

    std::vector<std::unique_ptr<ServiceEntry>> m_entries;
    std::vector<ServiceEntry*> m_order;
    size_t m_initialised = 0;
};

void ServiceRegistry::Register(IServiceObject* service)
{
    if (Find(service))
        DBG_REPORT(kDAbort, "ServiceRegistry: A service has already been registered that has the name \"" << service->GetName() << "\".");
    else
        m_entries.push_back(std::make_unique<ServiceEntry>(service));
}

ServiceEntry* ServiceRegistry::Find(const IServiceObject* service) const
{
    for (const auto& entry : m_entries)
        if (entry->service == service)
            return entry.get();
    return nullptr;
}

void ServiceRegistry::LinkDependencies(ServiceEntry* entry)
{
    auto dependencies = std::make_unique<ServiceDependencyList>();
    entry->service->GetDependencies(dependencies.get());
    entry->pendingDependencies = dependencies->Count();
    for (int32_t i = 0; i < dependencies->Count(); i++) {
        IServiceObject* dependency = dependencies->At(i);
        if (ServiceEntry* found = Find(dependency))
            found->dependents.Add(entry->service);
        else
            DBG_REPORT(kDAbort, "ServiceRegistry: Service \"" << entry->service->GetName() << "\" has a dependency \"" << dependency->GetName() << "\" that does not exist!");
    }
}

void ServiceRegistry::Place(ServiceEntry* entry)
{
    m_order.push_back(entry);
    entry->pendingDependencies = -1;
    for (int32_t i = 0; i < entry->dependents.Count(); i++)
        Find(entry->dependents.At(i))->pendingDependencies--;
}

void ServiceRegistry::OrderServices()
{
    // Sorted by name, so that the order is the same in every build.
    std::ranges::stable_sort(m_entries, [](const auto& a, const auto& b) {
        return strcmp(a->service->GetName(), b->service->GetName()) < 0;
    });
    for (const auto& entry : m_entries)
        LinkDependencies(entry.get());
    while (m_order.size() < m_entries.size()) {
        auto ready = std::ranges::find_if(m_entries, [](const auto& entry) { return entry->pendingDependencies == 0; });
        if (ready == m_entries.end()) {
            DBG_REPORT(kDAbort, "ServiceRegistry: Service dependencies form a cycle.");
            return;
        }
        Place(ready->get());
    }
}

MgErr ServiceRegistry::RunInit()
{
    if (m_order.size() < m_entries.size())
        return kFailureErr;
    for (m_initialised = 0; m_initialised < m_order.size(); m_initialised++) {
        IServiceObject* service = m_order[m_initialised]->service;
        if (MgErr err = service->Init()) {
            DBG_REPORT(kDPrintf, "ServiceRegistry: Service " << service->GetName() << " init failed with error " << err);
            return err;
        }
    }
    return kNoErr;
}

MgErr ServiceRegistry::RunUninit()
{
    for (; m_initialised; m_initialised--) {
        IServiceObject* service = m_order[m_initialised - 1]->service;
        if (MgErr err = service->Uninit()) {
            DBG_REPORT(kDPrintf, "ServiceRegistry: Service " << service->GetName() << " uninit failed with error " << err);
            return err;
        }
    }
    return kNoErr;
}

}  // namespace

IServiceRegistry* CreateServiceRegistry(IServiceObject** nullEndedServices)
{
    if (!nullEndedServices)
        return nullptr;
    try {
        auto registry = std::make_unique<ServiceRegistry>();
        for (; *nullEndedServices; nullEndedServices++)
            registry->Register(*nullEndedServices);
        registry->OrderServices();
        return registry.release();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
