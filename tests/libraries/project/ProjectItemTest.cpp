/*
 * Tests the tree of items: moving, copying, finding, deleting and reporting changes. Each test
 * starts with a, b and c below the root, and Tree prints the result with children in parentheses,
 * so "b(a) c" means that a is inside b. An item has one parent at most, so inserting it elsewhere
 * takes it from its old place. Items are reference counted and may outlive both parent and
 * document, which is why many tests drop m_a or m_document on purpose.
 */
#include "libraries/project/ProjectTesting.h"
#include "support/FailingMemory.h"

class ProjectItemTest : public ProjectTest {
protected:
    ItemPtr m_a = Add(Root(), u"a"), m_b = Add(Root(), u"b"), m_c = Add(Root(), u"c");
};

TEST_F(ProjectItemTest, MovesItemsWithinTheDocument)
{
    EXPECT_EQ(m_b->AppendChild(m_a.Get(), nullptr), kYesResult);
    EXPECT_EQ(Tree(), "b(a) c");
    // The new sibling goes beside the item that is called, so a leaves b and lands before c.
    EXPECT_EQ(m_c->InsertSiblingBefore(m_a.Get(), nullptr), kYesResult);
    EXPECT_EQ(Tree(), "b a c");
    EXPECT_EQ(m_c->InsertSiblingAfter(m_b.Get(), nullptr), kYesResult);
    EXPECT_EQ(Tree(), "a c b");
    EXPECT_EQ(m_c->InsertSiblingBefore(m_b.Get(), nullptr), kYesResult);
    EXPECT_EQ(Tree(), "a b c");
    // Placing an item before itself succeeds and changes nothing. Taking it out first would lose
    // the position it refers to.
    EXPECT_EQ(m_b->InsertSiblingBefore(m_b.Get(), nullptr), kYesResult);
    EXPECT_EQ(Tree(), "a b c");
}

TEST_F(ProjectItemTest, NothingMovesIntoItself)
{
    ItemPtr inner = Add(m_a, u"inner");
    EXPECT_EQ(m_a->AppendChild(m_a.Get(), nullptr), kBadArgumentResult);
    // This would put a below its own child and cut both off from the root in a ring.
    EXPECT_EQ(inner->AppendChild(m_a.Get(), nullptr), kBadArgumentResult);
    EXPECT_EQ(inner->InsertSiblingAfter(m_a.Get(), nullptr), kBadArgumentResult);
    EXPECT_EQ(Tree(), "a(inner) b c");
}

TEST_F(ProjectItemTest, StaysWhereItIsWithoutMemory)
{
    bool hasMoved = false;
    // Lets one more allocation succeed in each round until the move works, so each point of
    // failure is met once. A failed check also ends the loop.
    for (int32_t after = 0; !hasMoved && !HasFailure(); after++) {
        try {
            // Lives only inside the try block, so the checks below can allocate again.
            const FailingAllocation failing(after);
            hasMoved = Succeeded(m_b->AppendChild(m_a.Get(), nullptr));
        } catch (const std::bad_alloc&) {
        }
        // A move happens completely or not at all. The item must also still be found by its ID.
        EXPECT_EQ(Tree(), hasMoved ? "b(a) c" : "a b c");
        EXPECT_EQ(Data().FindItemByID(Of(m_a)->ID()), Of(m_a));
    }
}

TEST_F(ProjectItemTest, RefusesWhatHasNoPlace)
{
    ItemPtr alone = NewItem(u"alone"), other = NewItem(u"other");
    // An item without a parent has no siblings and can't be deleted from anywhere.
    EXPECT_EQ(alone->InsertSiblingAfter(other.Get(), nullptr), kFailedResult);
    EXPECT_EQ(alone->Delete(), kFailedResult);
    EXPECT_EQ(m_b->DeleteChild(m_a.Get()), kBadArgumentResult);
    EXPECT_EQ(Root()->DeleteChild(nullptr), kNullPointerResult);
    EXPECT_EQ(Root()->AppendChild(nullptr, nullptr), kNullPointerResult);
}

TEST_F(ProjectItemTest, WalksAmongSiblings)
{
    InterfacePtr<IjqProjectDataItem> found;
    EXPECT_EQ(m_a->GetNextSibling(found.Out()), kYesResult);
    EXPECT_EQ(found.Get(), m_b.Get());
    EXPECT_EQ(m_c->GetPreviousSibling(found.Out()), kYesResult);
    EXPECT_EQ(found.Get(), m_b.Get());
    EXPECT_EQ(Root()->GetLastChild(found.Out()), kYesResult);
    EXPECT_EQ(found.Get(), m_c.Get());
    EXPECT_EQ(m_c->GetNextSibling(found.Out()), kNoResult);
    // A search without a result also clears what the pointer held before.
    EXPECT_FALSE(found);
    EXPECT_EQ(m_a->GetPreviousSibling(found.Out()), kNoResult);
    EXPECT_EQ(Root()->GetParent(found.Out()), kNoResult);
    EXPECT_EQ(m_a->GetFirstChild(found.Out()), kNoResult);
}

