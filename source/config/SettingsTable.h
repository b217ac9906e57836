// Every setting that is one number: its name, the number by which CfgToken knows it if it has one, and its default.
// A setting that is added gets its row here. Paths, texts and lists are read where they are used, by CfgGetDefault.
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
    {"accurateTimer", 0},  // timers fire to the millisecond, and the main loop doesn't sleep meanwhile
    {"AllowDeepRecursion", 0},  // calls may lie so deep that no memory could be left for their end
    {"AllowUndefinedSymbols", 0},  // outside libraries are loaded though they lack something
    {"AnxiousDisposeRTWriteHandle", 0},  // a host's connection gives back the memory of each message
    {"AnxiousMemoryDeallocation", 0},  // so do runs, at their end
    {"autoPreallocate", 0},  // new units have clones for each caller from the beginning
    {"CheckHighWaterMarks", 0},  // memory says how much there was of it at most
    {"checkQElements", 0},  // clumps are looked at before they run
    {"CheckSignaturesOnDownload", 0},  // what a host deploys has to be what its list says
    {"CoerceFromJqVariant", 0},  // variants count as convertible wherever types are compared
    {"CorrectLinkerPathCapitalization", 1},  // paths are shown as the disk writes them
    {"createLogFile", 1},
    {"DAbortDialog", 1},  // what ends the engine raises an alert first
    {"DbgSkipAssertIdentsAndKQsMatch", 1},  // a class doesn't check its methods' names
    {"debugging", 0},  // the console and the log get more than failures
    {"debugkeys", 0},  // internal warnings count as failures
    {"DebugPathRef", 0},  // paths check themselves
    {"DebugServerEnabled", 0},  // programs may be debugged from afar
    {"DebugServerWaitOnLaunch", 0},  // and wait for that before they run
    {"DNSLookupEnabled", 1},  // peers are shown by their names
    {"DPrintfConsole", 1},  // all lines reach the console, and not only failures
    {"DPrintfLogging", 0},  // and the log
    {"DPrintfToFile", 0},  // programs' own lines get a file of their own
    {"dumpLoadLog", 0},  // each load is written down
    {"DWarnDialog", 0},  // warnings raise alerts
    {"DWarnDialogMultiple", 0},  // also those that have come before
    {"DWarnDialogMultiples", 0},  // the same
    {"DWarnLogging", 1},  // warnings reach the log
    {"editInMultipleContexts", 1},  // a unit that two applications have can be changed
    {"enableFileRedirection", 0},  // files are looked for in the application's folder first
    {"EventLogging.EnableThreadTracing", 0},  // threads are written into the event log, too
    {"ExecHiliteTracing", 0},  // a debugger's highlighting follows all units
    {"FilterExec", 0},  // only marked units run
    {"FPClientAllowed", 1},  // development hosts are asked for objects on panels, too
    {"GarbageCollectOnKQDispose", 1},  // types that nobody uses go with the unit
    {"HardWaitTimeCritical", 1},  // threads of the highest priority wait by themselves, to the millisecond
    {"HardWaitVeryHigh", 0},  // so do those one below
    {"honorOffScreenSettings", 1},  // without it setting 29 is off
    {"inhibitDLLUnload", 0},  // outside libraries stay loaded
    {"loadAlwaysSearches", 1},  // a name that was missing once is looked for again
    {"memoryChecking", 0},  // freed memory is looked at
    {"NewStyleNodeDebug", 1},  // how compiled code asks for marks
    {"NoTypeBanner", 0},  // the start says nothing of test versions
    {"preAllocateUIEnabled", 0},  // types may have a fixed size
    {"PrintTx", 0},  // what hosts and panels change is printed
    {"promoteDWarnInternals", 0},  // internal warnings count as failures, whatever "debugkeys" says
    {"RelaxQualifiedNameMatching", 0},  // a library's unit is found by its own name
    {"RemoteKQObjReady", 1},  // those who observe a unit follow its run
    {"RemoteObjHasOneRemoteChannel", 0},  // what one says needs no others told
    {"RemotePanelRemoteKQObjReady", 0},  // those who observe a unit that panel clients see follow its run too
    {"ReportMovingKQLibKQs", 0},  // who loads a library's unit from another place is told
    {"ReportMovingKQs", 1},  // the same for other units
    {"RT.DeployTypedefs", 1},  // a deployment has the units' type definitions
    {"RTDownloadErrors", 0},  // a host gives the texts of errors that this engine lacks
    {"RTTarget.DoNotLinkTypedefs", 0},  // type definitions aren't looked for
    {"RTTarget.PurgeStartupAppWhenDone", 0},  // the start-up application is closed when it has ended
    {"RTTarget.StartupKQs.AutoLaunchAppInstance", 0},  // units that start with the engine have an application of their own
    {"RTUseMutexOptimizations", 1},  // refnums are found without a lock
    {"scCodeGenUseCaseStructure", 0},  // kept for clients
    {"scInlineTopLevelGraphAttr", 1},  // kept for clients
    {"ServiceLocator.LazyInit", 0},  // the service locator is asked for only when somebody needs it
    {"serviceLocatorEnabled", 1},  // debuggers find programs by the service locator
    {"ShowHYXFeaturePacks", 0},  // programs see all attributes of variables
    {"silentDatalogConvert", 0},  // older datalogs are converted without a question
    {"skipSVNFolders", 1},  // folders ".svn" have no units
    {"SocketSetReuseAddr", 0},  // a port can be opened again at once
    {"sourceOnlyEnabled", 1},  // units may keep their code apart
    {"TDSanityChecking", 0},  // types check themselves
    {"TestMethodSerialization", 0},  // what hosts and panels change goes through its bytes here, too
    {"unattended", 0},  // nobody answers dialogs
    {"UsePublicCacheForInstCache", 1},  // units made for one use are kept for all users
    {"useAsyncDeviceCalls", 0},  // device drivers may answer later
    {"useOldData", 0},  // with the next: a panel keeps values that its program has lost
    {"useOldDataOnArrays", 0},
    {"writeToStatusLogFile", 1},
    {29, 1},  // offscreen updates, for clients
    {187, 1},  // kept for clients; 1 where texts aren't English
    {192, "visa.autoClose", 0},  // VISA sessions are closed with the program that has opened them
    {194, "server.log.verbose", 0},  // the server of calls writes all of them down
    {195, "server.log.enabled", 0},  // it has a log
    {208, "WebServer.Enabled", 0},  // panels can be seen through the web server
    {236, "RTTarget.LaunchAppAtBoot", 0},  // the start-up application is started
    {238, 0},  // kept for hosts
    {240, "RTTarget.MeasureCPULoad", 0},  // the processor's load is measured
    {244, 1},  // clones may be made from the beginning
    {248, 1},  // kept for clients
    {328, 1},  // kept for clients
    {341, "useLocaleDecimalPt", 0},  // numbers have the decimal point of the language
    {345, 1},  // kept for clients
    {348, 0},  // kept for clients
    {351, 0},  // kept for clients
    {426, 1},  // fixed-point numbers have a sign, where their type says nothing
    {447, "RemotePanel.CheckInactivity", 1},  // panel clients who say nothing lose control
    {545, 1},  // kept for clients
    {546, 1},  // kept for clients
    {547, 0},  // kept for clients
    // Nothing here uses these. Systems in which programs are written know them, and clients may ask for them.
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
    {"asynchWiresEnabled", 2},  // kept for clients; once it was a switch
    {"CoalesceRTTransaction", 1},  // changes go to a host together: 0 none, 1 all, 2 of one kind, above: of that kind
    {"EventLogging.BufferSize", 262144},  // bytes
    {"EventLogging.RealtimeFlags", 0},  // what the event log has, by bits
    {"EventLogging.SubsysFlags", 0},  // of whom
    {"extFuncCatching", 1},  // what outside code throws is caught
    {"FPUpdateRate", 0},  // milliseconds between values for a panel
    {"MaxDPrintfsLogged", 10000},  // lines
    {"MaxDWarnsLogged", 100},  // warnings
    {"maxLogNum", 32},  // logs of earlier runs that stay
    {"numStatusItemsToLog", 0},  // each run and load is noted, for the report of a crash
    {"probatixOptions", 0},  // kept for clients
    {269, "RemotePanel.NetLoadInterval", 1},  // seconds between two reports of the traffic
    {270, "RemotePanel.NetLoadItems", 20},  // of them that are kept
    {271, "RemotePanel.ControlTime", 300},  // seconds that a panel client has control while others wait
    {286, "RemotePanel.StallLimit", 60},  // seconds in which a client has to take something of what waits for him
    {287, "RemotePanel.QueueLimit", 500},  // messages that may wait for one
    {445, "RemotePanel.PingInterval", 20000},  // milliseconds; 0: no pings
    {446, "RemotePanel.InactivityLimit", 120000},  // milliseconds; 0: nobody is too silent
    {"RegExpMatchLimit", 3500},  // how deep a pattern may nest; below 1: no limit
    {"RT_FPProtocol.Family", 0},  // 0: TCP. There is no other
    {"RT_FPProtocol.Port", 3079},  // of development hosts
    {"serviceLocatorTimeout", 500},  // milliseconds
    {"SocketListenBacklog", 512},  // callers who wait: all may come back at once
    {"SocketRecvBufferSize", -1},  // these three in bytes; -1: the system's
    {"SocketSendBufferSize", -1},
    {"SocketSendChunkSize", -1},
    {"VisaSelectionIndex", 1},  // which names of instruments are listed
    {"ZCompressLevel", 6},  // 0 to 9
    {283, "NetworkStream.WriteTimeout", 25000},  // milliseconds
    {329, "server.tcp.pingDelay", 10000},  // milliseconds of silence before a peer is pinged
    {330, "server.tcp.pingTimeout", 10000},  // and before he counts as gone
    {424, 32},  // bits of fixed-point numbers, where their type says nothing
    {425, 16},  // those before the point
    {508, "ScriptServer.StartDelay", 0},  // milliseconds that a script server gets to start
    {562, "NetworkStream.AcknowledgeInterval", 10000},  // milliseconds
    // Nothing here uses these. Systems in which programs are written know them, and clients may ask for them.
    {"compileOptimizeFlags", 0}, {"disableCrossLinkWarningDlgs", 0}, {"FindSpaceCreateZone", 150},
    {"maxSizeToPutInConglomerate", 0}, {"projectInternalOptions", 192}, {"subTypeSubKQInputsEnabled", 1}, {105, 1000},
    {114, 0}, {115, 0}, {168, 0}, {265, 41}, {368, 50}, {421, 0}, {422, 0}, {450, 10000},

    {kCfgColor},
    // Nothing here uses these. Systems in which programs are written know them, and clients may ask for them.
    {106, 0xFFFF00}, {107, 0xFF0000}, {519, 0x000000}, {520, 0x0000FF}, {521, 0x000000}, {522, 0x0000FF}, {523, 0x0000FF},
    {524, 0x842AFF}, {525, 0x969696}, {526, 0x009999}, {527, 0xC80061}, {528, 0x208900},
};
