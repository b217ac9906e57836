// The arguments of a format string in compiled program code: the values to format, or the places for values to read.
#pragma once
#include "services/strings/FormatLanguage.h"
#include "types/core/DSTM.h"
#include "types/core/descriptors/StaticTD.h"
#include <optional>
#include <string>
#include <string_view>

struct ArgumentRecord {
    int32_t type;  // index in the type map
    void* datum;
};
static_assert(sizeof(ArgumentRecord) == 8);

class FormatArguments {
public:
    // Without records, count must be 0.
    FormatArguments(int32_t count, OrNull<const ArgumentRecord*> recordsToKeep, OrNull<const DSTM*> typeMap)
        : m_count(count), m_records(recordsToKeep), m_typeMap(typeMap)
    {}
    // A single value. Only the first conversion of a format uses it, and any format is accepted.
    FormatArguments(const TDR& type, OrNull<const void*> datumToKeep) : m_count(1), m_type(type), m_datum(const_cast<void*>(datumToKeep)) {}

    bool IsSingle() const { return !m_records; }
    int32_t Count() const { return m_count; }
    // The index counts from 0. Both return null for an index out of range.
    const TDR& TypeOf(int32_t index) const
    {
        return !Has(index) ? GNullTD() : IsSingle() ? m_type : m_typeMap ? m_typeMap->GetTME(uint32_t(m_records[index].type)).GetTD() : GNullTD();
    }
    void* DatumOf(int32_t index) const { return !Has(index) ? nullptr : IsSingle() ? m_datum : m_records[index].datum; }

private:
    bool Has(int32_t index) const { return index >= 0 && index < m_count; }

    int32_t m_count;
    const ArgumentRecord* m_records = nullptr;
    const DSTM* m_typeMap = nullptr;
    TDR m_type;
    void* m_datum = nullptr;
};

enum ValueKind {
    kNoValue,  // a type that formats don't accept
    kNumberValue,
    kEnumValue,
    kBooleanValue,
    kStringValue,  // also tags
    kSubStringValue,
    kPathValue,
    kRefnumValue,  // a refnum that has a name
    kTimeValue,
};
ValueKind KindOfValue(const TDR& typeOrNone);
bool IsComplexNumber(const TDR& type);

enum FormatErr : int32_t {
};

// Checks each conversion against its argument. Returns 0, kFormatTypeErr, kFormatCodeErr, kFormatTooManyErr or
// kFormatTooFewErr. *failIndex, unless null, receives the number of the argument with the error, from 1, or 0 for none.
[[nodiscard]] MgErr CheckFormatString(const FormatParts& format, const FormatArguments& arguments, OrNull<int32_t*> failIndex);

// Makes a format with one conversion for each argument, each followed by a blank. After kFormatTypeErr, *failIndex is the
// number of the argument with the error, counted from 0.
[[nodiscard]] MgErr BuildDefaultFormat(const FormatArguments& arguments, std::string* format, OrNull<int32_t*> failIndex);

// Checks the program's format, or builds the default format if it is empty. Throws std::bad_alloc.
[[nodiscard]] MgErr PrepareFormat(OrNull<LStrHandle> given, const FormatArguments& arguments, std::optional<FormatParts>* format,
                                  OrNull<int32_t*> failIndex);
