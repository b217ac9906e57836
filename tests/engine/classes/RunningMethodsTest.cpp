// Programs run and wait inside of a method. Meanwhile classes are loaded that override it, values are dropped, and a host closes programs and
// classes, all in random order. Sometimes memory or the disk fails. A model says which programs run, and whose method each of them calls.
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "components/IAppServerExec.h"
#include "engine/support/Gate.h"
#include "engine/support/Pumps.h"
#include "engine/support/RunningEngine.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkTable.h"
#include "server/refs/ClassByPath.h"
#include "server/refs/KQRef.h"
#include "support/Disturbance.h"
#include "support/Each.h"
#include "units/KQReservation.h"
#include <deque>
#include <map>

namespace {

// What the model knows of one program. An entry lives as long as the program has a ref or still
// runs, and Check() erases it afterwards. The refs count how often the file was opened, since a
// second open adds a ref to the same unit. The field hasWhisk tells which class of value the
// program was last given, and is meaningful between runs too.
struct Program {
    std::vector<uint32_t> refs;
    bool hasWhisk = false, isRunning = false;
    Gate* gate = nullptr;
};

// Step() picks one random action, which changes the engine and the model alike, and Check() then
// lets the engine run until both agree. An action that fails must leave the model as it was, and
// an error is accepted only if the call was disturbed or had to fail anyway. The tests with a
// fixed course use the same files and helpers but leave the model empty.
class RunningMethods : public RunningEngine {
protected:
    static constexpr const char *kMixer = "Mixer.jqclass", *kWhisk = "Whisk.jqclass";
    // Positions of the programs' terminals, also used as indices into the data block, so their
    // order must match that of the unit files. The method's own gate is set through kGate as well.
    enum Terminal { kValue, kGate, kTurns };

    void SetUp() override
    {
        RunningEngine::SetUp();
        SetMeaningsOfClassFiles();
        const std::filesystem::path folder = std::filesystem::path(RootFolder()) / "c";
        std::filesystem::create_directories(folder / "whisk");
        // The override has to have the file name of the method that it replaces, so beats.kq
        // becomes blends.kq in a folder of its own. The program mixes.kq is copied three times
        // because a unit that runs can't be started again, while three units can call the same
        // method together.
        for (const auto& [source, file] : {std::pair("blends", "blends.kq"), {"beats", "whisk/blends.kq"}, {"sum", "sum.kq"},
                                           {"limits", "limits.kq"}, {"mixes", "mixes.kq"}, {"mixes", "mixes2.kq"}, {"mixes", "mixes3.kq"}})
            std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + source + ".kq", folder / file, std::filesystem::copy_options::overwrite_existing);
        ClassFile mixer(kMixer, ClassData("speed"));
        mixer.members = {{"blends.kq", true, 1, FactsOfMethod(kMixer)}};
        mixer.Write();
        PutWhisk(true);
        m_objects = WatchLinkObjs(kLinkBaseType).size();
    }
    // Writes the child class with or without a method of its own. The file and m_overrides change
    // together, since the model derives from m_overrides which method a whisk leads to. Call it
    // only while no class is loaded, or the model would describe a file that the engine hasn't
    // read.
    void PutWhisk(bool overrides)
    {
        ClassFile whisk(kWhisk, ClassData("wires"));
        whisk.parent = kMixer;
        if (overrides)
            whisk.members = {{"blends.kq", true, 1, FactsOfMethod(kWhisk), "whisk/"}};
        whisk.Write();
        m_overrides = overrides;
    }

    // Returns null once the unit has left memory, so a pointer from here must be looked up again
    // after the engine has run, unless a ref or a run keeps the unit there.
    static Gexon* Find(const std::string& file) { return RunningEngine::Find(("/c/" + file).c_str()); }
    bool IsEmpty() const { return m_values.empty() && m_programs.empty(); }

