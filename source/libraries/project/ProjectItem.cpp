/*
 * Keeps an item's kind, ID, label, type, attributes and saving flags, and makes copies of items.
 * An item reaches its document through a shared link that may lead to null, so methods test
 * Document() before they use it. SetLabel and SetURL pass through SetAttribute, which ends in
 * MarkModified for everything but "Type"; MarkModified then decides whether the document hears of
 * the change. The root item takes its label and URL from the document instead of its own fields.
 * An ID change has to go through SetID, which keeps the document's register of IDs in step with
 * m_id.
 */
#include "libraries/project/ProjectItem.h"
#include "context/JQContext.h"
#include "hyx/osdep/NumberText.h"
#include "hyx/osdep/SystemTime.h"
#include "libraries/project/ItemTypeNames.h"
#include "libraries/project/ProjectDocument.h"

using fq::hyx::EmptyIfNull;

// `document` must not be null, because its link is taken at once. The ID stays all zero and
// unregistered until SetID is called.
CProjectDataItem::CProjectDataItem(CProjectData* document, _jqProjectDataType kind) : m_document(document->Link()), m_kind(kind) {}

// The ID goes first, so that the document can't find this item by it while the children are being
// deleted.
CProjectDataItem::~CProjectDataItem()
{
    UnregisterID();
    DeleteAllChildren();
}

int32_t CProjectDataItem::QueryInterface(const _GUID& id, void** object)
{
    // The two interface bases have different addresses within the item, so each group of IDs needs
    // the cast to its own base. The property bag is tried only if the first group doesn't know the
    // ID.
    const int32_t result = GiveInterface(static_cast<IjqProjectDataItem5*>(this), {IID_IjqProjectDataItem, IID_IjqProjectDataItem2, IID_IjqProjectDataItem3,
                                         IID_IjqProjectDataItem4, IID_IjqProjectDataItem5}, id, object);
    if (result != kNoInterfaceResult)
        return result;
    return GiveInterface(static_cast<IjqProjectPropertyBag3*>(this), {IID_IjqProjectPropertyBag, IID_IjqProjectPropertyBag2, IID_IjqProjectPropertyBag3},
                         id, object);
}

// Fields

int32_t CProjectDataItem::GetType(_jqProjectDataType* type) { return GiveValue(m_kind, type); }

int32_t CProjectDataItem::GetID(_GUID* id) { return GiveValue(m_id, id); }

int32_t CProjectDataItem::GetClass(_GUID* guid)
{
    if (!guid)
        return kNullPointerResult;
    TypeNameToGUID(m_class.c_str(), guid);
    return kYesResult;
}

int32_t CProjectDataItem::GetClass(char16_t** guidText)
{
    _GUID guid;
    GetClass(&guid);
    return GiveText(GUIDText(guid), guidText);
}

// A null name is stored as an empty one. As with the attribute "Type", the document isn't told of
// the change.
int32_t CProjectDataItem::SetClass(OrNull<const char16_t*> typeName)
{
    m_class = EmptyIfNull(typeName);
    return kYesResult;
}

// False once the document is gone, so a former root then uses its own label and attributes like
// any other item.
bool CProjectDataItem::IsRoot() const { return Document() && Document()->Root() == this; }

int32_t CProjectDataItem::GetLabel(char16_t** label)
{
    if (!IsRoot())
        return GiveText(m_label, label);
    const WideText& file = Document()->FileSystemText();
    // "/a/b.xml" has its last slash at 2, so the label is the text from 3, "b.xml". Without a
    // slash, rfind gives npos, and npos + 1 wraps to 0, which takes the whole text.
    return GiveText(file.substr(file.rfind(u'/') + 1), label);
}

// For the root this succeeds without storing anything, since GetLabel would never read the stored
// label.
int32_t CProjectDataItem::SetLabel(const char16_t* label) { return IsRoot() ? kYesResult : SetAttribute(u"Label", label); }

int32_t CProjectDataItem::GetURL(char16_t** url)
{
    if (IsRoot())
        return GiveText(Document()->Url(), url);
    WideText text;
    // An item without the attribute returns the error of GetAttribute, and *url isn't written.
    const int32_t result = GetAttribute(u"URL", &text);
    return Succeeded(result) ? GiveText(text, url) : result;
}

int32_t CProjectDataItem::SetURL(const char16_t* url) { return IsRoot() ? kYesResult : SetAttribute(u"URL", url); }

int32_t CProjectDataItem::GetDocument(IjqProjectData** document)
{
    if (!document)
        return kNullPointerResult;
    *document = nullptr;
    return Document() ? Document()->QueryInterface(IID_IjqProjectData, reinterpret_cast<void**>(document)) : kFailedResult;
}

int32_t CProjectDataItem::GetCProjectItem(void** link) { return GiveValue(m_projectItem, link); }

int32_t CProjectDataItem::SetCProjectItem(OrNull<void*> link)
{
    m_projectItem = link;
    return kYesResult;
}

int32_t CProjectDataItem::SetPersistingChildren(Bool32 persisting)
{
    m_persistingChildren = persisting;
    return kYesResult;
}

int32_t CProjectDataItem::SetPersistingItem(Bool32 persisting)
{
    m_persistingItem = persisting;
    return kYesResult;
}

int32_t CProjectDataItem::SetJQContext(OrNull<JQContext*> contextToKeep)
{
    // Only the bare pointer is stored. It has to stay valid while this item or a descendant can
    // still return it from GetContext.
    m_context = contextToKeep;
    return kYesResult;
}

JQContext* CProjectDataItem::GetContext() const
{
    for (const CProjectDataItem* item = this; item; item = item->m_parent)
        if (item->m_context)
            return item->m_context;
    return gMyComputerJQContext;
}

