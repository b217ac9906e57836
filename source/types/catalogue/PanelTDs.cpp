// Objects on front panels, and panel editing.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

// Describes pens, sizes, colours, palette entries and other panel data as recipes without a
// typedef, so the structure alone defines each type. Member order counts: GetInt16SizeTD puts
// height before width, and GetInt16PositionTD puts top before left. An enum's integer is part of
// its type as well; the pen's "Mode" is a U16, while "Style" is a U32. Texts count from 0, so "Nor
// Exclusive Or" is 6, and a text put in the middle would renumber those after it. GetPenState1DTD
// and GetDragDataElement1DTD copy their elements from here and follow changes.
// GetPathBrowseAttrTD71 spells out its own modes, independent of GetSelectModeTD.
CATALOGUE_TD(GetPenStateTD, Cluster("Pen", U32("Foreground Color"), U32("Background Color"),
             Cluster("Fill Pattern", U8("Row 0"), U8("Row 1"), U8("Row 2"), U8("Row 3"), U8("Row 4"), U8("Row 5"), U8("Row 6"), U8("Row 7")),
             I16("Width"),
             Enum(U16("Mode"), "Copy", "Or", "Exclusive Or", "Bit Clear", "Not Copy", "Not Or", "Nor Exclusive Or", "Not Bit Clear"),
             Enum(U32("Style"), "Solid", "Dash", "Dot", "Dash Dot", "Dash Dot Dot"), Enum(U32("Fill Rule"), "Even Odd", "Winding"),
             Enum(U32("End Caps"), "Default", "Flat")))
CATALOGUE_TD(GetInt16SizeTD, Cluster(nullptr, I16("Height"), I16("Width")))
CATALOGUE_TD(GetInt16PositionTD, Cluster(nullptr, I16("Top"), I16("Left")))
CATALOGUE_TD(GetGrowInfoTD, Cluster(nullptr, Bool("Can Grow Horiz"), Bool("Can Grow Vert"), I16("Min Horiz"), I16("Min Vert"),
             I16("Max Horiz"), I16("Max Vert")))
CATALOGUE_TD(GetCtlColorsArrTD, Array(nullptr, Cluster(nullptr, U32(), U32())))
CATALOGUE_TD(GetAddMultItemsTD, Array("Items", Cluster("Item", Str("Left Cell String"), Array("Child Text", Str()), Str("Child Tag"),
             I32("Item Indent"), Bool("Child Only?"), I32("Glyph Index"))))
CATALOGUE_TD(GetDragDataElementTD, Cluster(nullptr, Str("data name"), Variant("drag data")))
CATALOGUE_TD(GetPathBrowseAttrTD71, Cluster("Browse Options", Str("Prompt"), Str("Match Pattern"),
             Enum(U32("Mode"), "existing file", "new file", "new or existing file", "existing dir", "new dir", "new or existing dir",
                  "existing file (use QPAKs)", "new file (use QPAKs)", "new or existing file (use QPAKs)",
                  "new or existing file or directory (use QPAKs)"),
             Pathname("Start Path"), Str("Pattern Label")))
CATALOGUE_TD(GetPaletteMenuInfoTD, Array(nullptr, Cluster("palette item information",
             Enum(U32("Palette Item Type"), "Submenu", "KQ", "Express KQ", "Built In", "Empty"), Str("short name"), Str("Item name"),
             Pathname("file path"), Array("image", U8()))))
CATALOGUE_TD(GetWizardDataTD, Cluster("Wizard Data", I32("Wizard ID"), I32("Wizard Version"), I32("Wizard Data Version"),
             Str("Wizard Data String")))
CATALOGUE_TD(GetToolKitInfoTD, Cluster(nullptr, Str("Creator"), Str("Toolkit"), I32("Version")))
