// The names that I/O controls of one type can offer: all that are known, and those that fit the last request.
//
//     TagList* list;
//     MgErr err = TagListDepot::Instance()->GetListForInfo(context, &info, includeAll, true, &list);
//     ThMutexHolder held(TagRights());
//     for (int32_t i = 0; const TagRec* record = list->GetFilterItem(i); i++) ...
//
// A list lives until TagListDepot::Shutdown. Any thread may call; records stay valid while TagRights is held. What needs
// memory throws when it is short, except GetListForInfo.
#pragma once
#include "core/JQGuid.h"
#include "instruments/TagRequests.h"
#include "text/strings/LString.h"
#include "types/kinds/refnums/TDTag.h"
#include <memory>
#include <span>

class JQContext;

enum TagType : int32_t {
    kOldDaqTag = 2, kIVITag = 3, kVISATag = 4, kPlotwellTag = 7, kMotionTag = 8, kSampraTaskTag = 9, kSampraChannelTag = 10,
    kSampraScaleTag = 11, kSampraDeviceTag = 12, kTerminalTag = 13, kSampraPhysChanTag = 14, kSampraTriggerTag = 15,
    kSampraSwitchTag = 16, kVISAOpenSessionsTag = 22, kIVIOpenSessionsTag = 23,
};

enum TagRecFlags : uint32_t {
    kTagAvailable = 0x1,
    kTagFitsAlways = 0x4,
    kTagOfInstrument = 0x2000,
    kTagHasOpenSession = 0x10000,
    kTagFoundBySearch = 0x20000,
};

struct TagRec {
    std::string name;
    int32_t typeClass = kNoTagString;  // kAnyTypeClass: fits whatever type is asked for
    uint32_t flags = 0;                // and the categories that it belongs to; each is a group of the sorted list
    int32_t subTypeClass = kNoTagString;
    int32_t device = kNoTagString;     // of a switch: several names, with commas between them
    int32_t extra = -1;
    JQGuidType identifier = gNullJQGuid;
    std::string altName;

    static constexpr int32_t kAnyTypeClass = -3;
};

class TagList {
public:
    TagList(const CompatibilityTagInfo& info, ConstPStr ownerNameOrNone);
    virtual ~TagList() = default;
    TagList(const TagList&) = delete;
    TagList& operator=(const TagList&) = delete;

    // Looks for new names. 1: the master list has changed, and must be sent and filtered again.
    virtual int32_t Master_Update(const CompatibilityTagInfo& info) { return 0; }
    void Master_Sort();
    const TagRec* Master_GetMatchingRec(OrNull<LStrHandle> name) const;  // null: none
    const std::vector<TagRec>& Master() const { return m_master; }
    // first and last may be null: the first such record, and the place behind the last one.
    int32_t CountRecordsInCategory(TagDisplayFilter mask, OrNull<int32_t*> first = nullptr, OrNull<int32_t*> last = nullptr) const;

    int32_t Filter_UpdateNeeded(const CompatibilityTagInfo& info, bool includeAll) const;
    void Filter_Build(const CompatibilityTagInfo& info, bool includeAll);  // a separator stands between two groups
    int32_t FilterCount();
    const TagRec* GetFilterItem(int32_t index);  // null: there is no such place
    const TagRec* Filter_GetMatchingRec(OrNull<LStrHandle> name);

    // What stands in a menu: the number of an icon, 0 for none, and items before and behind the names, -1 for a separator.
    virtual int32_t GetGlyph(const TagRec& record, TagTypeNumber tagType) const { return 0; }
    int32_t SpecialItemBeginSize() const { return int32_t(BeginItems().size()); }
    int32_t SpecialItemEndSize() const { return int32_t(EndItems().size()); }
    int32_t GetSpecialBeginItem(int32_t index) const;
    int32_t GetSpecialEndItem(int32_t index) const;

    // 1: the peer must get the list. From then on it counts as having it, until the list changes or the peer is marked.
    int32_t UpdateForRemote(const CompatibilityTagInfo& info, ConstPStr address, int32_t port);
    void MarkIPForUpdate(ConstPStr address, int32_t portOrNone);

    void ForgetRequests() { m_servedInfos.Clear(); }  // with TagRights: the answer has not arrived
    CompatibilityTagInfo GetInfo() const { return m_lastInfo; }  // of the last filter
    const std::string& GetOwnerName() const { return m_ownerName; }
    static const TagRec* GetSeparator();

protected:
    virtual bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const;
    static bool FitsClasses(const TagRec& record, const CompatibilityTagInfo& info);
    virtual bool FitsDevice(const TagRec& record, const CompatibilityTagInfo& info) const;
    virtual TagDisplayFilter GroupKey() const { return kTagCategories; }
    virtual bool NamesMatch(std::string_view a, std::string_view b) const;  // ignoring case
    virtual std::span<const int32_t> BeginItems() const { return {}; }
    virtual std::span<const int32_t> EndItems() const { return {}; }

    virtual bool IsUrgent() const { return false; }  // it may not wait half a second for its new names

    std::vector<TagRec>& ChangeMaster();  // what was filtered is filtered again before anybody reads it

private:
    friend class TagListDepot;
    void RefreshFilter();

    std::vector<TagRec> m_master;
    std::vector<const TagRec*> m_filtered;
    bool m_filterIsStale = false;
    CompatibilityTagInfo m_lastInfo;
    bool m_lastIncludeAll = false;
    const std::string m_ownerName;
    uint32_t m_lastUpdateMs;
    TagPeerList m_peers;
    TagInfoSet m_servedInfos;
};

std::unique_ptr<TagList> NewTagList(const CompatibilityTagInfo& info, ConstPStr ownerNameOrNone);  // null: the type has none

class TagListDepot {
public:
    static TagListDepot* Instance();  // made on first use
    static void Shutdown();           // nobody may use tags any more, until one begins anew

    // The list of that tag type and owner. Null: there is none, or none of that type can be. *created may be null.
    TagList* GetList(const CompatibilityTagInfo& info, bool create, ConstPStr ownerNameOrNone, OrNull<Bool32*> created);
    // The list of the context's target, filtered. 1: the same was asked before, and nothing has changed since; 5: list is
    // null; kNotFoundErr: the type has no list; kMemErr. With refresh, new names are looked for every half second.
    MgErr GetListForInfo(OrNull<JQContext*> context, const CompatibilityTagInfo* info, bool includeAll, bool refresh, TagList** list);
    void MarkIPForUpdate(ConstPStr address, int32_t portOrNone);

private:
    static std::unique_ptr<TagListDepot> m_instance;
    std::vector<std::unique_ptr<TagList>> m_lists;
};

void MarkTagListsForUpdate(ConstPStr address, int32_t portOrNone);  // when the connection to a peer ends