    // A parent's method may still hold the last value that it was called with, and so keep the classes in memory.
    void CloseClasses()
    {
        // The child is closed before the parent that it inherits from. A class that isn't loaded
        // is skipped, and what the purge returns doesn't matter, because the wait below decides
        // when everything has left.
        for (const char* const name : {kWhisk, kMixer})
            if (LinkObj* const cls = LinkObjFindByName(LinkIdentity(QualifiedName(name), GetMyComputerJQContext(), nullptr), JQLibrary::kType))
                (void)cls->MarkAndPurge(0, 1);
        RunUntil([this] { return WatchLinkObjs(kLinkBaseType).size() == m_objects; });
    }

    // -- What users do

    void Replace(Sequence& sequence)
    {
        // Programs count as well as values: a unit that calls the method keeps the classes loaded,
        // and new files would then go unnoticed. It also means that m_overrides holds for all
        // programs in the model at once.
        if (!IsEmpty())
            return;  // values keep their class
        CloseClasses();
        PutWhisk(sequence.Below(3));
        sequence.Note(m_overrides ? "the whisk has a method of its own" : "the whisk inherits the mixer's method");
    }
    void TakeValue(Sequence& sequence)
    {
        // Every number but 0 becomes true, so of the three possible results two take a whisk and
        // one takes a mixer.
        const bool isWhisk = sequence.Below(3);
        const PathRef path(std::string("/c/") + (isWhisk ? kWhisk : kMixer), PathRef::kStringUnix);
        sequence.Note(isWhisk ? "take a whisk" : "take a mixer");
        UDClassInstPtr value;
        const auto [err, wasDisturbed] = CallDisturbed(
            sequence, [&] { return JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &value); });
        EXPECT_TRUE(!err || wasDisturbed) << err << Lines();
        // A failed call may have left something in the value, so it is deflated here and never
        // enters the model. A value that was taken stays in m_values until DropValue() deflates
        // it.
        if (err)
            value.Deflate(true);
        else
            m_values.emplace_back(value, isWhisk);
    }
    void DropValue(Sequence& sequence)
    {
        if (m_values.empty())
            return;
        // The chosen value is moved to the end, where it can be removed without shifting the
        // others. Of values A, B and C, choosing A leaves C and B.
        std::swap(m_values[sequence.Below(uint32_t(m_values.size()))], m_values.back());
        sequence.Note(m_values.back().second ? "drop a whisk" : "drop a mixer");
        (void)CallDisturbed(sequence, [this] { return m_values.back().first.Deflate(true), kNoErr; });
        m_values.pop_back();
    }
    void Open(Sequence& sequence, const std::string& file)
    {
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        sequence.Note("open " + file);
        const auto [err, wasDisturbed] = CallDisturbed(
            sequence, [&] { return KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref); });
        EXPECT_TRUE(!err || wasDisturbed) << err << Lines();
        // A disturbed open can succeed and still yield a unit that can't run. Such a ref is given
        // back at once and the model doesn't learn of it, or Run() would later expect the unit to
        // start.
        if (!err && wasDisturbed && Find(file)->m_execution.GetKQExecState() == kKQBad)
            EXPECT_EQ(KQRefRelease(ref), kNoErr);  // its class couldn't be read
        else if (!err)
            m_programs[file].refs.push_back(ref);
    }
    void Close(Sequence& sequence, const std::string& file)
    {
        // Giving back the last ref doesn't end a program that runs. Its entry stays in the model,
        // and the unit must stay in memory until the run is over. The release must succeed even
        // when it is disturbed.
        Program& program = m_programs[file];
        if (program.refs.empty())
            return;
        sequence.Note("close " + file);
        EXPECT_EQ(CallDisturbed(sequence, [&] { return KQRefRelease(program.refs.back()); }).err, kNoErr);
        program.refs.pop_back();
    }
    void Run(Sequence& sequence, const std::string& file)
    {
        Program& program = m_programs[file];
        Gexon* const target = Find(file);
        // A program that already runs keeps its gate and value, since it may be waiting at that
        // gate right now. The second start is tried all the same and must fail.
        if (!program.isRunning) {
            program.gate = &m_gates.emplace_back();
            Set(target, kGate, program.gate);
            // Without any value the terminal keeps what it held before, and so hasWhisk keeps its
            // answer too. A program that was last run with a whisk still calls the whisk's method
            // after all values were dropped, and a newly opened one starts with a mixer.
            if (!m_values.empty()) {
                const auto& [value, isWhisk] = m_values[sequence.Below(uint32_t(m_values.size()))];
                Set(target, kValue, value);
                program.hasWhisk = isWhisk;
            }
        }
        sequence.Note("run " + file + (program.isRunning ? ", which must fail" : program.hasWhisk ? " with a whisk" : " with a mixer"));
        const auto [err, wasDisturbed] = CallDisturbed(sequence, [=] { return ContextRunKQ(target, 0, false, 0); });
        // An error is right if the program already ran or the call was disturbed. Success is right
        // only if it didn't run yet.
        EXPECT_TRUE(err ? program.isRunning || wasDisturbed : !program.isRunning) << err << Lines();
        // A refused second start must not clear the flag, as the first run goes on.
        program.isRunning |= !err;
    }
    void AwaitEnd(const std::string& file)
    {
        // The unit is looked up anew each time, because a program without refs may leave memory as
        // soon as its run ends.
        RunUntil([&] { return !Find(file) || !IsActive(Find(file)); });
        m_programs[file].isRunning = false;
    }
    void LetGo(Sequence& sequence, const std::string& file)
    {
        Program& program = m_programs[file];
        // A program that still waits for its turn hasn't reached its gate. Only one that is inside
        // of the method can be let go, and its end then makes room for the next.
        if (!program.isRunning || !program.gate->isReached)
            return;
        sequence.Note("let " + file + " go on");
        program.gate->isOpen = 1;
        AwaitEnd(file);
        if (!program.refs.empty()) {  // otherwise the program may have been removed
            // The thousands of the result tell whose method ran: 2 for the whisk's own, 1 for the
            // mixer's. A result of 2005 gives 2, which is right only for a program with a whisk
            // while the whisk overrides the method.
            EXPECT_EQ(Get(Find(file), kTurns) / 1000, program.hasWhisk && m_overrides ? 2 : 1) << Lines();
        }
    }
    void Stop(Sequence& sequence, const std::string& file)
    {
        if (!m_programs[file].isRunning)
            return;
        sequence.Note("stop " + file);
        Gexon* const target = Find(file);
        // The program may be inside of the method or still waiting to enter it. Its gate stays
        // closed, so the reset alone has to end the run, and has to free the method for others.
        EXPECT_EQ(CallDisturbed(sequence, [=] { return ContextDoResetKQ(target); }).err, kNoErr);
        AwaitEnd(file);
    }
    void TakeAway(Sequence& sequence, const std::string& file)
    {
        Program& program = m_programs[file];
        sequence.Note("a host closes " + file);
        RunIdleStep(true);  // events that were posted earlier are handled before a host's commands
        Component<IAppServerExec>::Get().DisposeKQRefList(Find(file));
        (void)Find(file)->MarkAndPurge(0, 1);
        // The refs were disposed of together with the unit, so each of them must be refused now.
        // The exchange empties the list, and with isRunning cleared below, Check() removes the
        // entry.
        for (const uint32_t ref : std::exchange(program.refs, {}))
            EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr);
        program.isRunning = false;
    }
    // The model isn't changed here: values and running programs must go on as if the host had done
    // nothing, which the next Check() confirms.
    void CloseClass(Sequence& sequence)
    {
        const char* const name = sequence.OneIn(2) ? kMixer : kWhisk;
        LinkObj* const cls = LinkObjFindByName(LinkIdentity(QualifiedName(name), GetMyComputerJQContext(), nullptr), JQLibrary::kType);
        if (!cls)
            return;
        sequence.Note(std::string("a host closes ") + name);
        (void)cls->MarkAndPurge(0, 1);
    }
    void Step(Sequence& sequence)
    {
        static const char* const kFiles[] = {"mixes.kq", "mixes2.kq", "mixes3.kq"};
        const std::string file = sequence.OneOf(kFiles);
        // Numbers below 5 act on values and classes, with dropping twice as likely as taking. The
        // others act on the chosen file. If it isn't open, 5 to 7 open it and 8 to 13 do nothing.
        // If it is, 11 to 13 run it, so that several programs often run together.
        const uint32_t what = sequence.Below(14);
        if (what < 5) {
            switch (what) {
            case 0: return Replace(sequence);
            case 1: return TakeValue(sequence);
            case 2: return CloseClass(sequence);
            default: return DropValue(sequence);
            }
        }
        if (!m_programs.contains(file))
            return what < 8 ? Open(sequence, file) : void();
        switch (what) {
        case 5: return sequence.OneIn(3) ? TakeAway(sequence, file) : Open(sequence, file);
        case 6: return Stop(sequence, file);
        case 7:
        case 8: return Close(sequence, file);
        case 9:
        case 10: return LetGo(sequence, file);
        default: return Run(sequence, file);
        }
    }

    // -- What users see

    std::map<std::string, bool> Seen() const
    {
        // A file has an entry only while its unit is in memory. Comparing this map with Expected()
        // therefore checks two things: which units are loaded, and which of them run.
        std::map<std::string, bool> running;
        for (const char* const file : {"mixes.kq", "mixes2.kq", "mixes3.kq"})
            if (const Gexon* const unit = Find(file))
                running[file] = IsActive(unit);
        return running;
    }
    std::map<std::string, bool> Expected() const
    {
        std::map<std::string, bool> running;
        for (const auto& [file, program] : m_programs)
            running[file] = program.isRunning;
        return running;
    }
    // Each method lets only one program in at a time.
    bool AllHaveArrived() const
    {
        // Index 0 stands for the mixer's method and 1 for the whisk's own. With two programs on
        // the mixer's method and one on the whisk's, wanted is {1, 1}. If both of the first two
        // had reached their gates, arrived would be {2, 1} and the check would fail, as it would
        // with {0, 1} if nobody got in.
        int32_t wanted[2] = {}, arrived[2] = {};
        for (const auto& [file, program] : m_programs)
            if (program.isRunning) {
                const bool isOwn = program.hasWhisk && m_overrides;
                wanted[isOwn] = 1;
                arrived[isOwn] += program.gate->isReached;
            }
        return std::ranges::equal(wanted, arrived);
    }
    void Check()
    {
        // Entries without refs or a run go first, because their units are expected to leave memory
        // and would otherwise be missed in Seen().
        std::erase_if(m_programs, [](const auto& program) { return program.second.refs.empty() && !program.second.isRunning; });
        RunForAWhileUntil([this] { return Seen() == Expected() && AllHaveArrived(); });
        EXPECT_EQ(Seen(), Expected()) << Lines();
        EXPECT_TRUE(AllHaveArrived()) << Lines();
        m_lines.Take();
    }

    // A deque keeps its elements in place when it grows at the end, and the programs hold pointers
    // to these gates.
    std::deque<Gate> m_gates;  // none is used twice, because a program may still wait there
    std::map<std::string, Program> m_programs;
    std::vector<std::pair<UDClassInstPtr, bool>> m_values;  // each with whether it is a whisk
    // Whether the whisk's file has a method of its own, as PutWhisk() last wrote it.
    bool m_overrides = true;
    // The number of link objects before any class or program was loaded. When the count is back at
    // this number, everything that a test loaded has left.
    size_t m_objects = 0;
};

