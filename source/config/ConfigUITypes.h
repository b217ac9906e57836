// Registers the types of settings that belong to editions with a screen: colours, rectangles and fonts.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"

// Must be started after the configuration manager, and stopped before it.
BasicService* ConfigUITypesService();

// Checks a colour: 0x00RRGGBB, or 0x01000000 plus the number of a system colour. Returns 0 for an invalid colour, except
// that the number after the last system colour is returned unchanged. *valid, which may be null, tells whether the colour is
// valid.
uint32_t ConfigCheckColor(uint32_t color, OrNull<Bool32*> valid);

// Functions that create and describe fonts. A platform without fonts leaves them null; every font is then 0 and has no name.
struct FontStyle {
    uint8_t name[256];  // a Pascal string
    int16_t size;
    uint16_t style;
    int16_t weight;
};
struct FontImports {
    uint32_t (*newFont)(const FontStyle& style);
    void (*getFontInfo)(uint32_t font, FontStyle* style);
};
extern FontImports gFontImports;
