// Program units, classes, links and items of projects.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

CATALOGUE_TD(GetKQMethSigTD, Cluster("Signature", I16("RetVal Idx"), Array("Params", Cluster("Param", I16("Input Idx"), I16("Output Idx")))))
CATALOGUE_TD(GetKQMetricsTD, Cluster("Metrics", U32("# nodes"), U32("# signals"), U32("# structures"), U32("# diagrams"), U32("diag depth"),
             U32("# controls"), U32("# indicators"), U32("# inputs"), U32("# outputs"), U32("# global reads"), U32("# global writes"),
             U32("# local reads"), U32("# local writes"), U32("# attr reads"), U32("# attr writes"), U32("# cins"), U32("# dlls"),
             U32("diagram width"), U32("diagram height")))
CATALOGUE_TD(GetConPaneDataTD, Cluster("ConPaneData", I16("resID"), I16("permutation"), I32("funcode"),
             Array("termAry", Cluster(nullptr, U32("flags"), Array("typedesc", I16()), Str("name")))))
CATALOGUE_TD(GetPolyInstClustArrayTD, Array(nullptr, Cluster(nullptr, Pathname("KQPath"), Str("Menu Name"), Str("Selector Name"))))
CATALOGUE_TD(GetUDClassMutationRecordTD, Cluster("Mutation Record", Copy(GetJQLibraryVersionTD, "Library Version"), U8("Old Name Index"),
             Variant("Class Default Data"), Array("Cluster Order Map", U32()), Str("Parent Name"), Pathname("Parent Path"),
             U32("Quormex Version"), Str("User Comments"), U8("Mutation Flags"), U8("Parent Old Name Index"), U16("Parent Levels Added"),
             U16("Parent Levels Removed")))
CATALOGUE_TD(GetVersionStateClustTD, Cluster(nullptr, Copy(GetJQLibraryVersionTD, "Library Version"), Variant("State")))

// Results of reading a file's link information
CATALOGUE_TD(GetOldReadLinkInfoRetVal, Array(nullptr, Cluster(nullptr, Pathname("path"),
             Enum(U32("type"), "Instrument", "Control", "CIN", "External subroutine", "Shared library", "Run-time menu", "Help file",
                  "Palette menu", "Polymorphic KQ", "Library"),
             U32("iState"), U16("iStyle"), U16("wStyle"), U16("buttons"), U32("kqflags"), U32("kqflags2"), Array("links", U32()))))
CATALOGUE_TD(GetReadLinkInfoRetVal, Array(nullptr, Cluster(nullptr, Pathname("path"), Str("delimited name"), Copy(GetJQFileTypeEnum),
             U32("iState"), U16("iStyle"), U16("wStyle"), U16("buttons"), U32("kqflags"), U32("kqflags2"), Array("links", U32()))))
CATALOGUE_TD(GetLoadSaveWarnHistoryTD, Array(nullptr, Cluster(nullptr, Enum(U32("Operation"), "Load", "SFP"), Str("SFP Target Version"),
             Pathname("Top-Level Item"), Array("Type Strings", Str()), Array("Item Strings", Str()),
             Array("Classes", Enum(U32("Class"), "Cross-link", "Preformatted", "Resource-backed")))))

// Implementation of a control, from the innermost type outwards
CATALOGUE_TD(GetImpTypeTD, I32())
CATALOGUE_TD(GetImpInfoTD, Cluster(nullptr, Copy(GetImpTypeTD), Pathname()))
CATALOGUE_TD(GetImpListEntryTD, Cluster(nullptr, Copy(GetImpInfoTD), Array(nullptr, I32()), Array(nullptr, Str()), I32(), I32()))
CATALOGUE_TD(GetCTLImpInfoTD, Cluster(nullptr, Array(nullptr, Cluster(nullptr, Array(nullptr, Copy(GetImpListEntryTD)), I32(), I32())),
             Bool(), U32()))

CATALOGUE_TD(GetDCOOpDataFlagsDiagTD, Cluster("udf", U32("flg"), Ptr("oRt"), U32("eof")))

// Items of projects and their variables
CATALOGUE_TD(GetJQProjectItemFQIMTD, Cluster("FQIM", Str("Item URL"), Str("Item ID"), I32("Item Index"), Str("Specific Type")))
CATALOGUE_TD(GetJQProjectItemFQIMArrTD, Array(nullptr, Copy(GetJQProjectItemFQIMTD)))
CATALOGUE_TD(GetVariableTD, Cluster("Variable", Str("Name"), Cluster("TypeDesc", Variant()), Str("Type"), Str("Typedefs"),
             Array("Attribs", Cluster("Cluster", Str("Attrib"), Str("Value"))), Array("FeaturePacks", Str("String"))))
