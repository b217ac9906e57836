// The refnums that an outside receiver has got inside values. The receiver may send back only these: any other number
// could refer to an object that another client has opened here.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <map>
#include <vector>

class GivenRefs {
public:
    // `receiver` is any number that identifies the receiver, such as the address of its machine.
    void Add(const TDR& type, uint32_t refnum, uint32_t receiver = 0);  // may throw std::bad_alloc
    // Returns false if the receiver got the refnum with an incompatible type.
    bool Has(const TDR& type, uint32_t refnum, uint32_t receiver = 0) const;

private:
    struct Given {
        uint32_t refnum;
        TDR type;
        std::vector<uint32_t> receivers;
    };
    std::multimap<uint32_t, Given> m_given;  // by the refnum's position in its jar
};
