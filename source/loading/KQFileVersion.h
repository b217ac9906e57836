// Which version of the engine saved a unit's file. Only this engine's own version loads.
#pragma once
#include "core/Types.h"
#include "loading/LoadError.h"

constexpr uint32_t kKQFileVersion = 0x10008000;

constexpr QuadChar kKQHeaderResource = MakeQuadChar("JQSR");
constexpr QuadChar kDefaultsResource = MakeQuadChar("DFDS");  // of the data space
constexpr QuadChar kKQObjectHeaderResource = MakeQuadChar("LSRO");  // of a file with compiled code only

[[nodiscard]] LoadErrorCode GetKQFileVersion(int32_t resId, int32_t resFile, uint32_t* version);
[[nodiscard]] LoadErrorCode CheckVersionWord(uint32_t version, Bool32* isCurrent);
LoadErrorCode CompareWithCurrentVersion(uint32_t version);
constexpr bool IsCurrentVersion(uint32_t version) { return version == kKQFileVersion; }

[[nodiscard]] MgErr ReadEditorVersionResource(int32_t resFile, int32_t resId, uint32_t* version);  // of 'vers', usually 4
