// What becomes of the engine's messages: the debug log, the console, alerts, and a cache for whoever asks. Start-up
// makes CallDbgInfo the handler of the debug stream before anything else; the log opens with DBGService.
//
// The log of this run is "/c/tmp/<application>_<version>_<user>_cur.txt". At the next start it becomes
// "..._log.txt", and the one before goes to an archive "jqlog<date>.txt".
//
// Any thread may report at any time. What a thread reports while a message of its own is being processed is dropped,
// unless it is fatal.
#pragma once
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/CPStr.h"
#include "text/strings/StringOutput.h"

// Switches for everybody: plain words, read and written without a lock.
struct DbgInfoSettings {
    int32_t dwarnDialog = 0;          // failures raise alerts
    int32_t dwarnDialogMultiple = 0;  // also where one was raised before
    int32_t dwarnLogging = 0;         // failures go to the log
    int32_t dprintfLogging = 0;       // all other messages do, too
    int32_t dabortDialog = 1;         // fatal messages raise alerts
    StringOutput* logOutput = nullptr;      // null: there is no log
    CPStrHandle dialogSkipList = nullptr;   // messages with one of these texts raise no alert
    CPStrHandle alertedList = nullptr;      // places that have raised one
    CPStrHandle logSkipList = nullptr;      // messages with one of these texts are not logged
    int32_t dwarnsLogged = 0;
    int32_t dprintfsLogged = 0;
    int32_t maxDWarnsLogged = 100;
    int32_t maxDPrintfsLogged = 10000;
    int32_t logInitialized = 0;
    int32_t promoteDWarnInternals = 0;  // internal warnings count as failures: 0 as gDebugKeys says, 1 yes, 2 no
    int32_t dprintfConsole = 1;         // 0: the console shows only the text of failures, beside a program's own lines

    bool PromotesDWarnInternal() const;
};
static_assert(sizeof(void*) != 4 || sizeof(DbgInfoSettings) == 64);  // other folders know the first words by number
extern DbgInfoSettings gDbgInfoSettings;

extern int32_t gDebugging;           // messages and every DBPrintf are shown on the console
extern int32_t gDebugKeys;
extern int32_t gDPLineCount;         // lines shown there so far
extern LStrOutput* gDPrintfMirror;   // collects what is shown there; null without the service

// Severity 4 ends the process.
void CallDbgInfo(const char* fileOrNone, int32_t lineOrNone, const char* rcsidOrNone, _DebugOutputLevel level, const char* text);

// Lines for the person who has started the engine; they are in the log, too, those of TellUser always. What concerns whoever runs programs comes by the error
// stream, where the programs' own lines are. What the engine says of itself, such as its version, comes by the output: who wants to see
// programs alone can do without.
void TellUser(const std::string& line, _DebugOutputLevel severity);
void Announce(const std::string& line);

extern "C" {  // external code calls these by name

// One line on the console while gDebugging is on, formatted as SPrintf does it. gDPLineCount, or 0: nothing printed.
int32_t DBPrintf(const char* format, ...);
// Warnings are collected from the first call on; each call gives all so far. Other than 0 stops that and forgets them.
// The text is valid until the next call.
OUTSIDE_API const char* GetDbgCache(Bool32 stop);
// The log of the run before this one.
OUTSIDE_API [[nodiscard]] MgErr GetLogFilePath(Path path);

}  // extern "C"

const char* CurrentLogFile();  // this run's log, for messages to the operator; empty when there is none

IServiceObject* DBGService();
// Once the application's own settings are there, too. Failures go to the log and nothing else happens, unless the settings want
// otherwise; so do those that were reported before, when nobody knew.
void ReadDbgSwitches(DbgInfoSettings* settings);
// Closes the log. The last thing of a shutdown: later messages only reach the console.
void ReleaseDbgInfoSettings(DbgInfoSettings* settings);

inline int32_t DbgIsDebuggerAttached() { return 0; }  // this target cannot tell
