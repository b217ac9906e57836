#include "services/files/FileDialogs.h"
#include "core/DebugStream.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"

int32_t FPDialogEventProc(void* fileDialogPB)
{
    static_cast<FileDialogPB*>(fileDialogPB)->result = kCancelledErr;
    return 0;
}

// Returns an error if what exists at the start path doesn't suit the dialog's mode.
static MgErr CheckStartPath(FileDialogMode mode, ConstPath path)
{
    const FileExistence existence = FExists(path);
    switch (mode) {
    case kDialogNewFileHere:
    case kDialogNewFolderHere: return existence == kFileThere ? kCancelledErr : kNoErr;
    case kDialogExisting: return existence ? kCancelledErr : kNoErr;
    case kDialogNewFile: return existence ? kExistsErr : kNoErr;
    default: return kNoErr;
    }
}

static void Cancel(FileDialogPB* pb)
{
    (void)FPDialogEventProc(pb);
    if (!FExists(pb->outPath))
        return;
    if (pb->mode == kDialogNewFile)
        pb->result = kExistsErr;
    else if (pb->mode == kDialogExisting && pb->inPath)
        *pb->inPath = *pb->outPath;
}

int32_t FPFilePathUseDialogEventProc(void* fileDialogPB)
{
    auto* const pb = static_cast<FileDialogPB*>(fileDialogPB);
    if (!pb->outPath) {
        DBG_REPORT(kDWarn, "FPFilePathUseDialogEventProc: pb->outPath isn't allocated, workaround will leak memory.");
        pb->outPath = FNotAPath(nullptr);
    }
    if (!pb->startPath || !pb->outPath) {
        Cancel(pb);
        return 0;
    }
    pb->result = CheckStartPath(pb->mode, pb->startPath);
    if (!pb->result)
        *pb->outPath = *pb->startPath;
    return 0;
}

MgErr RegisterFileDialogs()
{
    const ExecPostedProc withoutMemory = [](void* block) { return static_cast<FileDialogPB*>(block)->result = kMemErr, 0; };
    const MgErr err = RegisterExecPostedProc(0, FPDialogEventProc, withoutMemory);
    return err ? err : RegisterExecPostedProc(13, FPFilePathUseDialogEventProc, withoutMemory);
}
