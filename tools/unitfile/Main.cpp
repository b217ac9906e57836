// unitfile header UNIT HEADER        makes the C header that the unit's code includes
// unitfile write UNIT CODEBLOCK FILE makes the unit's file from its description and its code
#include "core/JQExcept.h"
#include "core/ServiceRegistry.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "core/memory/AllocTracker.h"
#include "core/threads/Atomic.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "platform/FileSystem.h"
#include "types/core/TDHooks.h"
#include "types/core/TypeManager.h"
#include "unitfile/UnitFile.h"
#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace fs = std::filesystem;

static void Check(MgErr err)
{
    if (err)
        throw err;
}

static void StartServices()
{
    IServiceObject* const services[] = {ThEventService(), ThMutexService(), ProtectedAtomicOperationsService(), MemoryManagerService(),
                                        TrackedMallocFreeService(), ThThreadService(), PathManager_Service::Instance(),
                                        FileManagerService(), ResourceManagerService()};
    for (IServiceObject* service : services)
        Check(service->Init());
    ThInitStartUpThread();
    SetDSAlignment(8);
    Check(TypeManagerService()->Init());
}

static std::string ReadText(const char* file)
{
    std::ifstream in(file, std::ios::binary);
    if (!in)
        throw std::runtime_error("it cannot be read");
    return {std::istreambuf_iterator<char>(in), {}};
}

static UnitDescription Describe(const fs::path& unit)
{
    return ReadDescription(ReadText(unit.c_str()), [&](const std::string& other) {
        const fs::path beside = unit.parent_path() / (other + ".unit");
        if (!fs::exists(beside))
            throw std::runtime_error("there is no unit \"" + other + "\" beside it");
        return ReadText(beside.c_str());
    });
}

static void WriteHeader(const char* unit, const char* header)
{
    const std::string text = CodeHeader(fs::path(unit).filename(), Describe(unit));
    if (!std::ofstream(header).write(text.data(), text.size()).flush())
        throw std::runtime_error(std::string("cannot write ") + header);
}

// The engine's file layer writes below a root of its own.
class TargetFolder {
public:
    TargetFolder()
    {
        if (!mkdtemp(m_path) || SetRootFolder(m_path))
            throw std::runtime_error("no folder for temporary files");
    }
    ~TargetFolder()
    {
        std::error_code ignored;
        fs::remove_all(m_path, ignored);
    }
    std::string Host(std::string_view path) const { return m_path + std::string(path); }

private:
    char m_path[32] = "/tmp/unitfile-XXXXXX";
};

static void WriteUnit(const char* unit, const char* block, const fs::path& file)
{
    const UnitResources resources = MakeUnitResources(Describe(unit), CodeBlock::Load(block));
    const TargetFolder target;
    constexpr std::string_view kName = "/c/unit";
    Path path = nullptr;
    int32_t refnum = 0;
    Check(FTextToPath(kName.data(), kName.size(), &path));
    Check(RCreateFile(path, true, MakeQuadChar("JQIN"), MakeQuadChar("JQIN"), 0666));
    Check(ROpenFile(path, kFMReadWrite, &refnum, nullptr, nullptr));
    for (const auto& [type, bytes] : resources) {
        UHandle handle = nullptr;
        Check(DSCopyBlockToHandle(&handle, bytes.data(), bytes.size()));
        Check(RAdd(handle, refnum, type, ResourceNumber(type), nullptr));
    }
    Check(RCloseFile(refnum));
    fs::copy_file(target.Host(kName), file, fs::copy_options::overwrite_existing);
}

static int Fail(const char* unit, const std::string& what)
{
    std::fprintf(stderr, "unitfile: %s: %s\n", unit, what.c_str());
    return 1;
}

int main(int argc, char** argv)
{
    const std::string command = argc > 1 ? argv[1] : "";
    try {
        StartServices();
        if (command == "header" && argc == 4)
            WriteHeader(argv[2], argv[3]);
        else if (command == "write" && argc == 5)
            WriteUnit(argv[2], argv[3], argv[4]);
        else
            return Fail("usage", "unitfile header UNIT HEADER, or unitfile write UNIT CODEBLOCK FILE");
        return 0;
    } catch (const std::exception& error) {
        return Fail(argv[2], error.what());
    } catch (MgErr err) {
        return Fail(argv[2], "error " + std::to_string(err));
    }
}
