#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/DataContent.h"

void EmptyDatum(const TDR& type, void* datum)
{
    if (!type || !datum)
        return;
    ReleaseDatum(type, datum);
    if (HoldsClasses(*type.GetTDImpPtr()))
        (void)type.InflateDefData(datum, kForNewDatum, kClearsFirst);  // without memory it stays empty
}
