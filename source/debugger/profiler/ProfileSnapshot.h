// The profile of an application at one moment, with a row for each unit that its user can see.
#pragma once
#include "context/KQTypes.h"
#include "exec/profiling/KQProfile.h"
#include <string>

class JQContext;

enum ProfileSubRowKind : int16_t { kRowOfCallee, kRowOfCallByReference, kRowOfGlobal };

struct ProfSnapshotSubRow {
    ProfileSubRowKind kind = kRowOfCallee;
    ProfRec figures;
    std::string name, displayName;  // of a callee or call
    int32_t id = 0;                 // identifies the place of a call, or the global variable
    std::string globalUnit;         // the unit that contains the global variable
};

struct ProfSnapshotRow {
    KQTypes kind = KQTypes(0);      // of the unit
    std::string name, displayName;
    ProfRec figures;
    std::vector<ProfSnapshotSubRow> parts;
};

struct ProfileSnapshot {
    uint32_t time = 0;
    bool withMemory = false;
    std::vector<ProfSnapshotRow> rows;
};

ProfileSnapshot GatherSnapshot(const JQContext* context);  // throws std::bad_alloc

class BinDataWriter;
void FlattenSnapshot(const ProfileSnapshot& snapshot, BinDataWriter& writer);
