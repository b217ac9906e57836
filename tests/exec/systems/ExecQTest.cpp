/*
 * Checks the ready queue with several levels: service from the highest level down, arrival order
 * within a level, yielding, filtering and removal. Elements builds clumps from a string of
 * priority digits and names them a, b, ..., so that an expected order is a short string; Drain
 * empties a queue into such a string. The last test plays random steps against a simple model made
 * of strings and compares the two after each step.
 */
#include "exec/systems/ExecQ.h"
#include "support/ClumpSpace.h"
#include "support/Sequences.h"
#include <gtest/gtest.h>
#include <string>

namespace {

// A queue, and elements a, b, ... with the given priorities. Each belongs to its own data space.
struct Elements {
    explicit Elements(const std::string& priorities)
    {
        // The string "202" gives a, b and c the priorities 2, 0 and 2.
        for (char priority : priorities) {
            spaces.push_back(std::make_unique<Space>());
            spaces.back()->header.lookupPriority = uint8_t(priority - '0');
        }
    }
    struct Space {
        Space() { clump.dataSpace = &header; }
        DSHeader header{};
        QElement clump{};
    };
    QElement* operator[](size_t i) { return &spaces[i]->clump; }
    // Gives '-' for null as well as for a clump that isn't among these elements.
    char NameOf(const QElement* clump) const
    {
        for (size_t i = 0; i < spaces.size(); i++)
            if (clump == &spaces[i]->clump)
                return char('a' + i);
        return '-';
    }
    std::string Drain(ExecQ& queue)
    {
        std::string order;
        while (QElement* clump = DeqUnprotected(&queue))
            order += NameOf(clump);
        EXPECT_EQ(queue.count, 0);
        EXPECT_EQ(queue.top, 0);
        return order;
    }

    // Each clump points to the header beside it, and queues keep pointers to clumps. The separate
    // allocations keep these addresses valid while the vector grows.
    std::vector<std::unique_ptr<Space>> spaces;
};

}  // namespace

TEST(ExecQ, ServesTheHighestLevelInTheOrderOfArrival)
{
    // In "4047" the priority 7 is above the highest level, so d shares level 4 with a and c and
    // comes after them: a, c, d, then b.
    struct { const char *priorities, *order; } cases[] = {{"202", "acb"}, {"4047", "acdb"}, {"01234", "edcba"}, {"111", "abc"}};
    for (auto [priorities, order] : cases) {
        Elements elements(priorities);
        ExecQ queue;
        for (size_t i = 0; i < elements.spaces.size(); i++)
            EnQUnprotected(&queue, elements[i]);
        EXPECT_EQ(elements.Drain(queue), order) << priorities;
    }
}

// The first element yields while the others wait.
TEST(ExecQ, AYieldGivesWayToEqualsAndHigherOnes)
{
    // A next of '-' means that nobody takes over and the first element isn't queued. In "113" c
    // goes first, and a queues behind b. In "54" b would share the top level with a, but a yields
    // by its uncapped priority 5 and so passes nobody. In "110" the filter matches only c, which
    // is lower, so a gets itself back and "bc" stays.
    struct { const char* priorities; bool lowestOnce; uint32_t filter; char next; const char* left; } cases[] = {
        {"10", false, 0, '-', "b"},   {"11", false, 0, 'b', "a"},  {"113", false, 0, 'c', "ba"}, {"10", true, 0, 'b', "a"},
        {"54", false, 0, '-', "b"},   {"1", false, 0, '-', ""},    {"111", false, 7, 'c', "ba"}, {"110", false, 7, 'a', "bc"},
    };
    for (auto& c : cases) {
        Elements elements(c.priorities);
        elements.spaces.back()->header.filter = 7;  // the filter selects the last element only
        elements[0]->lowestOnce = c.lowestOnce;
        ExecQ queue;
        for (size_t i = 1; i < elements.spaces.size(); i++)
            EnQUnprotected(&queue, elements[i]);
        EXPECT_EQ(elements.NameOf(RequeueAndDeq(&queue, elements[0], c.filter)), c.next) << c.priorities << c.filter;
        EXPECT_EQ(elements.Drain(queue), c.left) << c.priorities << c.filter;
        // The permission to give way to lower levels holds for one call, and is cleared whether it
        // was needed or not.
        EXPECT_EQ(elements[0]->lowestOnce, 0);
    }
}

