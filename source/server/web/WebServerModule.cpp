#include "server/web/WebServerModule.h"
#include "components/PostWork.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "external/DeviceCalls.h"
#include "external/LibraryFiles.h"
#include "files/manager/SystemDirs.h"
#include "hyx/osdep/Thread.h"
#include "panels/connection/AdoptedSocket.h"
#include "server/AsyncRef.h"
#include "server/NetworkServers.h"
#include "server/web/WebServerLibrary.h"
#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

namespace {

// Starts or stops the server on a thread of its own, and reports when that is done.
class WebServerConfigThread final : public fq::hyx::osdep::Thread {
public:
    WebServerConfigThread(const char* name, std::function<MgErr()> work, std::function<void()> ended)
        : m_name(name), m_work(std::move(work)), m_ended(std::move(ended))
    {
        constexpr uint32_t kStackSize = 256 << 10;
        start(kStackSize);
    }
    ~WebServerConfigThread() override { release(); }

    bool HasEnded() const { return m_hasEnded; }
    MgErr Result()
    {
        waitForExit();
        return m_result;
    }

private:
    int32_t proc() override
    {
        setName(m_name);
        m_result = m_work();
        m_hasEnded = true;
        m_ended();
        return 0;
    }

    const char* const m_name;
    const std::function<MgErr()> m_work;
    const std::function<void()> m_ended;
    MgErr m_result = kNoErr;
    std::atomic<bool> m_hasEnded = false;
};

// Requests are carried out one after the other. The first in the list is under way.
class WebServerModule final : public IWebServerModule {
public:
    void ReadSettings();
    bool Finish();  // false if the library's call doesn't return: its thread still needs this object

    bool IsOn() override { return m_library.Ask([](IWebServer& server) { return server.Status() != 0; }, false); }
    MgErr SetStatus(bool on, OrNull<PropAsyncRefBase*> answer) override { return Request(on, answer); }
    MgErr SetConfigFile(OrNull<const PathRef*> path, OrNull<MethAsyncRef*> answer) override;

    MgErr GetRootPath(PathRef* path) override;
    MgErr SetRootPath(const PathRef& path) override;
    uint16_t Port() override;
    MgErr SetPort(uint16_t port) override;
    uint32_t Value() override { return m_library.Ask([](IWebServer& server) { return server.Value(); }, 0u); }
    MgErr SetValue(uint32_t value) override { return m_library.Ask([=](IWebServer& server) { return server.SetValue(value); }, kNoErr); }
    MgErr GetLogging(OrNull<PathRef*> path, OrNull<bool*> on) override;
    MgErr SetLogging(bool on) override;
    MgErr SetLogPath(const PathRef& path) override;
    PathRef ConfigFile() override { return m_configuredFile; }
    PathRef DefaultConfigFile() override { return m_defaultFile; }
    PathRef DefaultsFile() override { return InFolder(WebServerFileName(kWebServerConfig) + ".defaults"); }

private:
    struct Wish {
        bool on;
        uint32_t answer;  // cookie of the request to answer; 0 if no client waits
    };

    static PathRef Folder();
    static PathRef InFolder(const std::string& name);
    static void Answer(uint32_t answer, MgErr err);
    static void PostedGoOn(WebServerModule* self) { self->GoOn(); }
    [[nodiscard]] MgErr Post() { return PostWork<PostedGoOn>({}, this); }

    [[nodiscard]] MgErr Request(bool on, OrNull<AsyncRef*> answer);
    [[nodiscard]] MgErr Begin(bool on);
    [[nodiscard]] MgErr StartServer(const PathRef& configFile);
    void GoOn();
    void HasDone();

