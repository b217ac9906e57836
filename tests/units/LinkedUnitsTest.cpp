// Units that refer to each other through the linker.
#include "config/Settings.h"
#include "context/ContextHelpers.h"
#include "context/ContextTesting.h"
#include "core/ByteOrder.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "files/paths/PathFunctions.h"
#include "components/IRemotePanel.h"
#include "components/IUDClass.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkerInterface.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/core/variants/TagDataTable.h"
#include "types/kinds/TestDatum.h"
#include "units/KQReservation.h"
#include "units/clones/ClonePool.h"
#include "units/interfaces/ExecKQ.h"
#include "units/interfaces/GexonInterface.h"
#include "units/instances/InstanceKQToOwnerKQRef.h"
#include "units/instances/InstanceNames.h"
#include "units/clones/KQClones.h"
#include "units/graph/KQLinkerCallbacks.h"
#include "units/graph/KQLinkObj.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQDependencies.h"
#include "units/KQDisposal.h"
#include "units/KQFactory.h"
#include "units/KQHealth.h"
#include "units/NewUnits.h"
#include "units/RenameUnit.h"
#include "units/testset/TestSet.h"
#include "units/testset/TestSetCleanup.h"
#include "units/testset/TreeMarks.h"

namespace {

// Sets up a context with a linker, so that units refer to each other through link objects as well
// as through the caller and callee lists. Open runs in the initialiser of the last member, after
// the linker and its callbacks are provided.
class LinkedUnits : public ContextTest {
protected:
    LinkedUnits() : m_context(Open("Units"))
    {
        InitLinker();
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IExecKQ>::Provide(GetExecKQ());
    }
    ~LinkedUnits() override
    {
        // Units go first, then the context, then posted work. The two interfaces are withdrawn
        // last, because those steps may still call them.
        while (m_context->LastKQ())
            DisposeInstrument(m_context->LastKQ(), true);
        CloseJQContextObj(&m_context);
        m_main.RunPosted();
        Component<IExecKQ>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
    }

    Gexon* Unit(const LinkIdentity& identity, KQTypes kind = kStandardKQ)
    {
        Gexon* const unit = CreateKQOfKind(kind, identity, nullptr);
        MgErr err = kNoErr;
        (void)CreateKQLinkObj(&err, nullptr, unit, kKQLinkObjType, identity, false);
        EXPECT_EQ(err, kNoErr);
        AddKQToTestSet(unit);
        return unit;
    }
    Gexon* Unit(const char* name, KQTypes kind = kStandardKQ) { return Unit(Named(name), kind); }
    LinkIdentity Named(const char* name)
    {
        const PathRef path(std::string("/c/") + name, PathRef::kStringUnix);
        return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), m_context, &path);
    }
    static KQLinkObj* ObjectOf(Gexon* unit) { return static_cast<KQLinkObj*>(unit->m_linkObj); }
    // Refers to the callee through the linker, with no entry made here in the caller or callee
    // lists. The callee need not be loaded: creation succeeds for "lost.kq" too.
    void Name(Gexon* caller, const char* callee)
    {
        auto* const ref = new KQToStaticKQLinkRef(Named(callee), ObjectOf(caller), TDR(), {}, KQToStaticKQLinkRef::kOnlyNamed);
        EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
    }

    AlignedTypes m_types;
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLinkerCallbacks> m_callbacks;
    JQContext* m_context;
};

std::string NamesOf(const KQIdentities& identities)
{
    std::string names;
    for (const LinkIdentity& identity : identities)
        names += identity.GetDelimitedName() + " ";
    return names;
}

}  // namespace

