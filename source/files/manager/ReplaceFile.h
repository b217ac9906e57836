#pragma once
#include "files/paths/PathRef.h"
#include <span>

// Writes a whole file. The new content is complete, and on the disk, before it takes the place of the old one: after an error that
// is as it was. kPermissionErr: it is read-only, or no file.
[[nodiscard]] MgErr ReplaceFile(ConstPath path, std::span<const uint8_t> content);
