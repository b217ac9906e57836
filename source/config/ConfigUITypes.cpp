/*
 * Converts colours, rectangles and fonts between settings and text, and registers these types
 * while its service runs. Parsers store the value only after the text has passed their checks.
 * Colours are checked by ConfigCheckColor, which other code can call too. Fonts are created and
 * described through the function pointers in gFontImports.
 */
#include "config/ConfigUITypes.h"
#include "config/ConfigTypeRegistry.h"
#include "config/ConfigTypes.h"
#include "core/Rect.h"
#include "text/numbers/KCode.h"
#include "text/strings/StringUtils.h"
#include "text/numbers/TextToNum.h"
#include <algorithm>
#include <cstdio>

FontImports gFontImports;

constexpr uint32_t kSystemColors = 0x01000000, kTransparent = kSystemColors, kBehindLastColor = kSystemColors + 62;

uint32_t ConfigCheckColor(uint32_t color, OrNull<Bool32*> valid)
{
    // Of the system colours, number 0 and numbers 3 to 61 are valid. So 0x01000003 is accepted,
    // while 0x01000001 gives 0.
    const bool isSystemColor = color == kTransparent || (color >= kSystemColors + 3 && color < kBehindLastColor);
    const bool isValid = color < kSystemColors || isSystemColor;
    if (valid)
        *valid = isValid;
    return isValid || color == kBehindLastColor ? color : 0;
}

namespace {

// Reads a number at the start of the text and ignores the rest. Returns false if there is no number.
bool ReadInteger(const std::string& text, decltype(DecStrToNum)* read, int32_t* value)
{
    auto* const begin = reinterpret_cast<const uint8_t*>(text.data());
    // The reader moves end past what it has read; if end hasn't moved, there was no number.
    const uint8_t* end = begin;
    *value = read(&end, int32_t(text.size()), iL);
    return end != begin;
}

MgErr ConfigParseColor(const std::string& text, uint32_t& value)
{
    // Starts as transparent because a match with the word skips ReadInteger. The word is compared
    // without regard to case.
    int32_t color = kTransparent, isValid;
    if (!StrNCaseEqual(text.c_str(), "transparent", 11) && !ReadInteger(text, HexStrToNum, &color))
        return kConfigBadTextErr;
    ConfigCheckColor(uint32_t(color), &isValid);
    // The text was a number but no valid colour, hence a different error than for unreadable text.
    if (!isValid)
        return kArgErr;
    value = uint32_t(color);
    return kNoErr;
}

std::string ConfigColorToString(const uint32_t& value)
{
    // Has room for the 11 letters and the final zero; the 8 digits are shorter.
    char text[12] = "transparent";
    if (value != kTransparent)
        std::snprintf(text, sizeof text, "%08x", unsigned(value));
    return text;
}

MgErr ConfigParseRect(const std::string& text, Rect& value)
{
    std::vector<std::string> pieces;
    SplitStdString(text, ",", &pieces, 0);
    int32_t edges[4];
    // The size is compared first, so a missing piece is never read. Pieces after the fourth are
    // ignored. The order is top, left, bottom, right.
    for (size_t i = 0; i < 4; i++)
        if (i == pieces.size() || !ReadInteger(pieces[i], DecStrToNum, &edges[i]))
            return kConfigBadTextErr;
    value = {int16_t(edges[0]), int16_t(edges[1]), int16_t(edges[2]), int16_t(edges[3])};
    return kNoErr;
}

std::string ConfigRectToString(const Rect& value)
{
    std::string text;
    StdPrintf(&text, "%d,%d,%d,%d", value.top, value.left, value.bottom, value.right);
    return text;
}

// -- Fonts: "Courier" 12 BI

constexpr struct { char letter; uint16_t style; } kStyles[] = {{'I', 2}, {'S', 1}, {'U', 4}, {'O', 8}};
// Not in kStyles, because bold is stored as a weight and not as a style bit.
constexpr char kBoldLetter = 'B';
constexpr int16_t kBoldWeight = 1000;

// Letters add up: "IU" gives style 2 | 4 = 6. Blanks and unknown letters change nothing.
void AddFontLetter(char letter, FontStyle* font)
{
    if (letter == kBoldLetter)
        font->weight = kBoldWeight;
    for (const auto& entry : kStyles)
        if (letter == entry.letter)
            font->style |= entry.style;
}

MgErr ConfigParseFont(const std::string& text, uint32_t& value)
{
    // Without a quote, find returns npos and adding 1 wraps to 0, which the next line tests. In
    // "Courier" 12 BI, begin is 1 and end is 8, the size lies from 10 to 12, and the letters
    // follow.
    const size_t begin = text.find('"') + 1, end = text.find('"', begin);
    if (begin == 0 || end == text.npos || end == begin || end - begin > 255)
        return kConfigBadTextErr;
    FontStyle font{};
    StdStringToPStr(text.substr(begin, end - begin), font.name);

    // std::min turns npos into the end of the text, so the pointer and the substr below stay in
    // range when the size or the letters are missing.
    const size_t sizeBegin = std::min(text.find_first_not_of(' ', end + 1), text.size());
    const size_t sizeEnd = std::min(text.find(' ', sizeBegin), text.size());
    if (!TextToNum(text.data() + sizeBegin, int32_t(sizeEnd - sizeBegin), uW, &font.size, kDecimalKCode))
        return kConfigBadTextErr;
    for (char c : text.substr(sizeEnd))
        AddFontLetter(char(ToUpper(uint8_t(c))), &font);
    value = gFontImports.newFont ? gFontImports.newFont(font) : 0;
    return kNoErr;
}

std::string ConfigFontToString(const uint32_t& value)
{
    // Zeroed, so without getFontInfo the name is empty and the size is 0.
    FontStyle font{};
    if (gFontImports.getFontInfo)
        gFontImports.getFontInfo(value, &font);
    // Any weight above 0 is written as B and is read back as 1000.
    std::string letters(font.weight > 0 ? 1 : 0, kBoldLetter);
    for (const auto& entry : kStyles)
        if (font.style & entry.style)
            letters += entry.letter;
    std::string text;
    // Here %p prints the Pascal string in font.name, not an address.
    StdPrintf(&text, "\"%p\" %d%s%s", font.name, font.size, letters.empty() ? "" : " ", letters.c_str());
    return text;
}

constexpr ConfigTypeEntry kUITypes[] = {
    {kCfgColor, 0, ConfigParse<ConfigParseColor>, ConfigFormat<ConfigColorToString>},
    {kCfgRect, 1, ConfigParse<ConfigParseRect>, ConfigFormat<ConfigRectToString>},
    {kCfgFont, 7, ConfigParse<ConfigParseFont>, ConfigFormat<ConfigFontToString>},
};

class ConfigUITypes_Service : public BasicService {
public:
    ConfigUITypes_Service() : BasicService("ConfigUITypes", {}) {}

    MgErr Init() override
    {
        // Failures to register are ignored, and the service names no dependencies. If it started
        // before the configuration manager, Init would still succeed but the types would be
        // missing.
        RegisterConfigTypes(kUITypes);
        return kNoErr;
    }
    MgErr Uninit() override
    {
        UnregisterConfigTypes(kUITypes);
        return kNoErr;
    }
};

}  // namespace

BasicService* ConfigUITypesService()
{
    static ConfigUITypes_Service service;
    return &service;
}
