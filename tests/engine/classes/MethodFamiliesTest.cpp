// Programs call methods of families of classes that are made at random. A model that only knows the classes' definitions gives the results.
#include "classes/library/UDClassLibrary.h"
#include "engine/support/Families.h"
#include "engine/support/RunningEngine.h"
#include "linker/graph/LinkTable.h"
#include "server/refs/ClassByPath.h"
#include "server/refs/KQRef.h"
#include "support/ClassFiles.h"
#include "support/Sequences.h"
#include "support/UnitTables.h"
#include "units/graph/BrokenReasons.h"
#include <gmock/gmock.h>

namespace {

class ClassFamilies : public RunningEngine {
protected:
    // The terminals of a test program by number, so the order must match what WriteProgram makes.
    // The depth is the input. The results of the two calls and a sum over the data of both objects
    // are the outputs.
    enum Terminal { kDepth, kFirst, kSecond, kData };
    // The objects are the model's own copies of those in the program. They are carried from run to
    // run, as the program keeps its objects while it stays loaded. Each entry in refs is one open
    // reference, and a program may have several.
    struct Program {
        std::array<FamilyCall, 2> calls;
        std::array<FamilyObject, 2> objects = {};
        std::vector<uint32_t> refs = {};
    };

    void SetUp() override
    {
        RunningEngine::SetUp();
        SetMeaningsOfClassFiles();
        // What is loaded before a test counts as the normal state, and ExpectAllGone compares with
        // this number.
        m_objects = WatchLinkObjs(kLinkBaseType).size();
    }

    // Forgets the programs written so far together with their references, so these have to be
    // closed before.
    void Write(const Family& family)
    {
        m_family = family;
        m_programs.clear();
        WriteClasses(family);
    }
    void Add(const std::string& file, const std::array<FamilyCall, 2>& calls)
    {
        WriteProgram(m_family, file, calls);
        // The objects stay empty here, and Open makes them when the program is loaded.
        m_programs[file] = {calls};
    }

    static Gexon* Find(const std::string& file) { return RunningEngine::Find(("/c/" + file).c_str()); }
    void Open(const std::string& file)
    {
        Program& program = m_programs.at(file);
        // A program that isn't loaded starts with fresh objects, so the model must, too. One that
        // is still there, by another reference or because it hasn't been unloaded yet, goes on
        // with the data of its earlier runs. This has to be asked before the reference is opened,
        // because afterwards the unit is found in either case.
        if (!Find(file))
            for (size_t i = 0; i < 2; i++)
                program.objects[i] = NewObject(m_family, program.calls[i].object);
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << file << Lines();
        program.refs.push_back(ref);
    }
    // Gives back the newest reference. The program must have one, and it stays loaded while others
    // are left.
    void Close(const std::string& file)
    {
        std::vector<uint32_t>& refs = m_programs.at(file).refs;
        EXPECT_EQ(KQRefRelease(refs.back()), kNoErr) << file;
        refs.pop_back();
    }
    void CloseAll()
    {
        // Close shortens the very list that the inner loop tests, so the loop ends when the last
        // reference is gone.
        for (const auto& [file, program] : m_programs)
            while (!program.refs.empty())
                Close(file);
    }
    // Waits until all classes have been unloaded, since nothing uses them any more.
    void ExpectAllGone()
    {
        // This gives up after some time instead of hanging, so that the check below can name the
        // objects that are left over.
        RunForAWhileUntil([this] { return WatchLinkObjs(kLinkBaseType).size() == m_objects; });
        std::vector<std::string> left;
        for (const LinkObjWatcher& object : WatchLinkObjs(kLinkBaseType))
            left.push_back(object.Get()->Identity().GetDelimitedName());
        EXPECT_EQ(left.size(), m_objects) << testing::PrintToString(left) << Lines();
    }

