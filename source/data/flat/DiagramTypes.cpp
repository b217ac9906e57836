/*
 * Reads and writes type descriptors held in arrays of 16-bit integers, and converts types and
 * their data between two versions. StoreDiagram measures the record, sizes the array, flattens the
 * type into it and then lets ConvertSubKinds rewrite the codes of string and array views in place.
 * For old clients, Classify walks a record recursively to find its version. ReadOldType parses the
 * record accordingly, ConvertDatum rewrites the data, and StoreOldType writes the type last.
 */
#include "data/flat/DiagramTypes.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/FlatString.h"
#include "data/space/TempDatum.h"
#include "types/core/TypeTransforms.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <algorithm>

MgErr GetTypeDescFromDiagram(Int16Array** diagram, TDR* td, OrNull<const JQContext*> context)
{
    if (!diagram || !td)
        return kArgErr;
    const Int16Array& array = **diagram;
    const uint32_t count = uint32_t(std::max(array.count, 0));
    const FlatTD record(array.words, std::min(count, kMaxFlatSize) * 2);
    // Whatever follows the record must be zero: with 6 words and a record of 8 bytes, words 4 and
    // 5 are checked. The record is tested first, since its size tells where the rest begins.
    if (!record || std::any_of(array.words + record.Size() / 2, array.words + count, [](int16_t word) { return word != 0; }))
        return kFlattenedDataErr;
    const TDR type = TDIterReadWrite::UnflattenTD(record, context, kDiagramTypeVersion);
    if (!type)
        return kFlattenedDataErr;
    *td = type;
    return kNoErr;
}

// Types for diagrams

static void ConvertSubKinds(const FlatTD& record);

static void ConvertSubKindsOfParts(FlatFields fields, uint32_t count)
{
    // A label after the parts is not a type record, so the walk ends there even if count promises
    // more parts.
    for (; count && !fields.Failed() && !fields.AtLabel(); --count)
        ConvertSubKinds(fields.Part());
}

// Changes the record in place. It must lie in an array that was just written.
static void ConvertSubKinds(const FlatTD& record)
{
    // Just this one byte is overwritten, so the sizes and offsets in the record stay valid during
    // the walk.
    uint8_t* const typeCode = const_cast<uint8_t*>(record.Start()) + 3;
    const uint32_t count = record.U16(4);
    switch (record.TypeCode()) {
    case kTCSubString:
        *typeCode = kTCString;
        return;
    case kTCSubArray:
        *typeCode = kTCArray;
        [[fallthrough]];
    case kTCArray: case kTCArrayDataPtr:
        // The element type follows 4 bytes per dimension: with two dimensions it starts at byte
        // 14.
        return ConvertSubKindsOfParts(FlatFields(record, 6 + 4 * count), 1);
    case kTCCluster:
        return ConvertSubKindsOfParts(FlatFields(record, 6), count);
    case kTCRepeatedBlock:
        return ConvertSubKindsOfParts(FlatFields(record, 6), 1);
    case kTCTypeBlock: case kTCVoidBlock: case kTCPtrTo:
        return ConvertSubKindsOfParts(FlatFields(record), 1);
    case kTCTypedef:
        return ConvertSubKinds(SkipTypedefs(record));
    default: break;
    }
}

static MgErr StoreDiagram(const TDR& td, uint32_t version, Int16Array*** diagram)
{
    // Size 0 means that there is no flat form. Both limits are checked before the array is
    // resized, so a refused type leaves it as it was.
    const uint32_t size = TDIterReadWrite::FlatTDSize(td, version);
    if (!size || size > kMaxFlatSize)
        return kArgErr;
    if (const MgErr err = Set1DArraySizeFromTDR(GetiW(), reinterpret_cast<UHandle*>(diagram), size / 2))
        return err;
    // Taken after the resize, which may move the array.
    int16_t* const words = (**diagram)->words;
    if (!TDIterReadWrite::FlattenTDInto(words, td, version))
        return kArgErr;
    ConvertSubKinds(FlatTD(words, size));
    return kNoErr;
}

MgErr GetTypeDescForDiagram(const TDR& td, Int16Array*** diagram, Bool32 removeTypedefs)
{
    return CodeOf([&] {
        TDR type = td;
        if (removeTypedefs)
            RemoveTypeDefs(td, &type);
        return StoreDiagram(type, kDiagramTypeVersion, diagram);
    });
}

// The version

static TDVintage Classify(const FlatTD& record);

