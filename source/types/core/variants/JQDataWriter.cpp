/*
 * Flattens data and descriptors in the layout of a chosen version, as the counterpart of
 * JQDataReader. WriteData delegates to the type, which may call it again for nested values, and
 * WriteTD chooses between the callback for old versions, a cached copy and fresh flattening. The
 * options record supplies the version and the form of descriptors.
 */
#include "types/core/variants/JQDataWriter.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "platform/StackRoom.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/TDHooks.h"
#include <algorithm>

JQDataWriter::JQDataWriter(OrNull<OutputBuf*> buffer, uint32_t version, const Endianizer* endianizer)
    : BinDataWriter(buffer, endianizer), m_ownOptions(version), m_dataOptions(&*m_ownOptions)
{
}

JQDataWriter::JQDataWriter(JQDataOptions* dataOptions, OrNull<OutputBuf*> buffer, const Endianizer* endianizer)
    : BinDataWriter(buffer, endianizer), m_dataOptions(dataOptions)
{
}

JQDataWriter::~JQDataWriter()
{
    if (KeptError())
        DBG_REPORT(kDPrintf, "JQDataWriter finished with " << KeptError() << " error");
}

uint32_t JQDataWriter::WriteBool(uint8_t value)
{
    // True becomes 0x8000 because the reader of the old form looks at the top bit alone.
    return GetVersion() > kLastBooleanU16Version ? WriteU8(value) : WriteU16(value ? 0x8000 : 0);
}

static uint32_t WriteWhole(JQDataWriter* writer, UHandle flat) { return writer->WriteBytes(*flat, DSGetHandleSize(flat)); }

uint32_t JQDataWriter::WriteTD(const TDR& type)
{
    if (GetVersion() <= kLastOldTDVersion) {
        if (gWriteOldTDProc)
            return gWriteOldTDProc(this, type);
        DBG_REPORT(kDAbort, "No callback to write old TD");
        SetError(kNotSupportedErr);
    }
    if (GetError())
        return 0;
    // The last flattened type is reused, except in three cases: type indices are counted, each loss must be reported, or the type
    // isn't checked in and can still change.
    const bool isKept = !m_dataOptions->UsesTypeIndices() && !m_dataOptions->lossNotifier && (!type || type.GetTDImpPtr()->IsCheckedIn());
    // The version belongs to the key because the shared options may change between two calls, and
    // the same type may then be flattened differently.
    if (isKept && m_lastType && m_lastType->type == type && m_lastType->version == GetVersion())
        return WriteWhole(this, m_lastType->flat);
    AutoDSHandle<UHandle> flat;
    SetError(FlattenSingleTD(m_dataOptions, type, flat.Slot(), GetEndianizer()));
    const uint32_t size = flat ? WriteWhole(this, flat) : 0;
    if (flat && isKept)
        m_lastType = WrittenType{type, GetVersion(), std::move(flat)};
    return size;
}

uint32_t JQDataWriter::WriteData(const TDR& typeOrNone, OrNull<const void*> datum, int32_t count)
{
    if (m_nesting >= kMaxDataLevels)
        SetError(kArgErr);
    MgErr err = GetError();
    // CodeOf turns exceptions into codes, so the count is restored after a failure as well.
    m_nesting++;
    int32_t size = 0;
    const MgErr failure = CodeOf([&] { size = WithStackLeft([&] { return typeOrNone.WriteData(this, datum, count, &err); }); });
    m_nesting--;
    SetError(failure ? failure : err);
    return size;
}

void JQDataWriter::WriteZeros(uint32_t size)
{
    static constexpr uint8_t kZeros[256] = {};
    // Taking off the smaller of the two sizes ends exactly at 0: 600 bytes go out as 256, 256 and
    // 88. A failed write ends the loop early.
    for (; size > 0 && !GetError(); size -= std::min<uint32_t>(size, sizeof kZeros))
        WriteBytes(kZeros, std::min<uint32_t>(size, sizeof kZeros));
}