// Climbs as long as the item is saved and has a parent. The loop stops at an unsaved item, whose
// flag gives false, or at the top, whose own flag decides. An item outside the tree is therefore
// judged by its own flag alone.
bool CProjectDataItem::IsPersisted() const
{
    const CProjectDataItem* item = this;
    for (; item->m_persistingItem && item->m_parent; item = item->m_parent)
        if (!item->m_parent->m_persistingChildren)
            return false;
    return item->m_persistingItem;
}

void CProjectDataItem::MarkModified()
{
    if (Document() && Document()->IsNotifying() && IsPersisted())
        Document()->OnItemChanged();
}

// Attributes

int32_t CProjectDataItem::GetAttribute(const char16_t* name, WideText* value) const
{
    if (!name)
        return kNullPointerResult;
    // The names of the fields are compared with case, unlike those of stored attributes: "ID"
    // gives m_id, but "id" is searched for in m_attributes.
    const WideView wanted(name);
    if (wanted == u"ID")
        *value = GUIDText(m_id);
    else if (wanted == u"Name" || wanted == u"Label")
        *value = m_label;
    else if (wanted == u"Type")
        *value = m_class;
    else {
        for (const Attribute& attribute : m_attributes)
            if (EqualNoCase(attribute.name, wanted)) {
                *value = attribute.value;
                return kYesResult;
            }
        return kBadArgumentResult;
    }
    return kYesResult;
}

int32_t CProjectDataItem::SetAttribute(const char16_t* name, const char16_t* value)
{
    if (!name || !value)
        return kNullPointerResult;
    const WideView set(name);
    if (set == u"Type") {
        m_class = value;
        return kYesResult;
    }
    if (set == u"ID") {
        // The text is read into a local first, so a bad one leaves the old ID in place and
        // registered.
        _GUID id;
        if (!ReadGUID(value, &id))
            return kBadArgumentResult;
        SetID(id);
    } else if (set == u"Name" || set == u"Label") {
        m_label = value;
    } else {
        // A known attribute keeps its place and the spelling it was first stored with: after
        // "Color", setting "COLOR" changes the value of "Color".
        auto known = m_attributes.begin();
        while (known != m_attributes.end() && !EqualNoCase(known->name, set))
            ++known;
        if (known != m_attributes.end())
            known->value = value;
        else
            m_attributes.push_back({WideText(set), value});
    }
    MarkModified();
    return kYesResult;
}

// UnregisterID passes m_id to the document, so it must run before m_id changes. Otherwise the
// entry of the old ID would stay behind.
void CProjectDataItem::SetID(const _GUID& id)
{
    UnregisterID();
    m_id = id;
    RegisterID();
}

void CProjectDataItem::RegisterID()
{
    // If the document refuses the ID, the flag stays false, and UnregisterID later leaves the
    // document's entry for that ID alone.
    if (!m_isRegistered && Document())
        m_isRegistered = Document()->RegisterItemID(m_id, this);
}

void CProjectDataItem::UnregisterID()
{
    if (m_isRegistered && Document())
        Document()->UnregisterItemID(m_id);
    m_isRegistered = false;
}

void CProjectDataItem::SetDocumentVersion(uint32_t version)
{
    fq::hyx::WString text;
    fq::hyx::osdep::UInt32ToString(text, version, 16);
    // The version is kept twice, as an attribute of the item and as a number in the document, so
    // both are set here.
    SetAttribute(u"JQVersion", text.c_str());
    if (Document())
        Document()->CacheVersion(version);
}

// Copies

int32_t CProjectDataItem::CopyFrom(const CProjectDataItem& source, bool deep)
{
    m_kind = source.m_kind;
    m_persistingItem = source.m_persistingItem;
    m_persistingChildren = source.m_persistingChildren;
    m_label = source.m_label;
    m_class = source.m_class;
    m_attributes = source.m_attributes;
    // The copy belongs to the same document as its source, so it needs an ID of its own for
    // lookups by ID to stay unambiguous.
    _GUID id;
    fq::hyx::osdep::MakeGUID(&id);
    SetID(id);
    // A shallow copy ends here, with fields and attributes but neither properties nor children.
    if (!deep)
        return kYesResult;
    // Each property is created for this item and then takes over the value, so it doesn't refer to
    // the source item.
    for (const auto& [name, property] : source.m_properties)
        m_properties.try_emplace(name, this).first->second.CopyFrom(property);
    for (const CProjectDataItem* child : source.m_children) {
        CountedPtr<CProjectDataItem> copy(new CProjectDataItem(Document(), child->m_kind));
        // The child's whole subtree is copied before the child is appended. On an error the
        // children appended so far stay in this item, and Clone then drops it as a whole.
        int32_t result = copy->CopyFrom(*child, true);
        if (Succeeded(result))
            result = AppendChild(copy, nullptr);
        if (!Succeeded(result))
            return result;
    }
    return kYesResult;
}

int32_t CProjectDataItem::Clone(Bool32 deep, IjqProjectDataItem** clone)
{
    if (!clone)
        return kNullPointerResult;
    *clone = nullptr;
    // The constructor of the copy needs a living document.
    if (!Document())
        return kFailedResult;
    CountedPtr<CProjectDataItem> copy(new CProjectDataItem(Document(), m_kind));
    const int32_t result = copy->CopyFrom(*this, deep != 0);
    // The caller's reference comes from QueryInterface; the local one ends with the function. The
    // clone has no parent until the caller inserts it.
    return Succeeded(result) ? copy->QueryInterface(IID_IjqProjectDataItem, reinterpret_cast<void**>(clone)) : result;
}
