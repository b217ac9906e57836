#include "diagnostics/DebugTools.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/memory/MemoryWatch.h"
#include "core/Temporarily.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "core/times/Uptime.h"
#include "diagnostics/AlwaysLogged.h"
#include "diagnostics/BreadCrumbs.h"
#include "diagnostics/DebugLog.h"
#include "diagnostics/DebugStrings.h"
#include "diagnostics/FailureReports.h"
#include "diagnostics/LogEntries.h"
#include "diagnostics/RepeatedLines.h"
#include "platform/Console.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

DbgInfoSettings gDbgInfoSettings;
int32_t gDebugging;
int32_t gDebugKeys;
int32_t gDPLineCount;
LStrOutput* gDPrintfMirror;

// Held while a message is processed or printed. The service creates it, and never destroys it, for threads
// that report after the service has ended.
static ThMutex gDbgRights;

// True while this thread processes or prints a message. Messages that it reports meanwhile are not processed.
static thread_local bool gInDbgInfoProcess, gInDBPrintf;

// A message reported before the switches were read.
struct EarlyReport {
    const char* file;
    int32_t line;
    _DebugOutputLevel level;
    std::string text;
};
struct EarlyReports {
    std::vector<EarlyReport> events;  // that are logged whatever the switches say, and so as soon as there is a log
    std::vector<EarlyReport> failures;
};
static EarlyReports& Early()
{
    static EarlyReports& reports = *new EarlyReports;  // never destroyed: other threads report until the process ends
    return reports;
}
static std::atomic<bool> gKnowsSwitches;

static LogEntries& Entries()
{
    static LogEntries& entries = *new LogEntries;  // never destroyed: other threads report until the process ends
    return entries;
}
static void WriteLog() { Entries().WriteTo(gDbgInfoSettings.logOutput, gDbgRights); }  // called without gDbgRights

static constinit RepeatedLines gRepeatedLines, gRepeatedFailures;  // guarded by gDbgRights, as is the next one
static constinit RepeatedEvents gRepeatedEvents;

static std::optional<std::string> gCache;

namespace {

const char* LevelName(_DebugOutputLevel level)
{
    static constexpr const char* kNames[] = {"DPrintf", "Unknown", "DWarnInternal", "DWarn", "DAbort"};
    return level >= kDPrintf && level < int32_t(std::size(kNames)) ? kNames[level] : "Unknown";
}

// A message with the texts made from it. Each text is made when it is first needed.
class DbgInfoMessage {
public:
    DbgInfoMessage(const char* text, const char* file, int32_t line, _DebugOutputLevel level)
        : m_text(text), m_file(file), m_line(line), m_level(level)
    {
    }
    const char* Text() const { return m_text; }
    ConstPStr Location()
    {
        if (!m_location[0])
            PPrintf(m_location, "%s(%d)", m_file, m_line);
        return m_location;
    }
    ConstPStr Description()
    {
        if (!m_description[0])
            PPrintf(m_description, "%p : %s: %s", Location(), LevelName(m_level), m_text);
        return m_description;
    }

private:
    const char* m_text;
    const char* m_file;
    int32_t m_line;
    _DebugOutputLevel m_level;
    uint8_t m_location[256] = {};
    uint8_t m_description[256] = {};
};

bool Contains(OrNull<CPStrHandle> texts, ConstPStr message)
{
    auto occurs = [](const void* text, ConstPStr entry) -> int32_t {
        return PStrCaseSearch(static_cast<ConstPStr>(text), 0, entry) < 0;
    };
    return texts && CPStrSearch(texts, message, occurs) >= 0;
}

class DbgInfo {
public:
    DbgInfo(const char* file, int32_t line, const char* rcsid, _DebugOutputLevel level)
        : m_file(file), m_line(line), m_rcsid(rcsid), m_level(level)
    {
    }
    void Process(const char* text) const;  // writes to the log's disk and to the console after gDbgRights is released
    void LogLate(const char* text) const;

private:
    bool IsFailure() const;
    bool MustWait() const;
    void Keep(const char* text) const;
    void Tell(const char* text) const;
    // Without a message: returns whether logging is possible at all.
    bool ShouldLog(OrNull<DbgInfoMessage*> message) const;
    bool ShouldAlert(OrNull<DbgInfoMessage*> message) const;
    bool ShouldCache() const { return gCache && (m_level == kDWarnInternal || m_level == kDWarn); }

