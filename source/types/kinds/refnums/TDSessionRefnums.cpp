#include "types/kinds/refnums/TDSessionRefnums.h"
#include "core/ByteOrder.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <cstring>

#define TD_ACCEPT(name, family, isKind) \
    void TD##name##RefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDR##name##Refnum, TDW##name##Refnum>(this, visitor); }
TD_SESSION_KINDS(TD_ACCEPT, TD_ACCEPT)
#undef TD_ACCEPT

uint32_t TDIVIRefnumImp::RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const
{
    const uint32_t result = TDIORefnumImp::RefnumCmpTD(other, flags);
    if (!(result & kDiffClass))
        return result;
    const TDR own(this), others(other);
    const bool related = gObjectManagerForTDCore->OMHasImplementsRelation(own, others) || gObjectManagerForTDCore->OMHasImplementsRelation(others, own);
    return related ? (result & ~kDiffClass) | kDiffConvert : result;
}

int32_t TDUserDefinedRefnumImp::CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                                            MgErr& err) const
{
    const TDTypeCode from = sourceTD->GetTypeCode();
    if (from != kTCInt64 && from != kTCUInt64 && from != kTCPtr)
        return 0;
    const uint32_t session = from == kTCPtr ? *static_cast<const uint32_t*>(source) : uint32_t(ReadBE64(source));
    err = flags & kConvertTrusted ? gObjectManagerForTDCore->GMRegisterSesnTDR(session, destination, TDR(this)) : kNotSupportedErr;
    return 1;
}

bool TDUserDefinedRefnumImp::IsFPGAInterfaceType() const
{
    const char* const kindName = TDRUserDefinedDAZu(GetDAZu()).GetUDKindName();
    return kindName && !strcmp(kindName, "FPGA Interface Dynamic");
}