// A program that replaces a class's files and then takes a value must get the new class.
TEST_F(RunningMethods, LeaveWithTheLastValueIfNobodyElseNeedsThem)
{
    // Each round has to load the class anew, so a class that left incompletely would show in the
    // next one.
    for (int32_t round = 0; round < 3; round++) {
        UDClassInstPtr values[2];
        for (UDClassInstPtr& value : values) {
            const PathRef path(std::string("/c/") + kWhisk, PathRef::kStringUnix);
            ASSERT_EQ(JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &value), kNoErr) << Lines();
        }
        values[0].Deflate(true);
        RunIdleStep(true);
        // One value is enough to keep the class, so the first of the two must not take it away.
        EXPECT_GT(WatchLinkObjs(kLinkBaseType).size(), m_objects);
        values[1].Deflate(true);
        RunUntil([this] { return WatchLinkObjs(kLinkBaseType).size() == m_objects; });
    }
}

// Data of a missing class become its values when the class is loaded. But while a program runs with such data, they must stay as they are.
TEST_F(RunningMethods, KeepTheValuesThatTheyRunWith)
{
    uint32_t refs[2] = {};
    UDClassInstPtr* values[2];
    OMUDClass* missing = nullptr;
    // The placeholder has to exist before the whisk is loaded, since the data below must belong to
    // the missing class first.
    ASSERT_EQ(AddOrGetClass(QualifiedName(kWhisk), GetMyComputerJQContext(), &missing, kFindOrMakePlaceholder), kNoErr);
    const FoundClass whisk(missing);
    ASSERT_TRUE(whisk->IsPlaceholder());
    Gexon* units[2];
    for (int32_t i = 0; i < 2; i++) {
        const std::string file = i ? "mixes2.kq" : "mixes.kq";
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &refs[i]), kNoErr) << Lines();
        units[i] = Find(file);
    }
    const auto& [running, resting] = units;
    Gate gate;
    Set(running, kGate, &gate);
    ASSERT_EQ(ContextRunKQ(running, 0, false, 0), kNoErr) << Lines();
    // The data are changed by hand only after the program has arrived in the method and waits
    // there, so the run itself doesn't touch them meanwhile.
    RunUntil([&] { return gate.isReached; });
    ReserveUnreserveKQ(resting, true);  // as a caller does that may call it at any moment
    for (int32_t i = 0; i < 2; i++) {
        DSHeader* const header = units[i]->m_execution.dataBlock->Header();
        // This points into the data block itself, so later reads through values[i] see what the
        // engine has put there.
        values[i] = DSDatum<UDClassInstPtr>(header, DSFPElement(header, kValue)->dataOffset);
        values[i]->PointToDefaultDefault(whisk);
        ASSERT_EQ(values[i]->SeparateFromDefaultDefault(), kNoErr);
    }

    // The instance is remembered and not just its class, so that even an exchange for an equal one
    // would be noticed.
    const UDClassInstRecord* const own = values[0]->instance;
    const PathRef path(std::string("/c/") + kWhisk, PathRef::kStringUnix);
    UDClassInstPtr taken;
    ASSERT_EQ(JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &taken), kNoErr) << Lines();
    EXPECT_EQ(values[0]->instance, own);
    // The resting unit is reserved but doesn't run, so its value may change as soon as the class
    // is loaded.
    EXPECT_EQ(values[1]->GetClass(), taken.GetClass());
    gate.isOpen = 1;
    RunUntil([=] { return !IsActive(running); });
    IKQReservation* const reservation = GetKQReservationInterface();
    // Reserving the data block stands for the start of a next run, by which time the value must
    // have been converted. It is undone below, so that the unit can leave at the end.
    reservation->ReserveUnreserveDS(running->m_execution.dataBlock, true);
    EXPECT_EQ(values[0]->GetClass(), taken.GetClass()) << "the value must get the new class before the next run";
    reservation->ReserveUnreserveDS(running->m_execution.dataBlock, false);

    ReserveUnreserveKQ(resting, false);
    for (const uint32_t ref : refs)
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    taken.Deflate(true);
    CloseClasses();
}

