#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

// Program units
CATALOGUE_TD(GetKQTypeTD, Enum(U32("KQ Type"), "invalid KQ type", "Standard KQ", "Control KQ", "Global KQ", "Polymorphic KQ",
             "Configuration KQ", "SubSystem", "Facade KQ", "Method KQ", "Statechart Diagram KQ"))
CATALOGUE_TD(GetKQExecStateTD, Enum(U32("KQ exec state"), "Bad", "Idle", "Run top level", "Running"))
CATALOGUE_TD(GetKQPriorityEnumTD, Enum(U32("Priority"), "invalid priority", "background priority", "normal priority",
             "above normal priority", "high priority", "time critical priority", "subroutine"))
CATALOGUE_TD(GetKQEClassEnumTD, Enum(U32("Preferred Execution System"), "invalid execution system", "user interface", "standard",
             "instrument i/o", "data acquisition", "other 1", "other 2", "same as caller"))
CATALOGUE_TD(GetReentrancyTypeTD, Enum(U16("Reentrancy Type"), "Share clones between instances",
             "Preallocate clone for each instance"))
CATALOGUE_TD(GetJQDocLockStateTD, Enum(U32("KQ Lock State"), "invalid lock state", "Not Locked", "Locked (No Password)",
             "Password-protected"))
CATALOGUE_TD(GetTempLockStateOp, Enum(U32("operation"), "set", "commit", "cancel"))
CATALOGUE_TD(GetCtrlKQTypeTD, Enum(U32("Control KQ Type"), "not a control KQ", "control", "typedef", "strict typedef"))
CATALOGUE_TD(GetTypedefTypeTD, Enum(U32("Typedef Type"), "not a typedef", "typedef", "strict typedef", "class private data"))
CATALOGUE_TD(GetWiringRuleTD, Enum(U16("Wire Rule"), "Invalid Wire Rule", "Required", "Recommended", "Optional",
             "Dynamic Dispatch"))
CATALOGUE_TD(GetJQStatechartAmalGTypeTD, Enum(U8("Statechart Library Amalgamation Type"), "SubDiagKQ"))

// Libraries, link information and dependency gathering
CATALOGUE_TD(GetJQLibraryItemScopeTD, Enum(U32("source scope"), "invalid scope", "public", "private", "protected", "community"))
CATALOGUE_TD(GetReadLinkInclusion, Enum(U32("inclusion"), "Include all", "Run time only", "Run time only (No typedefs & polys)"))
CATALOGUE_TD(GetDependDynDispTD, Enum(U8("Dynamic dispatching?"), "No dynamic dispatch KQs", "Include nearest implementation",
             "Include all overrides"))
CATALOGUE_TD(GetDependRentrantClonesTD, Enum(U8("Reentrant clones?"), "Include the clone KQ",
             "Include the original reentrant KQ instead of the clone KQ",
             "Include both the original reentrant KQ and the clone KQ"))
CATALOGUE_TD(GetDependCommentedOutTD, Enum(U8("Commented out diagrams?"),
             "Only include commented out diagrams if diagram already loaded", "Never include commented out diagrams",
             "Always include commented out diagrams"))

// Files
CATALOGUE_TD(GetJQFileTypeEnum, Typedef("FQ_FileType.jqlib", "JQFileType.ctl", Enum(U32("type"), "Invalid file", "Unknown type",
             "Instrument", "Control", "Polymorphic KQ", "Project", "Library", "JQClass", "Wiglet", "Hexlet", "Shared library",
             ".NET assembly", "ActiveX interface", "CIN", "Run-time menu", "Palette menu", "Help file", "QPAK",
             "Hexlet Edit Dependency", "Class Private Data Control", "Statechart", "Quantiq .m file", "Ladder Diagram", "JQLibp")))

// The application
CATALOGUE_TD(GetAppTargCPUTD, Enum(U32("ApplicationCPUTarget"), "invalid CPU target", "Motorola 68K", "PowerPC", "Intel x86",
             "SPARC", "PA-RISC", "MIPS", "Alpha", "ARM", "AMD/Intel x64"))
CATALOGUE_TD(GetAppTargOSTD, Enum(U32("ApplicationOSTarget"), "invalid OS target", "Mac OS", "Windows 3.1", "Windows 95/NT",
             "Solaris 1", "Solaris 2", "HP-UX", "PowerMAX", "Linux", "Irix", "Rhapsody", "BeOS", "AIX", "OSF1", "VxWorks",
             "PharLap", "Carbon", "RTX", "Windows x64", "Linux x64"))
CATALOGUE_TD(GetAppKindTD, Enum(U32("ApplicationKind"), "invalid app kind", "Development System", "Run Time System",
             "Student Edition", "Embedded Quormex", "Reserved", "Custom"))

