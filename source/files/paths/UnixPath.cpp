#include "files/paths/UnixPath.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/PathItem.h"
#include <cctype>
#include <cstring>

static MgErr RefuseLength()
{
    DBG_REPORT(kDWarn, "path name exceeds maximum length of " << kMaxUnixPath << " characters");
    return kArgErr;
}

static std::string_view TextOf(const PathItemElement& item) { return item.Name().empty() ? std::string_view("..") : item.Name(); }

// Writes the name in front of `*start`, as far as there is room after `first`.
static MgErr PutName(std::string_view name, const char* first, char** start)
{
    if (name.size() + 1 >= size_t(*start - first))
        return RefuseLength();
    for (size_t i = name.size(); i-- > 0;) {
        if (!name[i] || name[i] == '/')
            return kArgErr;
        *--*start = name[i];
    }
    *--*start = '/';
    return kNoErr;
}

// Converts the drive's letter to lower case: the text may come from another system.
static void LowerDriveLetter(char* text)
{
    if (text[0] == '/' && std::isupper(static_cast<unsigned char>(text[1])) && (text[2] == '/' || !text[2]))
        text[1] = char(std::tolower(static_cast<unsigned char>(text[1])));
}

MgErr FPathToUnixCStr(OrNull<ConstPath> absolutePath, char text[kMaxUnixPath])
{
    text[0] = 0;
    if (!FIsAbsPath(absolutePath))
        return kArgErr;
    // Written from the last name up to the root, without recursion: a path may have any number of names.
    char* const end = text + kMaxUnixPath - 1;
    char* start = end;
    *end = 0;
    for (const PathItemElement* item = absolutePath->Item(); PathItemDepth(item) > 0; item = item->Parent())
        if (const MgErr err = PutName(TextOf(*item), text, &start))
            return err;
    if (start == end)
        *--start = '/';
    std::memmove(text, start, size_t(end + 1 - start));
    LowerDriveLetter(text);
    return kNoErr;
}

PathRef LongestUnixPart(const PathRef& path)
{
    PathItemElement* last = path.Item();
    size_t length = 0;  // of the path from a given item to the last one
    for (const PathItemElement* item = last; PathItemDepth(item) > 0; item = item->Parent())
        for (length += 1 + TextOf(*item).size(); length >= kMaxUnixPath - 1; last = last->Parent())
            length -= 1 + TextOf(*last).size();
    PathRef part;
    part.SetItem(last);
    return part;
}

MgErr CheckedFileCall(int32_t result) { return result < 0 ? ErrnoToMgErr(-1) : kNoErr; }

MgErr UnixPath::Stat(target::FileStatus* status) const { return m_error ? m_error : CheckedFileCall(target::stat(m_text, status)); }
