#include "TestVISA.h"
#include "config/Settings.h"
#include "core/JQExcept.h"
#include "instruments/TagRequests.h"
#include "platform/Clock.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/HeldClock.h"
#include <algorithm>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Only lists change their records. This gives tests access, so that they can add the records that they need.
std::vector<TagRec>& RecordsOf(TagList& list)
{
    struct Opened : TagList {
        static auto Member() { return &Opened::ChangeMaster; }
    };
    return (list.*Opened::Member())();
}

TagRec Record(std::string name, uint32_t flags, int32_t typeClass = -1, int32_t subTypeClass = -1, int32_t device = -1)
{
    return {.name = std::move(name), .typeClass = typeClass, .flags = flags, .subTypeClass = subTypeClass, .device = device, .altName = {}};
}

std::vector<std::string> Filtered(TagList& list)
{
    std::vector<std::string> names;
    for (int32_t i = 0; const TagRec* record = list.GetFilterItem(i); i++)
        names.push_back(record->name);
    return names;
}

class TagLists : public testing::Test {
protected:
    ~TagLists() override { TagListDepot::Shutdown(); }

    static MgErr Ask(const CompatibilityTagInfo& info, TagList** list)
    {
        return TagListDepot::Instance()->GetListForInfo(nullptr, &info, false, true, list);
    }

    HeldClock m_clock;
    DebugLines m_lines;
};

TEST_F(TagLists, ShareTheirTexts)
{
    EXPECT_EQ(InternTagString(""), -1);
    const int32_t dev = InternTagString("Dev1");
    EXPECT_EQ(InternTagString("DEV1"), dev);
    EXPECT_EQ(GetTagString(dev), "Dev1");
    for (int i = 0; i < 50; i++)
        EXPECT_EQ(GetTagString(InternTagString(std::to_string(i))), std::to_string(i));
    EXPECT_EQ(GetTagString(InternTagString(std::string(300, 'x'))).size(), 255u);
    EXPECT_EQ(GetTagString(-1), "");
    EXPECT_EQ(GetTagString(1000), "");
}

struct FilterCase {
    int32_t tagType;
    TagRec record;
    uint32_t displayFilter;  // the filter asks for type 1, subtype 2 and device "b"
    bool fits, fitsAll;      // fitsAll: if unavailable items are included
};

TEST_F(TagLists, OfferWhatFitsTheRequest)
{
    const int32_t b = InternTagString("b"), several = InternTagString("a,b,cd"), longer = InternTagString("bb,a");
    const FilterCase cases[] = {
        {kSampraTaskTag, Record("plain", 0x1001), 0x1000, true, true},
        {kSampraTaskTag, Record("other category", 0x2001), 0x1000, false, false},
        {kSampraTaskTag, Record("unavailable", 0x1000), 0x1000, false, true},
        {kSampraTaskTag, Record("other type", 0x1001, 3), 0x1001, false, false},
        {kSampraTaskTag, Record("type", 0x1001, 1), 0x1001, true, true},
        {kSampraTaskTag, Record("other subtype", 0x1001, 1, 1), 0x1002, false, false},
        {kSampraTaskTag, Record("other device", 0x1001, 1, 2, several), 0x1007, false, false},
        {kSampraTaskTag, Record("always", 0x2004, 3), 0x1007, true, true},
        {kSampraTaskTag, Record("any type", 0x2000, -3), 0x1007, true, true},
        {kSampraSwitchTag, Record("one of several", 0x1001, 1, 2, several), 0x1007, true, true},
        {kSampraSwitchTag, Record("longer names", 0x1001, 1, 2, longer), 0x1007, false, false},
        {kSampraPhysChanTag, Record("both halves", 0x201001, 3), 0x201001, true, true},
        {kSampraPhysChanTag, Record("one half", 0x201001), 0x401000, false, false},
        {kSampraPhysChanTag, Record("no any type", 0x2001, -3), 0x1000, false, false},
        {kOldDaqTag, Record("no category", 0x1, 1, 9), 0x3, true, true},
        {kOldDaqTag, Record("unavailable", 0, 1), 0x1, false, true},
        {kPlotwellTag, Record("unavailable", 0, 1, 2, b), 0x7, true, true},
        {kPlotwellTag, Record("other subtype", 0, 1, 1), 0x2, false, false},
        {kMotionTag, Record("other type", 0, 3), 0x1, false, false},
        {kMotionTag, Record("other device", 0, 1), 0x5, true, true},
        {kIVITag, Record("never", 0x1005), 0x1000, false, false},
        {kVISAOpenSessionsTag, Record("always", 0), 0x7, true, true},
    };
    for (const FilterCase& c : cases) {
        const CompatibilityTagInfo info{c.tagType, 1, c.displayFilter, 2, b};
        const auto list = NewTagList(info, PText("rig"));
        RecordsOf(*list).push_back(c.record);
        list->Filter_Build(info, false);
        EXPECT_EQ(list->FilterCount(), c.fits) << c.tagType << ' ' << c.record.name;
        list->Filter_Build(info, true);
        EXPECT_EQ(list->FilterCount(), c.fitsAll) << c.tagType << ' ' << c.record.name;
    }
}

