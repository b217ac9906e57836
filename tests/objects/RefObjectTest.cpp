/*
 * Checks the list of named objects that stand behind refnums: when a name and a type lead to an
 * existing object, when a new one is made, and when a refnum stops being valid. Most tests get
 * their objects through the Open helper, which counts as a use of the object each time. The
 * fixture starts the services and disposes all objects at its end. The last test lets a reader
 * mark objects while another thread removes them.
 */
#include "objects/RefObject.h"
#include "core/memory/AutoDeletor.h"
#include "objects/OMIds.h"
#include "objects/StartedClasses.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <thread>

class RefObjectTest : public testing::Test {
protected:
    static RefObject* Open(const char* name, const TDR& type, bool* isNew = nullptr)
    {
        AutoDSHandle<LStrHandle> text;
        EXPECT_EQ(CToLHStr(name, text.Slot()), kNoErr);
        RefObject* object = nullptr;
        // A null handle is passed on as a missing name instead of being followed.
        EXPECT_EQ(RefObjFindOrCreate(text ? *text : nullptr, &object, type, kTakesLock, isNew, nullptr), kNoErr);
        return object;
    }
    static TDR Type(const char* kind, const char* cls) { return TDRUserDefinedRefnum(kind, cls); }

    const StartedClasses m_services;
};

TEST_F(RefObjectTest, OneObjectForEachNameAndType)
{
    RefObject* const visa = Open("COM1", TDRVisaRefnum("Instr"));
    EXPECT_EQ(Open("com1", TDRVisaRefnum("Instr")), visa);
    EXPECT_EQ(visa->useCount, 2);
    // The same two spellings gave one object for the other type above, so whether case matters
    // depends on the type.
    EXPECT_NE(Open("com1", TDRIVIRefnum("Scope")), Open("COM1", TDRIVIRefnum("Scope")));  // logical names mind the case
    EXPECT_NE(Open("", TDRVisaRefnum("Instr")), Open("", TDRVisaRefnum("Instr")));
    // One object for COM1, two for the logical names and two without a name, as objects without a
    // name are never shared.
    EXPECT_EQ(RefObjListCount(true), 5);
    EXPECT_NE(Open("a", Type("Kind", "A")), Open("a", Type("Kind", "B")));
    EXPECT_EQ(Open("a", Type("kind", "a")), Open("A", Type("Kind", "A")));

    RefObject* object = nullptr;
    EXPECT_EQ(RefObjFindOrCreate(nullptr, &object, TDR(), kTakesLock, nullptr, nullptr), kArgErr);
    // Finding nothing is no error here; the caller sees it from the null object.
    EXPECT_EQ(RefObjFindNoCreate(nullptr, &object, TDRVisaRefnum("Instr"), nullptr), kNoErr);
    EXPECT_EQ(object, nullptr);
}

TEST(RefObjects, HaveTheirWindowWhereCompiledCodeReadsIt)
{
    const RefObject object(kRefObjVisa);
    // Measures the distance in bytes from the start of the object. A member added ahead of these
    // fields would shift them and break callers that use the fixed offsets.
    const auto placeOf = [&](const auto& field) { return reinterpret_cast<const char*>(&field) - reinterpret_cast<const char*>(&object); };
    EXPECT_EQ(placeOf(object.windowAddress), 48);
    EXPECT_EQ(placeOf(object.windowSize), 52);
    EXPECT_EQ(placeOf(object.windowSwapsBytes), 56);
}

TEST_F(RefObjectTest, OpenSessionsAnswerForTheirParentClasses)
{
    const TDR base = Type("Kind", "Base"), derived = Type("Kind", "Derived");
    RefObject* const object = Open("a", derived);
    ASSERT_EQ(AllocRefObjSessions(object, 1), kNoErr);
    SetRefObjSessionId(object, DAZuFromTDR(derived), 0);
    // The session belongs to Derived, whose definition points to its parent. A search for Base
    // follows that chain, without minding the case of the class name.
    const RefObjClassDef parent("base", nullptr), child("Derived", &parent);
    object->sessions[0].classDef = &child;
    EXPECT_EQ(Open("a", base), object);
    // A busy object is passed over in the search through parent classes, so a new one is made.
    object->isBusy = true;
    EXPECT_NE(Open("a", base), object);
}

