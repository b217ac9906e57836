// An item's place among the others: moving items, walking the tree, and paths of labels that name items.
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/ProjectItem.h"
#include <algorithm>

namespace {

// Always writes *out once it isn't null, so a missing item gives both kNoResult and a null
// pointer.
int32_t GiveItem(OrNull<CProjectDataItem*> item, IjqProjectDataItem** out)
{
    if (!out)
        return kNullPointerResult;
    *out = item;
    if (!item)
        return kNoResult;
    // This reference belongs to the caller, who must release it.
    item->AddRef();
    return kYesResult;
}

}  // namespace

int32_t CProjectDataItem::GetParent(IjqProjectDataItem** parent) { return GiveItem(m_parent, parent); }

int32_t CProjectDataItem::GetFirstChild(IjqProjectDataItem** child)
{
    return GiveItem(m_children.empty() ? nullptr : m_children.front(), child);
}


int32_t CProjectDataItem::GetLastChild(IjqProjectDataItem** child)
{
    return GiveItem(m_children.empty() ? nullptr : m_children.back(), child);
}

int32_t CProjectDataItem::GetNextSibling(IjqProjectDataItem** sibling)
{
    // An item without a parent counts as the last. For the others this test keeps m_index + 1
    // within the parent's children.
    const bool isLast = !m_parent || m_parent->m_children.back() == this;
    return GiveItem(isLast ? nullptr : m_parent->m_children[m_index + 1], sibling);
}

int32_t CProjectDataItem::GetPreviousSibling(IjqProjectDataItem** sibling)
{
    return GiveItem(m_parent && m_index > 0 ? m_parent->m_children[m_index - 1] : nullptr, sibling);
}

int32_t CProjectDataItem::GetParentIndex(int32_t* index) { return GiveValue(m_index, index); }

// Changes

int32_t CProjectDataItem::Delete()
{
    // Holds the parent through the notification. An observer may move this item meanwhile, and
    // DeleteChild then refuses it because it checks the parent again.
    const CountedPtr<CProjectDataItem> parent(m_parent);
    if (!parent)
        return kFailedResult;
    parent->MarkModified();
    return parent->DeleteChild(this);
}

int32_t CProjectDataItem::DeleteChild(IjqProjectDataItem* item)
{
    if (!item)
        return kNullPointerResult;
    // Only a direct child is accepted: a grandchild or an item that the document doesn't own gives
    // kBadArgumentResult.
    CProjectDataItem* child = Document() ? Document()->OwnsItem(item) : nullptr;
    if (!child || child->m_parent != this)
        return kBadArgumentResult;
    // The ID goes first, because TakeOut gives up the tree's reference and the child may not
    // outlive that.
    child->UnregisterID();
    TakeOut(child);
    return kYesResult;
}

// Removes a direct child and closes the gap in the indexes: without B, the children A, B, C, D
// have C at 1 and D at 2. The ID is left alone, so DeleteChild unregisters it while Leave keeps it
// for the new place. Callers that still need the child must hold their own reference.
void CProjectDataItem::TakeOut(CProjectDataItem* child)
{
    m_list.Freeze();
    m_children.erase(m_children.begin() + child->m_index);
    for (size_t i = child->m_index; i < m_children.size(); ++i)
        m_children[i]->m_index = int32_t(i);
    child->m_parent = nullptr;
    child->Release();
}

int32_t CProjectDataItem::DeleteAllChildren()
{
    m_list.Freeze();
    // The list is emptied before the first release, so code that runs during a release finds no
    // half-deleted children here.
    for (CProjectDataItem* child : std::exchange(m_children, {})) {
        child->m_parent = nullptr;
        child->Release();
    }
    return kYesResult;
}

// Decides between a move and a copy: an item of this document is returned itself, and any other is
// copied into a new item with this item's kind. The counted pointer keeps the item alive while it
// is between two parents.
int32_t CProjectDataItem::OwnOrCopy(IjqProjectDataItem* item, CountedPtr<CProjectDataItem>* own)
{
    if (!Document())
        return kFailedResult;
    *own = Document()->OwnsItem(item);
    // An item can't go below itself or one of its own descendants, since the parent links would
    // then form a ring and IsBelow would never reach the top.
    if (*own)
        return IsBelow(*own) ? kBadArgumentResult : kYesResult;
    *own = new CProjectDataItem(Document(), m_kind);
    return (*own)->CopyFrom(*static_cast<CProjectDataItem*>(item), true);
}

