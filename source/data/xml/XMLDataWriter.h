// Writes data of any type as XML. XMLNames.h describes the format.
#pragma once
#include "data/xml/XMLNames.h"
#include "text/strings/LString.h"

class JqVariant;
class TDRCluster;
class TDRFixedPoint;
struct StridedData;

// Appends to the text. Errors are thrown: kArgErr if the data is nested too deeply for a reader.
class XMLDataWriter {
public:
    explicit XMLDataWriter(std::string* textToKeep) : m_text(*textToKeep) {}

    void WriteData(const TDR& type, OrNull<const void*> data);  // null: writes all elements without values

    // For classes, which write their instances themselves.
    void Open(std::string_view tagName) { ((m_text += '<') += tagName) += ">\n"; }
    void Close(std::string_view tagName) { ((m_text += "</") += tagName) += ">\n"; }
    // Writes the element on one line.
    void Child(std::string_view tagName, std::string_view textOrNone, XMLSpecials specials = kXMLSpecials);
    // Doesn't encode special characters.
    void RawChild(std::string_view tagName, std::string_view textOrNone);
    uint32_t GetLength() const { return m_text.size(); }

private:
    void WriteBody(const TDR& type, OrNull<const void*> data);
    void Array(const StridedData& array);
    void Cluster(const TDRCluster& type, OrNull<const void*> data);
    void Choices(const TDR& type);
    void FixedPoint(const TDRFixedPoint& type, const void* data);
    void Format(const TDRFixedPoint& type);
    void Refnum(const TDR& type, OrNull<const void*> data);
    void Object(const TDR& type, const void* data);

    std::string& m_text;
    int32_t m_nesting = 0;
};

// Writes the XML to the string, which may hold null; does nothing if the address is null. If there is no datum, it
// returns kArgErr and an empty string.
[[nodiscard]] MgErr FlattenJQXML(OrNull<LStrHandle*> string, const TDR& type, const void* datum);
// Writes the value of a variant to a new string. Returns kArgErr if either argument is null.
[[nodiscard]] MgErr JqVariantOutputXMLString(JqVariant** variant, LStrHandle* newText);