    // Starts the unit and returns without waiting. A failed assertion leaves only this method, so
    // callers have to ask HasFatalFailure before they wait for the end.
    void Start(const std::string& file, int32_t depth)
    {
        Set(Find(file), kDepth, depth);
        ASSERT_EQ(ContextRunKQ(Find(file), 0, false, 0), kNoErr) << file << testing::PrintToString(Reasons(file)) << Lines();
    }
    void AwaitEnd(const std::string& file, int32_t depth)
    {
        Gexon* const unit = Find(file);
        Program& program = m_programs.at(file);
        // The outputs are read only after the unit has stopped, since before that they could be
        // those of an earlier run.
        RunUntil([=] { return !IsActive(unit); });
        uint32_t sum = 0;
        std::vector<uint32_t> expected;
        for (size_t i = 0; i < 2; i++) {
            // The model makes the same call on its own object and may change its data, just as the
            // program does. So this has to be done exactly once for every run, or the two drift
            // apart.
            expected.push_back(CallMethod(m_family, &program.objects[i], program.calls[i].method, depth));
            // The sum depends on the order of the numbers as well: with data 1 and 2 in the first
            // object and 3 in the second it goes from 1 to 33 to 1026. It wraps at 32 bits, as it
            // must in the program.
            for (const uint32_t number : program.objects[i].data)
                sum = 31 * sum + number;
        }
        expected.push_back(sum);
        // All three outputs are compared in one go, so that a failure shows them side by side.
        EXPECT_EQ((std::vector{Get<uint32_t>(unit, kFirst), Get<uint32_t>(unit, kSecond), Get<uint32_t>(unit, kData)}), expected)
            << file << " with " << Told(program.calls[0]) << " and " << Told(program.calls[1]) << Lines();
    }
    void Run(const std::string& file, int32_t depth = 0)
    {
        Start(file, depth);
        if (!HasFatalFailure())
            AwaitEnd(file, depth);
    }
    // Returns the reasons why a program can't run.
    static std::vector<std::string> Reasons(const std::string& file)
    {
        std::vector<std::string> reasons;
        EXPECT_EQ(GetKQBrokenReasons(Find(file), &reasons), kNoErr);
        return reasons;
    }
    static bool IsThere(const char* cls) { return LinkObjFindByName(QualifiedName(cls), GetMyComputerJQContext(), UDClassLibrary::kType); }
    // Gets a value of the class by its file, as programs do that load others.
    static MgErr Take(const std::string& file, UDClassInstPtr* value)
    {
        // A value that was taken keeps its class loaded. It must be deflated before ExpectAllGone.
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        return JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, value);
    }
    static std::string Told(const FamilyCall& call) { return "a " + call.object + " as " + call.wire + ":" + call.method; }

    Family m_family;
    // Sorted by name, so a random step that picks the nth program picks the same one whenever its
    // sequence is repeated.
    std::map<std::string, Program> m_programs;
    size_t m_objects = 0;
};

// The four cases that most tests need: a parent, a child that overrides the method and calls the
// parent's, one that overrides without calling it, and one that only inherits.
const Family kShapes = {
    {"Shape", {.start = 10, .methods = {{"area", {.number = 1}}}}},
    {"Circle", {.parent = "Shape", .start = 20, .methods = {{"area", {.number = 2, .callsParent = true}}}}},
    {"Square", {.parent = "Shape", .start = 30, .methods = {{"area", {.number = 3}}}}},
    {"Plain", {.parent = "Shape", .start = 40}},
};

TEST_F(ClassFamilies, SistersHaveMethodsOfTheirOwn)
{
    Write(kShapes);
    Add("both.kq", {{{"Circle", "Circle", "area"}, {"Square", "Square", "area"}}});
    // Both calls must end in Shape's method, since Plain has none of its own: once through a wire
    // of the class itself, once through one of the parent.
    Add("plains.kq", {{{"Plain", "Plain", "area"}, {"Shape", "Plain", "area"}}});
    Open("both.kq");
    Run("both.kq");
    Open("plains.kq");
    Run("plains.kq");
    // The program has been open since its first run, so its objects go on from there, in the model
    // as well.
    Run("both.kq");
    CloseAll();
    ExpectAllGone();
}

