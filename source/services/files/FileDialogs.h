// Nobody sees a file dialog here: programs that ask for one get an answer at once.
#pragma once
#include "exec/posted/ExecPostedProc.h"
#include "files/paths/PathRef.h"

enum FileDialogMode : int32_t;

struct FileDialogPB {
    uint32_t occurrence, resumption;
    QElement* clump;
    ExecPostedProcRec* record;
    FileDialogMode mode;
    Path startPath;  // null: none
    Path outPath;    // the answer
    Path inPath;
    MgErr result;
};
enum FileDialogMode : int32_t { kDialogNewFile = 2, kDialogNewFileHere = 5, kDialogNewFolderHere = 6, kDialogExisting = 8 };

// Each takes its block, and is done when it returns 0.
int32_t FPDialogEventProc(void* fileDialogPB);      // cancelled
int32_t FPFilePathUseDialogEventProc(void* fileDialogPB);  // takes the start path, as if somebody had agreed to it

[[nodiscard]] MgErr RegisterFileDialogs();
