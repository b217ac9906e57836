// The types of settings that come from the editions with a screen: colours, rectangles and fonts.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"

// Starts after the configuration manager and stops before it; whoever starts it sees to that.
BasicService* ConfigUITypesService();

// 0x00RRGGBB, or 0x01000000 plus the number of a system colour. What is no colour gives 0, except for the number
// behind the last one. *valid, which may be null, tells.
// color: 0x00RRGGBB, or 0x01000000 plus the number of a system colour.
uint32_t ConfigCheckColor(uint32_t color, OrNull<Bool32*> valid);

// What makes and describes fonts. A platform without fonts leaves this empty: every font is 0 then, and has no name.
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
