// What happens to connections, for who looks after the server: a line each on the debug stream and in the log file.
#pragma once
#include "files/paths/PathRef.h"
#include "remotecall/ConnInfo.h"

enum TSrvrLogType : int32_t { kLogClient, kLogClientVerbose, kLogServer, kLogServerVerbose };

// With the formats of SPrintf. Any thread.
void TSrvrLog(TSrvrLogType type, const char* title, const char* format, ...);
bool TSShouldLog(TSrvrLogType type);
void TSFormatHeaderLog(TSrvrLogType type, const char* title, const ConnInfo& connection);  // the message received last

// Main loop. The title says who changes it.
void SetVerboseServerLog(bool on);
bool IsVerboseServerLog();
MgErr TSSetLogging(bool on, ConstPStr title);                // an older log goes on; at 10 MB its newer half stays
MgErr TSSetLogPath(const PathRef& path, ConstPStr title);    // goes on in the new file
bool IsServerLogging();
const PathRef& ServerLogPath();
void CloseServerLog();                                       // when the engine ends
