// The property bag of an item.
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/ProjectItem.h"
#include "libraries/project/ProjectText.h"
#include <cstdlib>
#include <cstring>

using fq::hyx::EmptyIfNull;

namespace {

// Enumerates the property names of a bag. It owns a copy of the names, so properties may be added
// or deleted during the enumeration without disturbing it. Next, Skip and Reset only move
// m_position, which never passes the number of names.
class XEnumTag final : public CountedObject<IjqEnumPropertyTag> {
public:
    explicit XEnumTag(std::vector<WideText> names, uint32_t position = 0) : m_names(std::move(names)), m_position(position) {}

    int32_t QueryInterface(const _GUID& id, void** object) override
    {
        return GiveInterface<IjqEnumPropertyTag>(this, {IID_IjqEnumPropertyTag}, id, object);
    }
    int32_t GetCount(uint32_t* count) override { return GiveValue(m_names.size(), count); }
    // Gives up to `count` names and returns kNoResult if there were fewer. With 3 names and a
    // count of 2, the first call gives 2 and kYesResult, the second gives 1 and kNoResult. Entries
    // of `names` beyond the fetched ones aren't written.
    int32_t Next(uint32_t count, char16_t** names, OrNull<uint32_t*> fetched) override
    {
        if (!names)
            return kNullPointerResult;
        uint32_t copied = 0;
        for (; copied < count && m_position < m_names.size(); ++copied, ++m_position)
            GiveText(m_names[m_position], &names[copied]);
        if (fetched)
            *fetched = copied;
        return copied == count ? kYesResult : kNoResult;
    }
    int32_t Skip(uint32_t count) override
    {
        // The subtraction can't wrap, since m_position is at most the number of names. A refused
        // skip leaves the position as it was.
        if (count >= m_names.size() - m_position)
            return kFailedResult;
        m_position += count;
        return kYesResult;
    }
    int32_t Reset() override
    {
        m_position = 0;
        return kYesResult;
    }
    // The clone goes on from the current position, and from then on the two move independently.
    int32_t Clone(IjqEnumPropertyTag** clone) override { return Give(m_names, m_position, clone); }

    static int32_t Give(std::vector<WideText> names, uint32_t position, IjqEnumPropertyTag** out)
    {
        CountedPtr<XEnumTag> tags(new XEnumTag(std::move(names), position));
        return tags->QueryInterface(IID_IjqEnumPropertyTag, reinterpret_cast<void**>(out));
    }

private:
    std::vector<WideText> m_names;
    uint32_t m_position;
};

}  // namespace

// A null name counts as not found, so the callers don't test for it. The map compares names
// without case. The pointer stays valid until this property is erased, even if others are added or
// deleted.
CProjectDataProperty* CProjectDataItem::FindProperty(const char16_t* name)
{
    auto found = name ? m_properties.find(WideView(name)) : m_properties.end();
    return found == m_properties.end() ? nullptr : &found->second;
}

CProjectDataProperty* CProjectDataItem::FindOrCreateProperty(const char16_t* name, bool persistent)
{
    if (!name)
        return nullptr;
    CProjectDataProperty* property = FindProperty(name);
    if (!property)
        property = &m_properties.try_emplace(name, this).first->second;
    // An existing property takes over the new persistence too, but keeps its value until the
    // caller sets one.
    property->SetPersistent(persistent);
    return property;
}

// Sets a property, adding it if needed. If there is no memory for the value, a new property isn't added either.
template <class Set> int32_t CProjectDataItem::SetProperty(const char16_t* name, bool persistent, Set set)
{
    // This must be asked before FindOrCreateProperty, after which the name is always found.
    const bool isNew = !FindProperty(name);
    CProjectDataProperty* const property = FindOrCreateProperty(name, persistent);
    // Only a null name leads here; lack of memory for the map entry throws instead.
    if (!property)
        return kNoMemoryResult;
    try {
        set(property);
    } catch (const std::bad_alloc&) {
        // A new entry would otherwise remain in the bag without the value it was made for. An
        // existing property stays. The exception goes on to the caller in both cases.
        if (isNew && FindProperty(name))
            m_properties.erase(m_properties.find(WideView(name)));
        throw;
    }
    return kYesResult;
}

