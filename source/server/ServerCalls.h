// How clients ask for properties and methods of the application, of units, and of the objects in
// units.
#pragma once
#include "components/Forward.h"
#include "core/Flags.h"
#include "server/Caller.h"
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"
#include <span>

enum JQObjParamFlags : uint32_t {
    kParamIsWritten = 0,
    kParamIsRead = 0x1,       // the property is read; otherwise it is written
    kParamHasPath = 0x2,      // path is used instead of id
    kParamHasOwnFlags = 0x4,
    kParamHasOwnFlagsAndDescriptor = 0x8,
};
FLAGS(JQObjParamFlags)

// One property of a vector, or one parameter of a method. Compiled code creates these records, too.
struct JQObjParamRec {
    JQObjParamFlags flags = kParamIsWritten;
    union {
        uint32_t id = 0;
        const uint32_t* path;  // the number of ids, then the ids. Each id but the last leads to an object
    };
    void* descriptor = nullptr;  // a ParamDescriptor (remotecall/ParamVector.h), or null
    TDR type;
    uint32_t ownFlagsHigh = 0;
    uint32_t ownFlagsLow = 0;
    void* data = nullptr;      // null if the entry is to be skipped
    uint32_t reserved = 0;
};
static_assert(sizeof(JQObjParamRec) == 32);

// Sets the values that entries fromIndex to endIndex - 1 should have read to the defaults of their
// types.
void ResetVectToDefault(OrNull<JQObjParamRec*> vector, int32_t fromIndex, int32_t endIndex);

class PropMethOptions {
public:
    enum Option : uint32_t {
        kLocalCaller = 0x200,       // the request comes from inside the engine. Ignored if a client on another machine claims it
        kGoOnAfterErrors = 0x1000,  // after an error the rest of the vector is processed, and the first error returned
    };
    PropMethOptions() = default;
    // word is a sum of PropMethOptions::Option. Other bits are kept, and reported to the debug
    // stream.
    explicit PropMethOptions(uint32_t word);
    bool Has(Option option) const { return m_word & option; }
    uint32_t Word() const { return m_word; }

private:
    uint32_t m_word = 0;
};

class MethAsyncRef;
class PropAsyncRefBase;

// Properties that are requested together (PropertyCall), and the result (VectorOutcome).
using PropertyVector = std::span<JQObjParamRec>;
struct PropertyCall {
    PropertyVector entries;
    Caller caller = {};
    PropMethOptions options = {};
};
// Returns the options in the form for other engines and panels, which includes whether the caller
// is local.
PropMethOptions OptionsToSend(const PropertyCall& call);
struct VectorOutcome {
    bool mayWait = true;                // the caller can be called back. If false, no other machine is asked
    MgErr error = kNoErr;               // of the first property that failed
    uint32_t failingIndex = 0;          // index of the property that failed, from 1
    uint8_t errorText[256] = {};        // a Pascal string
    PropAsyncRefBase* async = nullptr;  // with kInProgressErr: the answer comes through it
};

// A method call (JQMethCallRec), and its result (MethodOutcome).
struct JQMethCallRec {
    uint32_t kind = 0;       // 4 for a plug-in's object, 8 for an object of an external class, else 0
    int32_t method = 0;
    uint32_t flagsHigh = 0;  // flagsHigh and flagsLow are for methods that only the object knows
    uint32_t flagsLow = 0;
    int32_t count = 0;
    JQObjParamRec* parameters = nullptr;
    Caller caller = {};
};
struct MethodOutcome {
    bool mayWait = true;            // see VectorOutcome
    uint8_t errorText[256] = {};
    MethAsyncRef* async = nullptr;
};

// The first members of all blocks that compiled code posts to the server. The layout begins like
// ExecPostedProcPB.
struct PostedRefPB {
    uint32_t occurrence = 0;
    uint32_t resumption = 0;
    QElement* clump = nullptr;
    struct ExecPostedProcRec* record = nullptr;
    void* reply = nullptr;            // an AsyncRef until the answer arrives
    uint32_t reserved = 0;
    MgErr error = kNoErr;
    LStrHandle errorText = nullptr;
};

// The block for reading and writing properties, and for calling methods.
struct KQRefPB : PostedRefPB {
    int32_t classId = 0;
    uint32_t ref = 0;                 // ~0 for the caller's unit itself, or for the panel object named by controlId
    Gexon* caller = nullptr;
    int32_t controlId = 0;
};

struct KQRefAttrPB : KQRefPB {
    uint32_t count = 0;
    JQObjParamRec* properties = nullptr;
    MgErr entryError = kNoErr;        // of the property that failed
    uint32_t failingIndex = 0;        // index of the property that failed, from 1
    uint32_t goesOnAfterErrors = 0;
};

struct KQRefMethPB : KQRefPB {
    int32_t method = 0;
    int32_t count = 0;
    JQObjParamRec* parameters = nullptr;
    uint32_t kind = 0;                // kind, flagsHigh and flagsLow: see JQMethCallRec
    uint32_t flagsHigh = 0;
    uint32_t flagsLow = 0;
};
static_assert(sizeof(PostedRefPB) == 0x20 && sizeof(KQRefPB) == 0x30 && sizeof(KQRefAttrPB) == 0x44 && sizeof(KQRefMethPB) == 0x48);
