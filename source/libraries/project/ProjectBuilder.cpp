/*
 * Builds the item tree of a project document while expat reads the XML. The static handlers get
 * the builder back as user data and call its methods through Guarded, which turns exceptions into
 * a stored error. A stack holds the open elements: an item is attached to the item below it, and a
 * property collects its text in m_text until its end tag. The markup inside a property of type
 * "Xml" isn't turned into items, but written back into that text. The first error stops the
 * parser, and later steps are skipped.
 */
#include "libraries/project/ProjectBuilder.h"
#include "hyx/BinaryText.h"
#include "libraries/project/ProjectPaths.h"
#include "libraries/project/ProjectXml.h"
#include <expat.h>

namespace {

constexpr size_t kMaxLevels = 200;  // limits the depth, because recursive functions walk the tree

}  // namespace

// The encoding that is given here takes precedence over the one in the XML declaration.
CProjectDataBuilder::CProjectDataBuilder(CProjectData* document) : m_parser(XML_ParserCreate("utf-8")), m_document(document)
{
    // The destructor doesn't run if a constructor throws, but there is no parser to free at this
    // point.
    if (!m_parser)
        throw std::bad_alloc();
    XML_SetElementHandler(m_parser, OnStartElementHandler, OnEndElementHandler);
    XML_SetCharacterDataHandler(m_parser, OnCharacterDataHandler);
    XML_SetCdataSectionHandler(m_parser, OnStartCdataSectionHandler, OnEndCdataSectionHandler);
    XML_SetStartDoctypeDeclHandler(m_parser, OnStartDoctypeHandler);
    XML_SetUserData(m_parser, this);
}

CProjectDataBuilder::~CProjectDataBuilder() { XML_ParserFree(m_parser); }

// Keeps the first error, since later ones may only follow from it. The value must be negative,
// because the other methods recognize an error by its sign.
void CProjectDataBuilder::Fail(int32_t failure)
{
    if (m_error < 0)
        return;
    m_error = failure;
    // XML_FALSE means that parsing can't be resumed, so XML_Parse returns an error.
    XML_StopParser(m_parser, XML_FALSE);
}

template <class Step> void CProjectDataBuilder::Guarded(const Step& step)
{
    // Expat may still call a handler after it was stopped, for example for the end of an empty
    // element whose start has failed. OnEndElement would then pop an entry that was never pushed.
    if (m_error < 0)
        return;
    try {
        step();
    } catch (const std::bad_alloc&) {
        Fail(kNoMemoryResult);
    } catch (...) {
        Fail(kFailedResult);
    }
}

void CProjectDataBuilder::OnStartElementHandler(void* builder, const char* name, const char** attributes)
{
    auto self = static_cast<CProjectDataBuilder*>(builder);
    self->Guarded([&] { self->OnStartElement(name, attributes); });
}
void CProjectDataBuilder::OnEndElementHandler(void* builder, const char* name)
{
    auto self = static_cast<CProjectDataBuilder*>(builder);
    self->Guarded([&] { self->OnEndElement(name); });
}
void CProjectDataBuilder::OnCharacterDataHandler(void* builder, const char* text, int length)
{
    auto self = static_cast<CProjectDataBuilder*>(builder);
    self->Guarded([&] { self->OnCharacterData({text, size_t(length)}); });
}
// These two only set a flag and can't throw, so they don't need Guarded.
void CProjectDataBuilder::OnStartCdataSectionHandler(void* builder) { static_cast<CProjectDataBuilder*>(builder)->m_isInCdata = true; }
void CProjectDataBuilder::OnEndCdataSectionHandler(void* builder) { static_cast<CProjectDataBuilder*>(builder)->m_isInCdata = false; }

// Refuses document types, because their entities could make a small file a huge text.
void CProjectDataBuilder::OnStartDoctypeHandler(void* builder, const char* unused, const char* unused2, const char* unused3, int unused4)
{
    static_cast<CProjectDataBuilder*>(builder)->Fail(kFailedResult);
}

void CProjectDataBuilder::OnStartElement(const char* name, const char** attributes)
{
    // Counts both the entries of the stack and the captured elements. With 3 entries and 197
    // captured elements, the next start tag is refused.
    if (m_stack.size() + m_captureDepth >= kMaxLevels)
        return Fail(kFailedResult);
    // This must precede the next check, which would refuse any element inside a property.
    if (m_isCapturing)
        return CaptureStartTag(name, attributes);
    if (!m_stack.empty() && m_stack.back().property)
        return Fail(kFailedResult);
    const _jqProjectDataType kind = ElementKindFromName(WidenUtf8(name));
    if (kind == kPropertyElement)
        StartProperty(attributes);
    else
        StartItem(kind, attributes);
}

void CProjectDataBuilder::CaptureStartTag(const char* name, const char** attributes)
{
    ++m_captureDepth;
    m_text.append("<").append(name);
    for (; *attributes; attributes += 2) {
        m_text.append(" ").append(attributes[0]).append("=\"");
        // The parser has already decoded the value, so its markup characters must be escaped
        // again.
        AppendEscapedUtf8(&m_text, attributes[1], XmlPlace::kAttribute);
        m_text += '"';
    }
    m_text += '>';
}

