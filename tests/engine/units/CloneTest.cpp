// Reentrant units in the whole engine: each place that calls one has a clone, with data of its own.
#include "components/PostWork.h"
#include "core/memory/AutoDeletor.h"
#include "engine/support/RunningEngine.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ESystem.h"
#include "objects/RefObject.h"
#include "support/EngineThread.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "units/clones/ClonePool.h"
#include "units/clones/KQClones.h"
#include "units/graph/DSLinkObj.h"
#include "units/RenameUnit.h"
#include "units/testset/TestSet.h"
#include <deque>

namespace {

// Loads sum.kq for each test and asks the engine for clones of it, as the places that call a
// reentrant unit would. A place is a caller's name and a node. Most tests go from MakeReentrant to
// CloneFor, then run the clone or give it back with Unpatch, and compare names, numbers, run
// counts and the lines the engine reported. Other tests take clones from the unit's pool, by hand,
// through recursion or from several threads. TearDown removes the unit and expects an empty
// context, so a test that loads a further unit has to remove it itself.
enum SumTerminal : int32_t { kTotal = 2, kRuns = 3 };

class CloneTest : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        m_unit = Load("sum.kq");
    }
    void TearDown() override
    {
        RemoveUnit(m_unit);
        EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), nullptr);
        RunningEngine::TearDown();
    }

    // The request flag alone gives no clones: ReCloneAfterCompile acts on it, and kKQReentrant
    // shows that it did. With kKQSharedClones in `more`, the unit gets a pool as well. The
    // assertion leaves only this helper, so a test goes on after a failure here.
    void MakeReentrant(KQPersistFlags1 more = KQPersistFlags1())
    {
        m_unit->m_persistFlags1 |= kKQReentrancyRequested | more;
        ReCloneAfterCompile(m_unit);
        ASSERT_TRUE(m_unit->m_persistFlags1 & kKQReentrant);
    }
    // The same caller and node mean the same place, which gets its former number again. Another
    // node or caller is a place of its own, with another clone.
    Gexon* CloneFor(int32_t node, const char* caller = "Caller.kq")
    {
        return NewCloneKQ(m_unit, Caller(caller), 0, node, nullptr, false);
    }
    // Needs the caller and node with which the clone was asked for, or the caller's new name after
    // a renaming. With the clone as `kept`, it stays cached for the place. With null the place
    // gives it up, and the test then disposes of the clone's data itself.
    void Unpatch(Gexon* clone, int32_t node, Gexon* kept, const char* caller = "Caller.kq")
    {
        UnpatchCloneName(m_unit, clone->m_clone.number, Caller(caller), 0, node, kept, false);
    }
    static LinkIdentity Caller(const char* name)
    {
        return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), GetMyComputerJQContext(), nullptr);
    }

    // Sets the first terminal, runs the unit, and reads the output.
    static int32_t Run(Gexon* unit, int32_t input, int32_t output = kTotal)
    {
        // The other operand of sum.kq isn't set and keeps its default of 2, so an input of 40
        // gives 42.
        Set(unit, 0, input);
        RunToEnd(unit);
        return Get(unit, output);
    }
    static int32_t RunsOf(Gexon* unit) { return Get(unit, kRuns); }

    // Does what only the main thread may do: loads a unit, finds it by its name, and removes it.
    static void OpenAndClose(const std::string* name, std::atomic<bool>* isDone)
    {
        // Both pointers lead to variables on the stack of the thread that waits. So the flag is
        // set as the very last step, and nothing may touch `name` or `isDone` after it.
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitFile("tally.kq", GetMyComputerJQContext(), &err, *name);
        EXPECT_TRUE(unit) << err;
        if (unit) {
            EXPECT_EQ(FindKQByIdentity(unit->m_identity), unit);
            RemoveUnit(unit);
        }
        *isDone = true;
    }
    static void UseClone(ClonePool* pool)
    {
        DataSpace* const clone = pool->GetElt();
        ASSERT_TRUE(clone);
        EXPECT_EQ(clone->Header()->clonePool, pool);
        EXPECT_TRUE(pool->ReleaseElt(clone));
    }
    static void UseRefnums(const TDR& type, const std::string& name)
    {
        // A named refnum object is shared: the second lookup must give the very same object,
        // whichever thread created it. Without a name, a call makes an object of its own, which is
        // removed here. The named ones stay, at most one for each name.
        AutoDSHandle<LStrHandle> text;
        ASSERT_EQ(CToLHStr(name.c_str(), text.Slot()), kNoErr);
        RefObject *shared = nullptr, *again = nullptr, *own = nullptr;
        EXPECT_EQ(RefObjFindOrCreate(*text, &shared, type, kTakesLock, nullptr, nullptr), kNoErr);
        EXPECT_EQ(RefObjFindNoCreate(*text, &again, type, nullptr), kNoErr);
        EXPECT_EQ(again, shared);
        EXPECT_EQ(RefObjFindOrCreate(nullptr, &own, type, kTakesLock, nullptr, nullptr), kNoErr);
        EXPECT_TRUE(RefObjLookupRefnum(own, kTakesLock));
        RemoveRefObj(own);
    }

    Gexon* m_unit = nullptr;
};

}  // namespace

