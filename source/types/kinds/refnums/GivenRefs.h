// The refnums that somebody outside has got inside values, of units, queues, files and all else. He can give back these, and no others:
// another number would lead to what somebody else has open here.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <map>
#include <vector>

class GivenRefs {
public:
    // The receiver is any number, such as a machine's address.
    void Add(const TDR& type, uint32_t refnum, uint32_t receiver = 0);  // std::bad_alloc
    bool Has(const TDR& type, uint32_t refnum, uint32_t receiver = 0) const;  // not as something else than he got

private:
    struct Given {
        uint32_t refnum;
        TDR type;
        std::vector<uint32_t> receivers;
    };
    std::multimap<uint32_t, Given> m_given;  // by their places in the jar
};
