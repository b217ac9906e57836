/*
 * Stores one typed value and tells the owning item when a persistent value changes. The setters
 * share one order: copy the input if it may be the property's own, clear the old value, set type
 * and value, and notify last. When reading a file, SetTypeFromName must come before ParseText,
 * which interprets the text by the present type. Several checks depend on the order of the type
 * enumeration, with kRelativePathProperty as the last known type.
 */
#include "libraries/project/ProjectProperty.h"
#include "core/DebugStream.h"
#include "hyx/BinaryText.h"
#include "hyx/osdep/NumberText.h"
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/ProjectItem.h"
#include "text/numbers/TextToNum.h"

using fq::hyx::String;
using fq::hyx::WString;

bool CProjectDataProperty::HasText() const
{
    return m_type == kStringProperty || m_type == kRefProperty || (m_type >= kXmlProperty && m_type <= kRelativePathProperty);
}

// Keeps the type and notifies nobody. Because setters call it first, no value of an earlier type
// stays behind in another field.
void CProjectDataProperty::ClearValue()
{
    m_text.clear();
    m_bytes.clear();
    m_number = 0;
    m_double = 0;
}

void CProjectDataProperty::Changed()
{
    // Non-persistent values aren't saved, so they don't mark the document as modified.
    if (m_persistent)
        m_owner->MarkModified();
}

void CProjectDataProperty::Clear()
{
    ClearValue();
    Changed();
}

void CProjectDataProperty::SetText(WideView text, TextPropType type)
{
    WideText copy(text);  // copied first, because the text may be this property's own
    ClearValue();
    m_type = type;
    m_text = std::move(copy);
    Changed();
}

void CProjectDataProperty::SetPath(OrNull<ConstPath> path, PathPropType type)
{
    std::string text;
    // A null path or a failed conversion is stored as an empty text, still with the given type.
    if (!path || path->ToStringCore(&text, PathRef::kStringPlatformIndependent))
        text.clear();
    SetText(WString(text.c_str()).view(), type);
}

void CProjectDataProperty::SetNumber(uint32_t value, NumberPropType type)
{
    ClearValue();
    m_type = type;
    m_number = value;
    Changed();
}

void CProjectDataProperty::SetDouble(double value)
{
    ClearValue();
    m_type = kDoubleProperty;
    m_double = value;
    Changed();
}

void CProjectDataProperty::SetBinary(const uint8_t* bytes, uint32_t size)
{
    // Copied before clearing, because the bytes may be this property's own.
    std::vector<uint8_t> copy(bytes, bytes + size);
    ClearValue();
    m_type = kBinaryProperty;
    m_bytes = std::move(copy);
    Changed();
}

void CProjectDataProperty::CopyFrom(const CProjectDataProperty& other)
{
    // Taken over even if the other property has no value, and before Changed, which goes by the
    // new flag.
    m_persistent = other.m_persistent;
    if (other.m_type <= kNoProperty || other.m_type > kRelativePathProperty)
        return;
    // Both copies are made before the value is touched, so running out of memory leaves the old
    // type and value whole.
    WideText text = other.m_text;
    std::vector<uint8_t> bytes = other.m_bytes;
    m_text = std::move(text);
    m_bytes = std::move(bytes);
    m_type = other.m_type;
    m_number = other.m_number;
    m_double = other.m_double;
    Changed();
}

// Tells types apart by the first letter, and looks further only for B and P. An unknown or empty
// name keeps the present type, but the value is cleared in any case.
void CProjectDataProperty::SetTypeFromName(WideView name)
{
    switch (name.empty() ? u'\0' : name[0]) {
    case u'B': m_type = name.size() > 1 && name[1] == u'o' ? kBooleanProperty : kBinaryProperty; break;
    case u'D': m_type = kDoubleProperty; break;
    case u'I': m_type = kIntegerProperty; break;
    case u'P': m_type = name == u"PathRel" ? kRelativePathProperty : kPathProperty; break;
    case u'R': m_type = kRefProperty; break;
    case u'S': m_type = kStringProperty; break;
    case u'U': m_type = kUnsignedProperty; break;
    case u'X': m_type = kXmlProperty; break;
    default: break;
    }
    Clear();
}

int32_t CProjectDataProperty::ParseText(const WideText& text)
{
    ClearValue();
    int32_t result = kFailedResult;
    try {
        result = ParseValue(text);
    } catch (const fq::hyx::exception::UnableToConvert&) {
    }
    // The result is a local variable, so it can still be returned if an observer removes the
    // property during this call.
    Changed();
    return result;
}

int32_t CProjectDataProperty::ParseValue(const WideText& text)
{
    switch (m_type) {
    // A property without a type becomes a string.
    case kNoProperty:
        m_type = kStringProperty;
        m_text = text;
        break;
    // Negative numbers are kept as their 32-bit pattern: -1 is stored as 4294967295. Readers must
    // convert Number() back to a signed type.
    case kIntegerProperty: m_number = uint32_t(fq::hyx::osdep::StringToInt32(WString(text.c_str()), 10)); break;
    case kUnsignedProperty: m_number = fq::hyx::osdep::StringToUInt32(WString(text.c_str()), 10); break;
    // Only the word true, in any case, gives 1. Any other text gives 0 and no error.
    case kBooleanProperty: m_number = EqualNoCase(text, u"true"); break;
    case kDoubleProperty: {
        const String narrow(text.c_str());
        m_double = TextToFloat64(narrow.c_str(), int32_t(narrow.size()), '.');
        break;
    }
    case kBinaryProperty: {
        fq::hyx::AutoBuffer bytes;
        fq::hyx::DecodeBinaryText(bytes, String(text.c_str()));
        m_bytes.assign(bytes.data(), bytes.data() + bytes.size());
        break;
    }
    case kRefProperty:
        // A text with a leading slash is looked up as a persistent ID and replaced by the found
        // item's GUID. If nothing is found, the text itself stays.
        if (text.starts_with(u'/')) {
            const CProjectData* document = m_owner->Document();
            const CProjectDataItem* item = document ? document->FindItemByPersistentID(text) : nullptr;
            m_text = item ? GUIDText(item->ID()) : text;
        } else if (text.starts_with(u'{')) {
            // A text that begins with neither a slash nor a brace leaves the reference empty, yet
            // the result is still kYesResult.
            m_text = text;
        }
        break;
    default:
        if (HasText())
            m_text = text;
    }
    return kYesResult;
}

int32_t CProjectDataProperty::GetText(char16_t** text) const
{
    // An unknown type is only reported; the call goes on and returns m_text.
    if (m_type > kRelativePathProperty)
        DBG_REPORT(kDWarnInternal, "CProjectDataProperty::GetText: value added to enumeration jqProjectPropType"
                          << ", do we need to handle it here? (" << int32_t(m_type) << ")");
    return GiveText(m_text, text);
}
