/*
 * Keeps, for each type of tag and owner, a master list of names and a filtered view of it.
 * TagListDepot owns the lists; GetListForInfo finds or makes one, updates its master when due, and
 * rebuilds the filter, while UpdateForRemote serves peers. The filter holds pointers into the
 * master, so ChangeMaster marks it stale, and FilterCount, GetFilterItem and Filter_GetMatchingRec
 * rebuild it before they read it. Methods that call each other take the mutex from TagRights
 * again, so it has to be reentrant.
 */
#include "instruments/TagLists.h"
#include "context/ContextLists.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "text/strings/CString.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

constexpr uint32_t kRefreshMs = 500;

static std::string_view TextOf(OrNull<LStrHandle> text)
{
    return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))};
}

static int32_t CompareNames(std::string_view a, std::string_view b)
{
    return PtrLenStrCaseCmp(a.data(), int32_t(a.size()), b.data(), int32_t(b.size()));
}

// The last update is set 501 ms back, which is more than kRefreshMs, so the first refresh is due
// at once.
TagList::TagList(const CompatibilityTagInfo& info, ConstPStr ownerNameOrNone)
    : m_lastInfo(info), m_ownerName(StdStringFromPStr(ownerNameOrNone)), m_lastUpdateMs(MilliSecs() - kRefreshMs - 1)
{
}

// One shared record serves all lists, so a filter may hold the same pointer several times. It
// isn't part of any master.
const TagRec* TagList::GetSeparator()
{
    static const TagRec separator{.name = "-", .typeClass = -2, .flags = kTagAvailable, .subTypeClass = -2, .altName = {}};
    return &separator;
}

// -- All names

std::vector<TagRec>& TagList::ChangeMaster()
{
    // The caller may move or remove records through the reference, which would leave the filter's
    // pointers wrong.
    m_filterIsStale = true;
    return m_master;
}

// The key for sorting. It is small, so that sorting moves little memory; the first letters, without their case, settle most comparisons.
struct SortKey {
    uint32_t group;
    uint32_t letters[3];
    TagRec* record;

    SortKey(TagRec* of, uint32_t groupKey) : group(of->flags & groupKey), record(of)
    {
        uint8_t folded[sizeof letters] = {};
        for (size_t i = 0; i < std::min(of->name.size(), sizeof folded); i++)
            folded[i] = uint8_t(ToLower(uint8_t(of->name[i])));
        // Read as big-endian numbers, four letters compare in the order of the text: "AB1" gives
        // 0x61623100. Shorter names are padded with zeros, and so come before longer ones that
        // begin alike.
        for (size_t i = 0; i < std::size(letters); i++)
            letters[i] = ReadBE32(folded + 4 * i);
    }
    bool operator<(const SortKey& other) const
    {
        if (const uint32_t different = group ^ other.group) {
            // The lowest bit that differs decides, and the record that has it comes first: group 1
            // comes before group 2. Bit 31 is the exception, because it makes the signed number
            // negative; a record with it comes after one without.
            const uint32_t lowest = different & -different;
            return int32_t(group & lowest) > int32_t(other.group & lowest);
        }
        for (size_t i = 0; i < std::size(letters); i++)
            if (letters[i] != other.letters[i])
                return letters[i] < other.letters[i];
        return CompareNames(record->name, other.record->name) < 0;
    }
};

void TagList::Master_Sort()
{
    ThMutexHolder held(TagRights());
    std::vector<SortKey> keys;
    keys.reserve(m_master.size());
    for (TagRec& record : m_master)
        keys.emplace_back(&record, GroupKey());
    std::sort(keys.begin(), keys.end());
    TagRec* const first = ChangeMaster().data();
    for (size_t i = 0; i < keys.size(); i++) {
        if (keys[i].record == first + i)
            continue;
        // Follows a ring of records: each moves to its place, and displaces the next one.
        TagRec displaced = std::move(first[i]);
        // For the records C, A, B, place 0 takes A, place 1 takes B, and C, held in `displaced`,
        // goes to place 2. The keys are updated on the way, so that the outer loop skips these
        // places later.
        size_t to = i;
        for (TagRec* from = keys[to].record; from != first + i; from = keys[to].record) {
            first[to] = std::move(*from);
            keys[to].record = first + to;
            to = size_t(from - first);
        }
        first[to] = std::move(displaced);
        keys[to].record = first + to;
    }
}

bool TagList::NamesMatch(std::string_view a, std::string_view b) const { return CompareNames(a, b) == 0; }