    bool WriteToLog(DbgInfoMessage& message) const;
    bool WriteEvent(StringOutput* log, DbgInfoMessage& message) const;
    void WriteFailure(StringOutput* log, DbgInfoMessage& message) const;
    bool WriteLimited(StringOutput* log, DbgInfoMessage& message) const;
    void EchoToConsole(DbgInfoMessage& message) const;
    void Alert(DbgInfoMessage& message) const;
    void AppendToCache(DbgInfoMessage& message) const;

    const char* m_file;
    int32_t m_line;
    const char* m_rcsid;
    _DebugOutputLevel m_level;
};

bool DbgInfo::IsFailure() const
{
    return m_level == kDWarn || m_level == kDAbort || (m_level == kDWarnInternal && gDbgInfoSettings.PromotesDWarnInternal());
}

bool DbgInfo::MustWait() const
{
    return !gKnowsSwitches && m_level != kDAbort && (AlwaysLogged::Holds() ? !gDbgInfoSettings.logOutput : IsFailure());
}

bool DbgInfo::ShouldLog(OrNull<DbgInfoMessage*> message) const
{
    const DbgInfoSettings& settings = gDbgInfoSettings;
    if (m_level >= kDAbort)
        return m_level == kDAbort;
    bool allowed = m_level == kDTrace || IsFailure()
                       ? settings.dwarnLogging && settings.dwarnsLogged < settings.maxDWarnsLogged
                       : settings.dprintfLogging && settings.dprintfsLogged < settings.maxDPrintfsLogged;
    return (allowed || AlwaysLogged::Holds()) && !(message && Contains(settings.logSkipList, message->Description()));
}

bool DbgInfo::ShouldAlert(OrNull<DbgInfoMessage*> message) const
{
    const DbgInfoSettings& settings = gDbgInfoSettings;
    if (!IsFailure() || m_level == kDAbort)
        return m_level == kDAbort && settings.dabortDialog;
    if (!settings.dwarnDialog || !message)
        return settings.dwarnDialog;
    return !Contains(settings.dialogSkipList, message->Description()) &&
           (settings.dwarnDialogMultiple || !Contains(settings.alertedList, message->Description()));
}

static const char* TimeNow(char (&date)[256])
{
    SecsAndMillis now;
    GetCurrentSecsAndMillis(&now);
    RememberTimeZone();  // a crash's line has the same one
    return DateTimeWithMillisCString(&now, date);
}

void DbgInfo::WriteFailure(StringOutput* log, DbgInfoMessage& message) const
{
    char date[256];
    log->PrintData("\n%s\n%p : %s: %s\n%s\n", TimeNow(date), message.Location(), LevelName(m_level), message.Text(), m_rcsid);
    StackChainFS<36> chain;
    chain.Record(3);
    PrintStackCrawl(chain, log, 0);
}

// Writes a message that the log has whatever its limits say. Returns false if it is one of many, which are only counted.
bool DbgInfo::WriteEvent(StringOutput* log, DbgInfoMessage& message) const
{
    uint32_t leftOut;
    const RepeatedEvents::Place place = gRepeatedEvents.Count(message.Text(), UptimeInSecs(), &leftOut);
    if (place == RepeatedEvents::Place::kLeftOut)
        return false;
    char date[256];
    if (leftOut)
        log->PrintData("(%lu more lines like the next one)\n", (unsigned long)leftOut);
    if (IsFailure())
        WriteFailure(log, message);
    else
        log->PrintData("%s  %s\n", TimeNow(date), message.Text());
    if (place == RepeatedEvents::Place::kLastWritten)
        log->PrintData("(More lines like the last one are only counted for ten minutes)\n");
    return true;
}

// Writes a message for which the log has a limit. Returns false if it is one of many, which are only counted.
bool DbgInfo::WriteLimited(StringOutput* log, DbgInfoMessage& message) const
{
    DbgInfoSettings& settings = gDbgInfoSettings;
    // One cause alone can't use up the room for failures: after a tenth of it, others still get into the log.
    const uint32_t first = IsFailure() ? uint32_t(std::max(settings.maxDWarnsLogged / 10, 1)) : RepeatedLines::kWritten;
    const uint32_t count = (IsFailure() ? gRepeatedFailures : gRepeatedLines).Count(message.Text());
    if (!RepeatedLines::IsWritten(count, first))
        return false;
    if (count > first)
        log->PrintData("(%ld lines like this so far) ", long(count));
    if (IsFailure())
        WriteFailure(log, message);
    else
        log->PrintData("%s\n", message.Text());
    (IsFailure() ? settings.dwarnsLogged : settings.dprintfsLogged)++;
    return true;
}

bool DbgInfo::WriteToLog(DbgInfoMessage& message) const
{
    if (!gDbgInfoSettings.logOutput || !ShouldLog(&message))
        return false;
    return AlwaysLogged::Holds() ? WriteEvent(&Entries(), message) : WriteLimited(&Entries(), message);
}

// Drops the oldest lines, since the mirror may be read rarely or never.
static void DropOldLines(LStr* text)
{
    constexpr int32_t kMostBytes = 256 << 10;
    if (text->cnt <= kMostBytes)
        return;
    const uint8_t* const end = text->str + text->cnt;
    const uint8_t* const kept = std::find(end - kMostBytes / 2, end, '\n');
    text->cnt = int32_t(end - kept);
    MoveBlock(kept, text->str, uint32_t(text->cnt));
}

void Mirror(const char* text)
{
    if (gDPrintfMirror) {
        gDPrintfMirror->PrintData("%s\n", text);
        if (const LStrHandle mirrored = gDPrintfMirror->GetText())
            DropOldLines(*mirrored);
    }
    gDPLineCount++;
}

void ShowLine(const char* text)
{
    Mirror(text);
    PrintConsoleLine(TextKind::kPlain, "%s", text);
}

void DbgInfo::EchoToConsole(DbgInfoMessage& message) const
{
    if (!gDebugging || !gEchoes || (!IsFailure() && !gDbgInfoSettings.dprintfConsole))
        return;
    char line[256];
    if (IsFailure() && gDbgInfoSettings.dprintfConsole)
        PToCStr(message.Description(), line);
    else
        snprintf(line, sizeof line, "%s", message.Text());
    ShowLine(line);
}

void DbgInfo::Alert(DbgInfoMessage& message) const
{
    if (!ShouldAlert(&message))
        return;
    DebugStream details(m_file, m_line, m_rcsid, m_level), text(m_file, m_line, m_rcsid, m_level);
    details << DbgFmtShortText(message.Text()) << ": \"" << LastPathComponent(m_file) << "\", line " << m_line;
    WriteFailureMessage(text, m_level == kDAbort ? kDbgAbortAlert : kDbgAlert, details.Text());
    uint8_t alert[256];
    CToPStr(text.Text(), alert);
    WAlert(alert, 1);
    if (*CurrentLogFile())
        PrintConsoleLine(TextKind::kMustBeRead, "The debug log is %s", CurrentLogFile());
    CPStrHandle alerted = gDbgInfoSettings.alertedList;
    if (alerted && !Contains(alerted, message.Location()))
        (void)CPStrInsert(alerted, message.Location(), INT32_MAX);  // without memory the next message from this place alerts again
}

void DbgInfo::AppendToCache(DbgInfoMessage& message) const
{
    ConstPStr text = message.Description();
    (void)CodeOf([text] {  // without memory the text isn't cached
        gCache->append(text + 1, text + 1 + text[0]).append("\n");
        return kNoErr;
    });
}

void DbgInfo::Keep(const char* text) const
{
    constexpr size_t kMost = 50;
    (void)CodeOf([&] {  // without memory the message is lost
        std::vector<EarlyReport>& reports = AlwaysLogged::Holds() ? Early().events : Early().failures;
        if (reports.size() < kMost)
            reports.push_back({m_file, m_line, m_level, text});
    });
}

void DbgInfo::LogLate(const char* text) const
{
    DbgInfoMessage message(text, m_file, m_line, m_level);
    (void)WriteToLog(message);
}

void DbgInfo::Process(const char* text) const
{
    if (!MustWait() && !gDebugging && !ShouldLog(nullptr) && !ShouldAlert(nullptr) && !ShouldCache())
        return;
    if (gInDbgInfoProcess) {
        if (m_level != kDAbort)
            return;
        fprintf(stderr, "%s(%d): %s\n", m_file, m_line, text);
        abort();
    }
    const Temporarily processing(&gInDbgInfoProcess, true);
    Tell(text);
    WriteLog();
    if (m_level == kDAbort) {
        (void)Entries().Await();
        abort();
    }
}

void DbgInfo::Tell(const char* text) const
{
    const ThMutexHolder lock(gDbgRights);
    DbgInfoMessage message(text, m_file, m_line, m_level);
    bool written = WriteToLog(message);
    if (!written && MustWait())
        Keep(text);
    EchoToConsole(message);
    Alert(message);
    if (ShouldCache())
        AppendToCache(message);
    if (written && IsFailure())
        DbgInfoBreadCrumb::DumpAll(&Entries());
}

}  // namespace

