#include "app/texts/StatusLog.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryWatch.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

static PathRef LogPath()
{
    PathRef path(PathRef::kAbsolute);
    if (!CfgGetDefault(kCfgPath, "statusLogPath", &path) && path.Depth())
        return path;
    path = PathRef(PathRef::kAbsolute);
    Path out = &path;
    OrThrow(FGetTempDir(&out));
    path.Append("JQStatus.txt");
    return path;
}

// Renames the log of the former run. If that fails, the new lines are appended to it.
static void KeepFormerLog(const PathRef& log)
{
    PathRef backup = log.Parent();
    backup.Append(log.Name() + ".bk");
    if (!log.Exists())
        return;
    if (backup.Exists())
        (void)FRemove(&backup);
    if (const MgErr err = FMove(&log, &backup))
        DBG_REPORT(kDPrintf, "The status log of the previous run can't be renamed, so this run's lines are appended to it, error " << err);
}

// Set when the first line of a run is written.
static std::optional<PathRef> gLog;
static std::optional<bool> gWritesLog;

void EndStatusLog()
{
    gLog.reset();
    gWritesLog.reset();
}

static void Write(std::string_view line)
{
    if (!gLog) {
        const PathRef path = LogPath();
        KeepFormerLog(path);
        gLog = path;
    }
    File file = nullptr;
    if (FMOpen(&file, &*gLog, kFMReadWrite, kFMDenyNone))
        OrThrow(FCreateAlways(&file, &*gLog, 0666, kFMReadWrite, kFMDenyNone, nullptr));
    MgErr err = FMSeek(file, 0, kFMFromEnd);
    if (!err)
        err = FMWrite(file, int32_t(line.size()), nullptr, line.data());
    FMClose(file);
    OrThrow(err);
}

void RecordStatusPrintf(const char* format, ...)
{
    if (!gWritesLog)
        gWritesLog = ReadSetting("writeToStatusLogFile") != 0;
    const DispensableMemory memory;  // a failed log entry must not fail the caller
    char line[1001];
    va_list args;
    va_start(args, format);
    const int32_t length = std::clamp(SPrintfv(line, sizeof line - 1, format, int32_t(std::strlen(format)), args), 0, int32_t(sizeof line - 1));
    va_end(args);
    line[length] = 0;
    DBG_REPORT(kDPrintf, line);
    line[length] = '\n';
    if (*gWritesLog)
        (void)CodeOf([&] { Write({line, size_t(length) + 1}); });
}

void RecordStatusPStr(ConstPStr line)
{
    if (GetSetting("numStatusItemsToLog"))
        RecordStatusPrintf("%p", line);
}