TEST(ExecQ, RemovesFromAnywhere)
{
    for (size_t removed = 0; removed < 3; removed++) {
        Elements elements("3333");
        ExecQ queue;
        for (size_t i = 0; i < 3; i++)
            EnQUnprotected(&queue, elements[i]);
        EXPECT_EQ(RemQUnprotected(&queue, elements[3]), 0);
        EXPECT_EQ(RemQUnprotected(&queue, elements[removed]), 1);
        EXPECT_EQ(RemQUnprotected(&queue, elements[removed]), 0);
        // Queueing d afterwards shows that the end of the list is still right: with c removed, d
        // has to follow b.
        EnQUnprotected(&queue, elements[3]);
        EXPECT_EQ(elements.Drain(queue), std::string("abcd").erase(removed, 1));
    }
}

TEST(ExecQ, HasOneToFiveLevels)
{
    ExecQ* queue;
    EXPECT_EQ(CreateExecQ(&queue, 0), kArgErr);
    EXPECT_EQ(CreateExecQ(&queue, 6), kArgErr);
    ASSERT_EQ(CreateExecQ(&queue, 1), kNoErr);
    // With a single level, priorities 0 and 4 share it, and only the arrival counts.
    Elements elements("04");
    EnQUnprotected(queue, elements[0]);
    EnQUnprotected(queue, elements[1]);
    EXPECT_EQ(elements.Drain(*queue), "ab");
    DisposeExecQ(queue);
}

// Compares the queue with lists of names, one for each level. The filter selects every second element.
TEST(ExecQ, KeepsEveryElementInItsPlace)
{
    RunSequences(20, [](Sequence& sequence) {
        Elements elements("0123456012345601");
        for (size_t i = 0; i < elements.spaces.size(); i += 2)
            elements.spaces[i]->header.filter = 7;
        ExecQ queue;
        queue.levels = int32_t(1 + sequence.Below(kExecQLevels));
        std::vector<std::string> model(size_t(queue.levels));

        const auto priority = [&](char name) { return size_t(elements[size_t(name - 'a')]->dataSpace->lookupPriority); };
        // Priorities above the last level are capped: with three levels, priority 6 waits in level
        // 2.
        const auto level = [&](char name) { return std::min(priority(name), model.size() - 1); };
        // Takes the first match from the highest level down to the given lowest one. The name is a
        // copy, so it is still valid after the erase.
        const auto take = [&](size_t lowest, bool filtered) {
            for (size_t i = model.size(); i-- > lowest;)
                for (const char name : model[i])
                    if (!filtered || (name - 'a') % 2 == 0)
                        return std::erase(model[i], name), name;
            return '-';
        };
        for (int32_t step = 0; step < 200 && !testing::Test::HasFailure(); step++) {
            const char name = char('a' + sequence.Below(uint32_t(elements.spaces.size())));
            QElement* const clump = elements[size_t(name - 'a')];
            // An element may stand in the queue only once, so the steps that would queue it are
            // skipped while it waits.
            const bool waits = model[level(name)].find(name) != std::string::npos;
            const bool filtered = sequence.OneIn(3);
            switch (sequence.Below(5)) {
            case 0:
                sequence.Note(std::string("remove ") + name);
                EXPECT_EQ(RemQUnprotected(&queue, clump), waits);
                std::erase(model[level(name)], name);
                break;
            case 1:
                sequence.Note(filtered ? "take one of the filter's" : "take one");
                EXPECT_EQ(elements.NameOf(DeqExecQFiltered(&queue, filtered ? 7 : 0)), take(0, filtered));
                break;
            case 2: {
                if (waits)
                    break;
                sequence.Note(name + std::string(filtered ? " yields to the filter's" : " yields"));
                // The priority is passed uncapped on purpose: at or above the number of levels,
                // the search finds nobody, just as the queue does.
                const char next = take(priority(name), filtered);
                // When the filter finds nobody but the queue isn't empty, the yielding element
                // itself is returned. With an empty queue or no filter the result is null.
                const bool runsOn = next == '-' && filtered && queue.count;
                EXPECT_EQ(elements.NameOf(RequeueAndDeq(&queue, clump, filtered ? 7 : 0)), runsOn ? name : next);
                if (next != '-')
                    model[level(name)] += name;
                break;
            }
            default:
                if (waits)
                    break;
                sequence.Note(std::string("queue ") + name);
                EnQUnprotected(&queue, clump);
                model[level(name)] += name;
            }
            // The top is one more than the highest level in use, and 0 for an empty queue:
            // elements in levels 0 and 3 make it 4.
            size_t count = 0, top = 0;
            for (size_t i = 0; i < model.size(); i++)
                if (!model[i].empty())
                    count += model[i].size(), top = i + 1;
            EXPECT_EQ(size_t(queue.count), count);
            EXPECT_EQ(size_t(queue.Top()), top);
        }
        std::string left;
        for (size_t i = model.size(); i-- > 0;)
            left += model[i];
        EXPECT_EQ(elements.Drain(queue), left);
    });
}