// Programs start while the method runs by itself, and call it afterwards. As long as one of them runs, it can't run by itself again.
TEST_F(RunningMethods, BelongToThoseWhoBeganMeanwhile)
{
    uint32_t refs[2] = {};
    Gexon* programs[2];
    Gate own, gates[2];
    for (int32_t i = 0; i < 2; i++) {
        const std::string file = i ? "mixes2.kq" : "mixes.kq";
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &refs[i]), kNoErr) << Lines();
        programs[i] = Find(file);
    }
    QualifiedName name(kMixer);
    // The method's name is that of its class followed by its file, so it is found as a member and
    // not by its path.
    ASSERT_EQ(name.InsertPart("blends.kq", 1), kNoErr);
    Gexon* const method = FindKQByIdentity(LinkIdentity(name, GetMyComputerJQContext(), nullptr));
    const auto runByItself = [&] {
        // The gate is closed again before each attempt, since an earlier run has left it open.
        own = {};
        Set(method, kGate, &own);
        return ContextRunKQ(method, 0, false, 0);
    };
    ASSERT_EQ(runByItself(), kNoErr) << Lines();
    RunUntil([&] { return own.isReached; });
    // Both starts must succeed although the method is busy. The programs wait for it inside of
    // their runs.
    for (int32_t i = 0; i < 2; i++) {
        Set(programs[i], kGate, &gates[i]);
        ASSERT_EQ(ContextRunKQ(programs[i], 0, false, 0), kNoErr) << Lines();
    }
    own.isOpen = 1;
    for (int32_t left = 2; left; left--) {
        RunUntil([&] { return gates[0].isReached || gates[1].isReached; });
        EXPECT_NE(runByItself(), kNoErr) << left << " programs still call the unit, so it must not start";
        const int32_t i = gates[0].isReached ? 0 : 1;
        gates[i].isOpen = 1;
        RunUntil([&] { return !IsActive(programs[i]); });
    }
    // With both programs gone nobody reserves the method any more, so it must start by itself
    // again.
    EXPECT_EQ(runByItself(), kNoErr);
    own.isOpen = 1;
    RunUntil([&] { return !IsActive(method); });
    EXPECT_EQ(Lines().find("unexpected"), std::string::npos);
    for (const uint32_t ref : refs)
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    CloseClasses();
}

