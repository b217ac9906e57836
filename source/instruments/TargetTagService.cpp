/*
 * Routes requests for I/O names, attributes, menu items and actions to the provider registered for
 * their tag class and application context. TargetTagService holds the providers in a map; on a
 * miss, SearchNameProvider chooses one and registers it with the service of that context, and the
 * map is read again. The free functions reach the service through the context's target.
 * AskDriverForNames and AskDriverForAttributes instead queue the question for the drivers' thread
 * and deliver the result through a callback.
 */
#include "instruments/TargetTagService.h"
#include "components/IAppServerExec.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "instruments/TagClasses.h"
#include "instruments/TagDrivers.h"
#include "instruments/TagExchange.h"
#include "net/MachineAliases.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariantInterface.h"
#include <algorithm>
#include <memory>

// A null class and an empty one give the same text, and so share one entry in the map.
static std::string TagClassText(OrNull<ConstPStr> tagClass) { return tagClass ? StdStringFromPStr(tagClass) : std::string(); }

// -- The list of providers

NameProvider* TargetTagService::FindNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass, bool search)
{
    const std::pair key(TagClassText(tagClass), appRef);
    // An entry may hold a null provider. It counts as found, so the caller gets null and no search
    // takes place.
    if (const auto found = m_providers.find(key); found != m_providers.end())
        return found->second;
    if (!search || !SearchNameProvider(appRef, tagClass))
        return nullptr;
    // Looks again instead of using the search result, because SearchNameProvider returns its
    // choice even if registering it failed, or if the context has no service to register it with.
    // Only a provider in this map is referenced and will be told when the context ends.
    const auto found = m_providers.find(key);
    if (found != m_providers.end())
        return found->second;
    DBG_REPORT(kDWarnInternal, "Lost Interface Entry");
    return nullptr;
}

void TargetTagService::RegisterNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass, OrNull<NameProvider*> provider, bool replace)
{
    // A new entry starts with null, so the exchange below handles new and replaced entries alike.
    // Without `replace` an existing entry wins, even if its provider is null.
    const auto [entry, isNew] = m_providers.try_emplace({TagClassText(tagClass), appRef}, nullptr);
    if (!isNew && !replace)
        return;
    // The new reference is taken before the old one is released. If the same provider is
    // registered twice, its count goes from 1 to 2 and back to 1, rather than touching 0 in
    // between.
    if (provider)
        provider->AddRef();
    if (NameProvider* const old = std::exchange(entry->second, provider))
        old->ReleaseRef();
}

void TargetTagService::RemoveContext(uint32_t appRefOrNone)
{
    const auto isOfContext = [=](const auto& entry) { return entry.first.second == appRefOrNone; };
    // Takes each entry out of the list before calling its provider, which may ask for names again.
    for (auto entry = m_providers.begin(); (entry = std::find_if(m_providers.begin(), m_providers.end(), isOfContext)) != m_providers.end();) {
        // The extracted node keeps the key and the provider usable after the entry has left the
        // map. The loop searches from the beginning each time, because the provider's callback may
        // change the map and a saved iterator might no longer be valid.
        const auto removed = m_providers.extract(entry);
        // A null provider has nobody to notify and holds no reference.
        if (!removed.mapped())
            continue;
        // Room for the length byte and up to 255 characters of a Pascal string.
        uint8_t tagClass[256];
        StdStringToPStr(removed.key().first, tagClass);
        removed.mapped()->ReleasingAppRef(appRefOrNone, tagClass, nullptr);
        // Gives back the reference that RegisterNameProvider took, after the last call to the
        // provider.
        removed.mapped()->ReleaseRef();
    }
}

// -- Requests

MgErr TargetTagService::GetIOControlNames(uint32_t appRef, ConstPStr tagClass, LStrArrayHandle* names, OrNull<JqVariantArray***> details,
                                          OrNull<const JqVariant*> filter, int32_t flags, OrNull<void*> argument)
{
    // Searching is allowed, so the first request for a class can register its provider, and later
    // ones find it in the map.
    NameProvider* const provider = FindNameProvider(appRef, tagClass, true);
    return provider ? provider->GetIOControlNames(appRef, tagClass, names, details, filter, flags, argument) : kNoProviderErr;
}

