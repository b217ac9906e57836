// What the descriptors of measurement data need of the layer that knows their values. Start-up installs it through
// TDHooks.h before there are any such data.
#pragma once
#include "types/core/TDHooks.h"
#include "types/kinds/measurement/TDMeasureData.h"

// One flavor.
class IMDTBase {
public:
    virtual MgErr InflateDefMeasureData(void* datum, InflateKeepCode keep) = 0;

protected:
    ~IMDTBase() = default;
};

class IMDTManagerForTDCore {
public:
    virtual IMDTBase* ToMDT(MeasureDataFlavor flavor) = 0;  // null: no such flavor
    virtual MgErr CopyConvertMeasureData(const void* source, void* destination, MeasureDataFlavor sourceFlavor, MeasureDataFlavor destinationFlavor, ConvertFlags flags) = 0;
    // Between dynamic data and others. The flavor of any other type is its negated type code.
    virtual MgErr CopyConvertDynamicData(const void* source, void* destination, MeasureDataFlavor sourceFlavorOrCode, MeasureDataFlavor destinationFlavorOrCode, ConvertFlags flags) = 0;
    virtual TDR GetMeasureFlavoredTDR(MeasureDataFlavor flavor) = 0;

protected:
    ~IMDTManagerForTDCore() = default;
};
