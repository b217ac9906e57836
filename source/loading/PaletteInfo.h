// What menus of program units show of one unit, read out of its file. Main thread.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "types/core/descriptors/TDR.h"

class PathRef;
class TMTypeList;

struct PaletteInfo {
    AutoDSHandle<UHandle> icon, icon8;             // each handle is null when the unit has none
    TDR connectorPane, controlPane, indicatorPane;
    AutoDSHandle<UHandle> strings, helpPath, helpTag, title;
    bool hasExamples = false;
    bool isInstance = false;
};

// From the bytes of a unit's file, which are disposed of in any case. Version is the file's; types may be null.
[[nodiscard]] MgErr ReadKQInfoForPalette(PaletteInfo* info, uint32_t version, UHandle fileGivenAway, OrNull<TMTypeList*> types);
[[nodiscard]] MgErr ReadKQInfoForPalette(const PathRef& file, PaletteInfo* info, uint32_t version);
