#include "instruments/ImageSessions.h"
#include "core/lists/CookieJar.h"
#include "external/ModuleEntries.h"
#include "objects/IsARefnum.h"
#include "types/kinds/refnums/RefnumKinds.h"

using OculAttributeFn = int32_t (*)(uint32_t session, uint32_t attribute, void* value);

// A session. Searches return a copy, so that the session may end while its driver is called.
struct OCULSESN {
    uint32_t session;
    OculAttributeFn getAttribute, setAttribute;  // null until first used
};

static constinit CookieJar<OCULSESN> gOculCookieJar;

static int32_t IsOculRefNum(JQContext*, int32_t refnum, int32_t) { return refnum != 0; }

MgErr OculRegistryInit()
{
    const MgErr err = gOculCookieJar.Create();
    return err ? err : RegisterIsARefnumFunction(kRefOcul, IsOculRefNum);
}

void OculRegistryUninit() { gOculCookieJar.Dispose(); }

// -- For drivers

MgErr OculRegisterNewSesn(ConstPStr, uint32_t, uint32_t session, uint32_t* cookie) noexcept
{
    if (!cookie || !session)
        return kArgErr;
    *cookie = gOculCookieJar.NewCookie({session, nullptr, nullptr});
    return *cookie ? kNoErr : kMemErr;
}

MgErr OculReturnIDs(OrNull<const uint32_t*> cookieOrNone, uint32_t* session) noexcept
{
    if (!cookieOrNone || !*cookieOrNone)
        return kNoErr;
    OCULSESN found{};
    const MgErr err = gOculCookieJar.GetCookieInfo(*cookieOrNone, &found);
    if (!err)
        *session = found.session;
    return err;
}

MgErr OculUnRegisterSesn(const uint32_t* cookie, uint32_t* session) noexcept
{
    OCULSESN gone{};
    if (!cookie || gOculCookieJar.DisposeCookie(*cookie, &gone))
        return kArgErr;
    *session = gone.session;
    return kNoErr;
}

// -- For programs

static OculAttributeFn FindAttributeFn(const char* name, ExtLib_t* driver)
{
    return reinterpret_cast<OculAttributeFn>(FindExternalFunc(name, driver));
}

// Finds the functions of the session's driver. The driver is never unloaded, because its sessions may be in use anywhere.
static MgErr Bind(const char* binding, OCULSESN* session)
{
    const char* const file = binding + strlen(binding) + 1;
    const char* const getter = file + strlen(file) + 1;
    const char* const setter = getter + strlen(getter) + 1;
    ExtLib_t* driver = nullptr;
    if (const MgErr err = OpenModuleAnywhere(file, &driver))
        return err;
    session->setAttribute = FindAttributeFn(setter, driver);
    session->getAttribute = session->setAttribute ? FindAttributeFn(getter, driver) : nullptr;
    return session->getAttribute ? kNoErr : kResourceNotFoundErr;
}

static int32_t CallDriver(uint32_t cookie, const char* binding, OculAttributeFn OCULSESN::*function, uint32_t attribute, void* value)
{
    OCULSESN session{};
    MgErr err = gOculCookieJar.GetCookieInfo(cookie, &session);
    if (!err && !(session.*function)) {
        err = Bind(binding, &session);
        gOculCookieJar.SetCookieInfo(cookie, session);
    }
    return err ? err : CallModule([&] { return (session.*function)(session.session, attribute, value); }, int32_t(kFailureErr));
}

int32_t OculGetAttribute(uint32_t cookie, const char* binding, uint32_t attribute, void* value) noexcept
{
    return CallDriver(cookie, binding, &OCULSESN::getAttribute, attribute, value);
}
int32_t OculSetAttribute(uint32_t cookie, const char* binding, uint32_t attribute, void* value) noexcept
{
    return CallDriver(cookie, binding, &OCULSESN::setAttribute, attribute, value);
}
