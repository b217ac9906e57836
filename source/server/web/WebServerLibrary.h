// The web server: an outside library, and the modules in a folder beside it.
#pragma once
#include "external/ModuleEntries.h"
#include "files/paths/PathRef.h"
#include "hyx/osdep/Locks.h"
#include <mutex>

// The library's object. The library is compiled separately, so the order of the functions can't
// change, and there is no virtual destructor.
class IWebServer {
public:
    virtual void Start(const char* root, const char* configFile, Bool32 reserved) = 0;
    virtual void Stop() = 0;
    virtual void End() = 0;  // call after Stop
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

// Any thread may call. Functions that start or stop the server hold the lock all that time; no
// thread waits for the main loop meanwhile.
class WebServerLibrary {
public:
    // Loads the library, unless it is loaded already, then all modules in the folder, and starts
    // the server. Modules that are missing or too old are skipped. root and configFile are passed
    // on to the library.
    [[nodiscard]] MgErr Start(const PathRef& root, const PathRef& modules, const PathRef& configFile);
    void Stop();
    void Unload();  // call when no object of the library or its modules is in use

    // Returns question(IWebServer&). Never waits: if there is no server, or it is just starting or
    // stopping, the result is `otherwise`.
    template <class Question, class Answer> Answer Ask(Question question, Answer otherwise)
    {
        const std::unique_lock hold(m_lock, std::try_to_lock);
        return hold && m_server ? CallModule([&] { return question(*m_server); }, otherwise) : otherwise;
    }

private:
    [[nodiscard]] MgErr Load();

    fq::hyx::osdep::CriticalSection m_lock;
    IWebServer* m_server = nullptr;
};

// The names of the web server's files, by their index in the engine's texts.
enum WebServerFile : int16_t { kWebServerConfig = 1, kWebServerFolder = 2, kWebServerModules = 3, kWebServerLibrary = 4 };
std::string WebServerFileName(WebServerFile file);
