// Streaming data files as programs hold them: by refnums, which close with the program. Any thread may call.
#pragma once
#include "core/MgErr.h"
#include "files/paths/PathRef.h"
#include "services/vantrel/VantrelLibrary.h"

class JQContext;

MgErr InitVantrelSupport();
void UninitVantrelSupport();

// What programs have left open, other threads close. Who opens a file waits for that: it may be the same one.
bool AreVantrelFilesBeingClosed();
void AwaitVantrelCloses();

int32_t IsVantrelFileRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);

// These throw, and need gVntMutex.
int32_t VantrelRefnumToFileId(uint32_t refnum);  // kVntBadRefnumErr
// Of a file that has just been opened; it closes at the end of the program. kIOErr: none could be made, and the file is closed
uint32_t NewVantrelRefnum(VntFile fileGivenAway);
void DisposeVantrelRefnum(uint32_t refnum);
std::string TextOfVantrelPath(ConstPath absolutePath);
void RefuseAdvancedVantrelFile(VntFile file);    // kVntAdvancedErr: it has calls of its own
void CreateVantrelFileObject(VntFile file);      // unless the file has it
// What has been written since the last time is committed.
void CommitVantrelFileBuffer(VntFile file);

// What programs call. Options 0 and 1 ask for the flag 0x80, formats 0 and 1 for the versions 4712 and 4713.
enum : int32_t { kVntOpenExisting = 4 };  // of the operations, which are the module's: nothing is created
// options: 0 and 1 ask the module for its flag 0x80, others for none.
// operation: kVntOpenExisting, or another of the module's, which create the file.
MgErr VNTFileOpen(ConstPath path, OrNull<uint32_t*> refnum, int32_t operation, int32_t options, int32_t unused,
                  Bool32 isNewFormat);  // isNewFormat: 0 or 1
MgErr VNTFileClose(uint32_t refnum);
MgErr VNTFileFlush(uint32_t refnum);
MgErr VNTFileDefragment(ConstPath path);
MgErr VNTRefNumToPath(uint32_t refnum, OrNull<Path*> pathInOut);  // not a path, and no error, for what is no refnum
// The numbers by which outside code finds the object in the module; 0xFFFFFFFF: none.
MgErr VNTFileRefnumToFileID(uint32_t refnum, OrNull<LStrHandle> group, OrNull<LStrHandle> channel, OrNull<uint64_t*> file, OrNull<uint64_t*> object);
