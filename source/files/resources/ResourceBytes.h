// Gives access to a resource's bytes for reading them once. If the file is in memory, its own bytes are used, and
// no handle is made. The resource is released at the end of the scope, because units are large.
#pragma once
#include "files/resources/ResourceManager.h"

class ResourceBytes {
public:
    ResourceBytes(int32_t refnum, _ResourceType type, int32_t id) : m_err(RGetResChain(refnum)->RGet(type, id, &m_resource)) {}
    ~ResourceBytes()
    {
        if (!m_err)
            (void)m_resource->RRelease();  // fails for a changed resource, which remains loaded
    }
    ResourceBytes(const ResourceBytes&) = delete;
    ResourceBytes& operator=(const ResourceBytes&) = delete;

    MgErr Error() const { return m_err; }  // the error of RGet; call Data and Size only if there is none
    const uint8_t* Data() const { return m_resource->GetData(); }
    uint32_t Size() const { return uint32_t(m_resource->GetSize()); }

private:
    Resource* m_resource = nullptr;
    const MgErr m_err;
};