    WebServerLibrary m_library;
    PathRef m_defaultFile, m_configuredFile, m_currentFile;
    bool m_isWanted = false;      // the state requested last
    std::deque<Wish> m_wishes;
    std::unique_ptr<WebServerConfigThread> m_thread;
    std::vector<uint32_t> m_repeats;  // cookies of requests for a state that was already set
};

// -- Files

PathRef WebServerModule::Folder()
{
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    OrThrow(FResDir(&out));
    folder.Append(WebServerFileName(kWebServerFolder));
    return folder;
}

PathRef WebServerModule::InFolder(const std::string& name)
{
    PathRef path = Folder();
    path.Append(name);
    return path;
}

void WebServerModule::ReadSettings()
{
    PathRef preferences(PathRef::kAbsolute);
    Path out = &preferences;
    OrThrow(CfgGetPrefFilePath(&out));
    const PathRef folder = preferences.Parent();
    m_defaultFile = folder;
    m_defaultFile.Append(WebServerFileName(kWebServerConfig));
    m_configuredFile = m_defaultFile;
    (void)CfgGetDefault(kCfgPath, "WebServer.ConfigFilePath", &m_configuredFile);  // without the setting the default file is used
    if (m_configuredFile.IsOfType(PathRef::kRelative)) {
        PathRef absolute = folder;
        absolute.Append(m_configuredFile);
        m_configuredFile = absolute;
    }
    m_currentFile = m_configuredFile;
}

// -- On and off

void WebServerModule::Answer(uint32_t answer, MgErr err)
{
    const std::unique_ptr<AsyncRef> ref(AsyncRef::FindByCookie(answer));
    if (ref)
        ref->Finish(err, "", nullptr);
}

MgErr WebServerModule::Request(bool on, OrNull<AsyncRef*> answer)
{
    constexpr int32_t kOff = 0, kOn = 1;
    DBG_REPORT(kDPrintf, "WebServerSetStatus: " << (on ? kOn : kOff));
    if (m_thread && m_thread->HasEnded())
        HasDone();
    const uint32_t cookie = answer ? answer->GetCookie() : 0;
    if (answer && !cookie)
        return kMemErr;
    if (on == m_isWanted) {
        if (const MgErr err = cookie ? Post() : kNoErr)
            return err;
        if (cookie)
            m_repeats.push_back(cookie);
        return kNoErr;
    }
    if (m_wishes.empty())
        if (const MgErr err = Begin(on))
            return err;
    m_wishes.push_back({on, cookie});
    m_isWanted = on;
    return kNoErr;
}

MgErr WebServerModule::Begin(bool on)
{
    // Without memory for the event, the next request notices that the thread has ended.
    const auto ended = [this] { (void)Post(); };
    return CodeOf([&] {
        if (on) {
            m_thread = std::make_unique<WebServerConfigThread>(
                "WebServerStartupThread", [this, file = m_currentFile] { return StartServer(file); }, ended);
            return;
        }
        (void)ReleaseAdoptedConns();  // can't time out here, because this is the main thread
        m_thread = std::make_unique<WebServerConfigThread>("WebServerShutdownThread", [this] { return m_library.Stop(), kNoErr; }, ended);
    });
}

MgErr WebServerModule::StartServer(const PathRef& configFile)
{
    const MgErr err = CodeOf([&]() -> MgErr {
        if (!configFile.IsEqual(m_defaultFile, kExactCase) && !configFile.IsFile())
            return kFailureErr;
        return m_library.Start(Folder(), InFolder(WebServerFileName(kWebServerModules)), configFile);
    });
    if (err)
        DBG_REPORT(kDPrintf, "Web Server can't start; err=" << err);
    else
        DBG_REPORT(kDPrintf, "Successfully Started Web Server");
    return err;
}

void WebServerModule::GoOn()
{
    if (m_thread && m_thread->HasEnded())
        HasDone();
    for (const uint32_t answer : std::exchange(m_repeats, {}))
        Answer(answer, kNoErr);
}

void WebServerModule::HasDone()
{
    const MgErr err = m_thread->Result();
    m_thread = nullptr;
    const Wish done = m_wishes.front();
    m_wishes.pop_front();
    if (!done.on) {
        (void)ReleaseAdoptedConns();  // connections that came in while the server stopped
        m_library.Unload();
    }
    if (err && m_wishes.empty()) {  // no other request has come since
        m_wishes.push_back({false, 0});
        m_isWanted = false;
    }
    while (!m_wishes.empty()) {
        const MgErr failure = Begin(m_wishes.front().on);
        if (!failure)
            break;
        const Wish failed = m_wishes.front();
        m_wishes.pop_front();
        if (m_wishes.empty())
            m_isWanted = !failed.on;
        Answer(failed.answer, failure);
    }
    Answer(done.answer, err);
}

bool WebServerModule::Finish()
{
    constexpr uint32_t kPatience = 1000;
    const uint32_t begin = MilliSecs();
    if (Request(false, nullptr))
        DBG_REPORT(kDWarn, "The web server can't be stopped");
    for (; m_thread; HasDone())
        for (; !m_thread->HasEnded(); ThSleep(1))
            if (GetProcessEnd() && MilliSecs() - begin >= kPatience)
                return false;
    PurgeWork<PostedGoOn>(this);
    GoOn();
    return true;
}

MgErr WebServerModule::SetConfigFile(OrNull<const PathRef*> path, OrNull<MethAsyncRef*> answer)
{
    m_currentFile = path ? *path : m_configuredFile;
    if (!GetSetting("WebServer.Enabled"))
        return Request(false, answer);
    const MgErr err = Request(false, nullptr);
    return err ? err : Request(true, answer);
}

// -- Settings of the running server

static MgErr ReadPath(const char* text, PathRef* path)
{
    return CodeOf([&] { *path = PathFromLibraries(text); });
}

MgErr WebServerModule::GetRootPath(PathRef* path)
{
    return m_library.Ask(
        [=](IWebServer& server) {
            char text[512] = "";
            const MgErr err = server.GetRootPath(text, sizeof text);
            text[sizeof text - 1] = 0;
            return err ? err : ReadPath(text, path);
        },
        kArgErr);
}

MgErr WebServerModule::SetRootPath(const PathRef& path)
{
    std::string text;
    if (const MgErr err = PathForLibraries(&path, &text))
        return err;
    DBG_REPORT(kDPrintf, "WebServer WebServerSetRootPath: " << text.c_str());
    return m_library.Ask([&](IWebServer& server) { return server.SetRootPath(text.c_str()); }, kNoErr);
}

uint16_t WebServerModule::Port()
{
    DBG_REPORT(kDPrintf, "WebServer GetInUseWebServerPort");
    return m_library.Ask([](IWebServer& server) { return uint16_t(server.Port()); }, uint16_t(0));
}

MgErr WebServerModule::SetPort(uint16_t port)
{
    DBG_REPORT(kDPrintf, "WebServer SetInUseWebServerPort: " << uint32_t(port));
    return m_library.Ask([=](IWebServer& server) { return server.SetPort(port); }, kNoErr);
}

MgErr WebServerModule::GetLogging(OrNull<PathRef*> path, OrNull<bool*> on)
{
    DBG_REPORT(kDPrintf, "WebServer WebServerGetServerLoggingInfo");
    return m_library.Ask(
        [=](IWebServer& server) {
            char text[512] = "";
            int32_t isOn = 0;
            const MgErr err = server.GetLogging(text, sizeof text - 1, on ? &isOn : nullptr);
            text[sizeof text - 1] = 0;
            if (on)
                *on = isOn != 0;
            if (err > 0)
                return err;
            return path ? ReadPath(text, path) : kNoErr;
        },
        kArgErr);
}

MgErr WebServerModule::SetLogging(bool on)
{
    DBG_REPORT(kDPrintf, "WebServer WebServerSetLoggingStatus");
    return m_library.Ask([=](IWebServer& server) { return server.SetLogging(on); }, kNoErr);
}

MgErr WebServerModule::SetLogPath(const PathRef& path)
{
    std::string text;
    if (PathForLibraries(&path, &text))
        return kMemErr;
    DBG_REPORT(kDPrintf, "WebServer WebServerSetLoggingPath");
    return m_library.Ask([&](IWebServer& server) { return server.SetLogPath(text.c_str()); }, kNoErr);
}

std::unique_ptr<WebServerModule> gModule;

}  // namespace

MgErr StartWebServer()
{
    return CodeOf([]() -> MgErr {
        gModule = std::make_unique<WebServerModule>();
        gModule->ReadSettings();
        Component<IWebServerModule>::Provide(gModule.get());
        return GetSetting("WebServer.Enabled") ? gModule->SetStatus(true, nullptr) : kNoErr;
    });
}

void StopWebServer()
{
    if (!gModule)
        return;
    const bool hasFinished = gModule->Finish();
    Component<IWebServerModule>::Provide(nullptr);
    if (hasFinished)
        gModule = nullptr;
    else
        (void)gModule.release();
}