TEST_F(LinkedUnits, FindsWhatAUnitDependsOn)
{
    Gexon* const top = Unit("top.kq");
    Gexon* const middle = Unit("middle.kq");
    Unit("values.kq", kGlobalKQ);
    Name(top, "middle.kq");
    Name(top, "lost.kq");
    Name(middle, "values.kq");
    // The calls form a circle by way of top, and middle also calls itself, so a recursive search
    // must notice what it has seen.
    Name(middle, "top.kq");
    Name(middle, "middle.kq");

    using Options = KQDependencyOptions;
    // A call must pass two tests: how it's made and what kind of unit it leads to. So staticCalls
    // alone finds nothing, and values.kq needs globals. Recursion lists top.kq too, because middle
    // calls it, but once. The order isn't that of the calls: lost.kq is named after middle.kq and
    // stands in front.
    const struct {
        Options options;
        const char* found;
    } cases[] = {
        {{.recursive = true}, ""},
        {{.recursive = true, .staticCalls = true}, ""},
        {{.staticCalls = true, .standardUnits = true}, "middle.kq "},
        {{.staticCalls = true, .missing = true, .standardUnits = true}, "lost.kq middle.kq "},
        {{.recursive = true, .staticCalls = true, .standardUnits = true}, "middle.kq top.kq "},
        {{.recursive = true, .staticCalls = true, .standardUnits = true, .globals = true}, "middle.kq top.kq values.kq "},
    };
    for (const auto& c : cases) {
        // The old entry is in none of the expected results, so the search must empty the list it's
        // given.
        KQIdentities identities{Named("old")};
        std::set<LinkObj*> objects;
        EXPECT_EQ(GetKQDependencies(top, &identities, &objects, c.options), kNoErr);
        EXPECT_EQ(NamesOf(identities), c.found);
        std::set<LinkObj*> alone;
        // A unit that isn't loaded has no link object and adds only an identity. So the set of
        // objects must be the same without the missing option and without a list of identities.
        Options withoutMissing = c.options;
        withoutMissing.missing = false;
        EXPECT_EQ(GetKQDependencies(top, nullptr, &alone, withoutMissing), kNoErr);
        EXPECT_EQ(alone, objects);
    }
    EXPECT_EQ(GetKQDependencies(top, nullptr, nullptr, {}), kFailureErr);
    EXPECT_EQ(GetKQDependencies(nullptr, nullptr, nullptr, {}), kArgErr);
}

TEST_F(LinkedUnits, TiesInstancesToTheirOwner)
{
    Gexon* const owner = Unit("owner.kq");
    Gexon* const instance = Unit(ComputeInstanceIdentity(owner->m_identity, "part"));
    auto* const ref = new InstanceKQToOwnerKQRef(ComputeOwnerIdentity(instance->m_identity), ObjectOf(instance));
    ASSERT_EQ(LinkRef::CompleteCreation(ref, nullptr, true), kNoErr);
    EXPECT_EQ(instance->GetOwnerLink(), owner->m_linkObj);
    EXPECT_EQ(owner->m_instances.numPatchedInstanceKQs, 1);
    EXPECT_EQ(ObjectOf(instance)->GetOwningInstanceRef(), ref);

    // Renaming the owner must carry over to the instance, whose name begins with the owner's. The
    // link between them is kept.
    ChangeKQName(owner, Named("other.kq"), 0, 0);
    EXPECT_EQ(instance->m_identity.GetDelimitedName(), "other.kq:Instance:part");
    EXPECT_EQ(instance->GetOwnerLink(), owner->m_linkObj);

    // The instance outlives its owner, so disposal must clear the link instead of leaving it to a
    // deleted object.
    DisposeInstrument(owner, true);
    EXPECT_EQ(instance->GetOwnerLink(), nullptr);
}

namespace {

struct SavedPlace {
    uint32_t clone, node, callerClone;
    const char* caller;
};

// Builds the bytes that ReadNames takes: the tag, the number of places, then for each place four
// words, a length byte and the caller's name. Words have their highest byte first. A place with
// "b.kq" takes 16 + 1 + 4 = 21 bytes. One length byte limits a name to 255 characters.
std::string SavedNames(const char* tag, std::initializer_list<SavedPlace> places)
{
    std::string bytes = tag;
    const auto word = [&](uint32_t value) {
        for (int shift = 24; shift >= 0; shift -= 8)
            bytes += char(value >> shift);
    };
    word(places.size());
    for (const SavedPlace& place : places) {
        word(place.clone), word(place.node), word(place.callerClone), word(1);
        bytes += char(strlen(place.caller));
        bytes += place.caller;
    }
    return bytes;
}

MgErr ReadNames(const std::string& bytes, const LinkIdentity& unit, std::unique_ptr<KQNameMapList>* map)
{
    MemInputBuf buffer(bytes.data(), uint32_t(bytes.size()));
    JQDataReader reader(&buffer, 0x10008000, unit.GetContext(), GetNonSwappingEndianizer(), 0);
    return UnflattenNameMap(map, &reader, unit);
}

}  // namespace

