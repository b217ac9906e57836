// Limits for lists that come from other machines: of variables, of the folders that contain them,
// and of machines.
#pragma once
#include "variables/addresses/URL.h"
#include <cstddef>

namespace fq::variable {

// The most memory in bytes that one list may take here, for the items of one place or for all items
// below it. Real machines need far less, but a broken or hostile one might send items without end.
inline constinit size_t gMostListed = 100'000'000;  // tests set less

class ListedItems {
public:
    // Adds the size of an item to the sum. Raises kBrowseFailedErr if the list has become too
    // large.
    void Add(size_t addressLength, size_t dataSize, JQStatus& status)
    {
        constexpr size_t kObject = 500, kCharacter = 4;  // an address is kept in several forms
        m_size += kObject + addressLength * kCharacter + dataSize;
        if (m_size > gMostListed)
            status.raise(kBrowseFailedErr);
    }

private:
    size_t m_size = 0;
};

// Returns the address that makeWithStatus makes for one item. If it fails, the item can't be
// addressed and is left out: the result is null, but the caller's status only fails if there is no
// memory.
template <class Make> std::unique_ptr<URL> ListedAddress(JQStatus& status, Make makeWithStatus)
{
    std::unique_ptr<URL> address;
    JQStatus ofAddress;
    ofAddress.guard([&] { address = makeWithStatus(ofAddress); });
    if (ofAddress.code() == kMemErr)
        status.raise(kMemErr);
    return address;
}

}  // namespace fq::variable
