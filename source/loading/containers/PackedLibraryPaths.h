// Packed libraries hold many program units in one file. The paths of the members continue into that file as if it were
// a folder. Functions that only look at names may be called on any thread.
#pragma once
#include "files/paths/PathRef.h"
#include "linker/graph/LinkIdentity.h"

constexpr char kEmbeddedDescription[] = "FQ_Embedded_Library.xml";  // the library's definition, stored among its members

bool IsJQLibpFileName(const std::string& name);
inline bool IsJQLibpPath(const PathRef& path) { return IsJQLibpFileName(path.Name()); }

// Splits a path after the last name that is a packed library's. Returns kArgErr if there is none; both outputs are then
// null paths. If `path` isn't a valid path, also returns kArgErr, and the outputs don't change.
[[nodiscard]] MgErr JQLibpDivideJQLibpPath(const PathRef& path, OrNull<PathRef*> library, OrNull<PathRef*> inside);

// Replaces the first part of the identity's name with the present name of the packed library's file.
[[nodiscard]] MgErr JQLibpFixIdentityName(LinkIdentity* identityInOut);

// Finds the file of an exported item by its whole name. Returns kNotFoundErr, kArgErr if a name is empty, or the error
// from opening the library.
[[nodiscard]] MgErr JQLibpFindQualifiedName(const PathRef& library, const QualifiedName& name, PathRef* out);
