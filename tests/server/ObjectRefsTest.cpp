/*
 * Follows references to a unit's objects from their making to their end, and checks who answers
 * requests that are sent through them. The fixture opens a context with one unit, and most tests
 * make references by Make, then look at the size of gJQObjRefJar or at what the fake panel server
 * and observers have recorded. A release on another thread makes a reference useless at once, but
 * it stays in the jar until m_main.RunPosted deletes it. The fixture's destructor requires that
 * the unit's cleanup leaves the jar empty. The last test needs no unit and only looks up
 * properties by class and path.
 */
#include "context/ContextTesting.h"
#include "exec/dataspace/DataSpace.h"
#include "server/AsyncRef.h"
#include "server/JQTargetRef.h"
#include "server/members/Members.h"
#include "server/NetworkServers.h"
#include "server/objects/JQObjRef.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "support/Disturbance.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include "units/KQFactory.h"
#include "units/KQKinds.h"
#include <algorithm>
#include <ctime>
#include <map>
#include <thread>

namespace {

constexpr int32_t kControl = 6, kBoolean = 8;
constexpr uint32_t kOfControls = 0x6332000, kOfBooleans = 0x6333801;

// Makes real ThisApp objects without a real server. What CreateThisApp allocates comes back
// through DeleteThisApp, which frees it.
class FakeServer : public IAppServerExec {
public:
    ThisApp* CreateThisApp(JQContext& context) override { return new ThisApp(&context); }
    void DeleteThisApp(ThisApp* app) override { delete app; }
};

// Plays a client that has the unit's panel. With controls set it takes reads and methods; without
// it, it declines both, and only writes bring it a value.
class FakeObserver : public IPanelObserver {
public:
    explicit FakeObserver(bool controls) : m_controls(controls) {}
    bool TakesReads() const override { return m_controls; }
    bool TakesMethod(uint32_t) const override { return m_controls; }
    MgErr SendAttrVector(JQObjRef&, int32_t, const PropertyCall& call, PropAsyncRefBase**) override
    {
        // One character for each entry: 'x' if it has a place for data, '-' if it has none. The
        // values stay untouched, so a value that changes in a test was changed by the code under
        // test.
        for (const JQObjParamRec& entry : call.entries)
            seen += entry.data ? 'x' : '-';
        return result;
    }
    MgErr SendMethod(JQObjRef&, int32_t, const JQMethCallRec& call, MethAsyncRef**) override { return seen += std::to_string(call.method), result; }

