// Lets component files lie outside of the application's folder. Each *.ini file in the folder "ComponentSpecifications"
// names another folder in its token "ReplacePath". Paths in that other folder are replaced by the same relative paths
// in the application's folder.
#pragma once
#include "files/paths/PathRef.h"
#include <vector>

class PathRedirection {
public:
    explicit PathRedirection(const PathRef& applicationFolder);  // reads the *.ini files
    PathRef Redirect(const PathRef& path) const;                 // returns `path` itself if no folder applies; the file needn't exist

private:
    void ReadComponentFile(const PathRef& file);

    const PathRef m_applicationFolder;
    std::vector<PathRef> m_replaced;
};

// Redirects a path by the *.ini files of this application, which are read once. Returns the path unchanged unless the
// setting "enableFileRedirection" is on. Main thread.
PathRef RedirectPath(const PathRef& path);
void EndRedirection();
