// A path, as the whole engine uses it: one counted pointer to an interned chain of names. So copies are cheap, and
// an exact comparison of two paths only compares two pointers.
#pragma once
#include "core/threads/ThMutex.h"
#include "core/Types.h"
#include <memory>
#include <source_location>
#include <string>
#include <string_view>
#include <utility>

enum PathCacheScope : int32_t;

class DebugStream;
class Endianizer;
class InputBuf;
class PathItemElement;
class PathRef;

// A path as C functions, type descriptors and compiled code hold it. Release it with FDestroyPath.
using Path = PathRef*;
using ConstPath = const PathRef*;

// How names are compared. All modes but kExactCase ignore the case of ASCII letters.
enum PathCaseMode : int32_t {
    kIgnoreCase = 0,
    kExactCase = 1,
    kIgnoreCaseOrderKinds = 3,  // PathRef::Compare also orders paths of different kinds
};

class PathRef {
public:
    enum PathType : uint32_t { kAbsolute, kRelative, kUNC, kNotAPath, kNull };

    // Name of a text format. Formats are compared by their characters, not by pointer.
    using StringType = const char*;
    static constexpr char kStringDisplay[] = "pathref_display";
    static constexpr char kStringCommandLine[] = "pathref_commandline";
    static constexpr char kStringUnix[] = "pathref_unix";
    static constexpr char kStringDOS[] = "pathref_dos";
    static constexpr char kStringPlatformIndependent[] = "pathref_platformindependent";
    static constexpr char kStringPlatformAgnostic[] = "pathref_platformagnostic";

    // Names for RegisterNamedPath.
    static constexpr char kApplicationPath[] = "os_app";
    static constexpr char kTempDir[] = "os_temp";

    static MgErr Init();    // starts the path layer; later calls return the result of the first
    static MgErr Uninit();  // call when no other thread uses paths any more
    static const PathRef& GetNotAPath();  // call only between Init and Uninit
    static void SetNotAPathText(const std::string& text);
    static const std::string& GetNotAPathText();  // text shown for paths that have no text form
    static void SetDebugMode(const char* debugOrNodebug);  // debugOrNodebug: "debug" or "nodebug"

    // These functions never throw. A PathRef without an item is "not a path".
    PathRef() = default;
    PathRef(const PathRef& other);
    PathRef(PathRef&& other) noexcept : m_pathElement(std::exchange(other.m_pathElement, nullptr)), m_text(std::move(other.m_text)) {}
    explicit PathRef(PathType kind);   // makes the empty path of that kind
    explicit PathRef(OrNull<ConstPath> path);  // null makes "not a path"
    PathRef& operator=(const PathRef& other);
    PathRef& operator=(PathRef&& other) noexcept
    {
        if (m_pathElement || m_debugModeEnabled)
            AdoptItem(std::exchange(other.m_pathElement, nullptr));
        else
            m_pathElement = std::exchange(other.m_pathElement, nullptr);
        return *this;
    }
    void AssignFromPath(OrNull<ConstPath> path);
    ~PathRef();

    // These constructors throw JQExcept: 53 for an unknown text format, or the errors of reading a flattened path.
    PathRef(const std::string& textOrNone, StringType format);
    PathRef(InputBuf* input, const Endianizer* endianizer);
    // Makes the longest part that both paths begin with, or "not a path" if their roots differ.
    PathRef(const PathRef& a, const PathRef& b, PathCaseMode caseMode);

    MgErr CopyToPath(Path* out) const;  // makes the Path if *out is null; returns kArgErr if `out` is null
    static MgErr DisposePath(Path* path);
    MgErr RegisterNamedPath(const char* name) const;  // returns 1 and changes nothing if the name is taken

    // Replace the path's item. AdoptItem takes over the caller's reference. The lock is ElementMutex.
    void SetItem(OrNull<PathItemElement*> item, LockUse lock = kTakesLock);
    void AdoptItem(OrNull<PathItemElement*> item, LockUse lock = kTakesLock);
    PathItemElement* Item() const { return m_pathElement; }

    int32_t Depth() const;  // number of elements
    // Names by index: 0 is the first element below the root, -1 the last. An empty name stands for "..".
    const std::string& ItemAt(int32_t index) const;  // throws 74 if there is no such element
    const std::string& Name() const;                 // name of the last element, or empty
    MgErr GetElementName(int32_t index, std::string* out) const;

    bool IsOfType(PathType kind) const;
    bool IsValid() const;               // true if absolute or relative
    bool IsSane(bool quick) const;      // reports each fault that it finds

