/*
 * Looks objects up in the linker's tables by identity, name, path and context, and checks how
 * posted requests to close them are joined and carried out. Most cases place equal names in two
 * contexts and then vary one thing at a time, such as case, owners, path or type, to show what
 * each lookup compares. The posted requests wait in a MainLoop until Run, so objects live on until
 * then.
 */
#include "linker/TestGraph.h"
#include "linker/TestMainLoop.h"
#include "linker/graph/LinkerInterface.h"

class LinkTableTest : public LinkGraphTest {
protected:
    TestContext m_context, m_other;
};

TEST_F(LinkTableTest, FindsAnObjectByItsIdentityInAnotherCase)
{
    // The two names differ only in case, so without the contexts a lookup that ignores case could
    // not tell the objects apart.
    LinkObj* here = TestObj::Make(Ident("Lib.lib:Unit.kq", "/c/Unit.kq", m_context));
    LinkObj* there = TestObj::Make(Ident("lib.lib:unit.kq", "/c/Unit.kq", m_other));
    // The identity asked for has no path while the object has one: this lookup goes by name and
    // context.
    EXPECT_EQ(LinkObjFindByName(Ident("LIB.LIB:UNIT.KQ", "", m_context), kTestObj), here);
    EXPECT_EQ(LinkObjFindByName(Ident("LIB.LIB:UNIT.KQ", "", m_other), kLinkBaseType), there);
    EXPECT_EQ(LinkObjFindByName(Ident("LIB.LIB:UNIT.KQ", "", m_other), MakeQuadChar("Else")), nullptr);
    EXPECT_EQ(LinkObjFindByName(Ident("Unit.kq", "", m_context), kTestObj), nullptr);
    // The exact lookup minds the case of letters and needs no context: it finds the object
    // although the identity names none.
    EXPECT_EQ(LinkObjFindByExactName(Ident("lib.lib:unit.kq"), kTestObj), there);
    EXPECT_EQ(LinkObjFindByExactName(Ident("LIB.LIB:UNIT.KQ"), kTestObj), nullptr);
}

TEST_F(LinkTableTest, FindsAnObjectByANameOfWhichNoIdentityIsMade)
{
    // Asks with a parsed name and a context directly, so that no LinkIdentity is built for the
    // question.
    const auto find = [](const char* text, JQContext* context) {
        QualifiedName name;
        EXPECT_EQ(name.FromString(text), kNoErr);
        return LinkObjFindByName(name, context, kTestObj);
    };
    LinkObj* here = TestObj::Make(Ident("Lib.lib:Unit.kq:12", "/c/Unit.kq", m_context));
    LinkObj* there = TestObj::Make(Ident("lib.lib:unit.kq:12", "/c/Unit.kq", m_other));
    LinkObj* nameless = TestObj::Make(LinkIdentity(QualifiedName::kEmpty, m_context, nullptr));
    EXPECT_EQ(find("LIB.LIB:UNIT.KQ:12", m_context), here);
    EXPECT_EQ(find("Lib.lib:Unit.kq:12", m_other), there);
    // ":1" is only the beginning of ":12", and a beginning must not count as a match.
    EXPECT_EQ(find("Lib.lib:Unit.kq:1", m_context), nullptr);
    EXPECT_EQ(find("Lib.lib:Unit.kq:12", nullptr), nullptr);
    EXPECT_EQ(find("", m_context), nameless);
}

TEST_F(LinkTableTest, FindsAnObjectByItsPathWhateverItsOwners)
{
    LinkObj* unit = TestObj::Make(Ident("Lib.lib:Unit.kq", "/c/Unit.kq", m_context));
    LinkObj* noPath = TestObj::Make(Ident("Lib.lib:Unit.kq", "", m_context));
    // The owner "Lib.lib" is absent from the question. The last part of the name and the path
    // decide, both without regard to case.
    EXPECT_EQ(LinkObjFindByNameEx(Ident("unit.kq", "/C/unit.KQ", m_context), kTestObj), unit);
    // An empty path matches only the object whose own path is empty, not the unit of the same name
    // that has one.
    EXPECT_EQ(LinkObjFindByNameEx(Ident("unit.kq", "", m_context), kTestObj), noPath);
    EXPECT_EQ(LinkObjFindByNameEx(Ident("unit.kq", "/c/unit.kq", m_other), kTestObj), nullptr);
    // The same question as before, which failed because of the context, succeeds once the context
    // is ignored.
    EXPECT_EQ(LinkObjFindByIdentityAnyContext(Ident("unit.kq", "/c/unit.kq", m_other), kTestObj), unit);
}

