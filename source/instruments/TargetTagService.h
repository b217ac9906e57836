// Finds the providers that know the names for each class of I/O controls. Every target has its own list of providers, to which each
// class is added when it is first used. Main loop only.
#pragma once
#include "components/NameProvider.h"
#include "context/JQTarget.h"
#include "platform/OutsideApi.h"
#include <functional>
#include <map>
#include <string>

constexpr MgErr kNoProviderErr = 8;

class TargetTagService : public ITargetTagService {
public:
    // These functions return the result of the class's provider. Without a provider they return kNoProviderErr, but kArgErr for
    // attributes and 0 for a menu item.
    [[nodiscard]] MgErr GetIOControlNames(uint32_t appRef, ConstPStr tagClass, LStrArrayHandle* names, OrNull<JqVariantArray***> details,
                                          OrNull<const JqVariant*> filter, int32_t flags, OrNull<void*> argument);
    [[nodiscard]] MgErr GetIOControlAttributes(uint32_t appRef, ConstPStr tagClass, OrNull<LStrHandle> name, LStrArrayHandle* attributes,
                                               OrNull<const JqVariant*> filter, OrNull<void*> argument);
    MgErr GetIOControlRtClickMenuItems(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                       LStrHandle text, int32_t flags, JqVariantArray*** items);
    MgErr HandleIOControlMenuItem(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                  LStrHandle item, int32_t flags, int32_t moreFlags);
    MgErr GetInfo(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag, int32_t flags,
                  OrNull<const JqVariant*> in, OrNull<JqVariant*> out);
    MgErr DoAction(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag, int32_t flags,
                   OrNull<const JqVariant*> in, OrNull<JqVariant*> out);

    NameProvider* FindNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass, bool search);  // null if no provider serves the class
    void RegisterNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass, OrNull<NameProvider*> provider, bool replace);
    void RemoveContext(uint32_t appRefOrNone) override;
    MgErr UnInit() override { return kNoErr; }

private:
    std::map<std::pair<std::string, uint32_t>, NameProvider*> m_providers;  // by class, then by application reference
};

std::unique_ptr<ITargetTagService> NewTargetTagService();
void TagUninit();  // forgets all names and unloads their drivers; they are loaded again on demand
TargetTagService* TagServiceOfContext(OrNull<const JQContext*> context);  // null if the context has no target

// Finds a provider among tag drivers, instruments and machine names, and registers it. Returns null if none serves the class.
NameProvider* SearchNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass);
// Returns kNotSupportedErr without an application server.
[[nodiscard]] MgErr RegisterNameProviderForAppRef(uint32_t appRef, OrNull<ConstPStr> tagClass, OrNull<NameProvider*> provider);

// For the users of an application. `server`, which may be null, names the application server to ask.
[[nodiscard]] MgErr AppGetIOControlNames(JQContext* context, LStrHandle tagClass, OrNull<LStrHandle> server, LStrArrayHandle* names);
[[nodiscard]] MgErr AppGetIOControlAttributes(JQContext* context, LStrHandle tagClass, OrNull<LStrHandle> name, OrNull<LStrHandle> server,
                                              LStrArrayHandle* attributes);
// Like these two, for a caller that can wait. If the class has a driver, another thread asks it, since its device may take long, and the main
// loop then calls `answer`, which may take the texts over. Otherwise they return false, and do nothing. They throw std::bad_alloc.
using IOTextsAnswer = std::function<void(MgErr err, LStrArrayHandle* textsToTake)>;
bool AskDriverForNames(JQContext* context, OrNull<LStrHandle> tagClass, OrNull<LStrHandle> server, IOTextsAnswer answer);
bool AskDriverForAttributes(JQContext* context, OrNull<LStrHandle> tagClass, OrNull<LStrHandle> name, OrNull<LStrHandle> server,
                            IOTextsAnswer answer);

// Gives the name or address of the machine that an alias stands for. An unknown alias is returned unchanged, together with the error of
// the look-up.
// ResolveMachineAliasProgrammatic also returns kNotSupportedErr without an application server, and kArgErr if appRef isn't an
// application.
MgErr ResolveMachineAlias(JQContext* context, LStrHandle alias, LStrHandle* machine);
CPP_API MgErr ResolveMachineAliasProgrammatic(uint32_t appRef, LStrHandle alias, LStrHandle* machine);

extern "C" {
MgErr GetIOControlNamesOfContext(JQContext* context, ConstPStr tagClass, LStrArrayHandle* names, OrNull<JqVariantArray***> details,
                                 OrNull<const JqVariant*> filter, int32_t flags, OrNull<void*> argument);
MgErr GetIOControlAttributesOfContext(JQContext* context, ConstPStr tagClass, OrNull<LStrHandle> name, LStrArrayHandle* attributes,
                                      OrNull<const JqVariant*> filter, OrNull<void*> argument);
}
