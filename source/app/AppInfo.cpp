/*
 * Holds the names of the application and reads the trailer of application files. ReadTrailer
 * fetches the last 16 bytes and ReadAppFilesInfo checks them; the other functions that read a
 * trailer build on these two.
 */
#include "app/AppInfo.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "files/manager/SystemDirs.h"
#include <cstdio>

AppInfo* AppInst()
{
    // With constinit it is ready before any code runs, so no first call has to initialize it,
    // which a signal could interrupt.
    static constinit AppInfo info{};  // signal handlers read it too
    return &info;
}

void SetAppFileName(const char* path) { std::snprintf(AppInst()->fileName, sizeof(AppInfo::fileName), "%s", path); }
static MgErr ReadTrailer(OrNull<ConstPath> path, AppFilesTrailer* trailer)
{
    File file = nullptr;
    if (FMOpen(&file, path, kFMReadOnly, kFMDenyNone))
        return kArgErr;
    // In a file of 100 bytes this goes to byte 84.
    MgErr err = FMSeek(file, -int32_t(sizeof(AppFilesTrailer)), kFMFromEnd);
    if (!err)
        err = FMRead(file, sizeof(AppFilesTrailer), nullptr, trailer);
    FMClose(file);
    return err ? kArgErr : kNoErr;
}

MgErr ReadAppFilesInfo(AppFilesTrailer* trailer, OrNull<const PathRef*> path)
{
    // Stays null if the caller gives a path, so only a path made here is destroyed below.
    Path own = nullptr;
    if (!path)
        if (MgErr err = FGetAppPath(&own))
            return err;
    ConstPath file = path ? path : own;
    DBG_REPORT(kDPrintf, *file << " is my appfiles name");
    MgErr err = ReadTrailer(file, trailer);
    FDestroyPath(&own);
    // The read error is asked first, as the trailer may hold nothing valid then.
    return err ? err : trailer->magic == MakeQuadChar("APPB") && trailer->version == 4 ? kNoErr : kNotAnAppErr;
}

static bool IsRunTimeApp() { return gMGApp->GetIsRunTime() || gMGApp->GetIsFullFeatureRunTime(); }

MgErr GetRunTimeAppFilesInfo(AppFilesTrailer* trailer) { return IsRunTimeApp() ? ReadAppFilesInfo(trailer, nullptr) : kFailureErr; }

bool IsBoundApp()
{
    // Found out once and kept, so later calls don't open the file. The flags are looked at only
    // after a successful read.
    static const bool bound = [] {
        AppFilesTrailer trailer;
        return GetRunTimeAppFilesInfo(&trailer) == kNoErr && (trailer.flags & 1);
    }();
    return bound;
}

MgErr GetAppFilesFlags(const PathRef* path, int32_t* resourceFile, OrNull<uint32_t*> flags)
{
    AppFilesTrailer trailer;
    if (MgErr err = ROpenFile(path, kFMReadOnly, resourceFile, nullptr, nullptr))
        return err;
    // Without a valid trailer *flags keeps its old value and the call still succeeds, so the
    // caller has to set it beforehand.
    if (flags && ReadAppFilesInfo(&trailer, path) == kNoErr)
        *flags = trailer.flags;
    return kNoErr;
}
