// Who calls a unit of another machine calls a local one that stands for it: a unit without code, whose run sends the call there
// and waits for the answer.
#pragma once
#include "components/Component.h"
#include "exec/dataspace/DSHeader.h"
#include "linker/graph/LinkIdentity.h"
#include "types/core/descriptors/TDR.h"

// The client of remote calls. An engine without it can't make any.
class IRemoteKQCalls {
public:
    // On the thread that runs the caller. kNoErr: PxCalleeReplied comes once, from any thread, perhaps before this returns.
    virtual MgErr StartRemoteKQCall(uint32_t kqRef, DSHeader* callee) { return kNotSupportedErr; }
    // The caller was stopped meanwhile. The answer comes all the same.
    virtual void SendResetDown(DSHeader* callee) {}
};

// What the caller's code reads after the call; its table of parameters names the place.
struct PxCallResult {
    uint32_t kqRef;
    uint32_t reserved;
    MgErr err;
    uint8_t errorText[256];
};

// The parameters of the call that is under way, to read the inputs and fill the outputs. Null: none is.
KQParamTable* PxCalleeParams(DSHeader* callee);
// For the server's verbose log, which has the calls that others make here, too. The data space has the call's parameters, or is the callee's.
void LogPxCall(const char* stage, uint32_t kqRef, DSHeader* header);
void PxCalleeReplied(DSHeader* callee, MgErr err, const std::string& errorTextOrNone);

// -- On the main thread

// The unit for that name, with a connector pane of that type unless it is null. kArgErr: another kind of unit has the name, or the
// type is none. kWrongPaneErr: the unit has another type, and somebody is about to call it.
[[nodiscard]] MgErr PxCalleeFindOrCreate(const LinkIdentity& identity, const TDR& paneOrNone, Gexon** unit);
// For one reference to a unit that several may call at the same time; kArgErr: to any other.
[[nodiscard]] MgErr PxCalleeCreateDS(Gexon* reentrantCallee, DataSpace** dataSpace);
void DisposePxCalleeDS(Gexon* reentrantCallee, DataSpace* dataSpace);

// For IRemotePanel.
[[nodiscard]] MgErr PxCalleeCompile(Gexon* unit);
void PxCalleeInitCodePtrsProc(DSHeader* header);
