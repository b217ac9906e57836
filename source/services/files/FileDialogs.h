// This platform has no file dialogs. Programs that ask for one get an answer at once.
#pragma once
#include "exec/posted/ExecPostedProc.h"
#include "files/paths/PathRef.h"

enum FileDialogMode : int32_t;

struct FileDialogPB {
    uint32_t occurrence, resumption;
    QElement* clump;
    ExecPostedProcRec* record;
    FileDialogMode mode;
    Path startPath;  // null if there is none
    Path outPath;    // the result
    Path inPath;
    MgErr result;
};
enum FileDialogMode : int32_t { kDialogNewFile = 2, kDialogNewFileHere = 5, kDialogNewFolderHere = 6, kDialogExisting = 8 };

// These take a FileDialogPB*, and return 0 when they are done with it.
int32_t FPDialogEventProc(void* fileDialogPB);      // answers that the user cancelled
int32_t FPFilePathUseDialogEventProc(void* fileDialogPB);  // answers with the start path, as if the user had accepted it

[[nodiscard]] MgErr RegisterFileDialogs();
