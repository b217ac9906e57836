// Graphs and charts: scales, plots, cursors, annotations. Similar records have slightly
// different labels; stored programs rely on them, so they must not be unified.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

namespace recipe {
consteval auto Point(const char* label, OrNull<const char*> x = "X", OrNull<const char*> y = "Y") { return Cluster(label, DBL(x), DBL(y)); }
consteval auto Ramp(OrNull<const char*> label) { return Array(label, Cluster(nullptr, DBL(), U32())); }
}  // namespace recipe

CATALOGUE_TD(GetXScaleInfoTD, Cluster(nullptr, U8("X Scale Fit"), Cluster("Xo and delta X", DBL("Xo"), DBL("delta X")), U8("X style"),
             Cluster("X Format & Precision", U8("X Format"), U8("X Precision")),
             Cluster("X Range", DBL("X Minimum"), DBL("X Maximum"), DBL("X Increment")), Bool("X Flipped"), U8("X Mapping Mode"),
             Bool("X Editable")))
CATALOGUE_TD(GetYScaleInfoTD, Cluster(nullptr, U8("Y Scale Fit"), Cluster("Yo and delta Y", DBL("Yo"), DBL("delta Y")), U8("Y Style"),
             Cluster("Y Format & Precision", U8("Y Format"), U8("Y Precision")),
             Cluster("Y Range", DBL("Y Minimum"), DBL("Y Maximum"), DBL("Y Increment")), Bool("Y Flipped"), U8("Y Mapping Mode"),
             Bool("Y Editable")))
CATALOGUE_TD(GetZScaleInfoTD, Cluster(nullptr, Bool("Interpolate Color"), U32("Low Color"), U32("High Color"), Ramp("Color Array"),
             U8("Z Scale Fit"), Cluster("Zo and delta Z", DBL("Zo"), DBL("delta Z")), U8("Z Style"),
             Cluster("Z Format & Precision", U8("Z Format"), U8("Z Precision")),
             Cluster("Z Range", DBL("Z Minimum"), DBL("Z Maximum"), DBL("Z Increment")), Bool("Z Flipped"), U8("Z Mapping Mode"),
             Bool("Z Editable")))
CATALOGUE_TD(GetColScaleInfoTD, Cluster(nullptr, Bool("Interpolate Color"), U32("Low Color"), U32("High Color"), Ramp("Color Array"),
             U8("Style"), Cluster("Format & Precision", U8("Format"), U8("Precision")),
             Cluster("Range", DBL("Minimum"), DBL("Maximum"), DBL("Increment")), Bool("Flipped"), U8("Mapping Mode"), Bool("Editable")))
CATALOGUE_TD(GetScaleInfoTD, Cluster(nullptr, U8("Style"), Cluster("Format & Precision", U8("Format"), U8("Precision")),
             Cluster("Range", DBL("Minimum"), DBL("Maximum"), DBL("Increment")), Bool("Flipped"), U8("Mapping"), Bool("Editable")))
CATALOGUE_TD(GetRamp1DTD, Ramp(nullptr))
CATALOGUE_TD(GetGridColorsTD, Cluster(nullptr, U32("X Color"), U32("Y Color")))
CATALOGUE_TD(GetXYPointTD, Point("XYPoint"))
CATALOGUE_TD(GetGraphPlotTD, Cluster(nullptr, U32("Plot Color"), U8("Plot Interpolation"), U8("Point Style"), U8("Line Style"),
             U32("Fill/Pt. Color"), U8("Line Width"), U8("Bar Plot Style"), I16("Fill To")))
CATALOGUE_TD(GetGraphCursorTD, Cluster(nullptr, Str("Cursor Name"), U32("Cursor Color"), U8("Cursor Style"), U8("Cursor Point Style"),
             Bool("Cursor Name Visible"), Bool("Allow Drag"), U32("Cursor Locked"), U32("Cursor Plot"), I32("Cursor Index"),
             Point("Cursor Position", "Cursor X", "Cursor Y")))

// Lists of cursors and annotations, from the oldest form to the newest
CATALOGUE_TD(GetGraphCursorListTD, Array(nullptr, Cluster(nullptr, Str("Name"), U32("Color"), U8("Hair Style"), U8("Point Style"),
             Bool("Name Visible"), Bool("Trackable"), U32("Lock Style"), U32("Plot Number"), I32("Marker Index"), Point("Location"))))
