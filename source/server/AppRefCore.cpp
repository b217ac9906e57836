#include "server/AppRefCore.h"
#include "components/PostWork.h"
#include "context/CompNode.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "core/threads/Lock.h"
#include "core/threads/ThThread.h"
#include "exec/cleanup/RefCleanup.h"
#include "server/CallFrame.h"
#include "server/RefnumArray.h"
#include "server/ThisApp.h"
#include "text/strings/StringFmtPrint.h"
#include <cstring>

constinit CookieJar<AppRefCore*> gAppRefJar;
// Guards the refnums of applications. An application ends only after its refnums, so one that was found under this lock can be used while
// the lock is held.
static constinit Lock<"gRefnumsEndLock"> gRefnumsEndLock;

static MgErr EndRefnum(uint32_t appRef)
{
    const std::lock_guard lock(gRefnumsEndLock);
    return gAppRefJar.DisposeCookie(appRef);
}

template <class Ask> static auto AskApp(uint32_t appRef, Ask ask) -> decltype(ask(std::declval<const AppRefCore&>()))
{
    const std::lock_guard lock(gRefnumsEndLock);
    const AppRefCore* const app = ResolveJQAppRef(appRef);
    return app ? ask(*app) : decltype(ask(*app))();
}

AppRefCore::~AppRefCore()
{
    for (int32_t i = m_appRefs.Count() - 1; i >= 0; i--)
        (void)EndRefnum(m_appRefs.At(i));
}

int32_t AppRefCore::NumAppRefs() const
{
    const std::lock_guard lock(m_appRefsLock);
    return m_appRefs.Count();
}

uint32_t AppRefCore::NewAppRef()
{
    const uint32_t ref = gAppRefJar.NewCookie(this);
    if (!ref)
        return 0;
    const std::lock_guard lock(m_appRefsLock);
    if (m_appRefs.Insert(ref, kListEnd) == kNoErr)
        return ref;
    gAppRefJar.DisposeCookie(ref);
    return 0;
}

MgErr AppRefCore::FreeAppRef(uint32_t appRef)
{
    const MgErr err = EndRefnum(appRef);
    const std::lock_guard lock(m_appRefsLock);
    if (!err)
        m_appRefs.Remove(appRef);
    return err;
}

std::string AppRefCore::FormatLine(OrNull<const char*> format, va_list args, const char* withoutFormat)
{
    char text[512];
    if (!format)
        return withoutFormat;
    return {text, size_t(SPrintfv(text, sizeof text - 1, format, int32_t(strlen(format)), args))};
}

AppRefCore* ResolveJQAppRef(uint32_t appRef)
{
    AppRefCore* app = nullptr;
    if (appRef == kLocalAppRef)
        return gMyComputerJQContext ? gMyComputerJQContext->GetThisApp() : nullptr;
    if (appRef && gAppRefJar.GetCookieInfo(appRef, &app))
        DBG_REPORT(kDPrintf, "ResolveJQAppRef: couldn't find " << DbgFmtHex(appRef) << " in cookie jar");
    return app;
}

JQContext* GetContextFromAppRef(uint32_t appRef)
{
    return AskApp(appRef, [](const AppRefCore& app) { return app.GetContext(); });
}

bool CompareJQAppRefs(uint32_t a, uint32_t b)
{
    const std::lock_guard lock(gRefnumsEndLock);
    const AppRefCore* const first = ResolveJQAppRef(a);
    const AppRefCore* const second = a == b ? first : ResolveJQAppRef(b);
    return a == b || (first && second && (first == second || first->Equal(second)));
}

bool JQAppRefIsARefNum(uint32_t appRef) { return appRef && gAppRefJar.IsACookie(appRef); }

uint32_t NewAppRefByContextName(const AppRefCore* app, ConstPStr name)
{
    JQContext* const context = app->GetContext()->FindSibling(name);
    return context && context->GetThisApp() ? context->GetThisApp()->CreateJQAppReference() : 0;
}

static MgErr ReleaseNow(uint32_t appRef)
{
    AppRefCore* const app = ResolveJQAppRef(appRef);
    return app ? app->ReleaseAppRef(appRef) : kArgErr;
}

// Keeps the application's context open while a refnum is released: another program may release the last one at that moment. Returns null if
// the application runs elsewhere or is ending.
static JQContext* HoldContextOf(const AppRefCore& app)
{
    return app.IsThisApp() && CompNode::HoldOpen(app.GetContext()) ? app.GetContext() : nullptr;
}

MgErr JQAppRefRelease(uint32_t appRef)
{
    const LettingGo reserve;
    if (ThIsStartUpThread() || !JQAppRefIsARefNum(appRef))
        return ReleaseNow(appRef);
    JQContext* const held = AskApp(appRef, HoldContextOf);
    if (!held)
        return PostWork<JQAppRefRelease>({.disturbs = Disturbs::kEvents}, appRef);
    const MgErr err = ReleaseNow(appRef);
    held->ReleaseRefLater();
    return err;
}

void JQAppRefReleaseProc(void* appRef, void* unused, void* unused2, void* unused3)
{
    (void)JQAppRefRelease(uint32_t(reinterpret_cast<uintptr_t>(appRef)));
}

MgErr JQAppRefArrayRelease(OrNull<const UHandle> refs) { return RefnumArrayRelease(refs, JQAppRefRelease, CleanupOf(kReleaseJQAppRef)); }

MgErr JQAppRefDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome)
{
    AppRefCore* const app = ResolveJQAppRef(appRef);
    return DefaultsAfterError(app ? AskFor(app, outcome, [&] { return app->AppDoMethod(appRef, call, outcome); }) : kBadAppRefErr, call);
}

MgErr JQAppRefAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome)
{
    AppRefCore* const app = ResolveJQAppRef(appRef);
    const MgErr err = app ? AskFor(app, outcome, [&] { return app->AppAttrVector(appRef, call, outcome); }) : kBadAppRefErr;
    return DefaultsAfterError(err, call, outcome->failingIndex);
}
