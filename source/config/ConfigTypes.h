// The types of settings: what the value pointer of CfgGetDefault and CfgWrite points to, and the text in the file.
#pragma once
#include "core/Types.h"

using SettingType = QuadChar;  // one of those below, which say what the value is
constexpr QuadChar kCfgBool = MakeQuadChar("Bool");      // int32_t, 0 or not                   True
constexpr QuadChar kCfgI32 = MakeQuadChar("I32 ");       // int32_t                             -12
constexpr QuadChar kCfgF32 = MakeQuadChar("F32 ");       // float                               1.500000
constexpr QuadChar kCfgStdString = MakeQuadChar("NStr"); // std::string                         "text"

// A handle is passed itself, not its address, and is resized to the value: it must exist.
constexpr QuadChar kCfgPStr = MakeQuadChar("PStr");      // handle of a Pascal string           "text"
constexpr QuadChar kCfgI32List = MakeQuadChar("I32L");   // handle: int32_t count, int32_t[]    1;2;3
constexpr QuadChar kCfgCPStr = MakeQuadChar("CPSt");     // CPStrHandle                         "a;b"
constexpr QuadChar kCfgCPStrEscaped = MakeQuadChar("ECPS");  // the same; items may hold ";"    "a\;b;c"
constexpr QuadChar kCfgPathList = MakeQuadChar("PLst");  // handle: int32_t count, Path[]       "/c/a;/c/b"
constexpr QuadChar kCfgPStr255 = MakeQuadChar("P255");   // PStr, a pointer to 256 bytes        "text"
constexpr QuadChar kCfgLStr = MakeQuadChar("LStr");      // read: LStrHandle, may be null;      "text"
                                                         // write: the handle itself
// Reading replaces the items of the first, and adds to those of the others.
constexpr QuadChar kCfgStdStringVector = MakeQuadChar("NStV");         // std::vector<std::string>   "a;b"
constexpr QuadChar kCfgStdStringVectorEscaped = MakeQuadChar("ENSV");  // the same; ";" is escaped   "a\;b;c"
constexpr QuadChar kCfgPathRefList = MakeQuadChar("PRfL");             // std::list<PathRef>         "/c/a;/c/b"

constexpr QuadChar kCfgPath = MakeQuadChar("Path");      // PathRef: a Path itself, not null    /c/a
constexpr QuadChar kCfgPathPtr = MakeQuadChar("Pthp");   // Path; null makes one on reading     /c/a

constexpr QuadChar kCfgColor = MakeQuadChar("Colr");     // uint32_t                            00ff0000
constexpr QuadChar kCfgRect = MakeQuadChar("Rect");      // Rect                                1,2,3,4
constexpr QuadChar kCfgFont = MakeQuadChar("Font");      // uint32_t                            "Courier" 12 BI