// A property of another type is treated like a missing one, so the getters built on this never
// convert between types: a string property can't be read as XML.
CProjectDataProperty* CProjectDataItem::FindTyped(const char16_t* name, _jqProjectPropType type)
{
    CProjectDataProperty* property = FindProperty(name);
    return property && property->Type() == type ? property : nullptr;
}

int32_t CProjectDataItem::EnumProperties(IjqEnumPropertyTag** names)
{
    if (!names)
        return kNullPointerResult;
    std::vector<WideText> all;
    // Persistent and temporary properties are both listed, in the order of the map, which ignores
    // case.
    for (const auto& entry : m_properties)
        all.push_back(entry.first);
    return XEnumTag::Give(std::move(all), 0, names);
}

int32_t CProjectDataItem::HasProperty(const char16_t* name) { return FindProperty(name) ? kYesResult : kNoResult; }

int32_t CProjectDataItem::DeleteProperty(const char16_t* name)
{
    const CProjectDataProperty* property = FindProperty(name);
    if (!property)
        return kBadArgumentResult;
    // The flag must be read before the erase, which destroys the property. Deleting a temporary
    // property changes nothing that is saved, so it isn't reported.
    const bool wasPersistent = property->IsPersistent();
    m_properties.erase(m_properties.find(WideView(name)));
    if (wasPersistent)
        MarkModified();
    return kYesResult;
}

int32_t CProjectDataItem::DeleteAllProperties()
{
    // The map is moved out first, so the bag is already empty when MarkModified tells the
    // document. The moved map lives until the loop ends. MarkModified runs once for each
    // persistent property, so twice for 3 properties of which 2 are persistent.
    for (const auto& entry : std::exchange(m_properties, {}))
        if (entry.second.IsPersistent())
            MarkModified();
    return kYesResult;
}

// `type` must not be null. It is written only if the property exists.
int32_t CProjectDataItem::GetPropertyType(const char16_t* name, _jqProjectPropType* type)
{
    const CProjectDataProperty* property = FindProperty(name);
    if (!property)
        return kBadArgumentResult;
    *type = property->Type();
    return kYesResult;
}

// A missing property gives kNoResult just like a temporary one; HasProperty tells them apart.
int32_t CProjectDataItem::IsPersistent(const char16_t* name)
{
    const CProjectDataProperty* property = FindProperty(name);
    return property && property->IsPersistent() ? kYesResult : kNoResult;
}

// Numbers

int32_t CProjectDataItem::SetNumberProperty(const char16_t* name, uint32_t value, NumberPropType type, bool persistent)
{
    // Booleans, signed and unsigned numbers share one 32-bit store, and the type tells how to read
    // it. The lambdas given to SetProperty run before it returns, so they may capture the caller's
    // pointers.
    return SetProperty(name, persistent, [=](CProjectDataProperty* property) { property->SetNumber(value, type); });
}

int32_t CProjectDataItem::SetBooleanProperty(const char16_t* name, Bool32 value, Bool32 persistent)
{
    // Any value but zero is stored as 1, so 5 is read back as 1.
    return SetNumberProperty(name, value != 0, kBooleanProperty, persistent);
}
int32_t CProjectDataItem::SetIntegerProperty(const char16_t* name, int32_t value, Bool32 persistent)
{
    // The conversion keeps the bits: -1 is stored as 4294967295, and GetIntegerProperty reads it
    // back as -1.
    return SetNumberProperty(name, uint32_t(value), kIntegerProperty, persistent);
}
int32_t CProjectDataItem::SetUnsignedIntegerProperty(const char16_t* name, uint32_t value, Bool32 persistent)
{
    return SetNumberProperty(name, value, kUnsignedProperty, persistent);
}

int32_t CProjectDataItem::GetBooleanProperty(const char16_t* name, int32_t* value)
{
    const CProjectDataProperty* property = FindTyped(name, kBooleanProperty);
    if (!property)
        return kBadArgumentResult;
    *value = int32_t(property->Number());
    return kYesResult;
}

