// The path value of the whole engine. A path is one counted pointer to an interned chain of names, so
// copies are cheap and exact equality is a comparison of two pointers.
// One thread at a time uses a PathRef; any number of threads may hold PathRefs of the same path.
#pragma once
#include "core/threads/ThMutex.h"
#include "core/Types.h"
#include <memory>
#include <source_location>
#include <string>
#include <string_view>
#include <utility>

// Which element of a path: from 0, or from the end with -1 for the last.
using PathIndex = int32_t;

enum PathCacheScope : int32_t;

class DebugStream;
class Endianizer;
class InputBuf;
class PathItemElement;
class PathRef;

// What C functions, type descriptors and compiled code hold: made by the functions that give one,
// released with FDestroyPath.
using Path = PathRef*;
using ConstPath = const PathRef*;

// How names are compared. Every number but 1 ignores the case of ASCII letters.
enum PathCaseMode : int32_t {
    kIgnoreCase = 0,
    kExactCase = 1,
    kIgnoreCaseOrderKinds = 3,  // PathRef::Compare also orders paths of different kinds
};

class PathRef {
public:
    enum PathType : uint32_t { kAbsolute, kRelative, kUNC, kNotAPath, kNull };

    // The name of a text form, compared by content.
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

    static MgErr Init();    // starts the path layer; later calls repeat the first result
    static MgErr Uninit();  // no other thread may use paths any more
    static const PathRef& GetNotAPath();  // only between Init and Uninit
    static void SetNotAPathText(const std::string& text);
    static const std::string& GetNotAPathText();  // stands for paths that have no text form
    static void SetDebugMode(const char* debugOrNodebug);  // "debug" or "nodebug"

    // None of these throws. Without an item a path is not a path.
    PathRef() = default;
    PathRef(const PathRef& other);
    PathRef(PathRef&& other) noexcept : m_pathElement(std::exchange(other.m_pathElement, nullptr)), m_text(std::move(other.m_text)) {}
    explicit PathRef(PathType kind);   // the empty path of that kind
    explicit PathRef(OrNull<ConstPath> path);  // null: not a path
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

    // These throw JQExcept: 53 for an unknown form; what the reading of a flattened path can give.
    PathRef(const std::string& textOrNone, StringType format);
    PathRef(InputBuf* input, const Endianizer* endianizer);
    // The longest common leading part; not a path when the two lie under different roots.
    PathRef(const PathRef& a, const PathRef& b, PathCaseMode caseMode);

    MgErr CopyToPath(Path* out) const;  // makes the Path when *out is null; kArgErr: null out
    static MgErr DisposePath(Path* path);
    MgErr RegisterNamedPath(const char* name) const;  // 1: the name is taken, and stays as it was

    // The second takes over the caller's reference on the item. The lock is ElementMutex.
    void SetItem(OrNull<PathItemElement*> item, LockUse lock = kTakesLock);
    void AdoptItem(OrNull<PathItemElement*> item, LockUse lock = kTakesLock);
    PathItemElement* Item() const { return m_pathElement; }

    int32_t Depth() const;  // the number of elements
    // Index 0 is the first element below the root, -1 the last. ".." is the empty name.
    const std::string& ItemAt(PathIndex index) const;  // throws 74 when there is none
    const std::string& Name() const;                 // of the last element, else empty
    MgErr GetElementName(PathIndex index, std::string* out) const;

    bool IsOfType(PathType kind) const;
    bool IsValid() const;               // absolute or relative
    bool IsSane(bool quick) const;      // reports what is wrong

    bool IsEqual(const PathRef& other, PathCaseMode caseMode) const;
    bool IsWithin(const PathRef& other, PathCaseMode caseMode) const;
    // 0: equal. Otherwise its magnitude less one is the number of common leading elements, negative
    // when a comes first. Paths of different kinds give -1 both ways unless the mode orders kinds.
    static int32_t Compare(const PathRef& a, const PathRef& b, PathCaseMode caseMode);
    static int32_t CompareStrings(const std::string& a, const std::string& b, PathCaseMode caseMode);
    static bool StringsEqual(const std::string& a, const std::string& b, PathCaseMode caseMode);

