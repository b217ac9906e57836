// Reads numbers, texts and other values that contain no values.
#include "core/JQExcept.h"
#include "data/xml/XMLDataReader.h"
#include "files/paths/PathFunctions.h"
#include "text/numbers/KCode.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/texts/TDStringBase.h"
#include <cstdlib>

// The format is taken by value because the conversion wants an address, which lets callers pass
// constants. The decimal point is "." whatever the system's settings are.
static bool TextToNumber(std::string_view text, TDTypeCode code, OrNull<void*> data, int16_t format)
{
    return NarrowStringToNumCore(text.data(), int32_t(text.size()), code, data, &format, '.');
}

void XMLDataReader::ReadNumber(std::string_view tagName, NumberTypeCode numberCode, void* data)
{
    // Depends on the order of the codes: signed integers, unsigned integers, then floating-point
    // numbers. I16 is read as decimal, U32 as unsigned and DBL as a fixed-point text.
    const int16_t format = numberCode >= kTCFloat32 ? FixedKCode(0) : int16_t(numberCode >= kTCUInt8 ? kUnsignedKCode : kDecimalKCode);
    if (!TextToNumber(ReadVal(tagName), numberCode, data, format))
        Fail(kXMLBadValueErr);
}

// Fails unless each item of the type begins with the item in the text. Numbers above the number of items
// are reduced to that.
void XMLDataReader::ReadEnum(std::string_view tagName, const TDR& type, void* data)
{
    const TDREnum items = TDRBasicNumeric(type).GetEnum();
    const int32_t count = items.GetNumStrings();
    // An item "Stopped" of the type accepts "Stop" in the text, but not the other way round.
    for (int32_t i = 0; i < count; i++)
        if (!StdStringFromPStr(items.GetString(i)).starts_with(PlainFromXML(ReadChild("Choice", Empty::kHasBothTags))))
            Fail(kXMLEnumItemsErr);
    std::string text(ReadVal(tagName));
    const int64_t value = std::strtoll(text.c_str(), nullptr, 10);
    // With 3 items, "7" becomes "3" and "-1" becomes "0". For text that isn't a number strtoll
    // returns 0, so it passes unchanged and the conversion below decides about it.
    if (value < 0 || value > count)
        text = std::to_string(value < 0 ? 0 : count);
    if (!TextToNumber(text, PlainTypeCode(type.GetTypeCode()), data, kUnsignedKCode))
        Fail(kXMLBadValueErr);
}

// Returns kXMLBadValueErr for all errors inside except kMemErr.
void XMLDataReader::ReadFixedPoint(const TDR& type, void* data)
{
    if (const MgErr err = CodeOf([&] { ReadFixedPointChildren(type, data); }))
        Fail(err == kMemErr ? err : kXMLBadValueErr);
}

// The children must come in exactly this order. The data is written at the very end, so it keeps
// its value if a check fails.
void XMLDataReader::ReadFixedPointChildren(const TDR& type, void* data)
{
    const TDRFixedPoint fixedPoint(type);
    const auto expect = [this](const char* child, int32_t number) {
        const std::string_view text = ReadTrimmed(child);
        int32_t found = 0;
        // An empty child counts as 0.
        if ((!text.empty() && !TextToNumber(text, kTCInt32, &found, kDecimalKCode)) || found != number)
            Fail(kXMLBadValueErr);
    };
    expect("WordLength", fixedPoint.WordLength());
    expect("IntegerLength", fixedPoint.IntegerWordLength());
    if (StdStringCompareNoCase(std::string(ReadTrimmed("Sign")), fixedPoint.IsSigned() ? "signed" : "unsigned"))
        Fail(kXMLBadValueErr);

    std::string text(ReadTrimmed(kXMLValueTag));
    const bool isNegative = text.starts_with('-');
    // Removes one character if there is a minus sign and none otherwise, so that "0x" comes first
    // in both cases.
    text.erase(0, isNegative);
    if (!text.starts_with("0x") && !text.starts_with("0X"))
        Fail(kXMLBadValueErr);
    uint64_t bits;
    if (!TextToNumber(text.substr(2), kTCUInt64, &bits, kHexKCode))
        Fail(kXMLBadValueErr);
    // Makes the two's complement in 64 bits: "-0x3" becomes 0xFFFFFFFFFFFFFFFD.
    if (isNegative)
        bits = 0 - bits;
    // A number that Extend would change doesn't fit the format and is refused instead of being
    // cut. The sign is checked separately, since the bits alone no longer show that there was a
    // minus.
    if (fixedPoint.Imp()->Format().Extend(bits) != bits || (isNegative && !fixedPoint.IsSigned()))
        Fail(kXMLBadValueErr);

    // These follow from the type, so they must be present but their contents aren't compared.
    for (const char* const child : {"Minimum", "Maximum", "Delta"}) {
        if (PeekTag().name != child)
            Fail(kXMLBadValueErr);
        ReadElement();
    }
    if (const Tag end = GetNextTag(); end.kind != TagKind::kEnd || end.name != "FXP")
        Fail(kXMLBadValueErr);
    *static_cast<uint64_t*>(data) = bits;
}

void XMLDataReader::ReadString(std::string_view tagName, const TDR& type, void* data)
{
    const std::string_view found = ReadVal(tagName);
    // The text of a picture is stored as it stands, without decoding entities.
    const std::string text = type.GetTypeCode() == kTCPict ? std::string(found) : PlainFromXML(found);
    const SString plain{reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), 1};
    // Types that aren't string types have no declared size to ask for and are stored with variable
    // size.
    OrThrow(StoreDeclaredString(plain, static_cast<LStrHandle*>(data), type.IsStringBase() ? TDRStringBase(type).GetSize() : kVariableSize));
}

void XMLDataReader::ReadPath(std::string_view tagName, void* data)
{
    const std::string text = PlainFromXML(ReadVal(tagName));
    if (const MgErr err = FTextToPath(text.data(), int32_t(text.size()), static_cast<Path*>(data)))
        OrThrow(err == kMemErr ? err : kXMLBadValueErr);
    // The comparison needs the decoded text, because "<" and ">" are entities in the XML. The path
    // is made first, as FNotAPath changes an existing one.
    if (text == "<Not A Path>")
        FNotAPath(*static_cast<Path*>(data));
}
