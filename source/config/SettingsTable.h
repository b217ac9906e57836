// All settings that are a single number: the name, the number by which CfgToken knows the setting (if it has one), and the
// default. Add a row here for each new setting of this kind. Paths, texts and lists aren't in this table; CfgGetDefault
// reads them where they are used.
#pragma once
#include "config/CfgTokens.h"
#include "config/ConfigTypes.h"
#include <iterator>
#include <string_view>

struct SettingEntry {
    consteval SettingEntry(const char* settingName, int32_t value) : name(settingName), defaultValue(value) {}
    consteval SettingEntry(SettingNumber tokenNumber, int32_t value) : number(tokenNumber), defaultValue(value) {}
    consteval SettingEntry(SettingNumber tokenNumber, const char* settingName,
                           int32_t value) : number(tokenNumber), name(settingName), defaultValue(value) {}
    consteval SettingEntry(SettingType typeOfAllThatFollow) : type(typeOfAllThatFollow) {}

    QuadChar type = 0;
    int32_t number = 0;
    std::string_view name;
    int32_t defaultValue = 0;
};

inline constexpr SettingEntry kSettings[] = {
    {kCfgBool},
    {"accurateTimer", 0},  // timers are exact to the millisecond; the main loop then never sleeps
    {"AllowDeepRecursion", 0},  // calls may nest so deeply that memory can run out before they return
    {"AllowUndefinedSymbols", 0},  // external libraries are loaded even if symbols are missing
    {"AnxiousDisposeRTWriteHandle", 0},  // frees the memory of each message to a host at once
    {"AnxiousMemoryDeallocation", 0},  // runs free their memory when they end
    {"autoPreallocate", 0},  // new units have a clone for each caller from the start
    {"CheckHighWaterMarks", 0},  // blocks of memory never shrink
    {"checkQElements", 0},  // checks clumps before they run
    {"CheckSignaturesOnDownload", 0},  // what a host deploys must match the signatures in its list
    {"CoerceFromJqVariant", 0},  // variants count as convertible wherever types are compared
    {"CorrectLinkerPathCapitalization", 1},  // shows paths with the upper and lower case used on the disk
    {"createLogFile", 1},
    {"DAbortDialog", 1},  // raises an alert before an error ends the engine
    {"DbgSkipAssertIdentsAndKQsMatch", 1},  // classes don't check the names of their methods
    {"debugging", 0},  // writes more than failures to the console and the log
    {"debugkeys", 0},  // treats internal warnings as failures
    {"DebugPathRef", 0},  // paths check themselves
    {"DebugServerEnabled", 0},  // programs can be debugged from other machines
    {"DebugServerWaitOnLaunch", 0},  // programs wait for a debugger before they run
    {"DNSLookupEnabled", 1},  // shows peers by name instead of address
    {"DPrintfConsole", 1},  // writes all lines to the console, not only failures
    {"DPrintfLogging", 0},  // writes all lines to the log, too
    {"DPrintfToFile", 0},  // copies the log to dprintf.txt in the application's folder
    {"dumpLoadLog", 0},  // records each load in a file
    {"DWarnDialog", 0},  // warnings raise alerts
    {"DWarnDialogMultiple", 0},  // warnings that have occurred before raise alerts again
    {"DWarnDialogMultiples", 0},  // another name of DWarnDialogMultiple; takes precedence
    {"DWarnLogging", 1},  // writes warnings to the log
    {"editInMultipleContexts", 1},  // a unit can be changed even if two applications use it
    {"enableFileRedirection", 0},  // looks for files in the application's folder first
    {"EventLogging.EnableThreadTracing", 0},  // the event log also records threads
    {"ExecHiliteTracing", 0},  // highlighting in a debugger follows all units
    {"FilterExec", 0},  // only marked units run
    {"FPClientAllowed", 1},  // also asks development hosts for objects on panels
    {"GarbageCollectOnKQDispose", 1},  // disposing of a unit also deletes types that are no longer used
    {"HardWaitTimeCritical", 1},  // threads of the highest priority carry out timed waits themselves, to the millisecond
    {"HardWaitVeryHigh", 0},  // threads of the second highest priority do so, too
    {"honorOffScreenSettings", 1},  // if 0, setting 29 is turned off
    {"inhibitDLLUnload", 0},  // external libraries are never unloaded
    {"loadAlwaysSearches", 1},  // a name that wasn't found once is searched for again
    {"memoryChecking", 0},  // checks freed memory
    {"NewStyleNodeDebug", 1},  // selects how compiled code reads the marks of nodes
    {"NoTypeBanner", 0},  // has no effect
    {"preAllocateUIEnabled", 0},  // types may have a fixed size
    {"PrintTx", 0},  // prints the changes that hosts and panels make
    {"promoteDWarnInternals", 0},  // treats internal warnings as failures, whatever "debugkeys" says
    {"RelaxQualifiedNameMatching", 0},  // finds a library's unit by its own name, without the library's
    {"RemoteKQObjReady", 1},  // observers of a unit can follow its run
    {"RemoteObjHasOneRemoteChannel", 0},  // expects a single remote observer, so its changes aren't passed on to others
    {"RemotePanelRemoteKQObjReady", 0},  // observers can follow a unit's run even if panel clients see the unit
    {"ReportMovingKQLibKQs", 0},  // reports units of libraries that are loaded from another place than before
    {"ReportMovingKQs", 1},  // reports other units that are loaded from another place than before
    {"RT.DeployTypedefs", 1},  // deployments include the units' type definitions
    {"RTDownloadErrors", 0},  // asks the host for the texts of errors that this engine doesn't know
    {"RTTarget.DoNotLinkTypedefs", 0},  // doesn't look for type definitions
    {"RTTarget.PurgeStartupAppWhenDone", 0},  // closes the start-up application when it has ended
    {"RTTarget.StartupKQs.AutoLaunchAppInstance", 0},  // units that start with the engine get an application of their own
    {"RTUseMutexOptimizations", 1},  // looks up refnums without a lock
    {"scCodeGenUseCaseStructure", 0},  // kept for clients
    {"scInlineTopLevelGraphAttr", 1},  // kept for clients
    {"ServiceLocator.LazyInit", 0},  // contacts the service locator only when it is needed
    {"serviceLocatorEnabled", 1},  // debuggers can find programs through the service locator
    {"ShowHYXFeaturePacks", 0},  // programs see all attributes of variables
    {"silentDatalogConvert", 0},  // converts old datalogs without asking
    {"skipSVNFolders", 1},  // folders named ".svn" are not searched for units
    {"SocketSetReuseAddr", 0},  // a port can be reopened at once
    {"sourceOnlyEnabled", 1},  // units may keep their values as source only
    {"TDSanityChecking", 0},  // types check themselves
    {"TestMethodSerialization", 0},  // passes local changes through their byte form, too, to test it
    {"unattended", 0},  // no user is there to answer dialogs
    {"UsePublicCacheForInstCache", 1},  // all users share the cache of units that were generated for one use
    {"useAsyncDeviceCalls", 0},  // device drivers may complete calls later
    {"useOldData", 0},  // if both this and useOldDataOnArrays are set, panels keep values that their program has lost
    {"useOldDataOnArrays", 0},
    {"writeToStatusLogFile", 1},
    {29, 1},  // off-screen updates, for clients
    {187, 1},  // kept for clients
    {192, "visa.autoClose", 0},  // closes VISA sessions when the program that opened them ends
    {194, "server.log.verbose", 0},  // the call server logs every call
    {195, "server.log.enabled", 0},  // the call server writes a log
    {208, "WebServer.Enabled", 0},  // panels can be seen through the web server
    {236, "RTTarget.LaunchAppAtBoot", 0},  // starts the start-up application when the engine starts
    {238, 0},  // kept for hosts
    {240, "RTTarget.MeasureCPULoad", 0},  // measures the processor's load
    {244, 1},  // allows new units to have a clone for each caller
    {248, 1},  // kept for clients
    {328, 1},  // kept for clients
    {341, "useLocaleDecimalPt", 0},  // numbers use the decimal point of the system's language
    {345, 1},  // kept for clients
    {348, 0},  // kept for clients
    {351, 0},  // kept for clients
    {426, 1},  // whether fixed-point numbers have a sign, if their type doesn't say
    {447, "RemotePanel.CheckInactivity", 1},  // inactive panel clients lose control
    {545, 1},  // kept for clients
    {546, 1},  // kept for clients
    {547, 0},  // kept for clients
    // The engine doesn't use these settings. Development systems know them, and clients may ask for them.
    {"activeXUseStandardExecSystem", 1}, {"addBulletCastInWDTMutation", 1}, {"allowNoLockingForEvents", 1},
    {"allowOpenFPOfInstanceKQs", 0}, {"allowPreallocsInDll", 0}, {"allowStaticKQRefInstanceDragDrop", 0},
    {"autoDeployOnKQRun", 1}, {"autoResizeScrollbars", 1}, {"callLibNodeMayHaveJQClassParams", 0},
    {"closeConfKQOnBDClose", 1}, {"controlPropertyPages", 1}, {"DebugSimScripting", 0}, {"debugVHDL", 0},
    {"dontGiveInstanceKQsTitles", 0}, {"doObjPathChecking", 1}, {"drawFPTermArrow", 1}, {"DropSubsystemsAsHexlet", 1},
    {"enableCFileHashCaching", 0}, {"enableKQBasedProviders", 1}, {"enableLadder", 0}, {"enablePsuedoPathCaching", 0},
    {"enableStatechartInCore", 0}, {"enableWCharPathCaching", 1}, {"enableWireTracing", 0},
    {"expressLeaveWizardsOpenAfterLaunch", 0}, {"ExternalNodeDebugging", 0}, {"ExternalNodesEnabled", 0},
    {"fastTypeProp", 1}, {"FindSpaceOnCreate", 1}, {"fpgaProfileContext", 0}, {"GenericsAreGo", 0},
    {"graphReadsAttributes", 1}, {"helpServerEnabled", 1}, {"int64Enabled", 1}, {"ipConstantsEnabled", 0},
    {"JQNotebookBehaviorEnabled", 0}, {"JQNotebookCrappyWindowSuppressionEnabled", 0}, {"launchNewWorkspaceOnStart", 0},
    {"pinPlotLegendLeft", 0}, {"preAllocateStringsUIEnabled", 0}, {"preloadSCScriptingKQs", 0},
    {"preloadSimScriptingKQs", 1}, {"printCGenFileAndLineNumbers", 0}, {"promptToSaveNewProjects", 0},
    {"quickMenuProperties", 0}, {"recursiveTypesEnabled", 0}, {"reorderUIDsAtSave", 0}, {"resizeObjectsOnBlockDiagram", 0},
    {"runSCSemanticCheck", 1}, {"serviceLocatorLocalOnly", 0}, {"ShowAllKQsInErrorWindow", 0}, {"showConfKQFrontPanel", 0},
    {"showDefaultErrorHandlingDebugBtn", 0}, {"showExePathInWindowTitle", 0}, {"showFlagsInProjectTree", 0},
    {"showFullPathOfInstanceKQs", 0}, {"showHardwareDetails", 0}, {"ShowHiddenLibraryItems", 0},
    {"showHiddenUserDefinedRefnumClasses", 0}, {"ShowLoadProgressDialog", 1}, {"showSaveAllWithChangesInProject", 0},
    {"SimShowCompanionDiag", 0}, {"skipAllLaunchKQs", 0}, {"smartProbesEnabled", 0}, {"sourceOnlyEnvironment", 0},
    {"sourceOnlyRemoveAdjacentObjFile", 1}, {"stressCompactObjHeap", 0}, {"suppressAllProgressProcs", 0},
    {"suppressFileDlgForMissingKQs", 0}, {"suppressPopups", 0}, {"TimeTriggeredVariableEnabled", 1},
    {"UnveilJQClassesRT", 1}, {"UnwiredRecomendedWarning", 0}, {"UseDefaultNumDisplayFormat", 1},
    {"useIPInfoInJQEmbedded", 0}, {"UseMarketingSplash", 0}, {"useOldLibInterfaceInJQEmbedded", 0},
    {"usePropPageForFormatting", 1}, {"VariableQtDialog", 1}, {"viewHiddenLib", 0}, {"viewLadderBD", 0},
    {"whileLoopSharedCloneOptions", 0}, {"XTraceAll", 0}, {"XTraceHexlet", 0}, {"ZQNSkipDiagram", 0}, {19, 1}, {35, 0},
    {65, 0}, {75, 0}, {76, 1}, {77, 1}, {83, 1}, {109, 1}, {111, 0}, {112, 0}, {113, 0}, {116, 0}, {117, 1}, {132, 1},
    {138, 0}, {165, 0}, {169, 0}, {170, 1}, {189, 1}, {193, 0}, {197, 1}, {225, 0}, {226, 0}, {247, 0}, {264, 0}, {276, 0},
    {288, 1}, {320, 0}, {331, 1}, {340, 1}, {342, 1}, {343, 1}, {344, 1}, {347, 1}, {349, 1}, {350, 0}, {352, 0}, {353, 0},
    {356, 0}, {361, 0}, {363, 0}, {388, 1}, {391, 1}, {392, 0}, {393, 0}, {400, 0}, {412, 1}, {414, 0}, {415, 0}, {416, 0},
    {417, 1}, {418, 1}, {419, 0}, {420, 0}, {449, 0}, {455, 0}, {459, 0}, {471, 0}, {472, 0}, {473, 0}, {486, 0}, {490, 0},
    {510, 1}, {513, 1}, {515, 0}, {516, 0}, {517, 0}, {518, 0}, {529, 1}, {548, 0}, {561, 0xFFD742}, {564, 0}, {565, 1},
    {566, 0}, {567, 1},

    {kCfgI32},
    {"asynchWiresEnabled", 2},  // kept for clients; used to be a switch
    // Which changes are sent to a host together: 0 none, 1 all, 2 those of the same kind; above 2 only this kind.
    {"CoalesceRTTransaction", 1},
    {"EventLogging.BufferSize", 262144},  // bytes
    {"EventLogging.RealtimeFlags", 0},  // bits that select what the event log records
    {"EventLogging.SubsysFlags", 0},  // bits that select which subsystems the event log records
    {"extFuncCatching", 1},  // catches exceptions from external code
    {"FPUpdateRate", 0},  // milliseconds between updates of a panel
    {"MaxDPrintfsLogged", 10000},  // the most lines written to the log
    {"MaxDWarnsLogged", 100},  // the most warnings written to the log
    {"maxLogNum", 32},  // number of old log files to keep
    {"numStatusItemsToLog", 0},  // if not 0, logs each run and load, for crash reports
    {"probatixOptions", 0},  // kept for clients
    {269, "RemotePanel.NetLoadInterval", 1},  // seconds over which network traffic is measured for each report
    {270, "RemotePanel.NetLoadItems", 20},  // has no effect
    {271, "RemotePanel.ControlTime", 300},  // seconds that a panel client keeps control while others wait
    {286, "RemotePanel.StallLimit", 60},  // seconds in which a client must read some of its waiting messages
    {287, "RemotePanel.QueueLimit", 500},  // the most messages that may wait for a client
    {445, "RemotePanel.PingInterval", 20000},  // milliseconds between pings; 0 for none
    {446, "RemotePanel.InactivityLimit", 120000},  // milliseconds until a silent client counts as inactive; 0 for no limit
    {"RegExpMatchLimit", 3500},  // how deeply a pattern may nest; below 1 for no limit
    {"RT_FPProtocol.Family", 0},  // 0 for TCP, the only one
    {"RT_FPProtocol.Port", 3079},  // the port for development hosts
    {"serviceLocatorTimeout", 500},  // milliseconds
    {"SocketListenBacklog", 512},  // connections that may wait to be accepted; after a restart, all clients may reconnect at once
    {"SocketRecvBufferSize", -1},  // in bytes, like the next two; -1 for the system's default
    {"SocketSendBufferSize", -1},
    {"SocketSendChunkSize", -1},
    {"VisaSelectionIndex", 1},  // which names of instruments are listed
    {"ZCompressLevel", 6},  // 0 to 9
    {283, "NetworkStream.WriteTimeout", 25000},  // milliseconds
    {329, "server.tcp.pingDelay", 10000},  // milliseconds of silence before a peer is pinged
    {330, "server.tcp.pingTimeout", 10000},  // milliseconds after the ping before the peer counts as disconnected
    {424, 32},  // size of fixed-point numbers in bits, if their type doesn't say
    {425, 16},  // bits before the point, if the type doesn't say
    {508, "ScriptServer.StartDelay", 0},  // milliseconds that a script server needs to start
    {562, "NetworkStream.AcknowledgeInterval", 10000},  // milliseconds
    // The engine doesn't use these settings. Development systems know them, and clients may ask for them.
    {"compileOptimizeFlags", 0}, {"disableCrossLinkWarningDlgs", 0}, {"FindSpaceCreateZone", 150},
    {"maxSizeToPutInConglomerate", 0}, {"projectInternalOptions", 192}, {"subTypeSubKQInputsEnabled", 1}, {105, 1000},
    {114, 0}, {115, 0}, {168, 0}, {265, 41}, {368, 50}, {421, 0}, {422, 0}, {450, 10000},

    {kCfgColor},
    // The engine doesn't use these settings. Development systems know them, and clients may ask for them.
    {106, 0xFFFF00}, {107, 0xFF0000}, {519, 0x000000}, {520, 0x0000FF}, {521, 0x000000}, {522, 0x0000FF}, {523, 0x0000FF},
    {524, 0x842AFF}, {525, 0x969696}, {526, 0x009999}, {527, 0xC80061}, {528, 0x208900},
};
