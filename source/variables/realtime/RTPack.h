// The attributes of variables whose values pass through real-time FIFOs.
#pragma once
#include "variables/packs/AttributePacks.h"

namespace fq::variable {

struct RTFeaturePack final : AttributeFeaturePack {
    RTFeaturePack();
    // Checks that buffers have room for more than one value or element, and for no more than the
    // variable's buffer on the network.
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
};

}  // namespace fq::variable
