/*
 * Checks how class ids lead to shared class objects: which manager serves an id, what name and
 * parent a class gets, and what is answered for ids without a class. The fixture starts the
 * services for each test, and its helpers build ids from class numbers and element types. GetClass
 * makes classes on request here, so several tests ask twice and compare pointers. Later tests let
 * allocations fail and let threads compete for the same classes. The tests named JQObjClasses and
 * IsARefnum call plain lookup functions and do without the fixture.
 */
#include "objects/InstrumentClassMgrs.h"
#include "objects/IsARefnum.h"
#include "objects/JQObjClassMgr.h"
#include "objects/OMIds.h"
#include "objects/OMLinker.h"
#include "objects/StartedClasses.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDBasicDAZu.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <thread>

class ObjManagersTest : public testing::Test {
protected:
    static TDROMId Object(int16_t classId, const TDR& element = TDR()) { return TDRJQObjRefnum(classId, element).GetDAZu(); }
    // An error from the lookup becomes the text "none", so that a test can compare names and
    // failures in the same way.
    static std::string NameOf(const TDROMId& id)
    {
        std::string name;
        return ObjManagers::GetClassDataName(id, &name) ? "none" : name;
    }

    // The function type grows by one element in each round, so no two ids share an element type:
    // for a count of 3, the functions have one, two and three elements. The type is cloned before
    // the check-in because the next round still adds to it.
    static std::vector<TDROMId> ObjectsOfTypes(int16_t classId, int32_t count)
    {
        std::vector<TDROMId> ids;
        TDWFunction type("");
        while (int32_t(ids.size()) < count) {
            type << GetiL();
            ids.push_back(Object(classId, type.CloneOrCheckOut().CheckIn()));
        }
        return ids;
    }

    const StartedClasses m_services;
};

TEST_F(ObjManagersTest, TheClassTableBecomesATree)
{
    for (int32_t i = 0; i < gNumJQObjs; i++) {
        const JQObjClassRec& rec = gJQObjs[i];
        const TDROMId id = GetDAZuForJQClassId(rec.classId);
        OMClass* const cls = ObjManagers::GetClass(id);
        ASSERT_TRUE(cls) << rec.name;
        ASSERT_EQ(TDRJQObjDAZu(cls->GetId()).GetClassID(), rec.classId);
        // The name holds the row in gJQObjs and not the class number, so moving rows changes the
        // names.
        ASSERT_EQ(cls->GetDataName(), "JQObj" + std::to_string(i));
        // Pointers are compared, so asking for the parent by its id has to give the very object
        // that the child is linked to.
        ASSERT_EQ(cls->GetFirstParent(), ObjManagers::GetClass(GetDAZuForJQClassId(rec.parentId))) << rec.name;
        ASSERT_EQ(cls->flags, rec.classId == 123 ? OMClass::kScene : 0u);
    }
    EXPECT_TRUE(ObjManagers::IsParent(Object(3), Object(8)));  // Generic and Boolean
    // The first argument is the ancestor and the second the descendant; swapping them turns the
    // answer round.
    EXPECT_FALSE(ObjManagers::IsParent(Object(8), Object(3)));
    EXPECT_FALSE(GetDAZuForJQClassId(16384));
    // The caller owns the linker manager that it asked for and has to release it.
    OMLinkerMgr* const linker = ObjManagers::GetClassMgr(Object(3))->CreateLinkerMgr();
    linker->Release();
}

TEST_F(ObjManagersTest, ListsShowClassesThatNobodyHasAskedFor)
{
    constexpr int16_t kSceneNode = 104;  // the parent class of lights, objects and clip planes
    OMRefList<OMClass*> children;
    OMClassMgr* const mgr = ObjManagers::GetClassMgr(Object(kSceneNode));
    // Only class 104 has been asked for by this test, so the call itself has to supply the three
    // children.
    EXPECT_EQ(mgr->GetChildren(ObjManagers::GetClass(Object(kSceneNode)), &children), kNoErr);
    EXPECT_EQ(children.Count(), 3);
}

