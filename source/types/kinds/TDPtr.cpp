/*
 * Handles pointers in saved data without keeping their values: reading clears them, and writing
 * gives zeros to old versions and nothing to newer ones.
 */
#include "types/kinds/TDPtr.h"
#include "types/core/DataVersion.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/JQDataReader.h"
#include "types/core/JQDataWriter.h"
#include "types/core/TDVisitor.h"

// Until then flattened data had room for addresses.
static constexpr uint32_t kFirstVersionWithoutPtrs = 0x08602026;

void TDPtrImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPtr, TDWPtr>(this, visitor); }

int32_t TDPtrImp::DataSizeCore(ITargetPlatformAlignment* target) const { return target ? target->GetPtrSize() : 4; }

int32_t TDPtrImp::ReadData(JQDataReader* reader, void* datum, int32_t count, MgErr*) const
{
    const uint32_t start = reader->GetBuffer()->GetBytesRead();
    // Old data hold 4 bytes per pointer, which are skipped even if datum is null. For three
    // pointers the result is then 12, and for newer data 0.
    if (VersionShouldMutate(reader->GetVersion(), kFirstVersionWithoutPtrs))
        reader->Skip(count * 4);
    if (datum)
        ClearMem(datum, count * 4);
    return reader->GetBuffer()->GetBytesRead() - start;
}

int32_t TDPtrImp::WriteData(JQDataWriter* writer, const void*, int32_t count, MgErr* err) const
{
    if (!VersionShouldMutate(writer->GetVersion(), kFirstVersionWithoutPtrs))
        return 0;
    const uint32_t start = writer->GetBuffer()->GetBytesWritten();
    // Stops at the first error, so the result may be less than count * 4.
    for (int32_t left = count; left > 0 && !writer->GetError(); --left)
        writer->WriteU32(0);
    *err = writer->GetError();
    return writer->GetBuffer()->GetBytesWritten() - start;
}
