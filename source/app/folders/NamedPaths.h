// Names for folders that are the same wherever the engine is installed. Saved data can contain such a name in
// place of the folder's path.
#pragma once
#include "core/MgErr.h"

namespace jqNamedPathRefs {
inline constexpr char kResource[] = "jq_resource", kMainKQLib[] = "jq_main_kqlib", kTemporaryDirectory[] = "jq_temp";
MgErr Register();  // call after InitStandardFolders; the path manager removes the names when it ends
}  // namespace jqNamedPathRefs
