// Logs what happens to connections, for the server's administrator: one line for each event on the debug stream and in the log file.
#pragma once
#include "files/paths/PathRef.h"
#include "remotecall/ConnInfo.h"

enum TSrvrLogType : int32_t { kLogClient, kLogClientVerbose, kLogServer, kLogServerVerbose };

// Takes the format codes of SPrintf. Any thread may call it.
void TSrvrLog(TSrvrLogType type, const char* title, const char* format, ...);
bool TSShouldLog(TSrvrLogType type);
void TSFormatHeaderLog(TSrvrLogType type, const char* title, const ConnInfo& connection);  // logs the header of the last message received

// Main loop only. `title` tells who changes the setting.
void SetVerboseServerLog(bool on);
bool IsVerboseServerLog();
MgErr TSSetLogging(bool on, ConstPStr title);                // appends to an existing log; at 10 MB only its newer half is kept
MgErr TSSetLogPath(const PathRef& path, ConstPStr title);    // continues in the new file
bool IsServerLogging();
const PathRef& ServerLogPath();
void CloseServerLog();                                       // call when the engine ends
