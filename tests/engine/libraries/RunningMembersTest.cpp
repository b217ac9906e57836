// Programs run and wait inside of a library's member. Meanwhile users open, stop and close units, a host closes them, too, and the units' files
// and their library's file change, all in random order. Sometimes memory or the disk fails. A model says which units are in memory, which of
// them run, and what each run returns.
#include "components/IAppServerExec.h"
#include "context/ContextIterators.h"
#include "engine/support/Gate.h"
#include "engine/support/RunningEngine.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkTable.h"
#include "server/refs/KQRef.h"
#include "support/ClassFiles.h"
#include "support/Disturbance.h"
#include "units/RenameUnit.h"
#include <deque>
#include <map>
#include <memory>
#include <set>

namespace {

constexpr char kMember[] = "holds.kq", kNeighbour[] = "gantry.kq";

struct RunningUnit {
    std::string file, source;
    std::shared_ptr<RunningUnit> callee;        // null: it calls none
    std::vector<uint32_t> refs;
    bool isRunning = false;
    std::map<std::string, int32_t> runs;  // of each instance, by the caller's file
    Gate* gate = nullptr;

    bool IsReentrant() const { return source == "hoists"; }
    int32_t CountsFrom() const { return source == "holds" ? 1000 : source == "lifts" ? 2000 : 3000; }
    std::string Name() const { return file == kMember || file == kNeighbour ? "Crane.jqlib:" + file : file; }
};
using RunningUnitPtr = std::shared_ptr<RunningUnit>;

class RunningMembers : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        SetMeaningsOfClassFiles();
    }

    // -- Files

    static std::string OnDisk(const std::string& file) { return std::string(RootFolder()) + "/c/" + file; }
    void Put(const std::string& file, const std::string& source)
    {
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + source + ".kq", OnDisk(file), std::filesystem::copy_options::overwrite_existing);
        m_disk[file] = source;
    }
    void PutLibrary(bool isPrivate)
    {
        const auto item = [](const std::string& name, int32_t scope) {
            return ClassFile::Item(name, "KQ", ClassFile::Property("FQ.LibItem.Scope", "Int", std::to_string(scope)), "../" + name);
        };
        std::ofstream(OnDisk("Crane.jqlib")) << "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'>" << item(kMember, isPrivate ? 2 : 1)
                                             << item(kNeighbour, 1) << "</Library>";
        m_isPrivateOnDisk = isPrivate;
    }
    void Begin()
    {
        Put(kMember, "holds");
        Put(kNeighbour, "gantry");
        Put("crane.kq", "crane");
        Put("crane2.kq", "crane");
        PutLibrary(false);
    }
    void Replace(Sequence& sequence)
    {
        static const char* const kSources[] = {"holds", "lifts", "hoists"};
        if (sequence.OneIn(3)) {
            PutLibrary(sequence.OneIn(3));
            return sequence.Note(std::string("the library's member becomes ") + (m_isPrivateOnDisk ? "private" : "public"));
        }
        const std::string source = sequence.OneOf(kSources);
        sequence.Note(kMember + (" becomes " + source));
        std::filesystem::remove(OnDisk(kMember));
        Put(kMember, source);
    }

    // -- The model's memory

    RunningUnitPtr Load(const std::string& file)
    {
        if (const auto found = m_memory.find(file); found != m_memory.end())
            return found->second;
        const auto unit = std::make_shared<RunningUnit>();
        unit->file = file;
        unit->source = m_disk[file];
        if (!IsLibraryThere())
            m_isPrivate = m_isPrivateOnDisk;
        m_memory[file] = unit;
        if (file != kMember)
            unit->callee = Load(kMember);
        return unit;
    }
    bool IsLibraryThere() const { return m_memory.contains(kMember) || m_memory.contains(kNeighbour); }
    bool HasCallers(const RunningUnit& unit) const
    {
        return std::ranges::any_of(m_memory, [&](const auto& other) { return other.second->callee.get() == &unit; });
    }
    bool IsNeeded(const RunningUnit& unit) const { return !unit.refs.empty() || unit.isRunning || HasCallers(unit); }
    void DropUnused()
    {
        while (std::erase_if(m_memory, [this](const auto& entry) { return !IsNeeded(*entry.second); })) {
        }
        if (const auto member = m_memory.find(kMember); member != m_memory.end())
            std::erase_if(member->second->runs, [this](const auto& instance) { return !instance.first.empty() && !m_memory.contains(instance.first); });
    }
    bool IsGood(const RunningUnit& unit) const { return !unit.callee || !m_isPrivate || unit.file == kNeighbour; }
    std::vector<RunningUnitPtr> Running() const
    {
        std::vector<RunningUnitPtr> running;
        for (const auto& [file, unit] : m_memory)
            if (unit->isRunning)
                running.push_back(unit);
        return running;
    }
    // A member that isn't reentrant runs either by itself or for its callers.
    bool MayRun(const RunningUnit& unit) const
    {
        if (!IsGood(unit) || unit.isRunning)
            return false;
        const RunningUnit& member = *m_memory.at(kMember);
        if (member.IsReentrant())
            return true;
        return std::ranges::none_of(Running(), [&](const RunningUnitPtr& other) { return &unit == &member || other.get() == &member; });
    }

    // -- What users do

    static std::string AnyFile(Sequence& sequence)
    {
        static const char* const kFiles[] = {kMember, kNeighbour, "crane.kq", "crane2.kq"};
        return sequence.OneOf(kFiles);
    }
    RunningUnitPtr AnyUnit(Sequence& sequence) const
    {
        return m_memory.empty() ? nullptr : std::next(m_memory.begin(), sequence.Below(uint32_t(m_memory.size())))->second;
    }
    static Gexon* Find(const RunningUnit& unit)
    {
        QualifiedName name;
        EXPECT_EQ(name.FromString(unit.Name()), kNoErr);
        return FindKQByIdentity(LinkIdentity(name, GetMyComputerJQContext(), nullptr));
    }

    static MgErr OpenPath(const PathRef& path, uint32_t* ref)
    {
        return KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, ref);
    }
    uint32_t OpenFile(const std::string& file)
    {
        uint32_t ref = 0;
        EXPECT_EQ(OpenPath(PathRef("/c/" + file, PathRef::kStringUnix), &ref), kNoErr) << Lines();
        return ref;
    }
    void Open(Sequence& sequence)
    {
        const std::string file = AnyFile(sequence);
        sequence.Note("open " + file);
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        const auto [err, wasDisturbed] = CallDisturbed(sequence, [&] { return OpenPath(path, &ref); });
        EXPECT_TRUE(!err || wasDisturbed) << err << Lines();
        if (!err && wasDisturbed && IsMemberBad())
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        else if (!err)
            Load(file)->refs.push_back(ref);
    }
    // Callers of a unit that couldn't be read can be opened, but don't run.
    static bool IsMemberBad()
    {
        RunningUnit itself;
        itself.file = kMember;
        const Gexon* const member = Find(itself);
        return !member || member->m_execution.GetKQExecState() == kKQBad;
    }
    void Close(Sequence& sequence, const RunningUnitPtr& unit)
    {
        if (unit->refs.empty())
            return;
        sequence.Note("close " + unit->file);
        EXPECT_EQ(CallDisturbed(sequence, [&] { return KQRefRelease(unit->refs.back()); }).err, kNoErr);
        unit->refs.pop_back();
    }
    void Run(Sequence& sequence, const RunningUnitPtr& unit)
    {
        Gexon* const target = Find(*unit);
        const bool mayRun = MayRun(*unit);
        sequence.Note("run " + unit->file + (mayRun ? "" : ", which must fail"));
        if (!unit->isRunning) {
            unit->gate = &m_gates.emplace_back();
            Set(target, kGate, unit->gate);
        }
        const auto [err, wasDisturbed] = CallDisturbed(sequence, [=] { return ContextRunKQ(target, 0, false, 0); });
        EXPECT_TRUE(err ? !mayRun || wasDisturbed : mayRun) << err << Lines();
        unit->isRunning |= !err;
    }
    void AwaitEnd(RunningUnit& unit)
    {
        RunUntil([&] { return !Find(unit) || !IsActive(Find(unit)); });
        unit.isRunning = false;
    }
    // Lets a unit go on that waits at its gate.
    void LetGo(Sequence& sequence, RunningUnit& unit)
    {
        if (!unit.gate->isReached)
            return;
        sequence.Note("let " + unit.file + " go on");
        unit.gate->isOpen = 1;
        const RunningUnitPtr member = m_memory.at(kMember);
        AwaitEnd(unit);
        const int32_t runs = ++member->runs[member->IsReentrant() && unit.file != kMember ? unit.file : ""];
        if (!unit.refs.empty()) {  // otherwise the unit may have been removed
            EXPECT_EQ(Get(Find(unit), kTurns), member->CountsFrom() + runs);
        }
    }
    void Stop(Sequence& sequence, RunningUnit& unit)
    {
        sequence.Note("stop " + unit.file);
        Gexon* const target = Find(unit);
        EXPECT_EQ(CallDisturbed(sequence, [=] { return ContextDoResetKQ(target); }).err, kNoErr);
        AwaitEnd(unit);
    }
    // Closes a unit, as a development host does that replaces it. Callers of the unit still need it.
    void TakeAway(Sequence& sequence, RunningUnit& unit)
    {
        sequence.Note("a host closes " + unit.file);
        RunIdleStep(true);  // events that were posted earlier are handled before a host's commands
        Gexon* const target = Find(unit);
        Component<IAppServerExec>::Get().DisposeKQRefList(target);
        (void)target->MarkAndPurge(0, 1);
        for (const uint32_t ref : std::exchange(unit.refs, {}))
            EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr);
        unit.isRunning = unit.isRunning && HasCallers(unit);
        EXPECT_TRUE(unit.isRunning || !unit.gate || !unit.gate->isReached) << "the unit has ended, but what it called still runs";
    }
    void Rename(Sequence& sequence, const RunningUnitPtr& unit)
    {
        static const char* const kNames[] = {"crane.kq", "crane2.kq", "crane3.kq"};
        const std::string name = sequence.OneOf(kNames);
        if (unit->refs.empty() || unit->Name() != unit->file || m_memory.contains(name))  // a library lists its members by name
            return;
        sequence.Note("rename " + unit->file + " to " + name);
        const PathRef path("/c/" + name, PathRef::kStringUnix);
        ChangeKQNameWrapper(unit->refs.back(), name, &path);
        m_memory.erase(unit->file);
        m_memory[name] = unit;
        if (auto instance = unit->callee->runs.extract(unit->file)) {
            instance.key() = name;
            unit->callee->runs.insert(std::move(instance));
        }
        unit->file = name;
    }
    void CloseLibrary(Sequence& sequence)
    {
        LinkObj* const library = LinkObjFindByName(LinkIdentity(QualifiedName("Crane.jqlib"), GetMyComputerJQContext(), nullptr), JQLibrary::kType);
        if (!library)
            return;
        sequence.Note("a host closes the library");
        (void)library->MarkAndPurge(0, 1);
    }
    void Step(Sequence& sequence)
    {
        const RunningUnitPtr unit = AnyUnit(sequence);
        switch (sequence.Below(unit ? 13 : 2)) {
        case 0: return Replace(sequence);
        case 1:
        case 2: return Open(sequence);
        case 3:
        case 4: return Close(sequence, unit);
        case 5: return sequence.OneIn(2) ? TakeAway(sequence, *unit) : CloseLibrary(sequence);
        case 6: return unit->isRunning ? Stop(sequence, *unit) : void();
        case 7:
        case 8: return unit->isRunning ? LetGo(sequence, *unit) : void();
        case 9: return Rename(sequence, unit);
        default: return Run(sequence, unit);
        }
    }

    // -- What users see

    using View = std::map<std::string, std::string>;
    static View Seen()
    {
        View units;
        for (TestSetIterator all(GetMyComputerJQContext()); all; ++all)
            if (!(*all)->IsClone())
                units[(*all)->m_identity.GetDelimitedName()] = IsActive(*all) ? "runs" : "idle";
        return units;
    }
    View Expected() const
    {
        View units;
        for (const auto& [file, unit] : m_memory)
            units[unit->Name()] = unit->isRunning ? "runs" : "idle";
        return units;
    }
    // Only one of the running units can be in the member at a time, or all of them if each has an instance of it.
    bool AllHaveArrived() const
    {
        const std::vector<RunningUnitPtr> running = Running();
        const auto arrived = std::ranges::count_if(running, [](const RunningUnitPtr& unit) { return unit->gate->isReached; });
        return running.empty() || arrived == (m_memory.at(kMember)->IsReentrant() ? std::ptrdiff_t(running.size()) : 1);
    }
    void Check()
    {
        DropUnused();
        RunForAWhileUntil([this] { return Seen() == Expected() && AllHaveArrived(); });
        EXPECT_EQ(Seen(), Expected()) << Lines();
        EXPECT_TRUE(AllHaveArrived()) << Lines();
        m_lines.Take();
    }

    enum Terminal { kGate, kTurns };
    std::deque<Gate> m_gates;  // none is used twice, because a unit may still wait there
    std::map<std::string, std::string> m_disk;
    bool m_isPrivateOnDisk = false, m_isPrivate = false;
    std::map<std::string, RunningUnitPtr> m_memory;
};

