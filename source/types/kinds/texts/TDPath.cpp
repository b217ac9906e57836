/*
 * Implements the path type on a datum that is one Path pointer, possibly null. Inflating stores a
 * new empty path, copying and reading replace the path, and deflating destroys or empties it.
 * Flattening treats a missing datum as a null path, both when measuring and when writing. The
 * declared size plays no part in these data functions; it matters only when types are compared.
 */
#include "types/kinds/texts/TDPath.h"
#include "core/DebugStream.h"
#include "files/paths/PathFlatten.h"
#include "files/paths/PathFunctions.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/containers/DataCopy.h"
#include <utility>

static Path PathOf(const void* datum) { return *static_cast<const Path*>(datum); }

const TDR& GetPathTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRPath(nullptr); });
}

void TDPathImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPath, TDWPath>(this, visitor); }
// CmpOwnKind takes no flags, so differing declared sizes are reported even if the caller passes
// kCmpAnySizes.
uint32_t TDPathImp::CmpTD(const TDImp* other, int32_t, uint32_t) const { return CmpOwnKind(other); }

// Data in memory

// Uses the quick check. Each path that programs copy is checked here, and a thorough check would search everything known about its folders.
int32_t TDPathImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    const Path path = PathOf(datum);
    return !path || path->IsSane(true) ? 0 : ReportUnsound(datum);
}

MgErr TDPathImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    // With keep, an existing path stays, but a null datum still gets an empty path. Without keep,
    // the pointer is overwritten below, so the datum must not own a path any more.
    if (!keep)
        ClearDatumIfRequested(datum, this, clear);
    else if (PathOf(datum))
        return kNoErr;
    const Path path = FEmptyPath(nullptr);
    if (!path)
        return kMemErr;
    *static_cast<Path*>(datum) = path;
    return kNoErr;
}

MgErr TDPathImp::ResetToDefaultData(void* datum) const
{
    // The result isn't stored, so this relies on the path being emptied in place. A null datum
    // stays null.
    if (const Path path = PathOf(datum))
        FEmptyPath(path);
    return kNoErr;
}

MgErr TDPathImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    if (!datum || datum >= datumEnd)
        return 0;
    if (dispose)
        FDestroyPath(static_cast<Path*>(datum));
    else
        ResetToDefaultData(datum);
    return 0;
}

MgErr TDPathImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const { return keepElements ? 0 : PathDataShrink(PathOf(datum)); }

MgErr TDPathImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    return CopyPath(PathOf(source), static_cast<Path*>(destination));
}

MgErr TDPathImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t) const
{
    // The inherited conversion would treat both data as LStr handles, which a Path isn't, so it's
    // replaced here.
    if (destinationTD->IsPath())
        return CopyData(source, destination, 0, nullptr);
    DBG_REPORT(kDWarn, "CopyDataConvert:  destination is not a path!");
    return kArgErr;
}

// Flattened data

int32_t TDPathImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return FlattenPathToOutputBuf(datum ? PathOf(datum) : nullptr, nullptr, writer ? writer->GetEndianizer() : nullptr);
}

void TDPathImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const { writer->WritePath(datum ? PathOf(datum) : nullptr); }

// Reads a path. The old path is destroyed only after the new one was read.
static MgErr ReadPath(JQDataReader* reader, OrNull<Path*> datum)
{
    Path path = nullptr;
    const MgErr err = UnflattenPathFromInputBuf(reader->GetBuffer(), datum ? &path : nullptr, reader->GetEndianizer());
    // After the swap `path` holds the old path, and that is what gets destroyed. On an error the
    // datum keeps its old path.
    if (!err && datum) {
        std::swap(*datum, path);
        FDestroyPath(&path);
    }
    return err;
}

void TDPathImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const { reader->SetError(ReadPath(reader, static_cast<Path*>(datum))); }
