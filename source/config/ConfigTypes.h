// The types of settings. The table gives the type that the value pointer of CfgGetDefault and CfgWrite points to, and an
// example of the text in the file.
#pragma once
#include "core/Types.h"

using SettingType = QuadChar;  // one of the constants that follow
constexpr QuadChar kCfgBool = MakeQuadChar("Bool");      // int32_t, 0 or not                   True
constexpr QuadChar kCfgI32 = MakeQuadChar("I32 ");       // int32_t                             -12
constexpr QuadChar kCfgF32 = MakeQuadChar("F32 ");       // float                               1.500000
constexpr QuadChar kCfgStdString = MakeQuadChar("NStr"); // std::string                         "text"

// For these handle types, pass the handle itself, not its address. The handle must exist; reading resizes it to fit the
// value.
constexpr QuadChar kCfgPStr = MakeQuadChar("PStr");      // handle of a Pascal string           "text"
constexpr QuadChar kCfgI32List = MakeQuadChar("I32L");   // handle: int32_t count, int32_t[]    1;2;3
constexpr QuadChar kCfgCPStr = MakeQuadChar("CPSt");     // CPStrHandle                         "a;b"
constexpr QuadChar kCfgCPStrEscaped = MakeQuadChar("ECPS");  // CPStrHandle; items may hold ";"     "a\;b;c"
constexpr QuadChar kCfgPathList = MakeQuadChar("PLst");  // handle: int32_t count, Path[]       "/c/a;/c/b"
constexpr QuadChar kCfgPStr255 = MakeQuadChar("P255");   // PStr, a pointer to 256 bytes        "text"
constexpr QuadChar kCfgLStr = MakeQuadChar("LStr");      // read: LStrHandle, may be null;      "text"
                                                         // write: the handle itself
// Reading a kCfgStdStringVector replaces its items. Reading one of the other two lists appends to it.
constexpr QuadChar kCfgStdStringVector = MakeQuadChar("NStV");         // std::vector<std::string>   "a;b"
constexpr QuadChar kCfgStdStringVectorEscaped = MakeQuadChar("ENSV");  // std::vector<std::string>; ";" is escaped   "a\;b;c"
constexpr QuadChar kCfgPathRefList = MakeQuadChar("PRfL");             // std::list<PathRef>         "/c/a;/c/b"

constexpr QuadChar kCfgPath = MakeQuadChar("Path");      // PathRef, or a Path that isn't null   /c/a
constexpr QuadChar kCfgPathPtr = MakeQuadChar("Pthp");   // Path; reading creates one if null   /c/a

constexpr QuadChar kCfgColor = MakeQuadChar("Colr");     // uint32_t                            00ff0000
constexpr QuadChar kCfgRect = MakeQuadChar("Rect");      // Rect                                1,2,3,4
constexpr QuadChar kCfgFont = MakeQuadChar("Font");      // uint32_t                            "Courier" 12 BI