// There is no time in between in which their classes could be unloaded, or only those that the others' data contain.
TEST_F(ClassFamilies, ProgramsAreOpenedAgainAtOnce)
{
    // A chain of data: Shape contains a Point, and a Point contains a Number. The children of
    // Shape inherit it.
    Family holding = kShapes;
    holding["Shape"].holds = "Point";
    holding["Point"] = {.methods = {{"area", {}}}, .holds = "Number"};
    holding["Number"] = {};
    for (const Family& family : {kShapes, holding}) {
        Write(family);
        Add("plains.kq", {{{"Plain", "Plain", "area"}, {"Plain", "Plain", "area"}}});
        // Closing and opening follow each other directly, so the unit or some of its classes may
        // still be loaded. The model looks whether the unit is there and starts afresh or goes on
        // accordingly.
        for (int32_t i = 0; i < 5 && !HasFailure(); i++) {
            Open("plains.kq");
            Run("plains.kq");
            Close("plains.kq");
        }
        ExpectAllGone();
    }
}

TEST_F(ClassFamilies, MethodsMayBeSubroutines)
{
    Family family = kShapes;
    // The kind is changed in the parent and the children alike, as a method and its overrides have
    // to be of the same kind.
    for (auto& [name, cls] : family)
        for (auto& [method, how] : cls.methods)
            how.kind = "subroutine";
    Write(family);
    // The wires carry the parent's type, so the method has to be chosen by the object: Circle's
    // own, which calls Shape's, and Square's.
    Add("both.kq", {{{"Shape", "Circle", "area"}, {"Shape", "Square", "area"}}});
    Open("both.kq");
    Run("both.kq");
    CloseAll();
    ExpectAllGone();
}

// The parent's method still holds the object that it was called with.
TEST_F(ClassFamilies, TheNextProgramHasTheNewClass)
{
    Write(kShapes);
    Add("squares.kq", {{{"Square", "Square", "area"}, {"Square", "Square", "area"}}});
    Add("mixed.kq", {{{"Shape", "Plain", "area"}, {"Shape", "Circle", "area"}}});
    Open("squares.kq");
    // Opened before the first run, so that both programs hold the family while only one of them is
    // run.
    Open("mixed.kq");
    Run("mixed.kq");
    CloseAll();
    // The files may be replaced only after the old classes are gone, since a loaded one would go
    // on being used.
    ExpectAllGone();
    Family changed = kShapes;
    // Plain starts at 50 now instead of 40. A leftover of the old class would show in the results,
    // because the model takes its objects from the new family.
    changed["Plain"].start = 50;
    Write(changed);
    Add("mixed.kq", {{{"Shape", "Plain", "area"}, {"Shape", "Circle", "area"}}});
    Open("mixed.kq");
    Run("mixed.kq");
    CloseAll();
    ExpectAllGone();
}

TEST_F(ClassFamilies, WhoMissesAUnitIsNamedByThoseWhoCallItsMethod)
{
    for (const char* const owner : {"Shape", "Circle"}) {  // the program only knows the parent's
        Family family = kShapes;
        // Without the call from Circle to its parent, a lack in one method can't reach the program
        // through the other.
        family["Circle"].methods["area"].callsParent = false;
        family[owner].methods["area"].unit = "scale";
        Write(family);
        // The method still calls the unit, but its file is gone before anything is loaded.
        std::filesystem::remove(RootFolder() + "/c/scale.kq");
        Add("shapes.kq", {{{"Shape", "Circle", "area"}, {"Shape", "Circle", "area"}}});
        Open("shapes.kq");
        // The program sees only Shape on its wires. In the first round the lack is in a method
        // that isn't run for a Circle, in the second it is in an override that the program doesn't
        // mention. Both must be reported, with the method that needs the unit: for instance
        // Circle.jqclass:area.kq.
        EXPECT_THAT(Reasons("shapes.kq"), testing::Contains(owner + std::string(".jqclass:area.kq needs the unit scale.kq, which was not found")));
        CloseAll();
        ExpectAllGone();
    }
}