// Climbs the parent links. An item also counts as below itself.
bool CProjectDataItem::IsBelow(const CProjectDataItem* item) const
{
    const CProjectDataItem* above = this;
    while (above && above != item)
        above = above->m_parent;
    return above;
}

// Makes room for one more child. Call before the child leaves its old place: it would be lost if memory ran out later.
void CProjectDataItem::MakeRoom()
{
    // Grows the capacity from 0 to 1, 3, 7 and so on, so that many appends cause few
    // reallocations. The next Insert then needs no memory for the list.
    if (m_children.size() == m_children.capacity())
        m_children.reserve(2 * m_children.size() + 1);
}

// Takes the item from its parent, to be put in another place. Its ID stays registered, because there may be no memory to register it again.
void CProjectDataItem::Leave()
{
    // Keeps the parent alive for the comparison and for TakeOut, whatever observers do.
    const CountedPtr<CProjectDataItem> parent(m_parent);
    if (!parent)
        return;
    parent->MarkModified();
    if (m_parent == parent)  // an observer of the change may have moved the item already
        parent->TakeOut(this);
}

// Accepts positions from 0 to the number of children. Inserting X at 1 into A, B gives A 0, X 1, B
// 2. The reference added here is the tree's own, which TakeOut or DeleteAllChildren releases.
// Callers freeze m_list and make room beforehand.
void CProjectDataItem::Insert(CProjectDataItem* child, size_t position)
{
    m_children.insert(m_children.begin() + position, child);
    child->AddRef();
    child->m_parent = this;
    for (size_t i = position; i < m_children.size(); ++i)
        m_children[i]->m_index = int32_t(i);
    child->RegisterID();
}

int32_t CProjectDataItem::AppendChild(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added)
{
    if (added)
        *added = nullptr;
    if (!item)
        return kNullPointerResult;
    CountedPtr<CProjectDataItem> child;
    if (const int32_t result = OwnOrCopy(item, &child); !Succeeded(result))
        return result;
    m_list.Freeze();
    MakeRoom();
    // Everything that may run out of memory comes before Leave, while the child still has its old
    // place.
    child->RegisterID();
    child->Leave();
    // The size is read after Leave, because the child may come from this same list: moving A to
    // the end of A, B, C first leaves B, C, and then inserts at 2.
    Insert(child, m_children.size());
    if (added)
        GiveItem(child, added);
    return kYesResult;
}

int32_t CProjectDataItem::InsertSiblingBefore(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added)
{
    return InsertSibling(item, added, 0);
}


int32_t CProjectDataItem::InsertSiblingAfter(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added)
{
    return InsertSibling(item, added, 1);
}

// Here behind is used as a number: 0 puts the item at this item's index, 1 at the one after it.
int32_t CProjectDataItem::InsertSibling(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added, Bool32 behind)
{
    if (added)
        *added = nullptr;
    if (!item)
        return kNullPointerResult;
    const CountedPtr<CProjectDataItem> parent(m_parent);
    if (!parent)
        return kFailedResult;
    CountedPtr<CProjectDataItem> sibling;
    if (const int32_t result = parent->OwnOrCopy(item, &sibling); !Succeeded(result))
        return result;
    // Placing an item beside itself changes nothing but succeeds, and the item is still returned
    // through added.
    if (sibling != this) {
        parent->m_list.Freeze();
        parent->MakeRoom();
        sibling->RegisterID();
        sibling->Leave();
        if (m_parent != parent)  // an observer of the change has moved this item
            return kFailedResult;
        // For example, when A is moved behind C in A, B, C, Leave lowers C's index from 2 to 1. A
        // goes to 2, which gives B, C, A.
        parent->Insert(sibling, m_index + behind);  // the index may just have changed
        if (parent->m_persistingChildren)
            parent->MarkModified();
    }
    if (added)
        GiveItem(sibling, added);
    return kYesResult;
}

