/*
 * Passes conversions of session refnums on to the engine's own functions and turns exceptions into
 * error codes. Where a type is needed, the functions come in pairs that differ only in how
 * refnumType is read: TypeOf takes a descriptor, OldTypeOf a flat record. Both then share the same
 * call.
 */
#include "app/clients/SessionCookies.h"
#include "core/JQExcept.h"
#include "instruments/visa/VisaReferences.h"

// Keeps the version for flat records in one place, so that the functions taking a TDP all read
// them alike.
static TDR OldTypeOf(OrNull<TDP> type)
{
    constexpr uint32_t kVersion = 0x07008000;
    return TypeOf(type, kVersion);
}

MgErr TSCookieToName(OrNull<const RefObject*> refnum, LStrHandle* name)
{
    return CodeOf([=] { return VCookieToName(refnum, name); });
}

MgErr TSNameToCookieTypeDesc(OrNull<LStrHandle> name, TypeDesc refnumType, RefObject** refnum)
{
    return CodeOf([=] { return VNameToCookie(name, TypeOf(refnumType), refnum); });
}
MgErr TSNameToCookie(OrNull<LStrHandle> name, TDP refnumType, RefObject** refnum)
{
    return CodeOf([=] { return VNameToCookie(name, OldTypeOf(refnumType), refnum); });
}

MgErr TSSesnToCookieTypeDesc(uint32_t session, TypeDesc refnumType, RefObject** refnum)
{
    return CodeOf([=] { return SesnToCookieCore(session, TypeOf(refnumType), refnum, false); });
}
MgErr TSSesnToCookie(uint32_t session, TDP refnumType, RefObject** refnum)
{
    return CodeOf([=] { return SesnToCookieCore(session, OldTypeOf(refnumType), refnum, false); });
}

MgErr TSCookieToSesnTypeDesc(OrNull<RefObject*> refnum, uint32_t* session, TypeDesc refnumType)
{
    return CodeOf([=] { return CookieToSesn(refnum, session, TypeOf(refnumType)); });
}
MgErr TSCookieToSesn(OrNull<RefObject*> refnum, uint32_t* session, TDP refnumType)
{
    return CodeOf([=] { return CookieToSesn(refnum, session, OldTypeOf(refnumType)); });
}

MgErr TSCleanCookieTypeDesc(TypeDesc refnumType, RefObject* refnum)
{
    // Captures by reference because the callee takes the refnum's address; a captured copy would
    // be const. What it writes there stays in this parameter and doesn't reach the caller's
    // variable.
    return CodeOf([&] { return VCleanCookieByType(TypeOf(refnumType), &refnum); });
}
MgErr TSCleanCookieTDP(TDP refnumType, RefObject* refnum)
{
    return CodeOf([&] { return VCleanCookieByType(OldTypeOf(refnumType), &refnum); });
}
