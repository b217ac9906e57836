// Calls of units by the engine itself and by external code: by path, or through a reference. Parameters are found by the labels
// of the unit's terminals, and converted to their types; what is not passed has the unit's own value.
//
// These codes come beside those of opening, reserving and converting. kArgErr: no such terminal, or an output without a place.
// kStoppedErr: the unit was stopped before it had finished; there are no outputs.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "server/KQCallParams.h"
#include "server/proxy/ProxyCallerAsyncRef.h"
#include "server/refs/KQRef.h"


class TDRFunction;

struct CallKQArg {
    ConstPStr name;
    TDR type;
    void* data;  // null: not given, or not wanted
};
KQCallParams MakeKQCallParams(int32_t inputCount, int32_t outputCount, OrNull<const CallKQArg*> args);

// The terminal of a parameter. kArgErr: there is none of that name, or index, and direction.
[[nodiscard]] MgErr MatchKQCallParam(const KQCallParam& param, const TDRFunction& pane, int32_t* terminal);

struct CallOptions {
    bool messages = true;  // false: the caller's own pause does not stop the unit
};

// -- On the caller's thread, until the unit has finished. A reserved reference stays so; others are reserved for the call.
[[nodiscard]] MgErr CallReservedKQRefv(uint32_t reservedRef, const KQCallParams& params, CallOptions options = {});
OUTSIDE_API [[nodiscard]] MgErr CallKQRef(uint32_t ref, const KQCallParams& params, CallOptions options = {});
// The caller has filled the reference's call record himself, and finds the outputs there. The flags are those of the record.
[[nodiscard]] MgErr CallFilledKQRef(uint32_t reservedRef, KQCallFlags recordFlags, OrNull<EContext*> runner, CallOptions options = {});
// From any thread, while the main loop runs.
[[nodiscard]] MgErr CallInstrumentInApp(uint32_t appRef, ConstPath path, const KQCallParams& params, CallOptions options = {});

// -- In the background, on the main thread. The callback reads the outputs from the record's pTab; CleanupAfterCallInstrumentAsyncCore
// takes what CallInstrumentAsync gave.
[[nodiscard]] MgErr CallInstrumentAsync(ConstPath path, OrNull<ProxyCallerAsyncRef::Callback> callback, void* argument, uint32_t* ref,
                                        KQRefReservation* reservation, const KQCallParams& params);
MgErr CleanupAfterCallInstrumentAsyncCore(uint32_t ref, KQRefReservation reservation);
// Sets the unit's panel values by their names, and has it run by itself. Throws JQExcept.
OUTSIDE_API void CallKQAsynchronously(uint32_t ref, const KQCallParams& params, bool waits, bool releases, OrNull<MethAsyncRef**> async);  // params: inputs only, and by name

// The call record of a reserved reference's proxy caller, ready for a new call unless another one is in progress. asIs: as it
// stands. Remote: of another engine's unit. Both outputs may be null. kNotReservedErr: it isn't reserved; kWrongStateErr.
[[nodiscard]] MgErr KQRefGetKQParamTable(uint32_t reservedRef, OrNull<KQParamTable**> table, OrNull<DSHeader**> header, bool asIs, bool remote = false);

extern "C" {
// For external code: after nIn inputs come nOut outputs, each a name (Pascal string), a flat type and a pointer to the data.
OUTSIDE_API MgErr CallInstrument(ConstPath path, int32_t unused, int32_t nIn, int32_t nOut, ...);  // for each a Pascal string, a flat type, the data
}