// A program does this when it starts another one and doesn't wait for its end.
TEST_F(RunningMembers, RunOnWithoutTheReferenceThatStartedThemAndGoThen)
{
    Begin();
    for (int32_t round = 0; round < 10; round++) {
        Gate gate;
        const uint32_t ref = OpenFile("crane.kq");
        Set(TargetKQ(ref), kGate, &gate);
        ASSERT_EQ(ContextRunKQ(TargetKQ(ref), 0, false, 0), kNoErr) << Lines();
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([&] { return gate.isReached || Seen().empty(); });
        EXPECT_EQ(Seen()["crane.kq"], "runs");
        gate.isOpen = 1;
        RunUntil([] { return Seen().empty(); });
    }
}

TEST_F(RunningMembers, GoWhenTheirLastCallerIsTakenAwayMeanwhile)
{
    Begin();
    Gate gate;
    const uint32_t ref = OpenFile("crane.kq");
    Set(TargetKQ(ref), kGate, &gate);
    ASSERT_EQ(ContextRunKQ(TargetKQ(ref), 0, false, 0), kNoErr) << Lines();
    RunUntil([&] { return gate.isReached; });
    Component<IAppServerExec>::Get().DisposeKQRefList(TargetKQ(ref));
    (void)RunningEngine::Find("/c/crane.kq")->MarkAndPurge(0, 1);
    RunUntil([] { return Seen().empty(); });
    EXPECT_FALSE(gate.isReached);
}

