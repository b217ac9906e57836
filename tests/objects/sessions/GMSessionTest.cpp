/*
 * Checks the life of sessions behind refnums: opening through a library, registering sessions that
 * a caller already has, closing, disposing, and clean-up when a program ends. A class is
 * registered with its library and procedure names, an entry in the type map refers to that class,
 * and GMOpenSesn gets the index of the entry. The test library numbers sessions from 101 and
 * counts opens and closes, which the tests compare. Programs and the small drivers in between
 * stand for running units and slow, busy or throwing devices. Threads and failing memory come on
 * top.
 */
#include "objects/sessions/GMSession.h"
#include "components/SlowCalls.h"
#include "core/memory/AutoDeletor.h"
#include "external/Installed.h"
#include "objects/ObjMgrImports.h"
#include "objects/StartedClasses.h"
#include "objects/sessions/ClassDefinition.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/RunningContext.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <algorithm>
#include <gmock/gmock.h>
#include <thread>

namespace {
class GMSessionTest : public testing::Test {
protected:
    GMSessionTest()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        InstallModule("sessions.out");
        EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "Meter", "sessions.out", "SesnOpen", "SesnClose", -1, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
        EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "Broken", "sessions.out", "SesnRefuse", "SesnClose", -1, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
        // The order fixes the indexes in the map: Meter is 0 and Broken is 1.
        for (const char* const name : {"Meter", "Broken"})
            EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", name)), 0)), kNoErr);
        EXPECT_EQ(LoadExternalLib("sessions.out", &m_library), kNoErr);
    }
    ~GMSessionTest() { UnloadExternalLib(m_library); }

    // Finds or makes the object without opening a session. The type is an index in the map, with 0
    // for Meter.
    RefObject* Named(const char* name, int32_t type = 0)
    {
        LStrHandle text = NewLStrFromStdString(name);
        RefObject* object = nullptr;
        EXPECT_EQ(RefObjFindOrCreate(*text, &object, m_map.GetTME(type).GetTD(), kTakesLock, nullptr, nullptr), kNoErr);
        DSDisposeHandle(reinterpret_cast<UHandle>(text));
        return object;
    }
    int32_t CountOf(bool closed)
    {
        int32_t (*count)(int32_t) = nullptr;
        // The counters live in the library, so its own function has to be asked for them.
        EXPECT_EQ(LoadExternalFunc("SesnCount", &m_library, reinterpret_cast<void**>(&count)), kNoErr);
        return count(closed);
    }
    static uint32_t SessionOf(const RefObject* refnum)
    {
        // Sessions in these tests don't have the number 9, so a lookup that left the variable
        // untouched would be noticed.
        uint32_t session = 9;
        EXPECT_EQ(GMCookieToSesn(refnum, &session, nullptr), kNoErr);
        return session;
    }

    // The entry comes after those of the constructor, so the first class added in a test has index
    // 2.
    void RegisterMeter(const char* name, int32_t cleanupMode)
    {
        EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", name, "sessions.out", "SesnOpen", "SesnClose", cleanupMode, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
        EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", name)), 0)), kNoErr);
    }

    // Declared first and therefore destroyed last: the map still has its services when it goes
    // away.
    StartedClasses m_classes;
    DebugLines m_reports;
    DSTM m_map;
    ExtLib_t* m_library = nullptr;
};

// Plays programs that end: calls the clean-up procedures that were registered while they ran.
class Programs : public IObjMgrImports {
public:
    // Takes the place of the running system for the whole process, so only one object of this
    // class may exist at a time. The destructor leaves no provider behind.
    Programs() { Component<IObjMgrImports>::Provide(this); }
    ~Programs() { Component<IObjMgrImports>::Provide(nullptr); }

