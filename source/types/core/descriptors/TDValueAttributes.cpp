/*
 * Stores the items of an enum and the exponents of a physical unit as attributes that can be
 * compared, hashed, saved and read back. Both are filled step by step, by AppendString and SetUnit
 * or from a record by ConstructAttr, and CheckIn then hands the result to the dictionary of its
 * kind. A change first clears the hash, which belongs to the old contents. GetFlatSizeForSaving,
 * FlattenTDPartsForSaving and ConstructAttr must agree on the layout to the byte, so change them
 * together.
 */
#include "types/core/descriptors/TDValueAttributes.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDUtilities.h"
#include <algorithm>

static ConstPStr AsPStr(const std::string& item) { return reinterpret_cast<ConstPStr>(item.data()); }

// -- Enums

MgErr TDEnumImp::AppendString(const uint8_t* characters, int32_t length)
{
    if (!characters || length < 0 || m_items.size() >= UINT16_MAX)
        return kArgErr;
    ClearHash();
    return CodeOf([&] {
        // Must come before the length is narrowed to the leading byte: 300 characters give the
        // length byte 255 and the first 255 characters.
        length = std::min(length, 255);
        std::string item(1, char(length));
        m_items.push_back(item.append(reinterpret_cast<const char*>(characters), size_t(length)));
    });
}

MgErr TDEnumImp::AppendString(const char* text) { return AppendString(reinterpret_cast<const uint8_t*>(text), text ? StrLen(text) : 0); }

MgErr TDEnumImp::Reserve(int32_t count)
{
    return CodeOf([&] { m_items.reserve(size_t(std::clamp(count, 0, int32_t(UINT16_MAX)))); });
}

// The pointer leads into the item's own storage, so it is valid only until the items change.
ConstPStr TDEnumImp::GetString(uint32_t index) const { return index < m_items.size() ? AsPStr(m_items[index]) : nullptr; }

int32_t TDEnumImp::FindString(ConstPStr item) const
{
    auto found = std::ranges::find_if(m_items, [&](const std::string& own) { return PStrCmp(AsPStr(own), item) == 0; });
    return found == m_items.end() ? -1 : int32_t(found - m_items.begin());
}

int32_t TDEnumImp::ItemsDiffer(OrNull<const TDEnumImp*> other) const
{
    if (!other)
        return 1;
    // Only indices that both enums have are compared: {a, b} and {a, b, c} don't differ, while {a,
    // b} and {a, c} do.
    for (size_t i = 1; i < std::min(m_items.size(), other->m_items.size()); i++)
        if (m_items[i] != other->m_items[i])
            return 1;
    return 0;
}

int32_t TDEnumImp::CompareForSorting(const TDEnumImp* other) const
{
    // Sorts by the number of items first, so the loop below can use one index for both lists.
    if (m_items.size() != other->m_items.size())
        return GetNumStrings() - other->GetNumStrings();
    for (size_t i = 0; i < m_items.size(); i++)
        if (int32_t order = PStrCmp(AsPStr(m_items[i]), AsPStr(other->m_items[i])))
            return order;
    return 0;
}

uint32_t TDEnumImp::ComputeHashValue() const
{
    uint32_t hash = 0, count = 0;
    for (const std::string& item : m_items)
        hash = RotateLeft32(hash + TDHashPStr(AsPStr(item)), ++count);
    return hash;
}

bool TDEnumImp::IsSameAs(const TDAttributeImp& other) const
{
    // The kind must be checked before the cast. Different hashes settle the matter quickly, but
    // equal ones don't prove equality, so the items are compared as well.
    return &other == this || (other.IsEnumAttribute() && GetHashValue() == other.GetHashValue() &&
                              m_items == static_cast<const TDEnumImp&>(other).m_items);
}

int32_t TDEnumImp::FlatItemsSize() const
{
    int32_t size = 0;
    for (const std::string& item : m_items)
        size += int32_t(item.size());
    return size;
}

// Adds to the size instead of setting it. Items "ab" and "c" take 3 + 2 = 5 bytes with their
// length bytes, padded to 6, and with the 2 bytes of the count that makes 8.
MgErr TDEnumImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter*, OrNull<int32_t*>) const
{
    *size += 2 + ((FlatItemsSize() + 1) & ~1);
    return kNoErr;
}

MgErr TDEnumImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteU16(uint16_t(m_items.size()));
    for (const std::string& item : m_items)
        writer->WritePStr(AsPStr(item), 1);
    if (FlatItemsSize() & 1)
        writer->WriteI8(0);
    return writer->GetError();
}

MgErr TDEnumImp::ConstructAttr(TDDataReader* reader)
{
    MgErr err = kNoErr;
    for (int32_t left = reader->ReadU16(); left > 0 && !err && !reader->GetError(); left--) {
        // Has room for the length byte and the longest possible text of 255 characters.
        uint8_t item[256] = {};
        reader->ReadPStr(item, 1);
        err = reader->GetError() ? reader->GetError() : AppendString(item);
    }
    // Skips the padding byte. The items now hold as many bytes as were read, so the total is odd
    // exactly when the writer added one.
    if (FlatItemsSize() & 1)
        reader->ReadI8();
    return err;
}

TDEnumImpPtr TDEnumImp::CloneOrCheckOut() const
{
    TDEnumImpPtr copy = new TDEnumImp;
    return CodeOf([&] { copy->m_items = m_items; }) ? nullptr : copy;
}

