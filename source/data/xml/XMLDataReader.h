// Reads data of any type from XML. The caller must know the type, because the text contains only the kind of each
// value.
//
// The text is read once, tag by tag; text between two elements is ignored. An element's text ends at the first "</",
// whatever it contains. The first error is thrown and ends the reading.
#pragma once
#include "data/xml/XMLNames.h"
#include <array>
#include <map>
#include <vector>

class JqVariant;
class TDRCluster;

class XMLDataReader {
public:
    XMLDataReader(std::string_view text, OrNull<const JQContext*> context);

    // Reads the next value. variantTemplate is the datum of a variant, or null; variants in the text are read as the
    // type that the template contains.
    void ReadData(const TDR& type, void* data, OrNull<const void*> variantTemplate = nullptr);

    // For classes, which read their instances themselves.
    const JQContext* GetContext() const { return m_context; }
    uint32_t GetPosition() const { return m_position; }
    void SetPosition(uint32_t offset) { m_position = offset; }
    uint32_t ReadNumLevels();
    std::string ReadClassName();
    std::array<uint16_t, 4> ReadLibVersion();
    std::string_view ReadElement();  // returns the next element unchanged, with everything inside it
    // Reads a cluster. Fields are found by their labels, in any order. Fields without an element get their default
    // value; a cluster element that doesn't even have a label leaves the data unchanged.
    void ReadClusterData(const TDRCluster& type, void* data);

private:
    enum class TagKind { kStart, kEnd, kEmpty };
    struct Tag {
        std::string_view name;
        TagKind kind;
        uint32_t start;
    };
    struct Field {
        std::string_view element;
        std::string label;
        uint32_t start;
        bool used;
    };

    [[noreturn]] static void Fail(MgErr err);
    uint32_t Find(std::string_view text, uint32_t offset, MgErr errorIfMissing) const;
    Tag PeekTag(MgErr errorIfMissing = kXMLNoChildErr) const;
    Tag GetNextTag();
    Tag FindFirstTag();  // of the next value
    void SkipToEndOf(const Tag& tag);
    void ReadEndTag(std::string_view tagName);

    enum class Empty { kMayBeShort, kHasBothTags };       // "<Name/>" or "<Name></Name>"
    std::string_view ReadChild(std::string_view tagName, Empty empty = Empty::kMayBeShort);
    std::string_view ReadTrimmed(std::string_view tagName);  // removes blanks and tabs at both ends
    std::string ReadLabel() { return PlainFromXML(ReadChild(kXMLNameTag)); }
    std::string_view ReadVal(std::string_view tagName);   // reads the last child and the end of the element
    int32_t ReadCount(std::string_view tagName);

    void ReadWrapped(const TDR& type, void* data, OrNull<const void*> variantTemplate);
    // Reads the wrappers of a value that was written as a variant. Returns true if there is no value inside.
    bool OpenVariantWrappers(uint32_t* depth);
    void CloseVariantWrappers(uint32_t depth);

    void ReadValue(std::string_view tagName, const TDR& type, void* data);
    void ReadNumber(std::string_view tagName, NumberTypeCode numberCode, void* data);
    void ReadEnum(std::string_view tagName, const TDR& type, void* data);
    void ReadFixedPoint(const TDR& type, void* data);
    void ReadFixedPointChildren(const TDR& type, void* data);
    void ReadString(std::string_view tagName, const TDR& type, void* data);
    void ReadPath(std::string_view tagName, void* data);
    void ReadArray(std::string_view tagName, const TDR& type, void* data);
    void ReadArrayInterface(std::string_view tagName, const TDR& type, void* data);
    void ReadElements(const TDR& type, void* data, const int32_t* sizes);
    void SkipSample();
    void ReadCluster(std::string_view tagName, const TDRCluster& type, void* data);
    void ReadVariant(JqVariant** slot, OrNull<const JqVariant*> variantTemplate);
    void ReadMeasureData(std::string_view tagName, const TDR& type, void* data);
    void ReadOldWaveform(const TDR& cluster, void* data);
    void ReadRefnum(std::string_view tagName, const TDR& type, void* data);
    void ReadObject(std::string_view tagName, const TDR& type, void* data);
    std::vector<Field> ReadFields(uint32_t count);

    struct Nesting;

    std::string m_text;  // comments are removed
    int32_t m_nesting = 0;
    const JQContext* m_context;
    uint32_t m_position = 0;
    std::map<std::string_view, size_t> m_lastEnds;  // the key is an element's name
};

// Reads a datum from XML. After an error it has the type's default value. If datum is null, the text is only checked.
[[nodiscard]] MgErr UnFlattenJQXML(LStrHandle text, const TDR& type, OrNull<void*> datum, OrNull<const void*> variantTemplate,
                                   OrNull<const JQContext*> context);
