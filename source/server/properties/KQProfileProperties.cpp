#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "server/properties/KQPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/ArrayData.h"
#include "units/CodeProfile.h"

// A unit that isn't profiled has an empty list of results.
void PutProfileResults(const Gexon& unit, UHandle* results)
{
    DataSpace* const dataSpace = unit.m_profile ? unit.m_execution.dataBlock : nullptr;
    OrThrow(dataSpace ? GetGencodeProfileResults(dataSpace, results)
                      : Set1DArraySizeFromTDR(TDRArrayBase(GetGeneratedCodeProfileKQServerResultTD()).GetEltTD(), results, 0));
}

void ResetProfileResults(OrNull<DSHeader*> header)
{
    if (header)
        (void)ResetGencodeProfileResults(header->owner);  // can't fail: it only needs a data space
}
