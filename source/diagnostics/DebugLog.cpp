/*
 * Sets up the debug log of a run and writes the standard contents of logs. InitDbgLogFile first
 * moves the earlier logs along: the previous log is archived and the last run's current log
 * becomes the previous one. Then it opens a new log, doubled into a second file if a setting asks
 * for that, and reads the settings that limit what is logged. The standard names are built from
 * the application, its version and the user, so runs that share all three share these files.
 */
#include "diagnostics/DebugLog.h"
#include "config/ConfigManager.h"
#include "config/OpSystemInfo.h"
#include "config/Settings.h"
#include "core/memory/AutoDeletor.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "diagnostics/DebugStrings.h"
#include "files/manager/FListDir.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/UnixFileLoc.h"
#include "components/LaterWork.h"
#include "platform/Console.h"
#include "platform/FileSystem.h"
#include "platform/Tasks.h"
#include "text/SupportManager.h"
#include "text/strings/StringUtils.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <memory>
#include <vector>

static constexpr char kLogFolder[] = "/c/tmp";

// -- Names

static const char* AppText(const char* (MGAppInterface::*text)()) { return gMGApp ? (gMGApp->*text)() : ""; }

// Returns the user's name for use in a file name. It comes from the environment, so it is checked.
static std::string UserName()
{
    std::string user(EnvironmentUser());
    // A slash in the name would otherwise lead to another folder: jo/x y becomes jo_x_y.
    for (char& c : user)
        if (!IsAlpha(uint8_t(c)) && !IsDigit(uint8_t(c)) && c != '-' && c != '.')
            c = '_';
    return user;
}

static std::string LogNameStart()
{
    std::string name = std::string(LastPathComponent(AppText(&MGAppInterface::GetAppFileName))) + "_" +
                       AppText(&MGAppInterface::GetJQEditorVersionStr) + "_" + UserName() + "_";
    // The endings cur.txt and log.txt have 7 characters, so a full name has at most 248 + 7 = 255,
    // a common limit of file systems.
    return name.substr(0, 248);
}

static std::string CurrentLogName() { return LogNameStart() + "cur.txt"; }

static PathRef InLogFolder(const std::string& name)
{
    PathRef path(kLogFolder, PathRef::kStringUnix);
    path.Append(name);
    return path;
}

static PathRef PreviousLog() { return InLogFolder(LogNameStart() + "log.txt"); }

// Gives the log that RotateLogs has set aside from the run before, not the one now being written;
// CurrentLogFile names that one.
MgErr GetLogFilePath(Path path)
{
    return path ? CodeOf([path] { return *path = PreviousLog(), kNoErr; }) : kArgErr;
}

// -- Earlier logs

static std::string ArchiveName(uint32_t modified)
{
    DateRec date;
    SecsToDate(modified, &date);
    std::string name;
    // 5 March 2024, 14:07:09 gives jqlog03-05-24-14-07-09.txt. The month comes first, so these
    // names don't sort by age.
    StdPrintf(&name, "jqlog%02d-%02d-%02d-%02d-%02d-%02d.txt", date.month, date.day, date.year % 100, date.hour, date.minute,
              date.second);
    return name;
}

// Archives an earlier log. A date of 1999 or before means that the clock wasn't set, and such a log is not
// kept.
static void ArchiveLog(const PathRef& log)
{
    // File times count seconds from the start of 1904: 35064 days of 86400 seconds reach the start
    // of 2000.
    static constexpr uint32_t kYear2000 = 3029529600;
    FileInfoRec info;
    if (FGetInfo(&log, &info) || info.modified < kYear2000)
        return;
    // Try later seconds if the name is taken: two runs can start within one second.
    for (uint32_t time = info.modified; time < info.modified + 60; time++) {
        PathRef archive = InLogFolder(ArchiveName(time));
        // Only a taken name leads to another try; success and other failures end the search.
        if (FMove(&log, &archive) != kExistsErr)
            return;
    }
}

