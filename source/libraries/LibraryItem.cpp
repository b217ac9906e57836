#include "libraries/LibraryItem.h"
#include "libraries/LibraryFolder.h"
#include "libraries/project/ItemTypeNames.h"
#include "libraries/project/ProjectInterfaces.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/texts/TDString.h"

// -- Attributes

MgErr ReadBool(const JqVariant& value, bool* flag)
{
    uint8_t read = 0;
    const MgErr err = value.GetBool(&read);
    if (!err)
        *flag = read;
    return err;
}

std::string TextOf(const JqVariant& value, MgErr* err)
{
    LStrHandle text = nullptr;
    *err = value.GetContents(&text, GetStringTD());
    return StdStringFromLStr(text, 1);
}

MgErr LibraryItemAttributes::Get(const std::string& name, OrNull<VariantValue*> value, OrNull<bool*> persistent) const
{
    const auto found = m_attributes.find(name);
    const bool isThere = found != m_attributes.end();
    if (persistent)
        *persistent = isThere && found->second.persistent;
    if (value)
        *value = isThere ? found->second.value : VariantValue();
    return isThere ? kNoErr : kNoAttributeErr;
}

MgErr LibraryItemAttributes::GetString(const std::string& name, std::string* text) const
{
    text->clear();
    const auto found = m_attributes.find(name);
    if (found == m_attributes.end())
        return kNoAttributeErr;
    MgErr err = kArgErr;
    if (const JqVariant* const value = found->second.value.Get())
        *text = TextOf(*value, &err);
    return err == kMismatchedTypeErr ? kArgErr : err;
}

MgErr LibraryItemAttributes::Set(const std::string& name, OrNull<const JqVariant*> value, bool persistent)
{
    return CodeOf([&] { m_attributes.insert_or_assign(name, Attribute{VariantValue(value), persistent}); });
}

MgErr LibraryItemAttributes::SetString(const std::string& name, const std::string& text, bool persistent)
{
    return CodeOf([&] {
        JqVariant value;
        const MgErr err = JqVariantSetLStr(&value, NewLStrFromStdString(text));
        return err ? err : Set(name, &value, persistent);
    });
}

MgErr LibraryItemAttributes::SetInt32(const std::string& name, int32_t number, bool persistent)
{
    return CodeOf([&] {
        JqVariant value;
        const MgErr err = JqVariantSetI32(&value, number);
        return err ? err : Set(name, &value, persistent);
    });
}

MgErr LibraryItemAttributes::Remove(const std::string& name) { return m_attributes.erase(name) ? kNoErr : kNoAttributeErr; }

// -- Items

MgErr LibraryItem::LoadAttribute(const std::string& name, const JqVariant& value)
{
    if (name != kLibItemScopeKey)
        return m_attributes.Set(name, &value, true);
    int32_t scope = 0;
    if (const MgErr err = value.GetI32(&scope))
        return err;
    if (scope < kPublic || scope > kCommunity)
        return kCorruptErr;
    (void)SetScope(Scope(scope));  // inside a folder with a scope, the folder's scope counts
    return kNoErr;
}

MgErr LibraryItem::Delete(bool)
{
    if (m_parent)
        (void)m_parent->TakeChild(this);  // the returned owner is dropped, which deletes this item
    else
        delete this;
    return kNoErr;
}

bool LibraryItem::TakesScopeOfFolder()
{
    const Scope scope = m_parent ? m_parent->GetScope() : kNoScope;
    if (scope)
        m_scope = scope;
    return scope;
}

MgErr LibraryItem::SetScope(Scope scope)
{
    if (m_parent && m_parent->GetScope())
        return kWrongStateErr;
    if (!scope && !InheritsFrom(LibraryFolder::kType))
        return kMissingValueErr;
    m_scope = scope;
    return kNoErr;
}

LibraryItem::Scope LibraryItem::GetScope(OrNull<bool*> inherited) const
{
    if (inherited)
        *inherited = m_parent && m_parent->GetScope();
    return m_scope;
}

void LibraryItem::ResetScope()
{
    if (!TakesScopeOfFolder() && !m_scope)
        m_scope = kPublic;
}

void LibraryItem::StartAgain()
{
    m_attributes.Clear();
    m_scope = kNoScope;
}

// -- Kinds

bool IsLibraryKindGUID(const _GUID& guid)
{
    for (const _GUID& library : {LibraryItemID, ProjectUDClassLibItemID, ProjectWigletLibraryItemID, ProjectHexletLibraryItemID,
                                 ProjectJQStatechartItemID, ProjectJQLibpItemID})
        if (guid == library)
            return true;
    return false;
}

QuadChar LibItemTypeFromGUID(const _GUID& guid, OrNull<bool*> isKnown)
{
    struct Kind {
        _GUID guid;
        QuadChar type;
    };
    static constexpr Kind kKinds[] = {
        {SoftwareFolderItemID, kFolderItem},   {KQItemID, kKQItem},             {HelpItemID, kHelpItem},
        {HyperLinkItemID, kHyperlinkItem},     {IOServerItemID, kNonFileItem},  {LibraryDataItemID, kDataItem},
        {IIOFunctionBlockItemID, kFolderItem}, {VariableItemID, kVariableItem}, {gPropertyDefItemID, kPropertyDefItem},
    };
    if (isKnown)
        *isKnown = true;
    if (IsLibraryKindGUID(guid))
        return kSubLibraryItem;
    for (const Kind& kind : kKinds)
        if (guid == kind.guid)
            return kind.type;
    if (isKnown)
        *isKnown = false;
    return kFileItem;
}
