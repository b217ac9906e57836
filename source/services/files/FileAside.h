// Makes room for a new file: the old one lies beside it under another name until the new one is complete.
#pragma once
#include "files/paths/PathRef.h"

class FileAside {
public:
    explicit FileAside(const PathRef& path);  // throws JQExcept
    ~FileAside();                             // takes its place again unless it was dropped
    FileAside(const FileAside&) = delete;
    FileAside& operator=(const FileAside&) = delete;

    void Drop();

private:
    PathRef m_path, m_aside;
};

PathRef NewTemporaryPath();  // of no file yet, in the folder for such files; no path without memory
