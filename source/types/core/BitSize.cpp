#include "types/core/BitSize.h"
#include "core/DebugStream.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDFixedPoint.h"

static int32_t BitsOfFields(const TDRCluster& type)
{
    int32_t bits = 0;
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        bits += BitAccurateDataSize(type.GetEltTD(i));
    return bits;
}

static int32_t BitsOfElements(const TDRArrayBase& type)
{
    const int32_t count = type.Imp()->GetCapacity().count;
    return count ? count * BitAccurateDataSize(type.GetEltTD()) : 0;  // an element that never exists may be too large for the result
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
        return BitsOfElements(TDRArrayBase(type));
    case kTCCluster:
        return BitsOfFields(TDRCluster(type));
    case kTCMeasureData:
        return BitsOfFields(TDRMeasureData(type).GetMDTElement());
    case kTCBlock:
    case kTCAlignedBlock:
    case kTCRefnum:
        return type.DataSize() * 8;
    case kTCTypeBlock:
        return BitAccurateDataSize(TDRTypeBlock(type).GetEltTD());
    case kTCRepeatedBlock:
        return TDRRepeatedBlock(type).GetRepeatCount() * BitAccurateDataSize(TDRRepeatedBlock(type).GetEltTD());
    case kTCExtData:
        return type.IsOleVariant() ? 8 * type.DataSize() : ReportNoBits(kDWarn, "IUnknown and IDispatch don't have a bit accurate data size.");
    case kTCFunction:
    case kTCPolyKQ:
        return ReportNoBits(kDWarnInternal, "Ignore this if called from PrintTD");
    }
    return type.IsNumeric() ? BitsOfNumber(type) : ReportNoBits(kDWarn, "datasize unknown type");
}
