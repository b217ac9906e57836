// Functions with which the engine itself and external code call units, by path or through a
// reference. Parameters are matched with the labels of the unit's terminals, and converted to the
// terminals' types. For parameters that aren't passed the unit uses its own values.
//
// Besides the errors of opening, reserving and converting, these functions return kArgErr if there
// is no such terminal, or an output has no data pointer, and kStoppedErr if the unit was stopped
// before it had finished; then there are no outputs.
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
    void* data;  // null if the input isn't given, or the output isn't wanted
};
KQCallParams MakeKQCallParams(int32_t inputCount, int32_t outputCount, OrNull<const CallKQArg*> args);

// Finds the terminal of a parameter. Returns kArgErr if no terminal has that name or index, and
// that direction.
[[nodiscard]] MgErr MatchKQCallParam(const KQCallParam& param, const TDRFunction& pane, int32_t* terminal);

struct CallOptions {
    bool messages = true;  // false: a pause of the caller doesn't stop the unit
};

// -- These calls run on the caller's thread, and return when the unit has finished. A reference
// that isn't reserved is reserved for the call.
[[nodiscard]] MgErr CallReservedKQRefv(uint32_t reservedRef, const KQCallParams& params, CallOptions options = {});
CPP_API [[nodiscard]] MgErr CallKQRef(uint32_t ref, const KQCallParams& params, CallOptions options = {});
// Calls the unit with the values that the caller has written to the reference's call record. The
// outputs are in that record afterwards. recordFlags are those of the record.
[[nodiscard]] MgErr CallFilledKQRef(uint32_t reservedRef, KQCallFlags recordFlags, OrNull<EContext*> runner, CallOptions options = {});
// Any thread may call it, while the main loop runs.
[[nodiscard]] MgErr CallInstrumentInApp(uint32_t appRef, ConstPath path, const KQCallParams& params, CallOptions options = {});

// -- Calls in the background, on the main thread. The callback reads the outputs from the record's
// pTab. Pass the outputs ref and reservation of CallInstrumentAsync to
// CleanupAfterCallInstrumentAsyncCore afterwards.
[[nodiscard]] MgErr CallInstrumentAsync(ConstPath path, OrNull<ProxyCallerAsyncRef::Callback> callback, void* argument, uint32_t* ref,
                                        KQRefReservation* reservation, const KQCallParams& params);
MgErr CleanupAfterCallInstrumentAsyncCore(uint32_t ref, KQRefReservation reservation);
// Sets the unit's panel values by name, and starts the unit on its own. params may only contain
// inputs, each with a name. Throws JQExcept.
CPP_API void CallKQAsynchronously(uint32_t ref, const KQCallParams& params, bool waits, bool releases, OrNull<MethAsyncRef**> async);

// Returns the call record of a reserved reference's proxy caller. The record is prepared for a new
// call, unless asIs is set. `remote` is for units of other engines. Returns kNotReservedErr if the
// reference isn't reserved, and kWrongStateErr while another call is in progress. Both outputs may
// be null.
[[nodiscard]] MgErr KQRefGetKQParamTable(uint32_t reservedRef, OrNull<KQParamTable**> table, OrNull<DSHeader**> header, bool asIs, bool remote = false);

extern "C" {
// For external code. After the fixed arguments come nIn inputs, then nOut outputs, each as three
// arguments: a name (Pascal string), a flat type, and a pointer to the data.
OUTSIDE_API MgErr CallInstrument(ConstPath path, int32_t unused, int32_t nIn, int32_t nOut, ...);
}
