/*
 * Makes memory run out during changes to the string, vector, buffer and map classes and demands
 * that the object then still has its old content. Each attempt gets fresh Owners, applies one
 * change and, if that throws bad_alloc, asks AreAsNew. The attempt's result tells whether the
 * change went through.
 */
#include "hyx/AutoBuffer.h"
#include "hyx/RefnumMap.h"
#include "hyx/StringBase.h"
#include "hyx/Vector.h"
#include "support/FailingMemory.h"

using namespace fq::hyx;

namespace {

struct CountedUses {
    void addRef() {}
    void release() {}
};

// One object of each class that owns memory. All are full, so that every addition needs memory.
struct Owners {
    Owners()
    {
        list.push_back("a");
        map.add(&object);
    }
    bool AreAsNew() const
    {
        // Capacities are not compared, since reserve(5) may succeed before the push_back after it
        // fails. Refnum 2 is the one that a failed add would have handed out.
        return text.view() == u"abc" && list.size() == 1 && list.at(0).view() == "a" && buffer.size() == 228 &&
               map.find(1) == &object && !map.isLive(2);
    }

    WString text{u"abc"};
    Vector<String> list;
    AutoBuffer buffer{std::string(228, 'x').data(), 228};
    // Declared before the map so that it outlives it: the map releases its objects when it is
    // destroyed.
    CountedUses object;
    RefnumMap<CountedUses> map{1};
};

}  // namespace

TEST(Memory, ExhaustionLeavesEveryOwnerAsItWas)
{
    using Change = void (*)(Owners&);
    for (Change change : {
            Change([](Owners& owners) { owners.text.append(5, u'x'); }),
            Change([](Owners& owners) { owners.text = "converted"; }),
            Change([](Owners& owners) { owners.text.replace(0, 1, owners.text); }),
            Change([](Owners& owners) { owners.text.erase(0, 1); }),
            Change([](Owners& owners) { owners.list.insert(owners.list.begin(), owners.list.back()); }),
            Change([](Owners& owners) { owners.list.reserve(5); owners.list.push_back("b"); }),
            Change([](Owners& owners) { owners.buffer.append(owners.buffer.data(), 200); }),
            Change([](Owners& owners) { owners.map.add(&owners.object); })}) {
        ForEachFailingAllocation([change] {
            try {
                Owners owners;
                try {
                    change(owners);
                    return true;
                } catch (const std::bad_alloc&) {
                    EXPECT_TRUE(owners.AreAsNew());
                    return false;
                }
            } catch (const std::bad_alloc&) {
                return false;  // memory was short while the owners were made
            }
        });
    }
}
