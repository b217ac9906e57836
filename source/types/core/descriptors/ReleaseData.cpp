#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/DataContent.h"
#include <cstring>

void EmptyDatum(const TDR& typeOrNone, OrNull<void*> datum)
{
    if (!typeOrNone || !datum)
        return;
    ReleaseDatum(typeOrNone, datum);
    const TDImp& td = *typeOrNone.GetTDImpPtr();
    if (HoldsClasses(td) || HoldsBoundedData(td))  // programs use objects and write into fixed-size arrays without checking for null
        (void)typeOrNone.InflateDefData(datum, kForNewDatum, kClearsFirst);  // without memory the datum remains empty
}

const uint8_t* FirstInUse(const uint8_t* datum, const uint8_t* end, uint32_t size)
{
    const uint8_t* at = datum;
    for (uint64_t word; end - at >= ptrdiff_t(sizeof word); at += sizeof word)
        if (memcpy(&word, at, sizeof word), word)
            break;
    while (at < end && !*at)
        at++;
    const uint32_t clear = uint32_t(at - datum);
    return clear < size ? datum : datum + clear / size * size;
}

int32_t ReleaseData(const TDImp& type, OrNull<void*> first, uint32_t count)
{
    const uint32_t size = type.DataSizeCore(nullptr);
    int32_t released = 0;
    if (!first || !size || !type.DataShape(kShapeHoldsHandles))
        return released;  // there may be a billion elements, so data without handles aren't searched
    auto* const data = static_cast<uint8_t*>(first);
    const uint8_t* const end = data + count * size;
    for (const uint8_t* datum = data; (datum = FirstInUse(datum, end, size)) < end; datum += size)
        released += type.DeflateData(data + (datum - data), data + (datum - data) + size, true);
    return released;
}
