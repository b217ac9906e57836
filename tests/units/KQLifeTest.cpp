/*
 * Checks how units join, leave and close in the test set of a context, a linked list in which
 * callees stand in front of their callers. The fixture opens the context, and its helpers create
 * units, record calls and read the list back as a string of names. Calls are recorded before a
 * unit joins, since joining is when the order is worked out. Closing may only post work, so
 * several tests run the main loop by hand and look before and after.
 */
#include "components/IContextProfiler.h"
#include "components/PostWork.h"
#include "context/ContextTesting.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/interfaces/IExecKQ.h"
#include "types/kinds/TestDatum.h"
#include "units/KQDataSpace.h"
#include "units/KQDisposal.h"
#include "units/KQFactory.h"
#include "units/KQKinds.h"
#include "units/testset/TestSet.h"
#include "units/testset/TestSetCleanup.h"
#include <random>

namespace {

struct ExecKQFake : IExecKQ {
    KQTypes KQType(const Gexon* unit) override { return unit->Kind(); }
    DSTM* GetDSTM(const Gexon* unit) override { return unit->m_dstm; }
};

class KQLife : public ContextTest {
protected:
    KQLife() : m_context(Open("Units")) {}
    ~KQLife() override { CloseJQContextObj(&m_context), m_main.RunPosted(); }

    // Creates a unit without a path and joins it last, once its calls are recorded. Added earlier,
    // it would have no callees to be placed behind.
    Gexon* Unit(const char* name, std::initializer_list<Gexon*> callees = {}, KQTypes kind = kStandardKQ)
    {
        Gexon* unit = CreateKQOfKind(kind, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), m_context, nullptr), nullptr);
        for (Gexon* callee : callees)
            Call(unit, callee);
        AddKQToTestSet(unit);
        return unit;
    }
    // A call is stored twice, in the caller's list and in the callee's. The single | runs both
    // inserts even if the first fails, and either error spoils the result.
    static void Call(Gexon* caller, Gexon* callee)
    {
        EXPECT_EQ(caller->InsertCallee(callee, kListEnd) | callee->InsertCaller(caller, kListEnd), kNoErr);
    }
    // Returns the names of the units in the test set, and checks that both directions agree.
    std::string TestSet()
    {
        std::string names, backwards;
        for (Gexon* unit = m_context->FirstKQ(); unit; unit = unit->m_testSet.next)
            names += unit->m_identity.GetDelimitedName();
        // Walks from the end and inserts at the front, so matching links give the same string: b,
        // then ab, then cab.
        for (Gexon* unit = m_context->LastKQ(); unit; unit = unit->m_testSet.previous)
            backwards.insert(0, unit->m_identity.GetDelimitedName());
        EXPECT_EQ(names, backwards);
        return names;
    }
    void ExpectPlacesInOrder() const
    {
        for (const Gexon* unit = m_context->FirstKQ(); unit->m_testSet.next; unit = unit->m_testSet.next)
            EXPECT_LT(unit->m_testSet.place, unit->m_testSet.next->m_testSet.place);
    }
    // Starts at the end, where the callers are, so a unit goes before the units it calls. LastKQ
    // is asked again each round because disposal takes the unit out of the list.
    void DisposeAll()
    {
        while (m_context->LastKQ())
            DisposeInstrument(m_context->LastKQ(), false);
    }

    AlignedTypes m_types;
    Provided<IExecKQ, ExecKQFake> m_execUnits;
    JQContext* m_context;
};

}  // namespace