const TagRec* TagList::Master_GetMatchingRec(OrNull<LStrHandle> name) const
{
    ThMutexHolder held(TagRights());
    for (const TagRec& record : m_master)
        if (NamesMatch(record.name, TextOf(name)))
            return &record;
    return nullptr;
}

int32_t TagList::CountRecordsInCategory(TagDisplayFilter mask, OrNull<int32_t*> first, OrNull<int32_t*> last) const
{
    ThMutexHolder held(TagRights());
    int32_t count = 0, begin = int32_t(m_master.size()), end = begin;
    for (int32_t i = 0; i < int32_t(m_master.size()); i++)
        if (m_master[i].flags & mask & kTagCategories) {
            // Set at the first match only. Matches at 2, 3 and 5 give a count of 3, *first 2 and
            // *last 6; without a match, both are the size of the list.
            begin = count++ ? begin : i;
            end = i + 1;
        }
    if (first)
        *first = begin;
    if (last)
        *last = end;
    return count;
}

// -- Names that fit a request

int32_t TagList::Filter_UpdateNeeded(const CompatibilityTagInfo& info, bool includeAll) const
{
    const TagDisplayFilter filter = TagDisplayFilter(info.displayFilter);
    // A class or device counts only if the filter asks for it; a new device without kFilterDevice
    // needs no rebuild.
    return info.tagType != m_lastInfo.tagType || filter != m_lastInfo.displayFilter ||
           (filter & kFilterTypeClass && info.typeClass != m_lastInfo.typeClass) ||
           (filter & kFilterSubTypeClass && info.subTypeClass != m_lastInfo.subTypeClass) ||
           (filter & kFilterDevice && info.device != m_lastInfo.device) || includeAll != m_lastIncludeAll;
}

void TagList::Filter_Build(const CompatibilityTagInfo& info, bool includeAll)
{
    ThMutexHolder held(TagRights());
    std::vector<const TagRec*> filtered;
    for (const TagRec& record : m_master) {
        if (!Filter_AddTo(record, info, includeAll))
            continue;
        // Needs a sorted master, or a group would be split by several separators. back() is a
        // record here, not a separator, because a record follows each separator at once.
        if (!filtered.empty() && (filtered.back()->flags ^ record.flags) & GroupKey())
            filtered.push_back(GetSeparator());
        filtered.push_back(&record);
    }
    // Swapped in only when complete, so an exception before this leaves the old filter and the old
    // m_lastInfo in step.
    m_filtered.swap(filtered);
    m_filterIsStale = false;
    m_lastInfo = info;
    m_lastIncludeAll = includeAll;
}

void TagList::RefreshFilter()
{
    if (m_filterIsStale)
        Filter_Build(m_lastInfo, m_lastIncludeAll);
}

int32_t TagList::FilterCount()
{
    ThMutexHolder held(TagRights());
    RefreshFilter();
    return int32_t(m_filtered.size());
}

const TagRec* TagList::GetFilterItem(int32_t index)
{
    ThMutexHolder held(TagRights());
    // FilterCount also refreshes the filter, so it has to come before the access to m_filtered.
    return index >= 0 && index < FilterCount() ? m_filtered[index] : nullptr;
}

const TagRec* TagList::Filter_GetMatchingRec(OrNull<LStrHandle> name)
{
    ThMutexHolder held(TagRights());
    RefreshFilter();
    for (const TagRec* record : m_filtered)
        if (NamesMatch(record->name, TextOf(name)))
            return record;
    return nullptr;
}

bool TagList::FitsClasses(const TagRec& record, const CompatibilityTagInfo& info)
{
    return !(info.displayFilter & kFilterTypeClass && record.typeClass != info.typeClass) &&
           !(info.displayFilter & kFilterSubTypeClass && record.subTypeClass != info.subTypeClass);
}

bool TagList::FitsDevice(const TagRec& record, const CompatibilityTagInfo& info) const
{
    return !(info.displayFilter & kFilterDevice) || record.device == info.device;
}

bool TagList::Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const
{
    if (record.flags & kTagFitsAlways || record.typeClass == TagRec::kAnyTypeClass)
        return true;
    return FitsClasses(record, info) && (includeAll || record.flags & kTagAvailable) &&
           record.flags & info.displayFilter & kTagCategories && FitsDevice(record, info);
}

// -- Fixed items

static int32_t SpecialItem(std::span<const int32_t> items, int32_t index, const char* operation)
{
    if (index >= 0 && size_t(index) < items.size())
        return items[index];
    DBG_REPORT(kDWarnInternal, operation << " requested out of bounds array item");
    return 0;
}

