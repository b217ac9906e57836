/*
 * Turns a datum and its type into XML text that grows at the end of one string. WriteData writes
 * an element's tags and label and lets WriteBody choose the content by type code; arrays, clusters
 * and variants come back to WriteData for their parts, so one nesting count covers the whole tree.
 * Null data means that there is just a type to show: the structure is written, with empty values
 * or none. Errors are thrown through the levels, and the two functions at the end turn them into
 * codes and convert the finished text to a string handle.
 */
#include "data/xml/XMLDataWriter.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/DataImports.h"
#include "files/paths/PathRef.h"
#include "platform/StackRoom.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/refnums/TDRCRefnum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <algorithm>
#include <array>
#include <cinttypes>
#include <cstdio>

// The view points at the string's own bytes, so it is valid as long as the string isn't changed.
// Zero bytes don't end it, because the length comes from the handle.
static std::string_view BytesOf(OrNull<LStrHandle> string) { return {reinterpret_cast<const char*>(LHStrBuf(string)), size_t(LHStrLen(string))}; }

// Numbers

static std::string NumberText(int32_t code, OrNull<const void*> value, int16_t format)
{
    char text[255];
    return {text, size_t(NumToTextEx(value, NumType(code), &format, text, sizeof text, '.'))};
}

// Numbers of digits behind the decimal point, by type. The usual ones are exact for nearly all numbers that people
// enter.
constexpr int16_t kUsualDigits[] = {5, 14, 19}, kAllDigits[] = {9, 17, 19};

// Small numbers have an exponent, so that their digits are not all zeros.
static int16_t FormatOfReal(int32_t code, OrNull<const void*> value, const int16_t* digits)
{
    double number;
    ConvertNum(code, value, kTCFloat64, &number);
    // The index requires kTCFloat32 or one of the two codes behind it, so complex numbers must
    // come here in parts. 0.05 gets an exponent; 0, 0.1 and NaN don't.
    const int16_t count = digits[code - kTCFloat32];
    return number && -0.1 < number && number < 0.1 ? ScientificKCode(count) : FixedKCode(count);
}

static std::string RealText(TDTypeCode code, const void* value, const int16_t* digits)
{
    if (code < kTCComplex64)
        return NumberText(code, value, FormatOfReal(code, value, digits));
    // The complex codes have the same order as the real ones, so a fixed distance leads to the
    // type of the parts. The imaginary part lies directly behind the real one.
    const TDTypeCode partCode = TDTypeCode(code - (kTCComplex64 - kTCFloat32));
    const void* const imaginary = static_cast<const char*>(value) + NumSize(partCode);
    const int16_t format = FormatOfReal(partCode, value, digits), imaginaryFormat = FormatOfReal(partCode, imaginary, digits);
    // One call can write both parts if their formats agree. 2 + 0.01i needs a fixed and a
    // scientific format, so its parts are written separately and joined.
    if (format == imaginaryFormat)
        return NumberText(code, value, format);
    return NumberText(partCode, value, format) + " +" + NumberText(partCode, imaginary, imaginaryFormat) + " i";
}

// Parses the text as the given type and compares the result with the value. Both are converted to
// pairs of doubles, so that one comparison serves real and complex types. NaN isn't equal to
// itself, so two NaNs are matched by a test of their own.
static bool ReadsAs(std::string_view text, TDTypeCode code, OrNull<const void*> value)
{
    std::array<double, 2> read, written;
    int16_t format = FixedKCode(0);
    alignas(8) char data[16];
    NarrowStringToNumCore(text.data(), int32_t(text.size()), code, data, &format, '.');
    ConvertNum(code, data, kTCComplex128, read.data());
    ConvertNum(code, value, kTCComplex128, written.data());
    return std::ranges::equal(read, written, [](double x, double y) { return x == y || (x != x && y != y); });
}

