// A resource's bytes for whoever reads them once: no handle is made for them where the file's own are in memory. At the end of the
// scope they go back to the file, because units are large.
#pragma once
#include "files/resources/ResourceManager.h"

class ResourceBytes {
public:
    ResourceBytes(int32_t refnum, _ResourceType type, int32_t id) : m_err(RGetResChain(refnum)->RGet(type, id, &m_resource)) {}
    ~ResourceBytes()
    {
        if (!m_err)
            (void)m_resource->RRelease();  // refused for one that was changed, which stays
    }
    ResourceBytes(const ResourceBytes&) = delete;
    ResourceBytes& operator=(const ResourceBytes&) = delete;

    MgErr Error() const { return m_err; }  // as RGet has it. These two only without one
    const uint8_t* Data() const { return m_resource->GetData(); }
    uint32_t Size() const { return uint32_t(m_resource->GetSize()); }

private:
    Resource* m_resource = nullptr;
    const MgErr m_err;
};
