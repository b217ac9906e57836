// Where the build puts what tests load. The places stand in a small source that the build writes for each program, not on
// command lines: so these are the same in every clone, and all of them share what the compiler made.
#pragma once
#include <string>

extern const char gBuildFolder[];
extern const char gSourceFolder[];
extern const char gProgramName[];

inline std::string PlaceOf(const char* kind) { return std::string(gBuildFolder) + "/" + kind + "/" + gProgramName; }

// A text may stand right behind them, as behind another text: UNIT_FILES "/sum.kq"
#define CODE_BLOCKS PlaceOf("code") + ""
#define UNIT_FILES PlaceOf("units") + ""
#define TEST_MODULES PlaceOf("modules") + ""
#define TEST_OBJECTS PlaceOf("objects") + ""
#define EXAMPLES std::string(gBuildFolder) + "/examples"
#define ENGINE_TEXTS std::string(gBuildFolder) + "/resources/rtapp.rsc"
#define ERROR_TEXTS std::string(gSourceFolder) + "/resources/errors"
#define ENGINE_PROGRAM (std::string(gBuildFolder) + "/engine").c_str()