TEST_F(CloneTest, GivesEachPlaceACloneWithDataOfItsOwn)
{
    MakeReentrant();
    Gexon* const first = CloneFor(7);
    Gexon* const second = CloneFor(8);
    ASSERT_TRUE(first && second) << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(first->m_identity.GetDelimitedName(), "sum.kq:1");
    EXPECT_EQ(second->m_identity.GetDelimitedName(), "sum.kq:2");
    EXPECT_EQ(Run(first, 40), 42);
    EXPECT_EQ(Run(second, 1), 3);
    EXPECT_EQ(Run(first, 41), 43);
    // The counters differ because data isn't shared: the first clone ran twice and the second
    // once. The unit itself then starts from its own count, untouched by its clones.
    EXPECT_EQ(RunsOf(first), 2);
    EXPECT_EQ(RunsOf(second), 1);
    EXPECT_EQ(Run(m_unit, 0), 2);
    EXPECT_EQ(RunsOf(m_unit), 1);
}

// Runs of the unit don't change the values with which its clones begin. Defaults that clients and hosts have set do.
TEST_F(CloneTest, BeginAsTheUnitWasLoaded)
{
    MakeReentrant();
    for (int32_t i = 1; i <= 3; i++) {
        EXPECT_EQ(Run(m_unit, i), i + 2);
        Gexon* const clone = CloneFor(i);
        ASSERT_TRUE(clone);
        EXPECT_EQ(Run(clone, 40), 42);
        // In the third turn the unit has already run three times, yet the new clone counts its
        // first run as 1. A clone made from the unit's current data would count 4.
        EXPECT_EQ(RunsOf(clone), 1);
    }
    EXPECT_EQ(RunsOf(m_unit), 3);
    // Writes the default of the second operand straight into the unit's data, in place of 2. The
    // clone made next begins with it: 40 + 5 = 45.
    DSHeader* const header = m_unit->m_execution.dataBlock->Header();
    *DSDatum<int32_t>(header, DSFPElement(header, 1)->dataOffset) = 5;
    EXPECT_EQ(Run(CloneFor(4), 40), 45);
}

// A host sends new numbers for the clones.
TEST_F(CloneTest, ThoseThatAreKeptGoWithTheirNumber)
{
    MakeReentrant();
    Gexon* const first = CloneFor(7);
    Unpatch(first, 7, first);
    auto host = std::make_unique<KQNameMapList>();
    // The entry names the same place as the cached clone, which has number 1. After the merge the
    // place must get number 5, although a clone for it was kept.
    auto* const place = new KQNameMap(Caller("Caller.kq"), 0, 7);
    place->cloneNumber = 5;
    ASSERT_EQ(host->Insert(place, kListEnd), kNoErr);
    ASSERT_EQ(MergeNameMapFromHost(std::move(host), m_unit), kNoErr);
    Gexon* const again = CloneFor(7);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->m_clone.number, 5);
    EXPECT_EQ(again->m_identity.GetDelimitedName(), "sum.kq:5");
    EXPECT_EQ(Run(again, 40), 42);
}

// The caller takes the name of a caller that was removed, and whose place is still known.
TEST_F(CloneTest, OfARenamedCallerAreGivenBack)
{
    MakeReentrant();
    Gexon* const former = CloneFor(7, "New.kq");
    Unpatch(former, 7, former, "New.kq");
    Gexon* const clone = CloneFor(7, "Old.kq");
    CallerNameHasChanged(m_unit, Caller("Old.kq"), Caller("New.kq"));
    // Takes away what was reported so far, so that the count below covers just the Unpatch under
    // the new name.
    m_lines.Take();
    Unpatch(clone, 7, clone, "New.kq");
    EXPECT_EQ(m_lines.Take().size(), 0u);
    EXPECT_TRUE(former->m_flags3 & clone->m_flags3 & kKQCached);
}

