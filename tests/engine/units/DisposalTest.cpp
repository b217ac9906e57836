// What a unit leaves behind when it is removed.
#include "components/CodeEvents.h"
#include "components/IJQMain.h"
#include "engine/support/RunningEngine.h"
#include "exec/interfaces/IJQManager.h"
#include <set>

namespace {

using DisposedUnits = RunningEngine;

// Carries the wanted unit into the purge callback and the codes found out of it. It is a multiset,
// so an event that was queued twice would show.
struct Named {
    const Gexon* unit;
    std::multiset<int32_t> events;
};

// Takes the events that name the unit out of the queue.
std::multiset<int32_t> EventsThatName(const Gexon* unit)
{
    Named named{unit, {}};
    // The lambda captures nothing, so it can be passed as a plain function. It looks for the
    // address, cut to 32 bits, in the eight arguments from index 5 on, and 1 takes the event out
    // of the queue.
    const auto note = [](const int32_t* event, void* argument) {
        auto& named = *static_cast<Named*>(argument);
        const bool isOne = std::find(event + 5, event + 13, int32_t(uintptr_t(named.unit))) != event + 13;
        if (isOne)
            named.events.insert(event[4]);
        return int32_t(isOne);
    };
    Component<IJQManager>::Get().WPurgeEvents(note, &named);
    return named.events;
}

// The main loop would use the address of the removed unit.
TEST_F(DisposedUnits, LeaveNoEventsThatNameThem)
{
    const std::multiset<int32_t> withUnitFirst = {1, 2, 5, 9, 10, 13, 20, 22, 24, 47, 54}, withUnitSecond = {8, 12};
    Gexon *const gone = Load("sum.kq"), *const other = Load("hello.kq");
    std::multiset<int32_t> all = withUnitFirst;
    all.insert(withUnitSecond.begin(), withUnitSecond.end());
    for (Gexon* const unit : {gone, other}) {
        (void)EventsThatName(unit);
        for (const int32_t code : all) {
            uint32_t arguments[8] = {};
            // The count serves as the index: 1 for the codes 8 and 12, whose unit is the second
            // argument, and 0 for the others.
            arguments[withUnitSecond.count(code)] = uint32_t(uintptr_t(unit));
            ASSERT_EQ(Component<IJQMain>::Get().PostUserEvent(CodeEvent(code), arguments, false), kNoErr);
        }
    }
    RemoveUnit(gone);
    EXPECT_EQ(EventsThatName(gone), std::multiset<int32_t>());
    // Removal must be selective: the events of the other unit are all still there.
    EXPECT_EQ(EventsThatName(other), all);
    RemoveUnit(other);
}

}  // namespace
