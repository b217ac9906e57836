/*
 * Turns the value on a wire into bytes and switches the keeping of such values on or off.
 * WriteProbeOf looks up the datum and its type, then passes them to WriteProbeValue, which hands
 * arrays to WriteSizes and flattens other types. The caller's makeRoom provides the memory once
 * the size is known.
 */
#include "panels/units/ProbeValue.h"
#include "components/IProbeRuntime.h"
#include "core/ByteOrder.h"
#include "core/threads/ThMutex.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatSizes.h"
#include "debugger/KQDebugger.h"
#include "exec/dataspace/DataSpace.h"
#include "types/core/variants/DataVersion.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDSubArray.h"
#include "units/Gexon.h"

static int32_t DimensionSize(const void* datum, bool isView, int32_t dimension)
{
    return isView ? static_cast<const SubArray*>(datum)->dimensions[dimension].size
                  : GetDimensionSize(**static_cast<const UHandle*>(datum), uint32_t(dimension));
}

static bool WriteSizes(const void* datum, const TDRArrayBase& type, const MakeRoom& makeRoom)
{
    const bool isView = type.IsSubArrayOnly();
    // Tested before makeRoom is called, so that a result of false leaves no room taken.
    if (!isView && !*static_cast<const UHandle*>(datum))
        return false;
    const int32_t count = int32_t(type.GetNumDims());
    // The count comes first, then the sizes, all big-endian: a 3 by 4 array takes 12 bytes,
    // holding 2, 3 and 4.
    uint8_t* at = makeRoom(sizeof(uint32_t) * uint32_t(count + 1));
    WriteBE32(at, uint32_t(count));
    for (int32_t i = 0; i < count; i++)
        WriteBE32(at += sizeof(uint32_t), uint32_t(DimensionSize(datum, isView, i)));
    return true;
}

bool WriteProbeValue(OrNull<const void*> datum, const TDR& typeOrNone, const MakeRoom& makeRoom)
{
    if (!datum || !typeOrNone || typeOrNone.IsSubStringOnly())
        return false;
    if (typeOrNone.IsArray())
        return WriteSizes(datum, TDRArrayBase(typeOrNone), makeRoom);
    // Has to use the same version as the flattening below, because the buffer gets exactly this
    // size.
    const uint32_t size = FlatSizeTDR(typeOrNone, datum, gJQAPIVersion);
    (void)FlattenDataToBuffer(makeRoom(size), typeOrNone, datum, gJQAPIVersion);
    return true;
}

bool WriteProbeOf(DataSpace* dataSpace, int32_t signalOrNone, const MakeRoom& makeRoom)
{
    const ThMutexHolder lock(dataSpace->Header()->entry.rights);  // the unit may be running
    TDR type;
    // A number below 1 means no wire; the null datum then makes WriteProbeValue return false.
    const void* const datum = signalOrNone < 1 ? nullptr : Component<IProbeRuntime>::Get().GetProbeData(signalOrNone, dataSpace, &type);
    return WriteProbeValue(datum, type, makeRoom);
}

MgErr SetAfterProbesOf(Gexon* unit, KQInstrState state)
{
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    KeepOwnStateOf(unit);
    unit->m_instrState = state;
    const MgErr err = state & kKQAfterProbesOn ? MgErr(probes.EnableAfterProbes(unit)) : kNoErr;
    // If enabling fails, the flag set above is taken back and the fields are disposed of, but the
    // rest of the new state stays.
    if (err || !(state & kKQAfterProbesOn)) {
        unit->m_instrState &= ~kKQAfterProbesOn;
        probes.DisposeAfterProbeFields(unit->m_execution.dataBlock);
    }
    return err;
}
