#include "host/messages/ProbeValue.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatSizes.h"
#include "exec/dataspace/DataSpace.h"
#include "headless/interfaces/IProbeRuntime.h"
#include "host/messages/PacketBuilder.h"
#include "types/core/variants/DataVersion.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDSubArray.h"

static int32_t DimensionSize(const void* datum, bool isView, int32_t dimension)
{
    return isView ? static_cast<const SubArray*>(datum)->dimensions[dimension].size
                  : GetDimensionSize(**static_cast<const UHandle*>(datum), uint32_t(dimension));
}

static bool WriteSizes(PacketBuilder& packet, const void* datum, const TDRArrayBase& type)
{
    const bool isView = type.IsSubArrayOnly();
    if (!isView && !*static_cast<const UHandle*>(datum))
        return false;
    const int32_t count = int32_t(type.GetNumDims());
    uint8_t* at = packet.MakeTail(sizeof(uint32_t) * uint32_t(count + 1));
    WriteBE32(at, uint32_t(count));
    for (int32_t i = 0; i < count; i++)
        WriteBE32(at += sizeof(uint32_t), uint32_t(DimensionSize(datum, isView, i)));
    return true;
}

static void WriteFlat(PacketBuilder& packet, const void* datum, const TDR& type)
{
    const uint32_t size = FlatSizeTDR(type, datum, gJQAPIVersion);
    (void)FlattenDataToBuffer(packet.MakeTail(size), type, datum, gJQAPIVersion);
}

bool WriteProbeValue(PacketBuilder& packet, const void* datum, const TDR& type, int32_t probe)
{
    if (!datum || !type || probe < 1 || type.IsSubStringOnly())
        return false;
    if (!type.IsArray())
        WriteFlat(packet, datum, type);
    else if (!WriteSizes(packet, datum, TDRArrayBase(type)))
        return false;
    RTCommandHeader& header = packet.Header();
    header.args[0] = uint32_t(probe);
    header.args[1] = header.tailLength;
    return true;
}

static bool WriteProbe(PacketBuilder& packet, int32_t probe)
{
    DataSpace* const dataSpace = packet.DataSpaceIfAny();
    if (!dataSpace) {
        DBG_REPORT(kDWarn, "RTEmbConnection::BuildPacket: kOpAutoProbeVal: dsp == NULL");
        return false;
    }
    const ThMutexHolder lock(dataSpace->Header()->entry.rights);  // the unit may run on
    TDR type;
    const void* const datum = Component<IProbeRuntime>::Get().GetProbeData(probe, dataSpace, &type);
    return WriteProbeValue(packet, datum, type, probe);
}

void BuildAutoProbeValue(PacketBuilder& packet)
{
    if (!WriteProbe(packet, int32_t(packet.Message().args[0])))
        packet.Drop();
}

// The host waits for this one: it is answered in any case.
void BuildAskedProbeValue(PacketBuilder& packet)
{
    packet.Header().error = CodeOf([&]() -> MgErr { return WriteProbe(packet, int32_t(packet.Message().dataWord)) ? kNoErr : kArgErr; });
    if (packet.Header().error)
        packet.SetTailLength(0);
}