MgErr TargetTagService::GetIOControlAttributes(uint32_t appRef, ConstPStr tagClass, OrNull<LStrHandle> name, LStrArrayHandle* attributes,
                                               OrNull<const JqVariant*> filter, OrNull<void*> argument)
{
    NameProvider* const provider = FindNameProvider(appRef, tagClass, true);
    // Without a provider the result is kArgErr here, not kNoProviderErr as for names.
    // ResolveMachineAlias passes this code on to its caller.
    return provider ? provider->GetIOControlAttributes(appRef, tagClass, name, attributes, filter, argument) : kArgErr;
}

MgErr TargetTagService::GetIOControlRtClickMenuItems(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass,
                                                     OrNull<const JqVariant*> tag, LStrHandle text, int32_t flags, JqVariantArray*** items)
{
    NameProvider* const provider = FindNameProvider(appRef, tagClass, true);
    return provider ? provider->GetIOControlRtClickMenuItems(appRef, object, kind, tagClass, tag, text, flags, items) : kNoProviderErr;
}

MgErr TargetTagService::HandleIOControlMenuItem(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass,
                                                OrNull<const JqVariant*> tag, LStrHandle item, int32_t flags, int32_t moreFlags)
{
    NameProvider* const provider = FindNameProvider(appRef, tagClass, true);
    // Without a provider the item counts as handled, so the caller sees no error.
    return provider ? provider->HandleIOControlMenuItem(appRef, object, kind, tagClass, tag, item, flags, moreFlags) : kNoErr;
}

MgErr TargetTagService::GetInfo(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                int32_t flags, OrNull<const JqVariant*> in, OrNull<JqVariant*> out)
{
    NameProvider* const provider = FindNameProvider(appRef, tagClass, true);
    return provider ? provider->GetInfo(appRef, object, kind, tagClass, tag, flags, in, out) : kNoProviderErr;
}

MgErr TargetTagService::DoAction(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                 int32_t flags, OrNull<const JqVariant*> in, OrNull<JqVariant*> out)
{
    NameProvider* const provider = FindNameProvider(appRef, tagClass, true);
    return provider ? provider->DoAction(appRef, object, kind, tagClass, tag, flags, in, out) : kNoProviderErr;
}

// -- Contexts

std::unique_ptr<ITargetTagService> NewTargetTagService() { return std::make_unique<TargetTagService>(); }

// The two halves are independent: if requests don't end in time, the lists stay, but the drivers
// are still waited for and unloaded if possible.
void TagUninit()
{
    // A device may keep a search or a driver from ending. What these use then goes with the process.
    if (AwaitTagRequests())
        TagListDepot::Shutdown();
    if (AwaitTagDrivers())
        UnloadAllTagDrivers();
}

TargetTagService* TagServiceOfContext(OrNull<const JQContext*> context)
{
    const JQTarget* const target = context ? context->GetJQTarget() : nullptr;
    // The cast gives null if the target has no service or one of another class, so callers have to
    // check the result even for a valid context.
    return target ? dynamic_cast<TargetTagService*>(target->TagService()) : nullptr;
}

// The order decides when a class fits several tests: a tag driver comes before the VISA provider,
// and the machine aliases come last. Null means that no provider is known.
static NameProvider* ChooseNameProvider(uint32_t appRef, ConstPStr tagClass)
{
    // The first byte is the length in octal: 014 is 12, the number of characters in MachineAlias.
    // It has to change with the text.
    static constexpr uint8_t kMachineAlias[] = "\014MachineAlias";
    if (IsTagDriverTagClass(appRef, tagClass))
        return GetTagDriverNameProvider();
    if (IsVISATagClass(tagClass))
        return GetTagCompatibilityNameProvider();
    if (!PStrCmp(tagClass, kMachineAlias) && Component<IAppServerExec>::IsProvided())
        return GetDefaultMachineAliasNameProvider(Component<IAppServerExec>::Get().GetContextFromAppRef(appRef));
    return nullptr;
}

NameProvider* SearchNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass)
{
    NameProvider* const provider = tagClass ? ChooseNameProvider(appRef, tagClass) : nullptr;
    if (provider)
        (void)RegisterNameProviderForAppRef(appRef, tagClass, provider);  // the searching code checks whether the provider is there
    return provider;
}

// Replaces a provider that is already registered. If the context has no TargetTagService, nothing
// is stored and the result is still kNoErr, so success doesn't prove that the provider is there.
MgErr RegisterNameProviderForAppRef(uint32_t appRef, OrNull<ConstPStr> tagClass, OrNull<NameProvider*> provider)
{
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    if (TargetTagService* const service = TagServiceOfContext(Component<IAppServerExec>::Get().GetContextFromAppRef(appRef)))
        service->RegisterNameProvider(appRef, tagClass, provider, true);
    return kNoErr;
}

