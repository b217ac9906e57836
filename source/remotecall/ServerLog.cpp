#include "remotecall/ServerLog.h"
#include "config/CfgTokens.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Atomic.h"
#include "core/threads/Lock.h"
#include "diagnostics/DebugTools.h"
#include "files/manager/FileManager.h"
#include "files/paths/UnixFileLoc.h"
#include "platform/FileSystem.h"
#include "text/strings/StringFmtPrint.h"
#include "text/strings/StringOutput.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <span>

// Guards the log file, since all threads write lines.
static constinit Lock<"gLogLock"> gLogLock;
static constinit std::unique_ptr<StringOutputFile> gLogFile;  // null if the log is off
static constinit std::atomic<bool> gLoggingOn = false;
static constinit std::atomic<bool> gVerbose = false;
static PathRef& LogPath()
{
    static PathRef path;
    return path;
}

void SetVerboseServerLog(bool on) { gVerbose = on; }
bool IsVerboseServerLog() { return gVerbose; }
bool IsServerLogging() { return gLoggingOn; }
const PathRef& ServerLogPath() { return LogPath(); }

bool TSShouldLog(TSrvrLogType type) { return LoadFirst(gVerbose) || (LoadFirst(gLoggingOn) && type == kLogServer); }

static void WriteTime(char (&text)[64])
{
    ATime128 now;
    GetCurrentATime128(&now);
    tm fields{};
    (void)ATime128ToTm(now, &fields, nullptr, false);
    strftime(text, sizeof text, "%Y.%m.%d - %H:%M:%S", &fields);
}

void TSrvrLog(TSrvrLogType type, const char* title, const char* format, ...)
{
    if (!TSShouldLog(type))
        return;
    static constexpr const char* gSrvrLogTypeStr[] = {"CLIENT:", "client:", "SERVER:", "server:"};
    char message[512];
    va_list args;
    va_start(args, format);
    message[SPrintfv(message, sizeof message - 1, format, int32_t(strlen(format)), args)] = 0;
    va_end(args);
    // A name from a client can have a line end. The next line would look like a new entry.
    for (char* end = message; (end = strchr(end, '\n')); end++)
        if (end[1] != '\t')
            *end = ' ';
    char time[64];
    WriteTime(time);
    DBG_REPORT(kDPrintf, time << "; " << (gVerbose ? gSrvrLogTypeStr[type] : "") << " ## " << title << "\n\t\t" << message << "\n");
    const std::lock_guard lock(gLogLock);
    if (!gLogFile)
        return;
    gLogFile->PrintData("%s; %s ## %s\\n\t\t%s\\n", time, gSrvrLogTypeStr[type], title, message);
}

void TSFormatHeaderLog(TSrvrLogType type, const char* title, const ConnInfo& connection)
{
    const TSMessageHeader& header = connection.Header();
    TSrvrLog(type, title, "hdr={err=%2ld; uID=0x%08lx; len=%3ld; msg=\"%s\"(%d)}\\n\t\tconn @%a; cookie=0x%08lx; \"%s\"", header.err,
             header.uniqueID, header.length, TSMessageName(header.msg), header.msg, &connection, connection.Cookie(), connection.PeerName().c_str());
}

static const char* Text(ConstPStr title, std::string* text) { return text->assign(title + 1, title + 1 + title[0]).c_str(); }

// Returns whether the file is a log: its first entry begins with the time, or it is empty. Before that entry there can be the rest of
// one that was cut, and a note about missing lines.
static bool IsLog(OrNull<File> file)
{
    constexpr std::string_view kTime = "0000.00.00 - 00:00:00; ";
    char buffer[4096];
    int32_t count = 0;
    (void)FMRead(file, sizeof buffer, &count, buffer);
    std::string_view text(buffer, size_t(count));
    while (text.starts_with('\t') || text.starts_with('\n') || text.starts_with('('))
        text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
    const auto fits = [](char wanted, char found) { return wanted == '0' ? '0' <= found && found <= '9' : wanted == found; };
    return !count || std::ranges::equal(kTime, text.substr(0, kTime.size()), fits);
}

