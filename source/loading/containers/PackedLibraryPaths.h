// Packed libraries: libraries of program units in one file, whose members have paths that run through that file as if it
// were a folder. What only looks at names is for any thread.
#pragma once
#include "files/paths/PathRef.h"
#include "linker/graph/LinkIdentity.h"

constexpr char kEmbeddedDescription[] = "FQ_Embedded_Library.xml";  // the library's own definition, inside of it

bool IsJQLibpFileName(const std::string& name);
inline bool IsJQLibpPath(const PathRef& path) { return IsJQLibpFileName(path.Name()); }

// At the last name of a packed library; each output may be null. kArgErr: there is none, and both are null paths, or the
// path is none at all, and they stay as they are.
[[nodiscard]] MgErr JQLibpDivideJQLibpPath(const PathRef& path, OrNull<PathRef*> library, OrNull<PathRef*> inside);

// The identity's name begins with that of the library's file from now on, however the file is called today.
[[nodiscard]] MgErr JQLibpFixIdentityName(LinkIdentity* identityInOut);

// The file of an exported item by its whole name. kNotFoundErr; kArgErr: nothing to look for; else the file's own error.
[[nodiscard]] MgErr JQLibpFindQualifiedName(const PathRef& library, const QualifiedName& name, PathRef* out);