TEST_F(ObjManagersTest, EachInterfaceOfAUnitGetsItsClassOnce)
{
    // The two ids are built separately from equal types. They have to lead to one class object, or
    // comparing class pointers would mean nothing.
    const TDROMId first = Object(2, GetFctnTD()), again = Object(2, GetFctnTD());
    const OMClass* const cls = ObjManagers::GetClass(first);
    ASSERT_TRUE(cls);
    EXPECT_EQ(ObjManagers::GetClass(again), cls);
    // The prefix has 18 characters, and what follows it is left open.
    EXPECT_EQ(cls->GetDataName().substr(0, 18), "KQ Interface Type ");
    EXPECT_EQ(cls->GetFirstParent(), ObjManagers::GetClass(Object(2)));
}

TEST_F(ObjManagersTest, StrictControlsAreHiddenChildrenOfTheirClass)
{
    // With an element type, class 17 becomes a class of its own below the plain one. It shares the
    // name of its parent, so a name alone doesn't tell the two apart; IsSameClass does.
    const TDROMId strict = Object(17, GetiL());
    const OMClass* const cls = ObjManagers::GetClass(strict);
    ASSERT_TRUE(cls);
    EXPECT_EQ(NameOf(strict), NameOf(Object(17)));
    EXPECT_FALSE(cls->IsClassVisible());
    EXPECT_TRUE(ObjManagers::IsParent(Object(17), strict));
    EXPECT_FALSE(ObjManagers::IsSameClass(Object(17), strict));
}

TEST_F(ObjManagersTest, EveryKindHasItsManager)
{
    const TDROMId visa = TDRVisaRefnum("Instr").GetDAZu(), ivi = TDRIVIRefnum("Scope").GetDAZu(), nobody = TDRBasicDAZu(kRefByteStream);
    int32_t created = 0;
    // No class comes back, and yet the counter goes from 0 to 1. Callers have to test the pointer
    // and not the counter.
    EXPECT_EQ(ObjManagers::GetClass(ivi, nullptr, &created), nullptr);
    EXPECT_EQ(created, 1);
    // Two unknown classes of one kind count as the same, so a true answer doesn't prove that the
    // class exists.
    EXPECT_TRUE(ObjManagers::IsSameClass(visa, TDRVisaRefnum("Serial").GetDAZu()));  // none of the two classes is known
    // Adding a class again is no error and makes no second entry: the class stays at index 0, and
    // index 1 is empty.
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(ObjManagers::AddClass(visa, "Instrument", "", ""), kNoErr);
    EXPECT_EQ(NameOf(visa), "Instrument");
    EXPECT_EQ(ObjManagers::GetClassMgr(visa)->ClassAt(1), nullptr);
    EXPECT_EQ(NameOf(DAZuFromTDR(GetEventRegRefTD())), "EventReg");

    TDROMId parent;
    // For this kind, adding a class and asking for a parent both answer 1112, and the failing name
    // lookup shows as "none".
    EXPECT_EQ(ObjManagers::AddClass(nobody, "", "", ""), 1112);
    EXPECT_EQ(OMGetFirstParent(nobody, &parent), 1112);
    EXPECT_EQ(NameOf(nobody), "none");
    EXPECT_EQ(ObjManagers::GetClassMgr(TDROMId()), nullptr);
    // The managers of the fixture are running at this point, and Create answers kArgErr.
    EXPECT_EQ(ObjManagers::Create(), kArgErr);
}

TEST_F(ObjManagersTest, AllUserEventsAreOfTheFirstClass)
{
    const TDROMId one = DAZuFromTDR(GetUserEventRefTD());
    EXPECT_EQ(ObjManagers::AddClass(one, "First", "", ""), kNoErr);
    // The second call succeeds, but the name given first stays. A caller can't rename the class in
    // this way.
    EXPECT_EQ(ObjManagers::AddClass(one, "Second", "", ""), kNoErr);
    EXPECT_EQ(NameOf(one), "First");
}

