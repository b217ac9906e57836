/*
 * Describes the data types that units can use and makes the bytes of their default values. A
 * DatumType joins the engine's type descriptor with what the C code needs: the C type, the name
 * part for arrays and the number of a copy routine. FindDatumType finds the basic types by name,
 * and the functions after it build arrays, references, clusters and type definitions from types
 * that are already there. FlatValue turns a written default into bytes, while WriteDefault writes
 * the default of a type for which no value is given. Wrong input is thrown as std::runtime_error,
 * and errors of the engine as MgErr.
 */
#include "unitfile/DatumTypes.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include "unitfile/NumberTypes.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <map>
#include <regex>
#include <sstream>
#include <stdexcept>

void Check(MgErr err)
{
    if (err)
        throw err;
}

// -- Values

static std::string BigEndian(uint64_t value, int size)
{
    // The highest byte comes first, so a size of 4 turns 3 into the bytes 0, 0, 0, 3.
    std::string bytes;
    while (size-- > 0)
        bytes += char(value >> 8 * size);
    return bytes;
}

template <class Number> static Number ReadNumber(const DatumType& type, const std::string& text)
{
    Number value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // from_chars gives the same error for both ends of the range. strtod tells them apart: 1e-400
    // comes out below 1 and is too small, 1e400 becomes infinite and is too large.
    if (error == std::errc::result_out_of_range)
        throw std::runtime_error(text + (std::abs(std::strtod(text.c_str(), nullptr)) < 1 ? " is too small for " : " is too large for ") + type.name);
    // The whole text must be a number. "12a" is read as 12, but the end then points to the a, and
    // an empty text or a leading blank is an error at once.
    if (error != std::errc() || end != text.data() + text.size())
        throw std::runtime_error("\"" + text + "\" isn't a value of type " + type.name);
    return value;
}

// Bits must be an unsigned integer as large as Number, because memcpy takes over the bit pattern
// and doesn't convert the value. The float 1 has the pattern 0x3F800000 and gives the bytes 3F 80
// 00 00.
template <class Bits, class Number> static std::string BytesOf(const DatumType& type, const std::string& text)
{
    const Number value = ReadNumber<Number>(type, text);
    Bits bits;
    std::memcpy(&bits, &value, sizeof bits);
    return BigEndian(bits, sizeof bits);
}

// Reads the number with 64 bits, keeps the lowest bytes that the type has room for, and checks
// that they still stand for the same number.
static std::string FlatInteger(const DatumType& type, const std::string& text)
{
    const bool isUnsigned = type.name[0] == 'U';
    const std::string bytes = isUnsigned ? BytesOf<uint64_t, uint64_t>(type, text) : BytesOf<uint64_t, int64_t>(type, text);
    const std::string kept = bytes.substr(8 - type.Size());
    // Extending the kept bytes must give back all eight. For I8, 200 leaves C8, whose sign bit
    // extends it with FF to -56, so it is refused, while -56 itself passes. For U8 the extension
    // is zero and 200 fits. A minus sign before an unsigned number already fails in ReadNumber.
    const char sign = !isUnsigned && kept[0] & 0x80 ? char(0xFF) : 0;
    if (std::string(8 - kept.size(), sign) + kept != bytes)
        throw std::runtime_error(text + " is too large for " + type.name);
    return kept;
}

// Codes such as \n would remain two characters. Addresses and paths of a PC, such as \\plant\tank and C:\tank, have none.
static void RefuseCodes(const std::string& text)
{
    // A place must match from start to end. C:\tank passes although it contains \t, but C:\t is
    // refused, since kPlace wants two word characters after the backslash. The patterns are static
    // because building a regex is slow.
    static const std::regex kCode(R"(\\[\\"nrtx0-7])"), kPlace(R"(\\\\.*|[A-Za-z]:\\\w\w.*)");
    std::smatch code;
    if (!std::regex_match(text, kPlace) && std::regex_search(text, code, kCode))
        throw std::runtime_error("texts have no codes such as " + code.str() + " here. Add such characters in the code, as by AddText(&line, \"\\n\")");
}

