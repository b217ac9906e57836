// Tables, trees, lists, texts, keys and file selection.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

// Describes the data of tables, trees, lists, keys and file dialogs as constant recipes, each a
// cluster or array under a typedef. On first request, Build walks the recipe from front to back:
// GetRowColUnsignedCTD has four nodes, a typedef, its cluster and two U32 members. The order of
// members is part of the type, so moving one changes the descriptor. Enum texts count from 0,
// which makes "Idle" 3 in GetFeedlinkStatusTD. GetPathBrowseAttrTD takes its mode from
// GetSelectModeTD, so a change there shows up here too.
CATALOGUE_TD(GetRowColUnsignedCTD, Typedef("JQRowAndColumnUnsignedTypeDef.ctl", Cluster(nullptr, U32("Row"), U32("Column"))))
CATALOGUE_TD(GetRowColSignedCTD, Typedef("JQRowAndColumnTypeDef.ctl", Cluster(nullptr, I32("Row"), I32("Column"))))
CATALOGUE_TD(GetTopLeftTreeNodeTD, Typedef("JQNodeAndColumnTypeDef.ctl", Cluster("Top Left", Str("Node"), I32("Column"))))
CATALOGUE_TD(GetSelectionTD, Typedef("JQSelectionTypeDef.ctl", Cluster(nullptr, U32("Selection Start"), U32("Selection End"))))
CATALOGUE_TD(GetComboBoxStrsAndValsTD, Typedef("JQComboBoxStrsAndValuesArrayTypeDef.ctl", Array("Strings and Values", Cluster(nullptr,
             Str("String"), Str("Value")))))
CATALOGUE_TD(GetSparseRingStrsAndValsTD, Typedef("JQStringsAndValuesArrayTypeDef.ctl", Array("Strings and Values", Cluster(nullptr,
             Str("String"), EXT("Value")))))
CATALOGUE_TD(GetKeyNavTD, Typedef("JQKeyNavTypeDef.ctl", Cluster(nullptr, Bool("Control"), Bool("Shift"), Str("Key"))))
CATALOGUE_TD(GetActionKeyBindTD, Typedef("JQKeyTypeDef.ctl", Cluster(nullptr, Bool("Focus"), Bool("Control"), Bool("Shift"), Str("Key"))))
CATALOGUE_TD(GetPathBrowseAttrTD, Typedef("JQBrowseOptionsTypeDef.ctl", Cluster("Browse Options", Str("Prompt"), Str("Match Pattern"),
             Copy(GetSelectModeTD), Pathname("Start Path"), Str("Pattern Label"), Str("Button Text"))))
CATALOGUE_TD(GetFeedlinkStatusTD, Typedef("JQFeedlinkStatusTypeDef.ctl", Cluster(nullptr, Enum(U32("Code"), "Invalid Status",
             "Unconnected", "Active", "Idle", "Error", "Connecting"), Str("Text"))))
