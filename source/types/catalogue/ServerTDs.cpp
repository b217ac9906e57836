// Data that the engine's servers and libraries exchange.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

namespace recipe {
// Describes connection, deployment and hardware error data, with larger descriptors assembled from
// smaller ones. Traffic is a recipe fragment of five nodes, spliced in at compile time;
// GetFPNetLoadTD uses it twice, for "dataout" and "datain", so both keep the same members. It sits
// in the recipe namespace, where the part names resolve and which CATALOGUE_TD opens inside each
// accessor. The clone map is built upwards: GetFPGAKQMapTD copies GetFPGAKQMapCoreTD, which copies
// the call chain and the UID map, so a change to either reaches the outer array.
consteval auto Traffic(const char* label) { return Cluster(label, Timestamp("t0"), U32("dt"), Array("bytes", U32())); }
}  // namespace recipe

// The element keeps one shape for every parameter: the value is held in a string and its type in
// an array of 16-bit numbers, so a new parameter type needs no change to this descriptor.
CATALOGUE_TD(GetFlatParamArrayTD, Array(nullptr, Cluster(nullptr, Str("name"), Array("type desc", I16()), Str("flat data"))))
CATALOGUE_TD(GetFPNetLoadTD, Array(nullptr, Cluster(nullptr, Str("KQ Name"), Str("Remote"), I32("Port"), Traffic("dataout"),
             Traffic("datain"))))
CATALOGUE_TD(GetFPConnStatusTD, Typedef("JQRemotePanelConnectionsTypeDef.ctl", Array(nullptr, Cluster(nullptr, Str("KQ Name"),
             Str("Remote"), Str("UserName"), I32("Port"), Enum(U32("Status"), "Viewing", "Waiting For Control", "Controlling"),
             Timestamp("Create Time"), Timestamp("Status Time"), Timestamp("Control End Time")))))
CATALOGUE_TD(GetPropMethParamInfoTD, Array("Property and Method Data Type and Return Value Info", Cluster(nullptr, I32("ODF ID"),
             Enum(U32("OMFunction type"), "Property", "Method"), Str("Return Type .gif name"), Array("Parameter Type .gif names", Str()))))
CATALOGUE_TD(GetLibDeploymentInfoTD, Cluster("lib deployment info", Bool("auto undeploy?"),
             Array(nullptr, Cluster(nullptr, Pathname("library path"), Str("target"))), Bool("hide progress dialog?")))
CATALOGUE_TD(GetJQLibraryVersionTD, Cluster(nullptr, U16("Major"), U16("Minor"), U16("Fix"), U16("Build")))

// Units that were cloned for programmable hardware, and the errors found there
CATALOGUE_TD(GetFPGAKQMapCoreIUseUIDMapTD, Array("IUse UID Map", Cluster("IUse UID Map", I32("Original IUse UID"), I32("Cloned IUse UID"))))
CATALOGUE_TD(GetFPGAKQMapCoreCallChainTD, Array("call chain", Cluster("Call Chain Element", I32("obj uid"), Str("KQ Name"),
             Pathname("Parent KQ Path"))))
CATALOGUE_TD(GetFPGAKQMapCoreTD, Cluster("Clone To Original Map", Pathname("original KQ path"), Str("original KQ name"), Pathname("clone KQ path"),
             Str("clone KQ name"), Copy(GetFPGAKQMapCoreCallChainTD), Copy(GetFPGAKQMapCoreIUseUIDMapTD)))
CATALOGUE_TD(GetFPGAKQMapTD, Array("KQ Mapping", Copy(GetFPGAKQMapCoreTD)))
CATALOGUE_TD(GetFPGAErrorCoreTD, Cluster("FPGA Error Report", I32("Error Code"), ObjRef(36, "Object Refnum"), Str("Object Name"),
             Array("Dynamic Text Tags", Cluster("Dynamic Text Tag", Str("Tag Name"), Str("Tag Value")))))
CATALOGUE_TD(GetFPGAErrorTD, Array("FPGA Error Report", Copy(GetFPGAErrorCoreTD)))
