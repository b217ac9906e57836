/*
 * Answers questions about a unit's access from its entry in the web server's list, which is built
 * anew from the setting's rules for each question.
 */
#include "panels/units/PanelAccess.h"
#include "config/CfgTokens.h"
#include "config/Settings.h"
#include "core/memory/AutoDeletor.h"
#include "net/AccessLists.h"
#include "units/Gexon.h"

// Returns the unit's entry in the access list. Without a matching entry nothing is allowed.
static UnitAccessEntry EntryFor(const LinkIdentity& unit)
{
    const AccessSetting* const setting = GetAccessSetting(kPanelUnitsSetting);
    AutoDSHandle<UHandle> list;
    const UnitAccessEntry* const entry =
        setting && !BuildKQAccessList(list.Slot(), setting->rules) ? FindKQAccessEntry(list, unit.GetDelimitedName(), unit.GetPath()) : nullptr;
    // Returned by value, since the list that the entry was found in is released here.
    return entry ? *entry : UnitAccessEntry{};
}

bool KQAccessAllowed(const LinkIdentity& unit) { return EntryFor(unit).kind & kAccessAllowed; }
// A clone is looked up by the identity of its original, so both get the same time.
uint32_t KQAccessLevel(const Gexon* unit) { return EntryFor(unit->GetOriginal()->m_identity).level; }

bool CanPublishKQPanel(const LinkIdentity& unit) { return GetSetting("WebServer.Enabled") && KQAccessAllowed(unit); }