// Creates the file, or checks an existing one. Clients choose the path, so an existing file that is no log is refused, while an existing
// log is continued.
static MgErr MakeOrCheckFile(ConstPath path)
{
    constexpr FileDenyMode kOthersRead = kFMDenyNone;
    File file = nullptr;
    const auto create = [&] { return FCreate(&file, path, FGetDefPerm(0666), kFMReadWrite, kOthersRead, nullptr); };
    MgErr err = create();
    if (err == kNotFoundErr) {
        const PathRef folder = path->Parent();
        err = FNewDirAndParents(&folder);
        err = err ? err : create();
    }
    if (!err)
        return FMClose(file);
    if (err != kExistsErr || FIsSpecialFile(path))
        return err;
    if (const MgErr opened = FMOpen(&file, path, kFMReadWrite, kOthersRead))
        return opened;
    const bool isLog = IsLog(file);
    FMClose(file);
    return isLog ? kNoErr : MgErr(kExistsErr);
}

// Opens the file for appending: if a program that archives logs empties it, the next line is written at its beginning.
static MgErr OpenFile(const PathRef& path, std::unique_ptr<StringOutputFile>* file)
{
    constexpr uint32_t kMostBytes = 10 << 20;
    if (const MgErr err = MakeOrCheckFile(&path))
        return err;
    const std::string place = target::location(path.ToString(PathRef::kStringUnix).c_str());
    const std::unique_ptr<FileLoc> location(NewUnixFileLoc(kFileLocPath, place.c_str(), false));
    auto opened = std::make_unique<StringOutputFile>(*location, kMostBytes);
    opened->Open(StringOutput::kAppend);
    if (!opened->IsOpen())
        return kIOErr;
    *file = std::move(opened);
    return kNoErr;
}

static MgErr OpenLogFile(const PathRef& path, std::unique_ptr<StringOutputFile>* file)
{
    const MgErr err = path.IsValid() ? CodeOf([&] { return OpenFile(path, file); }) : MgErr(kArgErr);
    if (err && path.IsValid())
        TellUser("Could not create log file at \"" + path.ToString(PathRef::kStringDisplay) + "\"" +
                     (err == kExistsErr ? ": a file that is no log of connections is there. Move it away, or name another one in the setting " +
                                              CfgToken(kServerLogPathSetting) : ", error " + std::to_string(err)), kDPrintf);
    else if (err)
        DBG_REPORT(kDPrintf, "Could not create log file: NULL logPath");
    return err;
}

static void BeginLog(std::unique_ptr<StringOutputFile> file, const char* title)
{
    {
        const std::lock_guard lock(gLogLock);
        gLogFile = std::move(file);
    }
    gLoggingOn = true;
    TSrvrLog(kLogServer, title, "Turning on logging.");
}

static MgErr CloseLog(const char* title)
{
    TSrvrLog(kLogServer, title, "Turning off logging.");
    gLoggingOn = false;
    const std::lock_guard lock(gLogLock);
    gLogFile = nullptr;
    return kNoErr;
}

MgErr TSSetLogging(bool on, ConstPStr title)
{
    std::string text;
    if (on == gLoggingOn)
        return kNoErr;
    if (!on)
        return CloseLog(Text(title, &text));
    std::unique_ptr<StringOutputFile> file;
    const MgErr err = OpenLogFile(LogPath(), &file);
    if (!err)
        BeginLog(std::move(file), Text(title, &text));
    return err;
}

MgErr TSSetLogPath(const PathRef& path, ConstPStr title)
{
    if (!gLoggingOn) {
        LogPath() = path;
        return kNoErr;
    }
    if (path.IsEqual(LogPath(), kExactCase))
        return kNoErr;
    std::unique_ptr<StringOutputFile> file;
    if (const MgErr err = OpenLogFile(path, &file))
        return err;  // the old log remains in use
    std::string text;
    TSrvrLog(kLogServer, Text(title, &text), "Setting log file path to \"%z\"", &path);
    (void)CloseLog("\tChanging log file path.");
    LogPath() = path;
    BeginLog(std::move(file), text.c_str());
    return kNoErr;
}

void CloseServerLog()
{
    if (gLoggingOn)
        (void)CloseLog("Shutting down server");
    LogPath() = PathRef();
}
