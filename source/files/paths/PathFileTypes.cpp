#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathRef.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

static constexpr QuadChar kSharedLibraryType = MakeQuadChar("shlb");

struct ExtensionRecord {
    QuadChar type;
    char extension[8];  // without the dot
};
struct ExtensionList {
    int32_t count;
    ExtensionRecord records[1];
};
static_assert(sizeof(ExtensionRecord) == 12 && offsetof(ExtensionList, records) == 4);

// The general list is searched before the platform's list. Both are written at start-up, before other threads
// use paths.
static ExtensionList** gExtensionLists[2];

void PathRef::SetExtensionLists(OrNull<UHandle> generalGivenAway, OrNull<UHandle> platformGivenAway)
{
    if ((generalGivenAway || platformGivenAway) && (gExtensionLists[0] || gExtensionLists[1]))
        DBG_REPORT(kDWarn, "The extension lists should only be set once");
    DisposeExtensionLists();
    gExtensionLists[0] = reinterpret_cast<ExtensionList**>(generalGivenAway);
    gExtensionLists[1] = reinterpret_cast<ExtensionList**>(platformGivenAway);
}

void PathRef::DisposeExtensionLists()
{
    for (auto& list : gExtensionLists)
        DSDisposeHandle(std::exchange(list, nullptr));
}

// Returns the records of the list: as many as it counts, but no more than its handle holds.
static std::span<const ExtensionRecord> RecordsOf(OrNull<ExtensionList**> list)
{
    const uint32_t size = list ? DSGetHandleSize(list) : 0;
    if (size < offsetof(ExtensionList, records) || (*list)->count <= 0)
        return {};
    const size_t room = (size - offsetof(ExtensionList, records)) / sizeof(ExtensionRecord);
    return {(*list)->records, std::min(size_t((*list)->count), room)};
}

template <class Matches> static const ExtensionRecord* FindRecord(Matches matches)
{
    for (ExtensionList** list : gExtensionLists) {
        for (const ExtensionRecord& record : RecordsOf(list)) {
            if (matches(record))
                return &record;
        }
    }
    return nullptr;
}

static const ExtensionRecord* FindRecordOfType(QuadChar type)
{
    return FindRecord([type](const ExtensionRecord& record) { return record.type == type; });
}

static std::string ExtensionOf(const ExtensionRecord& record)
{
    return {record.extension, strnlen(record.extension, sizeof(record.extension))};
}

std::string PathRef::GetExtension(const std::string& nameOrNone)
{
    const size_t dot = nameOrNone.rfind('.');
    return dot == std::string::npos ? std::string() : nameOrNone.substr(dot + 1);
}

QuadChar PathRef::GetTypeFromExtension(const std::string& nameOrNone)
{
    if (nameOrNone.find('.') == std::string::npos)
        return 0;
    const std::string extension = GetExtension(nameOrNone);
    const ExtensionRecord* record = FindRecord(
        [&](const ExtensionRecord& candidate) { return StdStringEqualNoCase(extension, ExtensionOf(candidate)); });
    if (record)
        return record->type;
    return IsSharedLibraryName(nameOrNone) ? kSharedLibraryType : 0;
}

bool PathRef::HasExtensionOfType(const std::string& nameOrNone, QuadChar type)
{
    const ExtensionRecord* record = FindRecordOfType(type);
    if (!record || nameOrNone.find('.') == std::string::npos)
        return false;
    return StdStringEqualNoCase(GetExtension(nameOrNone), ExtensionOf(*record)) ||
           (type == kSharedLibraryType && IsSharedLibraryName(nameOrNone));
}

void PathRef::AppendExtensionOfType(std::string& textInOut, QuadChar typeOrNone)
{
    if (const ExtensionRecord* record = FindRecordOfType(typeOrNone))
        textInOut += "." + ExtensionOf(*record);
}

bool PathRef::IsSharedLibraryName(const std::string& name)
{
    std::string_view rest = name;
    for (size_t dot; (dot = rest.rfind('.')) != std::string_view::npos; rest = rest.substr(0, dot)) {
        const std::string_view part = rest.substr(dot + 1);
        if (part == "so")
            return true;
        if (part.empty() || !std::ranges::all_of(part, IsDigit))
            return false;
    }
    return false;
}
