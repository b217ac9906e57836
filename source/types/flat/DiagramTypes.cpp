#include "types/flat/DiagramTypes.h"
#include "types/flat/FlatReader.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <algorithm>

MgErr GetTypeDescFromDiagram(Int16Array** diagram, TDR* td, const JQContext* context)
{
    if (!diagram || !td)
        return kArgErr;
    const Int16Array& array = **diagram;
    const uint32_t count = uint32_t(std::max(array.count, 0));
    const FlatTD record(array.words, std::min(count, kMaxFlatSize) * 2);
    if (!record || std::any_of(array.words + record.Size() / 2, array.words + count, [](int16_t word) { return word != 0; }))
        return kFlattenedDataErr;
    const TDR type = TDIterReadWrite::UnflattenTD(record, context, kDiagramTypeVersion);
    if (!type)
        return kFlattenedDataErr;
    *td = type;
    return kNoErr;
}

// The version

static TDVintage Classify(const FlatTD& record);

static TDVintage ClassifyString(const FlatTD& record)
{
    const uint32_t size = record.Size();
    if (!record.HasFlag(kFlatLabel))
        return size == 4 ? kVintage4 : size == 8 ? kVintage7 : kVintageDamaged;
    if (size <= 9)
        return kVintage4;
    const bool fits4 = size == 4 + PaddedPStrSize(record.U8(4)), fits7 = size == 8 + PaddedPStrSize(record.U8(8));
    if (fits4 && fits7)
        return kVintageDamaged;
    return fits4 ? kVintage4 : fits7 ? kVintage7 : kVintageUnclear;
}

// The first part that tells.
static TDVintage ClassifyParts(FlatFields fields, uint32_t count)
{
    TDVintage vintage = kVintageAny;
    for (; count; --count) {
        const TDVintage part = Classify(fields.Part());
        if (part == kVintageUnclear)
            vintage = part;
        else if (part != kVintageAny)
            return part;
    }
    return vintage;
}

static TDVintage ClassifyRefnum(const FlatTD& refnum)
{
    switch (refnum.U16(4)) {
    case kRefAuto: case kRefJQObj: case kRefMenu: case kRefFeedlink: case kRefIVI: case kRefDotNet:
        return kVintage7;
    case kRefDataLog:
        return Classify(refnum.Part(6));
    default:
        return kVintageAny;
    }
}

static TDVintage Classify(const FlatTD& record)
{
    const uint32_t count = record.U16(4);
    if (!record)
        return kVintageDamaged;
    switch (record.TypeCode()) {
    case kTCBooleanU16:
        return kVintage4;
    case kTCBoolean: case kTCTypedef:
        return kVintage7;
    case kTCString: case kTCPath: case kTCPict: case kTCTag:
        return ClassifyString(record);
    case kTCArray:
        return Classify(record.Part(6 + 4 * count));
    case kTCTypeBlock: case kTCVoidBlock:
        return Classify(record.Part(4));
    case kTCCluster:
        return ClassifyParts(FlatFields(record, 6), count);
    case kTCFunction:
        return ClassifyParts(FlatFields(record, 8 + 2 * count), count);
    case kTCRefnum:
        return ClassifyRefnum(record);
    default:
        return kVintageAny;
    }
}

TDVintage ClassifyOldTD(const void* record, uint32_t length) { return Classify(FlatTD(record, length)); }
