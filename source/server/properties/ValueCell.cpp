#include "server/properties/ValueCell.h"
#include "context/IPaths.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/texts/TDPath.h"

std::string_view TextOf(OrNull<LStrHandle> text) { return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}; }

std::vector<std::string> ValueCell::Texts() const
{
    std::vector<std::string> texts;
    const LStrArrayHandle array = As<LStrArrayHandle>();
    for (int32_t i = 0; array && i < (*array)->count; i++)
        texts.emplace_back(TextOf((*array)->elements[i]));
    return texts;
}

std::vector<PathRef> ValueCell::Paths() const
{
    std::vector<PathRef> paths;
    const PathArrayHandle array = As<PathArrayHandle>();
    for (int32_t i = 0; array && i < (*array)->count; i++)
        paths.emplace_back(ConstPath((*array)->paths[i]));
    return paths;
}

void ValueCell::PutText(std::string_view text) const { OrThrow(LStrFromPtr(&As<LStrHandle>(), int32_t(text.size()), text.data())); }

void ValueCell::PutPath(OrNull<ConstPath> path) const
{
    Path& place = As<Path>();
    if (!place)
        place = OrThrow(FNotAPath(nullptr));
    if (path)
        OrThrow(FPathCpy(place, path));
    else
        FNotAPath(place);
}

void ValueCell::PutTexts(const std::vector<std::string>& texts) const
{
    LStrArrayHandle& array = As<LStrArrayHandle>();
    OrThrow(LStrArrayResize(&array, int32_t(texts.size())));
    for (size_t i = 0; i < texts.size(); i++)
        ValueCell(&(*array)->elements[i]).PutText(texts[i]);
}

void ValueCell::PutTexts(OrNull<CPStrHandle> texts) const { PutTexts(CPStrTexts(texts)); }

void ValueCell::PutPaths(const std::vector<PathRef>& paths) const
{
    PathArrayHandle& array = As<PathArrayHandle>();
    OrThrow(Set1DArraySizeFromTDR(GetPathTD(), reinterpret_cast<UHandle*>(&array), uint32_t(paths.size())));
    for (size_t i = 0; i < paths.size(); i++)
        ValueCell(&(*array)->paths[i]).PutPath(&paths[i]);
}

void ValueCell::PutNumbers(const TDR& element, const std::vector<uint32_t>& numbers) const
{
    UHandle& array = As<UHandle>();
    OrThrow(Set1DArraySizeFromTDR(element, &array, uint32_t(numbers.size())));
    if (!numbers.empty())
        std::copy(numbers.begin(), numbers.end(), reinterpret_cast<uint32_t*>(*array) + 1);
}

void ValueCell::PutWords(const std::vector<int16_t>& words) const
{
    UHandle& array = As<UHandle>();
    OrThrow(Set1DArraySizeFromTDR(GetiW(), &array, uint32_t(words.size())));
    if (!words.empty())
        std::copy(words.begin(), words.end(), reinterpret_cast<int16_t*>(*array + sizeof(int32_t)));
}

void ValueCell::PutVariant(const TDR& type, OrNull<const void*> data) const
{
    JqVariant*& variant = As<JqVariant*>();
    if (!variant)
        variant = new JqVariant;
    OrThrow(variant->SetContents(data, type));
}
