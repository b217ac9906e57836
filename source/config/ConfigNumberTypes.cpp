#include "config/ConfigCoreTypes.h"
#include "config/ConfigTypes.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace {

MgErr ConfigParseBool(const std::string& text, int32_t& value)
{
    static constexpr struct { const char* word; int32_t value; } kWords[] = {
        {"true", 1}, {"yes", 1}, {"on", 1}, {"false", 0}, {"no", 0}, {"off", 0}};
    const auto found =
        std::ranges::find_if(kWords, [&](const auto& entry) { return StdStringEqualNoCase(text, entry.word); });
    if (found == std::end(kWords))
        return kConfigBadTextErr;
    value = found->value;
    return kNoErr;
}
std::string ConfigBoolToString(const int32_t& value) { return value ? "True" : "False"; }

// Reads a number, which may have blanks and a plus sign in front, and removes it from the text. Returns false if there is no number or it
// is too large. The decimal point is always a full stop.
template <class T> bool ReadNumber(std::string_view* text, T* value)
{
    text->remove_prefix(std::min(text->find_first_not_of(" \t\n\v\f\r"), text->size()));
    if (text->starts_with('+') && !text->starts_with("+-"))
        text->remove_prefix(1);
    const auto [end, err] = std::from_chars(text->data(), text->data() + text->size(), *value);
    text->remove_prefix(size_t(end - text->data()));
    return err == std::errc();
}

template <class T> MgErr ConfigParseNumber(const std::string& text, T& value)
{
    std::string_view rest = text;
    return ReadNumber(&rest, &value) ? kNoErr : kConfigBadTextErr;
}
// Numbers too small for the type become 0. Returns kConfigBadTextErr if the number is too large.
MgErr ConfigParseFloat32(const std::string& text, float& value)
{
    std::string_view rest = text;
    double number = 0;
    if (!ReadNumber(&rest, &number)) {
        const std::string_view read = std::string_view(text).substr(0, text.size() - rest.size());
        if (read.find("e-") == read.npos && read.find("E-") == read.npos)
            return kConfigBadTextErr;
    }
    if (std::isfinite(number) && std::fabs(number) > std::numeric_limits<float>::max())
        return kConfigBadTextErr;
    value = float(number);
    return kNoErr;
}

std::string ConfigLongToString(const int32_t& value) { return std::to_string(value); }

std::string ConfigFloat32ToString(const float& value)
{
    char text[64];  // the largest number has 39 digits in front of the point
    return {text, std::to_chars(text, std::end(text), double(value), std::chars_format::fixed, 6).ptr};
}

struct Int32List {
    int32_t count;
    int32_t elements[1];
};

MgErr ConfigParseInt32List(const std::string& text, Int32List*& data)
{
    std::vector<int32_t> block(1);  // the number of elements, then the elements
    for (std::string_view rest = text; ConfigSkipToItem(&rest); block[0]++) {
        block.push_back(0);
        if (!ReadNumber(&rest, &block.back()))
            return kConfigBadTextErr;
    }
    Int32List** handle = &data;
    return DSCopyBlockToHandle(&handle, block.data(), uint32_t(block.size() * sizeof(int32_t)));
}

std::string ConfigInt32ListToString(Int32List* const& data)
{
    std::string text;
    for (int32_t i = 0; data && i < data->count; i++)
        text += (i ? ";" : "") + std::to_string(data->elements[i]);
    return text;
}

constexpr ConfigTypeEntry kNumberTypes[] = {
    {kCfgBool, 3, ConfigParse<ConfigParseBool>, ConfigFormat<ConfigBoolToString>},
    {kCfgI32, 4, ConfigParse<ConfigParseNumber<int32_t>>, ConfigFormat<ConfigLongToString>},
    {kCfgF32, 9, ConfigParse<ConfigParseFloat32>, ConfigFormat<ConfigFloat32ToString>},
    {kCfgI32List, 10, ConfigParse<ConfigParseInt32List>, ConfigFormat<ConfigInt32ListToString>},
};

}  // namespace

std::span<const ConfigTypeEntry> ConfigNumberTypes() { return kNumberTypes; }
