// Who knows the names of each class of I/O controls: every target has one such list of providers, which fills itself as
// classes are asked for. Only the main loop uses it.
#pragma once
#include "components/NameProvider.h"
#include "context/JQTarget.h"
#include "platform/OutsideApi.h"
#include <map>
#include <string>

constexpr MgErr kNoProviderErr = 8;

class TargetTagService : public ITargetTagService {
public:
    // The answer of the class's provider; without one kNoProviderErr, but kArgErr for attributes and 0 for a menu item.
    [[nodiscard]] MgErr GetIOControlNames(uint32_t appRef, ConstPStr tagClass, LStrArrayHandle* names, OrNull<JqVariantArray***> details,
                                          OrNull<const JqVariant*> filter, TagNameFlags flags, OrNull<void*> argument);
    [[nodiscard]] MgErr GetIOControlAttributes(uint32_t appRef, ConstPStr tagClass, OrNull<LStrHandle> name, LStrArrayHandle* attributes,
                                               OrNull<const JqVariant*> filter, OrNull<void*> argument);
    MgErr GetIOControlRtClickMenuItems(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                       LStrHandle text, TagDriverFlags flags, JqVariantArray*** items);
    MgErr HandleIOControlMenuItem(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                  LStrHandle item, TagDriverFlags flags, TagDriverFlags moreFlags);
    MgErr GetInfo(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr tagClass, OrNull<const JqVariant*> tag, TagDriverFlags flags,
                  OrNull<const JqVariant*> in, OrNull<JqVariant*> out);
    MgErr DoAction(uint32_t appRef, OrNull<void*> object, TagObjectKind kind, ConstPStr tagClass, OrNull<const JqVariant*> tag, TagDriverFlags flags,
                   OrNull<const JqVariant*> in, OrNull<JqVariant*> out);

    NameProvider* FindNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass, bool search);  // null: nobody serves the class
    void RegisterNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass, OrNull<NameProvider*> provider, bool replace);
    void RemoveContext(uint32_t appRefOrNone) override;
    MgErr UnInit() override { return kNoErr; }

private:
    std::map<std::pair<std::string, uint32_t>, NameProvider*> m_providers;  // by class, then by application reference
};

std::unique_ptr<ITargetTagService> NewTargetTagService();
void TagUninit();  // forgets all names and unloads their drivers; the next question begins anew
TargetTagService* TagServiceOfContext(OrNull<const JQContext*> context);  // null: it has no target

// Chooses among the drivers of tags, the instruments and the names of machines, and registers the choice. Null: none fits.
NameProvider* SearchNameProvider(uint32_t appRef, OrNull<ConstPStr> tagClass);
[[nodiscard]] MgErr RegisterNameProviderForAppRef(uint32_t appRef, OrNull<ConstPStr> tagClass, OrNull<NameProvider*> provider);  // kNotSupportedErr: no server

// For an application's users. server, which may be null, names the application server that is meant.
[[nodiscard]] MgErr AppGetIOControlNames(JQContext* context, LStrHandle tagClass, OrNull<LStrHandle> server, LStrArrayHandle* names);
[[nodiscard]] MgErr AppGetIOControlAttributes(JQContext* context, LStrHandle tagClass, OrNull<LStrHandle> name, OrNull<LStrHandle> server,
                                              LStrArrayHandle* attributes);

// The name or address of the machine that an alias stands for. One that nobody knows comes back as it is, with the error of the
// look-up. By reference: kNotSupportedErr without a server, kArgErr for what is no application
MgErr ResolveMachineAlias(JQContext* context, LStrHandle alias, LStrHandle* machine);
OUTSIDE_API MgErr ResolveMachineAliasProgrammatic(uint32_t appRef, LStrHandle alias, LStrHandle* machine);

extern "C" {
MgErr GetIOControlNamesOfContext(JQContext* context, ConstPStr tagClass, LStrArrayHandle* names, OrNull<JqVariantArray***> details,
                                 OrNull<const JqVariant*> filter, TagNameFlags flags, OrNull<void*> argument);
MgErr GetIOControlAttributesOfContext(JQContext* context, ConstPStr tagClass, OrNull<LStrHandle> name, LStrArrayHandle* attributes,
                                      OrNull<const JqVariant*> filter, OrNull<void*> argument);
}
