/*
 * Translates path texts between the target's form and the one that system calls of outside
 * libraries use.
 */
#include "external/LibraryFiles.h"
#include "platform/FileSystem.h"

MgErr PathForLibraries(OrNull<ConstPath> path, std::string* text)
{
    if (!path)
        return kArgErr;
    const MgErr err = path->ToStringCore(text, PathRef::kStringUnix);
    if (!err)
        *text = target::hostPath(text->c_str());
    return err;
}

PathRef PathFromLibraries(const char* text)
{
    const std::string own = target::pathOfHost(text);
    // If there is no translation, the text is used as given.
    return PathRef(own.empty() ? text : own, PathRef::kStringUnix);
}
