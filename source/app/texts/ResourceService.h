// The engine's own resource file, with its texts, their language and the extensions of files; and that of the application
// that the engine is built into. Without them the built-in texts serve.
#pragma once
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"
#include <string>

IServiceObject* GetJQResourceService();  // where its resource file lies depends on the target's language
MgErr CloseBoundApp();                   // the application's own file can be replaced then

// What follows the engine's name where it is shown: empty for a plain release.
TEST_API const std::string& GetTypeBanner();