    Gexon* GetRunningTopLevelUnit() override { return running; }
    // Both forms share one list. An entry has exactly one of the two procedures, and End calls the
    // one that isn't null.
    int32_t SetCleanupProc(void (*proc)(void*), void* refnum, int32_t mode) override { return Set({running, refnum, proc, nullptr}, mode); }
    int32_t SetCleanupProcWithKQ(void (*proc)(void*, Gexon*), void* refnum, int32_t mode) override { return Set({running, refnum, nullptr, proc}, mode); }
    void End(Gexon* unit)
    {
        // No unit counts as running while its clean-up procedures are called.
        running = nullptr;
        // The search starts afresh each time because a procedure may add or remove entries.
        while (true) {
            const auto found = std::ranges::find(entries, unit, &Entry::unit);
            if (found == entries.end())
                return;
            // The entry is copied and erased before the call. A procedure that changes the list
            // would make the iterator invalid, and an entry left in place would be found again.
            const Entry entry = *found;
            entries.erase(found);
            entry.proc ? entry.proc(entry.refnum) : entry.procWithUnit(entry.refnum, unit);
        }
    }

    struct Entry {
        Gexon* unit;
        void* refnum;
        void (*proc)(void*);
        void (*procWithUnit)(void*, Gexon*);
    };
    std::vector<Entry> entries;
    Gexon* running = nullptr;

private:
    // A mode other than 0 adds an entry, and 0 removes one. The result is 1 if the list has
    // changed and 0 if there was nothing to remove.
    int32_t Set(const Entry& entry, int32_t mode)
    {
        if (mode)
            return entries.push_back(entry), 1;
        // The unit isn't compared, so a removal takes the first entry with this refnum and
        // procedure, whichever unit added it.
        const auto isSame = [&](const Entry& e) { return e.refnum == entry.refnum && e.proc == entry.proc && e.procWithUnit == entry.procWithUnit; };
        const auto found = std::ranges::find_if(entries, isSame);
        if (found == entries.end())
            return 0;
        entries.erase(found);
        return 1;
    }
};
// The number only tells units apart. It is no address of an object and may not be followed.
Gexon* Unit(uintptr_t number) { return reinterpret_cast<Gexon*>(number); }
}  // namespace

TEST_F(GMSessionTest, IsOpenedOnceAndClosedOnce)
{
    RefObject* refnum = Named("dev1");
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(GMOpenSesn("Meters", "Meter", kRefUserDefined, &refnum, &m_map, 0, true), kNoErr);
    EXPECT_EQ(CountOf(false), 1);
    // The library adds its count of opens to 100, so 101 is the first session. The second open
    // found it in place and didn't reach the library.
    EXPECT_EQ(SessionOf(refnum), 101u);
    EXPECT_EQ(SessionOf(Named("dev1")), 101u);
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    // Closing a closed session is no error, but the library isn't called again.
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    EXPECT_EQ(CountOf(true), 1);
    EXPECT_EQ(SessionOf(refnum), 0u);
    // A number that is no refnum gives session 0, and closing it succeeds without effect.
    EXPECT_EQ(SessionOf(reinterpret_cast<RefObject*>(0x1234)), 0u);
    EXPECT_EQ(GMCloseSesn(reinterpret_cast<RefObject*>(0x1234)), kNoErr);

    RefObject* broken = Named("dev2", 1);
    // The library's own error comes back unchanged, and the object stays without a session.
    EXPECT_EQ(GMOpenSesn("Meters", "Broken", kRefUserDefined, &broken, &m_map, 1, true), 79);
    EXPECT_EQ(SessionOf(broken), 0u);
    EXPECT_EQ(GMOpenSesn("Others", "Meter", kRefUserDefined, &broken, &m_map, 0, true), kArgErr);
}

TEST_F(GMSessionTest, IsOpenedByOneThread)
{
    RefObject* const refnum = Named("dev1");
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 4; i++)
        threads.emplace_back([&] {
            // The call takes the address of the refnum, so each thread passes a variable of its
            // own.
            RefObject* own = refnum;
            EXPECT_EQ(GMOpenSesn("Meters", "Meter", kRefUserDefined, &own, &m_map, 0, true), kNoErr);
            EXPECT_EQ(SessionOf(own), 101u);
        });
    for (std::thread& thread : threads)
        thread.join();
    // All threads had to wait for the one that opened; a second open would have given 102 to
    // somebody.
    EXPECT_EQ(CountOf(false), 1);
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
}