// Front-panel windows of program units
CATALOGUE_TD(GetKQFPStateTD, Enum(U32("FP Window State"), "Invalid", "Standard", "Closed", "Hidden", "Minimized", "Maximized"))
CATALOGUE_TD(GetKQFPBehaviorTD, Enum(U32("FP Behavior"), "Invalid", "Default", "Floating", "Floating/Auto-Hide", "Modal"))
CATALOGUE_TD(GetKQFPRuntimePosTypeTD, Enum(U32("FP Run-Time Position"), "Unchanged", "Centered", "Maximized", "Minimized",
             "Custom"))
CATALOGUE_TD(GetKQFPScaleModeTD, Enum(U16("Scale Mode"), "No Scaling", "Scale All Objects", "Scale Single Object"))

// Controls, panes and their parts
CATALOGUE_TD(GetControlDisableTD, Enum(U8("Control Disabled Status"), "Enabled", "Disabled", "Disabled and Grayed Out"))
CATALOGUE_TD(GetSplitterSizingTD, Enum(U16("Splitter Sizing Mode"), "Sticks Top/Left", "Sticks Bottom/Right", "Proportional"))
CATALOGUE_TD(GetPaneBackgroundModeEnumTD, Enum(U16("BackgroundMode"), "Stretch", "Center", "Tile"))
CATALOGUE_TD(GetPaneScrollbarVisibilityTD, Enum(U16("Scrollbar Visibility"), "Always On", "Always Off", "Off While Running"))
CATALOGUE_TD(GetTwistyTypeTD, Enum(U32("Expand/Contract Symbol"), "None", "Quormex", "Mac OS", "Windows", "Default"))
CATALOGUE_TD(GetOldTwistyTypeTD, Enum(U32("Twisty Type"), "None", "JQ", "Mac", "Win", "Default"))
CATALOGUE_TD(GetHierarchyLineVisEnumTD, Enum(U32("Hierarchy Line Visibility States"), "Visible", "Invisible", "OS Default"))
CATALOGUE_TD(GetTabSizeTD, Enum(U32("Tab Size"), "Size Tabs To Contents", "Size All Tabs to Largest Tab", "Fixed Tab Size"))
CATALOGUE_TD(GetTabLocationTD, Enum(U32("Tab Location"), "Top", "Bottom", "Left", "Right"))
CATALOGUE_TD(GetTabLayoutTD, Enum(U32("Tab Layout Type"), "Text Only", "Image Only", "Text - Image", "Image - Text"))
CATALOGUE_TD(GetPageEnabledStateTD, Enum(U32("Page Enabled State"), "Page Enabled", "Page Disabled", "Page Disabled & Grayed"))
CATALOGUE_TD(GetRingFlavorEnumTD, Enum(U32("Ring Flavor"), "Text Ring", "Pict Ring", "Text and Pict Ring"))
CATALOGUE_TD(GetSelectModeTD, Enum(U32("select mode"), "existing file", "new file", "new or existing file", "existing dir",
             "new dir", "new or existing dir", "existing file (use QPAKs)", "new file (use QPAKs)",
             "new or existing file (use QPAKs)", "new or existing file or directory (use QPAKs)", "existing dir (use QPAKs)",
             "new dir (use QPAKs)", "new or existing dir (use QPAKs)", "existing file or dir", "new file or dir",
             "new or existing file or dir", "existing file or dir (use QPAKs)", "new file or dir (use QPAKs)"))
CATALOGUE_TD(GetDragModeTD, Enum(U32("drag mode"), "copy or move", "copy only", "move only"))
CATALOGUE_TD(GetTextVerticalArrangementEnumTD, Enum(U16("Arrangement"), "None", "Stacked", "Clockwise", "Counterclockwise"))
CATALOGUE_TD(GetJustificationTD, Enum(U16("Justification"), "Left", "Center", "Right"))

// Graphs
CATALOGUE_TD(GetAutoProjectionTD, Enum(U16("Auto Projection Mode"), "None", "Perspective", "Orthographic"))
CATALOGUE_TD(GetCDGraphTypeTD, Enum(U16("Optional Plane"), "None", "Nyquist", "Nichols", "S Plane", "Z Plane"))

// Panel editing
CATALOGUE_TD(GetAlignSelectionTD, Enum(U32("Align Selection Types"), "Top Edges", "Vertical Centers", "Bottom Edges", "Left Edges",
             "Horizontal Centers", "Right Edges"))
CATALOGUE_TD(GetDistributeSelectionTD, Enum(U32("Align Selection Types"), "Top Edges", "Vertical Centers", "Bottom Edges",
             "Vertical Gap", "Vertical Compress", "Left Edges", "Horizontal Centers", "Right Edges", "Horizontal Gap",
             "Horizontal Compress"))