TEST_F(CloneTest, KeepsThePlacesOfCallersAndTheirNumbers)
{
    MakeReentrant();
    Gexon* const first = CloneFor(7);
    Gexon* const second = CloneFor(8);
    m_lines.Take();

    // The clone is kept for its place, and used there again.
    first->SetPurgeability(true);
    first->m_flags3 |= kKQGaveUpHold;
    Unpatch(first, 7, first);
    EXPECT_EQ(CloneFor(7), first);
    EXPECT_EQ(first->m_holdCount, 1);

    // A place remembers the number of its clone after the clone was deleted. A temporary place does not.
    Unpatch(first, 7, nullptr);
    DisposeParallelDS(first->m_execution.dataBlock, nullptr);
    // Numbers 1 and 2 belong to the places 7 and 8, even though the clone of 7 is gone, so this
    // place gets 3. As it is temporary, its number is free again afterwards and goes to node 9,
    // while 7 gets its 1 back.
    Gexon* const passing = CloneFor(-3);
    EXPECT_EQ(passing->m_clone.number, 3);
    EXPECT_EQ(CloneFor(7)->m_clone.number, 1);
    Unpatch(passing, -3, nullptr);
    DisposeParallelDS(passing->m_execution.dataBlock, nullptr);
    EXPECT_EQ(CloneFor(9)->m_clone.number, 3);

    // A caller that is renamed keeps its clones.
    EXPECT_EQ(m_lines.Take(), std::vector<DebugLine>());
    CallerNameHasChanged(m_unit, Caller("Caller.kq"), Caller("Other.kq"));
    Unpatch(second, 8, second, "Other.kq");
    EXPECT_EQ(CloneFor(8, "Other.kq"), second);
    EXPECT_EQ(m_lines.Take(), std::vector<DebugLine>());
    // This uses the former caller's name, which the renaming has made unknown. So exactly one line
    // is reported, where the calls under the new name reported none.
    Unpatch(second, 8, nullptr);
    EXPECT_EQ(m_lines.Take().size(), 1u) << "an unknown caller's name must be reported";
}

TEST_F(CloneTest, NamesClonesAfterTheirOriginal)
{
    MakeReentrant();
    Gexon* const clone = CloneFor(7);
    ASSERT_TRUE(clone);
    ChangeKQNameByName(m_unit, "other.kq", nullptr, false, 0);
    EXPECT_EQ(clone->m_identity.GetDelimitedName(), "other.kq:1");
    // The link object has an identity of its own, which must follow the renaming like that of the
    // clone. Clones made later take the new name too, and go on with the next number.
    EXPECT_EQ(clone->m_linkObj->Identity().GetDelimitedName(), "other.kq:1");
    EXPECT_EQ(CloneFor(8)->m_identity.GetDelimitedName(), "other.kq:2");
    EXPECT_EQ(Run(clone, 1), 3);
}

TEST_F(CloneTest, EndsClonesWithTheReentrancy)
{
    MakeReentrant();
    ASSERT_TRUE(CloneFor(7) && CloneFor(8));
    DropReentrantClones(m_unit);
    EXPECT_FALSE(m_unit->HasClones());
    EXPECT_EQ(m_unit->m_execution.dataBlock->Header()->nextClone, nullptr);
    // The first unit in the context is also the last, so the original is alone and no clone is
    // left in the list.
    EXPECT_EQ(GetMyComputerJQContext()->FirstKQ(), GetMyComputerJQContext()->LastKQ());
    ReCloneAfterCompile(m_unit);
    EXPECT_TRUE(m_unit->m_persistFlags1 & kKQReentrant);
    EXPECT_EQ(Run(m_unit, 5), 7);
}