// The member was loaded for its caller. A person runs it by itself, and the caller is removed meanwhile.
TEST_F(RunningMembers, GoWhenTheirOwnRunHasOutlastedTheirCallers)
{
    Begin();
    Gate gate;
    const uint32_t caller = OpenFile("crane.kq"), ref = OpenFile(kMember);
    Set(TargetKQ(ref), kGate, &gate);
    ASSERT_EQ(ContextRunKQ(TargetKQ(ref), 0, false, 0), kNoErr) << Lines();
    EXPECT_EQ(KQRefRelease(ref) | KQRefRelease(caller), kNoErr);
    RunUntil([&] { return gate.isReached && Seen().size() == 1; });
    gate.isOpen = 1;
    RunUntil([] { return Seen().empty(); });
}

// A unit that calls itself is in use by itself, but by no other unit.
TEST_F(RunningMembers, GoBehindTheirRunAlsoIfTheyCallThemselves)
{
    Begin();
    Place("coils.kq");
    enum { kDepth = 1 };
    Gate gate;
    const uint32_t ref = OpenFile("coils.kq");
    Set(TargetKQ(ref), kGate, &gate);
    Set(TargetKQ(ref), kDepth, 1);
    ASSERT_EQ(ContextRunKQ(TargetKQ(ref), 0, false, 0), kNoErr) << Lines();
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([&] { return gate.isReached; });
    EXPECT_EQ(Seen()["coils.kq"], "runs");
    gate.isOpen = 1;
    RunUntil([] { return Seen().empty(); });
}