TEST_F(LinkedUnits, ReadsAndMergesTheNumbersOfClones)
{
    Gexon* const unit = Unit("unit.kq");
    const std::string saved = SavedNames("CLNM", {{2, 9, 0, "b.kq"}, {1, 5, 0, "b.kq"}, {4, 5, 3, "a.kq"}});
    ASSERT_EQ(ReadNames(saved, unit->m_identity, &unit->m_nameMap), kNoErr);
    // The list comes back in another order than it was saved in: a.kq at node 5 has clone 4, then
    // b.kq has 1 at node 5 and 2 at node 9.
    std::vector<int32_t> numbers;
    for (const KQNameMap* place : *unit->m_nameMap)
        numbers.push_back(place->cloneNumber);
    EXPECT_EQ(numbers, (std::vector<int32_t>{4, 1, 2}));
    EXPECT_EQ(ReadNames(saved, unit->m_identity, &unit->m_nameMap), kArgErr) << "the unit already has names, so reading them must fail";

    std::unique_ptr<KQNameMapList> other;
    // The saved text has 4 + 4 + 3 * 21 = 71 bytes, so this cuts it after 0, 3 and so on up to 69
    // bytes. Each cut must fail and leave other null.
    for (size_t length = 0; length < saved.size(); length += 3)
        EXPECT_NE(ReadNames(saved.substr(0, length), unit->m_identity, &other), kNoErr) << length;
    EXPECT_EQ(other, nullptr);
    // A different tag isn't an error but gives an empty list.
    EXPECT_EQ(ReadNames(SavedNames("else", {}), unit->m_identity, &other), kNoErr);
    EXPECT_EQ(other->Count(), 0);

    // The host doesn't know the first place, and has another number for the second one.
    const auto merge = [&](std::initializer_list<SavedPlace> places) {
        std::unique_ptr<KQNameMapList> host;
        EXPECT_EQ(ReadNames(SavedNames("CLNM", places), unit->m_identity, &host), kNoErr);
        return MergeNameMapFromHost(std::move(host), unit);
    };
    // This reference is used again after merging, so a merge has to change the list in place and
    // not put another one into the unit.
    KQNameMapList& map = *unit->m_nameMap;
    // While the first place, a.kq, is patched, the merge refuses a host that doesn't list it and
    // one that gives it 5 instead of 4. A refusal leaves the 3 places there.
    map.At(0)->patched = true;
    EXPECT_EQ(merge({{7, 5, 0, "b.kq"}}), 42);
    EXPECT_EQ(merge({{5, 5, 3, "a.kq"}}), 42);
    EXPECT_EQ(map.Count(), 3);
    map.At(0)->patched = false;
    // Now the host's list wins: b.kq at node 5 goes from 1 to 7, c.kq is added, and the two places
    // the host doesn't list are dropped.
    EXPECT_EQ(merge({{7, 5, 0, "b.kq"}, {8, 1, 0, "c.kq"}}), kNoErr);
    ASSERT_EQ(map.Count(), 2);
    EXPECT_EQ(map.At(0)->cloneNumber, 7);
    EXPECT_EQ(map.At(1)->cloneNumber, 8);
}

TEST_F(LinkedUnits, MakesProxies)
{
    Gexon* const caller = NewKQCore(kPxCallerKQ, Named("caller"));
    ASSERT_TRUE(caller);
    EXPECT_TRUE(caller->m_persistFlags1 & kKQReentrant);
    EXPECT_TRUE(ObjectOf(caller) && IsValidKQ(caller));
    EXPECT_TRUE(NewKQCore(kPxCalleeKQ, Named("callee")));
    m_lines.Take();
    EXPECT_EQ(NewKQCore(kPxCalleeKQ, Named("callee")), nullptr) << "a second unit of the same name was made";
    EXPECT_EQ(NewKQCore(kStandardKQ, Named("unit")), nullptr);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDPrintf, "NewKQCore Failed"}, {kDWarn, "Incompatible kqType"}, {kDPrintf, "NewKQCore Failed"}}));
    EXPECT_TRUE(IsValidKQ(caller));

    EXPECT_FALSE(caller->m_persistFlags1 & kKQPreallocates);
    SetSetting("autoPreallocate", 1);
    EXPECT_TRUE(NewKQCore(kPxCallerKQ, Named("other"))->m_persistFlags1 & kKQPreallocates);
    SetSetting("autoPreallocate", 0);
}

