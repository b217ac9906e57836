// The web server: a library from outside, and the modules that lie beside it.
#pragma once
#include "external/ModuleEntries.h"
#include "files/paths/PathRef.h"
#include "hyx/osdep/Locks.h"
#include <mutex>

// The library's object, which is compiled apart: the order of its functions never changes, and it has no destructor.
class IWebServer {
public:
    virtual void Start(const char* root, const char* configFile, Bool32 reserved) = 0;
    virtual void Stop() = 0;
    virtual void End() = 0;  // after Stop
    virtual uint32_t Status() = 0;
    virtual MgErr GetRootPath(char* path, int32_t size) = 0;
    virtual MgErr SetRootPath(const char* path) = 0;
    virtual MgErr GetLogging(char* path, int32_t size, OrNull<Bool32*> isOn) = 0;
    virtual MgErr SetLogging(Bool32 on) = 0;
    virtual MgErr SetLogPath(const char* path) = 0;
    virtual uint32_t Value() = 0;
    virtual MgErr SetValue(uint32_t value) = 0;
    virtual uint32_t Port() = 0;
    virtual MgErr SetPort(uint32_t port) = 0;

protected:
    ~IWebServer() = default;
};

// Any thread. What starts or stops the server has the lock for as long as that takes; nobody waits for the main loop meanwhile.
class WebServerLibrary {
public:
    // Loads the library, if it isn't there, then every module of the folder. A module that is missing or too old stops nobody.
    // Folders and file are given as the library gets them.
    [[nodiscard]] MgErr Start(const PathRef& root, const PathRef& modules, const PathRef& configFile);
    void Stop();
    void Unload();  // once nobody uses what the library or its modules have made

    // The answer of the running server. Nobody waits: without a server, and while it starts or stops, this is the other one.
    template <class Question, class Answer> Answer Ask(Question question, Answer otherwise)  // question(IWebServer&)
    {
        const std::unique_lock hold(m_lock, std::try_to_lock);
        return hold && m_server ? CallModule([&] { return question(*m_server); }, otherwise) : otherwise;
    }

private:
    [[nodiscard]] MgErr Load();

    fq::hyx::osdep::CriticalSection m_lock;
    IWebServer* m_server = nullptr;
};

// The files of the web server by their place in the engine's texts.
enum WebServerFile : int16_t { kWebServerConfig = 1, kWebServerFolder = 2, kWebServerModules = 3, kWebServerLibrary = 4 };
std::string WebServerFileName(WebServerFile file);
