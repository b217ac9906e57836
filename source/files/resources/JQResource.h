// A resource in memory: either a handle, or bytes inside an image of the file. Such bytes are copied to a handle
// when one is needed.
#pragma once
#include "files/resources/ResFile.h"

class JQResFile;
struct ResEntry;

class JQResource : public Resource {
public:
    struct HandleLink;  // links resources in the table that finds them by their handles

    JQResource(JQResFile* file, _ResourceType type, int32_t id, OrNull<UHandle> handleGivenAway);
    JQResource(JQResFile* file, _ResourceType type, int32_t id, const uint8_t* mappedToKeep, int32_t size);
    ~JQResource() override;

    MgErr RRelease() override;
    MgErr RChanged() override;
    MgErr DetachResource() override;
    MgErr RSetAttrs(ResAttribute attributes) override;
    MgErr RSize(int32_t* size) const override;
    MgErr RGetInfo(OrNull<int32_t*> id, OrNull<_ResourceType*> type, OrNull<PStr> name) const override;
    MgErr RGetAttrs(ResAttribute* attributes) const override;
    UHandle GetSharedDSHandle() const override;
    MgErr DetachHandle() override;
    int32_t GetSize() const override;
    const uint8_t* GetData() const override;
    bool ContainsHandle(OrNull<UHandle> handle) const override { return handle && handle == m_handle; }

    _ResourceType Type() const { return m_type; }
    int32_t Id() const { return m_id; }
    bool HoldsData() const { return m_handle || m_mapped; }  // false after its handle was detached
    bool IsOf(const JQResFile* file) const { return m_file == file; }

private:
    ResEntry* Entry() const;  // null after it was detached
    void SetHandle(OrNull<UHandle> handle) const;

    JQResFile* m_file;
    _ResourceType m_type;
    int32_t m_id;
    mutable UHandle m_handle = nullptr;
    JQResource* m_nextOfHandle = nullptr;
    const uint8_t* m_mapped = nullptr;
    int32_t m_mappedSize = 0;
};

// Finds the loaded resource, of any open file, that has given out this handle; null if there is none. Call with
// gRsrcRights held.
JQResource* FindResourceOfHandle(UHandle handle);
