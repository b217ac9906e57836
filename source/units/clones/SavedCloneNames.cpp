/*
 * Reads a unit's places from its saved data and merges in the places known to a host.
 * LoadCloneNames fetches the data and hands a reader to UnflattenNameMap, which builds a sorted
 * map aside and delivers it when complete. MergeNameMapFromHost has CheckMerge look for conflicts,
 * then forgets, renumbers and adds places. In both, a NewNameMap owns the entries until they are
 * handed over.
 */
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/JQDataReader.h"
#include "units/clones/CloneNames.h"
#include "units/clones/CloneNumbers.h"
#include "units/LoadInstrumentSource.h"
#include "units/OptionsToRead.h"

constexpr QuadChar kCloneNames = MakeQuadChar("CLNM");

namespace {

// A map that isn't in use yet. No place in it keeps a clone.
class NewNameMap {
public:
    explicit NewNameMap(std::unique_ptr<KQNameMapList> map = std::make_unique<KQNameMapList>()) : m_map(std::move(map)) {}
    ~NewNameMap()
    {
        // The list holds plain pointers, so the entries are deleted one by one. After Release
        // m_map is null and nothing is deleted.
        for (int32_t i = 0; m_map && i < m_map->Count(); i++)
            delete m_map->At(i);
    }
    NewNameMap(const NewNameMap&) = delete;
    NewNameMap& operator=(const NewNameMap&) = delete;
    KQNameMapList* operator->() const { return m_map.get(); }
    KQNameMapList& operator*() const { return *m_map; }
    std::unique_ptr<KQNameMapList> Release() { return std::move(m_map); }

private:
    std::unique_ptr<KQNameMapList> m_map;
};

}  // namespace

static std::unique_ptr<KQNameMap> ReadPlace(JQDataReader* reader, OrNull<JQContext*> context)
{
    auto place = std::make_unique<KQNameMap>();
    // This order is the stored format. The members patched and cachedClone aren't stored and keep
    // their defaults.
    reader->ReadNumbers(place->cloneNumber, place->node, place->callerCloneNumber);
    QualifiedName caller;
    OrThrow(caller.UnFlatten(reader));
    OrThrow(reader->GetError());
    place->caller = LinkIdentity::LinkIdentityOrEmptyPath(caller, context, nullptr);
    return place;
}

MgErr UnflattenNameMap(std::unique_ptr<KQNameMapList>* emptyMap, JQDataReader* reader, const LinkIdentity& unit)
{
    if (!reader || *emptyMap)
        return kArgErr;
    return CodeOf([&] {
        NewNameMap read;
        // A different first word yields a count of 0 and so an empty map, not an error.
        const uint32_t count = reader->ReadU32() == kCloneNames ? reader->ReadU32() : 0;
        OrThrow(reader->GetError());
        for (uint32_t i = 0; i < count; i++) {  // a count that is larger than the data ends in the reader's error
            std::unique_ptr<KQNameMap> place = ReadPlace(reader, unit.GetContext());
            // The unique_ptr gives up the place after Insert has succeeded; if Insert fails, it
            // still deletes it.
            OrThrow(read->Insert(place.get(), kListEnd));
            (void)place.release();
        }
        SortNameMap(&*read);
        *emptyMap = read.Release();
    });
}

MgErr LoadCloneNames(Gexon* unit, LoadInstrumentSource* source)
{
    int32_t exists = 0;
    if (source->Exists(kCloneNames, 0, &exists) || !exists)
        return kNoErr;
    UHandle data = nullptr;
    if (const MgErr err = source->GetHandle(kCloneNames, 0, &data))
        return err;
    if (!data || DSGetHandleSize(data) == 0)
        return kArgErr;
    MemInputBuf buffer(*data, DSGetHandleSize(data));
    // CodeOf catches what is thrown, so the handle is released below on failure too. The buffer
    // reads from the handle's memory, which must last until the reader is done.
    const MgErr err = CodeOf([&] {
        JQDataOptions options = OptionsToRead(unit->m_identity, gMGApp->GetJQAPIVersion());
        JQDataReader reader(&options, &buffer, GetNonSwappingEndianizer(), 0);
        return UnflattenNameMap(&unit->m_nameMap, &reader, unit->m_identity);
    });
    RRelease(data);
    return err;
}

static MgErr CheckMerge(const KQNameMapList& newMap, const KQNameMapList& old)
{
    for (const KQNameMap* place : old) {
        if (!place->patched)
            continue;
        // The clone number is ignored in this search, so a renumbered place is still found and
        // then compared: 3 in use here and 5 from the host ends in kFailureErr.
        const int32_t index = FindPlace(newMap, *place);
        if (index < 0) {
            DBG_REPORT(kDWarn, "Clone in use on target went away on host!");
            return kFailureErr;
        }
        if ((*(newMap.begin() + index))->cloneNumber != place->cloneNumber) {
            DBG_REPORT(kDWarn, "Clone in use on target changed name on host!");
            return kFailureErr;
        }
    }
    return kNoErr;
}

// Gives a place the host's number. A clone that is kept there has the old number, and could no longer be called, so
// it is disposed of.
static void TakeNumber(OrNull<Gexon*> original, KQNameMap* place, int32_t number)
{
    // A place in use has passed CheckMerge with an equal number and returns here, so its clone is
    // not disposed of.
    if (place->cloneNumber == number)
        return;
    DisposeCachedClone(place);
    place->cloneNumber = number;
    DBG_REPORT(kDPrintf, "Updated cNum in " << original << " kqnamemap!");
}

MgErr MergeNameMapFromHost(std::unique_ptr<KQNameMapList> newMap, Gexon* original)
{
    NewNameMap host(std::move(newMap));
    original->m_cloneNumbers = nullptr;  // the numbers in it are about to change
    if (!original->m_nameMap) {
        original->m_nameMap = host.Release();
        return kNoErr;
    }
    KQNameMapList& own = *original->m_nameMap;
    if (const MgErr err = CheckMerge(*host, own))
        return err;
    // Runs backwards because ForgetPlace removes entries. CheckMerge has made sure that no place
    // in use is among them.
    for (int32_t i = own.Count() - 1; i >= 0; i--)
        if (FindPlace(*host, *own.At(i)) < 0)
            ForgetPlace(original, &own, i);
    for (int32_t i = host->Count() - 1; i >= 0; i--) {
        KQNameMap* const place = host->At(i);
        // For an unknown place, index is the complement of its position: -3 gives ~(-3) = 2, and
        // inserting there keeps own sorted. An inserted place belongs to own, so its pointer is
        // taken out of host, whose destructor deletes the rest.
        const int32_t index = FindPlace(own, *place);
        if (index >= 0)
            TakeNumber(original, own.At(index), place->cloneNumber);
        else if (const MgErr err = own.Insert(place, ~index))
            return err;
        else
            host->Delete(i);
    }
    return kNoErr;
}