struct Archive {
    uint32_t modified;
    PathRef path;
};

static std::vector<Archive> FindArchives()
{
    PathRef folder(kLogFolder, PathRef::kStringUnix);
    AutoDSHandle<UHandle> names(DSNewHClr(sizeof(CPStr)));
    std::vector<Archive> archives;
    if (!names || FListDirPat(&folder, names, nullptr, 0, reinterpret_cast<ConstPStr>("\x0Ajqlog*.txt")))
        return archives;
    auto list = reinterpret_cast<CPStrHandle>(names.Get());
    for (int32_t i = 0; i < (*list)->count; i++) {
        PathRef path = InLogFolder(StdStringFromPStr(CPStrIndex(list, i)));
        FileInfoRec info;
        // Folders whose names match the pattern are left out, so PruneArchives doesn't try to
        // delete them.
        if (FGetInfo(&path, &info) == kNoErr && !info.isFolder)
            archives.push_back({info.modified, std::move(path)});
    }
    return archives;
}

static void PruneArchives()
{
    const int32_t most = ReadSetting("maxLogNum");
    std::vector<Archive> archives = FindArchives();
    std::stable_sort(archives.begin(), archives.end(), [](auto& a, auto& b) { return a.modified < b.modified; });
    // With 12 archives and a limit of 10 the surplus is 2, and the two oldest go. A negative limit
    // counts as 0 and keeps none. With fewer archives than the limit the surplus is negative and
    // the loop doesn't run.
    int32_t surplus = int32_t(archives.size()) - std::max(most, 0);
    for (int32_t i = 0; i < surplus; i++)
        (void)FRemove(&archives[i].path);  // an old archive that can't be deleted does no harm
}

static void RotateLogs()
{
    PathRef current = InLogFolder(CurrentLogName()), previous = PreviousLog();
    // The order matters: the previous log has to be archived before it is deleted, and deleted
    // before the current one takes its name, since FMove gives kExistsErr for a taken name.
    ArchiveLog(previous);
    LeaveToMainLoop<PruneArchives>();
    (void)FRemove(&previous);  // fails if it doesn't exist
    (void)FMove(&current, &previous);  // fails at the first start, when there is no log yet
}

// -- This run's log

static std::string gLogFile;

// Empty until a log has been opened. The pointer holds only until OpenLog changes the string.
const char* CurrentLogFile() { return gLogFile.c_str(); }

static std::string LogLocation()
{
    // A configured path replaces folder and name together. RotateLogs doesn't look at this
    // setting, so it moves only logs with the standard names.
    PathRef configured;
    if (CfgGetDefault(kCfgPath, "DWarnLogPath", &configured) == kNoErr)
        return configured.ToString(PathRef::kStringDisplay);
    return std::string(kLogFolder) + "/" + CurrentLogName();
}

static std::unique_ptr<StringOutput> OpenOutput(const std::string& file)
{
    constexpr uint32_t kMostBytes = 16 << 20;  // an engine can run for years
    std::unique_ptr<FileLoc> location(NewUnixFileLoc(kFileLocPath, file.c_str(), false));
    auto output = std::make_unique<StringOutputFile>(*location, kMostBytes);
    output->Open(StringOutput::kNewFile);
    if (!output->IsOpen())
        return nullptr;
    return output;
}

static std::unique_ptr<StringOutput> OpenPrintFile()
{
    Path folder = nullptr;
    if (!ReadSetting("DPrintfToFile") || FAppPath(&folder))
        return nullptr;
    PathRef file(folder);
    FDestroyPath(&folder);
    file.Append("dprintf.txt");
    return OpenOutput(file.ToString(PathRef::kStringUnix));
}

