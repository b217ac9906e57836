#include "app/clients/SessionCookies.h"
#include "core/JQExcept.h"
#include "instruments/visa/VisaReferences.h"

static TDR OldTypeOf(OrNull<TDP> type)
{
    constexpr uint32_t kVersion = 0x07008000;
    return TypeOf(type, kVersion);
}

MgErr TSCookieToName(const RefObject* refnum, LStrHandle* name)
{
    return CodeOf([=] { return VCookieToName(refnum, name); });
}

MgErr TSNameToCookieTypeDesc(OrNull<LStrHandle> name, TypeDesc type, RefObject** refnum)
{
    return CodeOf([=] { return VNameToCookie(name, TypeOf(type), refnum); });
}
MgErr TSNameToCookie(OrNull<LStrHandle> name, TDP type, RefObject** refnum)
{
    return CodeOf([=] { return VNameToCookie(name, OldTypeOf(type), refnum); });
}

MgErr TSSesnToCookieTypeDesc(uint32_t session, TypeDesc type, RefObject** refnum)
{
    return CodeOf([=] { return SesnToCookieTDR(session, TypeOf(type), refnum); });
}
MgErr TSSesnToCookie(uint32_t session, TDP type, RefObject** refnum)
{
    return CodeOf([=] { return SesnToCookieTDR(session, OldTypeOf(type), refnum); });
}

MgErr TSCookieToSesnTypeDesc(OrNull<RefObject*> refnum, uint32_t* session, TypeDesc type)
{
    return CodeOf([=] { return CookieToSesn(refnum, session, TypeOf(type)); });
}
MgErr TSCookieToSesn(OrNull<RefObject*> refnum, uint32_t* session, TDP type)
{
    return CodeOf([=] { return CookieToSesn(refnum, session, OldTypeOf(type)); });
}

MgErr TSCleanCookieTypeDesc(TypeDesc type, RefObject* refnum)
{
    return CodeOf([&] { return VCleanCookieByType(TypeOf(type), &refnum); });
}
MgErr TSCleanCookieTDP(TDP type, RefObject* refnum)
{
    return CodeOf([&] { return VCleanCookieByType(OldTypeOf(type), &refnum); });
}
