/*
 * Ties a loaded resource to its entry in the file's map and to a global index from handles to
 * resources. Methods that need the entry fetch it anew through Entry(), under gRsrcRights, and
 * fail with kResourceNotFoundErr once the resource is detached. Changes are recorded as flags in
 * the entry and the file, and a resource with unsaved data can be neither released nor detached.
 * Methods that hold gRsrcRights call others that take it again, so that lock must be recursive.
 */
#include "files/resources/JQResource.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/lists/HashChains.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "files/resources/JQResFile.h"
#include "text/strings/StringUtils.h"
#include <utility>

// Callers name resources by their handles. One index for all files is always up to date, whereas a cache
// would have to be emptied whenever a file changes.
struct JQResource::HandleLink {
    static JQResource*& Next(JQResource* resource) { return resource->m_nextOfHandle; }
    // Handles are aligned addresses, so their low bits carry no information. With 8-byte pointers,
    // 0x1000 and 0x1008 become 0x200 and 0x201 and differ in the lowest bit.
    static uint32_t Hash(UHandle handle) { return uint32_t(reinterpret_cast<uintptr_t>(handle) / sizeof(*handle)); }
    static uint32_t Hash(const JQResource* resource) { return Hash(resource->m_handle); }
};
static HashChains<JQResource, JQResource::HandleLink> gResourcesByHandle;

JQResource* FindResourceOfHandle(UHandle handle)
{
    // Different handles can share a hash, so the handle itself is compared too. A null handle
    // matches nothing.
    const auto hasIt = [=](const JQResource* resource) { return resource->ContainsHandle(handle); };
    return gResourcesByHandle.Find(JQResource::HandleLink::Hash(handle), hasIt);
}

JQResource::JQResource(JQResFile* file, _ResourceType type, int32_t id, OrNull<UHandle> handleGivenAway) : m_file(file), m_type(type), m_id(id)
{
    SetHandle(handleGivenAway);
}

// The bytes are not copied: they must stay in place for as long as the resource refers to them.
// Having no handle yet, the resource is not in the index.
JQResource::JQResource(JQResFile* file, _ResourceType type, int32_t id, const uint8_t* mappedToKeep, int32_t size)
    : m_file(file), m_type(type), m_id(id), m_mapped(mappedToKeep), m_mappedSize(size)
{
}

JQResource::~JQResource()
{
    ThMutexHolder lock(gRsrcRights);
    UHandle handle = m_handle;
    // Leave the index before the handle is disposed; otherwise a new handle at the same address
    // could lead to this dying resource.
    SetHandle(nullptr);
    DSDisposeHandle(handle);
}

void JQResource::SetHandle(OrNull<UHandle> handle) const
{
    // The index finds the chain by hashing m_handle, so removal has to come before the assignment
    // and adding after it.
    if (m_handle)
        gResourcesByHandle.Remove(const_cast<JQResource*>(this));
    m_handle = handle;
    if (m_handle)
        gResourcesByHandle.Add(const_cast<JQResource*>(this));
}

ResEntry* JQResource::Entry() const
{
    ResEntry* entry = m_file ? m_file->m_map.Find(m_type, m_id) : nullptr;
    // The entry may exist while another object, or none, is loaded for it. Then this resource no
    // longer speaks for the entry.
    return entry && entry->loaded == this ? entry : nullptr;
}

MgErr JQResource::RRelease()
{
    ThMutexHolder lock(gRsrcRights);
    ResEntry* entry = Entry();
    if (!entry) {
        DBG_REPORT(kDWarnInternal, "Releasing a non-resource");
        return kResourceNotFoundErr;
    }
    if (entry->unsaved) {
        DBG_REPORT(kDWarnInternal, "!!! Tried to release a changed resource");
        return kArgErr;
    }
    // Clear the pointer first, or the map would lead to a deleted object. After the delete no
    // member may be used.
    entry->loaded = nullptr;
    delete this;
    return kNoErr;
}