TEST_F(KQLife, PutsCallersBehindTheirCallees)
{
    Gexon* a = Unit("a");
    Gexon* b = Unit("b", {a});
    Gexon* c = Unit("c");
    // b goes behind a because it calls it, and c calls nobody and goes to the front: a, ab, cab.
    EXPECT_EQ(TestSet(), "cab");
    // d is loaded last, but a calls it. So a, and with it b, move behind d.
    Gexon* d = CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("d"), m_context, nullptr), nullptr);
    Call(a, d);
    Call(d, c);
    AddKQToTestSet(d);
    EXPECT_EQ(TestSet(), "cdab");
    AddKQToTestSet(b);
    EXPECT_EQ(m_lines.Take().size(), 1u);
    EXPECT_TRUE(IsValidKQ(d));
    // The second id has its top bit set and turns negative as int32_t. The lookup must match it
    // all the same.
    for (const uint32_t id : {7u, 0xF0000007u}) {
        d->m_serverKQID.SetPublishedId(id);
        EXPECT_EQ(FindKQFromServerKQID(int32_t(id), m_context), d);
    }
    EXPECT_EQ(FindKQFromServerKQID(0, m_context), nullptr);
    EXPECT_TRUE(RemoveKQFromTestSet(a));
    EXPECT_FALSE(RemoveKQFromTestSet(a));
    EXPECT_FALSE(IsValidKQ(a));
    EXPECT_EQ(TestSet(), "cdb");
    DisposeInstrument(a, false);
    DisposeAll();
    EXPECT_FALSE(IsValidKQ(d));
}

// If each new unit moved the others, loading thousands of units would become slower and slower.
TEST_F(KQLife, JoinInFrontWithoutMovingOthers)
{
    Gexon* const a = Unit("a");
    const uint64_t place = a->m_testSet.place;
    for (int i = 0; i < 100; i++)
        Unit("b");
    EXPECT_EQ(a->m_testSet.place, place);
    ExpectPlacesInOrder();
    DisposeAll();
}

// Many units are added that call the same unit.
TEST_F(KQLife, JoinBehindTheSameUnitAndMoveFewOthers)
{
    Gexon* const a = Unit("a");
    const Gexon* const first = Unit("b", {a});
    const uint64_t place = first->m_testSet.place;
    // Each unit lands directly behind a, so 500 places must be found between a's and first's while
    // first keeps its own.
    for (int i = 0; i < 500; i++)
        Unit("c", {a});
    EXPECT_EQ(first->m_testSet.place, place);
    EXPECT_EQ(TestSet(), 'a' + std::string(500, 'c') + 'b');
    ExpectPlacesInOrder();
    DisposeAll();
}

TEST_F(KQLife, KeepTheirOrderWhereverOthersJoin)
{
    std::mt19937 random(1);
    std::vector<Gexon*> units{Unit("a")};
    // Three times in four the callee is among the first five units, otherwise it may be any
    // earlier one. The last % keeps the index in range while there are fewer than five: with 3
    // units, 4 becomes 1.
    for (int i = 0; i < 1000; i++)  // most of the new units call one of the first few
        units.push_back(Unit("b", {units[random() % (random() % 4 ? 5 : units.size()) % units.size()]}));
    ExpectPlacesInOrder();
    for (Gexon* unit : units)
        for (int32_t i = 0; i < unit->m_callees.Count(); i++)
            EXPECT_LT(unit->m_callees.At(i)->m_testSet.place, unit->m_testSet.place);
    DisposeAll();
}

TEST_F(KQLife, EndsWhenUnitsCallEachOther)
{
    Gexon* a = Unit("a");
    // b stays out of the set until the circle is closed, so that adding it meets the cycle. No
    // order can put both units behind their callees, so the test only asks that adding ends and
    // lists each once.
    Gexon* b = CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("b"), m_context, nullptr), nullptr);
    Call(a, b);
    Call(b, a);
    Call(b, b);
    AddKQToTestSet(b);
    EXPECT_EQ(TestSet().size(), 2u);
    DisposeAll();
}