MgErr GetIOControlNamesOfContext(JQContext* context, ConstPStr tagClass, LStrArrayHandle* names, OrNull<JqVariantArray***> details,
                                 OrNull<const JqVariant*> filter, int32_t flags, OrNull<void*> argument)
{
    return CodeOf([&]() -> MgErr {
        TargetTagService* const service = TagServiceOfContext(context);
        // The context can be used here without a null check, because a null context has already
        // given a null service.
        return service ? service->GetIOControlNames(context->GetImportedHandle(), tagClass, names, details, filter, flags, argument)
                       : kNoProviderErr;
    });
}

MgErr GetIOControlAttributesOfContext(JQContext* context, ConstPStr tagClass, OrNull<LStrHandle> name, LStrArrayHandle* attributes,
                                      OrNull<const JqVariant*> filter, OrNull<void*> argument)
{
    return CodeOf([&]() -> MgErr {
        TargetTagService* const service = TagServiceOfContext(context);
        return service ? service->GetIOControlAttributes(context->GetImportedHandle(), tagClass, name, attributes, filter, argument)
                       : kArgErr;
    });
}

// Looks up the alias as a tag name and takes the first attribute as the machine. If the lookup
// fails or yields nothing, `machine` becomes a copy of the alias itself, so a plain machine name
// passes through unchanged. After a failed lookup the error is returned as well.
MgErr ResolveMachineAlias(JQContext* context, LStrHandle alias, LStrHandle* machine)
{
    static constexpr uint8_t kClass[] = "\x0CMachineAlias";
    LStrArrayHandle attributes = nullptr;
    const MgErr err = GetIOControlAttributesOfContext(context, kClass, alias, &attributes, nullptr, nullptr);
    const bool isKnown = !err && attributes && (*attributes)->count > 0;
    // The copy has to come before the array is shrunk, which frees the text it is made from.
    const MgErr copyErr = DSCopyHandle(machine, isKnown ? (*attributes)->elements[0] : alias);
    (void)LStrArrayResize(&attributes, 0);  // can't fail, because the array only shrinks
    DSDisposeHandle(attributes);
    // An error of the lookup takes precedence over one of the copy.
    return err ? err : copyErr;
}

MgErr ResolveMachineAliasProgrammatic(uint32_t appRef, LStrHandle alias, LStrHandle* machine)
{
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    JQContext* const context = Component<IAppServerExec>::Get().GetContextFromAppRef(appRef);
    return context ? ResolveMachineAlias(context, alias, machine) : kArgErr;
}

// Applications

// Calls ask(class, filter). The filter names the server.
template <class Ask> static MgErr AskForServer(OrNull<LStrHandle> tagClass, OrNull<LStrHandle> server, Ask ask)
{
    uint8_t name[256];
    LToPStr(tagClass ? *tagClass : nullptr, name);
    JqVariant* filter = nullptr;
    const MgErr err = server ? JqVariantCStrSetStringAttr(&filter, "appKQServer", server) : kNoErr;
    // Takes ownership only now, because the call above creates the variant through the pointer. It
    // is freed when this function returns, so `ask` must not keep the filter.
    const std::unique_ptr<JqVariant> owned(filter);
    return err ? err : ask(name, filter);
}

MgErr AppGetIOControlNames(JQContext* context, LStrHandle tagClass, OrNull<LStrHandle> server, LStrArrayHandle* names)
{
    // Emptied first, so that a failed request doesn't leave names from an earlier one.
    if (const MgErr err = LStrArrayResize(names, 0))
        return err;
    return AskForServer(tagClass, server, [&](ConstPStr name, const JqVariant* filter) {
        // Every error becomes kArgErr here, whereas AppGetIOControlAttributes returns the original
        // code.
        return GetIOControlNamesOfContext(context, name, names, nullptr, filter, 0, nullptr) ? kArgErr : kNoErr;
    });
}

MgErr AppGetIOControlAttributes(JQContext* context, LStrHandle tagClass, OrNull<LStrHandle> name, OrNull<LStrHandle> server,
                                LStrArrayHandle* attributes)
{
    return AskForServer(tagClass, server, [&](ConstPStr cls, const JqVariant* filter) {
        return GetIOControlAttributesOfContext(context, cls, name, attributes, filter, nullptr);
    });
}

// -- Applications that can wait