TDEnumImpPtr TDEnumImp::CheckIn() const { return CheckInAttribute(GEnumDictionary(), *this); }

TDWEnum& TDWEnum::operator<<(const char* item)
{
    static TDWEnum& failed = *new TDWEnum(nullptr);
    const MgErr err = AppendString(item);
    if (!err)
        return *this;
    // The operator can't return an error code, so lack of memory is passed on as an exception,
    // while other failures are only reported.
    if (err == kMemErr)
        throw std::bad_alloc();
    DBG_REPORT(kDWarnInternal, "TDWEnum::operator<<: AppendString failed (" << err << ")");
    return failed;
}

// -- Units

static constexpr int32_t kLastBaseUnit = 9;

MgErr TDUnitsImp::SetUnit(int32_t baseUnit, int32_t exponent)
{
    if (baseUnit > kLastBaseUnit)
        return kArgErr;
    ClearHash();
    return CodeOf([&] {
        // The remainder keeps its sign, so -12 becomes -2 and the numbers -9 to 9 stay as they
        // are.
        baseUnit %= kLastBaseUnit + 1;
        // Tests the exponent as it would be stored, in 16 bits. Removing the entry instead of
        // storing 0 matters because IsSameAs and GetUnitsCount would otherwise count a unit that
        // has no effect.
        if (int16_t(exponent))
            m_exponents[baseUnit] = int16_t(exponent);
        else
            m_exponents.erase(baseUnit);
    });
}

MgErr TDUnitsImp::AddToUnit(int32_t baseUnit, int32_t delta)
{
    // GetExponent looks up the number as given, so it is reduced here as SetUnit does. A number
    // above 9 reads another unit's exponent, but SetUnit then refuses it. The unsigned addition
    // can't overflow with undefined results. Adding -2 to an exponent of 2 removes the unit.
    return SetUnit(baseUnit, int32_t(uint32_t(GetExponent(baseUnit % (kLastBaseUnit + 1))) + uint32_t(delta)));
}

int32_t TDUnitsImp::GetExponent(int32_t baseUnit) const
{
    auto found = m_exponents.find(baseUnit);
    return found == m_exponents.end() ? 0 : found->second;
}

// Writes the units in ascending order of their numbers and leaves unused entries untouched. The
// result is 1 however many were written, so callers need GetUnitsCount for the number.
int32_t TDUnitsImp::GetUnits(int32_t capacity, TDUnitEntry* entries) const
{
    for (auto unit = m_exponents.begin(); unit != m_exponents.end() && capacity > 0; ++unit, --capacity)
        *entries++ = {unit->first, unit->second};
    return 1;
}

int32_t TDUnitsImp::CompareForSorting(const TDUnitsImp* other) const
{
    if (m_exponents.size() != other->m_exponents.size())
        return GetUnitsCount() - other->GetUnitsCount();
    for (const auto& [index, exponent] : m_exponents)
        if (int32_t order = exponent - other->GetExponent(index))
            return order;
    return 0;
}

uint32_t TDUnitsImp::ComputeHashValue() const
{
    uint32_t hash = 0, count = 0;
    // The map is sorted, so the order in which units were set doesn't affect the hash. A single
    // unit 1 with exponent 2 gives 1 + 512 = 513, rotated by one bit to 1026.
    for (const auto& [index, exponent] : m_exponents)
        hash = RotateLeft32(hash + uint32_t(index) + uint32_t(exponent) * 256, ++count);
    return hash;
}

bool TDUnitsImp::IsSameAs(const TDAttributeImp& other) const
{
    return &other == this || (other.IsUnitsAttribute() && m_exponents == static_cast<const TDUnitsImp&>(other).m_exponents);
}

MgErr TDUnitsImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter*, OrNull<int32_t*>) const
{
    *size += 2 + 4 * GetUnitsCount();
    return kNoErr;
}

MgErr TDUnitsImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteU16(uint16_t(GetUnitsCount()));
    for (const auto& [index, exponent] : m_exponents) {
        writer->WriteI16(int16_t(index));
        writer->WriteI16(exponent);
    }
    return writer->GetError();
}

MgErr TDUnitsImp::ConstructAttr(TDDataReader* reader)
{
    MgErr err = kNoErr;
    // Reads all units even after one was refused, because the rest of the record follows the attribute.
    for (int32_t left = reader->ReadU16(); left > 0 && !reader->GetError(); left--) {
        int16_t index, exponent;
        reader->ReadNumbers(index, exponent);
        if (!err)
            err = SetUnit(index, exponent);
    }
    // A failure of the reader takes precedence over a refused unit, as nothing after it can be
    // read.
    return reader->GetError() ? reader->GetError() : err;
}

TDUnitsImpPtr TDUnitsImp::CloneOrCheckOut() const
{
    TDUnitsImpPtr copy = new TDUnitsImp;
    return CodeOf([&] { copy->m_exponents = m_exponents; }) ? nullptr : copy;
}

TDUnitsImpPtr TDUnitsImp::CheckIn() const { return CheckInAttribute(GUnitsDictionary(), *this); }

TDWUnits& TDWUnits::operator<<(const std::pair<int32_t, int32_t>& unit)
{
    // Later units are still stored after a refused one. They are found by number, so a missing
    // unit doesn't shift the others.
    if (MgErr err = SetUnit(unit.first, unit.second))
        DBG_REPORT(kDWarnInternal, "TDWUnits::operator<<: SetUnit failed (" << err << ")");
    return *this;
}
