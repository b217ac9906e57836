/*
 * Checks the lists of children that items hand out. A list that somebody holds keeps its contents
 * while children come and go, and it keeps its items alive. Once it is released, the parent gives
 * out the same list again with the current children. The iterator depends on this, as its caller
 * may delete items while it walks.
 */
#include "libraries/project/ProjectTesting.h"

class ProjectItemListTest : public ProjectTest {
protected:
    std::string Now()
    {
        InterfacePtr<IjqProjectDataItemList> list;
        EXPECT_EQ(Root()->GetChildren(list.Out()), kYesResult);
        return ListText(list.Get());
    }
    ItemPtr m_a = Add(Root(), u"a"), m_b = Add(Root(), u"b");
};

TEST_F(ProjectItemListTest, AHeldListStaysWhileItsItemsGo)
{
    InterfacePtr<IjqProjectDataItemList> held, again;
    ASSERT_EQ(Root()->GetChildren(held.Out()), kYesResult);
    m_a->Delete();
    // Drops the test's own reference, so that the held list has to keep the item alive.
    m_a = ItemPtr();
    EXPECT_EQ(ListText(held.Get()), "ab");
    EXPECT_EQ(Now(), "b");
    Add(Root(), u"c");
    EXPECT_EQ(ListText(held.Get()), "ab");

    // Kept as a bare address, to compare with the list that comes next.
    IjqProjectDataItemList* const live = held.Get();
    held = {};
    Root()->GetChildren(again.Out());
    EXPECT_EQ(again.Get(), live);
    EXPECT_EQ(ListText(again.Get()), "bc");
}

TEST_F(ProjectItemListTest, TheListMayHoldTheLastReferenceToItsItem)
{
    Add(m_a, u"inner");
    InterfacePtr<IjqProjectDataItemList> list;
    m_a->GetChildren(list.Out());
    m_a->Delete();
    m_a = ItemPtr();
    EXPECT_EQ(ListText(list.Get()), "inner");
    // The result of two shows that the test's own reference is the only other one.
    EXPECT_EQ(list->AddRef(), 2u);
    EXPECT_EQ(list->Release(), 1u);
}

TEST_F(ProjectItemListTest, KnowsItsEnds)
{
    InterfacePtr<IjqProjectDataItemList> live, frozen;
    Root()->GetChildren(live.Out());
    Of(Root())->GetChildrenInternal(frozen.Out());
    for (IjqProjectDataItemList* list : {live.Get(), frozen.Get()}) {
        IjqProjectDataItem* item = nullptr;
        // There are two children, so -1 and 2 lie just outside of the valid range.
        EXPECT_EQ(list->GetNodeNoAddref(-1, &item), kBadArgumentResult);
        EXPECT_EQ(list->GetNodeNoAddref(2, &item), kBadArgumentResult);
        EXPECT_EQ(list->GetNodeNoAddref(1, nullptr), kNullPointerResult);
        EXPECT_EQ(list->GetNodeNoAddref(1, &item), kYesResult);
        EXPECT_EQ(item, m_b.Get());
    }
}

TEST_F(ProjectItemListTest, TheIteratorWalksWhatWasThereAtFirst)
{
    std::string seen;
    InterfacePtr<IjqProjectDataItem> child;
    for (ChildItemIterator children(Root().Get()); children.Next(child.Out());) {
        seen += Label(child.Get());
        child->Delete();
    }
    EXPECT_EQ(seen, "ab");
    // The loop has emptied the root. No parent at all is treated like one without children.
    EXPECT_FALSE(ChildItemIterator(Root().Get()).Next(child.Out()));
    EXPECT_FALSE(ChildItemIterator(nullptr).Next(child.Out()));
}
