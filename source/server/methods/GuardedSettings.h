// Settings that decide who comes, what he may open, what starts, or where the engine writes.
#pragma once
#include <string>

bool IsGuardedSetting(const std::string& name);  // from elsewhere only machines that may be development hosts write it
