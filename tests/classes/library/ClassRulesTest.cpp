// The rules that make a class bad if it breaks them, and which other classes become bad with it.
#include "classes/ClassTesting.h"

namespace {

struct RuleCase {
    const char* name;
    const char* properties;  // of the child's library
    const char* items;
    bool isGood;
};

class ClassRules : public ClassTest, public testing::WithParamInterface<RuleCase> {};

// The parent has one member, must.kq, marked as one that children must override, and the child
// declares no such member. The rest of the decision lies in the child's file, into which the
// properties and items of the case are put as text, properties first. Only the child is judged.
TEST_P(ClassRules, Decide)
{
    ClassFile parent("A.jqclass");
    parent.members = {{"must.kq", true, 1, ClassFile::Property("FQ.ClassItem.MustOverride", "Bool", "true")}};
    parent.Write();
    ClassFile child("B.jqclass");
    child.parent = "A.jqclass";
    child.more = std::string(GetParam().properties) + GetParam().items;
    child.Write();
    // A bad class is still loaded, so there must be a library even where the case expects isGood
    // to be false.
    const UDClassLibrary* const library = LoadClass("B.jqclass");
    ASSERT_TRUE(library) << m_err << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(!library->IsSelfBad(), GetParam().isGood) << testing::PrintToString(m_lines.Take());
}

constexpr char kTransfer[] = "<Property Name='FQ.JQClass.IsTransferClass' Type='Bool'>true</Property>";
INSTANTIATE_TEST_SUITE_P(Rules, ClassRules, testing::Values(
    RuleCase{"MissingOverride", "", "", false},
    RuleCase{"TransferClass", kTransfer, "", true},
    RuleCase{"EmptyProperty", kTransfer, "<Item Name='speed' Type='Property Definition'/>", false}),
    [](const auto& info) { return info.param.name; });

TEST_F(ClassTest, LetsDescendantsUseWhatIsProtected)
{
    std::string parent;
    for (const char* name : {"A.jqclass", "B.jqclass", "C.jqclass"}) {
        ClassFile file(name);
        // Each file gets the name before its own as its parent: A gets none, B gets A.jqclass and
        // C gets B.jqclass.
        file.parent = std::exchange(parent, name);
        file.Write();
    }
    const UDClassLibrary* const c = LoadClass("C.jqclass");
    ASSERT_TRUE(c && c->GetParentClassLibrary()) << m_err;
    const UDClassLibrary* const a = c->GetParentClassLibrary()->GetParentClassLibrary();
    ASSERT_TRUE(a);
    const LinkObj* const inside = c->GetPrivDataCtlUnit()->m_linkObj;
    EXPECT_EQ(a->CheckAccessScope(LibraryItem::kProtected, inside), kMayUse);
    EXPECT_EQ(a->CheckAccessScope(LibraryItem::kPrivate, inside), kDeniedPrivate);
    EXPECT_NE(c->CheckAccessScope(LibraryItem::kProtected, a->GetPrivDataCtlUnit()->m_linkObj), kMayUse) << "a parent class isn't a member, so it must have no access";
    // Without an object that asks, even protected access is denied, with the same answer as for
    // private.
    EXPECT_EQ(a->CheckAccessScope(LibraryItem::kProtected, nullptr), kDeniedPrivate);
}

}  // namespace