TEST_F(KQLife, ProfilersForgetWhatIsGone)
{
    struct Profiler : IContextProfiler {
        void ProfUnlinkUpdate(Gexon* caller, Gexon* callee) override { forgotten.emplace_back(caller, callee); }
        std::vector<std::pair<Gexon*, Gexon*>> forgotten;
    };
    const Provided<IContextProfiler, Profiler> profiler;
    Gexon *const called = Unit("a"), *const caller = Unit("b", {called});
    // called goes while caller still calls it, so disposal has to cut the call and tell the
    // profiler once, caller first.
    DisposeInstrument(called, false);
    EXPECT_EQ(profiler.forgotten, (std::vector{std::pair(caller, called)}));
    DisposeAll();
}

TEST_F(KQLife, ClosesOnTheMainLoop)
{
    Gexon* unit = Unit("a");
    EXPECT_EQ(unit->SetPurgeability(false), 1);
    // Close adds a hold of its own to the one from SetPurgeability, so 1 becomes 2. The posted
    // work gives it back, and the unit is deleted only when no hold is left, as in the second
    // round.
    unit->Close(kMarksAndPurges);
    EXPECT_EQ(unit->m_holdCount, 2);
    m_main.RunPosted();
    ASSERT_TRUE(IsValidKQ(unit)) << "the unit was deleted although it is still held";
    EXPECT_EQ(unit->SetPurgeability(true), 0);
    unit->Close(kMarksAndPurges);
    m_main.RunPosted();
    EXPECT_FALSE(IsValidKQ(unit));

    unit = Unit("b");
    EXPECT_EQ(PostWork<RTCleanupCloseKQ>({}, unit), kNoErr);
    DisposeInstrument(unit, false);
    EXPECT_EQ(m_main.RunPosted(), 0) << "the posted work wasn't cancelled, but another unit may have this address by now";

    unit = Unit("b");
    unit->m_flags6 |= kKQIgnoresClose;
    unit->Close(kMarksAndPurges);
    EXPECT_EQ(unit->m_holdCount, 0);
    // Empties the log, so the one line counted below comes from the release without a hold, which
    // returns -1 and leaves the count at 0.
    m_lines.Take();
    EXPECT_EQ(unit->SetPurgeability(true), -1);
    EXPECT_EQ(unit->m_holdCount, 0);
    EXPECT_EQ(m_lines.Take().size(), 1u);
    DisposeAll();
}

// A host may close a unit that was opened to run once before it has run.
TEST_F(KQLife, LeavesNothingToDoAtTheEndOfARun)
{
    ASSERT_EQ(InitCleanupTable(nullptr), kNoErr);
    Gexon* const unit = Unit("a");
    int32_t ends = 0;
    EXPECT_TRUE(RTSetCleanupProcForKey(unit, [](void* count) { ++*static_cast<int32_t*>(count); }, &ends, kCleanupOnIdle));
    CloseAtEndOfRun(unit);
    // Disposal runs the unit's cleanup proc, so ends becomes 1, and the cleanup at the end of the
    // run must not run it again.
    DisposeInstrument(unit, false);
    EXPECT_EQ(ends, 1);
    CallCleanupProcs(nullptr);
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(m_main.RunPosted(), 0) << "the posted work wasn't cancelled, but another unit may have this address by now";
    DisposeCleanupTable();
}

