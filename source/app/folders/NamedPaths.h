// Folders that keep their name wherever the engine is installed: what is saved can name them in place of their path.
#pragma once
#include "core/MgErr.h"

namespace jqNamedPathRefs {
inline constexpr char kResource[] = "jq_resource", kMainKQLib[] = "jq_main_kqlib", kTemporaryDirectory[] = "jq_temp";
MgErr Register();  // after InitStandardFolders; the names end with the path manager
}  // namespace jqNamedPathRefs
