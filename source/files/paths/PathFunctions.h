// Paths for code that passes plain pointers and wants error codes: nothing here throws.
// A Path* argument that receives a path may hold null; then the Path is made and belongs to the caller.
// On failure it keeps what it held. kArgErr answers null arguments, kMemErr a lack of memory.
#pragma once
#include "core/ServiceRegistry.h"
#include "files/paths/PathFlatten.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <vector>

enum PathCode : int32_t;
using SettablePathCode = PathCode;  // any but kNotAPathCode

// Brings the path layer up and down, and shows it to the text layer, which writes paths without knowing them.
class PathManager_Service : public BasicService {
public:
    static PathManager_Service* Instance();
    MgErr Init() override;
    MgErr Uninit() override;

private:
    PathManager_Service();
};

extern int32_t gPathsAreMultibyte;  // 0: every path character is one byte

// The path types of these functions. Mind that PathRef numbers its kinds otherwise.
enum PathCode : int32_t { kAbsPathCode = 0, kRelPathCode = 1, kNotAPathCode = 2, kUNCPathCode = 3 };

extern "C" {  // external code calls these by name

// -- Making and releasing. Null for p makes a new Path; the result is null on failure.
Path FEmptyPath(OrNull<Path> p);  // the empty absolute path
Path FNotAPath(OrNull<Path> p);
OUTSIDE_API Path FMakePath(OrNull<Path> p, PathCode type, ...);  // Pascal-string names, then a null pointer
[[nodiscard]] MgErr FPathCpy(Path destination, ConstPath source);
OUTSIDE_API [[nodiscard]] MgErr FPathToPath(Path* pathInOut);  // a copy takes the place of *p, whose owner keeps the old one
void FDestroyPath(Path* p);                // *p may be null, and is null afterwards
OUTSIDE_API MgErr FDisposePath(OrNull<Path> p);                // reports its use: for external code only

// -- Asking. A null path is no path.
int32_t FIsAPath(OrNull<ConstPath> p);
int32_t FIsAPathOrNotAPath(OrNull<ConstPath> p);  // 1: absolute, relative or not a path
int32_t FIsAPathOfType(OrNull<ConstPath> p, PathCode type);
int32_t FIsAbsPath(OrNull<ConstPath> p);
int32_t FIsEmptyPath(OrNull<ConstPath> p);
int32_t FDepth(OrNull<ConstPath> p);  // -1 unless absolute or relative
MgErr FGetPathType(ConstPath p, PathCode* type);
PathCode PathTypeCode(OrNull<ConstPath> p);
// Keeps the elements and changes the root. On failure the path stays as it was.
[[nodiscard]] MgErr FSetPathType(Path p, SettablePathCode type);

// -- Names. A Pascal buffer has 256 bytes and is emptied on failure.
MgErr FNamePtr(ConstPath p, PStr name);
OUTSIDE_API PStr FNameToPStr(ConstPath p, PStr name);  // null on failure
OUTSIDE_API [[nodiscard]] MgErr FName(ConstPath p, UHandle name);
MgErr FGetPathComponent(ConstPath p, PathIndex index, PStr name);  // 0 is the first element, -1 the last
OUTSIDE_API PStr FPathComponentToPStr(ConstPath p, PathIndex index, PStr name);
OUTSIDE_API [[nodiscard]] MgErr FSetPathComponent(Path p, ConstPStr nameOrUpDir, PathIndex index);  // the empty name is the way up, ".." isn't
OUTSIDE_API [[nodiscard]] MgErr FVolName(ConstPath p, Path out);  // p is absolute, and exists
[[nodiscard]] MgErr FDirName(ConstPath p, Path out);  // p has a last name; out may be p itself
OUTSIDE_API void FGetFileExtension(const char* name, char* extension);  // with its dot; has room for the name

// -- Comparing
int32_t FPathEqual(OrNull<ConstPath> a, OrNull<ConstPath> b);  // ignoring case
int32_t FPathCmp(OrNull<ConstPath> a, OrNull<ConstPath> b);  // 0 when equal ignoring case; otherwise no order
// Three-way orders: ignoring case, null last; with case, null first.
int32_t FPathCmpLexical(OrNull<ConstPath> a, OrNull<ConstPath> b);
int32_t PathCompareOrdered(OrNull<ConstPath> a, OrNull<ConstPath> b);
int32_t PathCompareFromEnd(ConstPath a, ConstPath b);  // 0 when every name matches; else 1 + matching last names. -1: two kinds of paths
OUTSIDE_API int32_t FileNameEqual(ConstPStr a, ConstPStr b);
// "?" is one character, "*" any run, neither crosses "/"; "**" does. Letters match in either case.
int32_t FStrFitsPat(const uint8_t* pattern, const uint8_t* text, int32_t patternLength, int32_t textLength);

// -- Combining. out may be one of the arguments.
[[nodiscard]] MgErr FAppendName(Path p, OrNull<ConstPStr> nameOrUpDir);
[[nodiscard]] MgErr FAddPath(ConstPath base, ConstPath relative, Path out);
[[nodiscard]] MgErr FRelPath(ConstPath from, ConstPath to, Path out);  // two of the same kind: both absolute, or both relative
OUTSIDE_API [[nodiscard]] MgErr FCommonPath(Path p, ConstPath q);  // p becomes what both have in common

// -- Text, "/" between the names unless said otherwise
// Measure first: with a negative buffer->cnt only the length is stored. Else the buffer must have room.
OUTSIDE_API [[nodiscard]] MgErr FPathToText(OrNull<ConstPath> p, LStr* bufferInOut);  // its cnt below 0: only the length is stored. Else there is room
[[nodiscard]] MgErr FTextToPath(OrNull<const void*> text, int32_t length, Path* path);
[[nodiscard]] MgErr FStringToPath(OrNull<LStrHandle> text, Path* path);
OUTSIDE_API [[nodiscard]] MgErr FFileSystemStringToPath(OrNull<LStrHandle> text, Path* path);
[[nodiscard]] MgErr FFileSystemCStrToPath(const char* textOrNone, Path* path);
// A zero byte follows the text, and the length does not count it.
[[nodiscard]] MgErr FPathToDSString(OrNull<ConstPath> p, LStrHandle* text);
OUTSIDE_API [[nodiscard]] MgErr FPathToAZString(OrNull<ConstPath> p, LStrHandle* text);
[[nodiscard]] MgErr FPathToFileSystemDSString(ConstPath p, LStrHandle* text);
OUTSIDE_API [[nodiscard]] MgErr PathToUnixLStr(ConstPath p, LStrHandle* text);
// A new handle that holds a C string; null on failure.
char** PathToCString(OrNull<ConstPath> p);
OUTSIDE_API char** PathToCStringEx(OrNull<ConstPath> p, int32_t unused);
// A new pointer, freed with DSDisposePtr. kMemErr also for a text of more than 1024 bytes.
OUTSIDE_API [[nodiscard]] MgErr FPathToNewCStr(OrNull<ConstPath> p, char** out);
OUTSIDE_API [[nodiscard]] MgErr ConvertPathToPlatformIndependentText(ConstPath p, LStrHandle* text);
[[nodiscard]] MgErr ConvertPlatformIndependentTextToPath(Path* path, OrNull<const char*> textOrNone);
OUTSIDE_API MgErr FPathToURL(ConstPath p, LStrHandle* url);  // always kNotFoundErr
DebugStream& DebugStreamPutPath(DebugStream& stream, OrNull<ConstPath> p);
ConstPStr GetPathTooLongText();  // what messages show in place of a longer text
OUTSIDE_API void PathCStrToNative(char* text);  // into the operating system's encoding, which is ours here

// -- For the path type of data spaces
OUTSIDE_API int32_t PathDataIsSound(OrNull<ConstPath> p);
int32_t PathDataShrink(OrNull<ConstPath> p);  // gives the bytes freed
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
