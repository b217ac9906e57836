/*
 * Maps the bytes of saved type records to the descriptors built from them. The InterfaceFlatCache
 * constructor turns a record into a key and LookUpFlatData searches for it; after a miss, the
 * caller builds the type and passes it to Remember. The map is shared between readers and guarded
 * by one mutex, which Init must create before anything can be stored. Entries hold references, so
 * they keep their descriptors alive until Clear.
 */
#include "types/core/saved/FlatTypeCache.h"
#include "core/threads/ThMutex.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include <cstring>
#include <unordered_map>

static ThMutex gFlatCacheMutex;  // guards gTypesByRecord and gCollecting; null while there is no cache
static std::unordered_map<std::string, TDImpPtr> gTypesByRecord;
static bool gCollecting;

MgErr FlattenedTypeCache::Init() { return gFlatCacheMutex ? kNoErr : ThMutexCreate(&gFlatCacheMutex, "FlatCacheMutex"); }

void FlattenedTypeCache::Uninit()
{
    // Must come first, as it locks the mutex that is destroyed next.
    Clear();
    ThMutexDestroy(std::exchange(gFlatCacheMutex, nullptr));
}

void FlattenedTypeCache::Clear()
{
    decltype(gTypesByRecord) dropped;  // destroyed after the lock is released, since descriptors may be destroyed with it
    const ThMutexHolder hold(gFlatCacheMutex);
    if (!gTypesByRecord.empty())
        dropped.swap(gTypesByRecord);
}

void SetGarbageCollectingTDs(bool collecting)
{
    {
        const ThMutexHolder hold(gFlatCacheMutex);
        gCollecting = collecting;
    }
    // Follows the change of the flag, so that no Remember can refill the map between clearing and
    // collecting.
    FlattenedTypeCache::Clear();
}

void FlatDataCacheHelper::ConvertTypeRef()
{
    const uint32_t start = GetBuffer()->GetBytesRead();
    const int32_t index = ReadVariableSizeField();
    if (GetError())
        return;
    const TDImp* const td = m_types->GetTypeByIndex(index).Get();
    // Zeroes the index instead of removing it, because the cursor's position must remain the
    // position in the key. Index 3 in one list and 7 in another then give equal keys if they take
    // equally many bytes and lead to the same descriptor.
    memset(m_key->data() + start, 0, GetBuffer()->GetBytesRead() - start);
    m_key->append(reinterpret_cast<const char*>(&td), sizeof td);
}

static bool PassOverParts(FlatDataCacheHelper& cursor, uint16_t word)
{
    // A typedef wraps another type: its own parts and one more field are skipped, then the inner
    // type's code word selects the kind for the rest.
    if (uint8_t(word) == kTCTypedef) {
        TDTypedefImp(0).ConvertTDIndicesToTDImpPtrs(&cursor);
        cursor.ReadVariableSizeField();
        word = cursor.ReadU16();
    }
    TDTypeFactory* const factory = gTypeFactories[uint8_t(word)];
    const TDImpPtr kind = factory ? factory->CreateUnflattenHandler(uint8_t(word)) : nullptr;
    if (kind)
        kind->ConvertTDIndicesToTDImpPtrs(&cursor);
    return kind && !cursor.GetError();
}

InterfaceFlatCache::InterfaceFlatCache(TDDataReader* reader, uint32_t recordEnd, uint16_t codeAndFlags) : m_reader(reader), m_end(recordEnd)
{
    // A record of a renamed library gives another descriptor than the same bytes elsewhere, so it isn't cached.
    if (!gEnableFlatTypeCache || reader->GetDataOptions()->renamed || reader->GetVersion() != GetPersistTDDataCurrentVersion()->version ||
        reader->GetEndianizer() != GetNonSwappingEndianizer())
        return;
    // The key contains neither version nor byte order, which is why only the current version in
    // native order gets this far. Wherever the constructor returns early, the key stays empty and
    // the record is neither looked up nor stored.
    const uint32_t size = m_end - reader->GetBuffer()->GetBytesRead();
    MgErr err = kNoErr;
    uint32_t there = 0;
    const uint8_t* const record = reader->GetBuffer()->GetDataPointer(size, err, &there, true);
    if (there < size)
        return;
    m_key.assign(record, record + size);
    MemInputBuf parts(record, size);
    FlatDataCacheHelper cursor(reader, &parts, &m_key);
    if (PassOverParts(cursor, codeAndFlags))
        m_key.append(reinterpret_cast<const char*>(&codeAndFlags), sizeof codeAndFlags);
    else
        m_key.clear();
}

TDImpPtr InterfaceFlatCache::LookUpFlatData()
{
    if (m_key.empty())
        return nullptr;
    const ThMutexHolder hold(gFlatCacheMutex);
    const auto found = gTypesByRecord.find(m_key);
    if (found == gTypesByRecord.end())
        return nullptr;
    m_reader->Skip(m_end - m_reader->GetBuffer()->GetBytesRead());
    // The reference is copied while the lock is held, so a concurrent Clear can't destroy the
    // descriptor first.
    return found->second;
}

// Stores the type only if reading ended where the record's size says: the next look-up skips the record by that size.
void InterfaceFlatCache::Remember(const TDImpPtr& tdOrNone)
{
    if (m_key.empty() || m_reader->GetBuffer()->GetBytesRead() != m_end)
        return;
    const ThMutexHolder hold(gFlatCacheMutex);
    if (gFlatCacheMutex && !gCollecting)
        gTypesByRecord.try_emplace(std::move(m_key), tdOrNone);
}
