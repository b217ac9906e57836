// Program code takes and gives arrays, clusters and variants, and keeps values of every type.
#include "engine/support/RunningEngine.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include <vector>

class ValuesRunTest : public RunningEngine {
protected:
    template <class Item> static UHandle ArrayOf(std::initializer_list<int32_t> sizes, const std::vector<Item>& items)
    {
        const size_t head = (sizes.size() * sizeof(int32_t) + alignof(Item) - 1) / alignof(Item) * alignof(Item);
        const UHandle array = DSNewHClr(head + items.size() * sizeof(Item));
        std::ranges::copy(sizes, reinterpret_cast<int32_t*>(*array));
        std::ranges::copy(items, reinterpret_cast<Item*>(*array + head));
        return array;
    }
};

enum ValuesTerminal : int32_t { kNumbers, kWords, kPlace, kSum, kLast, kDoubled, kMoved, kFound };

TEST_F(ValuesRunTest, CodeWorksOnArraysClustersAndVariants)
{
    Gexon* const unit = Load("values.kq");
    LStrHandle text = nullptr;
    ASSERT_EQ(CToLHStr("last word", &text), kNoErr);
    const UHandle words = ArrayOf<LStrHandle>({2, 1}, {nullptr, text});
    Set(unit, kWords, words);
    for (int32_t round = 1; round <= 3; round++) {
        const UHandle numbers = ArrayOf<double>({2}, {1.5, double(round)});
        Set(unit, kNumbers, numbers);
        Set(unit, kPlace, std::array{round, -1});
        RunToEnd(unit);
        EXPECT_EQ(Get<double>(unit, kSum), 1.5 + round);
        EXPECT_EQ((Get<std::array<int32_t, 2>>(unit, kMoved)), (std::array{round + 1, 0}));
        DSDisposeHandle(numbers);

        EXPECT_EQ(StdStringFromLStr(Get<LStrHandle>(unit, kLast), true), "last word");
        const UHandle doubled = Get<UHandle>(unit, kDoubled);
        EXPECT_EQ(*reinterpret_cast<int32_t*>(*doubled), 2);
        EXPECT_EQ(reinterpret_cast<double*>(*doubled)[2], 2.0 * round);
        DSDisposeHandle(doubled);

        const std::unique_ptr<JqVariant> found(Get<JqVariant*>(unit, kFound));
        ASSERT_TRUE(found && found->GetType().IsAnalogWaveform());
        EXPECT_EQ(static_cast<double*>(found->GetData())[2], 0.5);
    }
    DSDisposeHandle(text), DSDisposeHandle(words);
    RemoveUnit(unit);
}

// The processor has no instruction for such a division.
TEST_F(ValuesRunTest, CodeDividesNumbersOf64Bits)
{
    enum { kWhole, kPart, kTimes, kRest, kTimesUnsigned, kRestUnsigned };
    Gexon* const unit = Load("portions.kq");
    constexpr int64_t kNumbers64[] = {1, 3, -7, 10, 1'000'000'007, -1'000'000'000'000, INT64_MAX, INT64_MIN, INT64_MIN + 1};
    for (const int64_t whole : kNumbers64)
        for (const int64_t part : kNumbers64) {
            Set(unit, kWhole, whole);
            Set(unit, kPart, part);
            RunToEnd(unit);
            EXPECT_EQ(Get<int64_t>(unit, kTimes), whole / part) << whole << " / " << part;
            EXPECT_EQ(Get<int64_t>(unit, kRest), whole % part) << whole << " / " << part;
            EXPECT_EQ(Get<uint64_t>(unit, kTimesUnsigned), uint64_t(whole) / uint64_t(part)) << whole << " / " << part;
            EXPECT_EQ(Get<uint64_t>(unit, kRestUnsigned), uint64_t(whole) % uint64_t(part)) << whole << " / " << part;
        }
}
