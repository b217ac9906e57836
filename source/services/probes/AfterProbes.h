// Records the last values on a running unit's wires, for probes that are opened after the values have passed. The functions
// take the data space's lock, unless their comment says otherwise.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

class DataSpace;
class Gexon;

MgErr EnableAfterProbesForDS(Gexon* unit);  // Starts recording. Returns kArgErr if some wires have no type, or kMemErr.
CPP_API void DisableAfterProbes(Gexon* unit);
void DisposeAfterProbeFields(DataSpace* dataSpace);  // reports a null dataSpace
// Records the present values of these wires, even if recording is off for the others.
void KeepSignalValues(DataSpace* dataSpace, int32_t firstSignalOrNone, int32_t count);

// Call the functions from here on with the data space's lock held.
void StoreAfterProbeValues(DataSpace* dataSpace, int32_t firstSignal, int32_t count);  // does nothing unless recording is on
// Returns the wire's own type; if the wire only refers to data, the type of those data. Null if the wire doesn't exist.
TDR GetKeptType(OrNull<DataSpace*> dataSpace, int32_t signal);
// Returns the present value on a wire, or the last recorded one if `kept` is set. Null if there is none.
const void* GetProbedValue(OrNull<DataSpace*> dataSpace, int32_t signal, bool kept, TDR* type);
// Returns the type of a value. For an object, this is the type of its actual class.
TDR GetProbeDataType(const TDR& typeOrNone, OrNull<const void*> value);
// Copies the value into a datum of any type that it can be converted to.
[[nodiscard]] MgErr CopyProbeValue(const TDR& type, const void* value, const TDR& shownType, void* shown);
// Converts the value for display in a probe. The probe's type decides how: it can show a queue as its name, or an object as
// a cluster. The names belong to the application of the probed unit.
[[nodiscard]] MgErr ConvertForProbe(const TDR& type, const void* value, OrNull<const Gexon*> probed, const TDR& shownType,
                                    void* shown);
