#include "panels/units/PanelAccess.h"
#include "components/IProbeRuntime.h"
#include "config/Settings.h"
#include "core/memory/AutoDeletor.h"
#include "net/AccessLists.h"
#include "units/Gexon.h"

// Without one that fits: nothing is allowed.
static UnitAccessEntry EntryFor(std::string_view name, ConstPath path)
{
    const AccessSetting* const setting = GetAccessSetting(210);
    AutoDSHandle<UHandle> list;
    const UnitAccessEntry* const entry =
        setting && !BuildKQAccessList(list.Slot(), setting->rules) ? FindKQAccessEntry(list, name, path) : nullptr;
    return entry ? *entry : UnitAccessEntry{};
}

bool KQAccessAllowed(std::string_view name, ConstPath path) { return EntryFor(name, path).kind & kAccessAllowed; }
uint32_t KQAccessLevel(std::string_view name, ConstPath path) { return EntryFor(name, path).level; }

bool CanPublishKQPanel(const Gexon* unit)
{
    return GetSetting(208) && unit->Kind() != kProbeKQ && !Component<IProbeRuntime>::Get().IsSmartProbe(unit) &&
           KQAccessAllowed(unit->m_identity.GetDelimitedName(), unit->m_identity.GetPath());
}
