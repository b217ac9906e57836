// Classes that are unloaded while values of them are still in use.
#include "classes/ClassTesting.h"
#include "classes/objects/ClassTypeChecks.h"
#include "core/memory/AllocTracker.h"
#include "types/kinds/refnums/TDUDClassInst.h"

namespace {

// Unloads classes while values, types or other classes still refer to them, and checks who keeps
// what alive. The constructor writes Pump.jqclass with a default of 42; tests load it, take values
// from it and then either remove the library or let the posted work do so. Values count as uses of
// their class until Deflate, and a library whose class is in use dodges removal unless it is
// removed directly. LinkObjWatcher tells whether an object still exists, as plain pointers can't
// be asked after a removal. Several tests end by checking that just the base class of all others
// is left.
class ClassRemovalTest : public ClassTest {
protected:
    ClassRemovalTest()
    {
        const int32_t speed = 42;
        ClassFile("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed")), &speed).Write();
    }
    // Removes the object at once, even if values still use its class. The operation ends with the
    // function, so callers find the work done.
    static void Remove(LinkObj* object)
    {
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        (void)object->RemoveRecurse();
    }
    // Refers to the data of the value itself, so writing through it changes the value. It fits
    // classes whose data begin with an int32_t, like Pump.
    static int32_t& Speed(const UDClassInstPtr& value) { return *static_cast<int32_t*>(value.GetData()); }

    // Loads two classes, each with a value of the other in its data.
    void LoadCircle()
    {
        // Makes the type from the name alone. This is what makes the circle possible, since
        // neither class exists when the files are written.
        const auto of = [this](const char* name) {
            uint8_t text[256];
            EXPECT_EQ(QualifiedNameToPStrHack(QualifiedName(name), text), kNoErr);
            return TDR(TDRUDClassInst(0, m_context, text, nullptr));
        };
        for (const auto& [name, other] : {std::pair("A.jqclass", "B.jqclass"), {"B.jqclass", "A.jqclass"}})
            ClassFile(name, TDRCluster(TDWCluster("data") << of(other))).Write();
        m_a = LoadClass("A.jqclass"), m_b = LoadClass("B.jqclass");
        ASSERT_TRUE(m_a && m_b && m_a->GetClass() && m_b->GetClass()) << m_err;
        // Each control gets a reference to the private data of the other class, so that the
        // libraries depend on each other in both directions.
        for (const auto& [holder, held] : {std::pair(m_a, m_b), {m_b, m_a}}) {
            auto* const control = static_cast<KQLinkObj*>(holder->GetPrivDataCtlUnit()->m_linkObj);
            EXPECT_EQ(LinkRef::CompleteCreation(new KQToUDClassAPILinkRef(held->APIs().MakeClassAPIIdentity(kAPIPrivateData, ""), control), nullptr, true), kNoErr);
        }
        // The classes are patched once both references exist, as each needs the other to be
        // complete.
        EXPECT_EQ(ClassCreation::UDClassPatchAll(nullptr), kNoErr);
    }
    UDClassLibrary *m_a = nullptr, *m_b = nullptr;
};

