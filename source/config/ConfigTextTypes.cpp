/*
 * Converts settings that hold strings, or lists of strings, between their text and several forms
 * in memory. Parsers check lengths before they write to a Pascal string or a list of them, so a
 * text that is too long leaves the old value. Formatters gather std::strings and pass the result
 * through ConfigQuoteText. The lists share SplitItems and JoinItems, except that the plain vector
 * is split by SplitStdString. The table at the end pairs each parser with its formatter for the
 * registry.
 */
#include "config/ConfigCoreTypes.h"
#include "config/ConfigTypes.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/CPStr.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <iterator>

namespace {

// The length of a Pascal string is stored in one byte.
constexpr size_t kLongestPStr = 255;

MgErr ConfigParseStdString(const std::string& text, std::string& value)
{
    value = text;
    return kNoErr;
}
std::string ConfigStdStringToString(const std::string& value) { return ConfigQuoteText(value); }

MgErr ConfigParsePString(const std::string& text, PStr& data)
{
    if (text.size() > kLongestPStr)
        return kConfigBadTextErr;
    // The extra byte holds the length: "text" needs 5 bytes. data refers to the pointer inside the
    // handle, so it stays right if the block moves.
    if (MgErr err = DSSetHandleSize(&data, uint32_t(text.size()) + 1))
        return err;
    StdStringToPStr(text, data);
    return kNoErr;
}
// The buffer can't grow, so the caller must provide 256 bytes: the length and up to 255
// characters.
MgErr ConfigParsePStringFixed(const std::string& text, PStr& buffer)
{
    if (text.size() > kLongestPStr)
        return kConfigBadTextErr;
    return ConvertStdStringToPStr(text, buffer);
}
std::string ConfigPStringToString(const PStr& value) { return ConfigQuoteText(value ? StdStringFromPStr(value) : ""); }

MgErr ConfigParseLString(const std::string& text, LStrHandle& value) { return ConvertStdStringToLStr(text, &value); }
// Takes the handle's own pointer, while parsing takes the address of a handle, which lets it store
// a new one.
std::string ConfigLStringToString(const LStrPtr& data) { return ConfigQuoteText(data ? StdStringFromLStrPtr(data) : ""); }

// -- Lists with ";" between the items. In escaped lists a backslash makes the next character an ordinary one.

using Texts = std::vector<std::string>;

// Returns no items for an empty text.
Texts SplitItems(const std::string& text, bool isEscapedList)
{
    // A text that isn't empty starts with one item, so items.back() exists and each separator adds
    // one: "a;;b" gives "a", "" and "b".
    Texts items(text.empty() ? 0 : 1);
    bool isOrdinary = false;
    for (char c : text) {
        // The backslash itself is dropped: "a\;b;c" gives "a;b" and "c", and "\\" gives one
        // backslash.
        if (isEscapedList && c == '\\' && !isOrdinary) {
            isOrdinary = true;
            continue;
        }
        if (c == ';' && !isOrdinary)
            items.emplace_back();
        else
            items.back() += c;
        isOrdinary = false;
    }
    return items;
}

std::string JoinItems(Texts items, bool isEscapedList)
{
    for (std::string& item : items)
        if (isEscapedList) {
            // Backslashes must come first. Otherwise the one added before a ";" would be doubled,
            // and the ";" would separate items again when read.
            StdStringReplaceAll(&item, "\\", "\\\\");
            StdStringReplaceAll(&item, ";", "\\;");
        }
    std::string text;
    JoinStdStrings(items, ";", &text);
    return ConfigQuoteText(text);
}

// Builds the whole block before touching the handle: the count, then each item as a length byte
// and its characters. "a;bc" takes 4 + 2 + 3 = 9 bytes.
template <bool kIsEscaped> MgErr ConfigParseCPStr(const std::string& text, CPStr*& data)
{
    const Texts items = SplitItems(text, kIsEscaped);
    const int32_t count = int32_t(items.size());
    std::string block(reinterpret_cast<const char*>(&count), sizeof count);
    for (const std::string& item : items) {
        if (item.size() > kLongestPStr)
            return kConfigBadTextErr;
        block.append(1, char(item.size())).append(item);
    }
    CPStrHandle handle = &data;
    return DSCopyBlockToHandle(&handle, block.data(), uint32_t(block.size()));
}
template <bool kIsEscaped> std::string ConfigCPStrToString(CPStr* const& data)
{
    Texts items;
    ConstPStr item = data ? data->strings : nullptr;
    // The next item starts after the length byte and that many characters. Null data gives an
    // empty list.
    for (int32_t left = data ? data->count : 0; left > 0; left--, item += 1 + *item)
        items.push_back(StdStringFromPStr(item));
    return JoinItems(std::move(items), kIsEscaped);
}

MgErr ConfigParseStdStringVector(const std::string& text, Texts& value)
{
    SplitStdString(text, ";", &value, 0);
    return kNoErr;
}
MgErr ConfigParseEscapableStdStringVector(const std::string& text, Texts& value)
{
    std::ranges::move(SplitItems(text, true), std::back_inserter(value));
    return kNoErr;
}
template <bool kIsEscaped> std::string ConfigStdStringVectorToString(const Texts& value)
{
    return JoinItems(value, kIsEscaped);
}

// The two procs in a row must agree on escaping, or a list that was written would be split
// differently when read.
constexpr ConfigTypeEntry kTextTypes[] = {
    {kCfgStdString, kNoOldNumber, ConfigParse<ConfigParseStdString>, ConfigFormat<ConfigStdStringToString>},
    {kCfgPStr, 2, ConfigParse<ConfigParsePString>, ConfigFormat<ConfigPStringToString>},
    {kCfgPStr255, 12, ConfigParse<ConfigParsePStringFixed>, ConfigFormat<ConfigPStringToString>},
    {kCfgLStr, 11, ConfigParse<ConfigParseLString>, ConfigFormat<ConfigLStringToString>},
    {kCfgCPStr, 8, ConfigParse<ConfigParseCPStr<false>>, ConfigFormat<ConfigCPStrToString<false>>},
    {kCfgCPStrEscaped, 14, ConfigParse<ConfigParseCPStr<true>>, ConfigFormat<ConfigCPStrToString<true>>},
    {kCfgStdStringVector, kNoOldNumber, ConfigParse<ConfigParseStdStringVector>,
     ConfigFormat<ConfigStdStringVectorToString<false>>},
    {kCfgStdStringVectorEscaped, kNoOldNumber, ConfigParse<ConfigParseEscapableStdStringVector>,
     ConfigFormat<ConfigStdStringVectorToString<true>>},
};

}  // namespace

std::span<const ConfigTypeEntry> ConfigTextTypes() { return kTextTypes; }