TEST_F(CloneTest, PoolsClonesForCalls)
{
    MakeReentrant(kKQSharedClones);
    ClonePool* const pool = m_unit->m_clonePool;
    ASSERT_TRUE(pool);
    EXPECT_EQ(m_unit->m_execution.dataBlock->Header()->clonePool, pool);
    // A reference into the unit's data header, so that the priority can be raised here and
    // restored below. PropagatePriority hands the value on, and clones with which the pool grows
    // later must have it too.
    uint8_t& priority = m_unit->m_execution.dataBlock->Header()->lookupPriority;
    const uint8_t own = std::exchange(priority, 3);  // as a caller of high priority sets it
    pool->PropagatePriority();
    std::vector<DataSpace*> taken;
    for (int i = 0; i < 5; i++)  // the pool grows when it is empty
        taken.push_back(pool->GetElt());
    ASSERT_EQ(std::set(taken.begin(), taken.end()).size(), 5u);
    // The pool gives clones out in the order in which it lists them, so the one at index i has
    // number i + 1. None is given twice before it is released.
    EXPECT_EQ(taken, pool->Clones());
    for (size_t i = 0; i < taken.size(); i++) {
        EXPECT_EQ(taken[i]->Header()->clonePool, pool);
        EXPECT_EQ(taken[i]->Header()->lookupPriority, 3);
        EXPECT_EQ(taken[i]->Header()->unit->m_clone.number, int32_t(i) + 1);
        EXPECT_TRUE(pool->ReleaseElt(taken[i]));
    }
    ASSERT_EQ(StartThreadsForUsedPriorities(priority), kNoErr);  // without this, no thread would run the clone at the raised priority
    EXPECT_EQ(Run(taken[3]->Header()->unit, 1), 3);
    priority = own;
    pool->PropagatePriority();
    EXPECT_EQ(Run(taken[2]->Header()->unit, 1), 3);
    DropReentrantClones(m_unit);
    EXPECT_EQ(m_unit->m_clonePool, nullptr);
    EXPECT_FALSE(m_unit->HasClones());
}

TEST_F(CloneTest, LetsAUnitCallItself)
{
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile("factorial.kq", GetMyComputerJQContext(), &err);
    ASSERT_TRUE(unit && unit->m_clonePool) << err << testing::PrintToString(m_lines.Take());
    constexpr int32_t kProduct = 1;
    EXPECT_EQ(Run(unit, 10, kProduct), 3628800);
    // While 10! is computed, the unit itself works on 10 and the nested calls on 9 down to 1. A
    // level keeps its clone until the deeper ones return, so at least nine exist at once.
    EXPECT_GE(unit->m_clonePool->Clones().size(), 9u);
    RemoveUnit(unit);
}

// More calls than threads wait for clones, and each clone's preparation needs a thread. While one is prepared, calls ask for others.
TEST_F(CloneTest, PoolsGrowForManyCallsWhilePreparingClones)
{
    constexpr int32_t kCalls = 6;
    Place("sprouts.kq");
    Gexon* const unit = Load("seedbed.kq");
    for (int round = 0; round < 3; round++) {
        RunToEnd(unit);
        for (int32_t call = 0; call < kCalls; call++)
            EXPECT_EQ(Get(unit, call), 42) << Lines();
    }
    RemoveUnit(unit);
}

TEST_F(CloneTest, ThreadsShareUnitsAndRefnums)
{
    constexpr int kThreads = 8, kNames = 5;
    MakeReentrant(kKQSharedClones);
    // The clock counts whole seconds and the loops go on while it is at most `end`. With one
    // second to run, they last between one and two seconds.
    const time_t end = time(nullptr) + TimeToRun(std::chrono::seconds(1)).count() / 1000;
    const TDR type = TDRUserDefinedRefnum("Meters", "Meter");
    const int32_t refnums = RefObjListCount(false);
    std::atomic<int> running = kThreads;
    std::deque<EngineThread> threads;
    for (int t = 0; t < kThreads; t++)
        threads.emplace_back([&, t] {
            EContext runner;  // only threads of execution systems can use clones
            runner.index = 1;
            // The context lies on this thread's stack, so the thread's user data is cleared again
            // before the lambda ends.
            ThThreadSetUserData(ThThreadGetCurrent(), &runner, kEContextTag);
            for (int i = 0; time(nullptr) <= end; i++) {
                std::string name = "tally" + std::to_string(t) + ".kq";
                std::atomic<bool> isDone = false;
                EXPECT_EQ(PostWork<OpenAndClose>({}, &name, &isDone), kNoErr);
                while (!isDone) {
                    UseClone(m_unit->m_clonePool);
                    // Eight threads share five names, so some use the same one at the same time
                    // and compete to create its object.
                    UseRefnums(type, "dev" + std::to_string((i + t) % kNames));
                }
            }
            ThThreadSetUserData(ThThreadGetCurrent(), nullptr, 0);
            running--;
        });
    // The main thread has to serve the posted work until the last thread has counted down. If it
    // just waited for the threads, they would wait for isDone for ever.
    RunUntil([&] { return !running; });
    threads.clear();
    EXPECT_LE(RefObjListCount(false) - refnums, kNames);
    // A thread holds one clone at a time, so eight are in use at most. The rest of the limit
    // allows for clones that the pool makes ahead of need.
    EXPECT_LE(m_unit->m_clonePool->Clones().size(), size_t(kThreads + 2 * ClonePool::kFirstClones));
    EXPECT_EQ(Run(m_unit, 1), 3);
}
