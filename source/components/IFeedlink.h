// Publishing of panel values to the network as shared variables.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class IFeedlink {
public:
    // displayFlags: those of a panel element, as FPDCOInfoTableEntry::displayFlags.
    virtual bool HasFeedlinkPublishInterest(uint8_t displayFlags) { return false; }
    virtual bool HasWSQWriteInterest(uint8_t displayFlags) { return false; }
    virtual void FeedlinkPublishFPDCOOpValueChange(Gexon* unit, int32_t element) {}
};