bool DbgInfoSettings::PromotesDWarnInternal() const
{
    return promoteDWarnInternals ? promoteDWarnInternals == 1 : gDebugKeys != 0;
}

void CallDbgInfo(const char* fileOrNone, int32_t lineOrNone, const char* rcsidOrNone, _DebugOutputLevel level, const char* text)
{
    const DispensableMemory memory;  // if there is no memory for the report, the caller still continues
    DbgInfo(fileOrNone, lineOrNone, rcsidOrNone, level).Process(text);
}

// Logs a line for callers that show it themselves. A DebugStream would show it again, and cut it.
static void LogWithoutEcho(const std::string& line, _DebugOutputLevel severity, std::source_location where = std::source_location::current())
{
    const Temporarily quiet(&gEchoes, false);
    DbgOutput(where.file_name(), int32_t(where.line()), _rcsid_, severity, line.c_str());
}

void TellUser(const std::string& line, _DebugOutputLevel severity, std::source_location where)
{
    {
        const AlwaysLogged event;
        LogWithoutEcho(line, severity, where);
    }
    const ThMutexHolder lock(gDbgRights);
    if (gDebugging)
        Mirror(line.c_str());
    WriteToConsole(line + "\n");
}

void Announce(const std::string& line)
{
    LogWithoutEcho(line, kDPrintf);
    WriteToOutput(line + "\n");
}