int32_t CProjectDataItem::GetUnsignedIntegerProperty(const char16_t* name, uint32_t* value)
{
    // Signed and unsigned properties can each be read through both getters, so FindTyped, which
    // accepts one type, doesn't fit here. The bits aren't checked for range: a signed -1 is read
    // here as 4294967295. A boolean is refused.
    const CProjectDataProperty* property = FindProperty(name);
    if (!property || (property->Type() != kIntegerProperty && property->Type() != kUnsignedProperty))
        return kBadArgumentResult;
    *value = property->Number();
    return kYesResult;
}

int32_t CProjectDataItem::GetIntegerProperty(const char16_t* name, int32_t* value)
{
    // C++ allows an int32_t to be written through a pointer to its unsigned counterpart, so the
    // bits arrive unchanged.
    return GetUnsignedIntegerProperty(name, reinterpret_cast<uint32_t*>(value));
}

int32_t CProjectDataItem::SetDoubleProperty(const char16_t* name, double value, Bool32 persistent)
{
    return SetProperty(name, persistent, [=](CProjectDataProperty* property) { property->SetDouble(value); });
}

int32_t CProjectDataItem::GetDoubleProperty(const char16_t* name, double* value)
{
    const CProjectDataProperty* property = FindTyped(name, kDoubleProperty);
    if (!property)
        return kBadArgumentResult;
    *value = property->Double();
    return kYesResult;
}

// Texts and bytes

int32_t CProjectDataItem::SetTextProperty(const char16_t* name, OrNull<const char16_t*> text, TextPropType type, bool persistent)
{
    // Null text becomes an empty text. The property then exists with an empty value; to remove it,
    // use DeleteProperty.
    return SetProperty(name, persistent, [=](CProjectDataProperty* property) { property->SetText(EmptyIfNull(text), type); });
}

int32_t CProjectDataItem::SetStringProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent)
{
    return SetTextProperty(name, text, kStringProperty, persistent);
}
int32_t CProjectDataItem::SetRefProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent)
{
    return SetTextProperty(name, text, kRefProperty, persistent);
}
int32_t CProjectDataItem::SetXmlProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent)
{
    return SetTextProperty(name, text, kXmlProperty, persistent);
}

int32_t CProjectDataItem::GetTextProperty(const char16_t* name, char16_t** text, TextPropType type)
{
    const CProjectDataProperty* property = FindTyped(name, type);
    return property ? property->GetText(text) : kBadArgumentResult;
}
int32_t CProjectDataItem::GetStringProperty(const char16_t* name, char16_t** text) { return GetTextProperty(name, text,
    kStringProperty); }
int32_t CProjectDataItem::GetXmlProperty(const char16_t* name, char16_t** text) { return GetTextProperty(name, text, kXmlProperty); }

int32_t CProjectDataItem::SetBinaryProperty(const char16_t* name, uint32_t size, OrNull<const uint8_t*> bytes, Bool32 persistent)
{
    // Without bytes the size is forced to 0, so a size passed along with null can't cause a read
    // through it.
    return SetProperty(name, persistent, [=](CProjectDataProperty* property) { property->SetBinary(bytes, bytes ? size : 0); });
}

int32_t CProjectDataItem::GetBinaryProperty(const char16_t* name, uint32_t* size, uint8_t** bytes)
{
    const CProjectDataProperty* property = FindTyped(name, kBinaryProperty);
    if (!property)
        return kBadArgumentResult;
    const std::vector<uint8_t>& value = property->Bytes();
    // The caller gets the buffer and has to release it with free. For 3 bytes, 4 are allocated and
    // *size is 3; the extra byte isn't set.
    auto copy = static_cast<uint8_t*>(std::malloc(value.size() + 1));  // one byte more, so that an empty value doesn't give null
    if (!copy)
        return kNoMemoryResult;
    // The data pointer of an empty vector may be null, which memcpy doesn't allow even for a size
    // of 0.
    if (!value.empty())
        std::memcpy(copy, value.data(), value.size());
    *size = value.size();
    *bytes = copy;
    return kYesResult;
}

// Paths

int32_t CProjectDataItem::SetAnyPathProperty(const char16_t* name, OrNull<ConstPath> path, PathPropType type, bool persistent)
{
    return SetProperty(name, persistent, [=](CProjectDataProperty* property) { property->SetPath(path, type); });
}

