#include "libraries/LibraryFolder.h"
#include "core/DebugStream.h"
#include "libraries/JQLibrary.h"
#include "libraries/project/ItemTypeNames.h"
#include "libraries/project/ProjectInterfaces.h"
#include <algorithm>

// -- Children

static int32_t CountLeadingFolders(const std::vector<std::unique_ptr<LibraryItem>>& items)
{
    const auto isNoFolder = [](const auto& item) { return !item->Is(LibraryFolder::kType); };
    return int32_t(std::find_if(items.begin(), items.end(), isNoFolder) - items.begin());
}

void LibraryFolder::AddChildInOrder(std::unique_ptr<LibraryItem> item, OrNull<const LibraryItem*> after, bool append)
{
    const int32_t count = int32_t(m_children.size());
    int32_t place = append ? count : 0;
    if (after) {
        const auto found = std::find_if(m_children.begin(), m_children.end(), [after](const auto& child) { return child.get() == after; });
        if (found == m_children.end())
            DBG_REPORT(kDWarnInternal, "Item not found");
        place = found == m_children.end() ? count : int32_t(found - m_children.begin()) + 1;
    }
    const int32_t folders = CountLeadingFolders(m_children);
    place = item->Is(kType) ? std::min(place, folders) : std::max(place, folders);
    LibraryItem* const added = item.get();
    m_children.insert(m_children.begin() + place, std::move(item));
    added->m_parent = this;
    added->ResetScope();
}

std::unique_ptr<LibraryItem> LibraryFolder::TakeChild(const LibraryItem* item)
{
    const auto found = std::find_if(m_children.begin(), m_children.end(), [item](const auto& child) { return child.get() == item; });
    if (found == m_children.end())
        return nullptr;
    std::unique_ptr<LibraryItem> taken = std::move(*found);
    m_children.erase(found);
    taken->m_parent = nullptr;
    return taken;
}

static bool IsInside(const LibraryItem* item, const LibraryItem* folder)
{
    for (; item; item = item->Parent())
        if (item == folder)
            return true;
    return false;
}

MgErr LibraryFolder::MoveItem(LibraryItem* item, OrNull<const LibraryItem*> after, bool append)
{
    if (after == item)
        return kNoErr;
    LibraryFolder* const target = after && after->Parent() ? after->Parent() : this;
    LibraryFolder* const source = item->Parent();
    if (!source || IsInside(target, item)) {
        DBG_REPORT(kDWarnInternal, "Item not found");
        return kArgErr;
    }
    if (target != source)
        target->m_children.reserve(target->m_children.size() + 1);  // first, so that the item can't be lost on the way if memory is short
    target->AddChildInOrder(source->TakeChild(item), after, append);
    return kNoErr;
}

MgErr LibraryFolder::Delete(bool loadIfMissing)
{
    const LibraryHold hold(OwningLibrary());
    while (!m_children.empty()) {
        LibraryItem* const first = m_children.front().get();
        (void)first->Delete(true);
        if (!m_children.empty() && m_children.front().get() == first)
            (void)TakeChild(first);
    }
    return LibraryItem::Delete(loadIfMissing);
}

// -- Scope

void LibraryFolder::PropagateScope()
{
    if (GetScope())
        for (const auto& child : m_children)
            child->ResetScope();
}

MgErr LibraryFolder::SetScope(Scope scope)
{
    const MgErr err = LibraryItem::SetScope(scope);
    if (!err)
        PropagateScope();
    return err;
}

void LibraryFolder::ResetScope()
{
    (void)TakesScopeOfFolder();
    PropagateScope();
}

// -- Marks. They are set in folders of every kind, because the file also lists their contents anew.

void LibraryFolder::ClearMarks()
{
    for (const auto& child : m_children) {
        child->SetMarked(false);
        if (child->InheritsFrom(kType))
            static_cast<LibraryFolder*>(child.get())->ClearMarks();
    }
}

void LibraryFolder::DeleteUnmarked()
{
    for (int32_t i = int32_t(m_children.size()); i-- > 0;) {
        LibraryItem* const child = m_children[size_t(i)].get();
        if (!child->IsMarked())
            (void)child->Delete(true);
        else if (child->InheritsFrom(kType))
            static_cast<LibraryFolder*>(child)->DeleteUnmarked();
    }
}

// -- Texts of properties

static MgErr TextOrEmpty(LibraryItemAttributes& attributes, const char* key, std::string* text)
{
    const MgErr err = attributes.GetString(key, text);
    return err == kNoAttributeErr ? kNoErr : err;
}

MgErr PropertyFolder::GetLongName(std::string* text) { return Attributes().GetString(kLibItemLongNameKey, text); }
MgErr PropertyFolder::SetLongName(const std::string& text) { return Attributes().SetString(kLibItemLongNameKey, text, true); }
MgErr PropertyFolder::GetIdentifier(std::string* text) { return Attributes().GetString(kLibItemIdentifierKey, text); }
MgErr PropertyFolder::SetIdentifier(const std::string& text) { return Attributes().SetString(kLibItemIdentifierKey, text, true); }
MgErr PropertyFolder::GetDescription(std::string* text) { return TextOrEmpty(Attributes(), kLibItemDescriptionKey, text); }
MgErr PropertyFolder::SetDescription(const std::string& text) { return Attributes().SetString(kLibItemDescriptionKey, text, true); }
MgErr PropertyFolder::GetHelpTag(std::string* text) { return TextOrEmpty(Attributes(), kLibItemHelpTagKey, text); }
MgErr PropertyFolder::SetHelpTag(const std::string& text) { return Attributes().SetString(kLibItemHelpTagKey, text, true); }
