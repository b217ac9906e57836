// The names that I/O controls of one type can offer: all known names (the master list), and those that match the last request.
//
//     TagList* list;
//     MgErr err = TagListDepot::Instance()->GetListForInfo(context, &info, includeAll, true, &list);
//     ThMutexHolder held(TagRights());
//     for (int32_t i = 0; const TagRec* record = list->GetFilterItem(i); i++) ...
//
// A list lives until TagListDepot::Shutdown. Any thread may call these functions; records remain valid while TagRights is held. All of
// them but GetListForInfo may throw when memory is short.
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
    int32_t typeClass = kNoTagString;  // kAnyTypeClass: matches every requested type
    uint32_t flags = 0;                // TagRecFlags and categories; each category is a group of the sorted list
    int32_t subTypeClass = kNoTagString;
    int32_t device = kNoTagString;     // a switch can have several, separated by commas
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

    // Looks for new names. Returns 1 if the master list has changed, and so has to be filtered and sent again.
    virtual int32_t Master_Update(const CompatibilityTagInfo& info) { return 0; }
    void Master_Sort();
    const TagRec* Master_GetMatchingRec(OrNull<LStrHandle> name) const;  // null if there is none
    const std::vector<TagRec>& Master() const { return m_master; }
    // Counts the records of a category. *first becomes the index of its first record, *last the index after its last one; both may be
    // null.
    int32_t CountRecordsInCategory(TagDisplayFilter mask, OrNull<int32_t*> first = nullptr, OrNull<int32_t*> last = nullptr) const;

    // Returns 1 if Filter_Build has to be called for this request.
    int32_t Filter_UpdateNeeded(const CompatibilityTagInfo& info, bool includeAll) const;
    void Filter_Build(const CompatibilityTagInfo& info, bool includeAll);  // puts a separator between two groups
    int32_t FilterCount();
    const TagRec* GetFilterItem(int32_t index);  // null if the index is out of range
    const TagRec* Filter_GetMatchingRec(OrNull<LStrHandle> name);

    // What a menu shows: the number of an icon (0 for none), and special items before and after the names (-1 for a separator).
    virtual int32_t GetGlyph(const TagRec& record, int32_t tagType) const { return 0; }
    int32_t SpecialItemBeginSize() const { return int32_t(BeginItems().size()); }
    int32_t SpecialItemEndSize() const { return int32_t(EndItems().size()); }
    int32_t GetSpecialBeginItem(int32_t index) const;
    int32_t GetSpecialEndItem(int32_t index) const;

    // Returns 1 if the peer needs a copy of the list. It then counts as having one until the list changes, or MarkIPForUpdate is called
    // for it.
    int32_t UpdateForRemote(const CompatibilityTagInfo& info, ConstPStr address, int32_t port);
    void MarkIPForUpdate(ConstPStr address, int32_t portOrNone);

    void ForgetRequests() { m_servedInfos.Clear(); }  // call with TagRights held if the answer to a request hasn't arrived
    CompatibilityTagInfo GetInfo() const { return m_lastInfo; }  // the request that was filtered last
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

    virtual bool IsUrgent() const { return false; }  // true: new names are looked for at once, not only every half second

    std::vector<TagRec>& ChangeMaster();  // changes the master list; it is filtered again before the next use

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

std::unique_ptr<TagList> NewTagList(const CompatibilityTagInfo& info, ConstPStr ownerNameOrNone);  // null if the type has no list

class TagListDepot {
public:
    static TagListDepot* Instance();  // made on first use
    static void Shutdown();           // call when no other thread uses tags; the next call of Instance starts afresh

    // Returns the list of a tag type and owner, or null if there is none, or if the type can't have one. *created, which may be null,
    // tells whether this call made the list.
    TagList* GetList(const CompatibilityTagInfo& info, bool create, ConstPStr ownerNameOrNone, OrNull<Bool32*> created);
    // Gives the filtered list of the context's target. Returns 1 if the previous request was the same and nothing has changed since, 5 if
    // `list` is null, kNotFoundErr if the type has no list, or kMemErr. With `refresh`, new names are looked for, at most every half second.
    MgErr GetListForInfo(OrNull<JQContext*> context, const CompatibilityTagInfo* info, bool includeAll, bool refresh, TagList** list);
    void MarkIPForUpdate(ConstPStr address, int32_t portOrNone);

private:
    static std::unique_ptr<TagListDepot> m_instance;
    std::vector<std::unique_ptr<TagList>> m_lists;
};

void MarkTagListsForUpdate(ConstPStr address, int32_t portOrNone);  // call when the connection to a peer ends
