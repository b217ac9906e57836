// Folders and paths of the target. Names are separated by "/".
#pragma once
#include "hyx/StringBase.h"
#include "platform/OutsideApi.h"

namespace fq::hyx::osdep {

// Both return 0 on success and -1 on failure.
int32_t MakeDirectory(const String& path);
int32_t RemoveDirectory(const String& path);

// Both throw exception::ObjectAlreadyExists, or exception::AccessDenied for any other failure.
void CreateDirectoryOrThrow(const WString& path);
CPP_API void RemoveDirectoryOrThrow(const WString& path);
// Creates the missing folders of the path, except for its last name. After a failure the folders already
// created remain. Throws exception::InvalidArgument if the path isn't absolute.
CPP_API void CreateParentDirectories(const WString& absolutePath);

bool IsAbsolutePath(const String& path);   // true if it begins with "/", or with a device name and ":/"
bool IsAbsolutePath(const WString& path);
bool IsDirectory(const WString& path);     // the path must be absolute

// Appends "/" unless the path ends with one. Throws exception::InvalidArgument for an empty path.
void AppendSeparator(WString& path);
String JoinPaths(const String& base, const String& relative);  // returns the second path unchanged if it is absolute
WString JoinPaths(const WString& base, const WString& relative);

WString FileNamePart(const WString& path);
CPP_API WString SharedLibraryFileName(const WString& path);  // appends ".out" if the name has no extension

}  // namespace fq::hyx::osdep