// The system's character set can't represent either folder's name.
TEST_F(RunningMembers, RunWhateverScriptTheirFoldersAreNamedIn)
{
    Begin();
    const auto folder = [](const char* name, const char* member) {
        return ClassFile::Item(name, "Folder", ClassFile::Item(member, "KQ", "", std::string("../") + member));
    };
    std::ofstream(OnDisk("Crane.jqlib")) << "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'>"
                                         << folder("\u8BFB\u53D6", kMember) << folder("\u5199\u5165", kNeighbour) << "</Library>";
    Gate gate;
    gate.isOpen = 1;
    const uint32_t ref = OpenFile("crane.kq");
    Set(TargetKQ(ref), kGate, &gate);
    ASSERT_EQ(ContextRunKQ(TargetKQ(ref), 0, false, 0), kNoErr) << Lines();
    RunUntil([&] { return !IsActive(TargetKQ(ref)); });
    EXPECT_EQ(Get(TargetKQ(ref), kTurns), 1001);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

TEST_F(RunningMembers, GoOnWhateverOthersDo)
{
    RunSequences(3, [this](Sequence& sequence) {
        Begin();
        for (int32_t i = 0; i < 80 && !HasFailure(); i++) {
            Step(sequence);
            Check();
        }
        for (const RunningUnitPtr& unit : Running())
            Stop(sequence, *unit);
        for (const auto& [file, unit] : m_memory)
            while (!unit->refs.empty())
                Close(sequence, unit);
        Check();
    });
}

}  // namespace