// Programs must not wait for a method that can't run because it has no code, be it the class's own or its parent's.
TEST_F(ClassFamilies, MethodsWithoutCodeAreNotCalled)
{
    for (const char* const owner : {"Shape", "Circle"}) {
        Write(kShapes);
        // In this family Circle's method calls Shape's, so both have to have code before a Circle
        // can be used. Taking it from either must make the program bad as soon as it is opened.
        TakeCodeOut("/c/" + std::string(owner) + "/area.kq", WithoutCode::kToBeCompiled);
        Add("shapes.kq", {{{"Shape", "Circle", "area"}, {"Shape", "Circle", "area"}}});
        Open("shapes.kq");
        EXPECT_TRUE(Find("shapes.kq")->IsBad()) << owner;
        EXPECT_FALSE(Reasons("shapes.kq").empty());
        CloseAll();
        ExpectAllGone();
    }
}

TEST_F(ClassFamilies, WhoCallsAPrivateMethodOfItsParentIsNamed)
{
    Family family = {{"Shape", {.methods = {{"area", {.isPrivate = true}}}}}, {"Circle", {.parent = "Shape", .methods = {{"area", {.callsParent = true}}}}}};
    Write(family);
    Add("round.kq", {{{"Circle", "Circle", "area"}, {"Circle", "Circle", "area"}}});
    Open("round.kq");
    EXPECT_TRUE(Find("round.kq")->IsBad());
    // The reason must name Circle's method, which makes the forbidden call, and not the private
    // one of Shape.
    EXPECT_THAT(Reasons("round.kq"), testing::Contains(testing::HasSubstr("Circle.jqclass:area.kq")));
    CloseAll();
    ExpectAllGone();
    // The same family with a public method must run, which shows that nothing else was wrong with
    // it.
    family["Shape"].methods["area"].isPrivate = false;
    Write(family);
    Add("round.kq", {{{"Circle", "Circle", "area"}, {"Circle", "Circle", "area"}}});
    Open("round.kq");
    Run("round.kq");
    CloseAll();
    ExpectAllGone();
}

// A client has a method open that calls its parent's, while programs that use the family come and go.
TEST_F(ClassFamilies, StayForWhoHasAMethodOpen)
{
    // The terminals of a method, which differ from those of the test programs.
    enum MethodTerminal { kSelf, kMethodsDepth, kResult };
    for (const bool namesClassLast : {false, true}) {
        Family family = kShapes;
        family["Circle"].methods["area"].namesClassLast = namesClassLast;
        Write(family);
        Add("both.kq", {{{"Circle", "Circle", "area"}, {"Square", "Square", "area"}}});
        const PathRef path("/c/Circle/area.kq", PathRef::kStringUnix);
        uint32_t ref = 0;
        // Opened directly instead of with Open, so CloseAll doesn't know of this reference and the
        // method stays loaded through all rounds.
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
        for (int32_t round = 0; round < 3; round++) {
            Open("both.kq");
            Run("both.kq");
            CloseAll();
            // Gives the main loop the chance to unload what the closed program has left. The parts
            // of the family that the open method needs must survive that.
            for (int32_t i = 0; i < 5; i++)
                RunIdleStep(true);
            ASSERT_FALSE(TargetKQ(ref)->IsBad()) << Lines();
            RunToEnd(TargetKQ(ref));
            // A new object for every round, because the method is run by itself and gets its
            // object from the default of its input, which doesn't change between runs.
            FamilyObject circle = NewObject(m_family, "Circle");
            EXPECT_EQ(Get<uint32_t>(TargetKQ(ref), kResult), CallMethod(m_family, &circle, "area", 0)) << Lines();
        }
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        ExpectAllGone();
    }
}