int32_t TagList::GetSpecialBeginItem(int32_t index) const { return SpecialItem(BeginItems(), index, "GetSpecialBeginItem"); }
int32_t TagList::GetSpecialEndItem(int32_t index) const { return SpecialItem(EndItems(), index, "GetSpecialEndItem"); }

// -- Peers

int32_t TagList::UpdateForRemote(const CompatibilityTagInfo& info, ConstPStr address, int32_t port)
{
    ThMutexHolder held(TagRights());
    const bool changed = Master_Update(info) != 0;
    if (changed) {
        m_peers.MarkAllStale();
        m_servedInfos.Clear();
    }
    // NoteCurrent stands first because || would skip it when changed is true, and the peer
    // wouldn't be noted. It also has to follow MarkAllStale, or this peer would be marked stale as
    // well.
    return m_peers.NoteCurrent(address, port) || changed;
}

void TagList::MarkIPForUpdate(ConstPStr address, int32_t portOrNone)
{
    ThMutexHolder held(TagRights());
    m_peers.MarkStale(address, portOrNone);
}

// -- All lists

std::unique_ptr<TagListDepot> TagListDepot::m_instance;

TagListDepot* TagListDepot::Instance()
{
    ThMutexHolder held(TagRights());
    if (!m_instance)
        m_instance = std::make_unique<TagListDepot>();
    return m_instance.get();
}

void TagListDepot::Shutdown()
{
    // Takes no lock, so the errand threads must have finished. The lists go before the tag strings
    // that their records refer to by number.
    m_instance.reset();
    DisposeTagStrings();
}

TagList* TagListDepot::GetList(const CompatibilityTagInfo& info, bool create, ConstPStr ownerNameOrNone, OrNull<Bool32*> created)
{
    ThMutexHolder held(TagRights());
    if (created)
        *created = 0;
    const std::string owner = StdStringFromPStr(ownerNameOrNone);
    // For kPlotwellTag, the type class is part of the key too, so one owner can have several such
    // lists.
    for (const auto& list : m_lists)
        if (list->m_lastInfo.tagType == info.tagType && list->m_ownerName == owner &&
            (info.tagType != kPlotwellTag || list->m_lastInfo.typeClass == info.typeClass))
            return list.get();
    if (!create)
        return nullptr;
    if (created)
        *created = 1;
    // The depot keeps the list and returns a bare pointer. For a type without lists the result is
    // null, although *created is already 1.
    std::unique_ptr<TagList> list = NewTagList(info, ownerNameOrNone);
    return list ? m_lists.emplace_back(std::move(list)).get() : nullptr;
}

MgErr TagListDepot::GetListForInfo(OrNull<JQContext*> context, const CompatibilityTagInfo* info, bool includeAll, bool refresh,
                                   TagList** list)
{
    constexpr MgErr kNoListAsked = 5, kUnchanged = 1;
    if (!list)
        return kNoListAsked;
    *list = nullptr;
    const JQTarget* target = context ? context->GetJQTarget() : nullptr;
    return CodeOf([&]() -> MgErr {
        ThMutexHolder held(TagRights());
        int32_t created = 0;
        TagList* found = *list = GetList(*info, true, target ? target->URL() : kEmptyPStr, &created);
        if (!found)
            return kNotFoundErr;
        // After an update at 10000 ms, a refresh is due from 10501 ms on.
        const bool isDue = MilliSecs() - found->m_lastUpdateMs > kRefreshMs;
        const bool refreshes = created || (refresh && (isDue || found->IsUrgent()));
        const bool changed = refreshes && found->Master_Update(*info);
        if (changed)
            found->m_servedInfos.Clear();
        // The clock is read again, so the 500 ms run from the end of a slow update.
        if (refreshes)
            found->m_lastUpdateMs = MilliSecs();
        if (found->m_servedInfos.Contains(*info))
            return kUnchanged;
        if (changed || found->Filter_UpdateNeeded(*info, includeAll))
            found->Filter_Build(*info, includeAll);
        (void)found->m_servedInfos.AddIfAbsent(*info);  // only requests that were answered
        return kNoErr;
    });
}

void TagListDepot::MarkIPForUpdate(ConstPStr address, int32_t portOrNone)
{
    ThMutexHolder held(TagRights());
    // Goes through the lists of all types and owners, as the peer may have asked for any.
    for (const auto& list : m_lists)
        list->MarkIPForUpdate(address, portOrNone);
}

void MarkTagListsForUpdate(ConstPStr address, int32_t portOrNone)
{
    // If this fails, the peer's names stay marked as current, until the peer asks again.
    (void)CodeOf([&] { TagListDepot::Instance()->MarkIPForUpdate(address, portOrNone); });
}