TEST_F(LinkedUnits, FindsFreeNames)
{
    int32_t first = 0, second = 0;
    const std::string name = NewUntitledName(kStandardKQ, m_context, &first);
    EXPECT_EQ(name, "Untitled " + std::to_string(first));
    // Takes the next number, so the second search must step over it. If first is 1, this is
    // "Untitled 2" and the next name is "Untitled 3"; "Untitled 1" isn't offered again, though no
    // unit took it.
    Unit(("Untitled " + std::to_string(first + 1)).c_str());
    EXPECT_EQ(NewUntitledName(kPolyKQ, m_context, &second), "Untitled " + std::to_string(first + 2));
    EXPECT_EQ(NewUntitledName(kProbeKQ, m_context, &second, "probe"), "[" + std::to_string(second) + "] probe");
    EXPECT_LE(NewUntitledName(kProbeKQ, m_context, &second, std::string(400, 'x')).size(), 255u);
    m_lines.Take();
    NewUntitledName(KQTypes(40), m_context, &second);
    EXPECT_EQ(m_lines.Take().size(), 1u);

    Gexon* const made = Unit("form.kqt");
    Gexon* const opened = Unit("other.kqt");
    made->m_persistFlags2 |= kKQTemplate;
    opened->m_persistFlags2 |= kKQTemplate;
    // Only made is marked as new, so RenameTemplates gives it another name, takes its path away
    // and keeps the old path in a tag. opened keeps its name.
    made->m_flags4 |= kKQNewFromTemplate;
    RenameTemplates(m_context);
    EXPECT_TRUE(made->m_identity.HasEmptyPath());
    JqVariant* source = nullptr;
    ASSERT_TRUE(made->m_tagData);
    ASSERT_EQ(made->m_tagData->Get("SourceTemplateKQPath", nullptr, nullptr, &source), kNoErr);
    const PathRef form("/c/form.kqt", PathRef::kStringUnix);
    EXPECT_TRUE(FPathEqual(&form, *static_cast<Path*>(source->GetData())));
    JqVariantDestroy(source);
    EXPECT_EQ(made->m_tagData->Find("MarkerText"), 1);
    EXPECT_NE(made->m_identity.GetDelimitedName(), "form.kqt");
    EXPECT_FALSE(IsTemplate(made));
    EXPECT_EQ(opened->m_identity.GetDelimitedName(), "other.kqt");
}

TEST_F(LinkedUnits, MarksTrees)
{
    Gexon* const top = Unit("top.kq");
    Gexon* const middle = Unit("middle.kq");
    Gexon* const bottom = Unit("bottom.kq");
    Name(top, "middle.kq");
    Name(middle, "bottom.kq");
    Name(bottom, "top.kq");
    const AutoLinkObjFlags mark(1, AutoLinkObjFlags::kTransient);
    // The references form a circle, so 3 means that each unit, top included, was counted once.
    EXPECT_EQ(MarkTreeMembers(top, {.bits = mark.Mask()}), 3);
    EXPECT_TRUE(bottom->m_linkObj->HasFlags(mark.Mask()));
    // The filter turns top away, yet middle behind it is counted. So it decides what counts and
    // not how far the walk goes.
    EXPECT_EQ(MarkTreeMembers(top, {.filter = [](LinkObj* object) { return object->Identity().FileName() == "middle.kq"; }}), 1);

    Unit("alone.kq")->m_persistFlags2 |= kKQVisible;
    EXPECT_EQ(top->InsertCallee(middle, kListEnd) | middle->InsertCaller(top, kListEnd), kNoErr);
    bottom->m_persistFlags2 |= kKQVisible;
    // bottom gets only itself as a caller here. The reference that middle makes to it in the
    // linker doesn't count for visibility.
    EXPECT_EQ(bottom->InsertCaller(bottom, kListEnd) | bottom->InsertCallee(bottom, kListEnd), kNoErr);
    UpdateVisibleKQFlag();
    EXPECT_TRUE(middle->m_persistFlags2 & kKQVisible);
    EXPECT_FALSE(bottom->m_persistFlags2 & kKQVisible) << "a unit that only calls itself still counts as visible";
}

TEST_F(LinkedUnits, LetsCallersGiveUpOnAPoolThatCannotGrow)
{
    Gexon* const unit = Unit("values.kq", kGlobalKQ);  // the unit can't be cloned
    ClonePool pool(unit);
    EXPECT_EQ(pool.Expand(ClonePool::kFirstClones), kMemErr);
    EXPECT_EQ(pool.GetElt(), nullptr);
    EXPECT_EQ(pool.GetElt(), nullptr);
    pool.DisposePooledClones();
}

TEST_F(LinkedUnits, ClosesUnitsThatSomebodyHoldsWithTheirClones)
{
    Gexon* const unit = Unit("unit.kq");
    Gexon* const clone = unit->CreateClone(Named("unit.kq:1"), 1);
    ASSERT_TRUE(clone);
    unit->SetPurgeability(false);
    RemoveKQFromTestSet(unit);  // puts the unit before its clone, as for units with fewer calls
    AddKQToTestSet(unit);
    ASSERT_EQ(m_context->LastKQ(), clone);
    EXPECT_EQ(CleanUpTestSet(0, 0, m_context, false), kNoErr);
    EXPECT_TRUE(m_context->NoKQsLoaded());
}

