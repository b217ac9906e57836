#include "types/core/descriptors/TDUtilities.h"
#include "core/DebugStream.h"
#include "text/numbers/FloatClass.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <bit>

const TDR& GetErrorIOCTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        return (TDWCluster("error IO") << TDWBoolean("status") << TDWInt32("code") << TDWString("source")).CheckIn();
    });
}

// Booleans

static constexpr int32_t kWordBits = 16;

static void PackBooleans(const uint8_t* bytes, int32_t count, uint16_t* word)
{
    *word = 0;
    for (int32_t i = 0; i < count; i++)
        *word |= (bytes[i] != 0) << (kWordBits - 1 - i);
}

static void UnpackBooleans(uint8_t* bytes, int32_t count, const uint16_t* word)
{
    for (int32_t i = 0; i < count; i++)
        bytes[i] = *word >> (kWordBits - 1 - i) & 1;
}

template <class Convert> static void ForEachWord(uint16_t* word, uint8_t* bytes, int32_t count, int32_t rowLength, Convert convert)
{
    int32_t leftInRow = rowLength;
    while (count > 0) {
        const int32_t taken = std::min({count, leftInRow, kWordBits});
        convert(bytes, taken, word++);
        bytes += taken;
        count -= taken;
        leftInRow -= taken;
        if (leftInRow == 0)
            leftInRow = rowLength;
    }
}

MgErr ConvertBoolArrayElts(uint16_t* words, uint8_t* bytes, int32_t count, int32_t rowLength, BooleanTypeCode typeCode)
{
    if (typeCode != kTCBooleanU16 && typeCode != kTCBoolean) {
        DBG_REPORT(kDWarn, "ConvertBoolArrayElts bad type=" << DbgFmtHex(typeCode));
        return kArgErr;
    }
    if (rowLength < 1)
        return count > 0 ? kArgErr : kNoErr;
    if (typeCode == kTCBooleanU16)
        ForEachWord(words, bytes, count, rowLength, PackBooleans);
    else
        ForEachWord(words, bytes, count, rowLength, UnpackBooleans);
    return kNoErr;
}

int32_t MutateBooleanTDImpPtr(TDImpPtr* tdOrNoneInOut, bool toU16)
{
    if (!*tdOrNoneInOut)
        return 0;
    if ((*tdOrNoneInOut)->IsCheckedIn()) {
        DBG_REPORT(kDWarn, "What are you doing?  This TDImpPtr is readonly!");
        return 0;
    }
    const TDImpPtr former = *tdOrNoneInOut;  // keeps the old descriptor alive until its own operation has ended
    return former->MutateBooleanTD(tdOrNoneInOut, toU16);
}

int32_t MutateBooleanTDR(TDW& td, bool toU16)
{
    TDImpPtr mutated = td.GetTDImpPtr();
    if (!MutateBooleanTDImpPtr(&mutated, toU16))
        return 0;
    td = TDW(mutated);
    return 1;
}

// Flat data

static bool IsFlatNumericCode(TDTypeCode code)
{
    const TDTypeCode plain = PlainTypeCode(code);
    return IsBasicNumericCode(code) && plain != kTCFloatExt && plain != kTCComplexExt;
}

bool IsFlatNumericTD(const TDImp* td)
{
    const TDTypeCode code = td->GetTypeCode();
    return IsFlatNumericCode(code) || (code == kTCCluster && FlatClusterDataSize(td));
}

int32_t FlatClusterDataSize(const TDImp* cluster)
{
    if (cluster->DataShape(kShapeHoldsHandles))
        return 0;
    int32_t size = 0;
    bool isFlat = true;
    ForEachElement(cluster, [&](const TDImp* element) {
        size += element->DataSizeCore(nullptr);
        return isFlat = IsFlatNumericTD(element);
    });
    return isFlat && size == cluster->DataSizeCore(nullptr) ? size : 0;
}

int32_t FlatDataSizeOfStridedBlock(JQDataWriter* writer, const TDImp* element, const void* data, int32_t dimensionsLeft,
                                   const StridedDimension* dimension)
{
    if (dimensionsLeft == 0)
        return element->FlatDataSize(writer, data);
    int32_t size = 0;
    const auto* next = static_cast<const uint8_t*>(data);
    for (int32_t i = 0; i < dimension->size; i++, next += dimension->stride)
        size += FlatDataSizeOfStridedBlock(writer, element, next, dimensionsLeft - 1, dimension + 1);
    return size;
}

// Floating-point data

static double FloatValue(const void* datum, TDTypeCode typeCode)
{
    return PlainTypeCode(typeCode) == kTCFloat32 ? *static_cast<const float*>(datum) : *static_cast<const double*>(datum);
}

int32_t CompareFloatData(const void* a, const void* b, FloatTypeCode typeCode)
{
    const FloatClass classA = ClassifyFloatNumber(a, NumType(typeCode)), classB = ClassifyFloatNumber(b, NumType(typeCode));
    if (classA == kNaN || classB == kNaN)
        return classA - classB;
    const double valueA = FloatValue(a, typeCode), valueB = FloatValue(b, typeCode);
    return (valueA > valueB) - (valueA < valueB);
}

// Hashes

uint32_t RotateLeft32(uint32_t value, uint32_t count) { return std::rotl(value, int(count & 31)); }

static uint32_t HashText(const uint8_t* text, uint32_t length)
{
    uint32_t hash = 0;
    for (uint32_t i = 0; i < length && text[i]; i++)
        hash = RotateLeft32(hash + text[i], i + 1);
    return hash;
}

uint32_t TDHashCStr(OrNull<const char*> text) { return text ? HashText(reinterpret_cast<const uint8_t*>(text), UINT32_MAX) : 0; }
uint32_t TDHashPStr(OrNull<ConstPStr> text) { return text ? HashText(text + 1, *text) : 0; }
uint32_t TDHashStdString(const std::string& text) { return TDHashCStr(text.c_str()); }