TEST_F(ObjManagersTest, EventsOfLibrariesAreCheckedFirst)
{
    AutoDSHandle<LStrHandle> kind, cls;
    ASSERT_EQ(CToLHStr("Kind", kind.Slot()), kNoErr);
    ASSERT_EQ(CToLHStr("Class", cls.Slot()), kNoErr);
    // Each of these calls has something that is refused before any class is looked up: the number
    // 0, a null kind, or kRefVisa as the kind of refnum.
    EXPECT_EQ(OMEventFired(0, kind, cls, 1, nullptr), kArgErr);
    EXPECT_EQ(OMEventFired(1, nullptr, cls, 1, nullptr), kArgErr);
    EXPECT_EQ(OMEventFired2(1, kRefVisa, kind, cls, 1, nullptr), kArgErr);
    // These arguments pass the checks, so the answer changes to 1113. The test has added no class
    // for these names.
    EXPECT_EQ(OMEventFired(1, kind, cls, 1, nullptr), 1113);
    EXPECT_EQ(OMFlushPendingEvents(1, kRefVisa, kind, cls), kArgErr);
}

// Each attempt asks for another class, as a class that was made before makes the next request succeed.
TEST_F(ObjManagersTest, ClassesAreMadeWithTheirParentOrNotAtAll)
{
    for (const int16_t classId : {2, 17}) {
        const std::vector<TDROMId> ids = ObjectsOfTypes(classId, 50);
        auto id = ids.begin();
        // Each attempt uses up one id, so the 50 ids have to outnumber the attempts that the
        // helper makes.
        ForEachFailingAllocation([&] { return ObjManagers::GetClass(*id++) != nullptr; });
        // The ids of failed attempts are asked for again too. A class that had been left behind
        // without its parent would show up here.
        for (const TDROMId& each : ids) {
            const OMClass* const cls = ObjManagers::GetClass(each);
            ASSERT_TRUE(cls);
            EXPECT_TRUE(cls->GetFirstParent());
        }
    }
}

