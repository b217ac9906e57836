// Puts the module that stands in for the web server where the engine looks for the web server.
#pragma once
#include "platform/FileSystem.h"
#include "support/Places.h"
#include <cstdlib>
#include <filesystem>
#include <fstream>

inline std::filesystem::path ResourceFolder() { return std::filesystem::path(RootFolder()) / "c/fq-rt/system"; }

// What the web server has noted in its file of that name: "calls", "config" or "port". Empty if it hasn't been started.
inline std::string NoteOfWebServer(const char* name)
{
    std::ifstream file(ResourceFolder() / "webserver" / name);
    return {std::istreambuf_iterator<char>(file), {}};
}
inline uint16_t PortForViewers() { return uint16_t(std::atoi(NoteOfWebServer("port").c_str())); }

inline void InstallWebServerLibrary()
{
    std::filesystem::copy_file(TEST_MODULES "/webserver.out", ResourceFolder() / "webserver.out", std::filesystem::copy_options::skip_existing);
}

inline void InstallWebServer()
{
    const std::filesystem::path modules = ResourceFolder() / "webserver/modules";
    std::filesystem::create_directories(modules);
    std::filesystem::copy_file(TEST_MODULES "/webpanels.out", modules / "webpanels.out", std::filesystem::copy_options::skip_existing);
    InstallWebServerLibrary();
}