std::string FlatValue(const DatumType& type, const std::string& text)
{
    if (type.td.IsString())
        RefuseCodes(text);
    // Stored as a length of four bytes and then the characters: "ab" becomes 0, 0, 0, 2, a, b.
    if (type.td.IsString() || (type.td.IsRefnumTag() && !type.IsSession()))  // the name of a session
        return BigEndian(text.size(), 4) + text;
    if (type.td.IsBool() && (text == "true" || text == "false"))
        return std::string(1, text == "true");
    if (type.td.IsBool())
        throw std::runtime_error("\"" + text + "\" isn't a Boolean: write true or false");
    // Asked before the numeric branches, so that a type with a form of its own doesn't end up in
    // one of them.
    if (HasOwnForm(type))
        return FlatNumber(type, text);
    if (!type.td.IsBasicNumeric())
        throw std::runtime_error("a value of type " + type.name + " can't have a default");
    // The C type decides here, not the name, so DBL and EXT would both be written as a double if
    // they get this far.
    if (type.cType == "float")
        return BytesOf<uint32_t, float>(type, text);
    if (type.cType == "double")
        return BytesOf<uint64_t, double>(type, text);
    return FlatInteger(type, text);
}

// -- Types by their names

// Numbers of the engine's copy routines.
enum : uint8_t {
    // The values count up from 0 in this order: kCopyByType is 0 and kCopyFlat is 6. A new name in
    // the middle would renumber all that follow.
    kCopyByType, kCopyByte, kCopyWord, kCopyLong, kCopyDouble, kCopyTwoDoubles, kCopyFlat, kCopyString, kCopyPath,
    kCopyFlatArray, kCopyFixedArray, kCopyMeasured, kCopyError, kCopyFixedText, kCopyTexts, kCopyByUnit, kCopySession,
};
// FindDatumType turns kHandle into flat = false.
enum Holds { kPlain, kHandle };

// td is a function and not a descriptor, so the table can be a compile-time constant, and a
// descriptor is requested when its type is looked up.
struct TypeRow {
    const char* name;
    const TDR& (*td)();
    const char* cType;
    uint8_t copyRoutine;
    Holds holds;
    // Rows that name "U32" here share its arrays: an array of File has the C type struct
    // U32Array**.
    const char* items = name;  // part of the C names of arrays. Units can't define types with these names
};

// The table takes functions without arguments that return a reference, so this one wraps a
// constructor that needs the type of the elements.
static const TDR& StringLogTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRDataLogRefnum(GetStringTD(), nullptr); });
}

static const TDR& DigitalWaveformTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRDigitalWaveform(nullptr); });
}

// Each Reference has its own instance of this function and therefore its own static holder. The
// cast gives the null pointer a definite type for the choice of the constructor.
template <class Reference> static const TDR& PlainReferenceTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return Reference(static_cast<const char*>(nullptr)); });
}

// The copy routine goes with the width and not the meaning of a value: I32, U32 and SGL share
// kCopyLong, while I64, U64 and DBL share kCopyDouble. Names must be unique, because FindDatumType
// takes the first row that matches.
static constexpr TypeRow kTypes[] = {
    {"I8", GetiB, "signed char", kCopyByte, kPlain},
    {"U8", GetuB, "unsigned char", kCopyByte, kPlain},
    {"I16", GetiW, "short", kCopyWord, kPlain},
    {"U16", GetuW, "unsigned short", kCopyWord, kPlain},
    {"I32", GetiL, "int", kCopyLong, kPlain},
    {"U32", GetuL, "unsigned", kCopyLong, kPlain},
    {"I64", GetiQ, "long long", kCopyDouble, kPlain},
    {"U64", GetuQ, "unsigned long long", kCopyDouble, kPlain},
    {"SGL", GetfS, "float", kCopyLong, kPlain},
    {"DBL", GetfD, "double", kCopyDouble, kPlain},
    {"EXT", GetfX, "double", kCopyDouble, kPlain},
    {"ComplexSGL", GetcS, "struct ComplexSGL", kCopyDouble, kPlain},
    {"ComplexDBL", GetcD, "struct ComplexDBL", kCopyTwoDoubles, kPlain},
    {"ComplexEXT", GetcX, "struct ComplexDBL", kCopyTwoDoubles, kPlain},
    {"Boolean", GetBoolTD, "unsigned char", kCopyByte, kPlain},
    {"String", GetStringTD, "struct LStr**", kCopyString, kHandle},
    {"Path", GetPathTD, "struct PathRef*", kCopyPath, kHandle},
    {"Variant", GetJqVariantTD, "struct JqVariant*", kCopyByType, kHandle},
    {"TimeStamp", GetAbsTimeTD, "struct TimeStamp", kCopyMeasured, kPlain},
    {"Error", GetErrorIOCTD, "struct Error", kCopyError, kHandle},
    {"Waveform", GetAnalogWaveformTD, "struct Waveform", kCopyMeasured, kHandle},
    {"DigitalTable", GetDigitalTableTD, "struct DigitalTable", kCopyMeasured, kHandle},
    {"DigitalWaveform", DigitalWaveformTD, "struct DigitalWaveform", kCopyMeasured, kHandle},
    {"Priority", GetKQPriorityEnumTD, "unsigned", kCopyLong, kPlain, "U32"},
    {"StringLog", StringLogTD, "unsigned", kCopyLong, kPlain},
    {"UserEvent", GetUserEventRefTD, "unsigned", kCopyLong, kPlain},
    {"Connection", PlainReferenceTD<TDRTCPNetConnRefnum>, "unsigned", kCopyLong, kPlain, "U32"},
    {"UDPSocket", PlainReferenceTD<TDRUDPNetConnRefnum>, "unsigned", kCopyLong, kPlain, "U32"},
    {"File", PlainReferenceTD<TDRByteStreamRefnum>, "unsigned", kCopyLong, kPlain, "U32"},
    {"Occurrence", PlainReferenceTD<TDROccurrenceRefnum>, "unsigned", kCopyLong, kPlain, "U32"},
    {"VISA", GetVisaRefTD, "unsigned", kCopyByType, kPlain},
    {"IVI", GetIVIRefTD, "unsigned", kCopyByType, kPlain},
    {"VariableRef", GetVariableRefTD, "unsigned", kCopyByType, kPlain},
    {"StreamRef", GetStreamRefTD, "unsigned", kCopyByType, kPlain},
};

