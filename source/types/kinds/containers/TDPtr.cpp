/*
 * Sizes, reads and writes pointer data whose flattened form depends on the version: either one
 * 4-byte word or nothing at all. FlatDataSize, ReadDatum and WriteDatum share one version test, so
 * the size agrees with the bytes read and written.
 */
#include "types/kinds/containers/TDPtr.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/TDVisitor.h"

// Returns true for versions whose flattened data contain addresses.
static bool HoldsPtrs(uint32_t version) { return VersionShouldMutate(version, 0x08602026); }

void TDPtrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPtr, TDWPtr>(this, visitor); }

int32_t TDPtrImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }

int32_t TDPtrImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return writer && HoldsPtrs(writer->GetVersion()) ? 4 : 0;
}

void TDPtrImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    // Without a stored address no bytes are consumed, and the datum becomes null instead of
    // keeping its old content.
    if (HoldsPtrs(reader->GetVersion()))
        TDPlainWord::ReadDatum(reader, datum);
    else if (datum)
        ClearMem(datum, 4);
}

void TDPtrImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    if (HoldsPtrs(writer->GetVersion()))
        TDPlainWord::WriteDatum(writer, datum);
}