// A run that can't start returns an error, and the engine goes on.
TEST_F(RunningMethods, StartOrSayThatMemoryIsShort)
{
    const PathRef program("/c/mixes.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &program, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
    Gexon* const target = Find("mixes.kq");
    Gate gate{.isOpen = 1};
    Set(target, kGate, &gate);
    bool wasShort = true;
    // Each round allows one more allocation than the last before memory fails, so every allocation
    // of a start fails once. The first round in which none failed ends the loop.
    for (int32_t after = 0; wasShort && !HasFailure(); after++) {
        const MgErr err = [&] {
            const FailingAllocation memory(after);
            const MgErr started = ContextRunKQ(target, 0, false, 0);
            // This is asked while the failing memory is still in place. Afterwards the engine has
            // memory again, so a run that did start can finish.
            wasShort = FailingAllocation::HasFailed();
            return started;
        }();
        EXPECT_TRUE(!err || wasShort) << err;
        // This returns at once if the run never started. The gate is open from the beginning, so a
        // run that did start doesn't wait in the method.
        RunUntil([=] { return !IsActive(target); });
        for (const DebugLine& line : m_lines.Take())
            EXPECT_LT(line.severity, kDAbort) << line.text << ", with no memory after " << after << " allocations";
    }

    // The gate is closed again, so that this run stays in the method while a second start is
    // tried.
    gate = {};
    ASSERT_EQ(ContextRunKQ(target, 0, false, 0), kNoErr) << Lines();
    RunUntil([&] { return gate.isReached; });
    {
        const FailingAllocation memory(0);
        // Even the first allocation fails here, yet the answer must be that the unit already runs,
        // and not that memory is short.
        EXPECT_EQ(ContextRunKQ(target, 0, false, 0), kWrongStateErr) << "the unit was started although it already runs";
    }
    gate.isOpen = 1;
    RunUntil([=] { return !IsActive(target); });
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// A program that is opened once there is enough memory again must run, whatever was missing before.
class ProgramsWithMethods : public RunningMethods {
protected:
    // Returns 0 if the program can't be opened, which CloseProgram() accepts and ignores.
    static uint32_t OpenProgram(const char* file)
    {
        const PathRef path(std::string("/c/") + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        return KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref) ? 0 : ref;
    }
    static void CloseProgram(uint32_t ref) { EXPECT_EQ(ref ? KQRefRelease(ref) : kNoErr, kNoErr); }
    static bool OpenWithoutMemory(int32_t after)  // returns false if there was enough memory
    {
        uint32_t ref = 0;
        const bool wasShort = [&] {
            const FailingAllocation memory(after);
            ref = OpenProgram("mixes2.kq");
            return FailingAllocation::HasFailed();
        }();
        // The program is closed with memory available again, so only the opening is put to the
        // test. Whether it succeeded doesn't matter.
        CloseProgram(ref);
        return wasShort;
    }
    void ExpectThatAnotherRuns(int32_t after)
    {
        // A third file is used so that the program itself is loaded anew, while it calls the same
        // method as the one that lacked memory. No value is set, so the mixer's method has to
        // answer.
        const uint32_t ref = OpenProgram("mixes3.kq");
        ASSERT_TRUE(ref) << "no memory after " << after << " allocations " << Lines();
        Gexon* const target = Find("mixes3.kq");
        Gate gate{.isOpen = 1};
        Set(target, kGate, &gate);
        EXPECT_EQ(ContextRunKQ(target, 0, false, 0), kNoErr);
        RunUntil([=] { return !IsActive(target); });
        EXPECT_EQ(Get(target, kTurns) / 1000, 1) << "no memory after " << after << " allocations " << Lines();
        CloseProgram(ref);
        m_lines.Take();
    }
};

TEST_F(ProgramsWithMethods, RunAfterTheirClassCameWithoutMemory)
{
    // A lambda that serves as a plain function pointer can't capture, so the counter is static.
    // Being thread_local, it counts only what this thread allocates.
    static thread_local int32_t allocations = 0;
    gAllocRefuseProc = [](size_t) { return allocations++, false; };
    const uint32_t ref = OpenProgram("mixes2.kq");
    gAllocRefuseProc = nullptr;
    CloseProgram(ref);
    CloseClasses();
    // The last allocations are those that classes make once everything has been loaded.
    for (int32_t after = std::max(0, allocations - 100); OpenWithoutMemory(after) && !HasFailure(); after += kEach) {
        ExpectThatAnotherRuns(after);
        CloseClasses();
    }
}

// A value keeps the class in memory. Its methods are unloaded with the last program, and loaded with the next.
TEST_F(ProgramsWithMethods, RunAfterTheirMethodsLeftAndCameWithoutMemory)
{
    bool wasShort = true;
    for (int32_t after = 0; wasShort && !HasFailure(); after += kEach) {
        const uint32_t ref = OpenProgram("mixes.kq");
        const PathRef path(std::string("/c/") + kMixer, PathRef::kStringUnix);
        UDClassInstPtr value;
        ASSERT_EQ(JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &value), kNoErr) << Lines();
        // The first program is still open here, so the methods are loaded and in use when the
        // second one runs out of memory. They leave only after the first is closed below.
        wasShort = OpenWithoutMemory(after);
        CloseProgram(ref);
        RunIdleStep(true);
        ExpectThatAnotherRuns(after);
        value.Deflate(true);
        CloseClasses();
    }
}

// The class that overrides a method is added to the classes that are reserved for the run.
TEST_F(ProgramsWithMethods, GoOnWhileAnOverrideComesWithoutMemory)
{
    const uint32_t ref = OpenProgram("mixes.kq");
    ASSERT_TRUE(ref) << Lines();
    Gexon* const target = Find("mixes.kq");
    Gate gate;
    Set(target, kGate, &gate);
    ASSERT_EQ(ContextRunKQ(target, 0, false, 0), kNoErr) << Lines();
    RunUntil([&] { return gate.isReached; });
    const PathRef path(std::string("/c/") + kWhisk, PathRef::kStringUnix);
    bool wasShort = true;
    for (int32_t after = 0; wasShort && !HasFailure(); after += 3) {
        UDClassInstPtr value;
        {
            const FailingAllocation memory(after);
            (void)JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &value);
            wasShort = FailingAllocation::HasFailed();
        }
        // The whisk is dropped after each round, whether it came or not, so the next round loads
        // it again. The mixer stays, because the program waits in its method.
        value.Deflate(true);
        RunIdleStep(true);
        for (const DebugLine& line : m_lines.Take())
            EXPECT_LT(line.severity, kDAbort) << line.text << ", with no memory after " << after << " allocations";
    }
    gate.isOpen = 1;
    RunUntil([=] { return !IsActive(target); });
    // The program was started with a mixer, so the override must not have changed whose method it
    // calls.
    EXPECT_EQ(Get(target, kTurns) / 1000, 1);
    CloseProgram(ref);
    CloseClasses();
}

