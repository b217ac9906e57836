#include "loading/TypeListResources.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceManager.h"
#include "linker/graph/LinkIdentity.h"
#include "loading/LoadInstrumentSource.h"
#include "loading/containers/PackedLibraryFile.h"
#include "text/streams/ZUncompress.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"

static MgErr ReadList(UHandle resource, const JQContext* context, uint32_t version, TMTypeList* types)
{
    AutoDSHandle<UHandle> plain;
    if (const MgErr err = ZUncompressDataChecked(resource, plain.Slot()))
        return err;
    const JQDataOptions options(nullptr, context, version, false, false);
    return UnFlattenTypeListHandle(options, plain, types, nullptr, false, nullptr);
}

MgErr ReadTypeListResource(int32_t resFile, QuadChar resType, int32_t resID, const JQContext* context, uint32_t version, TMTypeList* types)
{
    constexpr uint32_t kFirstReliedOn = 0x08602039;
    UHandle resource = nullptr;
    const MgErr missing = RGet(resFile, resType, resID, &resource);
    if (!missing) {
        const MgErr err = ReadList(resource, context, version, types);
        RRelease(resource);
        return err;
    }
    if (missing == kMemErr)
        return missing;
    if (VersionShouldMutate(version, kFirstReliedOn))
        return kNoErr;
    DBG_REPORT(kDPrintf, "failed to load consolidated type list, err: " << missing << ", version: " << version);
    return missing;
}

MgErr ReadConsolidatedSrcTypes(int32_t resFile, int32_t resID, const JQContext* context, uint32_t version, const TMTypeList* libraryTypes,
                               TMTypeList* types)
{
    if ((libraryTypes && libraryTypes->GetNumTypes()) || types->GetNumTypes())
        return kNoErr;
    return ReadTypeListResource(resFile, kSrcTypesResource, resID, context, version, types);
}

MgErr ReadConsolidatedObjTypes(int32_t resFile, int32_t resID, const JQContext* context, uint32_t version, TMTypeList* types)
{
    return ReadTypeListResource(resFile, kObjTypesResource, resID, context, version, types);
}

MgErr ReadSrcTypesOfFile(const LinkIdentity& unit, LoadInstrumentSource* source, uint32_t version, TMTypeList* types)
{
    if (unit.IsInPackedLibrary())
        if (const MgErr err = JQLibpReadTypeList(unit, types); err != kResourceNotFoundErr)
            return err;
    return ReadConsolidatedSrcTypes(source->GetRFForHeap(), 0, unit.GetContext(), version, nullptr, types);
}
