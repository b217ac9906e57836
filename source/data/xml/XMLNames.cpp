/*
 * Maps the kinds of values to element names, decides which names a type accepts, and turns special
 * characters into entities and back. XMLElementName chooses the name for a type, while
 * IsXMLElementName and XMLElementFits judge a name that was found in a text. The functions for
 * refnums supply the words that ReadRefnum compares with the text. Everything works on constant
 * tables without shared state, so there is no order of calls to keep. The tables that are indexed
 * by a code or kind depend on the order of that enum.
 */
#include "data/xml/XMLNames.h"
#include "data/waveforms/MeasureClasses.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <algorithm>
#include <iterator>
#include <utility>

// By type code.
static constexpr const char* kNumbers[] = {nullptr, "I8",  "I16", "I32", "I64", "U8",  "U16", "U32",
                                           "U64",   "SGL", "DBL", "EXT", "CSG", "CDB", "CXT"};
static constexpr const char* kEnums[] = {"EB", "EW", "EL"};
// These names repeat the ones that XMLElementName returns. A name that is added there must be
// added here too, or ReadFields rejects a cluster that contains such a field.
static constexpr const char* kOthers[] = {"FXP", "Boolean", "String", "Path", "Cluster", "Array", "JqVariant", "Refnum", "DAQChannel", "Object",
                                          "ArrayInterface"};

static const char* TagOfFlavor(MeasureDataFlavor flavor)
{
    const MDTClass* const kind = GetMDTClass(flavor);
    return kind ? kind->GetTag() : kXMLDefaultTag.data();
}

const char* XMLElementName(const TDR& type)
{
    const TDTypeCode code = type.GetTypeCode();
    if (kTCEnumUInt8 <= code && code <= kTCEnumUInt32)
        return kEnums[code - kTCEnumUInt8];
    if (IsBasicNumericCode(code))
        return kNumbers[PlainTypeCode(code)];
    switch (code) {
    case kTCBoolean: return "Boolean";
    case kTCString: case kTCPict: return "String";
    case kTCPath: return "Path";
    case kTCTag: return "DAQChannel";
    case kTCArray: return "Array";
    case kTCArrayInterface: return "ArrayInterface";
    case kTCCluster: return "Cluster";
    case kTCJqVariant: return "JqVariant";
    case kTCMeasureData: return TagOfFlavor(TDRMeasureData(type).GetFlavor());
    case kTCFixedPoint: return "FXP";
    // Class instances have the type code of refnums, so the code alone can't tell the two apart.
    case kTCRefnum: return type.IsUDClassInst() ? "Object" : "Refnum";
    default: break;
    }
    return kXMLDefaultTag.data();
}

bool IsXMLElementName(std::string_view tagName)
{
    // The first entry of kNumbers is null, and a string_view can't be compared with a null
    // pointer.
    const auto isName = [=](const char* each) { return each && tagName == each; };
    if (std::ranges::any_of(kNumbers, isName) || std::ranges::any_of(kEnums, isName) || std::ranges::any_of(kOthers, isName))
        return true;
    for (int16_t flavor = kOldFloat64Waveform; flavor <= kUInt64Waveform; flavor++)
        if (flavor != 4 && tagName == TagOfFlavor(MeasureDataFlavor(flavor)))
            return true;
    return tagName == kXMLOldWaveformTag;
}

// Integers and enums of one size are read as each other, whatever their signs.
bool XMLElementFits(std::string_view tagName, const TDR& type)
{
    const TDTypeCode code = PlainTypeCode(type.GetTypeCode());
    if (kTCInt8 <= code && code <= kTCUInt64) {
        // The codes run from I8 to I64 and then from U8 to U64, so the remainder is the size. U16
        // has code 6: (6 - 1) % 4 = 1, which accepts "I16", "U16" and "EW". Size 3 has no enum,
        // and kEnums[3] would be outside the table.
        const int32_t size = (code - kTCInt8) % 4;
        return tagName == kNumbers[kTCInt8 + size] || tagName == kNumbers[kTCUInt8 + size] || (size < 3 && tagName == kEnums[size]);
    }
    switch (code) {
    case kTCString: case kTCPict: case kTCTag: return tagName == "String" || tagName == "DAQChannel";
    case kTCMeasureData: return (tagName == kXMLOldWaveformTag && type.IsAnalogWaveform()) || tagName == XMLElementName(type);
    default: break;
    }
    // Unrelated kinds share "Default", so equal names wouldn't mean equal types there.
    return tagName != kXMLDefaultTag && tagName == XMLElementName(type);
}