CATALOGUE_TD(GetNewGraphCursorListTD, Array(nullptr, Cluster(nullptr, Str("Name"), U32("Color"), U8("Style"), U8("Point Style"),
             Bool("Name Visible"), Bool("Allow Drag"), U32("Lock Style"), U32("Plot"), I32("Index"), Point("Position"))))
CATALOGUE_TD(GetNewGraphCursorList80TD, Array(nullptr, Cluster(nullptr, Str("Name"), U32("Color"), U8("Style"), U8("Point Style"),
             Bool("Name Visible"), Bool("Allow Drag"), U32("Cursor Mode"), I32("Plot"), I32("Index"), Point("Position"), U32("X Scale"),
             U32("Y Scale"), Array("Watch Plots", I32()), Bool("Watch All Plots"), I32("Plot Area"))))
CATALOGUE_TD(GetGraphAnnotationListTD, Array(nullptr, Cluster(nullptr, Str("Name"), U32("Color"), U8("Style"), U8("Point Style"),
             Bool("Name Visible"), Bool("Allow Drag"), U32("Annotation Mode"), I32("Plot"), I32("Index"), Point("Position"),
             U32("X Scale"), U32("Y Scale"), Bool("Show Arrow"), Bool("Lock Name"), I32("Plot Area"))))
CATALOGUE_TD(GetGraphCursorList80b80TD, Typedef("JQCursorListTypeDef.ctl", Array(nullptr, Cluster(nullptr, Str("Name"), U32("Color"),
             U8("Style"), U8("Point Style"), Bool("Name Visible"), Bool("Allow Drag"), U32("Cursor Mode"), I32("Plot"), I32("Index"),
             Point("Position"), U32("X Scale"), U32("Y Scale"), Array("Watch Plots", I32()), Bool("Watch All Plots"), I32("Plot Area"),
             Point("Label Offset")))))
CATALOGUE_TD(GetGraphAnnotationList80b80TD, Typedef("JQAnnotationListTypeDef.ctl", Array(nullptr, Cluster(nullptr, Str("Name"),
             U32("Color"), U8("Style"), U8("Point Style"), Bool("Name Visible"), Bool("Allow Drag"), U32("Annotation Mode"), I32("Plot"),
             I32("Index"), Point("Position"), U32("X Scale"), U32("Y Scale"), Bool("Show Arrow"), Bool("Lock Name"), I32("Plot Area"),
             Point("Label Offset")))))

// Ranges, scales and formats of numbers
CATALOGUE_TD(GetRangeTD, Typedef("JQMinMaxIncTypeDef.ctl", Cluster(nullptr, DBL("Minimum"), DBL("Maximum"), DBL("Increment"))))
CATALOGUE_TD(GetScaleRangeTD, Typedef("JQRangeTypeDef.ctl", Cluster(nullptr, DBL("Minimum"), DBL("Maximum"), DBL("Increment"),
             DBL("Minor Increment"), DBL("Start"))))
CATALOGUE_TD(GetSclPosTD, Typedef("JQScalePositionTypeDef.ctl", Cluster(nullptr, DBL("Start"), DBL("Range"))))
CATALOGUE_TD(GetX0deltaXTD, Typedef("JQOffsetAndMultiplierTypeDef.ctl", Cluster(nullptr, DBL("Offset"), DBL("Multiplier"))))
CATALOGUE_TD(GetAbsTimePrivTD, Typedef("JQMinMaxIncTimestampTypeDef.ctl", Cluster(nullptr, Timestamp("Minimum"), Timestamp("Maximum"),
             DBL("Increment"))))
CATALOGUE_TD(GetOutOfRangeActTD, Typedef("JQOutOfRangeActionTypeDef.ctl", Cluster(nullptr, U8("OutOfRngActMin"), U8("OutOfRngActMax"),
             U8("OutOfRngActInc"))))
CATALOGUE_TD(GetNumFormatPrecisionTD, Typedef("JQFormatAndPrecisionTypeDef.ctl", Cluster(nullptr, U8("Format"), U8("Precision"))))
CATALOGUE_TD(GetPropFixedPointRepBitsTD, Typedef("JQFixedPointRepBitsTypeDef.ctl", Cluster("Fixed-Point Type (Bits)", Bool("Signed"),
             U32("Word Length"), I32("Integer Word Length"))))
CATALOGUE_TD(GetPropFixedPointRepRangeTD, Typedef("JQFixedPointRepRangeTypeDef.ctl", Cluster("Fixed-Point Type (Range)", DBL("Range Min"),
             DBL("Range Max"), DBL("Delta"))))