TEST_F(GMSessionTest, LibrariesRegisterTheirOwn)
{
    const auto text = [](const char* s) { return NewLStrFromStdString(s); };
    LStrHandle name = text("img"), kind = text("Cameras"), cls = text("Camera"), library = text("sessions.out"), close = text("SesnClose");
    RefObject* refnum = nullptr;
    // The kind is missing, so the call is refused.
    EXPECT_EQ(UDRegisterSesn(name, 555, nullptr, cls, &refnum, -1, library, 1, nullptr, close), kArgErr);
    EXPECT_EQ(UDRegisterSesn(name, 555, kind, cls, &refnum, -1, library, 1, nullptr, close), kNoErr);
    EXPECT_EQ(SessionOf(refnum), 555u);
    // The same name leads to the same object, which now holds 556. The session 555 is dropped
    // without a call to the library, as the single close counted below shows.
    EXPECT_EQ(UDRegisterSesn(name, 556, kind, cls, &refnum, -1, library, 1, nullptr, close), kNoErr);
    EXPECT_EQ(SessionOf(refnum), 556u);
    LStrHandle found = nullptr;
    EXPECT_EQ(UDCookieToName(&found, &refnum), kNoErr);
    EXPECT_EQ(StdStringFromLStr(found, true), "img");
    EXPECT_EQ(GMDisposeSesnInternal(&refnum), kNoErr);
    EXPECT_EQ(CountOf(true), 1);

    RefObject* unnamed = nullptr;
    EXPECT_EQ(UDRegisterSesn(nullptr, 7, kind, cls, &unnamed, -1, library, 1, nullptr, close), kNoErr);
    EXPECT_EQ(SessionOf(unnamed), 7u);
    // Unregistering gives the object up but leaves the session to its owner, so the count of
    // closes stays at 1. Disposing, as above, does call the close procedure.
    EXPECT_EQ(UDUnregisterSesn(&unnamed), kNoErr);
    EXPECT_EQ(unnamed, nullptr);
    EXPECT_EQ(CountOf(true), 1);
    for (const LStrHandle each : {name, kind, cls, library, close})
        DSDisposeHandle(reinterpret_cast<UHandle>(each));
}

TEST_F(GMSessionTest, TreesOfClassesAreRegisteredOnce)
{
    struct {
        GMRCClassDefinition classes[3];
        uint8_t marks[3][2];
        char kind[8] = "Tree", names[3][8] = {"Root", "Branch", "Leaf"};
    } tree = {};
    // Definitions refer to their parts by the distance from themselves. For a target further ahead
    // in memory, such as the parent, the unsigned difference wraps round, and adding it in 32 bits
    // wraps back.
    const auto offset = [&](const void* to, int32_t from) { return uint32_t(uintptr_t(to) - uintptr_t(&tree.classes[from])); };
    for (int32_t i = 0; i < 3; i++) {
        tree.classes[i].marks = offset(tree.marks[i], i);
        tree.classes[i].kindName = offset(tree.kind, i);
        tree.classes[i].className = offset(tree.names[i], i);
        tree.classes[i].kind = kRefUserDefined;
        // The distance 0 means that there is no parent, and in the next line that there is no
        // child.
        tree.classes[i].parent = i ? offset(&tree.classes[i - 1], i) : 0;
        tree.classes[i].firstChild = i < 2 ? offset(&tree.classes[i + 1], i) : 0;
    }
    // Starts in the middle of the tree, so both the parent and the child have to be reached
    // through the links. The second round finds everything registered and returns no error.
    for (int32_t times = 0; times < 2; times++)
        EXPECT_EQ(GMRegisterRCGenSessionInfoWithParent(&tree.classes[1]), kNoErr);
    const TDRUserDefinedDAZu root(kRefUserDefined, "Tree", "Root"), leaf(kRefUserDefined, "Tree", "Leaf");
    EXPECT_TRUE(ObjManagers::IsParent(root, leaf));
    EXPECT_FALSE(ObjManagers::IsParent(leaf, root));
    // The case of the kind name matters in this lookup.
    EXPECT_EQ(ObjManagers::GetClass(TDRUserDefinedDAZu(kRefUserDefined, "tree", "Root")), nullptr);
    // The registration marks the definitions it has dealt with, here the leaf that was reached
    // from its parent.
    EXPECT_TRUE(tree.marks[2][0]);
}