int32_t DBPrintf(const char* format, ...)
{
    constexpr int32_t kLongest = 4096;
    constexpr std::string_view kRestIsMissing = " ... (the rest is missing)";
    static char gTmpBuf[kLongest + 2];
    if (gDying || !gDebugging || gInDBPrintf)
        return 0;
    ThMutexHolder lock(gDbgRights);
    if (gDebugging) {
        const Temporarily printing(&gInDBPrintf, true);
        va_list args;
        va_start(args, format);
        const int32_t length = FormatIntoBuffer(gTmpBuf, sizeof gTmpBuf - 1, format, args);
        va_end(args);
        std::replace(gTmpBuf, gTmpBuf + length, '\0', ' ');  // a program may print the bytes of a packet
        if (length > kLongest)
            std::strcpy(gTmpBuf + kLongest - kRestIsMissing.size(), kRestIsMissing.data());
        ShowLine(gTmpBuf);
    }
    return gDPLineCount;
}

const char* GetDbgCache(Bool32 stop)
{
    static std::string text;
    ThMutexHolder lock(gDbgRights);
    (void)CodeOf([stop] {  // without memory the text remains unchanged
        if (stop)
            gCache.reset();
        else if (!gCache)
            gCache.emplace();
        text.clear();
        if (!stop)
            text = *gCache;
        return kNoErr;
    });
    return text.c_str();
}

