// Sends the engine's messages to the debug log, the console, alerts, and a cache that outside code can read.
// Start-up makes CallDbgInfo the handler of the debug stream before anything else. DBGService opens the log.
//
// The log of this run is "/c/tmp/<application>_<version>_<user>_cur.txt". At the next start it is renamed to
// "..._log.txt", and the previous "..._log.txt" to an archive "jqlog<date>.txt".
//
// Any thread may report at any time. If a thread reports a message while it is processing another one, the
// new message is dropped unless it is fatal.
#pragma once
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/CPStr.h"
#include "text/strings/StringOutput.h"
#include <source_location>

// Settings for messages. All code reads and writes them without a lock.
struct DbgInfoSettings {
    int32_t dwarnDialog = 0;          // failures raise alerts
    int32_t dwarnDialogMultiple = 0;  // alerts are also raised for places that have already raised one
    int32_t dwarnLogging = 0;         // failures go to the log
    int32_t dprintfLogging = 0;       // all other messages go to the log
    int32_t dabortDialog = 1;         // fatal messages raise alerts
    StringOutput* logOutput = nullptr;      // null: there is no log
    CPStrHandle dialogSkipList = nullptr;   // messages with one of these texts raise no alert
    CPStrHandle alertedList = nullptr;      // places that have already raised an alert
    CPStrHandle logSkipList = nullptr;      // messages with one of these texts are not logged
    int32_t dwarnsLogged = 0;
    int32_t dprintfsLogged = 0;
    int32_t maxDWarnsLogged = 100;
    int32_t maxDPrintfsLogged = 10000;
    int32_t logInitialized = 0;
    int32_t promoteDWarnInternals = 0;  // whether internal warnings count as failures: 0 as gDebugKeys says, 1 yes, 2 no
    // If 0, the console shows only the texts of failures, beside the lines that programs print.
    int32_t dprintfConsole = 1;

    bool PromotesDWarnInternal() const;
};
static_assert(sizeof(void*) != 4 || sizeof(DbgInfoSettings) == 64);  // other folders access the first words by their index
extern DbgInfoSettings gDbgInfoSettings;

extern int32_t gDebugging;           // messages and every DBPrintf are shown on the console
extern int32_t gDebugKeys;
extern int32_t gDPLineCount;         // number of lines shown on the console so far
extern LStrOutput* gDPrintfMirror;   // receives a copy of what the console shows; null without the service

// Severity 4 ends the process.
void CallDbgInfo(const char* fileOrNone, int32_t lineOrNone, const char* rcsidOrNone, _DebugOutputLevel level, const char* text);

// Both show a line to the person who started the engine, and log it. TellUser is for what concerns people who
// run programs: it prints to the error stream, as programs do, and its lines are always logged. Announce is
// for what the engine says about itself, such as its version: it prints to the output stream, which can be
// hidden to see only the programs' lines.
void TellUser(const std::string& line, _DebugOutputLevel severity, std::source_location where = std::source_location::current());
void Announce(const std::string& line);

extern "C" {  // external code calls these by name

// Prints one line on the console if gDebugging is on, formatted as by SPrintf. Returns gDPLineCount, or 0 if
// nothing was printed.
int32_t DBPrintf(const char* format, ...);
// Returns all warnings since the first call, which starts collecting them. If `stop` isn't 0, collecting ends
// and the warnings are deleted. The text is valid until the next call.
OUTSIDE_API const char* GetDbgCache(Bool32 stop);
// Gives the path of the log of the previous run.
OUTSIDE_API [[nodiscard]] MgErr GetLogFilePath(Path path);

}  // extern "C"

const char* CurrentLogFile();  // path of this run's log, for messages to the operator; empty if there is no log

IServiceObject* DBGService();
// Reads the switches again. Call after the application's own settings have been read. Unless the settings say
// otherwise, failures are only logged, including those reported before the settings were known.
void ReadDbgSwitches(DbgInfoSettings* settings);
// Closes the log. Call last in a shutdown: later messages only reach the console.
void ReleaseDbgInfoSettings(DbgInfoSettings* settings);

inline int32_t DbgIsDebuggerAttached() { return 0; }  // always 0: this target can't tell