TEST_F(GMSessionTest, TheLastUnitClosesWhatItShares)
{
    RegisterMeter("Shared", 8);
    Programs programs;
    RefObject* refnum = Named("dev1", 2);
    for (const uintptr_t unit : {1, 1, 2}) {
        programs.running = Unit(unit);
        EXPECT_EQ(GMRegisterSesn(nullptr, 555, &refnum, nullptr, &m_map, 2, 0), kNoErr);
    }
    // Unit 1 registered twice but needs only one clean-up, so there is one entry for each unit.
    EXPECT_EQ(programs.entries.size(), 2u);
    programs.running = Unit(1);
    // Unit 2 still uses the session, so neither this close nor the end of unit 1 may reach the
    // library.
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    programs.End(Unit(1));
    EXPECT_EQ(CountOf(true), 0);
    EXPECT_EQ(SessionOf(refnum), 555u);
    // Now nobody is left, and the session is really closed.
    programs.End(Unit(2));
    EXPECT_EQ(CountOf(true), 1);
    EXPECT_EQ(SessionOf(refnum), 0u);
}

TEST_F(GMSessionTest, AProgramLeavesTheSessionsOfTheNextOne)
{
    RegisterMeter("Own", 2);
    Programs programs;
    programs.running = Unit(1);
    RefObject* refnum = Named("dev1", 2);
    EXPECT_EQ(GMOpenSesn("Meters", "Own", kRefUserDefined, &refnum, &m_map, 2, true), kNoErr);
    // Unit 1 has closed its session itself, so its end has nothing more to close.
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    programs.running = Unit(2);
    EXPECT_EQ(GMOpenSesn("Meters", "Own", kRefUserDefined, &refnum, &m_map, 2, true), kNoErr);
    // The object now holds the session of unit 2. A clean-up that went by the refnum alone would
    // close it here.
    programs.End(Unit(1));
    EXPECT_EQ(CountOf(true), 1);
    programs.End(Unit(2));
    EXPECT_EQ(CountOf(true), 2);
}

// Some devices accept only one session at a time, and are slow to close. So the next program's open has to wait for the close.
TEST_F(GMSessionTest, IsOpenedWhenTheProgramBeforeHasLetGoOfIt)
{
    struct Late : ISlowCalls {
        Late() { Component<ISlowCalls>::Provide(this); }
        ~Late() { Component<ISlowCalls>::Provide(nullptr); }
        // Keeps the call instead of making it, so that the test decides when the slow close
        // happens.
        void Make(const std::function<void()>& made) override { call = made; }
        std::function<void()> call;
    } late;
    Programs programs;
    programs.running = Unit(1);
    RegisterMeter("Left", 8);
    RefObject* refnum = Named("dev1", 2);
    ASSERT_EQ(GMOpenSesn("Meters", "Left", kRefUserDefined, &refnum, &m_map, 2, true), kNoErr);
    programs.End(Unit(1));
    // The end of the program has handed the close over, but the library hasn't been called yet.
    ASSERT_TRUE(late.call);
    std::thread next([&] { EXPECT_EQ(GMOpenSesn("Meters", "Left", kRefUserDefined, &refnum, &m_map, 2, true), kNoErr); });
    // Waits until the other thread has got hold of the object. The check of the session ends the
    // loop too if the open didn't wait at all.
    while (!refnum->isBusy && !SessionOf(refnum))
        std::this_thread::yield();
    // Gives an open that fails to wait the time to reach the library, where the next line would
    // count it.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(CountOf(false), 1);
    // The member is emptied before the call is made, so that it is free for another one.
    std::exchange(late.call, nullptr)();
    next.join();
    EXPECT_EQ(CountOf(true), 1);
    EXPECT_EQ(CountOf(false), 2);
}

