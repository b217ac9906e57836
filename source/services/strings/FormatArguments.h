// The values that compiled program code formats or reads, and what a format says about them.
#pragma once
#include "services/strings/FormatLanguage.h"
#include "types/core/DSTM.h"
#include "types/core/descriptors/StaticTD.h"
#include <optional>
#include <string>
#include <string_view>

// A pointer for each output: to a value of its type, or null for zero and empty.
using DefaultValues = const void* const*;

struct ArgumentRecord {
    int32_t type;  // its place in the type map
    void* datum;
};
static_assert(sizeof(ArgumentRecord) == 8);

class FormatArguments {
public:
    FormatArguments(int32_t count, OrNull<const ArgumentRecord*> recordsToKeep, OrNull<const DSTM*> typeMap)  // without records the count is 0
        : m_count(count), m_records(recordsToKeep), m_typeMap(typeMap)
    {}
    // A single value: only the first conversion of a format takes it, and any format will do.
    FormatArguments(const TDR& type, OrNull<const void*> datumToKeep) : m_count(1), m_type(type), m_datum(const_cast<void*>(datumToKeep)) {}

    bool IsSingle() const { return !m_records; }
    int32_t Count() const { return m_count; }
    // From 0; null for an index outside.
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
    kNoValue,  // nothing that a format takes
    kNumberValue,
    kEnumValue,
    kBooleanValue,
    kStringValue,  // also tags
    kSubStringValue,
    kPathValue,
    kRefnumValue,  // one with a name
    kTimeValue,
};
ValueKind KindOfValue(const TDR& typeOrNone);
bool IsComplexNumber(const TDR& type);

enum FormatErr : int32_t {
};

// 0 or one of the first four. *failIndex, unless null, becomes the number of the argument that is to blame, or 0.
[[nodiscard]] MgErr CheckFormatString(const FormatParts& format, const FormatArguments& arguments, OrNull<int32_t*> failIndex);

// A conversion for each argument, and a blank behind it. kFormatTypeErr: then the number counts from 0.
[[nodiscard]] MgErr BuildDefaultFormat(const FormatArguments& arguments, std::string* format, OrNull<int32_t*> failIndex);

// The program's format once it is checked, or for an empty one the default. Throws std::bad_alloc.
[[nodiscard]] MgErr PrepareFormat(OrNull<LStrHandle> given, const FormatArguments& arguments, std::optional<FormatParts>* format,
                                  OrNull<int32_t*> failIndex);
