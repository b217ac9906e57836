// Packed version numbers as text: 0x08214002 is 8.2.1a2.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <string>

enum VersionTextMode : int32_t {
    kVersionText = 0,       // stage and build only if it isn't a release; the fix number only if it isn't 0
    kVersionMajorMinor = 1,
    kVersionWithFix = 2,    // always with the fix number, never with stage and build
    kVersionComplete = 3,
};

// The text has at most 12 characters.
extern "C" void VersionToPStr(uint32_t version, PStr text);
extern "C" void VersionToPStrEx(uint32_t version, PStr text, VersionTextMode mode);
std::string VersionToString(uint32_t version, VersionTextMode mode);
// Returns the length of the text. The buffer may be null; it is cleared, and receives the text only if bufferSize is
// greater than the length.
OUTSIDE_API extern "C" int32_t BuildVersionString(uint32_t version, VersionTextMode mode, OrNull<char*> buffer, int32_t bufferSize);