// A device that one program at a time can open.
static std::atomic<bool> gIsInUse;
static std::function<void()> gWhileItCloses;
// The exchange tests and takes the device in one step, so of two threads only one gets it.
extern "C" MgErr OpenForOne(LStrHandle*, uint32_t* session) { return *session = 5, gIsInUse.exchange(true) ? kConnBusyErr : kNoErr; }
extern "C" MgErr CloseForOne(uint32_t)
{
    // Runs while the device is still in use. The procedure is taken out first, so that the close
    // at the end of the round doesn't start it again.
    if (gWhileItCloses)
        std::exchange(gWhileItCloses, nullptr)();
    gIsInUse = false;
    return kNoErr;
}

TEST_F(GMSessionTest, IsOpenedWhenAnotherProgramHasClosedIt)
{
    EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "Single", "Quormex", "OpenForOne", "CloseForOne", -1, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
    EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", "Single")), 0)), kNoErr);
    // A session can end by closing or by disposing, and the next open has to wait in both cases.
    for (const bool disposes : {false, true}) {
        RefObject *refnum = Named("dev1", 2), *again = refnum;
        const auto open = [this](RefObject** opened) { return GMOpenSesn("Meters", "Single", kRefUserDefined, opened, &m_map, 2, true); };
        // Tells an open that is still waiting from one that has returned.
        constexpr MgErr kNoneYet = -1;
        std::atomic<MgErr> err = kNoneYet;
        std::thread next;
        uint32_t lasted = 0;
        ASSERT_EQ(open(&refnum), kNoErr);
        gWhileItCloses = [&, begin = MilliSecs()] {
            next = std::thread([&] { err = open(&again); });
            // The hook may return only when the other open has met the busy object or has already
            // finished. Otherwise the device might be free before the open begins.
            while (!again->isBusy && err == kNoneYet)
                std::this_thread::yield();
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            // Measured so that a slow machine isn't taken for a failure: an error is accepted only
            // if the close took more than 900 ms.
            lasted = MilliSecs() - begin;
        };
        EXPECT_EQ(disposes ? GMDisposeSesnInternal(&refnum) : GMCloseSesn(refnum), kNoErr);
        next.join();
        EXPECT_TRUE(!err || lasted > 900) << err << " after " << lasted << " ms";  // programs don't wait for longer than a second
        EXPECT_EQ(GMCloseSesn(again), kNoErr);
    }
}

TEST_F(GMSessionTest, NamesDecideWhichObjectASessionGets)
{
    const auto text = [](const char* s) { return AutoDSHandle<LStrHandle>(NewLStrFromStdString(s)); };
    const auto a = text("a"), b = text("b"), upper = text("A"), kind = text("Cameras"), cls = text("Camera"), library = text("sessions.out"), none = text("");
    const auto registerIt = [&](LStrHandle name, uint32_t session, RefObject** refnum, int32_t unique) {
        return UDRegisterSesnKind3(name, session, kind, cls, kRefUserDefinedTag, refnum, -1, library, 1, none, none, none, none, unique);
    };
    RefObject *first = nullptr, *second = nullptr;
    EXPECT_EQ(registerIt(a, 1, &first, 1), kNoErr);
    // Names that differ only in case get separate objects here.
    EXPECT_EQ(registerIt(upper, 2, &second, 1), kNoErr);
    EXPECT_NE(first, second);
    RefObject* const formerly = second;
    // The refnum passed in belongs to another name. The call moves on to a different object, and
    // the former one is left without a session.
    EXPECT_EQ(registerIt(b, 3, &second, 1), kNoErr);
    EXPECT_NE(second, formerly);
    EXPECT_EQ(SessionOf(formerly), 0u);
    EXPECT_EQ(SessionOf(second), 3u);
    EXPECT_EQ(SessionOf(first), 1u);

    RefObject* late = nullptr;  // is named later
    EXPECT_EQ(registerIt(nullptr, 4, &late, 1), kNoErr);
    const int32_t count = RefObjListCount(false);
    // The name and session belong to an existing object, so the refnum changes to that one and the
    // unnamed object is deleted. That is why the list gets shorter by one.
    EXPECT_EQ(registerIt(a, 1, &late, 1), kNoErr);
    EXPECT_EQ(late, first);
    EXPECT_EQ(RefObjListCount(false), count - 1);

    // The object is found by its session number, and its refnum is no longer valid afterwards.
    // Removing it again finds nothing and is still no error.
    EXPECT_EQ(UDRemoveSesnKind(3, kind, cls, kRefUserDefinedTag, 1), kNoErr);
    EXPECT_FALSE(RefObjLookupRefnum(second, kTakesLock));
    EXPECT_EQ(UDRemoveSesnKind(3, kind, cls, kRefUserDefinedTag, 1), kNoErr);
}