// Somebody tries a class that lacks a method's file, by its path or with a program. Others go on with its family.
TEST_F(ClassFamilies, GoOnWithoutAClassThatCantBeOpened)
{
    Write(kShapes);
    Add("plains.kq", {{{"Shape", "Plain", "area"}, {"Plain", "Plain", "area"}}});
    Add("squares.kq", {{{"Square", "Square", "area"}, {"Square", "Square", "area"}}});
    // Removed before anything is loaded. Neither call in plains.kq needs Square, so that program
    // must not be affected.
    std::filesystem::remove(RootFolder() + "/c/Square/area.kq");
    Open("plains.kq");
    Run("plains.kq");
    UDClassInstPtr value;
    EXPECT_EQ(Take("Square.jqclass", &value), kBadLibraryErr) << Lines();
    // The value is deflated after the failure, too, so that nothing it may have got keeps a class
    // loaded.
    value.Deflate(true);
    Run("plains.kq");
    Open("squares.kq");
    EXPECT_TRUE(Find("squares.kq")->IsBad());
    Close("squares.kq");
    // The family may be disturbed for a moment while the class that failed is removed again. The
    // program that was open all the time has to recover by itself.
    RunForAWhileUntil([] { return !Find("plains.kq")->IsBad(); });
    Run("plains.kq");
    CloseAll();
    ExpectAllGone();
}

// The data of a class may contain objects of the class itself, of its children, or of a class whose data contain the first. Children inherit
// such data.
TEST_F(ClassFamilies, MayContainEachOther)
{
    // The first family has a parent that contains its child, the second two classes that contain
    // each other, and the third a class that contains itself. Loading must not run in circles
    // here, and unloading must not leave objects that keep each other.
    const Family families[] = {
        {{"Tree", {.start = 10, .methods = {{"area", {.number = 1}}}, .holds = "Leaf"}}, {"Leaf", {.parent = "Tree", .start = 20}}},
        {{"Wheel", {.start = 10, .methods = {{"area", {.number = 1}}}, .holds = "Car"}},
         {"Car", {.start = 20, .methods = {{"area", {.number = 2}}}, .holds = "Wheel"}},
         {"Van", {.parent = "Car", .start = 30}},
         {"Bus", {.parent = "Car", .start = 40}}},
        {{"Node", {.start = 10, .methods = {{"area", {.number = 1}}}, .holds = "Node"}}, {"Root", {.parent = "Node", .start = 20}}},
    };
    for (const Family& family : families) {
        Write(family);
        for (const auto& [name, cls] : family) {
            // Each class has the method itself or from its parent, so a program can be made for
            // every one. Those opened before stay open, so later classes join a family that is
            // already in use.
            Add(name + ".kq", {{{name, name, "area"}, {name, name, "area"}}});
            Open(name + ".kq");
            Run(name + ".kq");
        }
        CloseAll();
        ExpectAllGone();
    }
}

