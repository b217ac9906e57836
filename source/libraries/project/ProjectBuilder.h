// Reads the XML of a project file into its document.
#pragma once
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/ProjectItem.h"

struct XML_ParserStruct;

// Reads one text into a document. Items that were read before an error remain in the document. Its observers aren't
// notified.
class CProjectDataBuilder {
public:
    explicit CProjectDataBuilder(CProjectData* document);  // throws std::bad_alloc
    CProjectDataBuilder(const CProjectDataBuilder&) = delete;
    CProjectDataBuilder& operator=(const CProjectDataBuilder&) = delete;
    ~CProjectDataBuilder();

    int32_t ParseBuffer(const char* bytes, uint32_t size);
    int32_t ParseFile(const WideText& fileSystemText);  // also in a container; may return kAccessDeniedResult

private:
    struct Entry {
        CountedPtr<CProjectDataItem> item;
        CProjectDataProperty* property = nullptr;  // a property of that item; null: the entry is the item itself
    };

    // `attributes` are names and values in turn; a null pointer ends the list.
    static void OnStartElementHandler(void* builder, const char* name, const char** attributes);
    static void OnEndElementHandler(void* builder, const char* name);
    static void OnCharacterDataHandler(void* builder, const char* text, int length);
    static void OnStartCdataSectionHandler(void* builder);
    static void OnEndCdataSectionHandler(void* builder);
    static void OnStartDoctypeHandler(void* builder, const char* unused, const char* unused2, const char* unused3, int unused4);

    void OnStartElement(const char* name, const char** attributes);
    void OnEndElement(const char* name);
    void OnCharacterData(std::string_view text);
    void StartItem(_jqProjectDataType kind, const char** attributes);
    int32_t SetAttributes(CProjectDataItem* item, const char** attributes);
    void StartProperty(const char** attributes);
    void EndProperty(CProjectDataProperty* property);
    void CaptureStartTag(const char* name, const char** attributes);

    template <class Step> void Guarded(const Step& step);  // catches all exceptions, because the parser is written in C
    void Fail(int32_t failure);
    bool Parse(const char* bytes, uint32_t size, bool isLast);
    int32_t ParseStream(ConstPath path);
    int32_t ParseContents(UHandle contentsGivenAway);

    XML_ParserStruct* m_parser;
    CountedPtr<CProjectData> m_document;
    std::vector<Entry> m_stack;
    std::string m_text;  // text of the property that is being read
    bool m_isCapturing = false;  // whether m_text receives the XML inside a property
    bool m_isInCdata = false;
    int32_t m_captureDepth = 0;
    int32_t m_error = 0;
};
