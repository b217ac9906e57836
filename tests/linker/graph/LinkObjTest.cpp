/*
 * Exercises a single graph object through its life: the watchers that its removal clears, the flag
 * bits that are lent for a scope, the marking walk over circles, and the debug lines that misuse
 * leaves behind. Objects are made by name, and references find their refee by name too. A
 * DebugLines object has to exist before the misuse, because Take hands over what has gathered in
 * it.
 */
#include "linker/TestGraph.h"
#include "support/FailingMemory.h"

class LinkObjTest : public LinkGraphTest {};

TEST_F(LinkObjTest, TellsItsWatchersWhenItGoes)
{
    LinkObj* object = TestObj::Make("Object");
    LinkObjWatcher first(object), second(object), third(object);
    // Letting go of the object between two other watchers must not lose either neighbour: the
    // first and the third are still cleared by the removal.
    second.Watch(nullptr);
    EXPECT_EQ(object->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(first.Get(), nullptr);
    EXPECT_EQ(third.Get(), nullptr);
}

TEST_F(LinkObjTest, IsWatchedWithoutMemory)
{
    LinkObj* object = TestObj::Make("Object");
    // Allocation fails from here on, so the watcher has to register without asking for memory.
    const FailingAllocation failing(0);
    const LinkObjWatcher watcher(object);
    EXPECT_EQ(watcher.Get(), object);
}

TEST_F(LinkObjTest, LendsFlagsAndTakesThemBack)
{
    LinkObj* object = TestObj::Make("Object");
    uint64_t lent;
    {
        AutoLinkObjFlags flags(2, AutoLinkObjFlags::kTransient), none(0, AutoLinkObjFlags::kTransient);
        EXPECT_EQ(none.Mask(), 0u);
        lent = flags.Mask();
        EXPECT_EQ(flags.Flag(0) | flags.Flag(1), lent);
        object->SetFlags(lent);
    }
    // The end of the scope gives the flags back and also clears them on objects that still carry
    // them. The next borrower of the same bits would otherwise find objects already marked.
    EXPECT_FALSE(object->HasFlags(lent));
    DebugLines lines;
    // All 35 persistent flags can be lent without a message; only one more, while these are held,
    // is reported.
    AutoLinkObjFlags all(35, AutoLinkObjFlags::kPersistent);
    EXPECT_TRUE(lines.Take().empty());
    AutoLinkObjFlags tooMany(1, AutoLinkObjFlags::kPersistent);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{4, "used too many dynamic flags"}}));
}

TEST_F(LinkObjTest, MarksAnApplicationWithCirclesOnce)
{
    LinkObj *a = TestObj::Make("a"), *b = TestObj::Make("b");
    TestRef::Make(a, "b"), TestRef::Make(b, "a"), TestRef::Make(b, "b");
    AutoLinkObjFlags mark(1, AutoLinkObjFlags::kPersistent);
    // The result counts objects, not references: three references lead around the circle and from
    // b to itself, yet a and b count once each, which makes 2.
    EXPECT_EQ(a->MarkApp(mark.Mask(), 0), 2u);
    EXPECT_TRUE(b->HasFlags(mark.Mask()));
    // The mark still holds one of the 35 persistent flags, so 34 is the largest number that can be
    // lent here.
    AutoLinkObjFlags free(34, AutoLinkObjFlags::kPersistent);  // the flag is free, as the walk has returned it
}

TEST_F(LinkObjTest, ReportsMisuse)
{
    DebugLines lines;
    LinkObj* object = TestObj::Make("Object");
    object->AdjustPurgeability(true);
    // Make has already completed the object. The second call is reported but still returns kNoErr.
    EXPECT_EQ(object->CompleteCreationHead(nullptr), kNoErr);
    // Built with new instead of Make, so nobody has completed it when it is removed.
    auto* incomplete = new TestObj(Ident("New"));
    EXPECT_EQ(incomplete->RemoveNoRecurse(), kNoErr);
    const std::vector<DebugLine> expected = {{3, "Someone tried to take LinkObj purgeability count negative!"},
                                             {3, "calling complete multiple times for [LinkIdentity \"Object\" [ NULL Context]"},
                                             {3, "never called complete for [LinkIdentity \"New\" [ NULL Context]"}};
    EXPECT_EQ(lines.Take(), expected);
    EXPECT_TRUE(object->CanBeRemovedAlone());
}
