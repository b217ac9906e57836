#include "server/web/WebServerLibrary.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "external/LibraryFiles.h"
#include "files/manager/FListDir.h"
#include "files/resources/ResourceManager.h"
#include "net/AccessLists.h"
#include "panels/connection/AdoptedSocket.h"

std::string WebServerFileName(WebServerFile file)
{
    constexpr int32_t kNames = 26000;
    static constexpr const char* kUsual[] = {"webserver.conf", "webserver", "modules", "webserver"};
    std::string name;
    if (gMGApp && !RGetIndStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &name, kNames, file) && !name.empty())
        return name;
    return kUsual[file - 1];
}

// -- The library

namespace {
struct Entries {
    IWebServer* (*getIWebServer)();
};
}  // namespace

static MgErr OpenLibrary(const char*, ExtLib_t** library)
{
    const MgErr err = LoadExternalLibFromResDir((WebServerFileName(kWebServerLibrary) + ".out").c_str(), library);
    if (err)
        DBG_REPORT(kDPrintf, "Error loading webServer dll " << err);
    return err;
}

static constexpr ModuleEntry kEntries[] = {
    {offsetof(Entries, getIWebServer), "GetIWebServer"},
};
static constinit ModuleEntries<Entries> gLibrary("web server", kEntries, nullptr, OpenLibrary);

MgErr WebServerLibrary::Load()
{
    if (m_server)
        return kNoErr;
    MgErr err = kNoErr;
    const Entries* const entries = gLibrary.Get(&err);
    if (err == kResourceNotFoundErr)
        DBG_REPORT(kDPrintf, "Error finding getIWebServer in web server dll.");
    if (entries)
        m_server = CallModule(entries->getIWebServer, nullptr);
    return err || m_server ? err : kFailureErr;
}

// -- Modules of the library

namespace {
// Functions that a module may call. Modules keep the record's address, and read the record according to its version.
struct ModuleCallbacks {
    uint32_t version;
    uint32_t unused[3];
    int32_t (*tcpAccessAllowed)(const char* addressText);
    int32_t (*adoptConnection)(FPPAdoptedConn* connection);
};
static_assert(sizeof(void*) != 4 || sizeof(ModuleCallbacks) == 24);
}  // namespace

// Loads a module. It stays loaded, because connections that it has handed over may end at any time.
static void LoadModule(const PathRef& path)
{
    static constexpr ModuleCallbacks kCallbacks = {1, {}, JQSTcpAccessAllowed, FPPAdoptConnection};
    ExtLib_t* module = nullptr;
    if (const MgErr err = LoadExternalLib(&path, &module)) {
        DBG_REPORT(kDPrintf, "Loading webserver failed to load module: " << path << ", err=" << err);
        return;
    }
    const std::string& file = path.Name();
    const std::string name = "SetJQCallback_" + file.substr(0, file.rfind('.'));
    auto* const setCallbacks = reinterpret_cast<int32_t (*)(const ModuleCallbacks*)>(FindExternalFunc(name.c_str(), module));
    if (setCallbacks && !CallModule([=] { return setCallbacks(&kCallbacks); }, 0))
        DBG_REPORT(kDPrintf, "Loading webserver failed to load module because of old version");
}

static void LoadModules(const PathRef& folder)
{
    std::vector<FolderEntry> entries;
    OrThrow(ListFolder(&folder, 0, &entries));
    for (const FolderEntry& entry : entries) {
        PathRef path = folder;
        path.Append(entry.name);
        LoadModule(path);
    }
}

// -- Start and stop

MgErr WebServerLibrary::Start(const PathRef& root, const PathRef& modules, const PathRef& configFile)
{
    const std::lock_guard hold(m_lock);
    return CodeOf([&] {
        OrThrow(Load());
        LoadModules(modules);
        std::string rootText, fileText;
        OrThrow(PathForLibraries(&root, &rootText));
        OrThrow(PathForLibraries(&configFile, &fileText));
        const bool didStart = CallModule([&] { return m_server->Start(rootText.c_str(), fileText.c_str(), 0), true; }, false);
        return didStart ? kNoErr : kFailureErr;
    });
}

void WebServerLibrary::Stop()
{
    const std::lock_guard hold(m_lock);
    if (IWebServer* const server = std::exchange(m_server, nullptr)) {
        // If this fails, End is called all the same.
        (void)CallModule([=] { return server->Stop(), true; }, false);
        (void)CallModule([=] { return server->End(), true; }, false);
    }
}

void WebServerLibrary::Unload()
{
    const std::lock_guard hold(m_lock);
    gLibrary.Unload();
}
