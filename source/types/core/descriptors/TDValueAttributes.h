// Attributes that say what the values of a number mean: the items of an enum, or a physical unit.
#pragma once
#include "types/core/descriptors/TDAttributes.h"
#include <map>
#include <vector>

// The items of an enumerated unsigned integer. A datum contains the index of its item.
class TDEnumImp : public TDAttributeImp {
public:
    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsEnumAttribute() const override { return true; }

    // Items are cut off after 255 characters. Returns kArgErr if the item is null, or if there are already as many
    // items as a record can count.
    [[nodiscard]] MgErr AppendString(ConstPStr item) { return item ? AppendString(item + 1, item[0]) : kArgErr; }
    [[nodiscard]] MgErr AppendString(const uint8_t* characters, int32_t length);
    [[nodiscard]] MgErr AppendString(const char* text);
    MgErr Reserve(int32_t count);

    int32_t GetNumStrings() const { return int32_t(m_items.size()); }
    ConstPStr GetString(uint32_t index) const;   // null if there is no such item
    // Returns the index of the first equal item, or -1.
    int32_t FindString(ConstPStr item) const;
    // Returns whether conversions between the enums must match values by the texts of the items. The first items are
    // not compared.
    int32_t ItemsDiffer(OrNull<const TDEnumImp*> other) const;
    int32_t CompareForSorting(const TDEnumImp* other) const;
    TDEnumImpPtr CheckIn() const;
    TDEnumImpPtr CloneOrCheckOut() const;

private:
    int32_t FlatItemsSize() const;

    std::vector<std::string> m_items;  // Pascal strings
};

struct TDUnitEntry {
    int32_t index;  // number of the base unit, from -9 to 9
    int16_t exponent;
};

// The exponents of the base units, which have the numbers -9 to 9. A number without any exponents has no dimension.
class TDUnitsImp : public TDAttributeImp {
public:
    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsUnitsAttribute() const override { return true; }

    // A negative number is taken modulo 10. Returns kArgErr if the number is above 9.
    [[nodiscard]] MgErr SetUnit(int32_t baseUnit, int32_t exponent);
    [[nodiscard]] MgErr AddToUnit(int32_t baseUnit, int32_t delta);

    int32_t GetExponent(int32_t baseUnit) const;
    int32_t GetUnitsCount() const { return int32_t(m_exponents.size()); }
    int32_t GetUnits(int32_t capacity, TDUnitEntry* entries) const;
    bool HasNegativeUnits() const { return !m_exponents.empty() && m_exponents.begin()->first < 0; }
    int32_t CompareForSorting(const TDUnitsImp* other) const;
    TDUnitsImpPtr CheckIn() const;
    TDUnitsImpPtr CloneOrCheckOut() const;

private:
    std::map<int32_t, int16_t> m_exponents;  // without exponents of 0
};

// References to enums and units. A null reference returns 0, null or false, and kFailureErr from functions that
// change something.
class TDWEnum {
public:
    TDWEnum() : m_enum(new TDEnumImp) {}
    const TDEnumImpPtr& GetImpPtr() const { return m_enum; }

    template <class... Text> [[nodiscard]] MgErr AppendString(Text... text)
    {
        return m_enum ? m_enum->AppendString(text...) : kFailureErr;
    }
    MgErr Reserve(int32_t count) { return m_enum ? m_enum->Reserve(count) : kNoErr; }
    // If adding an item fails, the reference becomes null and ignores all further items, so that no item gets the
    // index of a missing one.
    TDWEnum& operator<<(const char* item);

private:
    explicit TDWEnum(std::nullptr_t) {}

    TDEnumImpPtr m_enum;
};

class TDREnum {
public:
    TDREnum() : TDREnum(TDWEnum()) {}
    explicit TDREnum(const TDEnumImpPtr& enumOrNone) : m_enum(enumOrNone) {}
    explicit TDREnum(const TDWEnum& sourceOrNone) : m_enum(sourceOrNone.GetImpPtr() ? sourceOrNone.GetImpPtr()->CheckIn() : nullptr) {}
    const TDEnumImpPtr& GetImpPtr() const { return m_enum; }

    bool IsValid() const { return m_enum.IsValid(); }
    int32_t GetNumStrings() const { return m_enum ? m_enum->GetNumStrings() : 0; }
    ConstPStr GetString(uint32_t index) const { return m_enum ? m_enum->GetString(index) : nullptr; }

private:
    TDEnumImpPtr m_enum;
};

class TDWUnits {
public:
    TDWUnits() : m_units(new TDUnitsImp) {}
    const TDUnitsImpPtr& GetImpPtr() const { return m_units; }

    [[nodiscard]] MgErr SetUnit(int32_t baseUnit, int32_t exponent) { return m_units ? m_units->SetUnit(baseUnit, exponent) : kFailureErr; }
    [[nodiscard]] MgErr AddToUnit(int32_t baseUnit, int32_t delta) { return m_units ? m_units->AddToUnit(baseUnit, delta) : kFailureErr; }
    int32_t GetExponent(int32_t baseUnit) const { return m_units ? m_units->GetExponent(baseUnit) : 0; }
    TDWUnits& operator<<(const std::pair<int32_t, int32_t>& unit);  // base unit and exponent

private:
    TDUnitsImpPtr m_units;
};

class TDRUnits {
public:
    TDRUnits() : TDRUnits(TDWUnits()) {}
    explicit TDRUnits(const TDUnitsImpPtr& unitsOrNone) : m_units(unitsOrNone) {}
    explicit TDRUnits(const TDWUnits& sourceOrNone) : m_units(sourceOrNone.GetImpPtr() ? sourceOrNone.GetImpPtr()->CheckIn() : nullptr) {}
    const TDUnitsImpPtr& GetImpPtr() const { return m_units; }

    int32_t GetUnitsCount() const { return m_units ? m_units->GetUnitsCount() : 0; }
    int32_t GetExponent(int32_t baseUnit) const { return m_units ? m_units->GetExponent(baseUnit) : 0; }
    int32_t GetUnits(int32_t capacity, TDUnitEntry* entries) const { return m_units ? m_units->GetUnits(capacity, entries) : 0; }
    bool IsSameAs(const TDRUnits& other) const { return m_units && other.m_units && m_units->IsSameAs(*other.m_units); }

private:
    TDUnitsImpPtr m_units;
};
