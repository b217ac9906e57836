#include "server/methods/PanelValues.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/TempDatum.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/OwnValues.h"
#include "exec/panel/StatusLock.h"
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

MgErr ReadShownValue(DSHeader* header, const FPDCOInfoTableEntry* element, const TDR& type, TempDatum* value)
{
    value->Init(type);
    if (!value->GetData())
        return kMemErr;
    if (element->copyProcIdx != kSessionCopyProc)
        return ReadDCOTransferData(header, element->dcoIdx, value->GetData(), kTransferAlways, nullptr, nullptr);
    const StatusLock holder(DSFPStatus(header, element));
    return type.CopyData(DSData(header, element->transferOffset), value->GetData(), nullptr, 0);
}

static MgErr ReadValueOfCode(DSHeader* header, const FPDCOInfoTableEntry* element, const TDR& type, TempDatum* value)
{
    {
        const OwnValues own(header);
        if (const void* const datum = own.Find(element)) {
            value->Init(type);
            return value->GetData() ? type.CopyData(datum, value->GetData(), nullptr, 0) : kMemErr;
        }
    }
    return ReadShownValue(header, element, type, value);
}

MgErr GetCtlValueVariant(DataSpace* dataSpace, const FPDCOInfoTableEntry* element, bool ofCode, JqVariant** value)
{
    DSHeader* const header = dataSpace->Header();
    const TDR type = DCOValueType(header, element);
    TempDatum copy;
    if (const MgErr err = ofCode ? ReadValueOfCode(header, element, type, &copy) : ReadShownValue(header, element, type, &copy))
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
