// Opens the engine's own resource file, which holds its texts, their language and file extensions, and the
// resource file of the application that the engine is built into. Without these files the built-in texts are
// used.
#pragma once
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"
#include <string>

IServiceObject* GetJQResourceService();  // the location of the resource file depends on the target's language
MgErr CloseBoundApp();                   // the application's file can be replaced afterwards

// Returns the text shown after the engine's name. It is empty for a plain release.
TEST_API const std::string& GetTypeBanner();