// Label paths

static constexpr WideView kBeforeLabel = u"Item[@Label='", kBeforeType = u"' and @Type='", kBehindType = u"']";

// Ignores case as FindChildBySegment does; otherwise a plain label could find a sibling that
// differs only in case.
bool CProjectDataItem::HasUniqueLabel() const
{
    return !m_parent || std::none_of(m_parent->m_children.begin(), m_parent->m_children.end(), [this](const CProjectDataItem* sibling) {
        return sibling != this && EqualNoCase(sibling->m_label, m_label);
    });
}

WideText CProjectDataItem::PathSegment() const
{
    WideText label;
    for (char16_t c : m_label) {
        if (c == u'/')
            label += u'\\';
        label += c;
    }
    // A plain label suffices if no sibling shares it. Otherwise the class is added: label x and
    // class T give Item[@Label='x' and @Type='T'].
    if (HasUniqueLabel())
        return label;
    return WideText(kBeforeLabel).append(label).append(kBeforeType).append(m_class).append(kBehindType);
}

WideText CProjectDataItem::BuildLabelPath() const
{
    std::vector<const CProjectDataItem*> items;
    // Collects the items from the bottom up, and the next loop takes them from the back, so the
    // topmost comes first. The root adds no segment: B in A under the root gives /A/B, and the
    // root itself gives /.
    for (const CProjectDataItem* item = this; item && !item->IsRoot(); item = item->m_parent)
        items.push_back(item);
    WideText path;
    for (; !items.empty(); items.pop_back())
        path += u'/' + items.back()->PathSegment();
    return path.empty() ? u"/" : path;
}

int32_t CProjectDataItem::GetLabelPath(char16_t** path) { return GiveText(BuildLabelPath(), path); }

namespace {

struct LabelAndType {
    WideView label, type;
};

// Returns the text in apostrophes that follows the mark. The text may itself begin with an apostrophe.
WideView QuotedAfter(WideView segment, WideView mark)
{
    size_t begin = segment.find(mark);
    if (begin != WideView::npos)
        begin = segment.find(u'\'', begin);
    if (begin == WideView::npos)
        return {};
    // Searching from begin + 2 skips an apostrophe that starts the text: ''a' yields 'a with its
    // apostrophe. Without a closing one, the rest of the segment is taken.
    const size_t end = segment.find(u'\'', begin + 2);
    return segment.substr(begin + 1, end == WideView::npos ? end : end - begin - 1);
}

LabelAndType ReadSegment(WideView segment)
{
    // The segment has the form that PathSegment writes. Its texts may be empty and contain apostrophes.
    const size_t type = segment.rfind(kBeforeType);
    // Searching for the last type mark lets a label contain that mark itself. The comparison with
    // the prefix size keeps the label's length from going below zero.
    if (segment.starts_with(kBeforeLabel) && segment.ends_with(kBehindType) && type != WideView::npos && type >= kBeforeLabel.size()) {
        const size_t begin = type + kBeforeType.size();
        // One apostrophe could serve as both the end of the type mark and the start of the closing
        // mark. The length below would then wrap around.
        if (begin + kBehindType.size() <= segment.size())
            return {segment.substr(kBeforeLabel.size(), type - kBeforeLabel.size()),
                    segment.substr(begin, segment.size() - kBehindType.size() - begin)};
    }
    // Other segments are read loosely: without @Label the whole segment is the label, and without
    // @Type the type is empty.
    const bool hasLabel = segment.find(u"@Label") != WideView::npos;
    return {hasLabel ? QuotedAfter(segment, u"@Label") : segment, QuotedAfter(segment, u"@Type")};
}

}  // namespace

// The first match in child order wins. An empty type accepts any class.
CProjectDataItem* CProjectDataItem::FindChildBySegment(WideView segment) const
{
    const auto [label, type] = ReadSegment(segment);
    for (CProjectDataItem* child : m_children)
        if (EqualNoCase(child->m_label, label) && (type.empty() || EqualNoCase(child->m_class, type)))
            return child;
    return nullptr;
}
