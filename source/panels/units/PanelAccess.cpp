#include "panels/units/PanelAccess.h"
#include "components/IProbeRuntime.h"
#include "config/Settings.h"
#include "core/memory/AutoDeletor.h"
#include "net/AccessLists.h"
#include "server/AccessSettings.h"
#include "units/Gexon.h"

// Without one that fits: nothing is allowed.
static UnitAccessEntry EntryFor(ConstPStr name, ConstPath path)
{
    const AccessSetting* const setting = GetAccessSetting(210);
    AutoDSHandle<UHandle> list;
    const UnitAccessEntry* const entry =
        setting && !BuildKQAccessList(list.Slot(), setting->rules) ? FindKQAccessEntryByPath(list, name, path) : nullptr;
    return entry ? *entry : UnitAccessEntry{};
}

bool KQAccessAllowed(ConstPStr name, ConstPath path) { return EntryFor(name, path).kind & kAccessAllowed; }
uint32_t KQAccessLevel(ConstPStr name, ConstPath path) { return EntryFor(name, path).level; }

bool CanPublishKQPanel(const Gexon* unit)
{
    return GetSetting(208) && unit->Kind() != kProbeKQ && !Component<IProbeRuntime>::Get().IsSmartProbe(unit) &&
           KQAccessAllowed(unit->m_identity.GetDelimitedNamePStr(), unit->m_identity.GetPath());
}
