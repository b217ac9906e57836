#include "types/core/BitSize.h"
#include "core/DebugStream.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDFixedPoint.h"

// Clients may declare types of any size.
static int32_t OrNoneIfTooLarge(int64_t bits) { return bits > INT32_MAX ? 0 : int32_t(bits); }
static int32_t BitsOfAll(int64_t count, int32_t each) { return OrNoneIfTooLarge(count * each); }

static int32_t BitsOfFields(const TDRCluster& type)
{
    int64_t bits = 0;
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        bits += BitAccurateDataSize(type.GetEltTD(i));
    return OrNoneIfTooLarge(bits);
}

static int32_t BitsOfNumber(const TDR& type)
{
    const bool hasStatus = type.IsFixedPoint() && static_cast<const TDFixedPointImp*>(type.GetTDImpPtr().Get())->IncludesOverflowStatus();
    return TDRNumeric(type).WordLength() + hasStatus;
}

static int32_t ReportNoBits(_DebugOutputLevel severity, const char* text)
{
    DBG_REPORT(severity, text);
    return 0;
}

int32_t BitAccurateDataSize(const TDR& type)
{
    constexpr int32_t kAddress = 32;
    switch (int32_t(type.GetTypeCode())) {
    case kTCVoid:
    case kTCString:
    case kTCPict:
    case kTCTag:
    case kTCVoidBlock:
        return 0;
    case kTCBoolean:
        return 1;
    case kTCBooleanU16:
        return 16;
    case kTCPath:
    case kTCCStr:
    case kTCPStr:
    case kTCArrayDataPtr:
    case kTCPtr:
    case kTCPtr + 1:
    case kTCPtrTo:
        return kAddress;
    case kTCSubString:
        return 3 * kAddress;
    case kTCJqVariant:
        return 4;  // compiled programs rely on this size
    case kTCArray:
    case kTCSubArray:
        return BitsOfAll(TDRArrayBase(type).Imp()->GetCapacity().count, BitAccurateDataSize(TDRArrayBase(type).GetEltTD()));
    case kTCCluster:
        return BitsOfFields(TDRCluster(type));
    case kTCMeasureData:
        return BitsOfFields(TDRMeasureData(type).GetMDTElement());
    case kTCBlock:
    case kTCAlignedBlock:
    case kTCRefnum:
        return BitsOfAll(type.DataSize(), 8);
    case kTCTypeBlock:
        return BitAccurateDataSize(TDRTypeBlock(type).GetEltTD());
    case kTCRepeatedBlock:
        return BitsOfAll(TDRRepeatedBlock(type).GetRepeatCount(), BitAccurateDataSize(TDRRepeatedBlock(type).GetEltTD()));
    case kTCExtData:
        return type.IsOleVariant() ? 8 * type.DataSize() : ReportNoBits(kDWarn, "IUnknown and IDispatch don't have a bit accurate data size.");
    case kTCFunction:
    case kTCPolyKQ:
        return ReportNoBits(kDWarnInternal, "Ignore this if called from PrintTD");
    }
    return type.IsNumeric() ? BitsOfNumber(type) : ReportNoBits(kDWarn, "datasize unknown type");
}
