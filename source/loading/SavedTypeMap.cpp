#include "loading/SavedTypeMap.h"
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceManager.h"
#include "text/streams/ZUncompress.h"
#include "types/catalogue/UnitTDs.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"

static constexpr uint32_t kDSHeaderSize = 516;

const TDR& GetRepeatedBlockDSHeaderTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRRepeatedBlock(TDWRepeatedBlock(kDSHeaderSize, GetuB(), nullptr)); });
}

// Saved maps

static MgErr GetSavedMap(int32_t resFile, int32_t resID, uint32_t version, AutoDSHandle<UHandle>& map)
{
    constexpr uint32_t kLastPlain = 0x10006051;
    UHandle resource = nullptr;
    if (const MgErr err = RGet(resFile, kTypeMapResource, resID, &resource))
        return err;
    if (version <= kLastPlain) {
        map.Reset(resource);
        return RDetach(resource);
    }
    const MgErr err = ZUncompressDataChecked(resource, map.Slot());
    RRelease(resource);
    return err;
}

static MgErr RepairHeader(TDR& header, int32_t* headerRepaired)
{
    if (header.DataSize() == kDSHeaderSize)
        return kNoErr;
    if (!header.IsSizedBlock() && !header.IsRepeatedBlock())
        return kCorruptErr;
    *headerRepaired = 1;
    header = GetRepeatedBlockDSHeaderTD();
    return kNoErr;
}

// What old versions did not mark yet, they had nevertheless.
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
    const MgErr err = cluster.ReplaceEltTDAt(GetDCOOpDataFlagsDiagTD().CloneOrCheckOut(), 0);
    if (!err)
        td = cluster;
    return err;
}

static MgErr AddSavedEntry(DSTM* map, TDR td, uint32_t flags, uint32_t version, int32_t* headerRepaired)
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

MgErr LoadDSTMFromResource(DSTM* map, int32_t resFile, int32_t resID, const JQDataOptions& options, int32_t* headerRepaired)
{
    constexpr uint32_t kLastWithoutMap = 0x08002128;
    if (!map->IsInitialized() || options.version <= kLastWithoutMap)
        return kFailureErr;
    AutoDSHandle<UHandle> saved;
    if (const MgErr err = GetSavedMap(resFile, resID, options.version, saved))
        return err;

    // One word for each type. The last type is void: its word belongs to the whole map.
    TMTypeList types;
    AutoDSPtr<int32_t*> words;
    if (const MgErr err = UnFlattenTypeListHandle(options, saved, &types, words.Slot(), false, nullptr))
        return err;
    const int32_t entries = types.GetNumTypes() - 1;
    if (entries < 1)
        return kCorruptErr;
    for (int32_t i = 0; i < entries; i++)
        if (const MgErr err = AddSavedEntry(map, TDR(types.GetTD(i)), words[i], options.version, headerRepaired))
            return err;
    map->SetFlags(words[entries]);
    return kNoErr;
}
