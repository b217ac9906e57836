#include "remotecall/ServerLog.h"
#include "core/DebugStream.h"
#include "core/threads/Atomic.h"
#include "core/threads/Lock.h"
#include "files/manager/FileManager.h"
#include "text/strings/StringFmtPrint.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <cstring>
#include <span>

// Lines come from every thread.
static constinit Lock<"gLogLock"> gLogLock;
static constinit File gLogFile = nullptr;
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
    char time[64];
    WriteTime(time);
    DBG_REPORT(kDPrintf, time << "; " << (gVerbose ? gSrvrLogTypeStr[type] : "") << " ## " << title << "\n\t\t" << message << "\n");
    const std::lock_guard lock(gLogLock);
    if (!gLogFile)
        return;
    FPrintf(gLogFile, "%s; %s ## %s\\n\t\t%s\\n", time, gSrvrLogTypeStr[type], title, message);
    (void)FFlush(gLogFile);
}

void TSFormatHeaderLog(TSrvrLogType type, const char* title, const ConnInfo& connection)
{
    const TSMessageHeader& header = connection.Header();
    TSrvrLog(type, title, "hdr={err=%2ld; uID=0x%08lx; len=%3ld; msg=\"%s\"(%d)}\\n\t\tconn @%a; cookie=0x%08lx; \"%s\"", header.err,
             header.uniqueID, header.length, TSMessageName(header.msg), header.msg, &connection, connection.Cookie(), connection.PeerName().c_str());
}

static const char* Text(ConstPStr title, std::string* text) { return text->assign(title + 1, title + 1 + title[0]).c_str(); }

// By its first time; an empty file may become one.
static bool IsLog(OrNull<File> file)
{
    constexpr std::string_view kTime = "0000.00.00 - 00:00:00; ";
    char begin[kTime.size()];
    int32_t count = 0;
    (void)FMRead(file, sizeof begin, &count, begin);
    const auto fits = [](char wanted, char found) { return wanted == '0' ? '0' <= found && found <= '9' : wanted == found; };
    return !count || std::ranges::equal(kTime, std::span(begin, size_t(count)), fits);
}

// Clients choose the path, so a file that is there and no log stays as it is, and a log goes on.
static MgErr OpenFile(ConstPath path, File* file)
{
    constexpr FileDenyMode kOthersRead = kFMDenyNone;
    const auto create = [&] { return FCreate(file, path, FGetDefPerm(0666), kFMReadWrite, kOthersRead, nullptr); };
    MgErr err = create();
    if (err == kNotFoundErr) {
        const PathRef folder = path->Parent();
        err = FNewDirAndParents(&folder);
        err = err ? err : create();
    }
    if (err != kExistsErr || FIsSpecialFile(path))
        return err;
    if (const MgErr opened = FMOpen(file, path, kFMReadWrite, kOthersRead))
        return opened;
    if (IsLog(*file))
        return FMSeek(*file, 0, kFMFromEnd);
    FMClose(std::exchange(*file, nullptr));
    return kExistsErr;
}

static MgErr OpenLogFile(const PathRef& path, File* file)
{
    const MgErr err = path.IsValid() ? OpenFile(&path, file) : kArgErr;
    if (err && path.IsValid())
        DBG_REPORT(kDPrintf, "Could not create log file at \"" << path << "\"");
    else if (err)
        DBG_REPORT(kDPrintf, "Could not create log file: NULL logPath");
    return err;
}

static void BeginLog(File file, const char* title)
{
    {
        const std::lock_guard lock(gLogLock);
        gLogFile = file;
    }
    gLoggingOn = true;
    TSrvrLog(kLogServer, title, "Turning on logging.");
}

static MgErr CloseLog(const char* title)
{
    TSrvrLog(kLogServer, title, "Turning off logging.");
    gLoggingOn = false;
    const std::lock_guard lock(gLogLock);
    return FMClose(std::exchange(gLogFile, nullptr));
}

MgErr TSSetLogging(bool on, ConstPStr title)
{
    std::string text;
    if (on == gLoggingOn)
        return kNoErr;
    if (!on)
        return CloseLog(Text(title, &text));
    File file = nullptr;
    const MgErr err = OpenLogFile(LogPath(), &file);
    if (!err)
        BeginLog(file, Text(title, &text));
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
    File file = nullptr;
    if (const MgErr err = OpenLogFile(path, &file))
        return err;  // the old log goes on
    std::string text;
    TSrvrLog(kLogServer, Text(title, &text), "Setting log file path to \"%z\"", &path);
    (void)CloseLog("\tChanging log file path.");
    LogPath() = path;
    BeginLog(file, text.c_str());
    return kNoErr;
}

void CloseServerLog()
{
    if (gLoggingOn)
        (void)CloseLog("Shutting down server");
    LogPath() = PathRef();
}
