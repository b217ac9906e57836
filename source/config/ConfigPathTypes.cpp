// Types of settings that are paths. The settings contain their display text.
#include "config/ConfigCoreTypes.h"
#include "config/ConfigManager.h"
#include "config/ConfigTypes.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "text/strings/StringUtils.h"
#include <list>

namespace {

// Keeps kMemErr apart from the other errors, because ConfigTypeValueFromString turns it into
// kConfigMemErr. Every other failure becomes kConfigBadTextErr.
MgErr ConfigParsePathPtr(const std::string& text, Path& value)
{
    const MgErr err = FTextToPath(text.data(), int32_t(text.size()), &value);
    return err && err != kMemErr ? kConfigBadTextErr : err;
}
std::string ConfigPathPtrToString(const Path& value) { return PathRef(value).ToString(PathRef::kStringDisplay); }

MgErr ConfigParsePath(const std::string& text, PathRef& value)
{
    // The pointer is a local variable and isn't copied back, so the result has to reach value
    // through the path it points to.
    Path path = &value;
    return ConfigParsePathPtr(text, path);
}
std::string ConfigPathToString(const PathRef& value) { return value.ToString(PathRef::kStringDisplay); }

// The declared length of 1 is nominal; count tells how many paths there are.
struct PathList {
    int32_t count;
    Path paths[1];
};

// Appends one path per item. On an error, the items parsed so far stay in *items, and the caller
// must not use them as a complete list.
MgErr ParsePaths(const std::string& text, PathVec* items)
{
    for (std::string_view rest = text; ConfigSkipToItem(&rest);) {
        const std::string item(rest.substr(0, rest.find(';')));
        // Starts as null so that ConfigParsePathPtr creates the path directly in its place in the
        // list.
        items->paths.push_back(nullptr);
        if (MgErr err = ConfigParsePathPtr(item, items->paths.back()))
            return err;
        // Leaves the ";" at the front for ConfigSkipToItem: after "/c/a" of "/c/a;/c/b", the rest
        // is ";/c/b".
        rest.remove_prefix(item.size());
    }
    return kNoErr;
}

// Parses everything into items first, so a bad path returns before the caller's handle is touched.
MgErr ConfigParsePathList(const std::string& text, PathList*& data)
{
    PathVec items;
    if (MgErr err = ParsePaths(text, &items))
        return err;
    const uint32_t size = uint32_t(items.paths.size() * sizeof(Path));
    // data refers to the pointer inside the handle, so its address is the handle. If resizing
    // moves the block, data refers to the new one.
    PathList** handle = &data;
    if (MgErr err = DSSetHandleSize(handle, sizeof(int32_t) + size))
        return err;
    data->count = int32_t(items.paths.size());
    // Moves only the pointers, not the paths behind them. That is why items must give them up
    // afterwards.
    MoveBlock(items.paths.data(), data->paths, size);
    items.paths.clear();  // the paths now belong to the caller
    return kNoErr;
}

template <class Paths> std::string JoinPaths(const Paths& paths)
{
    std::vector<std::string> items;
    for (const PathRef& path : paths)
        items.push_back(path.ToString(PathRef::kStringDisplay));
    std::string text;
    JoinStdStrings(items, ";", &text);
    return ConfigQuoteText(text);
}

std::string ConfigPathListToString(PathList* const& data)
{
    std::list<PathRef> paths;
    // Null data counts as an empty list.
    for (int32_t i = 0; data && i < data->count; i++)
        paths.emplace_back(data->paths[i]);
    return JoinPaths(paths);
}

MgErr ConfigParsePathRefList(const std::string& text, std::list<PathRef>& value)
{
    std::vector<std::string> items;
    SplitStdString(text, ";", &items, 0);
    // Built separately, so an exception on the way leaves value unchanged. The splice then moves
    // the finished nodes to the end without allocating.
    std::list<PathRef> paths;
    for (const std::string& item : items)
        paths.emplace_back(item, PathRef::kStringDisplay);
    value.splice(value.end(), paths);
    return kNoErr;
}

constexpr ConfigTypeEntry kPathTypes[] = {
    {kCfgPath, 5, ConfigParse<ConfigParsePath>, ConfigFormat<ConfigPathToString>},
    {kCfgPathPtr, 13, ConfigParse<ConfigParsePathPtr>, ConfigFormat<ConfigPathPtrToString>},
    {kCfgPathList, 6, ConfigParse<ConfigParsePathList>, ConfigFormat<ConfigPathListToString>},
    {kCfgPathRefList, kNoOldNumber, ConfigParse<ConfigParsePathRefList>, ConfigFormat<JoinPaths<std::list<PathRef>>>},
};

}  // namespace

std::span<const ConfigTypeEntry> ConfigPathTypes() { return kPathTypes; }

MgErr CfgGetPaths(TokenName name, std::vector<PathRef>* paths)
{
    return CodeOf([&]() -> MgErr {
        std::string text;
        if (const MgErr err = CfgGetDefault(kCfgStdString, name, &text))
            return err;
        // Without this, a blank before ";" would become part of the path. Each pass removes one
        // blank, so "a  ;b" takes two.
        for (size_t blank; (blank = text.find(" ;")) != std::string::npos;)
            text.erase(blank, 1);
        PathVec items;
        if (const MgErr err = ParsePaths(text, &items)) {
            DBG_REPORT(kDWarn, "Config token " << name.Text().c_str() << " is no list of paths.");
            return err;
        }
        // Runs only when the whole text has been parsed, so a bad item adds nothing to *paths.
        for (ConstPath path : items.paths)
            paths->push_back(*path);
        return kNoErr;
    });
}
