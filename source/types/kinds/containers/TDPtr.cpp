#include "types/kinds/containers/TDPtr.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/TDVisitor.h"

// Older flattened data have room for addresses.
static bool HoldsPtrs(uint32_t version) { return VersionShouldMutate(version, 0x08602026); }

void TDPtrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPtr, TDWPtr>(this, visitor); }

int32_t TDPtrImp::DataSizeCore(ITargetPlatformAlignment* target) const { return target ? target->GetPtrSize() : 4; }

int32_t TDPtrImp::FlatDataSize(JQDataWriter* writer, const void*) const { return writer && HoldsPtrs(writer->GetVersion()) ? 4 : 0; }

int32_t TDPtrImp::ReadData(JQDataReader* reader, void* datum, int32_t count, MgErr*) const
{
    const uint32_t start = reader->GetBuffer()->GetBytesRead();
    if (HoldsPtrs(reader->GetVersion()))
        reader->Skip(count * 4);
    if (datum)
        ClearMem(datum, count * 4);
    return reader->GetBuffer()->GetBytesRead() - start;
}

int32_t TDPtrImp::WriteData(JQDataWriter* writer, const void*, int32_t count, MgErr* err) const
{
    if (!HoldsPtrs(writer->GetVersion()))
        return 0;
    const uint32_t start = writer->GetBuffer()->GetBytesWritten();
    for (int32_t left = count; left > 0 && !writer->GetError(); --left)
        writer->WriteU32(0);
    *err = writer->GetError();
    return writer->GetBuffer()->GetBytesWritten() - start;
}
