/*
 * Builds the XML of a project in a single string by walking the tree of items from the root. Each
 * item writes its tag and attributes, then its properties, then its children by recursion, and all
 * steps append to m_xml, so the order of the calls is the order in the file. The document is also
 * asked while values are written: it makes URLs and paths relative and finds the items that
 * references point to. What can't be converted is written unchanged or left out, so writing goes
 * on.
 */
#include "libraries/project/ProjectWriter.h"
#include "hyx/BinaryText.h"
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/ProjectItem.h"
#include "libraries/project/ProjectPaths.h"
#include "libraries/project/ProjectXml.h"
#include "types/core/variants/DataVersion.h"

namespace {

class ProjectWriter {
public:
    ProjectWriter(CProjectData& document, uint32_t version) : m_document(document), m_version(version) {}

    std::string Write()
    {
        // The byte order mark and the encoding declaration are written together or not at all. The
        // text is UTF-8 either way, which XML assumes if no encoding is named.
        const bool namesEncoding = !VersionShouldMutate(m_version, 0x08602036);
        m_xml = namesEncoding ? "\xEF\xBB\xBF<?xml version='1.0' encoding='UTF-8'?>\n" : "<?xml version='1.0'?>\n";
        WriteItem(*m_document.Root(), 0);
        // m_xml is a member, so a plain return would copy the whole text.
        return std::move(m_xml);
    }

private:
    void WriteItem(const CProjectDataItem& item, int32_t level);
    void WriteAttribute(const CProjectDataItem& item, WideView name, const WideText& value);
    void WriteProperty(const CProjectDataItem& item, const WideText& name, const CProjectDataProperty& property, int32_t level);
    void WriteValue(const CProjectDataItem& item, const CProjectDataProperty& property);
    void WriteXml(const WideText& text);
    void WriteRef(const WideText& text);
    void WriteRelativePath(const CProjectDataItem& item, const WideText& text);
    bool HoldsItsChildrenItself(const CProjectDataItem& item) const;

    void Text(WideView text) { AppendEscaped(&m_xml, text, XmlPlace::kText); }
    template <class... Arguments> void Format(const char* format, Arguments... arguments)
    {
        // Long enough for each format used here: the longest result, a double such as
        // -2.225073858507201e-308, has 23 characters.
        char text[64];
        snprintf(text, sizeof text, format, arguments...);
        m_xml += text;
    }