MgErr JQResource::RChanged()
{
    ThMutexHolder lock(gRsrcRights);
    ResEntry* entry = Entry();
    if (!entry)
        return kResourceNotFoundErr;
    if (MgErr err = m_file->Writable())
        return err;
    entry->unsaved = true;
    m_file->MarkChanged();
    return kNoErr;
}

MgErr JQResource::DetachResource()
{
    ThMutexHolder lock(gRsrcRights);
    ResEntry* entry = Entry();
    if (!entry)
        return kResourceNotFoundErr;
    if (entry->unsaved) {
        DBG_REPORT(kDWarnInternal, "!!! Tried to detach a changed resource");
        return kResourceNotFoundErr;
    }
    // With both links cut, Entry() returns null, so DetachHandle makes no copy and the caller gets
    // the only handle. The object itself is not deleted here.
    entry->loaded = nullptr;
    m_file = nullptr;
    return DetachHandle();
}

MgErr JQResource::DetachHandle()
{
    ThMutexHolder lock(gRsrcRights);
    AutoDSHandle<UHandle> copy(nullptr);
    if (ResEntry* entry = Entry(); entry && entry->unsaved)  // the data exists only in memory
        if (MgErr err = DSCopyHandle(copy.Slot(), m_handle))
            return err;
    // The old handle leaves the index and now belongs to the caller. The resource goes on with the
    // copy if its data was unsaved, and otherwise with no handle.
    if (MgErr err = CodeOf([&] { SetHandle(copy); }))
        return err;
    copy.Detach();
    m_mapped = nullptr;
    m_mappedSize = 0;
    return kNoErr;
}

MgErr JQResource::RSetAttrs(ResAttribute attributes)
{
    ThMutexHolder lock(gRsrcRights);
    ResEntry* entry = Entry();
    if (!entry)
        return kResourceNotFoundErr;
    if (MgErr err = m_file->Writable())
        return err;
    // kResChanged is not stored with the attributes but as unsaved, and RGetAttrs adds it again.
    // Passing attributes without that bit does not clear unsaved, so pending data cannot be
    // forgotten this way.
    entry->attributes = attributes & ~kResChanged;
    entry->unsaved |= (attributes & kResChanged) != 0;
    m_file->MarkChanged();
    return kNoErr;
}

MgErr JQResource::RGetAttrs(ResAttribute* attributes) const
{
    ThMutexHolder lock(gRsrcRights);
    ResEntry* entry = Entry();
    if (!attributes || !entry)
        return attributes ? kResourceNotFoundErr : kArgErr;
    *attributes = entry->attributes | (entry->unsaved ? kResChanged : kResNoAttributes);
    return kNoErr;
}

MgErr JQResource::RSize(int32_t* size) const
{
    if (!size)
        return kArgErr;
    *size = GetSize();
    return kNoErr;
}

MgErr JQResource::RGetInfo(OrNull<int32_t*> id, OrNull<_ResourceType*> type, OrNull<PStr> name) const
{
    ThMutexHolder lock(gRsrcRights);
    ResEntry* entry = Entry();
    if (!entry)
        return kResourceNotFoundErr;
    if (id)
        *id = m_id;
    if (type)
        *type = m_type;
    if (name)
        StdStringToPStr(entry->name, name);
    return kNoErr;
}

UHandle JQResource::GetSharedDSHandle() const
{
    ThMutexHolder lock(gRsrcRights);
    AutoDSHandle<UHandle> copy(nullptr);
    // The first call copies the mapped bytes to a handle and enters it in the index; later calls
    // return that same handle, which the resource still owns.
    if (!m_handle && m_mapped && DSCopyBlockToHandle(copy.Slot(), m_mapped, uint32_t(m_mappedSize)) == kNoErr &&
        CodeOf([&] { SetHandle(copy); }) == kNoErr)
        copy.Detach();
    return m_handle;
}

int32_t JQResource::GetSize() const { return m_mapped ? m_mappedSize : m_handle ? int32_t(DSGetHandleSize(m_handle)) : 0; }
const uint8_t* JQResource::GetData() const { return m_mapped ? m_mapped : m_handle ? *m_handle : nullptr; }