static std::unique_ptr<StringOutput> OpenLog()
{
    gLogFile.clear();
    std::string file = LogLocation();
    std::unique_ptr<StringOutput> log = OpenOutput(file);
    if (!log) {
        TellUser("The log can't be written: " + file + " (" + target::strerror(errnoGet()) + ")", kDWarnInternal);
        return nullptr;
    }
    // The fork is put in place before the header is written, so that both files begin with it.
    if (std::unique_ptr<StringOutput> copy = OpenPrintFile())
        log = std::make_unique<StringOutputFork>(copy.release(), log.release(), true);
    WriteDbgLogHeader(log.get(), nullptr, nullptr);
    log->PrintData("\n\n");
    log->Flush();
    gLogFile = file;
    KeepCrashesIn(file.c_str());
    return log;
}

static CPStrHandle TextsOfSetting(OrNull<const char*> name)
{
    CPStrHandle texts = NewHandleOf<CPStr>();
    if (texts)
        (void)CfgGetDefault(kCfgCPStr, name, texts);
    return texts;
}

void ReadLogLimits(DbgInfoSettings* settings)
{
    settings->maxDWarnsLogged = ReadSetting("MaxDWarnsLogged");
    settings->maxDPrintfsLogged = ReadSetting("MaxDPrintfsLogged");
    settings->dabortDialog = ReadSetting("DAbortDialog");
    // The field has three states: 1 if the setting is on, 2 if it is off, and its old value if the
    // setting is absent.
    if (const auto promoted = FindSetting("promoteDWarnInternals"))
        settings->promoteDWarnInternals = *promoted ? 1 : 2;
}

void InitDbgLogFile(DbgInfoSettings* settings)
{
    MgErr err = CodeOf([settings] {
        RotateLogs();
        settings->logOutput = OpenLog().release();
        return kNoErr;
    });
    // A file that can't be opened gives no error here, as OpenLog has already told the user and
    // returned null. In both cases the setup goes on without an output.
    if (err)
        DBG_REPORT(kDWarnInternal, "Failed to get log file path, error: " << err);
    settings->dialogSkipList = TextsOfSetting("DebugDlgSkipList");
    settings->logSkipList = TextsOfSetting("DebugLogSkipList");
    settings->alertedList = NewHandleOf<CPStr>();
    ReadLogLimits(settings);
    settings->logInitialized = 1;
}

// -- Contents of logs

void WriteDbgLogHeader(StringOutput* output, OrNull<const char*> description, OrNull<const char*> rcs)
{
    char date[256];
    output->PrintData("####\n#Date: %s\n", DateTimeCStringInto(TimeInSecs(), date));
    if (description)
        output->PrintData("#Desc: %s\n", description);
    if (rcs)
        output->PrintData("#RCS: %s\n", rcs);
    const OpSystemInfo* system = GetDefOpSystemInfo();
    output->PrintData("#OSName: %s\n#OSVers: %s\n#OSBuild: %s\n", system->DetailedName().c_str(),
                      system->VersionStr().c_str(), system->BuildNumberStr().c_str());
    // Without an application object the name and version are empty and the kind is FDS.
    output->PrintData("#AppName: %s\n#Version: %s\n#AppKind: %s\n", AppText(&MGAppInterface::GetAppFileName),
                      AppText(&MGAppInterface::GetJQEditorVersionStr), gMGApp && gMGApp->GetIsRunTime() ? "AppLib" : "FDS");
    if (const char* modified = AppText(&MGAppInterface::GetAppModDateString); *modified)
        output->PrintData("#AppModDate: %s\n", modified);
}

void PrintStackCrawl(const StackChain& chain, StringOutput* output, bool detail)
{
    std::unique_ptr<StackDecoder> decoder = chain.FrameDecoder();
    // Addresses are turned into functions only here. The flag chooses the level of decoding, while
    // the form of the lines stays the same.
    decoder->SetDecodeLevel(detail ? StackDecoder::kAddresses : StackDecoder::kFunctions);
    std::unique_ptr<StackCrawl> crawl = decoder->GetStackCrawl();
    for (uint32_t i = 0; i < crawl->count; i++) {
        const StackCrawlFrame& frame = crawl->frames[i];
        output->PrintData("%a - %s + %x\n", frame.address, frame.function, frame.offset);
    }
}