TEST_F(LinkTableTest, KnowsNamesThatOnlyReferencesWaitFor)
{
    LinkObj* refer = TestObj::Make("Refer");
    TestRef::Make(refer, "Lib:Missing");
    EXPECT_TRUE(IsLinkNameInUse(Ident("refer"), true));
    // With true the last part of a name is enough. No object is called Missing; the name is in use
    // because the reference to "Lib:Missing" waits for it.
    EXPECT_TRUE(IsLinkNameInUse(Ident("MISSING"), true));
    EXPECT_TRUE(IsLinkNameInUse(Ident("Lib:Missing"), false));
    EXPECT_FALSE(IsLinkNameInUse(Ident("Free"), true));
    EXPECT_FALSE(IsLinkNameInUse(Ident("Free"), false));
}

TEST_F(LinkTableTest, VisitsEverythingOnce)
{
    std::set<LinkObj*> objects;
    for (int i = 0; i < 2000; i++)
        objects.insert(TestObj::Make(std::to_string(i)));
    std::set<LinkObj*> visited;
    // A repeated visit shows up as a failed insert, and a missed object as a difference between
    // the two sets.
    for (LinkObjIterator all(kTestObj); all.More(); all.Next())
        EXPECT_TRUE(visited.insert(all.Current()).second);
    EXPECT_EQ(visited, objects);
}

// -- Requests that are posted

TEST_F(LinkTableTest, ClosesSoonAndOnce)
{
    MainLoop loop;
    LinkObj* object = TestObj::Make("Object");
    EXPECT_EQ(PostCloseOrPurgeLinkObj(object, true, false, false), kNoErr);
    // An equal request is joined with the one that still waits, so only one post is in the loop.
    EXPECT_EQ(PostCloseOrPurgeLinkObj(object, true, false, false), kNoErr);
    EXPECT_EQ(loop.posted.size(), 1u);
    // One argument differs from the waiting request, so this one needs a post of its own.
    EXPECT_EQ(PostCloseOrPurgeLinkObj(object, false, false, false), kNoErr);
    EXPECT_EQ(loop.posted.size(), 2u);
    loop.Run();  // the second request finds the object already deleted
    EXPECT_EQ(TestObj::Count(), 0);
}

TEST_F(LinkTableTest, CanBeAskedAgainAfterAPostThatFailed)
{
    MainLoop loop;
    LinkObj* object = TestObj::Make("Object");
    // A post that fails must not leave the object noted as already asked. The next request would
    // be taken for a repeat and nothing would ever be posted.
    loop.err = kMemErr;
    EXPECT_EQ(PostCloseOrPurgeLinkObj(object, false, false, false), kMemErr);
    loop.err = kNoErr;
    EXPECT_EQ(PostCloseOrPurgeLinkObj(object, false, false, false), kNoErr);
    EXPECT_EQ(loop.posted.size(), 1u);
    loop.Run();
    EXPECT_EQ(TestObj::Count(), 0);
}

TEST_F(LinkTableTest, ClosesOneContextOnly)
{
    TestObj::Make(Ident("a", "", m_context));
    LinkObj* other = TestObj::Make(Ident("a", "", m_other));
    // Both contexts hold an object called "a", so closing by name alone would remove the wrong one
    // too.
    EXPECT_EQ(LinkerInterface().CloseAllLinkObjs(m_context, {.withoutQuestions = true}), kNoErr);
    EXPECT_EQ(TestObj::Count(), 1);
    EXPECT_EQ(LinkObjFindByName(Ident("a", "", m_other), kTestObj), other);
}
