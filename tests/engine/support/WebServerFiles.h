// Puts the module that stands in for the web server where the engine looks for the web server.
#pragma once
#include "platform/FileSystem.h"
#include "support/Places.h"
#include <cstdlib>
#include <filesystem>

inline uint16_t PortForViewers() { return uint16_t(std::atoi(getenv("WEB_SERVER_PORT"))); }  // as the module for panels says it

inline std::filesystem::path ResourceFolder() { return std::filesystem::path(RootFolder()) / "c/fq-rt/system"; }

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