void CProjectDataBuilder::StartItem(_jqProjectDataType kind, const char** attributes)
{
    Entry entry;
    InterfacePtr<CProjectDataItem> item;
    int32_t result = m_document->NewItem(kind, item.Out());
    // The attributes are set before the item is attached, so an item with bad attributes never
    // gets into the tree.
    if (Succeeded(result))
        result = SetAttributes(item.Get(), attributes);
    // The first element becomes the root. Any other is appended to the innermost open item;
    // OnStartElement has made sure that the top entry isn't a property.
    if (Succeeded(result))
        result = m_stack.empty() ? m_document->SetRoot(item.Get()) : m_stack.back().item->AppendChild(item.Get(), nullptr);
    if (!Succeeded(result))
        return Fail(result);
    entry.item = item.Get();
    m_stack.push_back(std::move(entry));
}

int32_t CProjectDataBuilder::SetAttributes(CProjectDataItem* item, const char** attributes)
{
    bool hasLabel = false, hasType = false;
    for (; *attributes; attributes += 2) {
        const WideText name = WidenUtf8(attributes[0]);
        WideText value = WidenUtf8(attributes[1]), converted;
        hasLabel |= name == u"Name" || name == u"Label";
        hasType |= name == u"Type";
        // A URL that can't be made absolute is stored as it was read.
        if (EqualNoCase(name, u"URL") && m_document->AbsolutizeUrl(value, &converted))
            value.swap(converted);
        if (const int32_t result = item->SetAttribute(name.c_str(), value.c_str()); !Succeeded(result))
            return result;
    }
    // Only an item element must have a type and a label, and the label may be called "Name" or
    // "Label".
    return item->Kind() != kItemElement || (hasLabel && hasType) ? kYesResult : kFailedResult;
}

void CProjectDataBuilder::StartProperty(const char** attributes)
{
    // These point into the parser's memory, which is valid only during this call.
    const char *name = nullptr, *type = nullptr;
    for (; *attributes; attributes += 2) {
        if (attributes[0] == std::string_view("Name"))
            name = attributes[1];
        else if (attributes[0] == std::string_view("Type"))
            type = attributes[1];
    }
    // A property can't be the root element, because it needs an item that owns it.
    if (m_stack.empty() || !name || !type)
        return Fail(kFailedResult);
    const WideText typeName = WidenUtf8(type);
    // The entry refers to the owner of the property, so the item is counted as long as the pointer
    // to its property is in use.
    Entry entry{m_stack.back().item};
    entry.property = entry.item->FindOrCreateProperty(WidenUtf8(name).c_str(), true);
    entry.property->SetTypeFromName(typeName);
    m_isCapturing = EqualNoCase(typeName, u"Xml");
    m_captureDepth = 0;
    m_text.clear();
    m_stack.push_back(std::move(entry));
}

// The parser may pass one text in several pieces, so they are only collected here. EndProperty
// converts the whole.
void CProjectDataBuilder::OnCharacterData(std::string_view text)
{
    if (m_stack.empty() || !m_stack.back().property)
        return;  // indentation, or text that doesn't belong here
    // The parser passes each character reference as a text of its own, so a single markup character comes from one and is escaped again.
    if (m_isCapturing && (m_isInCdata || text.size() == 1))
        AppendEscapedUtf8(&m_text, text, XmlPlace::kText);
    else
        m_text += text;
}

void CProjectDataBuilder::OnEndElement(const char* name)
{
    // At depth 0, the end tag is that of the property itself and isn't part of its text. An empty
    // element such as <A/> is captured as <A></A>.
    if (m_isCapturing && m_captureDepth > 0) {
        --m_captureDepth;
        m_text.append("</").append(name).append(">");
        return;
    }
    m_isCapturing = false;
    if (m_stack.back().property)
        EndProperty(m_stack.back().property);
    m_stack.pop_back();
}

void CProjectDataBuilder::EndProperty(CProjectDataProperty* property)
{
    // Without text, the property stays as StartProperty left it.
    if (m_text.empty())
        return;
    const WideText text = WidenUtf8(m_text);
    WideText absolute, saved;
    // A path is stored in the platform-independent form. If one of the two conversions fails, the
    // text is parsed like that of any other property.
    if (property->Type() == kRelativePathProperty && m_document->AbsolutizeUrl(text, &absolute) &&
        ConvertPathText(absolute, PathRef::kStringDisplay, PathRef::kStringPlatformIndependent, &saved))
        property->SetText(saved, kRelativePathProperty);
    else if (const int32_t result = property->ParseText(text); !Succeeded(result))
        Fail(result);
}

// Input

bool CProjectDataBuilder::Parse(const char* bytes, uint32_t size, bool isLast)
{
    // isLast tells the parser that no more text follows, so an element that is still open becomes
    // an error.
    return XML_Parse(m_parser, bytes, int(size), isLast) == XML_STATUS_OK && m_error >= 0;
}

int32_t CProjectDataBuilder::ParseBuffer(const char* bytes, uint32_t size)
{
    const QuietDocument quiet(m_document);
    // Parse passes the size as an int, so a larger one must be refused first. Each failure is
    // returned as kFailedResult, whatever Fail has stored.
    return size <= INT32_MAX && Parse(bytes, size, true) ? kYesResult : kFailedResult;
}
