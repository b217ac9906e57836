// Places, sizes, colours, fonts and images.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

namespace recipe {
consteval auto Rect(const char* label, OrNull<const char*> left, OrNull<const char*> top, OrNull<const char*> right, OrNull<const char*> bottom)
{
    return Cluster(label, I16(left), I16(top), I16(right), I16(bottom));
}
consteval auto Image()
{
    return Cluster("Image data", I32("image type"), I32("image depth"), Array("image", U8()), Array("mask", U8()), Array("colors", U32()),
                   Rect("Rectangle", "left", "top", "right", "bottom"));
}
}  // namespace recipe

CATALOGUE_TD(GetRectTD, Typedef("JQRectTypeDef.ctl", Rect("Rectangle", "left", "top", "right", "bottom")))
CATALOGUE_TD(GetPointTD, Typedef("JQPointTypeDef.ctl", Cluster("Point", I16("Horizontal"), I16("Vertical"))))
CATALOGUE_TD(GetPoint32TD, Typedef("JQPoint32TypeDef.ctl", Cluster("Point32", I32("Horizontal"), I32("Vertical"))))
CATALOGUE_TD(GetCtlBoundsTD, Typedef("JQBoundsTypeDef.ctl", Cluster(nullptr, U32("Width"), U32("Height"))))
CATALOGUE_TD(GetCtlPositionTD, Typedef("JQPositionTypeDef.ctl", Cluster(nullptr, I32("Left"), I32("Top"))))
CATALOGUE_TD(GetDblCTD, Typedef("JQPointDoubleTypeDef.ctl", Cluster(nullptr, DBL("Cursor X"), DBL("Cursor Y"))))
CATALOGUE_TD(GetMonitors1DTD, Typedef("JQAllMonitorsDisplayTypeDef.ctl", Array(nullptr, Cluster(nullptr,
             Rect("Bounds", "Left", "Top", "Right", "Bottom"), I16("Depth")))))
CATALOGUE_TD(GetFontTD, Typedef("JQFontTypeDef.ctl", Cluster(nullptr, Str("Font Name"), U16("Size"), Bool("Bold"), Bool("Italic"),
             Bool("Underline"), Bool("Strikeout"), U32("Color"))))
CATALOGUE_TD(GetFGBGColorsTD, Typedef("JQForegroundBackgroundColorsTypeDef.ctl", Cluster(nullptr, U32("FG Color"), U32("BG Color"))))
CATALOGUE_TD(GetTextColorsTD, Typedef("JQTextColorsTypeDef.ctl", Cluster(nullptr, U32("Text Color"), U32("Background Color"))))
CATALOGUE_TD(GetGridColTD, Typedef("JQMajorAndMinorColorsTypeDef.ctl", Cluster(nullptr, U32("Major Color"), U32("Minor Color"))))
CATALOGUE_TD(GetTickColorsTD, Typedef("JQTickColorsTypeDef.ctl", Cluster(nullptr, U32("Tick Color"), U32("Minor Tick Color"))))
CATALOGUE_TD(GetPrintMarginTD, Typedef("JQPrintingMarginsTypeDef.ctl", Cluster(nullptr, SGL("Top"), SGL("Left"), SGL("Bottom"),
             SGL("Right"), Enum(U8("Measurement System"), "Inches", "cm"))))
CATALOGUE_TD(GetPictMouseTD, Typedef("JQMouseTypeDef.ctl", Cluster(nullptr, Cluster("Mouse Position", I32("X"), I32("Y")),
             Cluster("Mouse Modifiers", Bool("Button Down"), Bool("Shift Mod"), Bool("Menu Mod"), Bool("Option Mod")))))
CATALOGUE_TD(GetImageDataTD, Typedef("imagedata.ctl", Image()))
CATALOGUE_TD(GetGetImageArrayTD, Array(nullptr, Image()))
CATALOGUE_TD(GetLibIconDataTD, Cluster(nullptr, Copy(GetImageDataTD), Copy(GetImageDataTD)))
CATALOGUE_TD(GetJQConflictChoiceTD, Cluster("Choice", Str("Name"), Image()))
