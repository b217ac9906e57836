// What the descriptors of measurement data need from the layer that implements their values. Start-up installs it
// through TDHooks.h before there are any such data.
#pragma once
#include "types/core/TDHooks.h"
#include "types/kinds/measurement/TDMeasureData.h"

// The functions for one flavor.
class IMDTBase {
public:
    virtual MgErr InflateDefMeasureData(void* datum, InflateKeep keep) = 0;

protected:
    ~IMDTBase() = default;
};

class IMDTManagerForTDCore {
public:
    virtual IMDTBase* ToMDT(MeasureDataFlavor flavor) = 0;  // null if there is no such flavor
    virtual MgErr CopyConvertMeasureData(const void* source, void* destination, MeasureDataFlavor sourceFlavor, MeasureDataFlavor destinationFlavor, ConvertFlags flags) = 0;
    // Converts between dynamic data and other types. For types that are not measurement data, pass the negated type
    // code as flavor.
    virtual MgErr CopyConvertDynamicData(const void* source, void* destination, MeasureDataFlavor sourceFlavorOrCode, MeasureDataFlavor destinationFlavorOrCode, ConvertFlags flags) = 0;
    virtual TDR GetMeasureFlavoredTDR(MeasureDataFlavor flavor) = 0;

protected:
    ~IMDTManagerForTDCore() = default;
};