TEST_F(GMSessionTest, SomeLibrariesAreKnown)
{
    const auto text = [](const char* s) { return AutoDSHandle<LStrHandle>(NewLStrFromStdString(s)); };
    const auto images = text("OCULImage7"), tasks = text("FQDAQmx"), cls = text("Thing"), library = text("sessions.out"), none = text("");
    RefObject *image = nullptr, *task = nullptr;
    // The caller names a library and the calling convention 5, but for this kind the class gets
    // another library and the convention 1. The name of the kind takes precedence over the
    // arguments.
    EXPECT_EQ(UDRegisterSesn(nullptr, 1, images, cls, &image, -1, library, 5, none, none), kNoErr);
    EXPECT_EQ(UDRegisterSesnKind(nullptr, 2, tasks, cls, kRefUserDefinedTag, &task, -1, library, 1, none, none), kNoErr);
    const OMRCGenTypeProps* const imageProps = GMGetClassProps(TDRUserDefinedDAZu(kRefUserDefinedTagFlatten, "OCULImage7", "Thing"));
    ASSERT_TRUE(imageProps);
    EXPECT_EQ(imageProps->GetLibraryName(), "FqVisSvc.dll");
    EXPECT_EQ(imageProps->GetCallingConvention(), 1);
    EXPECT_EQ(imageProps->Hook(kProcFlatten).GetName(), "JQ_ImageDTFlatten");
    // The caller gave no such procedure; it comes with the name of the kind.
    EXPECT_EQ(GMGetClassProps(task->sessions[0].id)->Hook(kProcEventFree).GetName(), "DAQUnregisterEvent");
    EXPECT_EQ(GMDisposeSesnPrivate(&image), kNoErr);
    EXPECT_EQ(image, nullptr);
}

extern "C" MgErr OpenThrowing(LStrHandle*, uint32_t*) { throw 5; }

TEST_F(GMSessionTest, ALibraryThatThrowsLeavesTheObjectFree)
{
    EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "Throwing", "Quormex", "OpenThrowing", "", -1, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
    RefObject* refnum = Named("dev1");
    // The exception becomes the error 1138. The second try shows that the object isn't left busy,
    // or this open couldn't reach the library again.
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(GMOpenSesn("Meters", "Throwing", kRefUserDefined, &refnum, &m_map, 0, true), 1138);
}

static std::vector<uint32_t> gContextsOfOpens;
extern "C" MgErr OpenInContext(LStrHandle* name, uint32_t* session, const uint32_t* context)
{
    gContextsOfOpens.push_back(*context);
    *session = 300 + LHStrLen(*name);
    return kNoErr;
}

// The driver has two procedures for opening: the one for a context is preferred.
TEST_F(GMSessionTest, IsOpenedInTheContextOfTheProgramIfTheDriverWantsIt)
{
    // The plain open procedure throws, so choosing it would give 1138 and not the results below.
    EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "InContext", "Quormex", "OpenThrowing", "", -1, kRefUserDefined, 1, nullptr, nullptr, "OpenInContext"), kNoErr);
    EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", "InContext")), 0)), kNoErr);
    RefObject* refnum = Named("dev1", 2);
    EXPECT_EQ(GMOpenSesn("Meters", "InContext", kRefUserDefined, &refnum, &m_map, 2, true), kMemErr);  // no program is running
    // Without a context the driver isn't called at all.
    EXPECT_EQ(gContextsOfOpens.size(), 0u);
    const RunningContext program;  // its context has no application
    EXPECT_EQ(GMOpenSesn("Meters", "InContext", kRefUserDefined, &refnum, &m_map, 2, true), kNoErr);
    EXPECT_THAT(gContextsOfOpens, testing::ElementsAre(0u));
    // The procedure adds the length of the name to 300, and dev1 has four characters.
    EXPECT_EQ(SessionOf(refnum), 304u);
}

