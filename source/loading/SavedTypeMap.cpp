#include "loading/SavedTypeMap.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceBytes.h"
#include "text/streams/ZUncompress.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/CallTypeMap.h"
#include "types/core/TypeTransforms.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDVoid.h"

static MgErr ReadMap(int32_t resFile, int32_t resID, const JQDataOptions& options, std::vector<SavedType>* entries)
{
    constexpr uint32_t kLastPlain = 0x10006051;
    const ResourceBytes resource(resFile, kTypeMapResource, resID);
    if (resource.Error())
        return resource.Error();
    if (options.version <= kLastPlain)
        return ReadSavedTypes(options, resource.Data(), resource.Size(), entries, {.withExtras = true});
    UnpackedBlock plain;
    if (const MgErr err = plain.Unpack(resource.Data(), resource.Size()))
        return err;
    return ReadSavedTypes(options, plain.Data(), plain.Size(), entries, {.withExtras = true});
}

static MgErr RepairHeader(TDR& header, Bool32* headerRepaired)
{
    if (header.DataSize() == kDSHeaderSize)
        return kNoErr;
    if (!header.IsSizedBlock() && !header.IsRepeatedBlock())
        return kCorruptErr;
    *headerRepaired = 1;
    header = GetRepeatedBlockDSHeaderTD();
    return kNoErr;
}

// Adds flags that old versions didn't save yet, though their types had the properties.
static uint32_t CurrentFlags(const TDR& td, uint32_t flags, uint32_t version)
{
    constexpr uint32_t kLastUnmarked = 0x08006014;
    if (version > kLastUnmarked)
        return flags;
    if (td.IsFPDCOOpData() && !(flags & kTMEOperateData))
        return flags | kTMEOperateData;
    return td.IsChartHistTD() ? flags | kTMEChartHistory : flags;
}

static MgErr UpdateOperateData(TDR& td)
{
    TDWCluster cluster(td);
    const MgErr err = cluster.ReplaceEltTDAt(GetDCOOpDataFlagsDiagTD(), 0);
    if (!err)
        td = cluster.CheckIn();
    return err;
}

static MgErr AddSavedEntry(DSTM* map, TDR td, uint32_t flags, uint32_t version, Bool32* headerRepaired)
{
    constexpr uint32_t kNewOperateData = 0x08602027;
    MgErr err = kNoErr;
    if (!map->GetSize())
        err = RepairHeader(td, headerRepaired);
    else
        flags = CurrentFlags(td, flags, version);
    if (!err && flags & kTMEOperateData && VersionShouldMutate(version, kNewOperateData))
        err = UpdateOperateData(td);
    return err ? err : map->AddEntry(TypeMapEntry(td, flags));
}

MgErr LoadDSTMFromResource(DSTM* map, int32_t resFile, int32_t resId, const JQDataOptions& options, Bool32* headerRepairedInOut)
{
    constexpr uint32_t kLastWithoutMap = 0x08002128;
    if (!map->IsInitialized() || options.version <= kLastWithoutMap)
        return kFailureErr;
    // Each type with its flags. The last entry is void, and has the flags of the whole map.
    std::vector<SavedType> entries;
    if (const MgErr err = ReadMap(resFile, resId, options, &entries))
        return err;
    if (entries.size() < 2)
        return kCorruptErr;
    for (size_t i = 0; i < entries.size() - 1; i++)
        if (const MgErr err = AddSavedEntry(map, TDR(entries[i].td), entries[i].extra, options.version, headerRepairedInOut))
            return err;
    map->SetFlags(entries.back().extra);
    return kNoErr;
}

// -- Digests

static MgErr AddToDigest(const TypeMapEntry& entry, bool withoutTypedefs, TMTypeList& types, std::vector<int32_t>& words)
{
    constexpr uint32_t kFlagsOfNoInterest = 0x5800;
    TDR td = entry.GetTD();
    if (withoutTypedefs)
        RemoveTypeDefs(td, &td, true);
    if (!entry.HasStorage())
        td = TDWVoidBlock(td, nullptr).CheckIn();
    words.push_back(entry.GetFlags() & ~kFlagsOfNoInterest);
    return types.AddTD(td.GetTDImpPtr());
}

// Flattens the map in the form that files have.
static MgErr FlattenForDigest(const DSTM& map, bool withoutTypedefs, AutoDSHandle<UHandle>& flat)
{
    if (!map.IsInitialized())
        return kFailureErr;
    TMTypeList types;
    std::vector<int32_t> words;
    for (uint32_t i = 0; i < map.GetSize(); i++)
        if (const MgErr err = AddToDigest(map.GetTME(i), withoutTypedefs, types, words))
            return err;
    words.push_back(0);
    if (const MgErr err = types.AddTD(GetVoidTD().GetTDImpPtr()))
        return err;
    return FlattenListOfTypes(GetPersistTDDataCurrentVersion(), &types, words.data(), flat.Slot(), false, nullptr);
}

MgErr ComputeDSTMDigest(MD5Digest* digest, const DSTM& map, bool withoutTypedefs)
{
    ClearScrambledDigest(digest);
    AutoDSHandle<UHandle> flat;
    const MgErr err = CodeOf([&] { return FlattenForDigest(map, withoutTypedefs, flat); });
    if (!err)
        ComputeScrambledMD5(digest, *flat.Get(), DSGetHandleSize(flat));
    return err;
}
