// Publishing of panel values to the network as shared variables.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

using ElementDisplayFlags = uint8_t;  // of a panel element, as FPDCOInfoTableEntry::displayFlags

class IFeedlink {
public:
    // By the display flags of a panel element.
    virtual bool HasFeedlinkPublishInterest(ElementDisplayFlags displayFlags) { return false; }
    virtual bool HasWSQWriteInterest(ElementDisplayFlags displayFlags) { return false; }
    virtual void FeedlinkPublishFPDCOOpValueChange(Gexon* unit, int32_t element) {}
};