TEST_F(KQLife, GivesUnitsDataSpaces)
{
    InitDataSpace(nullptr, kInitNewDataSpace);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarn, "InitDataSpace: no ds/kq!"}}));
    Gexon* unit = Unit("a");
    ASSERT_EQ(InitMinimalDataSpace(unit), kNoErr);
    EXPECT_EQ(unit->m_dstm->GetSize(), 1u);
    EXPECT_EQ(unit->m_dstm->GetDSSize(), 516);
    DataSpace* const first = unit->m_execution.dataBlock;
    // Set before InitDataSpace, which carries them over to the header: the first flag becomes
    // kPanelIsShown, the second kPanelOpens.
    unit->m_persistFlags1 |= kKQShowsPanelWhenCalled | kKQClosesPanelAfterCall;
    InitDataSpace(first, kInitNewDataSpace);
    DSHeader* const header = first->Header();
    EXPECT_EQ(header->panelFlags, kPanelIsShown | kPanelOpens);
    unit->m_persistFlags1 &= ~kKQShowsPanelWhenCalled;
    UpdatePanelFlags(unit);
    EXPECT_EQ(header->panelFlags, kPanelOpens);
    EXPECT_EQ(header->unit, unit);
    EXPECT_EQ(header->owner, first);
    EXPECT_NE(header->entry.rights, nullptr);
    EXPECT_TRUE(KQOwnsDataSpace(unit, header));
    const auto rights = header->entry.rights;
    InitDataSpace(first, kInitUsedDataSpace);
    EXPECT_EQ(header->entry.rights, rights);

    // A clone follows the first data space, and is deleted before it.
    CodeProc procs[kCodeProcs] = {};
    header->procs = procs;
    unit->m_persistFlags1 |= kKQReentrant;
    Gexon* clone = unit->CreateClone(LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("a1"), m_context, nullptr), 1);
    ASSERT_NE(clone, nullptr);
    EXPECT_TRUE(clone->IsClone());
    EXPECT_EQ(clone->GetOriginal(), unit);
    EXPECT_TRUE(unit->HasClones());
    DataSpace* const second = clone->m_execution.dataBlock;
    ASSERT_NE(second, nullptr);
    InitDataSpace(second, kInitNewDataSpace);
    // The original's header leads to the clone's data space, and the clone has the same procs
    // although only the original was given them.
    EXPECT_EQ(header->nextClone, second);
    EXPECT_EQ(second->Header()->procs, header->procs);
    EXPECT_TRUE(KQOwnsDataSpace(unit, second->Header()));
    DisposeInstrument(clone, false);
    EXPECT_EQ(header->nextClone, nullptr);
    EXPECT_FALSE(unit->HasClones());

    clone = unit->CreateClone(LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("a1"), m_context, nullptr), 1);
    ASSERT_NE(clone, nullptr);
    InitDataSpace(clone->m_execution.dataBlock, kInitNewDataSpace);
    // The table is an array on this function's stack, so the header lets go of it before the unit
    // is disposed of.
    header->procs = nullptr;
    m_lines.Take();
    DisposeInstrument(unit, false);
    EXPECT_EQ(TestSet(), "");
    EXPECT_EQ(m_lines.Take(), std::vector<DebugLine>());
}

TEST_F(KQLife, ClosesWholeTestSets)
{
    Gexon* a = Unit("a");
    Gexon* b = Unit("b", {a});
    Unit("c", {a, b});
    // The hold saves b from the purge but not from CleanUpTestSet below, which takes it although
    // it's held and p calls it.
    b->SetPurgeability(false);
    PurgeTestSet_DEPRECATED(nullptr);
    EXPECT_EQ(TestSet(), "b");
    Unit("p", {b}, kPxCallerKQ);
    EXPECT_EQ(CleanUpTestSet(0, 0, m_context, false), kNoErr);
    EXPECT_EQ(TestSet(), "");
}

TEST_F(KQLife, PurgesOfClientsWaitForTheEndOfARefusedQuit)
{
    struct ExitingMain : TestMain {
        bool IsAppExiting() override { return m_exiting; }
        bool m_exiting = true;
    };
    {
        Provided<IJQMain, ExitingMain> main;
        Unit("a");
        PostPurgeTSEvt();
        // While the app is exiting, the posted purge runs but closes nothing. It must stay
        // pending, since the next run closes the unit without a new request.
        EXPECT_EQ(main.RunOnce(), 1);
        EXPECT_EQ(TestSet(), "a");
        main.m_exiting = false;
        main.RunPosted();
        EXPECT_EQ(TestSet(), "");
    }
    Component<IJQMain>::Provide(&m_main);

    Unit("b");
    GetKQStuffInterface()->PurgeTestSet(m_context);
    EXPECT_EQ(TestSet(), "");
}
