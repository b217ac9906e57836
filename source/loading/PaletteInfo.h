// What menus of program units show about a unit, read from its file. Main thread.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "types/core/descriptors/TDR.h"

class PathRef;
class TMTypeList;

struct PaletteInfo {
    AutoDSHandle<UHandle> icon, icon8;             // a handle is null if the unit doesn't have that item
    TDR connectorPane, controlPane, indicatorPane;
    AutoDSHandle<UHandle> strings, helpPath, helpTag, title;
    bool hasExamples = false;
    bool isInstance = false;
};

// Reads from the bytes of a unit's file. The handle is always disposed of. `version` is the file's.
[[nodiscard]] MgErr ReadKQInfoForPalette(PaletteInfo* info, uint32_t version, UHandle fileGivenAway, OrNull<TMTypeList*> types);
[[nodiscard]] MgErr ReadKQInfoForPalette(const PathRef& file, PaletteInfo* info, uint32_t version);