// A class can't be used if its data contain one whose file is missing. Nor can its children.
TEST_F(ClassFamilies, WhoseDataLackAClassNameItsFile)
{
    Family family = kShapes;
    family["Shape"].holds = "Point";
    family["Point"] = {};
    Write(family);
    Add("plains.kq", {{{"Plain", "Plain", "area"}, {"Plain", "Plain", "area"}}});
    // The file is moved aside instead of deleted, because it has to come back several times.
    const std::string file = RootFolder() + "/c/Point.jqclass", away = file + ".away";
    std::filesystem::rename(file, away);
    Open("plains.kq");
    EXPECT_TRUE(Find("plains.kq")->IsBad());
    // The program mentions Plain only. The lack is two steps away, in the data of its parent, and
    // the reason still has to name the missing file.
    EXPECT_THAT(Reasons("plains.kq"), testing::Contains(testing::HasSubstr("Point.jqclass, which was not found")));
    UDClassInstPtr value;
    EXPECT_EQ(Take("Plain.jqclass", &value), kBadLibraryErr);
    std::filesystem::rename(away, file);
    // With the file back, taking the class loads it completely. The program has been open since
    // before and must become usable without being opened again.
    EXPECT_EQ(Take("Plain.jqclass", &value), kNoErr) << Lines();
    value.Deflate(true);
    EXPECT_FALSE(Find("plains.kq")->IsBad());
    Run("plains.kq");
    for (int32_t i = 0; i < 3 && !HasFailure(); i++) {  // the class may still be there, without the other
        Close("plains.kq");
        std::filesystem::rename(file, away);
        Open("plains.kq");
        EXPECT_TRUE(Find("plains.kq")->IsBad());
        EXPECT_THAT(Reasons("plains.kq"), testing::Contains(testing::HasSubstr("Point.jqclass, which was not found")));
        Close("plains.kq");
        // The file returns only after the bad program was closed, so this time a new opening has
        // to find it, not the recovery of a program that is still open.
        std::filesystem::rename(away, file);
        Open("plains.kq");
        Run("plains.kq");
    }
    // This object keeps Shape loaded after the programs have gone.
    EXPECT_EQ(Take("Shape.jqclass", &value), kNoErr);
    CloseAll();
    // Point may go although Shape remains. That is the state the next lines need: a class in
    // memory whose data can't be completed.
    RunForAWhileUntil([] { return !IsThere("Point.jqclass"); });
    std::filesystem::rename(file, away);
    UDClassInstPtr other;
    // Shape itself is still loaded, but whoever takes it now needs Point, whose file is away. So
    // this must fail instead of giving an incomplete class.
    EXPECT_EQ(Take("Shape.jqclass", &other), kBadLibraryErr);
    other.Deflate(true);
    value.Deflate(true);
    ExpectAllGone();
}

// A class remains while there are objects of it, also without the classes that its data contain. Who uses it next needs these, too.
TEST_F(ClassFamilies, GetBackWhatTheirDataContain)
{
    Write({{"Pump", {.methods = {{"area", {}}}, .holds = "Motor"}}, {"Motor", {.holds = "Coil"}}, {"Coil", {}}});
    Add("asks.kq", {{{"Pump", "Pump", "area"}, {"Pump", "Pump", "area"}}});
    Place("meter.kq");  // calls no method
    // Open and Close look the program up with at(), so it needs an entry even though it makes no
    // calls of the family's methods.
    m_programs["meter.kq"] = {};
    for (const char* const program : {"asks.kq", "meter.kq"})
        for (const std::vector<std::string>& remaining : {std::vector<std::string>{"Pump.jqclass"}, {"Motor.jqclass"}, {"Pump.jqclass", "Motor.jqclass"}}) {
            // Opened first, so that the classes are there when the objects are taken. The objects
            // then outlive the program.
            Open(program);
            std::vector<UDClassInstPtr> objects(remaining.size());
            for (size_t i = 0; i < remaining.size(); i++)
                EXPECT_EQ(Take(remaining[i], &objects[i]), kNoErr) << Lines();
            Close(program);
            // No object of Coil was taken, so it has to go, although a remaining class contains it
            // directly or through Motor.
            RunForAWhileUntil([] { return !IsThere("Coil.jqclass"); });
            EXPECT_FALSE(IsThere("Coil.jqclass"));
            Open(program);
            // If only Pump has stayed, for example, both others must be loaded again. It isn't
            // enough to find Pump in memory and stop there.
            EXPECT_TRUE(IsThere("Motor.jqclass") && IsThere("Coil.jqclass")) << program << testing::PrintToString(remaining);
            Close(program);
            for (UDClassInstPtr& object : objects)
                object.Deflate(true);
            ExpectAllGone();
        }
}

// A class may inherit from one in another library, or from one in none.
TEST_F(ClassFamilies, MayLieInNestedLibraries)
{
    Family family = kShapes;
    // Shape lies in the outermost library, Plain one level deeper and Circle two levels deeper,
    // while Square stays outside. So children reach their parent from inside its library and from
    // none.
    family["Shape"].library = "Plant.jqlib";
    family["Circle"].library = "Plant.jqlib:Round.jqlib:Small.jqlib";
    family["Plain"].library = "Plant.jqlib:Round.jqlib";
    Write(family);
    Add("both.kq", {{{"Shape", "Circle", "area"}, {"Square", "Square", "area"}}});
    Add("plains.kq", {{{"Plain", "Plain", "area"}, {"Shape", "Plain", "area"}}});
    // The second round loads the libraries anew, after the first has shown that they go
    // completely.
    for (int32_t i = 0; i < 2; i++) {
        Open("both.kq");
        Run("both.kq");
        Open("plains.kq");
        Run("plains.kq");
        CloseAll();
        ExpectAllGone();
    }
}