TEST_F(TagLists, StandInGroups)
{
    const CompatibilityTagInfo info{.tagType = kSampraTaskTag, .displayFilter = 0x80003000};
    const auto list = NewTagList(info, PText("rig"));
    RecordsOf(*list) = {Record("last", 0x80002001), Record("b", 0x1001), Record("Cc", 0x1001), Record("mid", 0x2001),
                        Record("hidden", 0x4001), Record("A", 0x1001), Record("c", 0x1001)};
    list->Master_Sort();
    EXPECT_THAT(Filtered(*list), ElementsAre("A", "b", "c", "Cc", "-", "mid", "-", "last")) << "sorting must also filter the list again";
    EXPECT_EQ(list->GetFilterItem(-1), nullptr);
    EXPECT_EQ(list->Filter_GetMatchingRec(LText("MID").h), list->Master_GetMatchingRec(LText("mid").h));
    EXPECT_EQ(list->Filter_GetMatchingRec(LText("hidden").h), nullptr);
    int32_t first = 0, last = 0;
    EXPECT_EQ(list->CountRecordsInCategory(TagDisplayFilter(0x2000), &first, &last), 2);
    EXPECT_EQ(last - first, 2);
    EXPECT_EQ(list->CountRecordsInCategory(TagDisplayFilter(0x8000), &first, &last), 0);
    EXPECT_EQ(first, 7);
}

TEST_F(TagLists, AreSortedWhateverTheirNames)
{
    const auto list = NewTagList({.tagType = kSampraTaskTag}, PText("rig"));
    std::vector<TagRec>& records = RecordsOf(*list);
    std::vector<std::string> names;
    for (uint32_t i = 0; i < 500; i++) {
        names.push_back(std::string(i * 7 % 16, "aBz"[i % 3]) + std::to_string(i * 7919 % 1000));
        records.push_back(Record(names.back(), 1));
    }
    auto isBefore = [](const std::string& a, const std::string& b) {
        return PtrLenStrCaseCmp(a.data(), int32_t(a.size()), b.data(), int32_t(b.size())) < 0;
    };
    std::sort(names.begin(), names.end(), isBefore);
    list->Master_Sort();
    std::vector<std::string> sorted;
    for (const TagRec& record : list->Master())
        sorted.push_back(record.name);
    EXPECT_EQ(sorted, names);
}

TEST_F(TagLists, HaveFixedItemsAndIcons)
{
    const auto task = NewTagList({.tagType = kSampraTaskTag}, PText("")), visa = NewTagList({.tagType = kVISATag}, PText(""));
    EXPECT_EQ(task->SpecialItemBeginSize(), 2);
    EXPECT_EQ(task->GetSpecialBeginItem(0), 2);
    EXPECT_EQ(task->SpecialItemEndSize(), 0);
    EXPECT_EQ(visa->SpecialItemBeginSize(), 0);
    EXPECT_EQ(visa->GetSpecialEndItem(1), 3);
    EXPECT_EQ(visa->GetSpecialEndItem(2), 0);
    EXPECT_THAT(m_lines.Take(), ElementsAre(DebugLine{2, "GetSpecialEndItem requested out of bounds array item"}));
    EXPECT_EQ(task->GetGlyph(Record("", 0), kSampraTaskTag), 1082);
    EXPECT_EQ(task->GetGlyph(Record("", 0), kSampraScaleTag), 2);
    EXPECT_EQ(task->GetGlyph(Record("", 1), kSampraTaskTag), 0);
    EXPECT_EQ(visa->GetGlyph(Record("", 0x12001), kVISATag), 1123);
}

