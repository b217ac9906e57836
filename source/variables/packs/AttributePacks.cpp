#include "variables/packs/AttributePacks.h"
#include "config/Settings.h"
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataVersion.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <charconv>
#include <optional>

namespace fq::variable {

using hyx::String;

// -- All packs

bool AttributeFeaturePack::installCheck() const
{
    return m_need == kAlwaysThere || ReadSetting("ShowHYXFeaturePacks");
}

static String TextOfNumber(double value)
{
    String text;
    hyx::osdep::Float64ToString(text, value, "C", false, 6);
    if (hyx::osdep::StringToFloat64(text, "C") == value)
        return text;
    char shortest[32];
    return String(shortest, size_t(std::to_chars(shortest, std::end(shortest), value).ptr - shortest));
}

void NormalizeNumericAttributes(const String& pack, std::span<const PackAttribute> attributes, Variable* variable)
{
    for (const PackAttribute& attribute : attributes) {
        const AttributeLookup lookup = attribute.isNumber ? GetFeaturePackAttribute(*variable, pack, attribute.name) : AttributeLookup();
        if (lookup.found)
            SetFeaturePackAttribute(variable, pack, attribute.name, TextOfNumber(hyx::osdep::StringToFloat64(lookup.value, nullptr)));
    }
}

void AttributeFeaturePack::mutateVariableAttributes(uint32_t version, Variable* variable) const
{
    constexpr uint32_t kFirstWithPlainNumbers = 0x09004026;
    if (VersionShouldMutate(version, kFirstWithPlainNumbers))
        NormalizeNumericAttributes(m_name, m_attributes, variable);
}

static bool Refuse(int32_t code, int32_t& error)
{
    error = code;
    return false;
}

static std::optional<double> NumberOf(const String& text)
{
    try {
        return hyx::osdep::StringToFloat64(text, "C");
    } catch (const hyx::exception::UnableToConvert&) {
        return std::nullopt;
    }
}

// -- Packs whose attributes are only stored

#define WITH_EVENT(kind, ...) {kind ":Enabled"}, {kind ":Name"}, __VA_ARGS__ __VA_OPT__(,) {kind ":Priority"}, {kind ":AckType"}, {kind ":Area"}, {kind ":Description"}, {kind ":AllowLog"}
#define LIMIT(kind) WITH_EVENT(kind, {kind ":Limit", true}, {kind ":Deadband", true})
static constexpr PackAttribute kAlarmingAttributes[] = {
    LIMIT("HiHi"),
    LIMIT("Hi"),
    LIMIT("Lo"),
    LIMIT("LoLo"),
    WITH_EVENT("BitArray", {"BitArray:InvertMask"}, {"BitArray:SelectMask"}, {"BitArray:AlarmOn"}),
    WITH_EVENT("Boolean", {"Boolean:AlarmOn"}),
    WITH_EVENT("Custom", {"Custom:KQPath"}),
    WITH_EVENT("Status"),
    WITH_EVENT("ROC", {"ROC:ROCChange", true}, {"ROC:ROCTime"}),
    {"EventOnDataChange"},
};
#undef LIMIT
#undef WITH_EVENT
static_assert(std::size(kAlarmingAttributes) == 79);

static constexpr PackAttribute kDescriptionAttributes[] = {{"Description"}}, kSecurityAttributes[] = {{"__hidden__ACL"}},
                               kUpdateDeadbandAttributes[] = {{"Source Deadband"}, {"User Deadband"}};

AlarmingFeaturePack::AlarmingFeaturePack() : AttributeFeaturePack("Alarming", kAlarmingAttributes, kIfConfigured) {}
DescriptionFeaturePack::DescriptionFeaturePack() : AttributeFeaturePack("Description", kDescriptionAttributes) {}
SecurityFeaturePack::SecurityFeaturePack() : AttributeFeaturePack("Security", kSecurityAttributes, kIfConfigured) {}
UpdateDeadbandFeaturePack::UpdateDeadbandFeaturePack() : AttributeFeaturePack("Update Deadband", kUpdateDeadbandAttributes, kIfConfigured) {}

// -- The value that a variable starts with

static constexpr PackAttribute kInitialValueAttributes[] = {{"Value", true}};

InitialValueFeaturePack::InitialValueFeaturePack() : AttributeFeaturePack("Initial Value", kInitialValueAttributes) {}

// True if the text begins with a number in the range of the integer type. Reads numbers as streams do.
static bool IsIntegerOfType(std::string_view text, TDTypeCode typeCode)
{
    const bool isSigned = typeCode <= kTCInt64;
    const int32_t bits = 8 << ((typeCode - kTCInt8) % 4);
    const uint64_t largest = ~uint64_t(0) >> (64 - bits + isSigned);
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+'))
        text.remove_prefix(1);
    uint64_t magnitude = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), magnitude);
    return read.ec == std::errc() && magnitude <= (isNegative ? isSigned ? largest + 1 : 0 : largest);
}