static std::string NumberText(TDTypeCode code, const void* value)
{
    // Relies on the order of the codes: integers come before kTCFloat32, and the unsigned ones
    // among them start at kTCUInt8.
    if (code < kTCFloat32)
        return NumberText(code, value, code >= kTCUInt8 ? kUnsignedKCode : kDecimalKCode);
    // The shorter text is kept if it gives back the same number. As a Float64, 0.5 passes with 14
    // digits, while 1/3 becomes 0.33333333333333, reads back differently and is written with 17.
    std::string text = RealText(code, value, kUsualDigits);
    return ReadsAs(text, code, value) ? text : RealText(code, value, kAllDigits);
}

static std::string HexText(const FXP& value)
{
    // Exactly enough for the sign, "0x", 16 digits and the closing zero: 1 + 2 + 16 + 1.
    char text[20];
    // The magnitude is written behind a separate sign: a negative value with the bits
    // FFFFFFFFFFFFFFFE gives -0x0000000000000002. The unsigned subtraction is also defined for the
    // lowest value, where negating a signed number would overflow.
    const uint64_t bits = value.IsNegative() ? 0 - value.Bits() : value.Bits();
    std::snprintf(text, sizeof text, "%s0x%016" PRIX64, value.IsNegative() ? "-" : "", bits);
    return text;
}

// Elements

void XMLDataWriter::RawChild(std::string_view tagName, std::string_view textOrNone)
{
    ((m_text += '<') += tagName) += '>';
    // Nothing is converted here, which suits numbers and fixed words. Names and strings go through
    // Child.
    m_text += textOrNone;
    Close(tagName);
}

void XMLDataWriter::Child(std::string_view tagName, std::string_view textOrNone, XMLSpecials specials)
{
    ((m_text += '<') += tagName) += '>';
    AppendXMLText(&m_text, textOrNone, specials);
    Close(tagName);
}

void XMLDataWriter::WriteData(const TDR& type, OrNull<const void*> data)
{
    // Bounds the recursion with the same limit that the reader has.
    if (m_nesting >= kMaxXMLLevels)
        OrThrow(kArgErr);
    m_nesting++;
    const std::string_view element = XMLElementName(type);
    Open(element);
    // Written even if it is empty, because the reader expects a label as the first child.
    Child(kXMLNameTag, StdStringFromPStr(type.GetName()));
    WithStackLeft([&] { WriteBody(type, data); });
    Close(element);
    // An exception skips this and leaves the count raised; the functions at the end of the file
    // drop their writer then.
    m_nesting--;
}

void XMLDataWriter::Array(const StridedData& array)
{
    const int32_t count = array.CountFrom(0);
    // One size of 0 makes the array empty, and then 0 is written for the other sizes too: 3 x 0
    // gives 0 and 0.
    for (int32_t i = 0; i < array.numDims; i++)
        RawChild("Dimsize", std::to_string(count ? array.dims[i].size : 0));
    constexpr int32_t kMostWithoutData = 0x20000;  // without this limit, an array of a few bytes could give a text with a billion elements
    // Exactly 131072 elements without data are still written.
    if (count > kMostWithoutData && !array.HasElementData())
        OrThrow(kArgErr);
    const TDR element(array.element);
    if (!count)
        return WriteData(element, nullptr);  // a sample element, which shows the type
    // The elements are taken as lying one behind the other, size bytes apart, whatever the number
    // of dimensions.
    const int32_t size = element.DataSize();
    for (int32_t i = 0; i < count; i++)
        WriteData(element, array.data + i * size);
}

void XMLDataWriter::Cluster(const TDRCluster& type, OrNull<const void*> data)
{
    RawChild("NumElts", std::to_string(type.GetNumElts()));
    // Without data the fields get null as well, so a sample still shows them with their names and
    // types.
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        WriteData(type.GetEltTD(i), data ? type.GetEltDataPtr(i, data) : nullptr);
}

void XMLDataWriter::Choices(const TDR& type)
{
    // WriteBody calls this for plain numbers too; a type without strings adds nothing.
    const TDREnum items = TDRBasicNumeric(type).GetEnum();
    for (int32_t i = 0; i < items.GetNumStrings(); i++)
        Child("Choice", StdStringFromPStr(items.GetString(i)));
}