TEST_F(TagLists, AnswerARequestOnce)
{
    const CompatibilityTagInfo a{.tagType = kSampraTaskTag, .displayFilter = 0x1000}, b{.tagType = kSampraTaskTag, .displayFilter = 0x2000};
    TagList *list = nullptr, *same = nullptr;
    EXPECT_EQ(Ask(a, &list), kNoErr);
    EXPECT_EQ(Ask(b, &same), kNoErr);
    EXPECT_EQ(same, list);
    EXPECT_EQ(Ask(a, &same), 1);
    EXPECT_EQ(Ask({.tagType = 5}, &same), kNotFoundErr);
    EXPECT_EQ(same, nullptr);
    EXPECT_EQ(Ask(a, nullptr), 5);
    int32_t created = 0;
    TagListDepot* depot = TagListDepot::Instance();
    EXPECT_EQ(depot->GetList(a, false, PText("rig"), &created), nullptr);
    EXPECT_NE(depot->GetList(a, true, PText("rig"), &created), list) << "two owners share one list";
    EXPECT_EQ(created, 1);
    EXPECT_NE(depot->GetList({kPlotwellTag, 1}, true, PText(""), &created), depot->GetList({kPlotwellTag, 2}, true, PText(""), &created));
}

TEST_F(TagLists, GoToEachPeerOnce)
{
    const CompatibilityTagInfo info{.tagType = kSampraTaskTag}, motion{.tagType = kMotionTag};
    TagList* list = TagListDepot::Instance()->GetList(info, true, PText("localhost"), nullptr);
    EXPECT_EQ(list->UpdateForRemote(info, PText("10.0.0.1"), 1), 1);
    EXPECT_EQ(list->UpdateForRemote(info, PText("10.0.0.1"), 2), 1);
    EXPECT_EQ(list->UpdateForRemote(info, PText("10.0.0.1"), 1), 0);
    MarkTagListsForUpdate(PText("10.0.0.1"), 1);
    EXPECT_EQ(list->UpdateForRemote(info, PText("10.0.0.1"), 1), 1);
    EXPECT_EQ(list->UpdateForRemote(info, PText("10.0.0.1"), 2), 0);
    TagList* always = TagListDepot::Instance()->GetList(motion, true, PText("localhost"), nullptr);
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(always->UpdateForRemote(motion, PText("10.0.0.1"), 1), 1);
}

// -- Instruments

class InstrumentTagLists : public TagLists {
protected:
    InstrumentTagLists() { EXPECT_EQ(InitRefObjects(), kNoErr); }
    ~InstrumentTagLists() override { DisposeAllRefObjs(); }

    static void CloseSession(RefObject* object)
    {
        VForgetRecord(object);
        object->iviRecord = nullptr;
        ModifyRefNumOpenSesnFlag(kOpenSessionsChanged, object->kind == kRefObjVisa ? kVISASessions : kIVISessions);
    }

    static constexpr CompatibilityTagInfo kInstruments{.tagType = kVISATag, .displayFilter = 0x2000};
    TestVISA m_visa;
    TagList* m_list = nullptr;
};

TEST_F(InstrumentTagLists, HoldWhatIsFoundAndWhatIsOpen)
{
    RefObject* known = OpenSession("asrl1::instr", kRefObjVisa);
    RefObject* unknown = OpenSession("TCPIP::rig", kRefObjVisa);
    RefObject* driver = OpenSession("scope", kRefObjIVI);
    EXPECT_EQ(Ask(kInstruments, &m_list), kNoErr);
    EXPECT_THAT(Filtered(*m_list), ElementsAre("ASRL1::INSTR", "GPIB0::2::INSTR", "TCPIP::rig"));
    EXPECT_EQ(m_list->GetFilterItem(0)->flags, 0x32001u);
    EXPECT_EQ(m_list->GetFilterItem(1)->flags, 0x22001u);
    EXPECT_EQ(m_list->GetFilterItem(2)->flags, 0x12001u);
    EXPECT_EQ(m_visa.m_mode, 1u) << "the library's former mode wasn't restored";
    EXPECT_EQ(m_visa.m_closed, 1u);
    EXPECT_EQ(Ask(kInstruments, &m_list), 1);

    TagList* open = nullptr;
    EXPECT_EQ(Ask({.tagType = kVISAOpenSessionsTag}, &open), kNoErr);
    EXPECT_THAT(Filtered(*open), ElementsAre("asrl1::instr", "TCPIP::rig"));
    EXPECT_EQ(Ask({.tagType = kIVIOpenSessionsTag}, &open), kNoErr);
    EXPECT_THAT(Filtered(*open), ElementsAre("scope"));

    CloseSession(known);
    CloseSession(unknown);
    CloseSession(driver);
    EXPECT_EQ(Ask(kInstruments, &m_list), kNoErr) << "a closed session must refresh the list at once";
    EXPECT_THAT(Filtered(*m_list), ElementsAre("ASRL1::INSTR", "GPIB0::2::INSTR"));
    EXPECT_EQ(m_list->GetFilterItem(0)->flags, 0x22001u);
    AdvanceClock(501);
    EXPECT_EQ(Ask({.tagType = kVISAOpenSessionsTag}, &open), kNoErr) << "the first list's refresh hid the change from the second";
    EXPECT_THAT(Filtered(*open), IsEmpty());
    EXPECT_EQ(m_visa.m_searches.size(), 1u);
}

