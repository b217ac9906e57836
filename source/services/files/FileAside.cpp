#include "services/files/FileAside.h"
#include "core/JQExcept.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include <atomic>

PathRef NewTemporaryPath()
{
    static std::atomic<uint32_t> calls;
    const std::string format = "tmp%x-" + std::to_string(++calls) + ".log";
    Path made = FTmpFilePath(format.c_str(), nullptr);
    const PathRef path(made);
    FDestroyPath(&made);
    return path;
}

FileAside::FileAside(const PathRef& path) : m_path(path)
{
    do {
        const PathRef fresh = NewTemporaryPath();
        OrThrow(fresh.IsValid() ? kNoErr : kMemErr);
        m_aside = path.Parent();
        m_aside.Append(fresh.Name());
    } while (m_aside.Exists());  // an engine that was switched off may have left one, and began with the same names
    OrThrow(FMove(&m_path, &m_aside));
}

FileAside::~FileAside()
{
    if (m_aside.IsValid())
        (void)FMove(&m_aside, &m_path);
}

void FileAside::Drop()
{
    (void)FRemove(&m_aside);  // nobody misses it
    m_aside = PathRef();
}
