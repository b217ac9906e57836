#include "types/kinds/numbers/PlainWord.h"
#include "core/DebugStream.h"

MgErr RefuseConversion(const TDImp* sourceTD, const TDImp* destinationTD, const char* codeFormat)
{
    DBG_REPORT(kDWarn, "CopyDataConvert tcDst=" << DbgFmtHex(destinationTD->GetTypeCode(), codeFormat)
                                                << ", tcSrc=" << DbgFmtHex(sourceTD->GetTypeCode(), codeFormat));
    return kArgErr;
}
