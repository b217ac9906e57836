// How classes of one family affect each other: when one of them is good or bad, or gets another parent.
#include "classes/ClassTesting.h"
#include "units/RenameUnit.h"

namespace {

// Builds small families of classes from files, changes one member and checks what its relatives,
// names and values make of it. Each class holds a single int32_t whose default is given to Write,
// so the numbers returned by Defaults tell which ancestors a class has and in what order. One test
// forces a class to be bad and good again, one moves a loaded class to other parents, and one
// renames a class and gives its old name to a new one. Files must be written before Load, which
// also brings in the parents they name.
class ClassFamilyTest : public ClassTest {
protected:
    static void Write(const char* name, const char* parent, int32_t value)
    {
        ClassFile file(name, TDRCluster(TDWCluster("data") << TDWInt32("x")), &value);
        file.parent = parent;
        file.Write();
    }
    UDClassLibrary* Load(const char* name)
    {
        UDClassLibrary* const library = LoadClass(name);
        EXPECT_TRUE(library && library->GetClass()) << name << " " << m_err << testing::PrintToString(m_lines.Take());
        return library;
    }
    // Returns the default data of all levels as one list, ancestors first. The division by 4 holds
    // because the classes here contain nothing but int32_t: two levels take 8 bytes and give two
    // numbers, such as {9, 2}.
    static std::vector<int32_t> Defaults(const OMUDClass* cls)
    {
        const auto* const first = static_cast<const int32_t*>(cls->GetDefaultData());
        return {first, first + cls->GetAllLvlTDR().DataSize() / 4};
    }
};

TEST_F(ClassFamilyTest, SharesWhatIsBad)
{
    Write("A.jqclass", "", 1);
    Write("B.jqclass", "A.jqclass", 2);
    Write("C.jqclass", "B.jqclass", 3);
    Write("Aunt.jqclass", "A.jqclass", 4);
    UDClassLibrary *const c = Load("C.jqclass"), *const aunt = Load("Aunt.jqclass");
    ASSERT_TRUE(c && aunt);
    // A and B were not loaded by name. They came with C and are reached through its parents.
    UDClassLibrary *const b = c->GetParentClassLibrary(), *const a = b->GetParentClassLibrary();
    // Gives one character for each of A, B, C and Aunt: "!" for a class that is bad by itself, "x"
    // for one that is bad because of another, "." for a good one.
    const auto badOnes = [&] {
        std::string names;
        for (const UDClassLibrary* const each : {a, b, c, aunt})
            names += each->IsBad() ? each->IsSelfBad() ? "!" : "x" : ".";
        return names;
    };
    EXPECT_EQ(badOnes(), "....");
    // The second round shows that clearing the flag leaves no trace that would change the next
    // result.
    for (int i = 0; i < 2; i++) {
        b->SetClassFlags(kClassForcedBad);
        EXPECT_EQ(b->TestIfSelfChangedGoodBadState(), kNoErr);
        // B alone has a fault of its own. It spreads up to its parent A, down to its child C, and
        // from A to Aunt, which has no direct tie to B.
        EXPECT_EQ(badOnes(), "x!xx");
        EXPECT_EQ(a->RecalculateGoodBadState(), kNoErr);
        EXPECT_EQ(badOnes(), "x!xx") << "checking the classes again gave another result";
        b->ClearClassFlags(kClassForcedBad);
        EXPECT_EQ(b->TestIfSelfChangedGoodBadState(), kNoErr);
        EXPECT_EQ(badOnes(), "....");
    }
}

TEST_F(ClassFamilyTest, TakesAnotherParent)
{
    Write("A.jqclass", "", 1);
    Write("B.jqclass", "A.jqclass", 2);
    Write("New.jqclass", "", 9);
    UDClassLibrary *const child = Load("B.jqclass"), *const other = Load("New.jqclass");
    ASSERT_TRUE(child && other);
    const LibraryHold keepsOther(other);  // keeps it loaded while it has no children
    // The value is made while A is still the parent, and gets its own data, {1, 2}, before the
    // class is replaced.
    UDClassInstPtr value;
    value.PointToDefaultDefault(child->GetClass());
    ASSERT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
    // The base class has no library and adds no data, so just B's own 2 remains under it. It comes
    // twice in a row because replacing a class under the same parent must also make a new object.
    const struct { OMUDClass* parent; UDClassLibrary* library; std::vector<int32_t> defaults; } steps[] = {
        {other->GetClass(), other, {9, 2}}, {UltimateBaseClass(), nullptr, {2}}, {UltimateBaseClass(), nullptr, {2}}, {other->GetClass(), other, {9, 2}}};
    for (const auto& step : steps) {
        OMUDClass *const old = child->GetClass(), *made = nullptr;
        ASSERT_EQ(ReplaceLoadedClass(old, child->Identity(), step.parent, child->GetPrivDataCtlUnit(), &made), kNoErr) << testing::PrintToString(m_lines.Take());
        ASSERT_TRUE(made);
        EXPECT_EQ(child->GetClass(), made);
        EXPECT_NE(made, old);
        EXPECT_FALSE(made->IsPlaceholder());
        EXPECT_EQ(made->GetParentClass(), step.parent);
        EXPECT_EQ(child->GetParentClassLibrary(), step.library);
        EXPECT_EQ(Defaults(made), step.defaults);
        EXPECT_FALSE(child->IsBad());
        // ReplaceLoadedClass hands out a reference with the class. It is given back here, while
        // the library goes on using the class.
        made->Release();
    }
    // The last parent has one int32_t, as A had, so B's own number is again the second one.
    EXPECT_EQ(static_cast<const int32_t*>(value.GetData())[1], 2);
    (void)value.Deflate(true);
}

// Types find a renamed class by its old and its new name, until another class takes the old one.
TEST_F(ClassFamilyTest, LeavesItsOldName)
{
    Write("A.jqclass", "", 1);
    UDClassLibrary* const renamed = Load("A.jqclass");
    ASSERT_TRUE(renamed);
    const LibraryHold keepsIt(renamed);
    const auto find = [&](const char* name) {
        OMUDClass* cls = nullptr;
        EXPECT_EQ(AddOrGetClass(QualifiedName(name), m_context, &cls, kFindOrMakePlaceholder), kNoErr);
        cls->Release();  // others still hold the class
        return cls;
    };
    OMUDClass* const placeholder = find("New.jqclass");
    EXPECT_TRUE(placeholder->IsPlaceholder());
    // The reference that find received is already released, so the placeholder needs one of its
    // own to be readable after the rename.
    placeholder->AddRef();
    ASSERT_EQ(renamed->UpdateName(Ident("New.jqclass", "/c/New.jqclass"), LinkObj::kRefsFollowFlagged), kNoErr);
    ChangeKQName(renamed->GetPrivDataCtlUnit(), Ident("New.jqclass:A.ctl"), 0, 0);  // units from files follow their renamed library by themselves
    EXPECT_EQ(placeholder->GetReplacement(), renamed->GetClass()) << "values that waited for the new name must get the renamed class";
    placeholder->Release();
    EXPECT_EQ(find("New.jqclass"), renamed->GetClass());
    EXPECT_EQ(find("A.jqclass"), renamed->GetClass());
    // The class must also be found by its ID, which doesn't depend on either name.
    EXPECT_EQ(OMUDClassMgr::MMgr->DAZuExists(renamed->GetClass()->GetId(), m_context), renamed->GetClass());
    // A new file takes the old name, with 2 as its default to tell it from the renamed class,
    // which keeps 1.
    Write("A.jqclass", "", 2);
    const UDClassLibrary* const other = Load("A.jqclass");
    ASSERT_TRUE(other);
    EXPECT_NE(other, renamed);
    EXPECT_NE(other->GetClass(), renamed->GetClass());
    EXPECT_EQ(Defaults(renamed->GetClass()), std::vector<int32_t>{1});
    EXPECT_EQ(Defaults(other->GetClass()), std::vector<int32_t>{2});
    EXPECT_EQ(find("New.jqclass"), renamed->GetClass());
    // The old name now leads to the new class, while the new name still leads to the renamed one.
    EXPECT_EQ(find("A.jqclass"), other->GetClass());
}

}  // namespace
