#include "panels/units/ObjectReferences.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "net/NetErrors.h"
#include "server/AsyncRef.h"
#include <algorithm>

bool ReadObjRefMappingRecord(std::span<const uint8_t>* bytesInOut, JQObjReferenceInfo* info)
{
    if (bytesInOut->size() < sizeof *info)
        return false;
    uint32_t words[8];
    for (size_t i = 0; i < std::size(words); i++)
        words[i] = ReadBE32(bytesInOut->data() + 4 * i);
    *info = {words[0], words[1], words[7], words[4], words[2], {words[3], words[6], words[5]}};
    *bytesInOut = bytesInOut->subspan(sizeof *info);
    return true;
}

// -- Pairs

using Word = uint32_t JQObjReferenceInfo::*;

JQObjReferenceInfo* RJQObjectReferenceMapping::Find(Word word, uint32_t value)
{
    const auto found = std::ranges::find(m_infos, value, word);
    return found == m_infos.end() ? nullptr : &*found;
}

MgErr RJQObjectReferenceMapping::Get(Word word, uint32_t value, OrNull<JQObjReferenceInfo*> info) const
{
    const std::lock_guard lock(m_lock);
    const JQObjReferenceInfo* const found = const_cast<RJQObjectReferenceMapping*>(this)->Find(word, value);
    if (found && info)
        *info = *found;
    return found ? kNoErr : kArgErr;
}

MgErr RJQObjectReferenceMapping::Add(const JQObjReferenceInfo& info)
{
    return CodeOf([&] {
        const std::lock_guard lock(m_lock);
        m_infos.push_back(info);
    });
}

MgErr RJQObjectReferenceMapping::Delete(uint32_t localRef)
{
    const std::lock_guard lock(m_lock);
    return std::erase_if(m_infos, [=](const JQObjReferenceInfo& info) { return info.local == localRef; }) ? kNoErr : kArgErr;
}

MgErr RJQObjectReferenceMapping::AssociateRemoteRefWithLocalRef(uint32_t localRef, uint32_t remoteRef)
{
    const std::lock_guard lock(m_lock);
    JQObjReferenceInfo* const found = Find(&JQObjReferenceInfo::local, localRef);
    if (found)
        found->remote = remoteRef;
    return found ? kNoErr : kArgErr;
}

MgErr RJQObjectReferenceMapping::AssociateLocalRefWithRemoteRef(uint32_t localRef, uint32_t remoteRef)
{
    const std::lock_guard lock(m_lock);
    JQObjReferenceInfo* const found = Find(&JQObjReferenceInfo::remote, remoteRef);
    if (!found)
        return kArgErr;
    found->local = localRef;
    // Removes entries that were added before the object had a remote number: a search would find them first.
    std::erase_if(m_infos, [=](const JQObjReferenceInfo& info) { return info.local == localRef && !info.remote; });
    return kNoErr;
}

void RJQObjectReferenceMapping::UnresolveAll()
{
    const std::lock_guard lock(m_lock);
    for (JQObjReferenceInfo& info : m_infos)
        info.remote = 0;
}

MgErr RJQObjectReferenceMapping::GetNext(JQObjReferenceInfo* info)
{
    const std::lock_guard lock(m_lock);
    if (m_infos.empty())
        return kArgErr;
    *info = m_infos.front();
    m_infos.pop_front();
    return kNoErr;
}

MgErr RJQObjectReferenceMapping::GetByRemote(uint32_t remoteRef, OrNull<JQObjReferenceInfo*> info) const
{
    return Get(&JQObjReferenceInfo::remote, remoteRef, info);
}

MgErr RJQObjectReferenceMapping::GetRemoteRefOrRecipe(uint32_t localRef, uint32_t* remoteRef, OrNull<JQObjReferenceInfo*> info) const
{
    JQObjReferenceInfo found = {};
    const MgErr err = Get(&JQObjReferenceInfo::local, localRef, &found);
    *remoteRef = found.remote;
    if (info && !err)
        *info = found;
    return err;
}

int32_t RJQObjectReferenceMapping::NElts() const
{
    const std::lock_guard lock(m_lock);
    return int32_t(m_infos.size());
}

void RJQObjectReferenceMapping::Clear()
{
    const std::lock_guard lock(m_lock);
    m_infos.clear();
}

// -- Calls

MgErr RJQAsyncRefList::Add(AsyncRef* ref, uint32_t sequence, uint32_t localRef, OrNull<const Gexon*> unit)
{
    return CodeOf([&] {
        const std::lock_guard lock(m_lock);
        m_calls.push_back({ref, localRef, sequence, unit});
    });
}

AsyncRef* RJQAsyncRefList::Get(uint32_t sequence, uint32_t* localRef)
{
    const std::lock_guard lock(m_lock);
    const auto found = std::ranges::find(m_calls, sequence, &Call::sequence);
    if (found == m_calls.end())
        return nullptr;
    const Call call = *found;
    m_calls.erase(found);
    *localRef = call.extra;
    return call.ref;
}

void RJQAsyncRefList::Renumber(uint32_t formerSequence, uint32_t sequence)
{
    const std::lock_guard lock(m_lock);
    if (const auto found = std::ranges::find(m_calls, formerSequence, &Call::sequence); found != m_calls.end())
        found->sequence = sequence;
}

MgErr RJQAsyncRefList::AfterSending(MgErr err, OrNull<const AsyncRef*> ref, uint32_t sequence)
{
    uint32_t extra = 0;
    const bool isCallers = !ref || (err && Get(sequence, &extra));  // false if the end of the connection has already finished the call
    return isCallers ? err : kInProgressErr;
}

AsyncRef* RJQAsyncRefList::TakeLast(OrNull<const Gexon*> unit)
{
    const std::lock_guard lock(m_lock);
    for (size_t i = m_calls.size(); i-- > 0;) {
        if (unit && m_calls[i].unit != unit)
            continue;
        AsyncRef* const ref = m_calls[i].ref;
        m_calls.erase(m_calls.begin() + int32_t(i));
        return ref;
    }
    return nullptr;
}

bool RJQAsyncRefList::IsEmpty()
{
    const std::lock_guard lock(m_lock);
    return m_calls.empty();
}

// Finishes calls without holding the lock, because the code that is called back may make new calls.
void RJQAsyncRefList::SignalAll(MgErr err, OrNull<const Gexon*> unit)
{
    while (AsyncRef* const ref = TakeLast(unit)) {
        ref->Finish(err, "", nullptr);
        delete ref;
    }
}
