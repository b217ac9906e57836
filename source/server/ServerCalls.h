// Properties and methods as clients ask for them: of the application, of units, and of what lies in them.
#pragma once
#include "components/Forward.h"
#include "core/Flags.h"
#include "server/Caller.h"
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"
#include <span>

enum JQObjParamFlags : uint32_t {
    kParamIsWritten = 0,
    kParamIsRead = 0x1,       // of a property. Else it is written
    kParamHasPath = 0x2,      // path instead of id
    kParamHasOwnFlags = 0x4,
    kParamHasOwnFlagsAndDescriptor = 0x8,
};
FLAGS(JQObjParamFlags)

// One property of a vector, or one parameter of a method. Compiled code makes them, too.
struct JQObjParamRec {
    JQObjParamFlags flags = kParamIsWritten;
    union {
        uint32_t id = 0;
        const uint32_t* path;  // the number of ids, then the ids: each but the last leads to an object
    };
    void* descriptor = nullptr;  // a ParamDescriptor (remotecall/ParamVector.h); null: none
    TDR type;
    uint32_t ownFlagsHigh = 0;
    uint32_t ownFlagsLow = 0;
    void* data = nullptr;      // null: the entry is skipped
    uint32_t reserved = 0;
};
static_assert(sizeof(JQObjParamRec) == 32);

// Gives what entries [from, to) should have read the default of its type.
void ResetVectToDefault(OrNull<JQObjParamRec*> vector, int32_t fromIndex, int32_t endIndex);

class PropMethOptions {
public:
    enum Option : uint32_t {
        kLocalCaller = 0x200,       // from inside the engine. What clients elsewhere say of that doesn't count
        kGoOnAfterErrors = 0x1000,  // a vector is worked off to its end, and its first error reported
    };
    PropMethOptions() = default;
    // word: of PropMethOptions::Option, added up. Others are reported, and kept.
    explicit PropMethOptions(uint32_t word);  // other bits are reported, and kept
    bool Has(Option option) const { return m_word & option; }
    uint32_t Word() const { return m_word; }

private:
    uint32_t m_word = 0;
};

class MethAsyncRef;
class PropAsyncRefBase;

// Properties that are asked for together, and what became of them.
using PropertyVector = std::span<JQObjParamRec>;
struct PropertyCall {
    PropertyVector entries;
    Caller caller = {};
    PropMethOptions options = {};
};
PropMethOptions OptionsToSend(const PropertyCall& call);  // as other engines and panels know them: they say whose call it is, too
struct VectorOutcome {
    bool mayWait = true;                // there is somebody to call back. Without him no other machine is asked
    MgErr error = kNoErr;               // of the first that failed
    uint32_t failingIndex = 0;          // which one, from 1
    uint8_t errorText[256] = {};        // a Pascal string
    PropAsyncRefBase* async = nullptr;  // with kInProgressErr: the answer comes through it
};

// A method that is called, and what became of that.
struct JQMethCallRec {
    uint32_t kind = 0;       // of the object: 0, 4: of a plug-in, 8: external
    int32_t method = 0;
    uint32_t flagsHigh = 0;  // these two of methods that only the object knows
    uint32_t flagsLow = 0;
    int32_t count = 0;
    JQObjParamRec* parameters = nullptr;
    Caller caller = {};
};
struct MethodOutcome {
    bool mayWait = true;            // as in VectorOutcome
    uint8_t errorText[256] = {};
    MethAsyncRef* async = nullptr;
};

// What compiled code posts begins so, as ExecPostedProcPB does.
struct PostedRefPB {
    uint32_t occurrence = 0;
    uint32_t resumption = 0;
    QElement* clump = nullptr;
    struct ExecPostedProcRec* record = nullptr;
    void* reply = nullptr;            // an AsyncRef while the answer is on its way
    uint32_t reserved = 0;
    MgErr error = kNoErr;
    LStrHandle errorText = nullptr;
};

// To read or write properties, or to call a method.
struct KQRefPB : PostedRefPB {
    int32_t classId = 0;
    uint32_t ref = 0;                 // ~0: the caller's unit itself, or the panel object named by controlId
    Gexon* caller = nullptr;
    int32_t controlId = 0;
};

struct KQRefAttrPB : KQRefPB {
    uint32_t count = 0;
    JQObjParamRec* properties = nullptr;
    MgErr entryError = kNoErr;        // of the property that failed
    uint32_t failingIndex = 0;        // which one, from 1
    uint32_t goesOnAfterErrors = 0;
};

struct KQRefMethPB : KQRefPB {
    int32_t method = 0;
    int32_t count = 0;
    JQObjParamRec* parameters = nullptr;
    uint32_t kind = 0;                // these three as in JQMethCallRec
    uint32_t flagsHigh = 0;
    uint32_t flagsLow = 0;
};
static_assert(sizeof(PostedRefPB) == 0x20 && sizeof(KQRefPB) == 0x30 && sizeof(KQRefAttrPB) == 0x44 && sizeof(KQRefMethPB) == 0x48);
