// The attributes of variables that go through real-time FIFOs.
#pragma once
#include "variables/packs/AttributePacks.h"

namespace fq::variable {

struct RTFeaturePack final : AttributeFeaturePack {
    RTFeaturePack();
    // Buffers need room for more than one value or element, and hold no more than those on the network.
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
};

}  // namespace fq::variable