    CProjectData& m_document;
    uint32_t m_version;
    std::string m_xml;
};

void ProjectWriter::WriteAttribute(const CProjectDataItem& item, WideView name, const WideText& value)
{
    // A name can't be escaped as a value can, so an attribute with an unsuitable name is left out.
    if (!IsXmlName(name))
        return;
    WideText converted;
    const bool isConverted = EqualNoCase(name, u"URL") && m_document.RelativizeUrl(value, &converted, item.GetContext());
    m_xml += ' ';
    AppendUtf8(&m_xml, name);
    m_xml += "=\"";
    AppendEscaped(&m_xml, isConverted ? converted : value, XmlPlace::kAttribute);
    m_xml += '"';
}

// Tells whether the item's own file is a library, which holds the item's children itself.
bool ProjectWriter::HoldsItsChildrenItself(const CProjectDataItem& item) const
{
    // The kind comes from the item's type name, not from Kind(). The comparison with kClassElement
    // relies on the order of the enumeration. Up to version 0x08501FFF, the children of libraries
    // are written here, too.
    const _jqProjectDataType kind = ElementKindFromName(item.TypeName());
    return m_version > 0x08501FFF && (kind == kLibraryElement || kind >= kClassElement);
}

void ProjectWriter::WriteItem(const CProjectDataItem& item, int32_t level)
{
    // This leaves out everything below the item as well.
    if (!item.IsPersisting())
        return;
    const char* const element = ElementNameFromKind(item.Kind());
    m_xml.append(level, '\t').append("<").append(element);
    const bool needsBoth = item.Kind() == kItemElement;  // a file in which an item lacks one of them can't be read
    if (needsBoth || !item.Label().empty())
        WriteAttribute(item, u"Name", item.Label());
    if (needsBoth || !item.TypeName().empty())
        WriteAttribute(item, u"Type", item.TypeName());
    for (const auto& [name, value] : item.Attributes())
        if (!value.empty())
            WriteAttribute(item, name, value);

    // Whether the element is empty is known only afterwards, because properties and children may
    // write nothing. If the text hasn't grown beyond `content`, it is cut back to this place and
    // the open tag ends with "/>" instead of ">".
    const size_t endOfTag = m_xml.size();
    m_xml += ">\n";
    const size_t content = m_xml.size();
    for (const auto& [name, property] : item.GetProperties())
        WriteProperty(item, name, property, level + 1);
    // IsPersistingChildren() holds back only children of the kind kItemElement; other kinds are
    // written regardless.
    if (!HoldsItsChildrenItself(item))
        for (const CProjectDataItem* child : item.Children())
            if (child->Kind() != kItemElement || item.IsPersistingChildren())
                WriteItem(*child, level + 1);
    if (m_xml.size() == content) {
        m_xml.resize(endOfTag);
        m_xml += "/>\n";
    } else {
        m_xml.append(level, '\t').append("</").append(element).append(">\n");
    }
}

void ProjectWriter::WriteProperty(const CProjectDataItem& item, const WideText& name, const CProjectDataProperty& property, int32_t level)
{
    // Indexed by the property's type, so the order must match the enumeration, and a new type
    // needs an entry. The null entry is never appended, because kNoProperty returns first.
    static constexpr const char* kTypeNames[] = {nullptr, "Str", "Int", "Bin", "Ref", "Dbl", "UInt", "Bool", "Xml", "Path", "PathRel"};
    if (!property.IsPersistent() || property.Type() == kNoProperty)
        return;
    m_xml.append(level, '\t').append("<Property Name=\"");
    AppendEscaped(&m_xml, name, XmlPlace::kAttribute);
    m_xml.append("\" Type=\"").append(kTypeNames[property.Type()]).append("\">");
    WriteValue(item, property);
    m_xml += "</Property>\n";
}

// May write nothing, for example for a reference whose item is gone. The property is then saved
// with an empty value. Signed and unsigned numbers share Number(): 0xFFFFFFFF is written as -1 or
// as 4294967295, depending on the type.
void ProjectWriter::WriteValue(const CProjectDataItem& item, const CProjectDataProperty& property)
{
    switch (property.Type()) {
    case kIntegerProperty: return Format("%d", int32_t(property.Number()));
    case kUnsignedProperty: return Format("%u", property.Number());
    case kDoubleProperty: return Format("%.16g", property.Double());
    case kBooleanProperty: return Format("%s", property.Number() ? "true" : "false");
    case kXmlProperty: return WriteXml(property.Text());
    case kRefProperty: return WriteRef(property.Text());
    case kRelativePathProperty: return WriteRelativePath(item, property.Text());
    case kBinaryProperty: {
        fq::hyx::String text;
        fq::hyx::EncodeBinaryText(text, property.Bytes().data(), property.Bytes().size());
        return AppendEscapedUtf8(&m_xml, text.view(), XmlPlace::kText);
    }
    default: return Text(property.Text());
    }
}

// Writes markup. If it isn't well-formed, it is written as text, because it would make the whole file unreadable.
void ProjectWriter::WriteXml(const WideText& text)
{
    // The check needs UTF-8, so the text is converted first. If the check fails, the 16-bit
    // original is escaped instead: a lone "<a>" becomes "&lt;a&gt;".
    std::string xml;
    AppendUtf8(&xml, text);
    if (IsXmlContent(xml))
        m_xml += xml;
    else
        Text(text);
}

// Writes a reference as a path of labels, because GUIDs aren't saved.
void ProjectWriter::WriteRef(const WideText& text)
{
    // Such a text is a path of labels already.
    if (text.starts_with(u'/'))
        return Text(text);
    _GUID id;
    // 38 is the length of a GUID in braces: 32 digits, 4 hyphens and 2 braces. The length is
    // checked here because ReadGUID accepts other lengths and gives the null GUID for them.
    if (text.size() != 38 || !ReadGUID(text.c_str(), &id))
        return;
    if (const CProjectDataItem* item = m_document.FindItemByID(id))
        Text(item->BuildLabelPath());
}

void ProjectWriter::WriteRelativePath(const CProjectDataItem& item, const WideText& text)
{
    WideText shown, converted;
    // RelativizeUrl gets the display form, so the platform-independent text is converted first. If
    // either step fails, the stored text is written as it is.
    const bool isConverted = !text.empty() && ConvertPathText(text, PathRef::kStringPlatformIndependent, PathRef::kStringDisplay, &shown) &&
                             m_document.RelativizeUrl(shown, &converted, item.GetContext());
    Text(isConverted ? converted : text);
}

}  // namespace

std::string WriteProjectXml(CProjectData& document, uint32_t version) { return ProjectWriter(document, version).Write(); }