namespace {

// A question on its way to the drivers' thread and back. It copies its texts, because the caller's
// handles may be gone when the driver gets to it, and both callbacks share it, so it lives until
// the later of them is destroyed.
struct DriverQuestion {
    DriverQuestion(OrNull<LStrHandle> theClass, OrNull<LStrHandle> theName, OrNull<LStrHandle> theServer)
    {
        OrThrow(DSCopyHandle(tagClass.Slot(), theClass));
        OrThrow(DSCopyHandle(name.Slot(), theName));
        OrThrow(DSCopyHandle(server.Slot(), theServer));
    }
    ~DriverQuestion()
    {
        (void)LStrArrayResize(&texts, 0);  // can't fail, because the array only shrinks
        DSDisposeHandle(texts);
    }
    DriverQuestion(const DriverQuestion&) = delete;

    AutoDSHandle<LStrHandle> tagClass, name, server;
    LStrArrayHandle texts = nullptr;
    // Remains the result if the search ends without storing one.
    MgErr err = kMemErr;
};

}  // namespace

// Returns whether the class has a driver. The context then notifies the driver when it closes.
static bool FindTagDriver(const JQContext* context, OrNull<LStrHandle> tagClass)
{
    uint8_t name[256];
    LToPStr(tagClass ? *tagClass : nullptr, name);
    TargetTagService* const service = TagServiceOfContext(context);
    if (!service)
        return false;
    const uint32_t appRef = context->GetImportedHandle();
    // Only looks in the map. If another provider is registered for the class, the answer is false
    // and the caller has to ask in the ordinary way; a missing or null one leads to the check for
    // a driver below.
    if (const NameProvider* const known = service->FindNameProvider(appRef, name, false))
        return known == GetTagDriverNameProvider();
    if (!HasTagDriver(name))
        return false;
    // Stored in the map so that RemoveContext finds it and calls its ReleasingAppRef.
    service->RegisterNameProvider(appRef, name, GetTagDriverNameProvider(), true);
    return true;
}

// Calls ask(driver, application, class, filter) on the drivers' thread.
template <class Ask> static void AskDriver(const JQContext* context, std::shared_ptr<DriverQuestion> question, IOTextsAnswer answer, Ask ask)
{
    // The handle is read now, on the caller's thread. The callback captures this number and not
    // the context, which might be closed before the question's turn comes.
    const auto find = [=, appRef = context->GetImportedHandle()] {
        question->err = AskForServer(question->tagClass.Get(), question->server.Get(), [&](ConstPStr name, const JqVariant* filter) {
            // The class is tested when the question runs, not when it is queued. If it isn't
            // accepted by then, the driver isn't called and the answer is kArgErr.
            return AcceptsTagClass(appRef, name) ? ask(*GetTagDriverNameProvider(), appRef, name, filter) : kArgErr;
        });
    };
    // The texts belong to the question and are freed with it, so an answer that needs them longer
    // has to copy them or take them out before it returns.
    AskTagDriversLater(find, [=] { answer(question->err, &question->texts); });
}

// False means that no driver serves the class and `answer` will not be called, so the caller has
// to get the names another way. With true, the result comes through `answer`.
bool AskDriverForNames(JQContext* context, OrNull<LStrHandle> tagClass, OrNull<LStrHandle> server, IOTextsAnswer answer)
{
    if (!FindTagDriver(context, tagClass))
        return false;
    const auto question = std::make_shared<DriverQuestion>(tagClass, nullptr, server);
    AskDriver(context, question, std::move(answer), [=](NameProvider& driver, uint32_t appRef, ConstPStr name, const JqVariant* filter) {
        // Reduces errors to kArgErr, so that a program sees the same codes as from
        // AppGetIOControlNames.
        return driver.GetIOControlNames(appRef, name, &question->texts, nullptr, filter, 0, nullptr) ? kArgErr : kNoErr;
    });
    return true;
}

bool AskDriverForAttributes(JQContext* context, OrNull<LStrHandle> tagClass, OrNull<LStrHandle> name, OrNull<LStrHandle> server,
                            IOTextsAnswer answer)
{
    if (!FindTagDriver(context, tagClass))
        return false;
    const auto question = std::make_shared<DriverQuestion>(tagClass, name, server);
    AskDriver(context, question, std::move(answer), [=](NameProvider& driver, uint32_t appRef, ConstPStr cls, const JqVariant* filter) {
        // Uses the question's own copy of the name, since the caller's handle may no longer exist
        // on this thread. The driver's error code is passed on unchanged.
        return driver.GetIOControlAttributes(appRef, cls, question->name.Get(), &question->texts, filter, nullptr);
    });
    return true;
}
