// Data of any type as XML; see XMLNames.h.
#pragma once
#include "data/xml/XMLNames.h"
#include "text/strings/LString.h"

class JqVariant;
class TDRCluster;
class TDRFixedPoint;
struct StridedData;

// Appends to the text. Errors are thrown. kArgErr: data nest so deeply that no reader would take them.
class XMLDataWriter {
public:
    explicit XMLDataWriter(std::string* textToKeep) : m_text(*textToKeep) {}

    void WriteData(const TDR& type, OrNull<const void*> data);  // null: all elements, without values

    // For classes, which write their instances themselves.
    void Open(std::string_view tagName) { ((m_text += '<') += tagName) += ">\n"; }
    void Close(std::string_view tagName) { ((m_text += "</") += tagName) += ">\n"; }
    void Child(std::string_view tagName, std::string_view textOrNone, XMLSpecials specials = kXMLSpecials);  // on one line
    void RawChild(std::string_view tagName, std::string_view textOrNone);                                         // as it stands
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

// Into the string, which may hold null; no string, no text. Without a datum the string is empty: kArgErr.
[[nodiscard]] MgErr FlattenJQXML(OrNull<LStrHandle*> string, const TDR& type, const void* datum);
// The value of a variant, in a new string. kArgErr: no variable for the one or the other
[[nodiscard]] MgErr JqVariantOutputXMLString(JqVariant** variant, UnsetLStr string);
