// Settings that decide which clients may connect, what they may open, which programs start, or
// where the engine writes files.
#pragma once
#include <string>

bool IsGuardedSetting(const std::string& name);  // clients on other machines may write such a setting only if they may be development hosts
