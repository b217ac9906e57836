// Records of the time and memory that units use. Each data space has a record while its unit's application is profiled.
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

MgErr InitProfStats(DataSpace* dataSpace);     // keeps an existing record; without memory returns kMemErr, and there is no record
void ForgetProfiledRuns(DataSpace* dataSpace);  // discards runs that threads were still measuring when the profile ended
MgErr DisposeProfStats(DataSpace* dataSpace);  // call when no thread measures the data space any more
void AddProfiledCallee(Gexon* caller, Gexon* callee);  // changes only existing records
void RemoveProfiledCallee(Gexon* caller, Gexon* callee);

// Guards the results of runs. Hold it for one data space at a time.
[[nodiscard]] MgErr InitProfileLock();
void UninitProfileLock();
class AutoProfProtect : public ThMutexHolder {
public:
    AutoProfProtect();
};

// Called by the threads that run the units.
void EndProfiledRun(OrNull<const QElement*> caller, DSHeader* header);  // takes the profile lock
void ProfStartGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record);  // record may be null, also in ProfStopGlobalAccess
void ProfStopGlobalAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record);
void UpdateGlobalAccessMemory(OrNull<const void*> data, const TDR& typeOrNone, GlobProfRec* record);
