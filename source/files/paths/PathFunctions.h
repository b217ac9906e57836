// Paths for code that passes plain pointers and wants error codes: these functions never throw.
// An output Path* may hold null: the function then makes the Path, which belongs to the caller.
// A function that fails leaves its output unchanged. It returns kArgErr for null arguments, and kMemErr if memory
// runs out.
#pragma once
#include "core/ServiceRegistry.h"
#include "files/paths/PathFlatten.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <vector>

enum PathCode : int32_t;
using SettablePathCode = PathCode;  // any but kNotAPathCode

// Starts and stops the path layer, and registers it with the text layer, which can write paths but doesn't know
// their type.
class PathManager_Service : public BasicService {
public:
    static PathManager_Service* Instance();
    MgErr Init() override;
    MgErr Uninit() override;

private:
    PathManager_Service();
};

extern int32_t gPathsAreMultibyte;  // 0: every path character is one byte

// Types of paths as these functions number them. PathRef::PathType has other numbers.
enum PathCode : int32_t { kAbsPathCode = 0, kRelPathCode = 1, kNotAPathCode = 2, kUNCPathCode = 3 };

extern "C" {  // external code calls these by name

// -- Making and releasing. With a null p they make a new Path; they return null on failure.
Path FEmptyPath(OrNull<Path> p);  // makes the empty absolute path
Path FNotAPath(OrNull<Path> p);
OUTSIDE_API Path FMakePath(OrNull<Path> p, PathCode type, ...);  // takes names as Pascal strings; a null pointer ends them
[[nodiscard]] MgErr FPathCpy(Path destination, ConstPath source);
OUTSIDE_API [[nodiscard]] MgErr FPathToPath(Path* pathInOut);  // replaces *pathInOut by a copy; the old Path still belongs to its owner
void FDestroyPath(Path* p);                // *p may be null, and is null afterwards
OUTSIDE_API MgErr FDisposePath(OrNull<Path> p);                // for external code only: reports each use

// -- Questions about a path. Null counts as "not a path".
int32_t FIsAPath(OrNull<ConstPath> p);
int32_t FIsAPathOrNotAPath(OrNull<ConstPath> p);  // returns 1 for an absolute or relative path, and for "not a path"
int32_t FIsAPathOfType(OrNull<ConstPath> p, PathCode type);
int32_t FIsAbsPath(OrNull<ConstPath> p);
int32_t FIsEmptyPath(OrNull<ConstPath> p);
int32_t FDepth(OrNull<ConstPath> p);  // returns -1 unless the path is absolute or relative
MgErr FGetPathType(ConstPath p, PathCode* type);
PathCode PathTypeCode(OrNull<ConstPath> p);
// Changes the root and keeps the elements. On failure the path is unchanged.
[[nodiscard]] MgErr FSetPathType(Path p, SettablePathCode type);

// -- Names. A Pascal buffer needs 256 bytes; on failure it is set to the empty string.
MgErr FNamePtr(ConstPath p, PStr name);
OUTSIDE_API PStr FNameToPStr(ConstPath p, PStr name);  // returns null on failure
OUTSIDE_API [[nodiscard]] MgErr FName(ConstPath p, UHandle name);
// Names by index: 0 is the first element, -1 the last.
MgErr FGetPathComponent(ConstPath p, int32_t index, PStr name);
OUTSIDE_API PStr FPathComponentToPStr(ConstPath p, int32_t index, PStr name);
// An empty name means "one folder up"; ".." is an ordinary name here.
OUTSIDE_API [[nodiscard]] MgErr FSetPathComponent(Path p, ConstPStr nameOrUpDir, int32_t index);
OUTSIDE_API [[nodiscard]] MgErr FVolName(ConstPath p, Path out);  // p must be absolute and exist
[[nodiscard]] MgErr FDirName(ConstPath p, Path out);  // p must have at least one name; `out` may be p itself
// Copies the extension with its dot. extension needs as much room as name.
OUTSIDE_API void FGetFileExtension(const char* name, char* extension);

// -- Comparing
int32_t FPathEqual(OrNull<ConstPath> a, OrNull<ConstPath> b);  // ignores case
// Returns 0 if the paths are equal, ignoring case. Other results don't order the paths.
int32_t FPathCmp(OrNull<ConstPath> a, OrNull<ConstPath> b);
// Three-way comparisons for sorting. FPathCmpLexical ignores case and puts null last; PathCompareOrdered minds
// case and puts null first.
int32_t FPathCmpLexical(OrNull<ConstPath> a, OrNull<ConstPath> b);
int32_t PathCompareOrdered(OrNull<ConstPath> a, OrNull<ConstPath> b);
// Returns 0 if all names match, else 1 + the number of matching names at the end; -1 for paths of different types.
int32_t PathCompareFromEnd(ConstPath a, ConstPath b);
OUTSIDE_API int32_t FileNameEqual(ConstPStr a, ConstPStr b);
// Matches a text with a pattern, ignoring case. "?" stands for one character and "*" for any number, but not for
// "/"; "**" also matches "/".
int32_t FStrFitsPat(const uint8_t* pattern, const uint8_t* text, int32_t patternLength, int32_t textLength);

// -- Combining. `out` may be one of the arguments.
[[nodiscard]] MgErr FAppendName(Path p, OrNull<ConstPStr> nameOrUpDir);
[[nodiscard]] MgErr FAddPath(ConstPath base, ConstPath relative, Path out);
[[nodiscard]] MgErr FRelPath(ConstPath from, ConstPath to, Path out);  // both paths must be absolute, or both relative
OUTSIDE_API [[nodiscard]] MgErr FCommonPath(Path p, ConstPath q);  // shortens p to the part that p and q have in common

// -- Text. Names are separated by "/" unless the function says otherwise.
// If bufferInOut->cnt is negative, FPathToText only stores the length there. Call it so first, then with a buffer
// of that size.
OUTSIDE_API [[nodiscard]] MgErr FPathToText(OrNull<ConstPath> p, LStr* bufferInOut);
[[nodiscard]] MgErr FTextToPath(OrNull<const void*> text, int32_t length, Path* path);
[[nodiscard]] MgErr FStringToPath(OrNull<LStrHandle> text, Path* path);
OUTSIDE_API [[nodiscard]] MgErr FFileSystemStringToPath(OrNull<LStrHandle> text, Path* path);
[[nodiscard]] MgErr FFileSystemCStrToPath(const char* textOrNone, Path* path);
// Writes a zero byte after the text; the length doesn't count it.
[[nodiscard]] MgErr FPathToDSString(OrNull<ConstPath> p, LStrHandle* text);
OUTSIDE_API [[nodiscard]] MgErr FPathToAZString(OrNull<ConstPath> p, LStrHandle* text);
[[nodiscard]] MgErr FPathToFileSystemDSString(ConstPath p, LStrHandle* text);
OUTSIDE_API [[nodiscard]] MgErr PathToUnixLStr(ConstPath p, LStrHandle* text);
// Returns the text as a C string in a new handle; null on failure.
char** PathToCString(OrNull<ConstPath> p);
OUTSIDE_API char** PathToCStringEx(OrNull<ConstPath> p, int32_t unused);
// Stores the text in a new pointer, which the caller frees with DSDisposePtr. Returns kMemErr if memory runs out,
// and for a text of more than 1024 bytes.
OUTSIDE_API [[nodiscard]] MgErr FPathToNewCStr(OrNull<ConstPath> p, char** out);
OUTSIDE_API [[nodiscard]] MgErr ConvertPathToPlatformIndependentText(ConstPath p, LStrHandle* text);
[[nodiscard]] MgErr ConvertPlatformIndependentTextToPath(Path* path, OrNull<const char*> textOrNone);
OUTSIDE_API MgErr FPathToURL(ConstPath p, LStrHandle* url);  // always returns kNotFoundErr
DebugStream& DebugStreamPutPath(DebugStream& stream, OrNull<ConstPath> p);
ConstPStr GetPathTooLongText();  // shown in messages instead of a text that is too long
// Converts to the operating system's encoding. On this system that is ours, so the text doesn't change.
OUTSIDE_API void PathCStrToNative(char* text);

// -- For the path type of data spaces
OUTSIDE_API int32_t PathDataIsSound(OrNull<ConstPath> p);
int32_t PathDataShrink(OrNull<ConstPath> p);  // returns the number of bytes freed
OUTSIDE_API int32_t PathDataStatSize(OrNull<ConstPath> p);
OUTSIDE_API int16_t PathDepthInt16(OrNull<ConstPath> p);

}  // extern "C"

// Owns its paths.
struct PathVec {
    PathVec() = default;
    PathVec(const PathVec&) = delete;
    PathVec& operator=(const PathVec&) = delete;
    virtual ~PathVec();

    std::vector<Path> paths;
};
