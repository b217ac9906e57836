// Folders and path texts of the target, with "/" between the names.
#pragma once
#include "hyx/StringBase.h"
#include "platform/OutsideApi.h"

namespace fq::hyx::osdep {

// 0 or -1.
int32_t MakeDirectory(const String& path);
int32_t RemoveDirectory(const String& path);

// The same with exceptions: exception::ObjectAlreadyExists, exception::AccessDenied for all other reasons.
void CreateDirectoryOrThrow(const WString& path);
OUTSIDE_API void RemoveDirectoryOrThrow(const WString& path);
// Creates what is missing of the folders above the last name; those made before a failure stay.
// exception::InvalidArgument: the path is not absolute.
OUTSIDE_API void CreateParentDirectories(const WString& absolutePath);

bool IsAbsolutePath(const String& path);   // begins with "/", or with a device's name and ":/"
bool IsAbsolutePath(const WString& path);
bool IsDirectory(const WString& path);     // absolute paths only

void AppendSeparator(WString& path);       // unless there is one; exception::InvalidArgument: no path
String JoinPaths(const String& base, const String& relative);  // an absolute second path stays as it is
WString JoinPaths(const WString& base, const WString& relative);

WString FileNamePart(const WString& path);
OUTSIDE_API WString SharedLibraryFileName(const WString& path);  // appends ".out" to a name without any extension

}  // namespace fq::hyx::osdep
