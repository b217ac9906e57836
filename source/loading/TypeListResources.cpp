#include "loading/TypeListResources.h"
#include "core/DebugStream.h"
#include "files/resources/ResourceBytes.h"
#include "linker/graph/LinkIdentity.h"
#include "loading/containers/PackedLibraryFile.h"
#include "text/streams/ZUncompress.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"
#include "units/LoadInstrumentSource.h"
#include "units/OptionsToRead.h"

static MgErr ReadList(const ResourceBytes& resource, const JQDataOptions& options, TMTypeList* types)
{
    UnpackedBlock plain;
    if (const MgErr err = plain.Unpack(resource.Data(), resource.Size()))
        return err;
    return UnFlattenTypeList(options, plain.Data(), plain.Size(), types, nullptr, false, nullptr);
}

MgErr ReadTypeListResource(int32_t resFile, QuadChar resType, int32_t resId, const JQDataOptions& options, TMTypeList* types)
{
    constexpr uint32_t kFirstReliedOn = 0x08602039;
    const ResourceBytes resource(resFile, resType, resId);
    const MgErr missing = resource.Error();
    if (!missing)
        return ReadList(resource, options, types);
    if (missing == kMemErr)
        return missing;
    if (VersionShouldMutate(options.version, kFirstReliedOn))
        return kNoErr;
    DBG_REPORT(kDPrintf, "failed to load consolidated type list, err: " << missing << ", version: " << options.version);
    return missing;
}

MgErr ReadConsolidatedSrcTypes(int32_t resFile, int32_t resId, const JQDataOptions& options, OrNull<const TMTypeList*> libraryTypes,
                               TMTypeList* typesInOut)
{
    if ((libraryTypes && libraryTypes->GetNumTypes()) || typesInOut->GetNumTypes())
        return kNoErr;
    return ReadTypeListResource(resFile, kSrcTypesResource, resId, options, typesInOut);
}

MgErr ReadConsolidatedObjTypes(int32_t resFile, int32_t resId, const JQDataOptions& options, TMTypeList* types)
{
    return ReadTypeListResource(resFile, kObjTypesResource, resId, options, types);
}

MgErr ReadSrcTypesOfFile(const LinkIdentity& unit, LoadInstrumentSource* source, uint32_t version, TMTypeList* types)
{
    if (unit.IsInPackedLibrary())
        if (const MgErr err = JQLibpReadTypeList(unit, types); err != kResourceNotFoundErr)
            return err;
    return ReadConsolidatedSrcTypes(source->GetRFForHeap(), 0, OptionsToRead(unit, version), nullptr, types);
}