// Threads ask for classes while other threads make them and add parents.
TEST_F(ObjManagersTest, ThreadsShareTheClasses)
{
    const std::vector<TDROMId> interfaces = ObjectsOfTypes(2, 200);
    std::vector<std::thread> threads;
    // The number t is captured by value because the loop goes on changing it while the threads
    // run. The rest is captured by reference, which works as the threads are joined before the
    // vectors go away.
    for (int32_t t = 0; t < 4; t++)
        threads.emplace_back([&, t] {
            for (int32_t i = 0; i < 200; i++) {
                const TDROMId own = TDRVisaRefnum(("Class" + std::to_string(i)).c_str()).GetDAZu();
                const TDROMId parent = TDRVisaRefnum(("Class" + std::to_string(i / 2)).c_str()).GetDAZu();
                (void)ObjManagers::AddClass(own, "Instrument", "", "");
                // Class 0 is left out, as 0 / 2 is 0 and it would become its own parent. For the
                // others, i / 2 is smaller than i, so this thread has already added the parent.
                // Threads 1 and 3 add parents while 0 and 2 only look.
                if (i && t % 2)
                    (void)ObjManagers::AddParentForClassId(own, parent, kOMDerives);
                EXPECT_TRUE(ObjManagers::GetClass(own));
                (void)ObjManagers::IsParent(parent, own);
                // The first thread that asks for the class makes it.
                EXPECT_EQ(ObjManagers::GetClass(interfaces[i])->GetFirstParent(), ObjManagers::GetClass(Object(2)));
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    // Four threads added the same 200 names, so the indexes end at 199.
    EXPECT_EQ(ObjManagers::GetClassMgr(TDRVisaRefnum("Instr").GetDAZu())->ClassAt(200), nullptr);
    // The link is indirect: 199, 99, 49, 24, 12, 6, 3, 1, 0.
    EXPECT_TRUE(ObjManagers::IsParent(TDRVisaRefnum("Class0").GetDAZu(), TDRVisaRefnum("Class199").GetDAZu()));
}

TEST(JQObjClasses, InheritFromEachOther)
{
    // A class counts as inheriting from itself, and numbers without a class, such as -1, 45 and
    // 999, inherit from nothing.
    struct { int32_t cls, base; bool inherits; } cases[] = {{8, 6, true}, {6, 8, false}, {3, 3, true}, {999, 3, false}, {-1, 3, false}, {45, 3, false}};
    for (const auto& c : cases)
        EXPECT_EQ(JQObjClassInherits(c.cls, c.base), c.inherits) << c.cls << " from " << c.base;
    // The answer for 16384 is true although that number has no row in the table, so true doesn't
    // promise that a lookup will succeed.
    for (const auto& [cls, has] : {std::pair(118, false), {85, false}, {6, true}, {16384, true}})
        EXPECT_EQ(JQClassHasSubType(cls), has) << cls;
    for (int32_t unused : {0, 45, 289, 290, 16383, 16384, 16537, 16538, 0x7FFFFFFF})
        EXPECT_EQ(GetObjInfoTableIdx(unused), -1) << unused;
    EXPECT_EQ(GetObjInfoTableIdx(132), gNumJQObjs - 1);
}

TEST(JQObjClasses, MembersAreFoundUpwards)
{
    // The search starts at class 8 and climbs to its ancestors, so the owner can be another class
    // than the one asked about. It doesn't go down: class 6 doesn't find the property of Boolean.
    EXPECT_STREQ(FindPropertyOwner(8, 0x6332000 + 61)->name, "Control");
    EXPECT_STREQ(FindPropertyOwner(8, 0x6333801)->name, "Boolean");
    EXPECT_EQ(FindPropertyOwner(6, 0x6333801), nullptr);
    EXPECT_STREQ(FindMethodOwner(81 - 81 + 2, 1000 + 180)->name, "KQ");
    EXPECT_EQ(FindMethodOwner(2, 1000 + 181), nullptr);
}

TEST(JQObjClasses, SomeAreNotOffered)
{
    // Only the address matters, as the test needs some pointer that isn't null.
    static char manager;
    EXPECT_TRUE(IsRefusedClass(91));
    gOMPrivateObjectManager = reinterpret_cast<OMPrivateObjectManager*>(&manager);
    // Class 91 is refused only while the global pointer is null, whereas 105 is refused in both
    // cases.
    EXPECT_FALSE(IsRefusedClass(91));
    EXPECT_TRUE(IsRefusedClass(105));
    // The global outlives this test, so it is set back for the tests that follow.
    gOMPrivateObjectManager = nullptr;
    EXPECT_TRUE(IsControlClass(6));
    EXPECT_FALSE(IsControlClass(2));
    for (int16_t unknown : {0, 45, 63, 135})
        EXPECT_EQ(GetJQObjInfo(unknown), nullptr) << unknown;
    EXPECT_EQ(GetJQObjInfo(134)->classNumber, 30308u);
}

TEST(IsARefnum, AsksTheOwnerOfTheKind)
{
    DebugLines lines;
    EXPECT_EQ(CallIsARefnumFunction(1, nullptr, 5, 0), 0);
    EXPECT_EQ(RegisterIsARefnumFunction(1, nullptr), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "CallIsARefnumFunction : bad refnum kind = 1"},
                                                    {2, "RegisterIsARefnumFunction : fnPtr should not be NULL"}}));
    // A kind can be registered again: the second call returns no error either.
    EXPECT_EQ(RegisterIsARefnumFunction(kRefFIFO, IsGenericRefNum), kNoErr);
    EXPECT_EQ(RegisterIsARefnumFunction(kRefFIFO, IsDeviceRefNum), kNoErr);
    EXPECT_EQ(CallIsARefnumFunction(kRefFIFO, nullptr, 12345, 0), 1);
}
