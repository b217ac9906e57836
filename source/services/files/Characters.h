// Reads plain characters from a file, without a size before them.
#pragma once
#include "files/manager/FileManager.h"
#include "text/strings/LString.h"

// Reads `countOrAll` characters, or everything that is left if it is -1. Without `text` they are skipped. Returns
// kEndOfFileErr if there were fewer, or if everything was requested; the text then holds what was read.
[[nodiscard]] MgErr ReadChars(File file, int32_t countOrAll, OrNull<LStrHandle*> text);
