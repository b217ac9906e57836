/*
 * Looks up, creates, frees and checks the interned path elements. A hash table finds an item below
 * its parent, while each parent also keeps a row of its children for walks and checks, and both
 * must change together under the element lock. Since a child holds a reference to its parent, an
 * item without references has no children left, and freeing it can free its ancestors in turn.
 * Rows are sorted when a walk first needs their order.
 */
#include "core/DebugStream.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/PathItem.h"
#include "text/strings/CString.h"
#include <algorithm>
#include <utility>

ThMutex PathItemElement::mMutex;

PathItemElement::~PathItemElement()
{
    if (RetainCount() != 0)
        DBG_REPORT(kDWarnInternal, "Deleting PathItemElement with outstanding references = " << RetainCount());
}

PathItemElement* PathItemElement::FindOrCreateChild(PathItemElement* parent, std::string_view nameOrUpDir, LockUse lock)
{
    const uint32_t hash = TextHash(nameOrUpDir.data(), uint32_t(nameOrUpDir.size()), false);
    // The search and the creation share one hold of the lock. Otherwise two threads could both
    // miss the name and add it twice.
    const ThMutexHolder holder(mMutex, lock);
    PathItemElement* const found = FindChild(parent, nameOrUpDir, hash);
    if (!found)
        return PathItemStorage::CreateElement(nameOrUpDir, hash, parent);
    RetainPathItem(found);
    return found;
}

static void ReportOverRelease(const PathItemElement* item)
{
    DBG_REPORT(kDTrace, "name= " << item->Name().c_str());
    DBG_REPORT(kDTrace, "element= " << static_cast<const void*>(item));
    DBG_REPORT(kDWarnInternal, "Release of PathItemElement, but we did not have enough retains");
}

// The caller saw a count of 1 or less, but another thread may have found and retained the item
// before this lock was taken. So the count is lowered here, and the item is freed on the step from
// 1 to 0. Releasing c in a/b/c without other users frees c, b and a, and stops at the first
// ancestor still referenced.
void PathItemElement::DropLastReference(LockUse lock)
{
    const ThMutexHolder holder(mMutex, lock);
    if (RetainCount() < 1)
        ReportOverRelease(this);
    // A loop, because a path may have more elements than the stack has room for calls.
    for (PathItemElement* item = this; item && item->m_count.fetch_sub(1, std::memory_order_acq_rel) == 1;)
        item = item->Detach();
}

// Frees an item without references. Its reference to the parent passes to the caller.
PathItemElement* PathItemElement::Detach()
{
    PathItemElement* parent = m_parent;
    if (parent) {
        // The table's hash includes m_parent, and its chains use m_next. So the item must leave
        // the table before m_parent is cleared and before FreeSlot reuses m_next.
        PathItemStorage::mItems->Remove(this);
        parent->RemoveChild(this);
    }
    m_parent = nullptr;
    if (m_cache)
        PurgeCache(this, kPurgeAll);
    PathItemStorage::FreeSlot(this);
    return parent;
}

// Fills the gap with the last child. In a sorted row all later children move up instead, because items may be
// freed during a walk.
void PathItemElement::RemoveChild(const PathItemElement* child)
{
    const auto place = m_children.begin() + child->m_place;
    if (m_childrenSorted) {
        for (auto next = m_children.erase(place); next != m_children.end(); ++next)
            (*next)->m_place--;
    } else {
        // With five children, removing place 1 moves the child at 4 there. In a sorted row, those
        // at 2, 3 and 4 become 1, 2 and 3 instead.
        m_children.back()->m_place = child->m_place;
        *place = m_children.back();
        m_children.pop_back();
    }
    m_childrenVerified = false;
}

void PathItemElement::SortChildren()
{
    if (std::exchange(m_childrenSorted, true))
        return;
    std::ranges::sort(m_children, {}, [](const PathItemElement* child) { return std::pair(child->m_hash, child); });
    for (uint32_t place = 0; place < m_children.size(); ++place)
        m_children[place]->m_place = place;
}

// Returns the next item of the subtree, children before their parents and in their order; null at the end.
PathItemElement* PathItemElement::NextInSubtree(const PathItemElement* top)
{
    SortChildren();
    if (!m_children.empty())
        return m_children.front();
    // Goes to the next sibling, or climbs until an ancestor below top has one. For top T with
    // children A and B, and X below A, the order is T, A, X, B, null.
    for (PathItemElement* item = this; item != top; item = item->m_parent) {
        item->m_parent->SortChildren();
        if (const uint32_t next = item->m_place + 1; next < item->m_parent->m_children.size())
            return item->m_parent->m_children[next];
    }
    return nullptr;
}

