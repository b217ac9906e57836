#include "panels/units/KQImage.h"
#include "context/ContextIterators.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "exec/dataspace/DataSpaceChain.h"
#include "files/resources/ResFile.h"
#include "loading/KQFileFacts.h"
#include "loading/KQFiles.h"
#include "loading/KQRF.h"
#include "loading/LoadSteps.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "net/PacketBlocks.h"
#include "panels/units/DSPackage.h"
#include "panels/units/UnitImages.h"
#include "panels/updates/PanelUpdate.h"
#include "text/strings/PString.h"
#include "types/core/variants/TagDataTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "units/Gexon.h"
#include "units/LoadInstrumentSource.h"
#include <cstring>

// -- The file

// Returns the path of the unit's original: a unit that was made from another one has no file of its own.
static PathRef TemplatePath(const Gexon* unit)
{
    JqVariant* value = nullptr;
    if (!unit->m_tagData || unit->m_tagData->Get("SourceTemplateKQPath", nullptr, nullptr, &value))
        return PathRef();
    const std::unique_ptr<JqVariant> holder(value);
    const bool isPath = value && value->GetData() && value->GetType().GetTypeCode() == GetPathTD().GetTypeCode();
    return isPath ? **static_cast<Path*>(value->GetData()) : PathRef();
}

// Returns an error if the file has been replaced since the unit was loaded.
static MgErr CheckSignature(const Gexon* unit, const PathRef& file)
{
    const JQGuidType loaded = GetKQSignature(unit, 0);
    JQGuidType stored;
    if (const MgErr err = GetKQSignaturesFromFile(file, &stored, nullptr, false))
        return err;
    if (!std::memcmp(&stored, &loaded, sizeof stored))
        return kNoErr;
    DBG_REPORT(kDPrintf, unit->m_identity << " DiskImage does not match with KQ in memory");
    return kNotFoundErr;
}

static MgErr ReadUnitFile(const Gexon* unit, UHandle* image)
{
    LoadInstrumentSource* source = nullptr;
    LinkIdentity identity = unit->m_identity;
    if (identity.HasEmptyPath()) {
        const PathRef file = TemplatePath(unit);
        identity = LinkIdentity::LinkIdentityFromPath(&file, unit->GetContext());
    }
    if (const PathRef& file = *identity.GetRawPath(); file.IsFile())  // false if the unit is stored inside another file
        if (CheckSignature(unit, file))
            return kNotFoundErr;
    (void)OpenKQSourceForIdentity(identity, &source);
    if (!source)
        return kNotFoundErr;
    const MgErr err = RGetResFile(source->GetKQRFForHeap()->GetFileRF())->RGetMemFileHandle(image);
    (void)source->Close(nullptr);
    return err;
}

MgErr GetKQImage(Gexon* unit, QuadChar platform, bool allowNone, UHandle* image)
{
    *image = nullptr;
    if (unit->m_persistFlags1 & kKQNoDiagram) {
        if (!KQLoadStateIs(unit, platform) || unit->m_instrState & kKQNeedsCompile) {
            DBG_REPORT(kDPrintf, unit << " without block diagram is not compiled with codeID = " << DbgFmtHex(platform));
            return kNoCodeForPlatformErr;
        }
    } else if (platform != kThisPlatform || allowNone) {
        return allowNone ? kNoErr : kArgErr;
    }
    const Gexon* const original = unit->GetOriginal();
    MgErr err = GetKeptKQImage(original, image);
    if (err == kNotFoundErr)
        err = ReadUnitFile(original, image);
    return err ? err : AddSharedTypes(original->m_identity, image);
}

// -- The package

