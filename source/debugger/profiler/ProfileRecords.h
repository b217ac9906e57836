// The records of what units cost. A data space has one while the application of its unit is profiled.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "core/threads/ThMutex.h"

class DataSpace;
class Gexon;
class TDR;
struct DSHeader;
struct GlobProfRec;
struct QElement;

MgErr InitProfStats(DataSpace* dataSpace);     // kMemErr: it has no record. One that it has already stays
void ForgetProfiledRuns(DataSpace* dataSpace);  // of a profile that has ended, while threads still measured
MgErr DisposeProfStats(DataSpace* dataSpace);  // when no thread measures it any more
void AddProfiledCallee(Gexon* caller, Gexon* callee);  // to the records that there are
void RemoveProfiledCallee(Gexon* caller, Gexon* callee);

// Guards what runs have cost; held for one data space at a time.
[[nodiscard]] MgErr InitProfileLock();
void UninitProfileLock();
class AutoProfProtect : public ThMutexHolder {
public:
    AutoProfProtect();
};

// From the threads that run the units.
void EndProfiledRun(OrNull<const QElement*> caller, DSHeader* header);  // takes the profile lock
void ProfStartGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record);  // the record may be null; so below
void ProfStopGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record);
void UpdateGlobalAccessMemory(OrNull<const void*> data, const TDR& typeOrNone, GlobProfRec* record);