// Printing and image export
CATALOGUE_TD(GetPrintFormatEnumTD, Enum(U32("Print Format"), "Custom", "Standard", "Using Panel", "Using SubKQ", "Complete"))
CATALOGUE_TD(GetPrintMethodsEnum, Enum(U32("Print Methods"), "Standard", "PostScript", "Bitmap"))
CATALOGUE_TD(GetPrintOrientationEnum, Enum(U32("Page Orientation"), "Portrait", "Landscape", "Rotated Portrait",
             "Rotated Landscape"))
CATALOGUE_TD(GetCaptionLabelTD, Enum(U16("Print Label"), "Label", "Caption", "Caption[Label]"))
CATALOGUE_TD(GetPrintHTMLImgEnumTD, Enum(U32("HTML Image Format"), "PNG", "JPEG", "GIF"))
CATALOGUE_TD(GetExportImageTypeTD, Enum(U32("Export Image Type"), "BMP", "EPS", "EMF", "PICT"))
CATALOGUE_TD(GetExportImageTargetTD, Enum(U32("Export Image Target"), "File", "Clipboard"))
CATALOGUE_TD(GetImageFormatEnumTD, Enum(U32("Image Format"), "PNG", "JPEG", "GIF", "BMP"))
CATALOGUE_TD(GetImgDataToFmtTD, Enum(U32("Image Data to Formatted Byte Array"), "PNG", "JPEG", "EMF"))

// Events of the user interface
CATALOGUE_TD(GetJQEventTypeTD, Typedef("jqeventtype.ctl", Enum(U32("Event Type"), "Null", "Timeout", "App Instance Close",
             "App Instance Close?", "Autoscale Range Change", "Cell Edit", "Cell Edit?", "Cursor Grab", "Cursor Grab?",
             "Cursor Move", "Cursor Release", "Data Change", "Direction Change", "Display State Change", "Drag Ended", "Drag Enter",
             "Drag Leave", "Drag Over", "Drag Source Update", "Drag Starting", "Drag Starting?", "Drop", "Exec State Change",
             "Key Down", "Key Down?", "Key Repeat", "Key Repeat?", "Key Up", "Listbox Double Click", "Menu Activation?",
             "Menu Selection (App)", "Menu Selection? (App)", "Menu Selection (User)", "Mouse Down", "Mouse Down?", "Mouse Enter",
             "Mouse Leave", "Mouse Move", "Mouse Up", "FQ Security User Change (App)", "Pane Size", "Panel Close", "Panel Close?",
             "Panel Resize", "Plot Attribute Change", "Scale Range Change", "Shortcut Menu Activation?",
             "Shortcut Menu Selection (App)", "Shortcut Menu Selection? (App)", "Shortcut Menu Selection (User)",
             "Tree Double Click", "Tree Drag", "Tree Drag?", "Tree Drop", "Tree Drop?", "Tree Item Close", "Tree Item Close?",
             "Tree Item Open", "Tree Item Open?", "Value Change")))

// Scene windows, viewports and cameras
CATALOGUE_TD(GetSceneWindowStateTD, Enum(U16("BackgroundMode"), "Open", "Minimized", "Maximized", "Hidden"))
CATALOGUE_TD(GetSceneViewPortModeEnumTD, Enum(U16("Viewport Mode"), "Inherit Value", "Use Current Value"))
CATALOGUE_TD(GetCameraControllerEnumTD, Enum(U16("Camera Controller"), "None", "Spherical", "Flying", "Oriented"))

// Drawing and shading
CATALOGUE_TD(GetSceneShadeModelEnumTD, Enum(U16("Shade Model"), "Inherit Value", "Flat", "Smooth"))
CATALOGUE_TD(GetSceneColorModeEnumTD, Enum(U16("Color Mode"), "Inherit Material", "Use entire Material", "Ignore Ambient",
             "Ignore Diffuse", "Ignore Specular", "Ignore Emission", "Ignore Ambient and Diffuse"))
CATALOGUE_TD(GetSceneFogEnumTD, Enum(U16("Fog Function"), "Inherit Fog", "No Fog", "Linear Fog", "Exponential Fog",
             "Exponential Square Fog"))
CATALOGUE_TD(GetSceneFaceCullingModeEnumTD, Enum(U16("Face Culling Mode"), "Inherit Value", "No Culling", "Cull Back Face",
             "Cull Front Face", "Cull Both Faces"))