static std::vector<RefObject*> gOpenedMeanwhile;
extern "C" MgErr CloseWhileOthersOpen(uint32_t)
{
    const ThMutexHolder hold(gRefObjMutex);
    // The refnums are null and no name is given, so each registration makes a new object with
    // session 7.
    for (RefObject*& refnum : gOpenedMeanwhile)
        EXPECT_EQ(GMRegisterSesnTDR(nullptr, 7, 0, &refnum, TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", "Meter")), -1, nullptr), kNoErr);
    return kNoErr;
}

// While an object is being deleted, other objects are made. One of them gets the old object's place in the table.
TEST_F(GMSessionTest, NewObjectsOutliveTheOneThatEnds)
{
    // There is no procedure for opening, as the session is registered with its number 5.
    EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "Ending", "Quormex", "", "CloseWhileOthersOpen", -1, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
    EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", "Ending")), 0)), kNoErr);
    gOpenedMeanwhile.assign(20, nullptr);
    RefObject *none = nullptr, *refnum = nullptr;
    EXPECT_EQ(GMRegisterSesn(nullptr, 5, &none, &refnum, &m_map, 2, -1), kNoErr);
    // Deleting calls the close procedure, which makes the 20 objects. What is left to do after
    // that call may not touch the one that got the old place.
    EXPECT_EQ(GMDisposeSesnInternal(&refnum), kNoErr);
    EXPECT_EQ(refnum, nullptr);
    for (const RefObject* each : gOpenedMeanwhile)
        EXPECT_EQ(SessionOf(each), 7u);
}

TEST_F(GMSessionTest, WithoutMemoryNothingStaysOpen)
{
    RefObject* refnum = Named("dev1");
    ForEachFailingAllocation([&] {
        const MgErr err = GMOpenSesn("Meters", "Meter", kRefUserDefined, &refnum, &m_map, 0, true);
        // An open either succeeds with a session or fails without one; there is nothing in
        // between.
        EXPECT_EQ(GMRefObjHasOpenSesn(refnum), !err);
        // Memory is granted while the test cleans up and counts, so that only the open meets
        // failures. The procedure is put back before the next attempt.
        const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
        // If memory ran out after the library had opened the session, the failing call must have
        // closed it again.
        EXPECT_EQ(CountOf(false), CountOf(true));
        gAllocRefuseProc = refuse;
        return !err;
    });
}

TEST_F(GMSessionTest, ThreadsLeaveNothingOpen)
{
    constexpr int32_t kNames = 3;
    RefObject* shared[kNames];
    for (int32_t i = 0; i < kNames; i++)
        shared[i] = Named(("dev" + std::to_string(i)).c_str());
    std::vector<std::thread> threads;
    for (int32_t t = 0; t < 8; t++)
        threads.emplace_back([&, t] {
            for (int32_t i = 0; i < 200; i++) {
                // The threads go through the names in a shifted order, so that they meet on
                // different objects.
                RefObject* refnum = shared[(i + t) % kNames];
                EXPECT_EQ(GMOpenSesn("Meters", "Meter", kRefUserDefined, &refnum, &m_map, 0, true), kNoErr);
                const uint32_t session = SessionOf(refnum);
                // Another thread may have closed the session since the open, so 0 is as valid as a
                // number from the library.
                EXPECT_TRUE(session == 0 || session > 100) << session;
                RefObject* own = nullptr;  // sessions without a name aren't opened by the library
                EXPECT_EQ(GMOpenSesn("Meters", "Meter", kRefUserDefined, &own, &m_map, 0, false), kNoErr);
                EXPECT_EQ(GMDisposeSesnPrivate(&own), kNoErr);
                if (i % 3 == 0) {
                    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
                }
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    // Sessions opened after the last close of a name are still there and have to be closed before
    // the counts can match.
    for (RefObject* each : shared)
        EXPECT_EQ(GMCloseSesn(each), kNoErr);
    EXPECT_EQ(CountOf(false), CountOf(true));
    // The objects without a name have been disposed, so only the three shared ones remain.
    EXPECT_EQ(RefObjListCount(false), kNames);
}
