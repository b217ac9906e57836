// The folders in which the build puts what tests load. The build writes them into a small source for each program instead of command
// lines. So the command lines are the same in every clone, and all clones share the compiler's results.
#pragma once
#include <string>

extern const char gBuildFolder[];
extern const char gSourceFolder[];
extern const char gProgramName[];

inline std::string PlaceOf(const char* kind) { return std::string(gBuildFolder) + "/" + kind + "/" + gProgramName; }

// A text can directly follow these macros, as it could follow another text: UNIT_FILES "/sum.kq"
#define CODE_BLOCKS PlaceOf("code") + ""
#define UNIT_FILES PlaceOf("units") + ""
#define TEST_MODULES PlaceOf("modules") + ""
#define TEST_OBJECTS PlaceOf("objects") + ""
#define EXAMPLES std::string(gBuildFolder) + "/examples"
#define ENGINE_TEXTS std::string(gBuildFolder) + "/resources/rtapp.rsc"
#define ERROR_TEXTS std::string(gSourceFolder) + "/resources/errors"
#define ENGINE_PROGRAM (std::string(gBuildFolder) + "/engine").c_str()