TEST_F(ClassRemovalTest, SharesDefaultsUntilTheyAreWritten)
{
    UDClassLibrary* const library = LoadClass("Pump.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err;
    OMUDClass* const cls = library->GetClass();
    UDClassInstPtr a, b;
    // No data are copied yet: the value points to the default of the class, 42.
    a.PointToDefaultDefault(cls);
    EXPECT_EQ(Speed(a), 42);
    EXPECT_TRUE(a.IsDefaultDefault());
    EXPECT_EQ(UDClassInstPtr::Copy(a, &b, nullptr), kNoErr);
    // The value must get its own data before it is written. Otherwise the 7 would also appear in b
    // and in the default of the class.
    EXPECT_EQ(a.SeparateFromDefaultDefault(), kNoErr);
    Speed(a) = 7;
    EXPECT_EQ(Speed(b), 42);
    EXPECT_TRUE(UDClassInstPtr::NotEqual(a, b));
    // The order follows the data: 7 comes before 42, so the result is negative.
    EXPECT_LT(UDClassInstPtr::CompareData(a, b), 0);
    // Both values count, whether they have their own data or still share the default.
    EXPECT_EQ(cls->InflationCount(), 2);
    EXPECT_TRUE(library->ShouldDodgeRemoval());
    (void)a.Deflate(true);
    (void)b.Deflate(true);
    EXPECT_EQ(cls->InflationCount(), 0);
    EXPECT_FALSE(library->ShouldDodgeRemoval());
    // Nothing here asks for the removal. The library goes by itself in the posted work after its
    // last value is gone, so the watcher must be set before that work runs.
    const LinkObjWatcher watcher(library);
    EXPECT_GT(m_main.RunPosted(), 0);
    EXPECT_FALSE(watcher.Get()) << "the class is no longer used, but is still loaded";
}

// A program makes a value just when the engine has decided to unload the class.
TEST_F(ClassRemovalTest, TakesTheWholeClassOrNothing)
{
    // The lambda below captures nothing, so it can reach the value and the class just because they
    // are static.
    static UDClassInstPtr value;
    static OMUDClass* cls;
    UDClassLibrary* const library = LoadClass("Pump.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err;
    cls = library->GetClass();
    const LinkObjWatcher itself(library), control(library->GetPrivDataCtlUnit()->m_linkObj);
    gAllocRefuseProc = [](size_t size) {  // called when the library, which was asked first, gets its place among the objects to be deleted
        // The value is made while the library is marked as being removed but not yet as to be
        // deleted. The test of value.instance makes this happen once.
        if (size == sizeof(LinkObj*) && cls->GetLibrary()->HasFlags(kObjBeingRemoved) && !cls->GetLibrary()->HasFlags(kObjNeedsRemove) && !value.instance)
            value.PointToDefaultDefault(cls);
        // No allocation is refused. The hook just serves to act at this moment.
        return false;
    };
    (void)library->Purge(0, 0);
    // The hook is taken out before anything else allocates memory.
    gAllocRefuseProc = nullptr;
    EXPECT_TRUE(value.instance);
    // Either outcome is fine, as long as the library and its control share it. A library without
    // its control would be half a class.
    EXPECT_EQ(bool(itself.Get()), bool(control.Get()));
    (void)value.Deflate(true);
}

// A value outside of units, for example in a queue, stays unchanged when its class is unloaded. The class can be loaded again beside it.
TEST_F(ClassRemovalTest, LeavesValuesUsable)
{
    UDClassLibrary* const library = LoadClass("Pump.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err;
    // The type is kept apart from the library. It is resolved while the class is loaded, not
    // resolved after the removal, and resolved again when a class of the same name comes back.
    const TDR type = library->GetClass()->GetInstanceType();
    UDClassInstPtr value, copy;
    value.PointToDefaultDefault(library->GetClass());
    ASSERT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
    Speed(value) = 7;
    EXPECT_EQ(TDRContainsUnresolvedForDiagUDClass(type), kNoErr);
    Remove(library);
    EXPECT_EQ(TDRContainsUnresolvedForDiagUDClass(type), kNotResolvedErr);
    EXPECT_EQ(Speed(value), 7);
    // Copying must work from the value alone, as the library of its class is gone by now.
    EXPECT_EQ(UDClassInstPtr::Copy(value, &copy, nullptr), kNoErr);
    EXPECT_EQ(Speed(copy), 7);

    UDClassLibrary* const again = LoadClass("Pump.jqclass");
    ASSERT_TRUE(again && again->GetClass()) << m_err << testing::PrintToString(m_lines.Take());
    EXPECT_FALSE(again->GetClass()->IsPlaceholder());
    EXPECT_EQ(TDRContainsUnresolvedForDiagUDClass(type), kNoErr);
    (void)value.Deflate(true);
    (void)copy.Deflate(true);
    // Both values are given up first. Otherwise they would keep the former class, and index 1
    // would not be empty.
    Remove(again);
    EXPECT_EQ(OMUDClassMgr::MMgr->ClassAt(1), nullptr);
}

// A program that reads stored values may still hold the former object of their class.
TEST_F(ClassRemovalTest, IsTheSameForItsChildrenWhenItComesBack)
{
    // Turbo adds no data of its own, so its parent Pump is what matters here.
    ClassFile file("Turbo.jqclass");
    file.parent = "Pump.jqclass";
    file.Write();
    const auto load = [this] {
        UDClassLibrary* const child = LoadClass("Turbo.jqclass");
        return child ? child->GetClass() : nullptr;
    };
    OMUDClass* const first = load();
    ASSERT_TRUE(first) << m_err;
    OMUDClass* const former = first->GetParentClass();
    // This reference keeps the former class readable after its library is gone; held gives it back
    // at the end of the test.
    former->AddRef();
    const AutoRelease<OMUDClass> held(former);
    const LinkObjWatcher parent(former->GetLibrary());
    Remove(first->GetLibrary());
    // Removing the child may already have taken the parent along, so the watcher is asked first.
    if (parent.Get())
        Remove(parent.Get());
    OMUDClass* const child = load();
    ASSERT_TRUE(child) << m_err;
    // The check below means something only if Pump was really made anew and is another object.
    ASSERT_NE(child->GetParentClass(), former);
    // The class is recognised although the object differs, but the relation has one direction:
    // Turbo descends from the former Pump, not the other way round.
    EXPECT_EQ(child->CheckIsSameOrDescendant(former), kNoErr);
    EXPECT_EQ(former->CheckIsSameOrDescendant(child), kWrongClassErr);
}

// Code for the new class would find other data in a former value.
TEST_F(ClassRemovalTest, IsAnotherClassIfItsDataHaveChanged)
{
    UDClassLibrary* const library = LoadClass("Pump.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err;
    OMUDClass* const former = library->GetClass();
    former->AddRef();
    const AutoRelease<OMUDClass> held(former);
    Remove(library);
    // The name is the same, but a string now comes first, where values of the former class have
    // their number.
    ClassFile("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWString("name") << TDWInt32("speed"))).Write();
    UDClassLibrary* const again = LoadClass("Pump.jqclass");
    ASSERT_TRUE(again && again->GetClass()) << m_err;
    ASSERT_NE(again->GetClass(), former);
    EXPECT_EQ(former->CheckIsSameOrDescendant(again->GetClass()), kWrongClassErr);
}

TEST_F(ClassRemovalTest, LetsGoOfClassesThatHoldEachOther)
{
    LoadCircle();
    const LinkObjWatcher watchA(m_a), watchB(m_b);
    UDClassInstPtr value;
    value.PointToDefaultDefault(m_a->GetClass());
    // The value is one of A. It must protect B, too, since the data of A contain a value of B.
    EXPECT_TRUE(m_b->ShouldDodgeRemoval());
    (void)value.Deflate(true);
    (void)m_main.RunPosted();
    // The two classes still refer to each other, so waiting until nobody refers to them would keep
    // both forever. They have to be recognised as used by nobody else.
    EXPECT_FALSE(watchA.Get());
    EXPECT_FALSE(watchB.Get());
    EXPECT_EQ(OMUDClassMgr::MMgr->ClassAt(1), nullptr);
}

// Once the first class is unloaded, the second may be unloaded, too, and keeps nothing of the first in memory.
TEST_F(ClassRemovalTest, TakesOneOfACircle)
{
    LoadCircle();
    const LinkObjWatcher watchB(m_b);
    UDClassInstPtr value;
    value.PointToDefaultDefault(m_b->GetClass());
    // A is removed directly, although B still refers to it and is in use through the value.
    Remove(m_a);
    // The value keeps B loaded without A. Once it is gone, the posted work must unload B as well.
    EXPECT_TRUE(m_b->ShouldDodgeRemoval());
    (void)value.Deflate(true);
    (void)m_main.RunPosted();
    EXPECT_FALSE(watchB.Get());
    EXPECT_EQ(OMUDClassMgr::MMgr->ClassAt(1), nullptr);
}

// Data that are read before their class is loaded wait in a placeholder.
TEST_F(ClassRemovalTest, ReadsDataWhenTheClassComes)
{
    UDClassLibrary* library = LoadClass("Pump.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err;
    const TDR type = library->GetClass()->GetInstanceType();
    std::string digits;
    {
        // The value lives in this block just to get its stored form, and is gone before the
        // library is removed. The 7 differs from the default of 42, so a value that was merely
        // reset would be noticed.
        TestDatum value(type);
        Speed(*static_cast<UDClassInstPtr*>(value.Data())) = 7;
        digits = value.Digits();
    }
    Remove(library);
    // The stored form is read while no library offers the class, so the value gets a placeholder
    // as its class.
    TestDatum waiting(type, digits.c_str());
    UDClassInstPtr& value = *static_cast<UDClassInstPtr*>(waiting.Data());
    ASSERT_TRUE(value);
    EXPECT_TRUE(value.GetClass()->IsPlaceholder());
    EXPECT_EQ(waiting.Digits(), digits) << "the value must be kept as it was stored";
    library = LoadClass("Pump.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err << testing::PrintToString(m_lines.Take());
    EXPECT_FALSE(library->GetClass()->IsPlaceholder());
    // The loaded class must take over the waiting value with its 7, so the stored form stays the
    // same.
    EXPECT_EQ(waiting.Digits(), digits);
}

}  // namespace
