// What each item on the network transport is. Listings of folders are kept for two seconds. Any thread may ask; only those who
// want the same folder wait for each other.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "variables/JQStatus.h"
#include "variables/addresses/URL.h"

namespace fq::variable {

// Where an item lies. It takes longer to make one than to ask, so whoever asks again keeps it.
struct BrowsePlace {
    explicit BrowsePlace(const URL& address);  // of the network transport

    std::unique_ptr<URL> folder;  // null: that of a machine, of which nothing can be told
    hyx::String folderKey;
    hyx::WString name;
};

// Whether there is such an item. Outputs may be null. An item without type data has the status kNoValueYetErr if asked for
// its type, and is there all the same.
bool getBrowseAttributes(const BrowsePlace& place, uint32_t* flags, uint32_t* access, TDR* type, JQStatus& status);

void InitBrowseCache();  // by the publish-subscribe feature pack
void UninitBrowseCache();

}  // namespace fq::variable