static TDVintage ClassifyString(const FlatTD& record)
{
    const uint32_t size = record.Size();
    // Without a label, the size alone decides: version 7 has 4 more bytes, for the size of the
    // string.
    if (!record.HasFlag(kFlatLabel))
        return size == 4 ? kVintage4 : size == 8 ? kVintage7 : kVintageDamaged;
    if (size <= 9)
        return kVintage4;
    // The label starts at byte 4 or byte 8, and its length must account for the rest of the
    // record. For a record of 12 bytes, a length of 7 at byte 4 fits version 4 (4 + 8), and a
    // length of 3 at byte 8 fits version 7 (8 + 4). If both fit, the record is refused.
    const bool fits4 = size == 4 + PaddedPStrSize(record.U8(4)), fits7 = size == 8 + PaddedPStrSize(record.U8(8));
    if (fits4 && fits7)
        return kVintageDamaged;
    return fits4 ? kVintage4 : fits7 ? kVintage7 : kVintageUnclear;
}

// Returns the version of the first part that shows one.
static TDVintage ClassifyParts(FlatFields fields, uint32_t count)
{
    TDVintage vintage = kVintageAny;
    for (; count; --count) {
        const TDVintage part = Classify(fields.Part());
        // An unclear part is only remembered, since a later part may still settle the version. A
        // damaged part ends the search at once.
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
    // A typedef settles the version by itself, so the type inside it is not examined.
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
        // The parts come after 2 bytes for each of them: with count 3, the first starts at byte
        // 14.
        return ClassifyParts(FlatFields(record, 8 + 2 * count), count);
    case kTCRefnum:
        return ClassifyRefnum(record);
    default:
        return kVintageAny;
    }
}

TDVintage ClassifyOldTD(OrNull<const void*> record, uint32_t size) { return Classify(FlatTD(record, size)); }

// Old clients

static constexpr uint32_t kVersion4 = 0x04008000;

static MgErr ReadOldType(const Int16Array& array, bool toVersion4, TDR* td)
{
    const uint32_t size = std::min(uint32_t(array.count), kMaxFlatSize) * 2;
    const TDVintage vintage = ClassifyOldTD(array.words, size);
    if (vintage == kVintageDamaged)
        return kArgErr;
    // If the record shows no version, or an unclear one, it is read as the version that the
    // conversion starts from.
    const uint32_t unknown = toVersion4 ? gJQAPIVersion : kVersion4;
    const uint32_t version = vintage == kVintage4 ? kVersion4 : vintage == kVintage7 ? kDiagramTypeVersion : unknown;
    *td = TDIterReadWrite::UnflattenTD(FlatTD(array.words, size), nullptr, version);
    return *td ? kNoErr : kArgErr;
}

static MgErr ConvertDatum(const TDR& td, OrNull<LStrHandle> data, OrNull<LStrHandle*> newData, OrNull<const JQContext*> context, bool toVersion4)
{
    const uint32_t from = toVersion4 ? kFlatDataVersion : kOldFlatDataVersion, to = toVersion4 ? kOldFlatDataVersion : kFlatDataVersion;
    TempDatum datum;
    // Running out of memory is reported as such; every other failure to read counts as damaged
    // data.
    if (const MgErr err = datum.Read(td, data, context, from))
        return err == kMemErr ? err : kArgErr;
    return FlattenInLStrCore(newData, td, datum.GetData(), to, 0, GetNonSwappingEndianizer());
}

static MgErr StoreOldType(const TDR& td, Int16Array*** newType, bool toVersion4)
{
    if (!toVersion4)
        return StoreDiagram(td, kDiagramTypeVersion, newType);
    // The booleans are changed in a separate descriptor, because td belongs to the caller.
    TDW old = td.CloneOrCheckOut();
    MutateBooleanTDR(old, true);
    return StoreDiagram(old.View(), kVersion4, newType);
}

MgErr ConvertOldFlatData(OrNull<Int16Array**> type, OrNull<Int16Array***> newType, OrNull<LStrHandle> data, OrNull<LStrHandle*> newData,
                         OrNull<const JQContext*> context, bool toVersion4)
{
    return CodeOf([&]() -> MgErr {
        const bool hasType = type && (*type)->count > 0;
        if (!hasType && newData && data && (*data)->cnt)
            return kArgErr;
        // Without a type, newType receives an array of zero words and newData is not touched.
        if (!hasType)
            return newType ? Set1DArraySizeFromTDR(GetiW(), reinterpret_cast<UHandle*>(newType), 0) : kNoErr;
        TDR td;
        MgErr err = ReadOldType(**type, toVersion4, &td);
        // The data is converted before the new type is stored, so data that can't be read leaves
        // newType unchanged.
        if (!err && newData)
            err = ConvertDatum(td, data, newData, context, toVersion4);
        return err || !newType ? err : StoreOldType(td, newType, toVersion4);
    });
}
