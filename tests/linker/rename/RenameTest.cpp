/*
 * Renames objects while references are bound to them or wait for their new name, and checks who is
 * bound to whom afterwards. The fixture starts with one bound pair, m_refer calling m_refee
 * through m_ref. The mode passed to UpdateName decides whether references take on the new name or
 * keep the old one and wait.
 */
#include "linker/TestGraph.h"

class RenameTest : public LinkGraphTest {
protected:
    TestObj *m_refer = TestObj::Make("Refer"), *m_refee = TestObj::Make("Refee");
    TestRef* m_ref = TestRef::Make(m_refer, "Refee");
};

TEST_F(RenameTest, TakesReferencesAlongOrLeavesThemWaiting)
{
    EXPECT_EQ(m_refee->UpdateName(Ident("New"), LinkObj::kRefsFollow), kNoErr);
    EXPECT_EQ(LinkObjFindByName(Ident("new"), kTestObj), m_refee);
    EXPECT_EQ(LinkObjFindByName(Ident("Refee"), kTestObj), nullptr);
    EXPECT_EQ(m_ref->GetRefee(), m_refee);
    EXPECT_EQ(m_ref->Identity().GetDelimitedName(), "New");
    // This time the reference keeps the name "New" and loses its refee, so it waits for another
    // object of that name.
    EXPECT_EQ(m_refee->UpdateName(Ident("Third"), LinkObj::kRefsDoNotFollow), kNoErr);
    EXPECT_EQ(m_ref->GetRefee(), nullptr);
    EXPECT_EQ(TestObj::Make("New"), m_ref->GetRefee());
    EXPECT_FALSE(m_refee->HasFlags(kObjRenamed));
}

TEST_F(RenameTest, ChangesOnlyTheCaseOfALetter)
{
    // A lookup that ignores case already finds this very object under the new name, which must not
    // be taken for a clash.
    EXPECT_EQ(m_refee->UpdateName(Ident("REFEE"), LinkObj::kRefsFollow), kNoErr);
    EXPECT_EQ(m_refee->Identity().GetDelimitedName(), "REFEE");
    EXPECT_EQ(LinkObjFindByExactName(Ident("REFEE"), kTestObj), m_refee);
    EXPECT_EQ(m_ref->GetRefee(), m_refee);
}

TEST_F(RenameTest, BindsAndMergesWhatWaitsForTheNewName)
{
    // After the rename m_refer would have two references to one object. One is merged away, which
    // the watcher shows, while the only reference of "Second" is simply bound.
    LinkRefWatcher merged(TestRef::Make(m_refer, "New"));
    TestRef* bound = TestRef::Make(TestObj::Make("Second"), "New");
    EXPECT_EQ(m_refee->UpdateName(Ident("New"), LinkObj::kRefsFollow), kNoErr);
    EXPECT_EQ(merged.Get(), nullptr);
    EXPECT_EQ(bound->GetRefee(), m_refee);
}

TEST_F(RenameTest, KeepsTheStateOfItsCallers)
{
    m_refee->Break(true);
    EXPECT_EQ(m_refee->UpdateName(Ident("New"), LinkObj::kRefsFollow), kNoErr);
    EXPECT_TRUE(m_refer->IsBad());
    // The caller's record of the bad object has to survive the rename, or this repair could not
    // take it back.
    m_refee->Break(false);
    EXPECT_FALSE(m_refer->IsBad());
}

TEST_F(RenameTest, IsToldToAllCallersEvenIfMemoryIsShortForOne)
{
    TestRef* const second = TestRef::Make(TestObj::Make("Second"), "Refee");
    // Both references fail, so whichever is told first, its error must not keep the other from
    // being told.
    m_ref->changedErr = second->changedErr = kMemErr;
    EXPECT_EQ(m_refee->TellRefersIChanged(), kMemErr);
    EXPECT_EQ(m_ref->timesTold, 1);
    EXPECT_EQ(second->timesTold, 1);
}