bool PathItemElement::LinksAreSound() const
{
    if (m_parent == this) {
        DBG_REPORT(kDWarn, "PathItemElement insane because parent is self");
        return false;
    }
    if (!m_parent && m_depth != 0) {
        DBG_REPORT(kDWarn, "PathItemElement insane because it is a base and has a non-zero count");
        return false;
    }
    if (m_parent && m_depth != m_parent->m_depth + 1) {
        DBG_REPORT(kDWarn, "PathItemElement insane because its parent has count of "
                               << m_parent->m_depth << ", but this is " << m_depth);
        return false;
    }
    return true;
}

bool PathItemElement::ChildrenAreSound() const
{
    // Each child holds a reference to this item, so three children with a count of 2 can't be
    // right.
    if (RetainCount() < int32_t(m_children.size()))
        return false;
    const auto isMine = [this](const PathItemElement* child) { return child->m_parent == this && m_children[child->m_place] == child; };
    // Success is remembered until a child is added or removed. Sorting may keep it, because it
    // renumbers the places too.
    if (!m_childrenVerified)
        m_childrenVerified = std::ranges::all_of(m_children, isMine);
    return m_childrenVerified;
}

bool PathItemElement::SanityCheck(const PathItemElement* item)
{
    constexpr int32_t kMaxLevel = 512;
    ThMutexHolder lock(mMutex);
    for (int32_t level = 0; item; item = item->m_parent, ++level) {
        if (level > kMaxLevel) {
            DBG_REPORT(kDWarnInternal, "Stopped sanity check because of very deep path. This could represent a "
                                       "recursive linkage of the elements.");
            return true;
        }
        if (!item->LinksAreSound() || !item->ChildrenAreSound())
            return false;
    }
    return true;
}

MgErr ClearPathItemSlot(PathItemElement** slotInOut)
{
    if (!slotInOut)
        return kArgErr;
    PathItemElement::Release(*slotInOut, kTakesLock);
    *slotInOut = nullptr;
    return kNoErr;
}

PathItemElement* PathItemAncestor(OrNull<PathItemElement*> item, int32_t index)
{
    const int32_t depth = PathItemDepth(item);
    if (index >= depth || index < -depth)
        return nullptr;
    // At depth 4, index 0 takes 3 steps up and index 3 none, while -1 takes none and -4 takes 3.
    // Null has depth 0, so the test above rejects any index.
    for (int32_t steps = index < 0 ? -1 - index : depth - 1 - index; item && steps > 0; --steps)
        item = item->Parent();
    return item;
}

MgErr PathKindFromCode(PathCode code, PathRef::PathType* kind)
{
    static constexpr PathRef::PathType kKinds[] = {PathRef::kAbsolute, PathRef::kRelative, PathRef::kNotAPath,
                                                   PathRef::kUNC};
    if (size_t(code) >= std::size(kKinds))
        return kArgErr;
    *kind = kKinds[code];
    return kNoErr;
}

MgErr PathKindFromFourCC(QuadChar code, PathRef::PathType* kind)
{
    switch (code) {
    case MakeQuadChar("abs "): *kind = PathRef::kAbsolute; return kNoErr;
    case MakeQuadChar("rel "): *kind = PathRef::kRelative; return kNoErr;
    case MakeQuadChar("unc "): *kind = PathRef::kUNC; return kNoErr;
    case MakeQuadChar("!pth"): *kind = PathRef::kNotAPath; return kNoErr;
    default: return kArgErr;
    }
}

PathItemChain::PathItemChain(OrNull<PathItemElement*> last, OrNull<const char*> detail) : m_count(PathItemDepth(last))
{
    if (m_count > int32_t(std::size(m_few))) {
        m_many = std::make_unique_for_overwrite<PathItemElement*[]>(uint32_t(m_count));
        m_items = m_many.get();
    }
    // Fills from the back, since items link to their parents: depth 3 writes places 2, 1 and 0,
    // and leaves out the root. A stored item without a parent means that depth and links disagree.
    for (int32_t i = m_count; i > 0; last = last->Parent()) {
        m_items[--i] = last;
        if (!last->Parent()) {
            DBG_REPORT(kDWarn, "Corrupt Path");
            ThrowPathError(kCorruptErr, detail);
        }
    }
}
