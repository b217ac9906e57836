// Characters of a file as they are: no size stands before them.
#pragma once
#include "files/manager/FileManager.h"
#include "text/strings/LString.h"

// So many, or with -1 all that there are. Without a text they are only passed over. kEndOfFileErr: there were fewer, or all
// were asked for; the text has them.
[[nodiscard]] MgErr ReadChars(File file, int32_t countOrAll, OrNull<LStrHandle*> text);
