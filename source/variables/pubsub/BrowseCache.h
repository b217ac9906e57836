// Caches what kind of item each address on the network transport is. Lists of folders are kept for
// two seconds. Any thread may ask; threads wait for each other only if they need the same folder.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "variables/JQStatus.h"
#include "variables/addresses/URL.h"
#include <atomic>

namespace fq::variable {

struct BrowsedItem;

// The address of an item, and what was last found there. Keep this object if you will ask again.
class BrowsePlace {
public:
    explicit BrowsePlace(const URL& address);  // address: of the network transport

    const std::unique_ptr<URL> folder;  // null for a machine's own address, about which nothing is known
    const hyx::String folderKey;
    const hyx::WString name;
    mutable std::atomic<std::shared_ptr<const BrowsedItem>> found;
};

// Returns whether the item exists. Outputs may be null. If the type is requested and the item has
// no type data, the result is true but the status has kNoValueYetErr.
bool getBrowseAttributes(const BrowsePlace& place, OrNull<uint32_t*> flags, OrNull<uint32_t*> access, OrNull<TDR*> type, JQStatus& status);

void InitBrowseCache();  // called by the publish-subscribe feature pack
void UninitBrowseCache();

}  // namespace fq::variable
