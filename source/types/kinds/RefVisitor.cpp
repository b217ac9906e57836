/*
 * Walks data alongside its type and calls a visitor for each nonzero refnum it finds. VisitAllRefs
 * picks the case by type code; clusters, arrays and variants call it again for their parts, so
 * nested data are followed too. The first error stops all levels. VisitAllObjRefs is the same walk
 * with a filter in front of the visitor.
 */
#include "types/kinds/RefVisitor.h"
#include "core/DebugStream.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/refnums/TDRefnum.h"

// Visits the references in a cluster's fields. There may be very many fields without data; a
// checked-in cluster knows the others, and visits only those.
static MgErr VisitFields(const TDRCluster& type, void* data, const RefVisitor& visit, RefsInVariants also)
{
    const auto& cluster = static_cast<const TDClusterImp&>(*type.GetTDImpPtr());
    if (cluster.IsCheckedIn())
        return cluster.ForEachKind([&](const TDImp& kind, int32_t offset) {
            return VisitAllRefs(TDR(&kind), static_cast<uint8_t*>(data) + offset, visit, also);
        });
    MgErr err = kNoErr;
    for (uint32_t i = 0; i < type.GetNumElts() && !err; i++)
        err = VisitAllRefs(type.GetEltTD(i), type.GetEltDataPtr(i, data), visit, also);
    return err;
}

static MgErr VisitElements(const TDRArray& type, OrNull<UHandle> array, const RefVisitor& visit, RefsInVariants also)
{
    if (!array)
        return kNoErr;
    const TDR element = type.GetEltTD();
    const int32_t size = element.DataSize();
    int32_t overflow = 0;
    const int32_t count = NArrayElts(int32_t(type.GetNumDims()), reinterpret_cast<const int32_t*>(*array), &overflow);
    auto* datum = static_cast<uint8_t*>(type.GetFirstEltPtr(array));
    // If the number of elements overflows, the error is set before the loop, and no element is
    // visited.
    MgErr err = overflow ? kFailureErr : kNoErr;
    // Elements without data are skipped: a few bytes can declare a billion of them.
    for (int32_t i = 0; size && i < count && !err; i++, datum += size)
        err = VisitAllRefs(element, datum, visit, also);
    return err;
}

static MgErr VisitVariant(OrNull<const JqVariant*> variant, const RefVisitor& visit)
{
    if (!variant)
        return kNoErr;
    // This function is reached just when variants were asked for, so variants nested in this one
    // are searched as well.
    MgErr err = VisitAllRefs(variant->GetType(), variant->GetData(), visit, kAlsoInVariants);
    for (auto each = variant->GetAttributes().begin(); !err && each != variant->GetAttributes().end(); ++each)
        err = VisitVariant(each->second.get(), visit);
    return err;
}

MgErr VisitAllRefs(const TDR& typeOrNone, OrNull<void*> data, const RefVisitor& visit, RefsInVariants also)
{
    if (!data || !typeOrNone)
        return kNoErr;
    // data is the address of the datum, so for an array it holds the handle, for a variant the
    // pointer and for a refnum the number itself.
    switch (typeOrNone.GetTypeCode()) {
    case kTCCluster: return VisitFields(TDRCluster(typeOrNone), data, visit, also);
    case kTCArray: return VisitElements(TDRArray(typeOrNone), *static_cast<const UHandle*>(data), visit, also);
    case kTCJqVariant: return also ? VisitVariant(*static_cast<JqVariant* const*>(data), visit) : kNoErr;
    case kTCRefnum: return *static_cast<uint32_t*>(data) ? visit(typeOrNone, static_cast<uint32_t*>(data)) : kNoErr;
    case kTCArrayInterface: DBG_REPORT(kDWarnInternal, "VisitAllObjRefs : array interface not handled"); return kNoErr;
    default: return kNoErr;
    }
}

MgErr VisitAllObjRefs(const TDR& typeOrNone, OrNull<void*> data, const RefVisitor& visit, RefsInVariants also)
{
    // Other refnums give kNoErr, because an error would end the walk before later objects are
    // reached.
    const auto visitObject = [&](const TDR& refnum, uint32_t* ref) { return TDRRefnum(refnum).GetDAZuKind() == kRefJQObj ? visit(refnum, ref) : kNoErr; };
    return VisitAllRefs(typeOrNone, data, visitObject, also);
}