CATALOGUE_TD(GetSceneFrontfaceModeEnumTD, Enum(U16("Front Face Mode"), "Inherit Value", "Counterclockwise", "Clockwise"))
CATALOGUE_TD(GetSceneDrawStyleModeEnumTD, Enum(U16("Draw Style Mode"), "Inherit Value", "Points", "Wireframe", "Polygons"))
CATALOGUE_TD(GetSceneOnOffEnumTD, Enum(U16("Inheritance Mode"), "Inherit Value", "Off", "On"))
CATALOGUE_TD(GetSceneBindingModeEnumTD, Enum(U16("Binding Mode"), "Overall", "Per Primitive", "Per Vertex", "Binding Off"))
CATALOGUE_TD(GetSceneDrawModeEnumTD, Enum(U16("Draw Mode"), "Points", "Lines", "Line Strip", "Line Loop", "Triangles",
             "Triangle Strip", "Triangle Fan", "Quads", "Quad Strip", "Polygon"))
CATALOGUE_TD(GetSceneObjectBillboardModeTD, Enum(U16("Billboard Mode"), "No Billboarding", "Axial", "Full"))

// Blending
CATALOGUE_TD(GetSceneBlendingSrcFunctionEnumTD, Enum(U16("Blending Function"), "Zero", "One", "Destination Color",
             "One Minus Destination Color", "Source Alpha", "One Minus Source Alpha", "Destination Alpha",
             "One Minus Destination Alpha", "Source Alpha Saturate"))
CATALOGUE_TD(GetSceneBlendingDstFunctionEnumTD, Enum(U16("Dest Blending Function"), "Zero", "One", "Source Color",
             "One Minus Source Color", "Source Alpha", "One Minus Source Alpha", "Destination Alpha",
             "One Minus Destination Alpha"))
CATALOGUE_TD(GetSceneBlendingBinEnumTD, Enum(U16("Blending Bin"), "Normal Bin", "Opaque Bin", "Transparent Bin"))

// Textures
CATALOGUE_TD(GetSceneTextureGeneratorModeEnumTD, Enum(U16("Generator Mode"), "Off", "Linear", "Spherical"))
CATALOGUE_TD(GetSceneTextureApplyModeEnumTD, Enum(U16("Apply Mode"), "As a Decal", "With Modulation", "With Blending",
             "As a replacement"))
CATALOGUE_TD(GetSceneTextureFilterModeEnumTD, Enum(U16("Filter Mode"), "No Filtration", "Linear Filtration",
             "Simple Mipmap Filtration", "Bilinear Filtration", "Trilinear Filtration"))
CATALOGUE_TD(GetSceneWrapModeEnumTD, Enum(U16("Wrap Mode"), "Clamp", "Repeat"))
CATALOGUE_TD(GetSceneTextAxisTD, Enum(U8("Plane"), "X-Y", "Y-Z", "X-Z", "Reversed X-Y", "Reversed Y-Z", "Reversed X-Z", "Screen"))
CATALOGUE_TD(GetSceneTextVertAlignTD, Enum(U8("Vertical Alignment"), "Top", "Bottom", "Center", "Base Line", "Bottom Base Line"))
CATALOGUE_TD(GetSceneTextHorizAlignTD, Enum(U8("Horizontal Alignment"), "Left", "Right", "Center"))

// I/O variables and network streams
CATALOGUE_TD(GetIOVariableModeTD, Enum(U8("I/O Variable Mode"), "I/O Variable", "I/O Alias"))
CATALOGUE_TD(GetIOVariableDirectionTD, Enum(U8("I/O Variable Direction"), "Input", "Output"))
CATALOGUE_TD(GetIOVariableLocalAccessModeTD, Enum(U8("IOV Local Access Mode"), "Scanned", "Direct"))
CATALOGUE_TD(GetStreamStateTD, Enum(U16("Stream State"), "Unlinked", "Stopped", "Started", "Flushing"))

// Shared variables
CATALOGUE_TD(GetVariableScalingTypeTD, Enum(U16("ScalingType"), "Linear", "Square Root", "Bitwise", "Invert", "Custom"))
CATALOGUE_TD(GetVariableLoggingStringFormatTD, Enum(U8("Variable Logging String Format"), "String", "HYX 7.1 Text", "HYX 7.1 Blob"))
CATALOGUE_TD(GetVariableAlarmOnTD, Enum(U16("AlarmOn"), "All", "Any"))
CATALOGUE_TD(GetVariableAlarmAckTypeTD, Enum(U16("AckType"), "Auto", "User", "None"))

// Data binding of front-panel objects
CATALOGUE_TD(GetWSQModeTD, Enum(U32("WSQMode"), "No WSQ", "Read", "Write", "Write & Read"))
CATALOGUE_TD(GetFeedlinkModeTD, Enum(U32("FeedlinkMode"), "No Feedlink", "Publish", "Subscribe", "Publish & Subscribe"))
CATALOGUE_TD(GetFPBBindingTypeTD, Enum(U32("FPBBindingType"), "Unbound", "Bound To WSQ URL", "Bound To Variable Shortcut"))
CATALOGUE_TD(GetTDNetworkVariableBindingAccessType, Enum(U32("Network Variable Binding Access Type"), "Read only", "Write only",
             "Read/write"))
