#include "unitfile/DatumTypes.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include <charconv>
#include <cstring>
#include <stdexcept>

// The engine's copy routines by size, and the one for strings.
enum : uint8_t { kCopyByte = 1, kCopyWord, kCopyLong, kCopyDouble, kCopyString = 7 };

static const DatumType kTypes[] = {
    {"I8", GetiB, "signed char", 1, true, kCopyByte},
    {"U8", GetuB, "unsigned char", 1, true, kCopyByte},
    {"I16", GetiW, "short", 2, true, kCopyWord},
    {"U16", GetuW, "unsigned short", 2, true, kCopyWord},
    {"I32", GetiL, "int", 4, true, kCopyLong},
    {"U32", GetuL, "unsigned", 4, true, kCopyLong},
    {"I64", GetiQ, "long long", 8, true, kCopyDouble},
    {"U64", GetuQ, "unsigned long long", 8, true, kCopyDouble},
    {"SGL", GetfS, "float", 4, true, kCopyLong},
    {"DBL", GetfD, "double", 8, true, kCopyDouble},
    {"Boolean", GetBoolTD, "unsigned char", 1, true, kCopyByte},
    {"String", GetStringTD, "struct LStr**", 4, false, kCopyString},
};

const DatumType& FindDatumType(const std::string& name)
{
    for (const DatumType& type : kTypes)
        if (name == type.name)
            return type;
    throw std::runtime_error("\"" + name + "\" is no type");
}

static std::string BigEndian(uint64_t value, int size)
{
    std::string bytes;
    while (size-- > 0)
        bytes += char(value >> 8 * size);
    return bytes;
}

template <class Number> static Number ReadNumber(const std::string& text)
{
    Number value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size())
        throw std::runtime_error("\"" + text + "\" is no value of that type");
    return value;
}

template <class Bits, class Number> static std::string BytesOf(const std::string& text)
{
    const Number value = ReadNumber<Number>(text);
    Bits bits;
    std::memcpy(&bits, &value, sizeof bits);
    return BigEndian(bits, sizeof bits);
}

static std::string FlatInteger(const DatumType& type, const std::string& text)
{
    if (type.name[0] == 'U')
        return BytesOf<uint64_t, uint64_t>(text).substr(8 - type.size);
    return BytesOf<uint64_t, int64_t>(text).substr(8 - type.size);
}

std::string FlatValue(const DatumType& type, const std::string& text)
{
    if (!type.flat)
        return BigEndian(text.size(), 4) + text;
    if (text.empty())
        return std::string(type.size, '\0');
    if (type.td == GetBoolTD) {
        if (text != "true" && text != "false")
            throw std::runtime_error("a Boolean is true or false");
        return std::string(1, text == "true");
    }
    if (type.td == GetfS)
        return BytesOf<uint32_t, float>(text);
    if (type.td == GetfD)
        return BytesOf<uint64_t, double>(text);
    return FlatInteger(type, text);
}