// -- At random

constexpr const char* kMethods[] = {"area", "cost", "size", "rate"};

// Draws the definitions of a family. Everything comes from one sequence, so the same seed makes
// the same family again and a failure can be repeated.
class RandomFamily {
public:
    explicit RandomFamily(uint32_t seed) : m_draw(seed) {}
    Family Make()
    {
        Family family;
        static const char* const kKinds[] = {"", "reentrant", "reentrant pool", "subroutine"};
        static const char* const kLibraries[] = {"", "", "Plant.jqlib", "Plant.jqlib:Round.jqlib", "Parts.jqlib"};
        // One kind for each method name, drawn before the classes, since overrides have to be of
        // the same kind as the method they replace.
        std::map<std::string, std::string> kinds;
        for (const char* const method : kMethods)
            kinds[method] = m_draw.OneOf(kKinds);
        // Makes from two to eight classes, named KindA to KindH.
        for (uint32_t i = 0, count = 2 + m_draw.Below(7); i < count; i++) {
            FamilyClass cls{.start = int32_t(m_draw.Below(1000))};
            // A parent is one of the classes made before, so no class can become its own ancestor.
            // Drawing i itself means no parent: the third class draws 0, 1 or 2, and 2 leaves it
            // without one. A parent with an ancestry of six or more isn't taken either, which
            // limits the depth.
            if (const uint32_t parent = m_draw.Below(i + 1); parent < i && Ancestry(family, Name(parent)).size() < 6)
                cls.parent = Name(parent);
            cls.library = m_draw.OneOf(kLibraries);
            // Stored before its methods are made, because MakeMethod looks the class up in the
            // family and has to see the methods it already has.
            family[Name(i)] = cls;
            for (size_t m = 0; m < std::size(kMethods); m++)
                if (!m_draw.OneIn(3))
                    family[Name(i)].methods[kMethods[m]] = MakeMethod(family, Name(i), m, kinds);
        }
        // Done when all classes exist, so that the data may contain any of them: a later one, a
        // child or the class itself.
        for (auto& [name, cls] : family)
            if (m_draw.OneIn(4))
                cls.holds = Name(m_draw.Below(uint32_t(family.size())));
        return family;
    }
    static std::string Name(uint32_t number) { return std::string("Kind") + char('A' + number); }

private:
    // Draws one of three forms: a method that calls nothing, one that calls its parent's, or one
    // that calls another method. The wish is dropped where the family has nothing to call.
    FamilyMethod MakeMethod(const Family& family, const std::string& cls, size_t m, const std::map<std::string, std::string>& kinds)
    {
        FamilyMethod method{.number = int32_t(1 + m_draw.Below(100)), .kind = kinds.at(kMethods[m]), .namesClassLast = m_draw.OneIn(3)};
        const uint32_t how = m_draw.Below(3);
        // The parent's method can be called only if some ancestor has one. A class without a
        // parent thus gets a plain method.
        if (how == 1)
            method.callsParent = !WhoHas(family, family.at(cls).parent, kMethods[m]).empty();
        // Subroutines call no other method, even if the third form was drawn.
        if (how != 2 || method.kind == "subroutine")
            return method;
        // Methods call only those before them, and pooled ones may call themselves, so that no method waits for itself.
        const uint32_t next = m_draw.Below(uint32_t(m + 1));
        // For size, which is number 2, the draw gives area, cost or size itself. The first two
        // count only if the class has or inherits them, the last only for a pooled method.
        if (next < m ? !WhoHas(family, cls, kMethods[next]).empty() : method.kind == "reentrant pool")
            method.next = kMethods[next];
        return method;
    }
    Sequence m_draw;
};

