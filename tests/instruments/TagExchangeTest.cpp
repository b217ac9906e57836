#include "instruments/TagExchange.h"
#include "core/ByteOrder.h"
#include "core/threads/ThEvent.h"
#include "instruments/TagRequests.h"
#include "net/Errands.h"
#include "support/Texts.h"
#include "support/TimeLimit.h"
#include <atomic>
#include <gtest/gtest.h>

namespace {

class TagExchange : public testing::Test {
protected:
    ~TagExchange() override { TagListDepot::Shutdown(); }
};

std::string Words(std::initializer_list<int32_t> words)
{
    std::string bytes;
    for (int32_t word : words) {
        char field[4];
        WriteBE32(field, uint32_t(word));
        bytes.append(field, 4);
    }
    return bytes;
}

std::string Slot(std::string text)
{
    text.resize(256);
    return text;
}

uint32_t Read(const std::string& bytes, CompatibilityTagInfo* info)
{
    const std::vector<char> exact(bytes.begin(), bytes.end());  // has exactly the right size, so that the sanitizer notices a read beyond the end
    return UnflattenCompatibilityTagInfo(exact.data(), uint32_t(exact.size()), info);
}

TEST_F(TagExchange, WritesEachTextOfARequestOnce)
{
    EXPECT_EQ(FlattenCompatibilityTagInfo({.tagType = 4, .displayFilter = 0x2000, .forceRefresh = 1}),
              Words({1, -1, 0x2000, -1, 4, -1, 0}));
    InternTagString("another");
    const int32_t rig = InternTagString("Rig"), ai = InternTagString("AI");
    const CompatibilityTagInfo info{9, rig, 7, ai, rig};
    const std::string bytes = Words({0, 0, 7, 1, 9, 0, 2}) + Slot("Rig") + Slot("AI");
    EXPECT_EQ(FlattenCompatibilityTagInfo(info), bytes);
    CompatibilityTagInfo read;
    EXPECT_EQ(Read(bytes + "more", &read), bytes.size());
    EXPECT_EQ(read, info);
}

TEST_F(TagExchange, BelievesNoRequest)
{
    CompatibilityTagInfo info{.tagType = 77};
    const std::string bytes = Words({0, 0, 7, 1, 9, 5, 2}) + std::string(256, 'x') + Slot("AI");
    for (size_t length = 0; length < bytes.size(); length += 9)
        EXPECT_EQ(Read(bytes.substr(0, length), &info), 0u);
    EXPECT_EQ(Read(Words({0, 0, 7, 1, 9, 5, 0x01000000}), &info), 0u) << "a count that becomes 0 when multiplied by 256 was accepted";
    EXPECT_EQ(Read(Words({0, 0, 7, 1, 9, 5, -1}), &info), 0u);
    EXPECT_EQ(info.tagType, 77);
    EXPECT_EQ(Read(bytes, &info), bytes.size());
    EXPECT_EQ(info.typeClass, kNoTagString) << "a missing text must have no number";
    EXPECT_EQ(GetTagString(info.device), std::string(255, 'x'));
    EXPECT_EQ(GetTagString(info.subTypeClass), "AI");
}

class FilledList : public TagList {
public:
    FilledList(const CompatibilityTagInfo& info, std::vector<TagRec> records) : TagList(info, PText("")) { ChangeMaster() = std::move(records); }
};

TEST_F(TagExchange, WritesListsWithTheirTexts)
{
    const int32_t rig = InternTagString("Rig"), ai = InternTagString("AI");
    const CompatibilityTagInfo info{.tagType = 9, .displayFilter = 0x1000, .device = ai};
    EXPECT_EQ(FlattenTagList(nullptr), "");
    const FilledList empty(info, {}), list(info, {{.name = "ch0", .typeClass = rig, .flags = 0x1001, .device = ai, .altName = "not sent"},
                                                  {.name = "", .typeClass = -3, .extra = 5, .altName = {}}});
    EXPECT_EQ(FlattenTagList(&empty), Words({1}) + Slot("AI") + Words({0, 9, -1, 0x1000, -1, 0, 0}));
    EXPECT_EQ(FlattenTagList(&list), Words({2}) + Slot("AI") + Slot("Rig") + Words({0, 9, -1, 0x1000, -1, 0, 2}) + Words({3, 3}) +
                                         "ch0" + Words({1, -1, 0, 0x1001, -1, 0, 0, 0, 0}) + Words({0, 0, -3, -1, -1, 0, 5, 0, 0, 0, 0}));
}

TEST_F(TagExchange, TellsAPeerWhetherItsListIsOld)
{
    int32_t changed = -1;
    TagList* list = GetRemoteTagList({.tagType = 9}, PText("10.0.0.1"), 1, &changed);
    EXPECT_EQ(changed, 1);
    EXPECT_EQ(GetRemoteTagList({.tagType = 9}, PText("10.0.0.1"), 1, &changed), list);
    EXPECT_EQ(changed, 0);
    MarkTagListsForUpdate(PText("10.0.0.1"), 1);
    EXPECT_EQ(GetRemoteTagList({.tagType = 9}, PText("10.0.0.1"), 1, &changed), list);
    EXPECT_EQ(changed, 1);
    EXPECT_EQ(GetRemoteTagList({.tagType = 5}, PText("10.0.0.1"), 1, nullptr), nullptr);
}

// A search for names may hang, and further requests for names wait for it. Meanwhile, programs need these threads for devices.
TEST_F(TagExchange, LeavesItsThreadsToDevices)
{
    std::atomic<bool> isServed = false;
    {
        const ThMutexHolder search(TagRights());
        AnswerTagRequest({}, {}, [](MgErr, const std::string&) {});
        for (int32_t i = 0; i < 8; i++)
            ForgetTagListsOf({});
        SendOnErrand([&] { isServed = true; }, nullptr, ErrandFor::kDevices);
        for (LongWait wait; !isServed && wait.GoesOn();)
            ThSleep(1);
        EXPECT_TRUE(isServed);
    }
    while (!AwaitTagRequests()) {}
}

}  // namespace