// Once the disk works again, values can be taken, whatever couldn't be read before.
TEST_F(RunningMethods, ComeOnceTheirFilesCanBeReadAgain)
{
    const PathRef path(std::string("/c/") + kWhisk, PathRef::kStringUnix);
    const auto take = [&](UDClassInstPtr* value) { return JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, value); };
    ForEachFailingFileStep([&] {
        UDClassInstPtr values[2];
        const MgErr first = take(&values[0]);
        const bool wasHit = FileFaults::HasFailed();
        FileFaults::Stop();
        // An error needs a fault that really struck, but a fault may also be survived. The second
        // take has a working disk and must succeed in both cases.
        EXPECT_TRUE(!first || wasHit) << first;
        EXPECT_EQ(take(&values[1]), kNoErr) << Lines();
        for (UDClassInstPtr& value : values)
            value.Deflate(true);
        CloseClasses();
        m_lines.Take();
        return !first;
    });
}

// A unit that was opened while the parent's file was missing keeps the incomplete class in memory.
TEST_F(RunningMethods, ComeOnceTheirParentIsThere)
{
    const std::filesystem::path folder = std::filesystem::path(RootFolder()) / "c", mixer = folder / kMixer, away = folder / "away";
    const PathRef path(std::string("/c/") + kWhisk, PathRef::kStringUnix), method("/c/whisk/blends.kq", PathRef::kStringUnix);
    const auto take = [&](UDClassInstPtr* value) { return JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, value); };
    std::filesystem::rename(mixer, away);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &method, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
    // The open itself succeeds, but the unit can't run, since its class lacks the parent.
    EXPECT_TRUE(TargetKQ(ref)->IsBad());
    UDClassInstPtr value;
    EXPECT_NE(take(&value), kNoErr);
    value.Deflate(true);
    std::filesystem::rename(away, mixer);
    EXPECT_EQ(take(&value), kNoErr) << Lines();
    // The same ref is asked again: the unit must have recovered in place once the class was
    // complete, without being opened anew.
    EXPECT_FALSE(TargetKQ(ref)->IsBad()) << Lines();
    value.Deflate(true);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    CloseClasses();
}

TEST_F(RunningMethods, AreThoseOfTheirValuesWhateverOthersDo)
{
    RunSequences(3, [this](Sequence& sequence) {
        for (int32_t i = 0; i < 80 && !HasFailure(); i++) {
            Step(sequence);
            Check();
        }
        // After a failure the model and the engine may disagree, and the loops below could then
        // wait for something that never happens.
        if (HasFailure())
            return;
        while (!m_programs.empty()) {
            // The name is copied, because Check() erases the entry that owns it.
            const std::string file = m_programs.begin()->first;
            Stop(sequence, file);
            while (!m_programs[file].refs.empty())
                Close(sequence, file);
            Check();
        }
        while (!m_values.empty())
            DropValue(sequence);
        CloseClasses();
    });
}

}  // namespace
