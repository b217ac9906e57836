#include "files/manager/FListDir.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/AutoFile.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "files/paths/UnixPath.h"
#include "text/strings/CString.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

namespace {

// The first characters of a name in lower case, packed into numbers that sort as the names do. Comparing
// names is most of the work of sorting a large folder.
class StartOfName {
public:
    static constexpr size_t kLength = 16;

    // `size` bytes can be read from `name`, whatever the length of the name itself.
    StartOfName(const char* name, size_t size)
    {
        std::memcpy(m_words, name, kLength);
        for (size_t i = 0; i < kWords; i++)
            m_words[i] = size >= 4 * (i + 1) ? Lower(m_words[i]) : size > 4 * i ? Lower(m_words[i]) & ~(~0u >> 8 * (size - 4 * i)) : 0;
    }
    [[gnu::always_inline]] int Compare(const StartOfName& other) const
    {
        for (size_t i = 0; i < kWords; i++)
            if (m_words[i] != other.m_words[i])
                return m_words[i] < other.m_words[i] ? -1 : 1;
        return 0;
    }

private:
    static constexpr size_t kWords = kLength / 4;
    static_assert(std::endian::native == std::endian::big);

    static uint32_t Lower(uint32_t characters)
    {
        constexpr uint32_t kEach = 0x01010101;
        const uint32_t low = characters & 0x7F * kEach, isUpper = (low + (0x80 - 'A') * kEach) & ~(low + (0x7F - 'Z') * kEach) & ~characters & 0x80 * kEach;
        return characters | isUpper >> 2;
    }

    uint32_t m_words[kWords];
};

struct Entry {
    StartOfName start;
    const char* name;
    uint8_t size;
    ListedType type{};

    std::string Name() const { return {name, size}; }
};

[[gnu::noinline]] bool IsRestLess(const Entry& a, const Entry& b)
{
    const size_t common = std::min(a.size, b.size), start = std::min(common, StartOfName::kLength);
    const int difference = BlockCaseCmp(a.name + start, b.name + start, uint32_t(common - start));
    return difference ? difference < 0 : a.size < b.size;
}

[[gnu::always_inline]] inline bool operator<(const Entry& a, const Entry& b)
{
    const int difference = a.start.Compare(b.start);
    return difference ? difference < 0 : IsRestLess(a, b);
}

class Names {
public:
    void Add(const char* name, size_t size)
    {
        m_text.append(name, size);
        m_sizes.push_back(uint8_t(size));
    }

    std::vector<Entry> Sorted()
    {
        m_text.append(StartOfName::kLength, '\0');
        std::vector<Entry> entries;
        entries.reserve(m_sizes.size());
        const char* name = m_text.data();
        for (uint8_t size : m_sizes) {
            entries.push_back({{name, size}, name, size});
            name += size;
        }
        std::ranges::sort(entries, std::less());
        return entries;
    }

private:
    std::string m_text;
    std::vector<uint8_t> m_sizes;
};

bool FitsPattern(const char* name, OrNull<ConstPStr> pattern)
{
    return !pattern || FStrFitsPat(pattern + 1, reinterpret_cast<const uint8_t*>(name), pattern[0], int32_t(std::strlen(name)));
}

MgErr ReadNames(const char* folder, OrNull<ConstPStr> pattern, Names* names)
{
    const AutoFolder open(target::opendir(folder));
    if (!open)
        return CheckedFileCall(-1);
    MgErr err = kNoErr;
    for (const char* name; !(err = CheckedFileCall(target::readdir(open, &name))) && name;) {
        if (!FitsPattern(name, pattern))
            continue;
        const size_t size = std::strlen(name);
        if (size > 255) {
            DBG_REPORT(kDWarn, "directory name: [" << name << "] greater than 255 chars");
            err = kIOErr;
            break;
        }
        names->Add(name, size);
    }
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
    ListedType result = {name[0] == '.' ? kListedHidden : kListedNothing, 0};
    target::FileStatus status;
    if (target::stat((std::string(folderText) + "/" + name).c_str(), &status) < 0) {
        result.flags |= kListedUnknown;
    } else if (!status.IsFolder()) {
        result.type = TypeOfFile(folder, name, options);
        result.flags |= kListedFile | (result.type ? kListedHasType : kListedNothing);
    }
    return result;
}

MgErr StoreNames(const std::vector<Entry>& entries, UHandle names)
{
    size_t size = sizeof(int32_t);
    for (const Entry& entry : entries)
        size += 1 + entry.size;
    if (MgErr err = DSSetHandleSize(names, uint32_t(size)))
        return err;
    *reinterpret_cast<int32_t*>(*names) = int32_t(entries.size());
    PStr to = *names + sizeof(int32_t);
    for (const Entry& entry : entries) {
        *to++ = entry.size;
        to = std::copy_n(entry.name, entry.size, to);
    }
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

MgErr FListDir(DiskPath folder, UHandle names, OrNull<ListedType**> types) { return FListDirPat(folder, names, types, 0, nullptr); }

MgErr FListDirOpt(DiskPath folder, UHandle names, OrNull<ListedType**> types, int32_t options)
{
    return FListDirPat(folder, names, types, options, nullptr);
}

static MgErr ReadFolder(ConstPath folder, OrNull<ConstPStr> pattern, bool withTypes, int32_t options, Names* found, std::vector<Entry>* entries)
{
    UnixPath text(folder);
    target::FileStatus status;
    if (MgErr err = text.Stat(&status))
        return err;
    if (!status.IsFolder())
        return kNotFoundErr;
    if (MgErr err = ReadNames(text, pattern, found))
        return err;
    *entries = found->Sorted();
    if (withTypes)
        for (Entry& entry : *entries)
            entry.type = TypeOf(*folder, text, entry.Name(), options);
    return kNoErr;
}

MgErr FListDirPat(DiskPath folder, UHandle names, OrNull<ListedType**> types, int32_t options, OrNull<ConstPStr> pattern)
{
    return CodeOf([&]() -> MgErr {
        Names found;
        std::vector<Entry> entries;
        if (MgErr err = ReadFolder(folder, pattern, types != nullptr, options, &found, &entries))
            return err;
        if (types)
            if (MgErr err = StoreTypes(entries, types))
                return err;
        return StoreNames(entries, names);
    });
}

MgErr ListFolder(DiskPath folder, int32_t options, std::vector<FolderEntry>* out)
{
    return CodeOf([&]() -> MgErr {
        Names found;
        std::vector<Entry> entries;
        if (MgErr err = ReadFolder(folder, nullptr, true, options, &found, &entries))
            return err;
        for (const Entry& entry : entries)
            out->push_back({entry.Name(), entry.type.flags, entry.type.type});
        return kNoErr;
    });
}
