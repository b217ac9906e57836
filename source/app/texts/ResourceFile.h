// Where the engine's own resource file lies.
#pragma once
#include "files/paths/PathRef.h"

PathRef ResourceFilePath();  // whether it is there or not
