#include "server/methods/PanelValues.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/TempDatum.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/OwnValues.h"
#include "loading/LoadSources.h"
#include "types/core/variants/JqVariant.h"
#include "units/Gexon.h"
#include "units/LoadInstrumentSource.h"
#include <cstring>
#include <memory>
#include <utility>

void GetCtlTypeName(const DataSpace* dataSpace, const FPDCOInfoTableEntry* element, PStr name)
{
    PStrCpy(name, DCOValueType(dataSpace->Header(), element).GetName());
}

MgErr GetCtlValueVariant(DataSpace* dataSpace, const FPDCOInfoTableEntry* element, bool ofCode, JqVariant** value)
{
    DSHeader* const header = dataSpace->Header();
    const TDR type = DCOValueType(header, element);
    TempDatum copy;
    copy.Init(type);
    if (!copy.GetData())
        return kMemErr;
    if (const MgErr err = ofCode ? CopyOwnValue(header, element, copy.GetData())
                                 : ReadDCOTransferData(header, element->dcoIdx, copy.GetData(), kTransferAlways, nullptr, nullptr))
        return err;
    return CodeOf([&] {
        if (!*value)
            *value = new JqVariant;
        return (*value)->SetContents(copy.GetData(), type);
    });
}

// -- Icons

namespace {
struct IconKind {
    QuadChar resource;
    int32_t bits;
};
}  // namespace
static constexpr IconKind kIcons[] = {{MakeQuadChar("ICON"), 1}, {MakeQuadChar("icl4"), 4}, {MakeQuadChar("icl8"), 8}};

static MgErr ReadIcon(LoadInstrumentSource* source, const IconKind& icon, ImageRec* image)
{
    constexpr int32_t kRowsAndBytes = 32 * 32 / 8;
    const int32_t size = icon.bits * kRowsAndBytes;
    UHandle data = nullptr;
    if (const MgErr err = source->GetHandle(icon.resource, 0, &data))
        return err;
    if (!data || int32_t(DSGetHandleSize(data)) < size)
        return kArgErr;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(&image->image, size + int32_t(sizeof size)))
        return err;
    std::memcpy(*image->image, &size, sizeof size);
    std::memcpy(*image->image + sizeof size, *data, size_t(size));
    image->kind = 0;
    image->depth = icon.bits;
    image->left = image->top = 0;
    image->right = image->bottom = 32;
    return kNoErr;
}

MgErr GetKQIconImage(Gexon* unit, ImageRec* imageInOut, int32_t depthCode)
{
    for (UHandle* handle : {&imageInOut->mask, &imageInOut->colors})
        DSDisposeHandle(std::exchange(*handle, nullptr));
    if (!unit || depthCode < 1 || depthCode > int32_t(std::size(kIcons)))
        return kArgErr;
    const IconKind& icon = kIcons[depthCode - 1];
    if (unit->m_loadSource)
        return ReadIcon(unit->m_loadSource, icon, imageInOut);
    LoadInstrumentSource* source = nullptr;
    if (OpenKQFileSourceAtPath(&source, unit->m_identity, true))
        return kArgErr;
    const MgErr err = ReadIcon(source, icon, imageInOut);
    (void)source->Close(nullptr);
    return err;
}
