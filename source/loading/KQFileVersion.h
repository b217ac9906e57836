// Which version of the engine saved a unit's file. Only this engine's own version loads.
#pragma once
#include "core/Types.h"

constexpr uint32_t kKQFileVersion = 0x10008000;

constexpr QuadChar kKQHeaderResource = MakeQuadChar("JQSR");
constexpr QuadChar kDefaultsResource = MakeQuadChar("DFDS");  // of the data space
constexpr QuadChar kKQObjectHeaderResource = MakeQuadChar("LSRO");  // of a file with compiled code only

// Both answer 0 or a LoadErrorCode.
[[nodiscard]] int32_t GetKQFileVersion(int32_t resId, int32_t resFile, uint32_t* version);
[[nodiscard]] int32_t CheckVersionWord(uint32_t version, OrNull<Bool32*> isCurrent);
int32_t CompareWithCurrentVersion(uint32_t version);
constexpr bool IsCurrentVersion(uint32_t version) { return version == kKQFileVersion; }

[[nodiscard]] MgErr ReadEditorVersionResource(int32_t resFile, int32_t resId, OrNull<uint32_t*> version);  // of 'vers', usually 4