TEST_F(InstrumentTagLists, AreSearchedForWhenNeeded)
{
    const std::pair<int32_t, const char*> selections[] = {{0, "?*3"}, {1, "?*INSTR6"}, {7, "?*6"}};
    CompatibilityTagInfo info = kInstruments;
    info.forceRefresh = 1;
    for (const auto& [selection, search] : selections) {
        SetSetting("VisaSelectionIndex", selection);
        AdvanceClock(501);
        EXPECT_EQ(Ask(info, &m_list), kNoErr);
        EXPECT_EQ(m_visa.m_searches.back(), search);
    }
    AdvanceClock(501);
    EXPECT_EQ(Ask(kInstruments, &m_list), 1);
    EXPECT_EQ(m_visa.m_searches.size(), 3u);
    m_visa.m_needsRefresh = 1;
    EXPECT_EQ(Ask(kInstruments, &m_list), 1) << "the list was refreshed again too early";
    AdvanceClock(501);
    EXPECT_EQ(Ask(kInstruments, &m_list), kNoErr);
    EXPECT_EQ(m_visa.m_searches.size(), 4u);
    constexpr uint32_t kMonth = 30 * 86400 * 1000u;
    AdvanceClock(kMonth);
    m_visa.m_needsRefresh = 1;
    (void)Ask(kInstruments, &m_list);
    EXPECT_EQ(m_visa.m_searches.size(), 5u);
}

TEST_F(InstrumentTagLists, KeepOnlyWhatASearchHasFound)
{
    m_visa.m_missing = 1000000;  // the search promises these instruments, but doesn't return them
    OpenSession("TCPIP::rig", kRefObjVisa);
    EXPECT_EQ(Ask(kInstruments, &m_list), kNoErr);
    EXPECT_THAT(Filtered(*m_list), ElementsAre("ASRL1::INSTR", "GPIB0::2::INSTR", "TCPIP::rig"));
    m_visa.m_needsRefresh = 1;
    m_visa.m_names.clear();
    EXPECT_EQ(m_list->UpdateForRemote(kInstruments, PText("10.0.0.1"), 1), 1);
    EXPECT_THAT(Filtered(*m_list), ElementsAre("TCPIP::rig")) << "the new names weren't filtered";
    m_visa.m_status = -1;
    EXPECT_EQ(m_list->Master_Update(kInstruments), 0);
    EXPECT_THAT(Filtered(*m_list), ElementsAre("TCPIP::rig"));
}

TEST_F(InstrumentTagLists, ServeManyThreads)
{
    auto use = [&](uint32_t filter, const char* address) {
        for (int i = 0; i < 200; i++) {
            TagList* list = nullptr;
            const CompatibilityTagInfo info{.tagType = kVISATag, .displayFilter = filter, .device = InternTagString(std::to_string(i % 30)), .forceRefresh = 1};
            EXPECT_LE(Ask(info, &list), 1);
            (void)list->UpdateForRemote(info, PText(address), 1);
            ThMutexHolder held(TagRights());
            EXPECT_LE(Filtered(*list).size(), 2u);
        }
    };
    EngineThread other([&] { use(0x2000, "10.0.0.1"); });
    use(0x4000, "10.0.0.2");
    other.Join();
}

TEST_F(InstrumentTagLists, AreCompletedAfterAShortageOfMemory)
{
    OpenSession("TCPIP::rig", kRefObjVisa);
    m_visa.m_searches.reserve(100);  // so that each round needs the same amount of memory
    const std::vector<std::string> all{"ASRL1::INSTR", "GPIB0::2::INSTR", "TCPIP::rig"};
    ForEachFailingAllocation([&] {
        TagListDepot::Shutdown();
        std::vector<std::string> names;
        auto ask = [&] {
            return CodeOf([&]() -> MgErr {
                TagList* list = nullptr;
                const MgErr err = Ask(kInstruments, &list);
                if (list)
                    names = Filtered(*list);
                return err;
            });
        };
        if (const MgErr err = ask()) {
            EXPECT_EQ(err, kMemErr);
            AdvanceClock(501);
            EXPECT_LE(ask(), 1);
        }
        EXPECT_TRUE(names == all);
        return true;
    });
}

}  // namespace