static std::string PackedName(const std::string& cls)
{
    // The first byte is the length, at most 255, so 256 bytes hold the longest name. The result
    // keeps the length byte and has packed[0] + 1 bytes.
    uint8_t packed[256];
    QualifiedName name;
    Check(name.FromString(cls));
    Check(QualifiedNameToPStrHack(name, packed));
    return {packed, packed + 1 + packed[0]};
}

static DatumType ClassType(const std::string& file)
{
    // The constructor below gets a pointer into this string, which therefore has to be a variable
    // that lives until the descriptor is built.
    const std::string name = PackedName(file);
    return {.name = file,
            .td = TDRUDClassInst(0, nullptr, reinterpret_cast<ConstPStr>(name.c_str()), nullptr),
            .cType = "struct ClassValue*",
            .items = "ClassValue",
            .flat = false};
}

// Writes a value with one level of data and without a version, because the class isn't available
// here.
static void WriteClassDefault(JQDataWriter& writer, const std::string& file)
{
    const std::string name = PackedName(file);
    writer.WriteI32(1);
    writer.WriteBytes(name.data(), name.size());
    // -size & 3 is the number of bytes up to the next multiple of four. A packed name of 6 bytes
    // gets 2 zeros as padding and then the 8 others, a name of 8 bytes gets no padding.
    writer.WriteZeros((-name.size() & 3) + 8);
}

void WriteDefault(JQDataWriter& writer, const DatumType& type)
{
    // A cluster is written as the defaults of its fields in their order, at any depth, and adds
    // nothing of its own. Arrays keep their type in elements and not in fields, so they reach the
    // branches below.
    for (const DatumType& field : type.fields)
        WriteDefault(writer, field);
    if (!type.fields.empty())
        return;
    // Classes, sessions and paths need bytes of their own. For a session these are the ones that
    // SessionType has put into origin. The rest is left to the engine, which gets no data and
    // writes its default.
    if (type.td.IsUDClassInst())
        WriteClassDefault(writer, type.name);
    else if (type.IsSession())
        writer.WriteBytes(type.origin.data(), type.origin.size());
    else if (type.td.IsPath())
        writer.WriteBytes("PTH0\0\0\0\4\0\0\0\0", 12);  // an empty path, so that routines find one that they can change
    else
        writer.WriteData(type.td, nullptr, 1);
}

// Used for the built-in types, so that a name in the engine's descriptor doesn't appear as a label
// in a unit. A type without a name is returned as it is.
TDR Unnamed(const TDR& type)
{
    if (!type.GetName()[0])
        return type;
    TDW unnamed = type.CloneOrCheckOut();
    Check(unnamed.SetName(TDRName()));
    return unnamed.CheckIn();
}

static bool HasFixedSize(const DatumType& type)
{
    // Looks through fields and elements at any depth. Flat types end the search at once, which
    // relies on a rule: what has a fixed size isn't flat. ArrayType and TextType set flat to
    // false, and ClusterType passes it on from its fields.
    return !type.flat && (type.isFixed || std::ranges::any_of(type.fields, HasFixedSize) || std::ranges::any_of(type.elements, HasFixedSize));
}