const char* XMLRefnumKind(RefnumKind kind)
{
    static constexpr const char* kKinds[] = {
        "Untyped", "Data Log File", "Byte Stream File", "Device", "Occurrence", "TCP", "Old Visa", "ActiveX", "JQ Object", "Menu", "Old IVI",
        "Ocul", "unused", "Feedlink", "VISA", "IVI", "UDP", "Notifier", "Queue", "Irda", "Generic", "Generic Tag", "unused sampra",
        "Event Registration", ".NET Refnum", "User Event Refnum", "Generic Deep Copy", "Event Callback Refnum", "Generic By Ref Flatten",
        "Generic Tag By Ref Flatten", "User Defined Class", "Bluetooth", "Data Value Reference", "FIFO", "VANTREL File", "unused nrefnumkind",
    };
    // Checks the number of names but not their order, which must follow RefnumKind.
    static_assert(std::size(kKinds) == kRefNone + 1);
    // The cast turns a negative kind into a huge number, so one comparison checks both ends.
    return size_t(kind) < std::size(kKinds) ? kKinds[kind] : "Unknown";
}

bool IsRefnumNamedInXML(const TDR& refnum)
{
    const RefnumKind kind = TDRRefnum(refnum).GetDAZuKind();
    return kind == kRefVisa || kind == kRefIVI || kind == kRefUserDefinedTag;
}

const char* XMLJQObjKind(const TDR& refnum)
{
    static constexpr std::pair<bool (TDR::*)() const, const char*> kKinds[] = {
        {&TDR::IsJQObjAppRef, "Application"}, {&TDR::IsJQObjControlRef, "Control"}, {&TDR::IsJQObjKQRef, "KQ"},
        {&TDR::IsJQObjStrictKQRef, "StrictKQ"}, {&TDR::IsJQObjStrictControlRef, "StrictControl"}, {&TDR::IsJQObjProjectRef, "Project"},
        {&TDR::IsJQObjSceneRef, "Scene"},
    };
    // The first test that holds decides, so the order of the table matters if a refnum passes
    // several.
    const auto* const kind = std::ranges::find_if(kKinds, [&](const auto& each) { return (refnum.*each.first)(); });
    return kind == std::end(kKinds) ? "JQ Object" : kind->second;
}

// Every character in an XMLSpecials needs an entry here, because AppendXMLText uses the result of
// its search without checking for the end.
static constexpr std::pair<char, std::string_view> kEntities[] = {{'<', "&lt;"}, {'>', "&gt;"}, {'&', "&amp;"}};

void AppendXMLText(std::string* to, std::string_view textOrNone, XMLSpecials specials)
{
    for (size_t special; (special = textOrNone.find_first_of(specials)) != textOrNone.npos; textOrNone.remove_prefix(special + 1)) {
        to->append(textOrNone.substr(0, special));
        *to += std::ranges::find(kEntities, textOrNone[special], [](const auto& each) { return each.first; })->second;
    }
    to->append(textOrNone);
}

std::string PlainFromXML(std::string_view textOrNone, XMLSpecials specials)
{
    std::string plain;
    // Goes through the text once, so decoded characters aren't decoded again: "&amp;lt;" becomes
    // "&lt;" and not "<".
    for (size_t amp; (amp = textOrNone.find('&')) != textOrNone.npos;) {
        plain += textOrNone.substr(0, amp);
        textOrNone.remove_prefix(amp);
        const auto* const entity = std::ranges::find_if(kEntities, [=](const auto& each) { return textOrNone.starts_with(each.second); });
        const bool known = entity != std::end(kEntities) && specials.find(entity->first) != specials.npos;
        // An "&" that begins no known entity, or one whose character isn't in the specials, stays
        // as it is. Only that one character is passed, and the rest is copied as normal text.
        plain += known ? entity->first : '&';
        textOrNone.remove_prefix(known ? entity->second.size() : 1);
    }
    return plain += textOrNone;
}
