// The last values of a running unit's wires, for probes that are opened when the value has passed already. Each function takes the
// data space's lock.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

class DataSpace;
class Gexon;

MgErr EnableAfterProbesForDS(Gexon* unit);  // from now on. kArgErr: not all its wires have types; kMemErr
OUTSIDE_API void DisableAfterProbes(Gexon* unit);
void DisposeAfterProbeFields(DataSpace* dataSpace);  // null is reported
// Keeps what these wires have now, whether or not the others are kept.
void KeepSignalValues(DataSpace* dataSpace, int32_t firstSignalOrNone, int32_t count);

// For those who hold the lock.
void StoreAfterProbeValues(DataSpace* dataSpace, int32_t firstSignal, int32_t count);  // where values are kept
TDR GetKeptType(OrNull<DataSpace*> dataSpace, int32_t signal);  // a wire's own type; of a view, that of the data that it shows. Null: no such wire
// What is on a wire, or the last value of it that was kept. Null: there is none.
const void* GetProbedValue(OrNull<DataSpace*> dataSpace, int32_t signal, bool kept, TDR* type);
// Of a value of a class, that of the class that it really has.
TDR GetProbeDataType(const TDR& typeOrNone, OrNull<const void*> value);
// Into a datum of any type that the value can be converted to.
[[nodiscard]] MgErr CopyProbeValue(const TDR& type, const void* value, const TDR& shownType, void* shown);
// What a probe shows of it, whose type says how: a queue also as its name, a value of a class also as a cluster. The probed unit's
// application knows them.
[[nodiscard]] MgErr ConvertForProbe(const TDR& type, const void* value, OrNull<const Gexon*> probed, const TDR& shownType,
                                    void* shown);
