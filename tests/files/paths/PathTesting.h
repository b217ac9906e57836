// Short ways to write paths in tests.
#pragma once
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include <ostream>

inline PathRef Unix(const std::string& text) { return PathRef(text, PathRef::kStringUnix); }
inline PathRef UNC(const std::string& text) { return PathRef(text, PathRef::kStringDOS); }

// Makes a path from its text, which may also be "(none)", "(null)" or \\\\host\\share\\a.
inline PathRef From(const std::string& text)
{
    if (text == "(none)" || text == "(null)")
        return PathRef(text == "(null)" ? PathRef::kNull : PathRef::kNotAPath);
    return text.starts_with("\\\\") ? UNC(text) : Unix(text);
}

// Shows a path as "/c/a" or "../a", and as "(none)", "(null)" or "(unc)" with its elements where the plain text wouldn't tell.
inline std::string Shown(const PathRef& path)
{
    if (path.IsOfType(PathRef::kNotAPath))
        return "(none)";
    if (path.IsOfType(PathRef::kNull))
        return "(null)";
    if (!path.IsOfType(PathRef::kUNC))
        return path.ToString(PathRef::kStringUnix);
    std::string text = "(unc)";
    for (int32_t i = 0; i < path.Depth(); ++i)
        text += "/" + path.ItemAt(i);
    return text;
}
inline std::string Shown(ConstPath path) { return path ? Shown(*path) : "null"; }
inline void PrintTo(const PathRef& path, std::ostream* out) { *out << Shown(path); }

// Returns the code and detail of the exception that `work` throws, or "" if it throws none.
inline std::string ErrorOf(auto work)
{
    try {
        work();
    } catch (const JQExcept& except) {
        return std::to_string(except.err()) + " " + except.diag();
    }
    return "";
}
