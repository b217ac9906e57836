/*
 * Hands out the children of an item as lists and walks over them. Each item contains one live list
 * that reads m_children directly, so asking for children normally copies nothing. Freeze moves
 * that list to a snapshot, an independent list with its own references, and has to run before
 * m_children changes. While the live list is frozen, GetChildren hands out fresh snapshots
 * instead, because the frozen one shows former children. ChildItemIterator relies on this to keep
 * its indexes valid during a loop.
 */
#include "libraries/project/ProjectItemList.h"
#include "core/DebugStream.h"
#include "libraries/project/ProjectItem.h"
#include <memory>

namespace {

int32_t GiveList(IjqProjectDataItemList2* list, const _GUID& id, void** object)
{
    return GiveInterface(list, {IID_IjqProjectDataItemList, IID_IjqProjectDataItemList2}, id, object);
}

// The pointer given is borrowed, without a reference. On an error *item isn't written.
int32_t NodeAt(const std::vector<CProjectDataItem*>& nodes, int32_t index, IjqProjectDataItem** item)
{
    if (!item)
        return kNullPointerResult;
    if (index < 0 || size_t(index) >= nodes.size())
        return kBadArgumentResult;
    *item = nodes[index];
    return kYesResult;
}

int32_t WithReference(int32_t result, IjqProjectDataItem** item)
{
    // The result must be tested first: after a failure `item` may be null or *item unset.
    if (Succeeded(result) && *item)
        (*item)->AddRef();
    return result;
}

// The children of an item at one moment. The list keeps them alive.
class CProjectDataItemList final : public CountedObject<IjqProjectDataItemList2> {
public:
    // Copying the vector is the only step that can throw, and it comes before the first AddRef, so
    // a failure leaves no references to undo.
    explicit CProjectDataItemList(const std::vector<CProjectDataItem*>& nodes) : m_nodes(nodes)
    {
        for (CProjectDataItem* node : m_nodes)
            node->AddRef();
    }
    ~CProjectDataItemList()
    {
        for (CProjectDataItem* node : m_nodes)
            node->Release();
    }

    int32_t QueryInterface(const _GUID& id, void** object) override { return GiveList(this, id, object); }
    int32_t GetSize(int32_t* count) override { return GiveValue(int32_t(m_nodes.size()), count); }
    int32_t GetNode(int32_t index, IjqProjectDataItem** item) override { return WithReference(GetNodeNoAddref(index, item), item); }
    int32_t GetNodeNoAddref(int32_t index, IjqProjectDataItem** item) override { return NodeAt(m_nodes, index, item); }

private:
    std::vector<CProjectDataItem*> m_nodes;
};

}  // namespace

// The live list

int32_t CProjectDataItem::CInternalList::QueryInterface(const _GUID& id, void** object) { return GiveList(this, id, object); }

// The list is a member of the item and can't live alone, so each reference also counts for the
// item. m_holders counts those of the list separately, which tells Freeze whether anyone is
// looking.
uint32_t CProjectDataItem::CInternalList::AddRef()
{
    m_owner->AddRef();
    return ++m_holders;
}

uint32_t CProjectDataItem::CInternalList::Release()
{
    // Passing a surplus Release on to the item would take away a reference that someone else
    // holds.
    if (m_holders == 0) {
        DBG_REPORT(kDWarnInternal, "bad refcount: " << -1);
        return 0;
    }
    const int32_t left = --m_holders;
    // With the last holder gone nobody needs the former children, and the list is live again for
    // the next caller.
    if (left == 0)
        m_snapshot = {};
    m_owner->Release();  // may delete this list
    return left;
}

int32_t CProjectDataItem::CInternalList::GetSize(int32_t* count)
{
    if (m_snapshot)
        return m_snapshot->GetSize(count);
    return GiveValue(int32_t(m_owner->m_children.size()), count);
}

int32_t CProjectDataItem::CInternalList::GetNode(int32_t index, IjqProjectDataItem** item)
{
    return WithReference(GetNodeNoAddref(index, item), item);
}

int32_t CProjectDataItem::CInternalList::GetNodeNoAddref(int32_t index, IjqProjectDataItem** item)
{
    return m_snapshot ? m_snapshot->GetNodeNoAddref(index, item) : NodeAt(m_owner->m_children, index, item);
}

void CProjectDataItem::CInternalList::Freeze()
{
    // With no holders there is nobody to protect, and a list already frozen must keep its first
    // snapshot. Example: a caller holds the list of A and B, it is frozen, and C is added. That
    // caller still sees 2 children, while a new GetChildren gives 3.
    if (m_holders > 0 && !m_snapshot)
        (void)m_owner->GetChildrenInternal(m_snapshot.Out());  // without memory for the snapshot, holders of the list see the change
}

int32_t CProjectDataItem::GetChildren(IjqProjectDataItemList** children)
{
    if (m_list.IsFrozen())
        return GetChildrenInternal(children);
    return m_list.QueryInterface(IID_IjqProjectDataItemList, reinterpret_cast<void**>(children));
}

int32_t CProjectDataItem::GetChildrenInternal(IjqProjectDataItemList** children)
{
    if (!children)
        return kNullPointerResult;
    *children = nullptr;
    try {
        CountedPtr<CProjectDataItemList> list(new CProjectDataItemList(m_children));
        return list->QueryInterface(IID_IjqProjectDataItemList, reinterpret_cast<void**>(children));
    } catch (const std::bad_alloc&) {
        return kNoMemoryResult;
    }
}

// May be called again to start over with another item. If there is no list, m_count stays 0 and
// Next ends at once.
void ChildItemIterator::Init(OrNull<IjqProjectDataItem*> item)
{
    m_children = {};
    m_index = -1;
    m_count = 0;
    if (item && item->HasChildren() == kYesResult && Succeeded(item->GetChildren(m_children.Out())))
        (void)m_children->GetSize(&m_count);
}

bool ChildItemIterator::Next(IjqProjectDataItem** child)
{
    if (m_index + 1 >= m_count)
        return false;
    // The child comes with a reference that the caller must release. With 2 children, m_index goes
    // from -1 to 0 and 1, and the third call stops because 2 >= 2.
    m_children->GetNode(++m_index, child);
    return *child;
}