    // Each throws JQExcept on failure and leaves this path without an item.
    void Append(std::string_view nameOrUpDir);  // "." changes nothing, ".." or "" takes the last name away
    void AppendCStr(const char* nameOrUpDir);
    void Append(const PathRef& relativePath);
    void replace(PathIndex index, std::string_view nameOrUpDir);  // the empty name is the way up, ".." isn't

    // Append without an exception: a failure leaves the path as it was. The lock as in SetItem.
    [[nodiscard]] MgErr TryAppend(std::string_view nameOrUpDir, LockUse lock = kTakesLock);

    PathRef Parent() const;  // not a path for a root
    PathRef GetRelativePathFromThisToThat(const PathRef& that, PathCaseMode caseMode) const;  // that: of the same kind; else JQExcept

    // The reference stays valid until the next ToString of this PathRef. Throws JQExcept.
    const std::string& ToString(StringType format) const;
    MgErr ToStringCore(std::string* out, StringType format) const;

    // These ask the file system.
    bool Exists() const;
    bool IsDirectory() const;
    bool IsFile() const;
    PathRef Volume() const;                // throws JQExcept
    // sizeKind: 1, for what a program reads of the file. There is no other kind.
    int64_t Size(int32_t sizeKind) const;  // 1, the logical size of a file, is the only kind; throws JQExcept
    bool IsSpecialFile() const;            // neither a regular file nor missing

    // Facts that are kept with the path's item (PathCache.h).
    class CachedItem;
    CachedItem* FindCache(const char* key, const char* className, PathCacheScope scope, OrNull<PathItemElement**> holder) const;
    MgErr SetCache(const char* key, OrNull<CachedItem*> entryGivenAway) const;
    int32_t PurgeCache() const;  // drops what the file system may have changed; gives the bytes freed
    // The typed look-ups: a missing, expired or foreign entry reads as false, or not a path. found may be
    // null; holder, if given, receives the path that carries the entry. The scope is a PathCacheScope.
    static bool GetCachedBool(const PathRef& path, const char* key, OrNull<bool*> found, PathCacheScope scope,
                              OrNull<PathRef*> holder = nullptr);
    static PathRef GetCachedPath(const PathRef& path, const char* key, OrNull<bool*> found, PathCacheScope scope,
                                 OrNull<PathRef*> holder = nullptr);
    static ThMutex* ElementMutex();

    // File types by a name's extension; 0 is no type.
    static void SetExtensionLists(OrNull<UHandle> generalGivenAway, OrNull<UHandle> platformGivenAway);  // takes both handles over
    static QuadChar GetTypeFromExtension(const std::string& nameOrNone);
    static bool HasExtensionOfType(const std::string& nameOrNone, QuadChar type);
    static std::string GetExtension(const std::string& nameOrNone);  // without the dot
    static void AppendExtensionOfType(std::string& textInOut, QuadChar typeOrNone);
    static bool IsSharedLibraryName(const std::string& name);  // libx.so, libx.so.1.2

private:
    static void DisposeExtensionLists();
    [[noreturn]] void Fail(MgErr err, OrNull<const char*> detail,
                           std::source_location where = std::source_location::current());
    MgErr StepDown(std::string_view nameOrUpDir, LockUse lock = kTakesLock);  // to the child of exactly that name

    PathItemElement* m_pathElement = nullptr;
    mutable std::unique_ptr<std::string> m_text;  // made by the first ToString, never copied

    static bool m_debugModeEnabled;  // every change of the item then refreshes the text
};
// Compiled code keeps paths in its data spaces and counts their size.
static_assert(sizeof(void*) != 4 || sizeof(PathRef) == 8);

// "<path too long>" for a text of more than 252 bytes.
DebugStream& operator<<(DebugStream& stream, const PathRef& path);