static void ReadConsoleSwitches(DbgInfoSettings* settings)
{
    gDebugging = FindSetting("debugging").value_or(gDebugging);
    gDebugKeys = FindSetting("debugkeys").value_or(gDebugKeys);
    settings->dprintfConsole = ReadSetting("DPrintfConsole");
}

static void LogLate(std::vector<EarlyReport>& reports)
{
    {
        const ThMutexHolder lock(gDbgRights);
        for (const EarlyReport& report : std::exchange(reports, {}))
            DbgInfo(report.file, report.line, "", report.level).LogLate(report.text.c_str());
    }
    WriteLog();
}

// Call when there is a log. The engine may end before it has read its switches.
static void LogEarlyEvents()
{
    const AlwaysLogged events;
    LogLate(Early().events);
}

void ReadDbgSwitches(DbgInfoSettings* settings)
{
    ReadConsoleSwitches(settings);
    ReadLogLimits(settings);
    settings->dwarnDialog = ReadSetting("DWarnDialog");
    settings->dwarnDialogMultiple = FindSetting("DWarnDialogMultiples").value_or(ReadSetting("DWarnDialogMultiple"));
    settings->dwarnLogging = ReadSetting("DWarnLogging");
    settings->dprintfLogging = ReadSetting("DPrintfLogging");
    if (!gKnowsSwitches.exchange(true))
        LogLate(Early().failures);
}

// Frees the lists now, because the memory manager stops before the log is closed.
static void DisposeTextLists(DbgInfoSettings* settings)
{
    for (CPStrHandle* list : {&settings->dialogSkipList, &settings->alertedList, &settings->logSkipList})
        DSDisposeHandleAndClear(list);
}

void ReleaseDbgInfoSettings(DbgInfoSettings* settings)
{
    StringOutput* log;
    {
        const ThMutexHolder lock(gDbgRights);
        settings->logInitialized = 0;
        log = std::exchange(settings->logOutput, nullptr);
        DisposeTextLists(settings);
    }
    KeepCrashesIn(nullptr);
    if (Entries().Await())  // false if the disk doesn't answer
        delete log;
}

namespace {

class DBG_Service : public BasicService {
public:
    DBG_Service() : BasicService("DBG", {}) {}

    MgErr Init() override
    {
        if (!gDbgRights)
            (void)ThMutexCreate(&gDbgRights, "");  // without the mutex, messages are still reported
        gDebugKeys = 1;
        gKnowsSwitches = false;
        gRepeatedLines.Forget();
        gRepeatedFailures.Forget();
        gRepeatedEvents.Forget();
        ReadConsoleSwitches(&gDbgInfoSettings);
        std::string address;
        if (CfgGetDefault(kCfgStdString, "FailureReportAddress", &address) == kNoErr)
            SetFailureReportAddress(address.c_str());
        if (ReadSetting("createLogFile"))
            InitDbgLogFile(&gDbgInfoSettings);
        LogEarlyEvents();
        (void)CodeOf([] { return gDPrintfMirror = new LStrOutput, kNoErr; });
        return kNoErr;
    }
    MgErr Uninit() override
    {
        ThMutexHolder lock(gDbgRights);
        delete std::exchange(gDPrintfMirror, nullptr);
        DisposeTextLists(&gDbgInfoSettings);
        return kNoErr;
    }
};

}  // namespace

IServiceObject* DBGService()
{
    static DBG_Service service;
    return &service;
}
