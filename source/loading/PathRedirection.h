// Component files may lie outside of the application's folder: each *.ini file in "ComponentSpecifications" there names a
// folder by its token "ReplacePath", and what lies in that folder is taken from the same place in the application's.
#pragma once
#include "files/paths/PathRef.h"
#include <vector>

class PathRedirection {
public:
    explicit PathRedirection(const PathRef& applicationFolder);  // reads the files there
    PathRef Redirect(const PathRef& path) const;                 // as it is, when no folder applies; the file need not exist

private:
    void ReadComponentFile(const PathRef& file);

    const PathRef m_applicationFolder;
    std::vector<PathRef> m_replaced;
};

// With those of this application, which are read once. Without the setting "enableFileRedirection", paths stay as they are.
// Main thread.
PathRef RedirectPath(const PathRef& path);
void EndRedirection();
