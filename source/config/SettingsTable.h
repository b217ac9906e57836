// Every setting that is one number: its name, or the number by which CfgToken knows the name, and its default.
// A setting that is added gets its entry here, and is read at the start like the others.
#pragma once
#include "config/ConfigTypes.h"
#include <iterator>
#include <string_view>

struct SettingEntry {
    consteval SettingEntry(const char* settingName, int32_t value) : name(settingName), defaultValue(value) {}
    consteval SettingEntry(int32_t tokenNumber, int32_t value) : number(tokenNumber), defaultValue(value) {}
    consteval SettingEntry(QuadChar typeOfAllThatFollow) : type(typeOfAllThatFollow) {}

    QuadChar type = 0;
    int32_t number = 0;
    std::string_view name;
    int32_t defaultValue = 0;
};

inline constexpr SettingEntry kSettings[] = {
    {kCfgBool},
    {"activeXUseStandardExecSystem", 1}, {"addBulletCastInWDTMutation", 1}, {"allowNoLockingForEvents", 1},
    {"allowOpenFPOfInstanceKQs", 0}, {"allowPreallocsInDll", 0}, {"allowStaticKQRefInstanceDragDrop", 0},
    {"AnxiousMemoryDeallocation", 0},
    {"autoDeployOnKQRun", 1}, {"autoPreallocate", 0}, {"autoResizeScrollbars", 1},
    {"callLibNodeMayHaveJQClassParams", 0}, {"closeConfKQOnBDClose", 1}, {"controlPropertyPages", 1},
    {"DbgSkipAssertIdentsAndKQsMatch", 1}, {"DebugSimScripting", 0}, {"debugVHDL", 0},
    {"dontGiveInstanceKQsTitles", 0}, {"doObjPathChecking", 1}, {"drawFPTermArrow", 1}, {"DropSubsystemsAsHexlet", 1},
    {"editInMultipleContexts", 1}, {"enableCFileHashCaching", 0}, {"enableFileRedirection", 0},
    {"enableKQBasedProviders", 1}, {"enableLadder", 0}, {"enablePsuedoPathCaching", 0}, {"enableStatechartInCore", 0},
    {"enableWCharPathCaching", 1}, {"enableWireTracing", 0}, {"ExecHiliteTracing", 0},
    {"expressLeaveWizardsOpenAfterLaunch", 0}, {"ExternalNodeDebugging", 0}, {"ExternalNodesEnabled", 0},
    {"fastTypeProp", 1}, {"FindSpaceOnCreate", 1}, {"fpgaProfileContext", 0}, {"GenericsAreGo", 0},
    {"graphReadsAttributes", 1}, {"helpServerEnabled", 1}, {"honorOffScreenSettings", 1}, {"inhibitDLLUnload", 0},
    {"int64Enabled", 1}, {"ipConstantsEnabled", 0}, {"JQNotebookBehaviorEnabled", 0},
    {"JQNotebookCrappyWindowSuppressionEnabled", 0}, {"launchNewWorkspaceOnStart", 0}, {"NewStyleNodeDebug", 1},
    {"pinPlotLegendLeft", 0}, {"preAllocateStringsUIEnabled", 0}, {"preAllocateUIEnabled", 0},
    {"preloadSCScriptingKQs", 0}, {"preloadSimScriptingKQs", 1}, {"printCGenFileAndLineNumbers", 0},
    {"promptToSaveNewProjects", 0}, {"quickMenuProperties", 0}, {"recursiveTypesEnabled", 0},
    {"reorderUIDsAtSave", 0}, {"resizeObjectsOnBlockDiagram", 0}, {"runSCSemanticCheck", 1},
    {"scCodeGenUseCaseStructure", 0}, {"scInlineTopLevelGraphAttr", 1}, {"serviceLocatorEnabled", 1},
    {"serviceLocatorLocalOnly", 0}, {"ShowAllKQsInErrorWindow", 0}, {"showConfKQFrontPanel", 0},
    {"showDefaultErrorHandlingDebugBtn", 0}, {"showExePathInWindowTitle", 0}, {"showFlagsInProjectTree", 0},
    {"showFullPathOfInstanceKQs", 0}, {"showHardwareDetails", 0}, {"ShowHiddenLibraryItems", 0},
    {"showHiddenUserDefinedRefnumClasses", 0}, {"ShowLoadProgressDialog", 1}, {"showSaveAllWithChangesInProject", 0},
    {"SimShowCompanionDiag", 0}, {"skipAllLaunchKQs", 0}, {"skipSVNFolders", 1}, {"smartProbesEnabled", 0},
    {"sourceOnlyEnabled", 1}, {"sourceOnlyEnvironment", 0}, {"sourceOnlyRemoveAdjacentObjFile", 1},
    {"stressCompactObjHeap", 0}, {"suppressAllProgressProcs", 0}, {"suppressFileDlgForMissingKQs", 0},
    {"suppressPopups", 0}, {"TimeTriggeredVariableEnabled", 1}, {"unattended", 0}, {"UnveilJQClassesRT", 1},
    {"UnwiredRecomendedWarning", 0}, {"UseDefaultNumDisplayFormat", 1}, {"useIPInfoInJQEmbedded", 0},
    {"UseMarketingSplash", 0}, {"useOldLibInterfaceInJQEmbedded", 0}, {"usePropPageForFormatting", 1},
    {"VariableQtDialog", 1}, {"viewHiddenLib", 0}, {"viewLadderBD", 0}, {"whileLoopSharedCloneOptions", 0},
    {"XTraceAll", 0}, {"XTraceHexlet", 0}, {"ZQNSkipDiagram", 0}, {19, 1}, {29, 1}, {35, 0}, {65, 0}, {75, 0},
    {76, 1}, {77, 1}, {83, 1}, {109, 1}, {111, 0}, {112, 0}, {113, 0}, {116, 0}, {117, 1}, {132, 1}, {138, 0},
    {165, 0}, {169, 0}, {170, 1}, {187, 1}, {189, 1}, {192, 0}, {193, 0}, {197, 1}, {208, 0}, {225, 0}, {226, 0}, {236, 0}, {238, 0},
    {244, 1}, {247, 0}, {248, 1}, {264, 0}, {276, 0}, {288, 1}, {320, 0}, {328, 1}, {331, 1}, {340, 1}, {341, 0},
    {342, 1}, {343, 1}, {344, 1}, {345, 1}, {347, 1}, {348, 0}, {349, 1}, {350, 0}, {351, 0}, {352, 0}, {353, 0},
    {356, 0}, {361, 0}, {363, 0}, {388, 1}, {391, 1}, {392, 0}, {393, 0}, {400, 0}, {412, 1}, {414, 0}, {415, 0},
    {416, 0}, {417, 1}, {418, 1}, {419, 0}, {420, 0}, {426, 1}, {449, 0}, {455, 0}, {459, 0}, {471, 0}, {472, 0},
    {473, 0}, {486, 0}, {490, 0}, {510, 1}, {513, 1}, {515, 0}, {516, 0}, {517, 0}, {518, 0}, {529, 1}, {545, 1},
    {546, 1}, {547, 0}, {548, 0}, {561, 0xFFD742}, {564, 0}, {565, 1}, {566, 0}, {567, 1},

    {kCfgI32},
    {"asynchWiresEnabled", 2}, {"compileOptimizeFlags", 0}, {"disableCrossLinkWarningDlgs", 0},
    {"extFuncCatching", 1}, {"FindSpaceCreateZone", 150}, {"maxSizeToPutInConglomerate", 0},
    {"numStatusItemsToLog", 0}, {"probatixOptions", 0}, {"projectInternalOptions", 192},
    {"subTypeSubKQInputsEnabled", 1}, {"VisaSelectionIndex", 1}, {105, 1000}, {114, 0}, {115, 0}, {168, 0}, {265, 41},
    {283, 25000}, {329, 10000}, {330, 10000}, {368, 50}, {421, 0}, {422, 0}, {424, 32}, {425, 16}, {450, 10000}, {508, 0}, {562, 10000},

    {kCfgColor},
    {106, 0xFFFF00}, {107, 0xFF0000}, {519, 0x000000}, {520, 0x0000FF}, {521, 0x000000}, {522, 0x0000FF},
    {523, 0x0000FF}, {524, 0x842AFF}, {525, 0x969696}, {526, 0x009999}, {527, 0xC80061}, {528, 0x208900},
};