    bool IsEqual(const PathRef& other, PathCaseMode caseMode) const;
    bool IsWithin(const PathRef& other, PathCaseMode caseMode) const;
    // Returns 0 for equal paths. Otherwise the absolute value is 1 + the number of elements that both begin with,
    // and the sign is negative if a comes first. Paths of different kinds always give -1, unless the mode orders
    // kinds.
    static int32_t Compare(const PathRef& a, const PathRef& b, PathCaseMode caseMode);
    static int32_t CompareStrings(const std::string& a, const std::string& b, PathCaseMode caseMode);
    static bool StringsEqual(const std::string& a, const std::string& b, PathCaseMode caseMode);

    // These functions throw JQExcept on failure; this path then has no item.
    void Append(std::string_view nameOrUpDir);  // "." changes nothing; ".." or "" removes the last name
    void AppendCStr(const char* nameOrUpDir);
    void Append(const PathRef& relativePath);
    // The index counts as in ItemAt.
    void replace(int32_t index, std::string_view nameOrUpDir);  // an empty name means "one folder up"; ".." is an ordinary name here

    // Like Append, but returns the error and leaves the path unchanged on failure. The lock is ElementMutex.
    [[nodiscard]] MgErr TryAppend(std::string_view nameOrUpDir, LockUse lock = kTakesLock);

    PathRef Parent() const;  // "not a path" for a root
    // Throws JQExcept if `that` is of another kind.
    PathRef GetRelativePathFromThisToThat(const PathRef& that, PathCaseMode caseMode) const;

    // The returned reference is valid until the next call of ToString for this PathRef. Throws JQExcept.
    const std::string& ToString(StringType format) const;
    MgErr ToStringCore(std::string* out, StringType format) const;

    // These functions ask the file system.
    bool Exists() const;
    bool IsDirectory() const;
    bool IsFile() const;
    PathRef Volume() const;                // throws JQExcept
    // sizeKind must be 1, the logical size of a file. Throws JQExcept.
    int64_t Size(int32_t sizeKind) const;
    bool IsSpecialFile() const;            // true if it exists and isn't a regular file

    // Facts stored with the path's item (see PathCache.h).
    class CachedItem;
    CachedItem* FindCache(const char* key, const char* className, PathCacheScope scope, OrNull<PathItemElement**> holder) const;
    MgErr SetCache(const char* key, OrNull<CachedItem*> entryGivenAway) const;
    int32_t PurgeCache() const;  // deletes facts that a change in the file system can make wrong; returns the bytes freed
    // Read a stored fact. A missing or expired entry, or one of another type, reads as false, or as "not a path".
    // *found tells whether there was one; *holder receives the path that has the entry.
    static bool GetCachedBool(const PathRef& path, const char* key, OrNull<bool*> found, PathCacheScope scope,
                              OrNull<PathRef*> holder = nullptr);
    static PathRef GetCachedPath(const PathRef& path, const char* key, OrNull<bool*> found, PathCacheScope scope,
                                 OrNull<PathRef*> holder = nullptr);
    static ThMutex* ElementMutex();

    // File types by a name's extension. 0 means no type.
    static void SetExtensionLists(OrNull<UHandle> generalGivenAway, OrNull<UHandle> platformGivenAway);  // takes over both handles
    static QuadChar GetTypeFromExtension(const std::string& nameOrNone);
    static bool HasExtensionOfType(const std::string& nameOrNone, QuadChar type);
    static std::string GetExtension(const std::string& nameOrNone);  // without the dot
    static void AppendExtensionOfType(std::string& textInOut, QuadChar typeOrNone);
    static bool IsSharedLibraryName(const std::string& name);  // such as libx.so or libx.so.1.2

private:
    static void DisposeExtensionLists();
    [[noreturn]] void Fail(MgErr err, OrNull<const char*> detail,
                           std::source_location where = std::source_location::current());
    MgErr StepDown(std::string_view nameOrUpDir, LockUse lock = kTakesLock);  // moves to the child with exactly that name

    PathItemElement* m_pathElement = nullptr;
    mutable std::unique_ptr<std::string> m_text;  // made by the first ToString, and never copied

    static bool m_debugModeEnabled;  // if true, each change of the item also updates m_text
};
// PathRefs lie in the data spaces of compiled code, so their size is fixed.
static_assert(sizeof(void*) != 4 || sizeof(PathRef) == 8);

// Writes "<path too long>" instead of a text of more than 252 bytes.
DebugStream& operator<<(DebugStream& stream, const PathRef& path);
