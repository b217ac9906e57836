#include "unitfile/DatumTypes.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <charconv>
#include <cstring>
#include <map>
#include <stdexcept>

// The engine's copy routines by size, and the one for strings.
enum : uint8_t { kCopyByte = 1, kCopyWord, kCopyLong, kCopyDouble, kCopyString = 7 };

template <const TDR& (*td)()> static TDR Plain(const std::string&) { return td(); }

static TDR StringsTD(const std::string&) { return TDRArray(1, GetStringTD()); }
static TDR StringLogTD(const std::string&) { return TDRDataLogRefnum(GetStringTD(), nullptr); }

static std::string PackedName(const std::string& cls)
{
    uint8_t packed[256];
    if (const MgErr err = QualifiedNameToPStrHack(QualifiedName(cls), packed))
        throw err;
    return {packed, packed + 1 + packed[0]};
}

static TDR ClassTD(const std::string& name) { return TDRUDClassInst(0, nullptr, reinterpret_cast<ConstPStr>(PackedName(name).c_str()), nullptr); }

static const DatumType kTypes[] = {
    {"I8", Plain<GetiB>, "signed char", 1, true, kCopyByte},
    {"U8", Plain<GetuB>, "unsigned char", 1, true, kCopyByte},
    {"I16", Plain<GetiW>, "short", 2, true, kCopyWord},
    {"U16", Plain<GetuW>, "unsigned short", 2, true, kCopyWord},
    {"I32", Plain<GetiL>, "int", 4, true, kCopyLong},
    {"U32", Plain<GetuL>, "unsigned", 4, true, kCopyLong},
    {"I64", Plain<GetiQ>, "long long", 8, true, kCopyDouble},
    {"U64", Plain<GetuQ>, "unsigned long long", 8, true, kCopyDouble},
    {"SGL", Plain<GetfS>, "float", 4, true, kCopyLong},
    {"DBL", Plain<GetfD>, "double", 8, true, kCopyDouble},
    {"Boolean", Plain<GetBoolTD>, "unsigned char", 1, true, kCopyByte},
    {"String", Plain<GetStringTD>, "struct LStr**", 4, false, kCopyString},
    {"Strings", StringsTD, "struct LStrArray**", 4, false, 0},
    {"Path", Plain<GetPathTD>, "struct PathRef*", 4, false, 0},
    {"StringLog", StringLogTD, "unsigned", 4, true, kCopyLong},
    {"UserEvent", Plain<GetUserEventRefTD>, "unsigned", 4, true, kCopyLong},
};

const DatumType& FindDatumType(const std::string& name)
{
    for (const DatumType& type : kTypes)
        if (name == type.name)
            return type;
    static std::map<std::string, DatumType> classes;
    if (name.ends_with(".jqclass"))
        return classes.try_emplace(name, DatumType{name, ClassTD, "struct ClassValue*", 4, false, 0}).first->second;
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

// What the class has by default: one level, of no version.
static std::string FlatClassDefault(const std::string& cls)
{
    std::string name = PackedName(cls);
    name.resize((name.size() + 3) & ~3);
    return BigEndian(1, 4) + name + std::string(8, '\0');
}

std::string FlatValue(const DatumType& type, const std::string& text)
{
    if (type.td == ClassTD)
        return text.empty() ? FlatClassDefault(type.name) : throw std::runtime_error("a class says itself which value it has");
    if (type.td == Plain<GetPathTD>)
        return text.empty() ? "PTH0" + BigEndian(4, 4) + BigEndian(0, 4) : throw std::runtime_error("a path is made when the unit runs");
    if (!type.flat)
        return BigEndian(text.size(), 4) + text;
    if (text.empty())
        return std::string(type.size, '\0');
    if (type.td == Plain<GetBoolTD>) {
        if (text != "true" && text != "false")
            throw std::runtime_error("a Boolean is true or false");
        return std::string(1, text == "true");
    }
    if (type.td == Plain<GetfS>)
        return BytesOf<uint32_t, float>(text);
    if (type.td == Plain<GetfD>)
        return BytesOf<uint64_t, double>(text);
    return FlatInteger(type, text);
}
