/*
 * Builds a resource file with the engine's file and resource functions, then copies it to its
 * place on the host's disk. StartFileServices sets up the services, so it has to run before
 * WriteResourceFile. Each write makes the file below a temporary folder that the engine takes as
 * its root, and the folder is deleted when the write ends, also after an error.
 */
#include "targetfile/TargetFile.h"
#include "core/ServiceRegistry.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/Atomic.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "platform/FileSystem.h"
#include <cstdlib>
#include <stdexcept>

namespace fs = std::filesystem;

static void Check(MgErr err)
{
    if (err)
        throw err;
}

void StartFileServices()
{
    // Init runs in the order of this list. The first error is thrown, and the services after it
    // aren't started.
    IServiceObject* const services[] = {ThEventService(), ThMutexService(), ProtectedAtomicOperationsService(), MemoryManagerService(),
                                        TrackedMallocFreeService(), ThThreadService(), PathManager_Service::Instance(),
                                        FileManagerService(), ResourceManagerService()};
    for (IServiceObject* service : services)
        Check(service->Init());
    ThInitStartUpThread();
}

namespace {

// A temporary folder that the engine's file functions use as the root of the disk.
class TargetFolder {
public:
    TargetFolder()
    {
        // mkdtemp replaces the six X in m_path itself, so the array must be writable and holds the
        // real name afterwards.
        if (!mkdtemp(m_path) || SetRootFolder(m_path))
            throw std::runtime_error("no folder for temporary files");
    }
    ~TargetFolder()
    {
        // With an error_code, remove_all reports errors without throwing, as the destructor may
        // run while another error is passed on.
        std::error_code ignored;
        fs::remove_all(m_path, ignored);
    }
    std::string Host(std::string_view path) const { return m_path + std::string(path); }

private:
    char m_path[32] = "/tmp/targetfile-XXXXXX";
};

}  // namespace

void WriteResourceFile(const fs::path& file, QuadChar type, const std::vector<FileResource>& resources)
{
    const TargetFolder target;
    constexpr std::string_view kName = "/c/file";
    Path path = nullptr;
    int32_t refnum = 0;
    Check(FTextToPath(kName.data(), kName.size(), &path));
    Check(RCreateFile(path, true, type, type, 0666));
    Check(ROpenFile(path, kFMReadWrite, &refnum, nullptr, nullptr));
    for (const FileResource& resource : resources) {
        UHandle handle = nullptr;
        Check(DSCopyBlockToHandle(&handle, resource.contents.data(), resource.contents.size()));
        Check(RAdd(handle, refnum, resource.type, resource.number, nullptr));
    }
    Check(RCloseFile(refnum));
    fs::copy_file(target.Host(kName), file, fs::copy_options::overwrite_existing);
}
