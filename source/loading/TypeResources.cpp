/*
 * Reads one type descriptor from a resource of a unit's file, and answers two small questions
 * about resources and file types. The version in the options chooses the way: files up to
 * kLastOldNamesVersion are searched by the old resource type and hold a flat descriptor, later
 * ones go through UnFlattenOneType. The two checks at the end share no state with the reading.
 */
#include "loading/TypeResources.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/flat/FlatReader.h"
#include "units/LoadInstrumentSource.h"
#include <algorithm>

// Files up to kLastOldNamesVersion have other names for these resources, and one flat descriptor in each.
static QuadChar OldTypeOf(QuadChar type)
{
    // The last pair maps a type to itself, so that it is found here and causes no report.
    static constexpr std::pair<QuadChar, QuadChar> kOldTypes[] = {
        {MakeQuadChar("CONP"), MakeQuadChar("CPTM")},
        {MakeQuadChar("CPC2"), MakeQuadChar("CPCT")},
        {MakeQuadChar("CPD2"), MakeQuadChar("CPDI")},
        {MakeQuadChar("FPTD"), MakeQuadChar("FPTD")},
    };
    for (const auto& [current, old] : kOldTypes)
        if (type == current)
            return old;
    DBG_REPORT(kDWarn, "don't know the old restype for " << DbgFmtQuadChar(type));
    return type;
}

// The form of data changed a little later.
constexpr uint32_t kLastOldNamesVersion = 0x08002170;

MgErr ReadTypeResourceFromSource(const JQDataOptions& options, TDR* td, LoadInstrumentSource* source, QuadChar type, int32_t id)
{
    if (!td)
        return kArgErr;
    UHandle data = nullptr;
    // The limit itself counts as old: 0x08002170 takes the old names, 0x08002171 the current ones.
    const bool isOld = options.version <= kLastOldNamesVersion;
    if (const MgErr err = source->GetHandle(isOld ? OldTypeOf(type) : type, id, &data))
        return err;
    if (!isOld)
        return UnFlattenOneType(options, data, td, nullptr);
    *td = TDIterReadWrite::UnflattenTD(FlatTD(*data, DSGetHandleSize(data)), options.context, options.version);
    // The old form yields no error code, so a null descriptor is what becomes kCorruptErr.
    return *td ? kNoErr : kCorruptErr;
}

bool HeapResourceExists(int32_t resFile, QuadChar type, int32_t id)
{
    // Stays 0, and so false, for every type but FPHP.
    int32_t exists = 0;
    if (type == MakeQuadChar("FPHP"))
        RExists(resFile, type, id, &exists);
    else
        DBG_REPORT(kDWarn, "Unknown heap res type " << DbgFmtQuadChar(type));
    return exists;
}

// allowTemplates matters only with kAnyKQFileType. A wanted type of JQIN refuses sKQN even with
// it, because then only equality counts.
bool IsAcceptableFileType(QuadChar fileType, QuadChar wantedOrAny, bool allowTemplates)
{
    static constexpr QuadChar kUnits[] = {MakeQuadChar("JQIN"), MakeQuadChar("JQCC"), MakeQuadChar("JQLD")};
    static constexpr QuadChar kTemplates[] = {MakeQuadChar("sKQN"), MakeQuadChar("sQCC")};
    const auto isOneOf = [&](const auto& types) { return std::find(std::begin(types), std::end(types), fileType) != std::end(types); };
    return fileType == wantedOrAny || (wantedOrAny == kAnyKQFileType && (isOneOf(kUnits) || (allowTemplates && isOneOf(kTemplates))));
}
