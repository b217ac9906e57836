#include "server/ThisApp.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "server/JQTargetRef.h"
#include "server/refs/Opening.h"

ThisApp::ThisApp(JQContext* context) : AppRefCore(context), m_selfRef(gAppRefJar.NewCookie(this)) {}

template <class Ref, class Visit> static void ForEachRef(const CookieJar<Ref*>& jar, Visit visit)
{
    CookieList refs;
    (void)jar.GetCookieList(refs);
    for (int32_t i = 0; i < refs.Count(); i++)
        if (Ref* ref = nullptr; !jar.GetCookieInfo(refs.At(i), &ref))
            visit(ref);
}

// Releases the references to units and to the target that were opened through the application. Calls that ended with it may have left
// references to units, whose release the main loop hasn't reached yet. References to the target belong to the programs that opened them.
static void EndRefsOf(const AppRefCore* app)
{
    const LettingGo reserve;
    if (!app->openRefs)  // the search would take long while clients have thousands of references and applications
        return;
    ForEachRef(gKQRefJar, [=](KQRef* ref) {
        if (ref->app != app)
            return;
        (void)KqroUnreserveRef(ref);
        KqroReleaseCore(ref);
    });
    ForEachRef(gJQTargetRefJar, [=](JQTargetRef* ref) {
        if (ref->App() == app)
            (void)JQTargetRefReleaseCore(ref);
    });
}

uint32_t ThisApp::Hold(const Caller& caller)
{
    m_holds[caller.machine]++;
    return GetContext()->AddAppServerIncDecMethodRefCount();
}

MgErr ThisApp::LetGo(const Caller& caller, uint32_t* left)
{
    const auto own = m_holds.find(caller.machine);
    if (own == m_holds.end() && !m_holds.empty() && !caller.mayBeHost)
        return kForbiddenErr;
    const auto hold = own == m_holds.end() ? m_holds.begin() : own;
    if (hold != m_holds.end() && !--hold->second)
        m_holds.erase(hold);
    *left = GetContext()->ReleaseAppServerIncDecMethodRefCount();
    return kNoErr;
}

ThisApp::~ThisApp()
{
    EndRefsOf(this);
    if (m_selfRef)
        (void)FreeAppRef(m_selfRef);
}

uint32_t ThisApp::CreateJQAppReference() { return GetContext()->StateFlags() & kContextMarked ? 0 : NewAppRef(); }

MgErr ThisApp::ReleaseAppRef(uint32_t appRef)
{
    if (!gAppRefJar.IsValid() || appRef == m_selfRef || appRef == kLocalAppRef)
        return kNoErr;
    if (appRef == 0)
        return kBadAppRefErr;
    JQContext* const context = GetContext();
    context->AddRef();  // without this reference, the object could be deleted with the refnum
    const MgErr err = FreeAppRef(appRef);
    context->ReleaseRefLater();
    return err;
}

int32_t ThisApp::DieIfUnreferenced()
{
    const int32_t count = NumAppRefs();
    if (!count)
        GetContext()->Purge();
    return count;
}

MgErr ThisApp::TypeCastKQRef(KQRef*, const TDR&, const TDR&, int32_t, OrNull<PStr**>, OrNull<PStr>, TypeCastAsyncRef**)
{
    return kNotInThisSystemErr;
}

void ThisApp::DPrintfAppRef(OrNull<const char*> format, ...) const
{
    va_list args;
    va_start(args, format);
    const std::string text = FormatLine(format, args, "ThisApp*");
    va_end(args);
    DBG_REPORT(kDPrintf, text.c_str() << ": ThisApp=" << static_cast<const void*>(this) << ";\tm_selfRef=" << m_selfRef << ";\tnumOpenAppRefs=" << NumAppRefs() << ";");
}
