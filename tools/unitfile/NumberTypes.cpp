/*
 * Builds type descriptors for enumerations, quantities and fixed-point numbers, and turns the text
 * of a value into its flattened bytes. The first two start from an existing number type and
 * replace its name and descriptor, while a fixed-point type is made from nothing. ItemsOf is the
 * shared test for an enumeration: HasOwnForm, FlatNumber and CountNames all decide by it.
 * FlatNumber converts text into a zeroed buffer in the type's own layout, then has Flattened
 * serialize that.
 */
#include "unitfile/NumberTypes.h"
#include "core/memory/MemoryManager.h"
#include "data/units/Units.h"
#include "text/streams/OutputBuf.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include <algorithm>
#include <cmath>
#include <sstream>
#include <stdexcept>

DatumType EnumType(const std::string& name, const DatumType& number, const std::vector<std::string>& items)
{
    if (number.name != "U8" && number.name != "U16" && number.name != "U32")
        throw std::runtime_error("the type of " + name + " must be U8, U16 or U32");
    if (items.empty())
        throw std::runtime_error("the names of the numbers are missing: enum Mode U16 Off Very_fast");
    // A U8 allows 1 << 8 = 256 names. The shift is done in 64 bits because for a U32 it reaches 1
    // << 32, which a 32-bit integer can't hold.
    if (items.size() > uint64_t(1) << 8 * number.Size())
        throw std::runtime_error(name + " has more names than a " + number.name + " has numbers");
    TDWEnum texts;
    for (std::string item : items) {
        std::ranges::replace(item, '_', ' ');
        Check(texts.AppendString(item.c_str()));
    }
    TDWBasicNumeric td(number.td.CloneOrCheckOut());
    Check(td.SetEnum(TDREnum(texts)));
    // The copy keeps the number's other members, such as its C type, so code handles the new type
    // like the plain number.
    DatumType type = number;
    type.name = type.items = name;
    type.td = td.CheckIn();
    return type;
}

DatumType QuantityType(const std::string& name, const DatumType& number, const std::string& unit)
{
    if (!number.td.IsFloat())
        throw std::runtime_error("only SGL, DBL, EXT and complex numbers have units");
    UnitConversion conversion;
    const char* rest = unit.c_str();
    if (ParseUnitString(&rest, &conversion, false, nullptr) != kUnitOk || unit.empty())
        throw std::runtime_error("there is no unit of measurement \"" + unit + "\"");
    TDWUnits units;
    // Base units run from -9 to 9 and are stored from index 0, so base -9 is exponents[0] and base
    // 9 is exponents[18]. Those with exponent 0 don't occur in the unit and are skipped.
    for (int32_t base = -9; base < 10; base++)
        if (const int32_t exponent = conversion.exponents[base + 9])
            Check(units.SetUnit(base, exponent));
    TDWNumeric td(number.td.CloneOrCheckOut());
    Check(td.SetUnits(TDRUnits(units)));
    DatumType type = number;
    type.name = type.items = name;
    type.td = td.CheckIn();
    return type;
}

DatumType FixedPointType(const std::string& name, bool isSigned, int32_t wordLength, int32_t integerWordLength, bool tellsOverflow)
{
    if (wordLength < 1 || wordLength > 64 || integerWordLength < kMinIntegerWordLength || integerWordLength > kMaxIntegerWordLength)
        throw std::runtime_error("a fixed-point number can't have these numbers of bits");
    TDWFixedPoint td;
    td.SetEncoding(isSigned, wordLength, integerWordLength, 0);
    td.SetIncludeOverflowStatus(tellsOverflow);
    // Without the overflow status the C type has 64 bits whatever the word length; only the sign
    // matters.
    const char* const cType = tellsOverflow ? "struct FixedPoint" : isSigned ? "long long" : "unsigned long long";
    constexpr uint8_t kCopyDouble = 4, kCopyFlat = 6;
    return {.name = name, .td = td.CheckIn(), .cType = cType, .items = name, .copyRoutine = tellsOverflow ? kCopyFlat : kCopyDouble};
}

// Gives an invalid TDREnum for a type that isn't a basic numeric, so callers test IsValid before
// they use the names.
static TDREnum ItemsOf(const DatumType& type) { return type.td.IsBasicNumeric() ? TDRBasicNumeric(type.td).GetEnum() : TDREnum(TDEnumImpPtr()); }

bool HasOwnForm(const DatumType& type)
{
    return type.td.IsFixedPoint() || type.td.IsComplex() || type.td.GetTypeCode() == kTCFloatExt || ItemsOf(type).IsValid();
}

static std::string Flattened(const TDR& type, const void* datum)
{
    HandleOutputBuf buffer{16};
    JQDataWriter writer(&buffer, kUnitVersion, GetNonSwappingEndianizer());
    writer.WriteData(type, datum, 1);
    const UHandle handle = buffer.GetHandle(true);
    Check(handle ? kNoErr : kMemErr);
    // The length is passed explicitly, since flattened data may contain zero bytes. The string is
    // a copy, so the handle can be disposed before returning.
    const std::string bytes(reinterpret_cast<const char*>(*handle), DSGetHandleSize(handle));
    DSDisposeHandle(handle);
    return bytes;
}

// Needs a type with valid items, which FlatNumber checks first. Underscores become spaces as in
// EnumType, so "Very_fast" finds the stored "Very fast". The search takes a Pascal string, hence
// the length byte in front.
static uint32_t ItemNamed(const DatumType& type, std::string text)
{
    const TDREnum items = ItemsOf(type);
    std::ranges::replace(text, '_', ' ');
    const int32_t item = items.GetImpPtr()->FindString(reinterpret_cast<ConstPStr>((char(text.size()) + text).c_str()));
    if (item < 0)
        throw std::runtime_error("\"" + text + "\" isn't one of the names of " + type.name);
    return uint32_t(item);
}

std::string FlatNumber(const DatumType& type, const std::string& text)
{
    alignas(16) uint8_t datum[32] = {};
    double parts[2] = {};
    if (ItemsOf(type).IsValid()) {
        const uint32_t item = ItemNamed(type, text);
        ConvertNum(uL, &item, type.td.GetTypeCode() & 15, datum);
        return Flattened(type.td, datum);
    }
    std::istringstream numbers(text);
    numbers >> parts[0];
    // For a complex number "1.5" ends the stream here and leaves the imaginary part 0, while "1.5
    // -2" goes on to read -2.
    if (type.td.IsComplex() && !numbers.eof())
        numbers >> parts[1];
    // Only white space may follow the number: "1.5 -2" is refused for a type that isn't complex.
    if (numbers.fail() || !(numbers >> std::ws).eof())
        throw std::runtime_error("\"" + text + "\" isn't a value of type " + type.name);
    const TDR& from = type.td.IsComplex() ? GetcD() : GetfD();
    Check(from.CopyDataConvert(type.td, parts, datum, 0));
    return Flattened(type.td, datum);
}

int32_t CountNames(const DatumType& type)
{
    if (type.td.IsBool())
        return -1;
    const bool isShown = type.td.IsBasicNumeric() || type.td.IsString() || type.td.IsPath() || type.td.IsTimestamp();
    // The lower bound of 0 keeps a negative count from being taken for the special answers -1 and
    // -2.
    return isShown ? std::max(ItemsOf(type).GetNumStrings(), 0) : -2;
}