void XMLDataWriter::Format(const TDRFixedPoint& type)
{
    RawChild("WordLength", std::to_string(type.WordLength()));
    RawChild("IntegerLength", std::to_string(type.IntegerWordLength()));
}

void XMLDataWriter::FixedPoint(const TDRFixedPoint& type, const void* data)
{
    // The data must not be null here. Values are written as bits in hexadecimal, so the lengths
    // and the sign are needed to interpret them. Delta repeats the lengths in front of its own
    // value.
    Format(type);
    RawChild("Sign", type.IsSigned() ? "Signed" : "Unsigned");
    RawChild(kXMLValueTag, HexText(type.Imp()->Value(data)));
    RawChild("Minimum", HexText(type.EncodingMin()));
    RawChild("Maximum", HexText(type.EncodingMax()));
    Open("Delta");
    Format(type);
    RawChild(kXMLValueTag, HexText(type.EncodingDelta()));
    Close("Delta");
}

// A refnum of a tag is written by its name, with which it can be found again. Other refnums are written as
// numbers, which are only valid in this engine. References that are counted are written as 0.
static std::string RefnumText(const TDR& type, const void* data)
{
    if (IsRefnumNamedInXML(type)) {
        LStrHandle name = nullptr;
        // Without a reference manager the name can't be found, and writing fails instead of
        // falling back to a number.
        OrThrow(gReferenceManagerForTDCore ? gReferenceManagerForTDCore->CopyRsrcObjNameToStr(data, &name, kVariableSize) : kNotSupportedErr);
        return StdStringFromLStr(name, true);
    }
    char text[12];
    std::snprintf(text, sizeof text, "0x%08" PRIX32, type.IsRCRefnum() ? 0 : *static_cast<const uint32_t*>(data));
    return text;
}

// The kind and the type come from the type descriptor, so a sample shows them too, with an empty
// value.
void XMLDataWriter::Refnum(const TDR& type, OrNull<const void*> data)
{
    RawChild("RefKind", XMLRefnumKind(TDRRefnum(type).GetDAZuKind()));
    if (type.IsAnyUserDefinedRefKind()) {
        const char* const kind = TDRUDRefnum(type).GetUserDefinedDAZu().GetUDKindName();
        Child("RefType", kind ? kind : "", kXMLSpecialsOfNames);
    } else if (type.IsJQObjRef()) {
        RawChild("RefType", XMLJQObjKind(type));
    } else if (const DNTypeName* const name = TDRDotNetRefnum(type).GetDAZu().GetTypeName()) {
        Open("DotNetType");
        Child(kXMLNameTag, name->fullText, kXMLSpecialsOfNames);
        Close("DotNetType");
    }
    Child(kXMLValueTag, data ? RefnumText(type, data) : "", kXMLSpecialsOfNames);
}

// Instances that hold their class's default value have no other data.
void XMLDataWriter::Object(const TDR& type, const void* data)
{
    IUDClassData& classes = Component<IUDClassData>::Get();
    // An instance with other data is written by its class, which gets this writer and appends to
    // the same text. A failure code becomes an exception here.
    if (!classes.IsDefaultDefaultForTDRUDClassInst(type, data))
        return OrThrow(classes.WriteXML(this, type, data));
    std::string name;
    OrThrow(TDRUDClassInstDAZu(TDRRefnum(type).GetDAZu()).GetQualifiedName().ToString(name));
    // The root class has no levels to describe. Another class gets one level with its name and a
    // version of four zeros, the form that ReadLibVersion requires.
    const bool isRoot = name == g_kUltBaseClassLinkNameC;
    RawChild("NumLevels", isRoot ? "0" : "1");
    if (!isRoot) {
        Child("Class", name);
        RawChild("Version", "0.0.0.0");
    }
}