TEST_F(LinkedUnits, StayWhileTheirClassNeedsThemUntilTheEngineEnds)
{
    struct Classes : IUDClass {
        bool ShouldDodgeRemoval(Gexon*) override { return true; }
    };
    struct Exiting : TestMain {
        bool IsAppExiting() override { return true; }
    };
    const Provided<IUDClass, Classes> classes;
    Gexon* const data = Unit("data.ctl", kControlKQ);
    EXPECT_TRUE(ObjectOf(data)->ShouldDodgeRemoval());
    {
        const Provided<IJQMain, Exiting> main;
        EXPECT_FALSE(ObjectOf(data)->ShouldDodgeRemoval());
    }
    Component<IJQMain>::Provide(&m_main);
    // A null context covers the open one too: it's marked as closing, and the unit goes although
    // Classes still wants to keep it.
    EXPECT_EQ(CleanUpTestSet(0, 0, nullptr, false), kNoErr);
    EXPECT_TRUE(m_context->StateFlags() & kContextCloseBegun);
    EXPECT_TRUE(m_context->NoKQsLoaded());
}

TEST_F(LinkedUnits, KeepsWhatItsLibraryCheckFoundWhileNobodyCanTell)
{
    Gexon* const unit = Unit("unit.kq");
    unit->m_persistFlags1 |= kKQBadLibrary;
    {
        KQBadLibraryCheckDeferral deferral(unit);
        // While the deferral lives, the check can't give a verdict, so the bad mark stays. The
        // check at its end clears it.
        EXPECT_EQ(SetOrClearBadKQLibrary(unit, true, nullptr, nullptr), 0);
        EXPECT_TRUE(unit->m_persistFlags1 & kKQBadLibrary);
    }
    EXPECT_FALSE(unit->m_persistFlags1 & kKQBadLibrary) << "the library must be checked again when the deferral ends";
}

TEST_F(LinkedUnits, TellsUnitsInsideDifferentFilesApart)
{
    const auto part = [&](const char* owner) {
        QualifiedName name;
        EXPECT_EQ(ComputeInstanceName(QualifiedName(owner), "part", &name), kNoErr);
        return LinkIdentity::LinkIdentityOrEmptyPath(name, m_context, nullptr);
    };
    const KQLinkObj* const object = ObjectOf(Unit(part("owner.kq")));
    // Case makes no difference in the owner's name, but the owner must match. Comparing the last
    // part alone would take these for the same unit, as each ends in "part".
    EXPECT_TRUE(object->IsMyIdentity(part("OWNER.kq"), 0));
    EXPECT_FALSE(object->IsMyIdentity(part("other.kq"), 0));
    EXPECT_FALSE(object->IsMyIdentity(LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("part"), m_context, nullptr), 0));
}

TEST_F(LinkedUnits, GrowsNoPoolForCallsThatAreTooDeep)
{
    Gexon* const unit = Unit("values.kq", kGlobalKQ);  // the unit can't be cloned: any attempt is reported
    ClonePool pool(unit);
    std::vector<DSHeader> spaces(15003);
    std::vector<QElement> calls(spaces.size());
    for (size_t i = 0; i < spaces.size(); i++) {
        // Builds a chain in which each call leads through its data space to the next, from
        // calls[0] to calls[15002], whose caller is null. The vectors get their full size first,
        // because the links point into them.
        calls[i].dataSpace = &spaces[i];
        spaces[i].entry.caller = i + 1 < spaces.size() ? &calls[i + 1] : nullptr;
    }
    EContext runner;
    // The pool finds the running call through the thread's user data. runner is local, so it's
    // taken out again before the test ends.
    ThThreadSetUserData(ThThreadGetCurrent(), &runner, kEContextTag);
    m_lines.Take();
    CountUnits(15000);  // each of these units would have a clone
    runner.running = &calls[0];  // 15002 callers in all
    EXPECT_EQ(pool.GetElt(), nullptr);
    EXPECT_EQ(m_lines.Take().size(), 0u);
    // One caller fewer, 15001, is within the limit, so the pool tries to clone and the failure is
    // logged. Both calls return null; only the log tells them apart.
    runner.running = &calls[1];
    EXPECT_EQ(pool.GetElt(), nullptr);
    EXPECT_GT(m_lines.Take().size(), 0u);
    CountUnits(-15000);
    ThThreadSetUserData(ThThreadGetCurrent(), nullptr, 0);
    pool.DisposePooledClones();
}