static int32_t CheckInitialValue(const TDR& type, const String& text)
{
    const TDTypeCode code = type.GetTypeCode();
    if (type.ContainsTypedef())
        return kInitialValueTypeErr;
    if (code == kTCFloat32 || code == kTCFloat64)
        return NumberOf(text) ? kNoErr : kNotANumberErr;
    if (type.IsBool())
        return text == "True" || text == "False" ? kNoErr : kNotABooleanErr;
    if (code >= kTCInt8 && code <= kTCUInt64)
        return IsIntegerOfType(text.view(), code) ? kNoErr : kNotAnIntegerErr;
    return type.IsString() ? kNoErr : kInitialValueTypeErr;
}

bool InitialValueFeaturePack::validateAttributes(const Variable& variable, int32_t& error) const
{
    const AttributeLookup value = Get(variable, "Value");
    const int32_t code = value.found ? CheckInitialValue(GetVariableDataType(variable), value.value) : kNoInitialValueErr;
    return !code || Refuse(code, error);
}

void InitialValueFeaturePack::mutateVariableAttributes(uint32_t version, Variable* variable) const
{
    const TDR& type = GetVariableDataType(*variable);
    if (type.GetTypeCode() == kTCFloat64 && !type.ContainsTypedef())
        AttributeFeaturePack::mutateVariableAttributes(version, variable);
}

// -- Logging

static constexpr PackAttribute kLoggingAttributes[] = {{"LogEvents"}, {"LogData"}, {"TimeRes", true}, {"ValueRes", true}, {"Deadband", true}, {"LogFormat"}};

LoggingFeaturePack::LoggingFeaturePack() : AttributeFeaturePack("Logging", kLoggingAttributes, kIfConfigured) {}

static bool IsLogFormat(const String& text)
{
    const TDREnum formats = TDRBasicNumeric(GetVariableLoggingStringFormatTD()).GetEnum();
    for (int32_t i = 0; i < formats.GetNumStrings(); i++)
        if (StdStringFromPStr(formats.GetString(uint32_t(i))) == text.view())
            return true;
    return false;
}

bool LoggingFeaturePack::validateAttributes(const Variable& variable, int32_t& error) const
{
    if (!GetVariableDataType(variable).IsString())
        return true;
    const AttributeLookup format = Get(variable, "LogFormat");
    return !format.found || IsLogFormat(format.value) || Refuse(kLogFormatErr, error);
}

// -- Scaling

static constexpr PackAttribute kScalingAttributes[] = {{"Type"},   {"RawMin", true}, {"RawMax", true}, {"EngMin", true}, {"EngMax", true}, {"Coerce"},
                                                       {"Invert"}, {"InvertMask"},   {"SelectMask"},   {"CustomKQ"},     {"EngUnit"}};

ScalingFeaturePack::ScalingFeaturePack() : AttributeFeaturePack("Scaling", kScalingAttributes) {}

static int32_t CheckRanges(const AttributeLookup (&ends)[4])
{
    const std::optional<double> rawMin = NumberOf(ends[0].value), rawMax = NumberOf(ends[1].value);
    if (!rawMin || !rawMax)
        return kNotANumberErr;
    if (*rawMax <= *rawMin)
        return kRawRangeErr;
    const std::optional<double> engMin = NumberOf(ends[2].value), engMax = NumberOf(ends[3].value);
    if (!engMin || !engMax)
        return kNotANumberErr;
    return *engMin == *engMax ? kEngineeringRangeErr : kNoErr;  // the range may be descending
}

bool ScalingFeaturePack::validateAttributes(const Variable& variable, int32_t& error) const
{
    const AttributeLookup type = Get(variable, "Type");
    if (!type.found)
        return Refuse(kNoScalingTypeErr, error);
    if (type.value != "Linear" && type.value != "Square Root")
        return true;
    const AttributeLookup ends[] = {Get(variable, "RawMin"), Get(variable, "RawMax"), Get(variable, "EngMin"), Get(variable, "EngMax")};
    for (const AttributeLookup& end : ends)
        if (!end.found)
            return Refuse(kScalingIncompleteErr, error);
    if (!Get(variable, "Coerce").found)
        return Refuse(kNoCoerceErr, error);
    const int32_t code = CheckRanges(ends);
    return !code || Refuse(code, error);
}

}  // namespace fq::variable
