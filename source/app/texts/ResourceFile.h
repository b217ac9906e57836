// The path of the engine's own resource file.
#pragma once
#include "files/paths/PathRef.h"

PathRef ResourceFilePath();  // returns the path even if the file doesn't exist
