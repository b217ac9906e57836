#include "context/ContextSupport.h"
#include "config/ConfigManager.h"
#include "context/CompNode.h"
#include "context/ContextApi.h"
#include "context/ContextHelpers.h"
#include "context/ContextIterators.h"
#include "context/ContextLists.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"

static std::vector<JQContext*> gCreateNewJQContextList;  // in the order of their creation, with one reference to each

static void NameContext(PStr name, LStrHandle given, ConfigManager& settings)
{
    name[0] = 0;
    if (LHStrLen(given) > 0)
        LToPStr(*given, name);
    else if (MgErr err = settings.GetDefault(kCfgPStr255, "url", &name); err && err != kConfigNotSetErr)
        throw JQExcept(err, "CreateNewJQContext(): bad url", _fileName_, __LINE__);
    if (!name[0])
        NewUntitledJQContextName(name, nullptr);
}

static JQContext* OpenBeside(JQContext* base, OrNull<LStrHandle> given, ConfigManager& settings, JQContextFlags flags, JQContextState state,
                             int32_t execSelector)
{
    uint8_t name[256];
    NameContext(name, given, settings);
    if (base->FindSibling(name))
        throw JQExcept(kContextNameTakenErr, "CreateNewJQContext(): the name is taken", _fileName_, __LINE__);
    gCreateNewJQContextList.reserve(gCreateNewJQContextList.size() + 1);
    MgErr err = kNoErr;
    JQContext* const context = OpenJQContextUnder(base, name, flags | kPrivateContext, state, false, &settings, execSelector, &err);
    OrThrow(err);
    gCreateNewJQContextList.push_back(context);
    context->CopyBoundFile(*base);
    return context;
}

JQContext* CreateNewJQContext(JQContext* base, OrNull<LStrHandle> name, ConstPath path, JQContextFlags flags, JQContextState state,
                              int32_t execSelector, OrNull<MgErr*> err)
{
    struct RemoveRef { void operator()(ConfigManager* config) const { config->RemoveRef(); } };
    JQContext* made = nullptr;
    const MgErr failure = CodeOf([&] {
        AutoPtr<ConfigManager, RemoveRef> settings;
        if (!base)
            return kArgErr;
        if (MgErr bad = CreateConfigManagerForPath(path, settings.Slot()))
            return bad;
        if (!settings)
            return kArgErr;
        made = OpenBeside(base, name, *settings, flags, state, execSelector);
        return kNoErr;
    });
    if (err)
        *err = failure;
    return made;
}

void CloseCreatedJQContexts()
{
    for (JQContext* context : std::exchange(gCreateNewJQContextList, {}))
        if (JQContext::IsValidContext(context))
            CloseJQContextObj(&context);
}

bool IsLocalHostContext(OrNull<const JQContext*> context)
{
    return JQContext::IsValidContext(context) && context->Node() && context->Node() == gLocalHost;
}

void CollectTopLevelKQsInDark(JQContext* context)
{
    for (TestSetIterator unit(context); unit; ++unit)
        if (Component<IGexon>::Get().CountCallers(*unit) == 0)
            context->InDark()->Add(*unit);
}

void ContextRefHolder::Attach(OrNull<JQContext*> context)
{
    m_context = context;
    if (m_context)
        m_context->AddRef();
}

MgErr ContextRefHolder::ReleaseAll(bool keepLinks)
{
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    for (const auto& [key, appRef] : std::exchange(m_appRefs, {}))
        Component<IAppServerExec>::Get().ReleaseKQReferenceFromAppRef(appRef);
    if (!JQContext::IsValidContext(m_context))
        return kNoErr;
    Component<IKQStuff>::Get().PurgeTestSet(m_context);
    if (!keepLinks && !m_context->NoKQsLoaded())
        Component<ILinker>::Get().CloseAllLinkObjs(m_context, {.withoutQuestions = true});
    return kNoErr;
}

ContextRefHolder::~ContextRefHolder()
{
    ReleaseAll(false);
    if (!JQContext::IsValidContext(m_context))
        return;
    if (EraseFirst(gCreateNewJQContextList, m_context))
        m_context->ReleaseRef();  // releases the engine's own reference
    m_context->ReleaseRef();
}