void XMLDataWriter::WriteBody(const TDR& type, OrNull<const void*> data)
{
    const TDTypeCode code = type.GetTypeCode();
    // Enums are numbers here as well: their strings come first, then the value as a number.
    if (IsBasicNumericCode(code)) {
        Choices(type);
        return RawChild(kXMLValueTag, data ? NumberText(PlainTypeCode(code), data) : "");
    }
    switch (code) {
    // to_string takes the byte as an int, so a byte of 1 gives the digit "1" and not a character.
    case kTCBoolean: return RawChild(kXMLValueTag, data ? std::to_string(*static_cast<const uint8_t*>(data)) : "");
    case kTCString: case kTCTag: return Child(kXMLValueTag, data ? BytesOf(*static_cast<const LStrHandle*>(data)) : "");
    case kTCPict: return RawChild(kXMLValueTag, data ? BytesOf(*static_cast<const LStrHandle*>(data)) : "");
    case kTCPath: {
        const ConstPath path = data ? *static_cast<const ConstPath*>(data) : nullptr;
        return Child(kXMLValueTag, path ? path->ToString(PathRef::kStringDisplay) : std::string());
    }
    case kTCArray: return Array(StridedData(static_cast<const TDArrayBaseImp&>(*type.GetTDImpPtr()), data));
    case kTCArrayInterface:
        // The array object must live until Array is done, because the slot belongs to it, and its
        // error is checked before the slot is used. Array works with a plain array type, so one is
        // made from the type of the interface. A null object leaves the element with just its
        // label.
        if (IUnknown* const object = data ? *static_cast<IUnknown* const*>(data) : nullptr) {
            OwnedArray array(object);
            OrThrow(array.GetError());
            const TDRArray plain{TDRArrayBase(type)};
            Array(StridedData(static_cast<const TDArrayBaseImp&>(*plain.GetTDImpPtr()), array.GetSlot()));
        }
        return;
    case kTCCluster: return Cluster(TDRCluster(type), data);
    case kTCJqVariant:
        // The content becomes a complete element inside the variant's element. A null variant
        // leaves just the label, which OpenVariantWrappers in the reader reports as having no
        // value.
        if (const JqVariant* const variant = data ? *static_cast<JqVariant* const*>(data) : nullptr)
            WriteData(variant->GetType(), variant->GetData());
        return;
    // Written as a nested element of the underlying type, from the same datum.
    case kTCMeasureData: return WriteData(TDRMeasureData(type).GetMDTElement(), data);
    case kTCFixedPoint:
        if (data)
            FixedPoint(TDRFixedPoint(type), data);
        return;
    case kTCRefnum:
        // A refnum without data still shows its type; an instance of a class then adds nothing.
        if (!type.IsUDClassInst())
            Refnum(type, data);
        else if (data)
            Object(type, data);
    default: break;
    }
}

// Without a string there is nothing to do, which counts as success. A null datum is an error, but
// the string still gets an empty text. The text is finished before it is converted, so an
// exception while writing leaves the string as it was.
MgErr FlattenJQXML(OrNull<LStrHandle*> string, const TDR& type, const void* datum)
{
    if (!string)
        return kNoErr;
    return CodeOf([&] {
        std::string text;
        if (datum)
            XMLDataWriter(&text).WriteData(type, datum);
        OrThrow(ConvertStdStringToLStr(text, string));
        return datum ? kNoErr : kArgErr;
    });
}

// Writes the content of the variant, without an element for the variant itself. The output is set
// to null before the work begins, so no old handle is left there if writing fails. A null variant
// is written like an empty one.
MgErr JqVariantOutputXMLString(JqVariant** variant, LStrHandle* newText)
{
    if (!variant || !newText)
        return kArgErr;
    *newText = nullptr;
    return CodeOf([&] {
        std::string text;
        const JqVariant empty;
        const JqVariant& value = *variant ? **variant : empty;
        XMLDataWriter(&text).WriteData(value.GetType(), value.GetData());
        OrThrow(ConvertStdStringToLStr(text, newText));
    });
}
