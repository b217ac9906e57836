// What other machines list: variables, the folders they lie in, and machines.
#pragma once
#include "variables/addresses/URL.h"
#include <cstddef>

namespace fq::variable {

// What the items of one place, or all below it, may take here: sound machines have far fewer, and a broken or hostile one may
// go on for ever.
inline constinit size_t gMostListed = 100'000'000;  // tests have less

class ListedItems {
public:
    // An item whose address has so many characters. kBrowseFailedErr: that is too much.
    void Add(size_t addressLength, size_t dataSize, JQStatus& status)
    {
        constexpr size_t kObject = 500, kCharacter = 4;  // which is kept in several forms
        m_size += kObject + addressLength * kCharacter + dataSize;
        if (m_size > gMostListed)
            status.raise(kBrowseFailedErr);
    }

private:
    size_t m_size = 0;
};

// The address of one item, which make(status of its own) makes. Null: no address can name it, so it is left out. Only that
// memory is short counts as a failure.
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
