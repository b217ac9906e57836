// What programs post to open and release references: only the main thread may. The numbers of the procedures and the layout of
// the blocks are those of compiled code.
#pragma once
#include "core/times/SplitTimer.h"
#include "files/paths/PathRef.h"
#include "server/ServerCalls.h"
#include "server/refs/KQRef.h"

using PostedBlock = void*;  // a record that begins as PostedRefPB: the one for this procedure

class DSTM;

// Opens an application on another machine; who speaks the protocol installs it. kInProgressErr: the answer comes through *async. The
// machine's address is 0 where nobody has asked for it yet.
class GetAppAsyncRef;
using JQAppRefGetByTCPProc = MgErr (*)(JQContext* context, ConstPStr machine, uint16_t port, int32_t timeoutMs, uint32_t* ref, PStr errorText,
                                       GetAppAsyncRef** async, uint32_t address);
inline constinit JQAppRefGetByTCPProc gJQAppRefGetByTCP = nullptr;  // kNotSupportedErr

enum RefNaming : uint32_t { kNamedByPath = 0, kNamedByName = 1, kNamedByUnit = 2 };

struct GetKQRefPB : PostedRefPB {       // 3
    RefNaming naming = kNamedByPath;
    union {
        ConstPath path = nullptr;
        LStrHandle name;
        Gexon* unit;
    };
    LStrHandle password = nullptr;
    KQRefOptions options = kKQRefPlain;  // KQRefOptions; only some count
    const DSTM* typeMap = nullptr;      // null: a reference to any unit
    uint32_t type = 0;
    uint32_t appRef = 0;                // ~0: the application of the unit that posts
    Gexon* base = nullptr;              // in whose folder a relative path begins; null: in the application's
    uint32_t ref = 0;
};

struct ReleaseRefPB : PostedRefPB {     // 5
    int32_t classId = 0;
    uint32_t isArray = 0;
    union {
        uint32_t ref = 0;
        UHandle refs;
    };
};

struct GetAppRefPB : PostedRefPB {      // 7
    LStrHandle machine = nullptr;       // null: this application
    uint32_t hasServiceName = 0;        // else the port is known
    union {
        LStrHandle serviceName = nullptr;
        uint16_t port;
    };
    uint32_t timeOut = 0;               // in milliseconds
    SplitTimer timer{0};
    uint32_t ref = 0;
    int32_t lookup = 0;
};

struct GetObjRefPB : PostedRefPB {      // 9
    uint32_t ofLookup[4] = {};
    const DSTM* typeMap = nullptr;
    uint32_t type = 0;
    uint32_t ofLookupToo[2] = {};
    uint32_t ref = 0;
};

struct TypeCastRefPB : PostedRefPB {    // 12
    uint32_t option = 0;  // nobody here reads it
    const DSTM* typeMap = nullptr;
    uint32_t from = 0, to = 0;
    uint32_t ref = 0;
    uint32_t result = 0;
};
static_assert(sizeof(GetKQRefPB) == 17 * 4 && sizeof(ReleaseRefPB) == 11 * 4 && sizeof(GetAppRefPB) == 17 * 4 && sizeof(GetObjRefPB) == 17 * 4 &&
              sizeof(TypeCastRefPB) == 14 * 4);

int32_t GetKQRefEventProc(PostedBlock block);
int32_t JQObjAttrEventProc(PostedBlock block);  // 4: KQRefAttrPB
int32_t JQObjMethEventProc(PostedBlock block);  // 6: KQRefMethPB
int32_t ReleaseKQRefEventProc(PostedBlock block);
int32_t GetJQAppRefEventProc(PostedBlock block);
int32_t GetJQObjRefEventProc(PostedBlock block);
int32_t TypeCastObjRefEventProc(PostedBlock block);

[[nodiscard]] MgErr RegisterPostedRefProcs();

// The unit's own reference, which is made when somebody first asks for it.
[[nodiscard]] MgErr GetKQRefForUnit(Gexon* unit, uint32_t* ref, OrNull<PStr> errorText);
// For compiled code: the same, and the refnum of the unit's application.
MgErr JQObjGetThisKQRef(Gexon* unit, uint32_t* ref);
MgErr JQObjGetThisAppRef(const Gexon* unit, uint32_t* ref);
MgErr KillJQObjAsyncRef(AsyncRef* ref);  // nobody waits for its answer any more
