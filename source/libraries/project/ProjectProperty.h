// One typed value of a project item.
#pragma once
#include "libraries/project/WideText.h"
#include <vector>

using NumberPropType = _jqProjectPropType;  // kIntegerProperty, kUnsignedProperty or kBooleanProperty
using PathPropType = _jqProjectPropType;    // kPathProperty or kRelativePathProperty
using TextPropType = _jqProjectPropType;    // kStringProperty, kRefProperty, kXmlProperty, or a PathPropType

class CProjectDataItem;

class CProjectDataProperty {
public:
    explicit CProjectDataProperty(CProjectDataItem* owner) : m_owner(owner) {}
    CProjectDataProperty(const CProjectDataProperty&) = delete;
    CProjectDataProperty& operator=(const CProjectDataProperty&) = delete;

    _jqProjectPropType Type() const { return m_type; }
    bool IsPersistent() const { return m_persistent; }  // it is saved, and changing it marks the document as changed
    void SetPersistent(bool persistent) { m_persistent = persistent; }
    bool HasText() const;  // whether the type holds text

    const WideText& Text() const { return m_text; }  // empty for types without text
    const std::vector<uint8_t>& Bytes() const { return m_bytes; }
    uint32_t Number() const { return m_number; }     // value of integers and Booleans
    double Double() const { return m_double; }

    // These notify the owner at their end, because an observer may then remove the property.
    void Clear();
    void SetText(WideView text, TextPropType type);
    void SetPath(OrNull<ConstPath> path, PathPropType type);  // stored as platform-independent text
    void SetNumber(uint32_t value, NumberPropType type);
    void SetDouble(double value);
    void SetBinary(const uint8_t* bytes, uint32_t size);
    void CopyFrom(const CProjectDataProperty& other);

    void SetTypeFromName(WideView typeName);  // type names as in files
    // Reads a value from a file's text, in the property's present type. Returns kFailedResult, and leaves the property
    // without a value, if an integer doesn't fit 32 bits or isn't a number.
    int32_t ParseText(const WideText& text);
    int32_t GetText(char16_t** text) const;  // empty for types without text

private:
    int32_t ParseValue(const WideText& text);
    void ClearValue();
    void Changed();

    CProjectDataItem* m_owner;
    _jqProjectPropType m_type = kNoProperty;
    bool m_persistent = true;
    uint32_t m_number = 0;
    double m_double = 0;
    WideText m_text;
    std::vector<uint8_t> m_bytes;
};
