#include "panels/units/PanelAccess.h"
#include "config/Settings.h"
#include "core/memory/AutoDeletor.h"
#include "headless/interfaces/IProbeRuntime.h"
#include "net/AccessLists.h"
#include "server/AccessSettings.h"
#include "units/Gexon.h"

template <class Ask> static auto AskEntry(ConstPStr name, ConstPath path, Ask ask) -> decltype(ask(std::declval<const UnitAccessEntry&>()))
{
    const AccessSetting* const setting = GetAccessSetting(210);
    AutoDSHandle<UHandle> list;
    const UnitAccessEntry* const entry =
        setting && !BuildKQAccessList(list.Slot(), setting->rules) ? FindKQAccessEntryByPath(list, name, path) : nullptr;
    return entry ? ask(*entry) : decltype(ask(*entry))();
}

bool KQAccessAllowed(ConstPStr name, ConstPath path)
{
    return AskEntry(name, path, [](const UnitAccessEntry& entry) { return bool(entry.kind & kAccessAllowed); });
}

uint32_t KQAccessLevel(ConstPStr name, ConstPath path)
{
    return AskEntry(name, path, [](const UnitAccessEntry& entry) { return entry.level; });
}

bool CanPublishKQPanel(const Gexon* unit)
{
    return GetSetting(208) && unit->Kind() != kProbeKQ && !Component<IProbeRuntime>::Get().IsSmartProbe(unit) &&
           KQAccessAllowed(unit->m_identity.GetDelimitedNamePStr(), unit->m_identity.GetPath());
}