// Gives the same type without the fixed sizes of its arrays and texts. Types that have none keep
// their descriptor, with its name and type definition.
TDR OfAnySize(const DatumType& type)
{
    if (!HasFixedSize(type))
        return type.td;
    // Keeps the number of dimensions and sets no sizes. The element is converted as well, since it
    // may be a cluster with fixed parts.
    if (type.td.IsArray())
        return TDRArray(TDRArray(type.td).GetNumDims(), OfAnySize(type.elements[0]));
    TDWCluster cluster(nullptr);
    // The fields kept in type.fields don't have the labels that ClusterType put into the
    // descriptor, so the new cluster doesn't have them either.
    for (const DatumType& field : type.fields)
        cluster << OfAnySize(field);
    // What has a fixed size but is neither an array nor a cluster with fields is a text of fixed
    // length, and it becomes a plain String.
    return type.fields.empty() ? GetStringTD() : TDR(TDRCluster(cluster));
}

// Searches the items and not the names: "U32" is found, but "File" isn't, because its arrays are
// those of U32.
bool HasArrayInC(const std::string& name) { return std::ranges::find(kTypes, name, &TypeRow::items) != std::end(kTypes); }

DatumType FindDatumType(const std::string& name)
{
    for (const TypeRow& row : kTypes)
        if (name == row.name)
            return {.name = name, .td = Unnamed(row.td()), .cType = row.cType, .items = row.items,
                    .copyRoutine = row.copyRoutine, .flat = row.holds != kHandle};
    // A class is known by its ending alone. Its file isn't opened here, so a class that doesn't
    // exist isn't noticed.
    if (name.ends_with(".jqclass"))
        return ClassType(name);
    throw std::runtime_error("there is no type \"" + name + "\": no line above declares it. All units have I32, DBL, Boolean, String and others (see docs/units.md)");
}

// Reads the size of a dimension or the length of a text.
static int32_t ReadSize(const std::string& text)
{
    int32_t size = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), size);
    // Refuses an empty text, "10x", 0, negative numbers and those too large for 32 bits, all with
    // the same message.
    if (error != std::errc() || end != text.data() + text.size() || size <= 0)
        throw std::runtime_error("\"" + text + "\" isn't a size");
    return size;
}

static uint8_t ArrayCopyRoutine(const DatumType& element, int32_t dimensions, bool isFixed)
{
    // Strings must be asked about first: they aren't flat, so the next test would give all their
    // arrays kCopyByType. kCopyTexts is for one dimension without a fixed size.
    if (element.td.IsString())
        return dimensions == 1 && !isFixed ? kCopyTexts : kCopyByType;
    if (!element.flat)
        return kCopyByType;
    return isFixed ? kCopyFixedArray : kCopyFlatArray;
}

DatumType ArrayType(const DatumType& element, const std::string& sizes)
{
    if (element.td.IsArray())
        throw std::runtime_error("an array can't hold arrays");
    // The commas give the dimensions: "" is one and "," is two of any size, while "3,4" is two of
    // fixed sizes.
    const int32_t dimensions = 1 + int32_t(std::ranges::count(sizes, ','));
    // Fixed sizes need at least one digit for each dimension and the commas between them. "," has
    // 1 character for 2 dimensions and isn't fixed, "3,4" has 3 and is. A half-filled "3," counts
    // as fixed too, and ReadSize then refuses the empty second size.
    const bool isFixed = sizes.size() >= uint32_t(dimensions);
    TDWArray type(dimensions, element.td);
    std::istringstream each(sizes);
    for (int32_t i = 0; isFixed && i < dimensions; i++) {
        std::string size;
        std::getline(each, size, ',');
        Check(type.SetDimSize(i, FixedSize(ReadSize(size))));
    }
    // The sizes are part of the name but not of the C type: I32 with "3,4" is named I32[3,4] and
    // has the C type struct I32Array2**. One dimension adds no number, as in struct I32Array**.
    return {.name = element.name + "[" + sizes + "]", .td = TDRArray(type),
            .cType = "struct " + element.items + "Array" + (dimensions == 1 ? "" : std::to_string(dimensions)) + "**", .items = element.items,
            .elements = {element}, .copyRoutine = ArrayCopyRoutine(element, dimensions, isFixed), .flat = false, .isFixed = isFixed};
}

DatumType TextType(const std::string& length)
{
    // In C this is the same as a String. The length is in the descriptor, and isFixed lets
    // OfAnySize find it.
    return {.name = "String:" + length, .td = TDRString(nullptr, FixedSize(ReadSize(length))), .cType = "struct LStr**", .items = "String",
            .copyRoutine = kCopyFixedText, .flat = false, .isFixed = true};
}