    std::string seen;
    MgErr result = kNoErr;

private:
    const bool m_controls;
};

class FakePanels : public IPanelServer {
public:
    std::vector<IPanelObserver*> ObserversOf(const Gexon*) override { return observers; }
    // Notes the number and not the reference, as the object may be gone by the time a test looks.
    void ObjectRefEnds(const JQObjRef& ref) override { ended.push_back(ref.SelfRef()); }
    std::vector<IPanelObserver*> observers;
    std::vector<uint32_t> ended;
};

class ObjectRefs : public ContextTest {
protected:
    ObjectRefs()
    {
        // The operator | evaluates all three calls, and one error is enough to make the result
        // differ from kNoErr.
        EXPECT_EQ(gAppRefJar.Create() | gKQRefJar.Create() | JQObjRefJarInit(), kNoErr);
        m_context = Open("Objects");
        m_unit.reset(CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Panel.kq"), m_context, nullptr), nullptr));
    }
    ~ObjectRefs() override
    {
        EXPECT_EQ(CleanUpKQObjReferences(m_unit.get()), kNoErr);
        // This finds leaks of every test of the fixture. References that a test doesn't release
        // are ended by the cleanup above, so tests may leave them behind.
        EXPECT_EQ(gJQObjRefJar.Size(), 0);
        m_unit.reset();
        // Closing leaves work for the main loop, which has to be done while the jars still exist.
        CloseJQContextObj(&m_context), m_main.RunPosted();
        JQObjRefJarUninit(), gKQRefJar.Dispose(), gAppRefJar.Dispose();
    }

    // Gives only the number, which is all that programs and clients have. The part is -1 unless a
    // test has to tell parts of one object from each other.
    uint32_t Make(int32_t uid, int32_t part = -1)
    {
        JQObjRef* ref = nullptr;
        EXPECT_EQ(JQObjNewRef(m_unit.get(), uid, 0, kObroPlain, 0, part, 0, &ref), kNoErr);
        return ref->SelfRef();
    }

    AlignedTypes m_types;
    // Members are constructed before the constructor's body and destroyed after the destructor's,
    // so both fakes are in place when the context is opened and still there when it is closed.
    Provided<IAppServerExec, FakeServer> m_server;
    Provided<IPanelServer, FakePanels> m_panels;
    JQContext* m_context;
    std::unique_ptr<Gexon> m_unit;
};

TEST_F(ObjectRefs, StandForOneObjectAndEndOnce)
{
    const uint32_t a = Make(5), b = Make(3), again = Make(5), part = Make(5, 1);
    EXPECT_TRUE(CompareJQObjRefs(a, again));
    EXPECT_FALSE(CompareJQObjRefs(a, b) || CompareJQObjRefs(a, part) || CompareJQObjRefs(a, 0));
    // Object 3 was made second but comes first, before the references to object 5.
    EXPECT_EQ(m_unit->m_clientRefs.toObjects->At(0), b) << "the references must be sorted by their objects";
    EXPECT_TRUE(IsJQObjRefNum(nullptr, int32_t(a), kControl));
    EXPECT_FALSE(IsJQObjRefNum(nullptr, int32_t(a), 2));
    EXPECT_EQ(JQObjRefRelease(a), kNoErr);
    // The panel server must hear of the end once. The later releases fail and must not report
    // anything.
    EXPECT_EQ(m_panels.ended, std::vector{a});
    EXPECT_EQ(JQObjRefRelease(a), kBadObjRefErr);
    EXPECT_EQ(JQObjRefRelease(0), kBadObjRefErr);
}

TEST_F(ObjectRefs, ImplicitOnesBelongToTheUnit)
{
    uint32_t first = 0, second = 0, other = 0;
    EXPECT_EQ(JQObjUIDGetImplicitControlRef(m_unit.get(), 5, 0, -1, 0, &first), kNoErr);
    EXPECT_EQ(JQObjUIDGetImplicitControlRef(m_unit.get(), 5, 0, -1, 0, &second), kNoErr);
    EXPECT_EQ(JQObjUIDGetImplicitControlRef(m_unit.get(), 6, 0, -1, 0, &other), kNoErr);
    EXPECT_EQ(first, second);
    EXPECT_NE(first, other);
    // The release reports success and yet changes nothing. Such a reference ends with the cleanup
    // of its unit.
    EXPECT_EQ(JQObjRefRelease(first), kNoErr);
    JQObjRef* ref = nullptr;
    EXPECT_EQ(ResolveJQObjRef(first, &ref), kNoErr) << "a release ended a reference that belongs to the unit";
}

TEST_F(ObjectRefs, AreMadeWholeOrNotAtAll)
{
    ForEachFailingAllocation([this] {
        const int32_t before = gJQObjRefJar.Size();
        JQObjRef* ref = nullptr;
        uint32_t implicit = 0;
        const MgErr err = JQObjNewRef(m_unit.get(), 5, 0, kObroPlain, 0, -1, 0, &ref);
        // Adds 1 on success and 0 on failure, so a failed call must not leave a half-made
        // reference in the jar.
        EXPECT_EQ(gJQObjRefJar.Size(), before + !err);
        EXPECT_EQ(!err, ref != nullptr);
        const MgErr implicitErr = JQObjUIDGetImplicitControlRef(m_unit.get(), 7, 0, -1, 0, &implicit);
        EXPECT_EQ(!implicitErr, implicit != 0);
        // Every round has to begin with an empty jar, whichever of the two calls failed in it.
        EXPECT_EQ(CleanUpKQObjReferences(m_unit.get()), kNoErr);
        EXPECT_EQ(gJQObjRefJar.Size(), 0);
        // True only in a round in which both calls got all their memory.
        return !err && !implicitErr;
    });
}

// A released reference is useless at once, though the main thread deletes it later.
TEST_F(ObjectRefs, AreOfNoUseOnceAProgramHasReleasedThem)
{
    const uint32_t ref = Make(5), same = Make(5);
    uint32_t implicit = 0;
    EXPECT_EQ(JQObjUIDGetImplicitControlRef(m_unit.get(), 5, 0, -1, 0, &implicit), kNoErr);
    // The thread gets copies of the numbers and is joined at once, so the checks that follow see
    // its work completed.
    std::thread([=] {
        EXPECT_EQ(JQObjRefRelease(ref), kNoErr);
        EXPECT_EQ(JQObjRefRelease(ref), kBadObjRefErr);
        EXPECT_FALSE(IsJQObjRefNum(nullptr, int32_t(ref), kControl));
        EXPECT_FALSE(CompareJQObjRefs(ref, same));
        EXPECT_EQ(JQObjRefRelease(implicit), kNoErr);
        EXPECT_TRUE(IsJQObjRefNum(nullptr, int32_t(implicit), kControl)) << "a release ended a reference that belongs to the unit";
    }).join();
    EXPECT_EQ(JQObjRefRelease(ref), kBadObjRefErr);
    // Exactly one deletion was posted: neither the failed second release nor the release of the
    // implicit reference may add another.
    EXPECT_EQ(m_main.RunPosted(), 1);
    EXPECT_EQ(m_panels.ended, std::vector{ref});
}

// Programs and clients make, name, compare and release references in random order, including released ones. Sometimes memory is short:
// then no new reference is made, but releasing one always works.
TEST_F(ObjectRefs, AreWhatTheirUsersBelieve)
{
    struct Believed {
        int32_t uid, part;
        bool isImplicit;
        // Released references are useless but still in the jar, ended ones have left it. Only a
        // release on a program's thread leads through kReleased.
        enum { kUsable, kReleased, kEnded } state = kUsable;
    };
    std::map<uint32_t, Believed> refs;
    const auto step = [&](Sequence& sequence) {
        // The map can't be empty here, because the entry for 0 is never erased.
        const auto any = [&] { return *std::next(refs.begin(), sequence.Below(uint32_t(refs.size()))); };
        const auto makes = [&](auto call) {
            const auto [err, wasDisturbed] = CallDisturbed(sequence, call);
            // A call may fail only if memory was really withheld from it. Any other error is a
            // fault of the code under test.
            EXPECT_TRUE(!err || wasDisturbed) << err;
            return !err;
        };
        // Objects 1 to 4 with parts -1 to 1 are just 12 combinations, so references to the same
        // object meet often.
        const int32_t uid = 1 + int32_t(sequence.Below(4)), part = int32_t(sequence.Below(3)) - 1;
        switch (sequence.Below(6)) {
        case 0:
        case 1: {
            JQObjRef* ref = nullptr;
            sequence.Note("make");
            if (makes([&] { return JQObjNewRef(m_unit.get(), uid, 0, kObroPlain, 0, part, 0, &ref); }))
                refs[ref->SelfRef()] = {uid, part, false};
            break;
        }
        case 2: {
            // An implicit reference never leaves kUsable, so its state needn't be looked at. If
            // one is known for this object and part, the same number must come back.
            const auto known = std::ranges::find_if(refs, [&](const auto& each) { return each.second.isImplicit && each.second.uid == uid && each.second.part == part; });
            uint32_t ref = 0;
            sequence.Note("name");
            if (!makes([&] { return JQObjUIDGetImplicitControlRef(m_unit.get(), uid, 0, part, 0, &ref); }))
                break;
            EXPECT_TRUE(known == refs.end() || known->first == ref);
            refs[ref] = {uid, part, true};
            break;
        }
        case 3:
        case 4: {
            // The pair is a copy. So believed still has the state from before the release when the
            // error is checked, and changes must go through refs.
            const auto [ref, believed] = any();
            const bool byProgram = sequence.Below(2);
            MgErr err = kNoErr;
            const auto release = [&, number = ref] { err = CallDisturbed(sequence, [=] { return JQObjRefRelease(number); }).err; };
            sequence.Note((byProgram ? "a program releases " : "release ") + std::to_string(ref));
            // The thread is joined before anything else happens, so the sequence is never used by
            // two threads at once.
            byProgram ? std::thread(release).join() : release();
            EXPECT_EQ(err, believed.state == Believed::kUsable ? kNoErr : kBadObjRefErr);
            if (believed.state == Believed::kUsable && !believed.isImplicit)
                refs[ref].state = byProgram ? Believed::kReleased : Believed::kEnded;
            break;
        }
        default:
            sequence.Note("the main thread goes on");
            (void)CallDisturbed(sequence, [&] { return m_main.RunPosted(), kNoErr; });
            for (auto& [ref, believed] : refs)
                if (believed.state == Believed::kReleased)
                    believed.state = Believed::kEnded;
        }
        const auto [a, first] = any();
        const auto [b, second] = any();
        const bool areUsable = first.state == Believed::kUsable && second.state == Believed::kUsable;
        // A number equals itself even when it is 0 or has ended. Different numbers need two usable
        // references to the same object and part; whether one of them is implicit makes no
        // difference.
        EXPECT_EQ(CompareJQObjRefs(a, b), a == b || (areUsable && first.uid == second.uid && first.part == second.part));
        for (const auto& [ref, believed] : refs)
            EXPECT_EQ(bool(IsJQObjRefNum(nullptr, int32_t(ref), kControl)), believed.state == Believed::kUsable) << ref;
        // Counts the released references too, as they leave the jar only when the main thread goes
        // on.
        EXPECT_EQ(gJQObjRefJar.Size(), std::ranges::count_if(refs, [](const auto& each) { return each.second.state != Believed::kEnded; }));
        if (refs.size() > 60)  // forgets ended references, as their numbers may be used again
            std::erase_if(refs, [](const auto& each) { return each.second.state == Believed::kEnded && each.first; });
    };
    RunSequences(5, [&](Sequence& sequence) {
        // Two numbers that nobody made are there from the start, so 0 and an unknown number are
        // also released and compared.
        refs = {{0, {0, 0, false, Believed::kEnded}}, {12345, {0, 0, false, Believed::kEnded}}};
        for (int32_t i = 0; i < 100 && !HasFailure(); i++) {
            SCOPED_TRACE(i);
            step(sequence);
        }
        EXPECT_EQ(CallDisturbed(sequence, [&] { return CleanUpKQObjReferences(m_unit.get()); }).err, kNoErr);
        // Deletions that programs have posted may still be waiting here.
        m_main.RunPosted();
        EXPECT_EQ(gJQObjRefJar.Size(), 0);
    });
}

TEST_F(ObjectRefs, LeadToTheDataOfTheirUnit)
{
    const uint32_t ref = Make(5);
    EXPECT_EQ(GetDSFromRef(ref, false), nullptr) << "the unit has no data space yet";
    DSHeader header{};
    DataSpace data{};
    data.m_header = &header;
    m_unit->m_execution.dataBlock = &data;
    EXPECT_EQ(GetDSFromRef(ref, false), &header);
    EXPECT_EQ(GetDSFromRef(0, false), nullptr);
    // Header and data space live in this function, and the unit outlives them.
    m_unit->m_execution.dataBlock = nullptr;
}

TEST_F(ObjectRefs, ClientsMaySayThatAMethodHasNoResult)
{
    constexpr int32_t kUnitClass = 2, kAbort = 1004;
    uint32_t place = 0;
    JQObjParamRec result;
    const JQMethCallRec call{.count = 1, .parameters = &result};
    // The place for the result stays the same in both checks, so the type alone decides.
    result.data = &place;
    result.type = GetVoidTD();
    EXPECT_FALSE(BringsOtherTypes(FindMethod(kUnitClass, kAbort), call));
    result.type = GetuL();
    EXPECT_TRUE(BringsOtherTypes(FindMethod(kUnitClass, kAbort), call)) << "a result that the method doesn't declare was accepted";
}

TEST_F(ObjectRefs, WhoShowsThePanelAnswers)
{
    FakeObserver watches(false), controls(true);
    const uint32_t ref = Make(5);
    uint32_t value = 7;
    VectorOutcome outcome{.mayWait = false};
    // The first entry is a write and the second a read. Both use the same variable, which shows
    // whether the read was answered.
    JQObjParamRec entries[2];
    entries[0].data = entries[1].data = &value;
    entries[1].flags = kParamIsRead, entries[1].type = GetuL();
    const auto vector = [&](const Caller& caller) { return JQObjRefAttrVector(ref, kControl, {entries, caller}, &outcome); };
    EXPECT_EQ(vector({}), kNoErr);
    EXPECT_EQ(value, 7u) << "the value changed although no client shows the panel";
    m_panels.observers = {&watches, &controls};
    EXPECT_EQ(vector({}), kNoErr);
    // The watching client gets the write with its value, but the entry of the read arrives without
    // a place for data.
    EXPECT_EQ(watches.seen, "x-");
    EXPECT_EQ(controls.seen, "xx");
    controls.result = 66;  // as if the connection were closed
    // The watching client still succeeds, so the error must come from the one that controls the
    // panel.
    EXPECT_EQ(vector({}), 66);
    EXPECT_EQ(value, 0u) << "after a failed read the value must have its default";
    m_context->Config().controlPropertiesEnabled = 0;
    // The setting stops callers with default rights but not the local one, which succeeds below.
    EXPECT_EQ(vector({}), 1032);
    controls.result = kNoErr;
    EXPECT_EQ(vector(kLocalCaller), kNoErr);
    controls.seen.clear();
    MethodOutcome called;
    EXPECT_EQ(JQObjRefDoMethod(ref, kControl, {.method = 42, .caller = kLocalCaller}, &called), kNoErr);
    EXPECT_EQ(controls.seen, "42");
}

// Controls also have the members of all objects, and paths lead from one object to another.
TEST(Members, AreFoundInAncestorsAndByPath)
{
    AlignedTypes types;
    const auto exists = [](int32_t classId, JQObjParamRec entry) { return FindProperty(classId, entry).Exists(); };
    JQObjParamRec control, boolean;
    control.id = kOfControls, boolean.id = kOfBooleans;
    EXPECT_TRUE(exists(kBoolean, control));
    EXPECT_FALSE(exists(kControl, boolean));
    // For a property that the class doesn't have, all bits are set. Flags that the entry brings
    // itself are used even then, as the 5 below shows.
    EXPECT_EQ(GetEntryPropFlags(kControl, boolean), ~uint64_t(0));
    boolean.flags = kParamHasOwnFlags, boolean.ownFlagsLow = 5;
    EXPECT_EQ(GetEntryPropFlags(kControl, boolean), 5u);

    JQObjParamRec entry;
    entry.flags = kParamHasPath;
    // A path begins with the number of its steps: {2, 623, 122} goes through property 623 to
    // property 122. The others must fail because there is no step, because property 500 is a text
    // that leads nowhere, or because 9999 is unknown.
    const uint32_t none[] = {0}, toName[] = {2, 623, 122}, throughText[] = {2, 500, 122}, unknown[] = {2, 9999, 122};
    entry.path = toName;  // the name of a unit's application
    EXPECT_EQ(FindProperty(2, entry).TypeFor(true), GetStringTD());
    for (const uint32_t* path : {none, throughText, unknown}) {
        entry.path = path;
        EXPECT_FALSE(exists(2, entry));
    }
}

}  // namespace
