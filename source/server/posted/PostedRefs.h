// The procedures that programs post to open and release references, because only the main thread
// may do that. Compiled code fixes the numbers of the procedures and the layout of their blocks.
#pragma once
#include "core/times/SplitTimer.h"
#include "files/paths/PathRef.h"
#include "server/ServerCalls.h"
#include "server/refs/KQRef.h"

class DSTM;

class GetAppAsyncRef;
// Opens an application on another machine. The component that speaks the protocol installs this
// function. It returns kInProgressErr if the answer will come through *async. address is the
// machine's IP address, or 0 if it hasn't been looked up yet.
using JQAppRefGetByTCPProc = MgErr (*)(JQContext* context, ConstPStr machine, uint16_t port, int32_t timeoutMs, uint32_t* ref, PStr errorText,
                                       GetAppAsyncRef** async, uint32_t address);
inline constinit JQAppRefGetByTCPProc gJQAppRefGetByTCP = nullptr;  // null: kNotSupportedErr

enum RefNaming : uint32_t { kNamedByPath = 0, kNamedByName = 1, kNamedByUnit = 2 };

struct GetKQRefPB : PostedRefPB {       // procedure 3
    RefNaming naming = kNamedByPath;
    union {
        ConstPath path = nullptr;
        LStrHandle name;
        Gexon* unit;
    };
    LStrHandle password = nullptr;
    KQRefOptions options = kKQRefPlain;  // only some of them count
    const DSTM* typeMap = nullptr;      // null for a reference to any unit
    uint32_t type = 0;
    uint32_t appRef = 0;                // ~0 for the application of the posting unit
    Gexon* base = nullptr;              // a relative path begins in this unit's folder; null for the application's folder
    uint32_t ref = 0;
};

struct ReleaseRefPB : PostedRefPB {     // procedure 5
    int32_t classId = 0;
    uint32_t isArray = 0;
    union {
        uint32_t ref = 0;
        UHandle refs;
    };
};

struct GetAppRefPB : PostedRefPB {      // procedure 7
    LStrHandle machine = nullptr;       // null for this application
    uint32_t hasServiceName = 0;        // 0: port is used
    union {
        LStrHandle serviceName = nullptr;
        uint16_t port;
    };
    uint32_t timeOut = 0;               // in milliseconds
    SplitTimer timer{0};
    uint32_t ref = 0;
    int32_t lookup = 0;
};

struct GetObjRefPB : PostedRefPB {      // procedure 9
    uint32_t ofLookup[4] = {};
    const DSTM* typeMap = nullptr;
    uint32_t type = 0;
    uint32_t ofLookupToo[2] = {};
    uint32_t ref = 0;
};

struct TypeCastRefPB : PostedRefPB {    // procedure 12
    uint32_t option = 0;  // not read by this engine
    const DSTM* typeMap = nullptr;
    uint32_t from = 0, to = 0;
    uint32_t ref = 0;
    uint32_t result = 0;
};
static_assert(sizeof(GetKQRefPB) == 17 * 4 && sizeof(ReleaseRefPB) == 11 * 4 && sizeof(GetAppRefPB) == 17 * 4 && sizeof(GetObjRefPB) == 17 * 4 &&
              sizeof(TypeCastRefPB) == 14 * 4);

// `block` is the procedure's block, which begins with a PostedRefPB.
int32_t GetKQRefEventProc(void* block);
int32_t JQObjAttrEventProc(void* block);  // procedure 4, with a KQRefAttrPB
int32_t JQObjMethEventProc(void* block);  // procedure 6, with a KQRefMethPB
int32_t ReleaseKQRefEventProc(void* block);
int32_t GetJQAppRefEventProc(void* block);
int32_t GetJQObjRefEventProc(void* block);
int32_t TypeCastObjRefEventProc(void* block);

[[nodiscard]] MgErr RegisterPostedRefProcs();

// Returns the unit's own reference, which is made on the first call.
[[nodiscard]] MgErr GetKQRefForUnit(Gexon* unit, uint32_t* ref, OrNull<PStr> errorText);
// These two are for compiled code. They return the unit's own reference, and the refnum of its
// application.
MgErr JQObjGetThisKQRef(Gexon* unit, uint32_t* ref);
MgErr JQObjGetThisAppRef(const Gexon* unit, uint32_t* ref);
MgErr KillJQObjAsyncRef(AsyncRef* ref);  // call when no caller waits for its answer any more