DatumType ReferenceType(const std::string& kind, const DatumType& element)
{
    // The lambdas give the constructors one common signature and capture nothing, so they can be
    // kept as plain function pointers. A new kind needs just a row here.
    static const std::map<std::string, TDR (*)(const TDR& element)> kKinds = {
        {"Queue", [](const TDR& td) -> TDR { return TDRQueueRefnum(td, nullptr); }},
        {"Notifier", [](const TDR& td) -> TDR { return TDRNotifierRefnum(td, nullptr); }},
        {"DataValue", [](const TDR& td) -> TDR { return TDRDataValueRefnum(td, nullptr); }},
        {"UserEvent", [](const TDR& td) -> TDR { return TDRUserEventRefnum(td, nullptr); }},
        {"FIFO", [](const TDR& td) -> TDR { return TDRFIFORefnum(td, nullptr); }},
    };
    const auto found = kKinds.find(kind);
    if (found == kKinds.end())
        throw std::runtime_error("there is no type \"" + kind + "<...>\"");
    // The element type matters to the descriptor. In C each of these references is a plain
    // unsigned, and its arrays are those of U32.
    return {.name = kind + "<" + element.name + ">", .td = found->second(element.td), .cType = "unsigned", .items = "U32", .elements = {element}, .copyRoutine = kCopyLong};
}

// A reference without a name and without a session, followed by the library, its function and how to call it.
DatumType SessionType(const std::string& name, const std::string& library, const std::string& function)
{
    // Each text has its length of four bytes before it. WriteDefault writes origin unchanged, so
    // the order of the parts below is the format of the stored default.
    const auto text = [](const std::string& characters) { return BigEndian(characters.size(), 4) + characters; };
    return {.name = name, .td = TDRUserDefinedTagFlattenRefnum(name.c_str(), name.c_str()), .cType = "unsigned", .items = "U32",
            .copyRoutine = kCopySession, .origin = text("") + text(library) + text(function) + BigEndian(1, 4) + text("")};
}

// Builds the engine's cluster and the list of fields side by side, in the same order, which
// WriteDefault and OfAnySize depend on.
DatumType ClusterType(const std::string& name, const std::vector<std::pair<std::string, DatumType>>& fields)
{
    DatumType type{.name = name, .td = {}, .cType = "struct " + name, .items = name};
    TDWCluster cluster(nullptr);
    for (const auto& [label, field] : fields) {
        // The label goes into a copy of the descriptor for the cluster, while type.fields gets the
        // field without it.
        cluster << Labelled(field, label);
        type.fields.push_back(field);
        // One field that isn't flat makes the whole cluster not flat, and the cluster is then
        // copied by its type.
        type.flat &= field.flat;
    }
    type.td = TDRCluster(cluster);
    type.copyRoutine = type.flat ? kCopyFlat : kCopyByType;
    return type;
}

DatumType DefinedType(const DatumType& type, const std::string& library, const std::string& file)
{
    QualifiedName name;
    Check(name.FromString(library));
    // The file becomes the last part of the name, after all parts of the library's name.
    Check(name.InsertPart(file, name.GetNumParts()));
    // The C type, fields and copy routine stay those of the given type, and the descriptor alone
    // is replaced by one that names the definition.
    DatumType defined = type;
    TDW td = type.td.CloneOrCheckOut();
    Check(td.SetTypedef(TDRTypedef(name, 0)));
    defined.td = td.CheckIn();
    return defined;
}

DatumType EventNodeType()
{
    // Makes a cluster of count U32 fields. The counter is the lambda's own copy, so counting down
    // changes nothing outside.
    const auto words = [](int32_t count) {
        TDWCluster record(nullptr);
        while (count-- > 0)
            record << GetuL();
        return TDRCluster(record);
    };
    // One U32, then a one-dimensional array of records with nine U32 each, then a record of five.
    const TDR type = TDRCluster(TDWCluster(nullptr) << GetuL() << TDRArray(1, words(9)) << words(5));
    return {.name = "event structure", .td = type, .cType = "struct EventNode", .items = "EventNode", .flat = false};
}

DatumType UnitReferenceType(const TDR& connectorPane)
{
    // The connector pane is kept in the descriptor alone. In C the reference is an unsigned like
    // the others.
    const TDR type = TDRJQObjRefnum(kClassUnit, connectorPane);
    return {.name = "reference", .td = type, .cType = "unsigned", .items = "U32", .copyRoutine = kCopyLong};
}

// Returns a descriptor with the label as its name and leaves the given type as it was, so one type
// can serve several fields with different labels.
TDR Labelled(const DatumType& type, const std::string& label)
{
    TDW copy = type.td.CloneOrCheckOut();
    Check(copy.SetName(label));
    return copy.CheckIn();
}