int32_t CProjectDataItem::GetAnyPathProperty(const char16_t* name, Path* path, PathPropType type)
{
    // The two path types are kept apart: a path set with SetPathPersistedRelativeProperty is found
    // only by the getter of the same type.
    const CProjectDataProperty* property = FindTyped(name, type);
    if (!property)
        return kBadArgumentResult;
    const CProjectStringHell text(property->Text().c_str());
    // Both a null text and a failed conversion end in the invalid path. Success therefore only
    // says that the property exists, and callers must check the path itself.
    if (!text.CStr() || ConvertPlatformIndependentTextToPath(path, text.CStr()))
        *path = FNotAPath(*path);  // the property exists even if its path is invalid
    return kYesResult;
}

int32_t CProjectDataItem::SetPathProperty(const char16_t* name, OrNull<ConstPath> path, Bool32 persistent)
{
    return SetAnyPathProperty(name, path, kPathProperty, persistent);
}
int32_t CProjectDataItem::SetPathPersistedRelativeProperty(const char16_t* name, OrNull<ConstPath> path, Bool32 persistent)
{
    return SetAnyPathProperty(name, path, kRelativePathProperty, persistent);
}
int32_t CProjectDataItem::GetPathProperty(const char16_t* name, Path* path) { return GetAnyPathProperty(name, path, kPathProperty); }
int32_t CProjectDataItem::GetPathPersistedRelativeProperty(const char16_t* name, Path* path)
{
    return GetAnyPathProperty(name, path, kRelativePathProperty);
}

// References

int32_t CProjectDataItem::GetRefProperty(const char16_t* name, char16_t** text) { return GetRefPropertyCore(name, text, true); }
int32_t CProjectDataItem::GetUnqualifiedRefProperty(const char16_t* name, char16_t** text) { return GetRefPropertyCore(name,
    text, false); }

// A reference is stored either as the text of a GUID, which starts with a brace, or as a label
// path, which starts with a slash. A GUID is returned as it is, and `check` decides whether its
// item must exist. A path is always resolved, whatever `check` says, and is replaced by the ID of
// the item it leads to. Any other text fails.
int32_t CProjectDataItem::GetRefPropertyCore(const char16_t* name, char16_t** text, bool check)
{
    if (text)
        *text = nullptr;
    CProjectDataProperty* const property = FindTyped(name, kRefProperty);
    if (!property)
        return kBadArgumentResult;
    if (!text)
        return kNullPointerResult;
    const WideText& stored = property->Text();
    // An empty reference is a success that leaves *text null, so callers have to expect null even
    // without an error.
    if (stored.empty())
        return kYesResult;
    CProjectData* document = Document();
    if (stored[0] == u'{') {
        _GUID id;
        // 38 is the length of a GUID in braces: 32 digits, 4 hyphens and 2 braces. Anything after
        // the closing brace makes the text longer and is refused.
        const bool isGUID = stored.size() == 38 && ReadGUID(stored.c_str(), &id);
        return isGUID && (!check || (document && document->FindItemByID(id))) ? GiveText(stored, text) : kFailedResult;
    }
    // Without a document a path can't be resolved and fails, while an unchecked GUID above still
    // succeeds.
    const CProjectDataItem* item = stored[0] == u'/' && document ? document->FindItemByPersistentID(stored) : nullptr;
    if (!item)
        return kFailedResult;
    // From now on the item is found by its ID, wherever it is moved.
    const QuietDocument quiet(document);
    // This getter changes the property, so the next call takes the GUID branch. `stored` refers to
    // the text being replaced and no longer holds the path afterwards, which is why the result is
    // read from the property again.
    property->SetText(GUIDText(item->ID()), kRefProperty);
    return GiveText(property->Text(), text);
}

// Gives the stored text without looking for the item or replacing a path by an ID. *isID depends
// on the first character alone, so it doesn't promise a well-formed GUID.
int32_t CProjectDataItem::GetUnresolvedRefProperty(const char16_t* name, char16_t** text, Bool32* isID)
{
    // *text must be null on entry, so that a text the caller still holds isn't overwritten.
    if (!name || !text || *text || !isID)
        return kBadArgumentResult;
    const CProjectDataProperty* property = FindTyped(name, kRefProperty);
    if (!property)
        return kFailedResult;
    *isID = property->Text().starts_with(u'{');
    return GiveText(property->Text(), text);
}
