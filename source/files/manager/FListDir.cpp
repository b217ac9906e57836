#include "files/manager/FListDir.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "files/paths/UnixPath.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cstring>
#include <vector>

namespace {

struct Entry {
    explicit Entry(const char* name) : name(name), order(name) { StdStringToLower(order); }
    std::string name;
    std::string order;  // the name whatever its case, made once: sorting compares it often
    ListedType type{};
};

bool FitsPattern(const char* name, ConstPStr pattern)
{
    return !pattern || FStrFitsPat(pattern + 1, reinterpret_cast<const uint8_t*>(name), pattern[0], int32_t(std::strlen(name)));
}

MgErr ReadEntries(const char* folder, ConstPStr pattern, std::vector<Entry>* entries)
{
    target::Folder* open = target::opendir(folder);
    if (!open)
        return CheckedFileCall(-1);
    MgErr err = kNoErr;
    while (const char* name = target::readdir(open)) {
        if (!FitsPattern(name, pattern))
            continue;
        if (std::strlen(name) > 255) {
            DBG_REPORT(kDWarn, "directory name: [" << name << "] greater than 255 chars");
            err = kIOErr;
            break;
        }
        entries->emplace_back(name);
    }
    target::closedir(open);
    return err;
}

QuadChar TypeOfFile(const PathRef& folder, const std::string& name, int32_t options)
{
    QuadChar type = 0;
    PathRef file = folder;
    if ((options & kListTypesOfResourceFiles) && !file.TryAppend(name) && !RGetFileTypeAndCreator(&file, &type, nullptr))
        return type;
    return PathRef::GetTypeFromExtension(name);
}

ListedType TypeOf(const PathRef& folder, const char* folderText, const std::string& name, int32_t options)
{
    ListedType result = {name[0] == '.' ? kListedHidden : 0, 0};
    target::FileStatus status;
    if (target::stat((std::string(folderText) + "/" + name).c_str(), &status) < 0) {
        result.flags |= kListedUnknown;
    } else if (!status.IsFolder()) {
        result.type = TypeOfFile(folder, name, options);
        result.flags |= kListedFile | (result.type ? kListedHasType : 0);
    }
    return result;
}

MgErr StoreNames(const std::vector<Entry>& entries, UHandle names)
{
    size_t size = sizeof(int32_t);
    for (const Entry& entry : entries)
        size += 1 + entry.name.size();
    if (MgErr err = DSSetHandleSize(names, uint32_t(size)))
        return err;
    *reinterpret_cast<int32_t*>(*names) = int32_t(entries.size());
    PStr to = *names + sizeof(int32_t);
    for (const Entry& entry : entries)
        to = StdStringToPStr(entry.name, to) + 1 + entry.name.size();
    return kNoErr;
}

MgErr StoreTypes(const std::vector<Entry>& entries, ListedType** types)
{
    if (MgErr err = DSSetHandleSize(types, uint32_t(entries.size() * sizeof(ListedType))))
        return err;
    std::ranges::transform(entries, *types, &Entry::type);
    return kNoErr;
}

}  // namespace

MgErr FListDir(ConstPath folder, UHandle names, ListedType** types) { return FListDirPat(folder, names, types, 0, nullptr); }

MgErr FListDirOpt(ConstPath folder, UHandle names, ListedType** types, int32_t options)
{
    return FListDirPat(folder, names, types, options, nullptr);
}

MgErr FListDirPat(ConstPath folder, UHandle names, ListedType** types, int32_t options, ConstPStr pattern)
try {
    UnixPath text(folder);
    target::FileStatus status;
    if (MgErr err = text.Stat(&status))
        return err;
    if (!status.IsFolder())
        return kNotFoundErr;
    std::vector<Entry> entries;
    if (MgErr err = ReadEntries(text, pattern, &entries))
        return err;
    std::ranges::sort(entries, {}, &Entry::order);
    if (types) {
        for (Entry& entry : entries)
            entry.type = TypeOf(*folder, text, entry.name, options);
        if (MgErr err = StoreTypes(entries, types))
            return err;
    }
    return StoreNames(entries, names);
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}
