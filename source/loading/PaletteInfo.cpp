#include "loading/PaletteInfo.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "linker/graph/LinkIdentity.h"
#include "loading/LoadSources.h"
#include "loading/TypeListResources.h"
#include "loading/TypeResources.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataOptions.h"
#include <utility>

// Returns null without an error if the unit has no such resource.
static MgErr TakeHandle(LoadInstrumentSource* source, QuadChar type, AutoDSHandle<UHandle>* out)
{
    UHandle data = nullptr;
    if (source->GetHandle(type, 0, &data))
        return kNoErr;
    const MgErr err = RDetach(data);
    out->Reset(err ? nullptr : data);
    return err;
}

static MgErr FillPaletteInfo(PaletteInfo* info, LoadInstrumentSource* source, const JQDataOptions& options)
{
    static constexpr uint8_t kNoName[] = {0};
    info->isInstance = source->IsInstanceKQ(kNoName, false);
    for (const auto& [type, handle] : {std::pair(MakeQuadChar("ICON"), &info->icon), std::pair(MakeQuadChar("icl8"), &info->icon8)})
        if (const MgErr err = TakeHandle(source, type, handle))
            return err;
    // A unit without a connector pane can't be called, but is still shown.
    (void)ReadTypeResourceFromSource(options, &info->connectorPane, source, kConnectorPaneResource, 0);
    (void)ReadTypeResourceFromSource(options, &info->controlPane, source, MakeQuadChar("CPC2"), 0);
    (void)ReadTypeResourceFromSource(options, &info->indicatorPane, source, MakeQuadChar("CPD2"), 0);
    for (const auto& [type, handle] : {std::pair(MakeQuadChar("STRG"), &info->strings), std::pair(MakeQuadChar("HLPP"), &info->helpPath)})
        if (const MgErr err = TakeHandle(source, type, handle))
            return err;
    if (!TakeHandle(source, MakeQuadChar("HLPT"), &info->helpTag)) {
        info->hasExamples = source->HasExamplesResource(0);
        (void)TakeHandle(source, MakeQuadChar("TITL"), &info->title);
    }
    return kNoErr;
}

static MgErr ReadAndClose(PaletteInfo* info, LoadInstrumentSource* source, uint32_t version, OrNull<TMTypeList*> types)
{
    const MgErr err = CodeOf([&] {
        TMTypeList own;
        JQDataOptions options(nullptr, gMyComputerJQContext, version);
        if (!types)
            (void)ReadConsolidatedSrcTypes(source->GetRFForHeap(), 0, options, nullptr, &own);
        options.SetSharedTypeList(types ? types : &own);
        return FillPaletteInfo(info, source, options);
    });
    (void)source->Close(nullptr);  // it was only read
    return err;
}

MgErr ReadKQInfoForPalette(PaletteInfo* info, uint32_t version, UHandle fileGivenAway, OrNull<TMTypeList*> types)
{
    LoadInstrumentSource* source = nullptr;
    const MgErr err = OpenKQSourceFromHandle(&source, fileGivenAway, kTakesHandle);
    return err ? err : ReadAndClose(info, source, version, types);
}

MgErr ReadKQInfoForPalette(const PathRef& file, PaletteInfo* info, uint32_t version)
{
    LoadInstrumentSource* source = nullptr;
    const MgErr err = CodeOf([&] {
        return OpenKQFileSourceAtPath(&source, LinkIdentity::LinkIdentityFromPath(&file, gMyComputerJQContext), true);
    });
    return err ? err : ReadAndClose(info, source, version, nullptr);
}