TEST_F(RefObjectTest, RefnumsThatAreNoObjectHaveNoName)
{
    RefObject* const object = Open("Name", TDRVisaRefnum("Instr"));
    AutoDSHandle<LStrHandle> text;
    ASSERT_EQ(CopyRsrcObjNameToStr(object, text.Slot(), -1), kNoErr);
    EXPECT_EQ(LHStrLen(text), 4);
    EXPECT_EQ(ResourceObjNameSubStrCmp(object, reinterpret_cast<ConstPStr>("\4name"), false, true), 0);
    // Null, a small number and an address inside a real object: each has to be turned down without
    // being followed.
    for (uintptr_t number : {uintptr_t(0), uintptr_t(5), uintptr_t(object) + 4}) {
        const auto* const nothing = reinterpret_cast<const RefObject*>(number);
        EXPECT_FALSE(RefObjLookupRefnum(nothing, kTakesLock));
        EXPECT_EQ(ResourceObjNameLength(nothing), 0);
        EXPECT_EQ(GMRefObjHasOpenSesn(nothing), 0);
        // The old text is there so that the null handle afterwards shows that the call has cleared
        // it.
        ASSERT_EQ(CToLHStr("old", text.Slot()), kNoErr);
        EXPECT_EQ(CopyRsrcObjNameToStr(nothing, text.Slot(), -1), kNoErr);
        EXPECT_EQ(text.Get(), nullptr);
    }
    // The marker counts only at the start of the name.
    EXPECT_TRUE(IsUnnamedObj(Open("_unnamedTask<1>", TDRVisaRefnum("Instr"))));
    EXPECT_FALSE(IsUnnamedObj(Open("x_unnamedTask<1>", TDRVisaRefnum("Instr"))));
    DebugLines lines;
    // Positions end at the count minus one, so the count itself is already outside.
    EXPECT_EQ(RefObjAt(RefObjListCount(true), true), nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "Invalid position in list"}}));
}

TEST_F(RefObjectTest, VariablesOfOneNameAreToldApart)
{
    RefObject* const variable = Open("v", Type("Variable", "A"));
    // The call reads the variable from the pointer and replaces it with the new object, so each
    // request starts from a copy.
    RefObject *first = variable, *second = variable;
    ASSERT_EQ(NewUniquifiedRefObj(&first), kNoErr);
    ASSERT_EQ(NewUniquifiedRefObj(&second), kNoErr);
    EXPECT_EQ(second->uniqueNumber, first->uniqueNumber + 1);
    ReleaseUniquifiedRefObj(first, kTakesLock, false);
    RefObject* third = variable;
    ASSERT_EQ(NewUniquifiedRefObj(&third), kNoErr);
    EXPECT_EQ(third, first);  // released objects are used again
    // With true, the object is removed instead of being kept for later use. Its refnum is then
    // unknown, and the next request that starts from it fails with 1055.
    ReleaseUniquifiedRefObj(second, kTakesLock, true);
    EXPECT_FALSE(RefObjLookupRefnum(second, kTakesLock));
    EXPECT_EQ(NewUniquifiedRefObj(&second), 1055);
}

// A marked object isn't deleted. Here, objects are made and deleted while a thread marks them.
TEST_F(RefObjectTest, MarkedObjectsStay)
{
    std::atomic<RefObject*> shown = nullptr;
    std::atomic<bool> ends = false;
    std::thread reader([&] {
        while (!ends)
            if (RefObject* refnum = shown; ObjTableTryMark(refnum)) {
                // The sessions are allocated before the object is shown, so a reader that gets a
                // mark has to see all three. The pointer in shown outlives its object, and then
                // marking has to fail.
                EXPECT_EQ(refnum->sessions.size(), 3u);
                ObjTableUnmark(refnum);
            }
    });
    for (int32_t i = 0; i < 3000; i++) {
        RefObject* const object = Open("", Type("Kind", "A"));
        // The lock covers the steps from allocating the sessions to removing the object.
        const ThMutexHolder hold(gRefObjMutex);
        ASSERT_EQ(AllocRefObjSessions(object, 3), kNoErr);
        ASSERT_NE(object->number, 0u);
        shown = object;
        RemoveRefObj(object);
    }
    ends = true;
    reader.join();
    EXPECT_EQ(RefObjListCount(false), 0);
}
