// The refnums by which programs hold streaming data files. They are closed when the program ends. Any thread may call.
#pragma once
#include "core/MgErr.h"
#include "files/paths/PathRef.h"
#include "services/vantrel/VantrelLibrary.h"

class JQContext;

MgErr InitVantrelSupport();
void UninitVantrelSupport();

// Files that programs leave open are closed by other threads. Opening a file waits for these closes, as it may be one of
// those files.
bool AreVantrelFilesBeingClosed();
void AwaitVantrelCloses();

int32_t IsVantrelFileRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);

// These throw. Call with gVntMutex held.
int32_t VantrelRefnumToFileId(uint32_t refnum);  // throws kVntBadRefnumErr
// Makes a refnum for a newly opened file. It is closed when the program ends. If no refnum can be made, throws kIOErr and
// closes the file.
uint32_t NewVantrelRefnum(VntFile fileGivenAway);
void DisposeVantrelRefnum(uint32_t refnum);
std::string TextOfVantrelPath(ConstPath absolutePath);
void RefuseAdvancedVantrelFile(VntFile file);    // throws kVntAdvancedErr for files that need the advanced calls
void CreateVantrelFileObject(VntFile file);      // does nothing if the file already has one
// Commits everything written since the last commit.
void CommitVantrelFileBuffer(VntFile file);

enum : int32_t { kVntOpenExisting = 4 };  // an operation of the module; it creates nothing
// Opens a file for a program. All operations of the module except kVntOpenExisting create the file. `options` 0 and 1 pass
// the flag 0x80 to the module, others pass none. isNewFormat 0 and 1 ask for the versions 4712 and 4713.
MgErr VNTFileOpen(ConstPath path, OrNull<uint32_t*> refnum, int32_t operation, int32_t options, int32_t unused,
                  Bool32 isNewFormat);
MgErr VNTFileClose(uint32_t refnum);
MgErr VNTFileFlush(uint32_t refnum);
MgErr VNTFileDefragment(ConstPath path);
MgErr VNTRefNumToPath(uint32_t refnum, OrNull<Path*> pathInOut);  // if the refnum doesn't exist, gives an invalid path and no error
// Returns the numbers by which outside code finds the file and the object in the module; 0xFFFFFFFF if there is none.
MgErr VNTFileRefnumToFileID(uint32_t refnum, OrNull<LStrHandle> group, OrNull<LStrHandle> channel, OrNull<uint64_t*> file, OrNull<uint64_t*> object);
