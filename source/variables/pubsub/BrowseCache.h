// What each item on the network transport is. Listings of folders are kept for two seconds. Any thread may ask; only those who
// want the same folder wait for each other.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "variables/JQStatus.h"
#include "variables/addresses/URL.h"
#include <atomic>

namespace fq::variable {

struct BrowsedItem;

// An item by its address, and what was last found there. Whoever asks again keeps it.
class BrowsePlace {
public:
    explicit BrowsePlace(const URL& address);  // of the network transport

    const std::unique_ptr<URL> folder;  // null: that of a machine, of which nothing can be told
    const hyx::String folderKey;
    const hyx::WString name;
    mutable std::atomic<std::shared_ptr<const BrowsedItem>> found;
};

// Whether there is such an item. Outputs may be null. An item without type data has the status kNoValueYetErr if asked for
// its type, and is there all the same.
bool getBrowseAttributes(const BrowsePlace& place, OrNull<uint32_t*> flags, OrNull<uint32_t*> access, OrNull<TDR*> type, JQStatus& status);

void InitBrowseCache();  // by the publish-subscribe feature pack
void UninitBrowseCache();

}  // namespace fq::variable