namespace {

using Block = AutoDSHandle<UHandle>;
uint32_t SizeOf(const Block& block) { return block ? DSGetHandleSize(block) : 0; }

struct Blocks {
    Block image, path, templatePath, panelValues;
};

Block Flatten(OrNull<ConstPath> path)
{
    uint32_t size = 0;
    Block flat;
    OrThrow(FlattenPathToHandle(path, &size, flat.Slot()));
    return flat;
}

// Flattens a path that finds the unit on another machine, too.
Block FlattenTemplatePath(const Gexon* unit)
{
    PathRef path = unit->m_identity.GetPath() ? *unit->m_identity.GetPath() : TemplatePath(unit);
    if (!path.IsValid())
        return Flatten(nullptr);
    const JQContext* const context = unit->GetContext();
    (void)Component<IPaths>::Get().PathToPseudoOrRelPath(&path, nullptr, kFoldersOfLinks, context ? context->TargetLibChain() : nullptr);
    return Flatten(&path);
}

bool HasPanelValues(const Gexon* unit) { return unit->Kind() == kGlobalKQ || IsStandardFamily(unit->Kind()) || unit->Kind() == kPolyKQ; }

Blocks MakeBlocks(Gexon* unit, bool withPaths)
{
    Blocks blocks;
    OrThrow(GetKQImage(unit, kThisPlatform, false, blocks.image.Slot()));
    if (withPaths && unit->Kind() != kProbeKQ) {
        blocks.path = Flatten(unit->m_identity.GetPath());
        blocks.templatePath = FlattenTemplatePath(unit);
    }
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    if (dataSpace && dataSpace->Header()->fpHeapStatus && HasPanelValues(unit)) {
        RefreshFPDCOs(dataSpace, false, Refreshed::kAll);
        OrThrow(PackageDSData(unit, true, blocks.panelValues.Slot()));
    }
    return blocks;
}

void FillRecord(const Gexon* unit, bool withPaths, uint32_t blockSize, KQImageRecord* record)
{
    *record = {};
    record->persistFlags1 = unit->m_persistFlags1.GetBits();
    record->instrState = unit->m_instrState.GetBits();
    record->execState = unit->m_execution.GetKQExecState();
    if (withPaths)
        CToPStr(unit->m_identity.SimpleName().c_str(), record->name);
    else
        PStrCpy(record->name, unit->m_identity.GetDelimitedNamePStr());
    std::copy(std::begin(unit->m_hostWords), std::end(unit->m_hostWords), record->hostWords);
    record->kind = unit->Kind();
    if (const DataSpace* const dataSpace = unit->m_execution.dataBlock) {
        const DSHeader& header = *dataSpace->Header();
        record->asksForUpdates = header.wantsNewValues;
        record->isLogged = header.panelFlags;
        record->hasRemotePanel = header.windowOpen;
        record->panelState = uint32_t(header.fpHeapStatus);
    }
    record->isValid = 1;
    record->blockSize = blockSize;
}

}  // namespace

MgErr PackageKQForRemotePanel(UHandle packet, uint32_t* size, Gexon* unit, uint32_t headerSize, uint32_t recordSize, KQImageRecord* record,
                              bool withPaths)
{
    constexpr uint32_t kLength = sizeof(uint32_t);
    *size = 0;
    if (unit->Kind() == kProbeKQ)
        DBG_REPORT(kDWarnInternal, "Probes should never be sent from RT server to clinet");
    return CodeOf([&] {
        const Blocks blocks = MakeBlocks(unit, withPaths);
        const uint32_t blockCount = withPaths ? 9 : 6;
        const uint64_t blockSize = uint64_t(blockCount) * kLength + SizeOf(blocks.image) + SizeOf(blocks.path) + SizeOf(blocks.templatePath) +
                                   SizeOf(blocks.panelValues);
        if (blockSize > INT32_MAX)
            OrThrow(kMemErr);
        const uint32_t start = headerSize + recordSize;
        OrThrow(SetPacketSize(packet, start + uint32_t(blockSize), size));
        FillRecord(unit, withPaths, uint32_t(blockSize), record);

        PacketWriter writer = {*packet + start, uint32_t(blockSize)};
        const auto write = [&](const Block& block) { PackageHandle(&writer, SizeOf(block), block); };
        const auto writeEmpty = [&](int count) {
            while (count-- > 0)
                PackageBlock(&writer, 0, nullptr);
        };
        write(blocks.image);
        writeEmpty(1);
        if (withPaths) {
            write(blocks.path);
            write(blocks.templatePath);
        }
        write(blocks.panelValues);
        writeEmpty(withPaths ? 4 : 3);
    });
}

// -- Clones

static bool HasClone(const DataSpace* original, const DataSpace* dataSpace)
{
    return dataSpace != original && IsInChain(dataSpace, original);
}

bool IsCloneDataSpace(OrNull<DataSpace*> original, const DataSpace* dataSpace)
{
    if (original)
        return HasClone(original, dataSpace);
    ContextListIter contexts;
    for (JQContext* context = contexts.GetContext(); context; context = contexts.NextContext())
        for (const Gexon* unit = context->FirstKQ(); unit; unit = unit->m_testSet.next)
            if (HasClone(unit->m_execution.dataBlock, dataSpace))
                return true;
    return false;
}