class RandomFamilies : public ClassFamilies {
protected:
    // Sequences with seeds 30 apart use the same family but take other steps with it.
    static constexpr uint32_t kTrees = 30;

    void WriteAll(Sequence& sequence, uint32_t tree)
    {
        sequence.Note("the classes of tree " + std::to_string(tree));
        Write(RandomFamily(tree).Make());
        // Collects every call that is possible: each object on a wire of each class in its
        // ancestry, with each method that this class has or inherits. The programs then take two
        // of them at random, perhaps twice the same.
        std::vector<FamilyCall> calls;
        for (const auto& [object, cls] : m_family)
            for (const std::string& wire : Ancestry(m_family, object))
                for (const char* const method : kMethods)
                    if (!WhoHas(m_family, wire, method).empty())
                        calls.push_back({wire, object, method});
        // A family may turn out to have no methods. Then there are no programs, and Step does
        // nothing.
        for (int32_t i = 0; i < 6 && !calls.empty(); i++)
            Add("program" + std::to_string(i) + ".kq", {calls[sequence.Below(uint32_t(calls.size()))], calls[sequence.Below(uint32_t(calls.size()))]});
    }
    void Step(Sequence& sequence)
    {
        if (m_programs.empty())
            return;
        auto it = m_programs.begin();
        std::advance(it, sequence.Below(uint32_t(m_programs.size())));
        const auto& [file, program] = *it;
        const uint32_t what = sequence.Below(10);
        const int32_t depth = int32_t(sequence.Below(5));
        // A program without references is opened for 0 to 7. One that is open is opened once more
        // for 0 and 1, closed for 2 to 4 and run for 5 to 7. So closing and running are reached
        // only with a reference. The 8 runs all open programs together, and the 9 lets the main
        // loop work.
        if (what < 2 || (what < 8 && program.refs.empty())) {
            sequence.Note("open " + file + " with " + Told(program.calls[0]) + " and " + Told(program.calls[1]));
            Open(file);
        } else if (what < 5) {
            sequence.Note("close " + file);
            Close(file);
        } else if (what < 8) {
            sequence.Note("run " + file + " with " + std::to_string(depth));
            Run(file, depth);
        } else if (what == 8) {
            RunTogether(sequence, depth);
        } else {
            sequence.Note("wait a moment");
            RunIdleStep(true);
        }
    }
    // Starts all programs before it waits for any, so that calls of the same methods can overlap.
    // The model may still reckon them one after another, since every program has objects of its
    // own.
    void RunTogether(Sequence& sequence, int32_t depth)
    {
        std::vector<std::string> files;
        for (const auto& [file, program] : m_programs)
            if (!program.refs.empty())
                files.push_back(file);
        sequence.Note("run all " + std::to_string(files.size()) + " that are open with " + std::to_string(depth));
        for (const std::string& file : files) {
            Start(file, depth);
            // The assertion in Start leaves only Start. Without this check the loop would go on
            // after a program that didn't start.
            if (HasFatalFailure())
                return;
        }
        for (const std::string& file : files)
            AwaitEnd(file, depth);
    }
};

TEST_F(RandomFamilies, DoWhatTheirClassesSay)
{
    // More steps when there is time for a long run.
    const int32_t steps = SoakTime() ? 150 : 40;
    RunSequences(6, [&](Sequence& sequence) {
        WriteAll(sequence, sequence.Seed() % kTrees);
        for (int32_t i = 0; i < steps && !HasFailure(); i++) {
            Step(sequence);
            // Drops the lines of a step that went well, so that a failure shows those of its own
            // step.
            m_lines.Take();
        }
        // After a failure programs may be in any state, and checking that all is unloaded would
        // only add errors that follow from the first.
        if (HasFailure())
            return;
        CloseAll();
        ExpectAllGone();
    });
}

}  // namespace
