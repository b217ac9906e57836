// Local units that stand for units of other machines. Such a unit has no code: when it is called,
// it sends the call to the other machine and waits for the answer.
#pragma once
#include "components/Component.h"
#include "exec/dataspace/DSHeader.h"
#include "linker/graph/LinkIdentity.h"
#include "types/core/descriptors/TDR.h"

// The client for remote calls. An engine without one can't make such calls.
class IRemoteKQCalls {
public:
    // Called on the thread that runs the caller. After kNoErr PxCalleeReplied is called once, from
    // any thread, perhaps before this function returns.
    virtual MgErr StartRemoteKQCall(uint32_t kqRef, DSHeader* callee) { return kNotSupportedErr; }
    // Tells the other machine that the caller was stopped. The answer still arrives.
    virtual void SendResetDown(DSHeader* callee) {}
};

// The result that the caller's code reads after the call. KQParamTable::keepsHeldUnits has its address.
struct PxCallResult {
    uint32_t kqRef;
    uint32_t reserved;
    MgErr err;
    uint8_t errorText[256];
};

// Returns the parameters of the call in progress, to read the inputs and fill the outputs. Returns
// null if there is no call.
KQParamTable* PxCalleeParams(DSHeader* callee);
// Writes a line to the server's verbose log, which also contains the calls that other machines make
// here. header is the callee's data space, or the one that has the call's parameters.
void LogPxCall(const char* stage, uint32_t kqRef, DSHeader* header);
void PxCalleeReplied(DSHeader* callee, MgErr err, const std::string& errorTextOrNone);

// -- On the main thread

// Finds or creates the unit with that name, and with a connector pane of that type unless it is
// null. Returns kArgErr if a unit of another kind has the name, or if the type isn't a connector
// pane, and kWrongPaneErr if the unit has another type and is about to be called.
[[nodiscard]] MgErr PxCalleeFindOrCreate(const LinkIdentity& identity, const TDR& paneOrNone, Gexon** unit);
// Makes a data space for one reference to a reentrant unit, so that several references can call at
// the same time. Returns kArgErr for other units.
[[nodiscard]] MgErr PxCalleeCreateDS(Gexon* reentrantCallee, DataSpace** dataSpace);
void DisposePxCalleeDS(Gexon* reentrantCallee, DataSpace* dataSpace);

// These two are for IRemotePanel.
[[nodiscard]] MgErr PxCalleeCompile(Gexon* unit);
void PxCalleeInitCodePtrsProc(DSHeader* header);