TEST_F(ProjectItemTest, AnItemOfAnotherDocumentIsCopied)
{
    InterfacePtr<IjqProjectData> other;
    ASSERT_EQ(CreateProjectData(other.Out()), kYesResult);
    ItemPtr source = NewItemOf(other.Get(), u"far", u"Folder"), child = NewItemOf(other.Get(), u"below", u"KQ");
    source->AppendChild(child.Get(), nullptr);
    InterfacePtr<IjqProjectPropertyBag3>::Ask(child.Get(), IID_IjqProjectPropertyBag3)->SetIntegerProperty(u"n", 7, 1);

    InterfacePtr<IjqProjectDataItem> added;
    EXPECT_EQ(m_b->AppendChild(source.Get(), added.Out()), kYesResult);
    EXPECT_EQ(Tree(), "a b(far(below)) c");
    // The source keeps its child, so the items were copied and not moved.
    EXPECT_EQ(Tree(*Of(source)), "below");
    _GUID id, copyId;
    source->GetID(&id);
    added->GetID(&copyId);
    // The copy needs an ID of its own, and this document finds the copy by it. The second argument
    // of AppendChild returns the copy.
    EXPECT_FALSE(id == copyId);
    EXPECT_EQ(Data().FindItemByID(copyId), added.Get());
    EXPECT_EQ(Of(m_b)->Children()[0]->Children()[0]->GetProperties().begin()->second.Number(), 7u);
}

TEST_F(ProjectItemTest, ACloneStandsAlone)
{
    Add(m_a, u"inner");
    InterfacePtr<IjqProjectDataItem> shallow, deep;
    EXPECT_EQ(m_a->Clone(0, shallow.Out()), kYesResult);
    EXPECT_EQ(m_a->Clone(1, deep.Out()), kYesResult);
    // The first argument of Clone decides whether children are copied. Either way the clone has no
    // parent until somebody adds it.
    EXPECT_EQ(Tree(*Of(As(shallow.Get()))), "");
    EXPECT_EQ(Tree(*Of(As(deep.Get()))), "inner");
    InterfacePtr<IjqProjectDataItem> parent;
    EXPECT_EQ(deep->GetParent(parent.Out()), kNoResult);
    EXPECT_EQ(Tree(), "a(inner) b c");
}

TEST_F(ProjectItemTest, LabelPathsLeadBack)
{
    // Slashes, quotes, a backslash, empty labels and labels that differ only in case are what
    // could lead a path to the wrong item. The types tell apart those with equal labels.
    const char16_t* const labels[] = {u"x", u"and/or", u"ends/", u"it's", u"'", u"twin", u"TWIN", u"", u"", u"a\\b"};
    const char16_t* const types[] = {u"KQ", u"KQ", u"KQ", u"KQ", u"KQ", u"KQ", u"Folder", u"KQ", u"Folder", u"KQ"};
    std::vector<ItemPtr> items;
    for (size_t i = 0; i < std::size(labels); ++i)
        items.push_back(Add(m_a, labels[i], types[i]));
    for (const ItemPtr& item : items) {
        OwnedText path;
        item->GetPersistentID(path.Out());
        InterfacePtr<IjqProjectDataItem> found;
        EXPECT_EQ(m_document->GetItemByPersistentID(path.Get(), found.Out()), kYesResult) << Narrow(path.Get());
        EXPECT_EQ(found.Get(), item.Get()) << Narrow(path.Get());
    }
    EXPECT_EQ(PathOf(items[1]), "/a/and\\/or");
    // "twin" and "TWIN" count as equal, so the type is added to the path. A slash inside a label
    // is escaped with a backslash instead.
    EXPECT_EQ(PathOf(items[5]), "/a/Item[@Label='twin' and @Type='KQ']");
    EXPECT_EQ(PathOf(Root()), "/");
    EXPECT_EQ(Data().FindItemByPersistentID(u"/"), Data().Root());
    EXPECT_EQ(Data().FindItemByPersistentID(u""), Data().Root());
    EXPECT_EQ(Data().FindItemByPersistentID(u"/a/nobody"), nullptr);
}

TEST_F(ProjectItemTest, FieldsAndOtherAttributes)
{
    CProjectDataItem& item = *Of(m_a);
    WideText value;
    // Fields such as Label are recognized only in their exact spelling. "LABEL" becomes an
    // ordinary attribute beside the field, and ordinary attributes are found regardless of case,
    // so "label" returns it.
    EXPECT_EQ(item.SetAttribute(u"LABEL", u"beside"), kYesResult);
    EXPECT_EQ(item.SetAttribute(u"Label", u"new"), kYesResult);
    EXPECT_TRUE(item.Label() == u"new");
    EXPECT_EQ(item.GetAttribute(u"label", &value), kYesResult);
    EXPECT_TRUE(value == u"beside");
    EXPECT_EQ(item.GetAttribute(u"URL", &value), kBadArgumentResult);
    // An X is no hexadecimal digit, so the text is refused as an ID.
    EXPECT_EQ(item.SetAttribute(u"ID", u"{0C750917-83D7-9871-8909-A04ED6A8099X}"), kBadArgumentResult);
    EXPECT_EQ(item.SetAttribute(u"ID", u"{0C750917-83D7-9871-8909-A04ED6A8099B}"), kYesResult);
    EXPECT_EQ(item.GetAttribute(u"ID", &value), kYesResult);
    EXPECT_TRUE(value == u"{0C750917-83D7-9871-8909-A04ED6A8099B}");
    OwnedText type;
    EXPECT_EQ(m_a->GetClass(type.Out()), kYesResult);
    // GetClass returns the type's GUID as text, although the item was made with a name.
    EXPECT_EQ(Narrow(type.Get()), "{D60740D6-F254-4BBC-5675-8858F35B810E}");
}

