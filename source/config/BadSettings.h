// Settings whose text isn't a value of their type, such as 1 where True or False is expected.
#pragma once
#include "platform/OrNull.h"
#include <string>

using BadSettingHandler = void (*)(const std::string& explanation);
// The handler is called once for each bad setting, on the thread that reads it first. Without one, the explanation is reported as a warning.
void SetBadSettingHandler(OrNull<BadSettingHandler> handler);
