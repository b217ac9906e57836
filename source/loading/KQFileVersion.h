// The version of the engine that saved a unit's file. Only files of this engine's own version can be loaded.
#pragma once
#include "core/Types.h"
#include "loading/LoadError.h"

constexpr uint32_t kKQFileVersion = 0x10008000;

constexpr QuadChar kKQHeaderResource = MakeQuadChar("JQSR");
constexpr QuadChar kDefaultsResource = MakeQuadChar("DFDS");  // default values of the data space
constexpr QuadChar kKQObjectHeaderResource = MakeQuadChar("LSRO");  // header of a file that holds only compiled code

[[nodiscard]] LoadErrorCode GetKQFileVersion(int32_t resId, int32_t resFile, uint32_t* version);
[[nodiscard]] LoadErrorCode CheckVersionWord(uint32_t version, Bool32* isCurrent);
LoadErrorCode CompareWithCurrentVersion(uint32_t version);
constexpr bool IsCurrentVersion(uint32_t version) { return version == kKQFileVersion; }

// Reads a 'vers' resource, usually number 4.
[[nodiscard]] MgErr ReadEditorVersionResource(int32_t resFile, int32_t resId, uint32_t* version);
