#include "instruments/SessionTagLists.h"
#include "components/IEditor.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "instruments/visa/VisaReferences.h"
#include "objects/RefObject.h"
#include "text/strings/StringUtils.h"

static constexpr int32_t kEndItems[] = {-1, 3};
constexpr int32_t kOpenSessionIcon = 1123;
constexpr uint32_t kNeedsRefreshAttribute = 0x3FFF018F, kSearchModeAttribute = 0x3FFF0190;

static int32_t IconOf(const TagRec& record) { return record.flags & kTagHasOpenSession ? kOpenSessionIcon : 0; }
int32_t VISATagList::GetGlyph(const TagRec& record, int32_t) const { return IconOf(record); }
int32_t IVITagList::GetGlyph(const TagRec& record, int32_t) const { return IconOf(record); }
std::span<const int32_t> VISATagList::EndItems() const { return kEndItems; }
std::span<const int32_t> IVITagList::EndItems() const { return kEndItems; }

// Tells the editor that the engine is busy, until the end of the scope.
class StillBusyHolder {
public:
    StillBusyHolder() : m_before(Component<IEditor>::Get().StillBusy(1, 1)) {}
    ~StillBusyHolder() { Component<IEditor>::Get().StillBusy(m_before, 0); }
    StillBusyHolder(const StillBusyHolder&) = delete;

private:
    const int32_t m_before;
};

static bool IsOfVISA(int32_t tagType) { return tagType == kVISATag || tagType == kVISAOpenSessionsTag; }

static TagRec RecordOf(std::string name, TagRecFlags flags)
{
    return {.name = std::move(name), .flags = kTagAvailable | kTagOfInstrument | flags, .altName = {}};
}

SessionEnabledTagList::SessionEnabledTagList(const CompatibilityTagInfo& info, ConstPStr ownerNameOrNone)
    : TagList(info, ownerNameOrNone), m_kind(IsOfVISA(info.tagType) ? kVISASessions : kIVISessions)
{
}

void SessionEnabledTagList::UpdateOpenSessions()
{
    // Set until the list is complete: if memory runs out, the next update starts over.
    m_isNew = true;
    std::vector<TagRec>& master = ChangeMaster();
    std::erase_if(master, [](const TagRec& record) { return !(record.flags & kTagFoundBySearch); });
    for (TagRec& record : master)
        record.flags &= ~kTagHasOpenSession;

    // Sets the mark first, so that sessions that open from now on count as a new change.
    const uint32_t changes = OpenSessionChanges(m_kind);
    ModifyRefNumOpenSesnFlag(kOpenSessionsListed, m_kind);
    const RefObjKind kind = m_kind == kVISASessions ? kRefObjVisa : kRefObjIVI;
    {
        ThMutexHolder held(GetRefObjMutex());
        for (int32_t i = 0, count = RefObjListCount(true); i < count; i++) {
            const RefObject* object = RefObjAt(i, true);
            if (!object || LHStrLen(object->name) <= 0 || object->kind != kind || !HasInstrumentSession(*object))
                continue;
            const TagRec* known = Master_GetMatchingRec(object->name);
            if (known)
                master[known - master.data()].flags |= kTagHasOpenSession;
            else
                master.push_back(RecordOf(StdStringFromLStr(object->name), kTagHasOpenSession));
        }
    }
    Master_Sort();
    m_changesSeen = changes;
    m_isNew = false;
}

// -- The search

struct SearchChoice {
    uint32_t mode;
    const char* expression;
};
static SearchChoice ChosenSearch()
{
    switch (GetSetting("VisaSelectionIndex")) {
    case 0: return {3, "?*"};
    case 1: return {6, "?*INSTR"};
    default: return {6, "?*"};
    }
}

void VISATagList::Search(uint32_t managerSession)
{
    ITagResources& visa = Component<ITagResources>::Get();
    const SearchChoice choice = ChosenSearch();
    uint32_t modeBefore = 0, found = 0, count = 0;
    const bool restoresMode = visa.GetAttribute(managerSession, kSearchModeAttribute, &modeBefore) >= 0;
    if (visa.SetAttribute(managerSession, kSearchModeAttribute, choice.mode) < 0)
        (void)visa.SetAttribute(managerSession, kSearchModeAttribute, 2);

    std::vector<TagRec> names;
    char name[257] = {};  // one byte longer than the library may write, so the text always ends
    bool more = visa.FindRsrc(managerSession, choice.expression, &found, &count, name) >= 0;
    const MgErr err = CodeOf([&] {
        for (uint32_t i = 0; more && i < count; i++) {
            DBG_REPORT(kDPrintf, "Resource #" << i << ": " << name);
            (void)Component<IEditor>::Get().StillBusy(1, 1);
            names.push_back(RecordOf(name, kTagFoundBySearch));
            more = i + 1 < count && visa.FindNext(found, name) >= 0;
        }
    });
    if (found)
        (void)visa.Close(found);
    if (restoresMode)
        (void)visa.SetAttribute(managerSession, kSearchModeAttribute, modeBefore);
    OrThrow(err);
    ChangeMaster().swap(names);
}

int32_t VISATagList::Master_Update(const CompatibilityTagInfo& info)
{
    uint32_t manager = 0;
    ITagResources& visa = Component<ITagResources>::Get();
    if (visa.OpenTagSession(&manager) < 0)
        return 0;
    ThMutexHolder held(TagRights());
    const StillBusyHolder busy;
    uint16_t needsRefresh = 0;
    if (visa.GetAttribute(manager, kNeedsRefreshAttribute, &needsRefresh) < 0)
        needsRefresh = 0;
    if (info.forceRefresh || needsRefresh || m_isNew)
        Search(manager);
    else if (!SessionsChanged())
        return 0;
    UpdateOpenSessions();
    return 1;
}

int32_t SessionTagList::Master_Update(const CompatibilityTagInfo& info)
{
    ThMutexHolder held(TagRights());
    const StillBusyHolder busy;
    if (!info.forceRefresh && !m_isNew && !SessionsChanged())
        return 0;
    UpdateOpenSessions();
    return 1;
}