TEST_F(ProjectItemTest, TheRootSpeaksForTheDocument)
{
    ASSERT_EQ(m_document->SetUrl(u"/c/lines/Plant.jqproj"), kYesResult);
    ItemPtr root = Root();
    EXPECT_EQ(Label(root.Get()), "Plant.jqproj");
    // Setting label or URL of the root reports success but has no effect, because both come from
    // the document's URL. The label is its last part.
    EXPECT_EQ(root->SetLabel(u"other"), kYesResult);
    EXPECT_EQ(root->SetURL(u"/other"), kYesResult);
    OwnedText url;
    EXPECT_EQ(root->GetURL(url.Out()), kYesResult);
    EXPECT_EQ(Narrow(url.Get()), "/c/lines/Plant.jqproj");
    EXPECT_TRUE(Of(root)->Label().empty());
}

TEST_F(ProjectItemTest, TheSecondOfTwoEqualIDsLeavesTheFirstFound)
{
    _GUID id;
    m_a->GetID(&id);
    Of(m_b)->SetID(id);
    // The ID leads to the first item, so deleting the second must not remove that entry.
    EXPECT_EQ(m_b->Delete(), kYesResult);
    EXPECT_EQ(Data().FindItemByID(id), Of(m_a));
}

TEST_F(ProjectItemTest, DeletedItemsAreNoLongerFound)
{
    _GUID id, innerId;
    Add(m_a, u"inner")->GetID(&innerId);
    m_a->GetID(&id);
    m_a->Delete();
    EXPECT_EQ(Data().FindItemByID(id), nullptr);
    // Releases the last reference to the deleted parent. Its child goes with it and must not be
    // found afterwards.
    m_a = ItemPtr();
    EXPECT_EQ(Data().FindItemByID(innerId), nullptr);
}

TEST_F(ProjectItemTest, ItemsOutliveTheirParentAndTheirDocument)
{
    ItemPtr inner = Add(m_a, u"inner");
    m_a->Delete();
    m_a = ItemPtr();
    InterfacePtr<IjqProjectDataItem> parent;
    // The parent is gone, so the child must have forgotten it instead of keeping a dangling
    // pointer.
    EXPECT_EQ(inner->GetParent(parent.Out()), kNoResult);

    // Items don't keep their document alive. Afterwards a label can still be changed, but
    // appending and cloning need the document and fail.
    m_document = {};
    InterfacePtr<IjqProjectData> document;
    EXPECT_EQ(m_b->GetDocument(document.Out()), kFailedResult);
    EXPECT_EQ(m_b->SetLabel(u"later"), kYesResult);
    EXPECT_EQ(Label(m_b.Get()), "later");
    EXPECT_EQ(m_b->AppendChild(m_c.Get(), nullptr), kFailedResult);
    EXPECT_EQ(m_b->Clone(1, parent.Out()), kFailedResult);
}

TEST_F(ProjectItemTest, TellsOfChangesThatWillBeSaved)
{
    CountingObserver observer;
    m_document->AddObserver(&observer);
    // Returns the count since the last call and resets it, so each check stands for itself.
    const auto changes = [&] { return std::exchange(observer.m_events[kDocumentChanged], 0); };
    m_document->SetDirty(0);
    // Changing the type neither notifies observers nor makes the document dirty, whichever way it
    // is set.
    m_a->SetClass(u"Folder");
    Of(m_a)->SetAttribute(u"Type", u"KQ");
    EXPECT_EQ(changes(), 0);
    EXPECT_FALSE(IsDirty());
    m_a->SetLabel(u"new");
    EXPECT_EQ(changes(), 1);
    EXPECT_TRUE(IsDirty());

    // A change to what won't be saved is not reported. This holds when the parent leaves out its
    // children and, further down, when the item itself is left out.
    Root()->SetPersistingChildren(0);
    m_a->SetLabel(u"newer");
    EXPECT_EQ(changes(), 0);
    Root()->SetPersistingChildren(1);
    m_a->SetPersistingItem(0);
    m_a->SetLabel(u"newest");
    EXPECT_EQ(changes(), 0);
    EXPECT_EQ(m_document->RemoveObserver(&observer), kYesResult);
    EXPECT_EQ(m_document->RemoveObserver(&observer), kBadArgumentResult);
}
