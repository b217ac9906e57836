// Refnums are numbers of the engine that gave them; another one's may lead to something else. Whoever reads data that come from others, or
// writes data for them, says what each refnum means on the other side. Without this they stay: programs read what they have written.
#pragma once
#include "types/core/descriptors/TDR.h"

class IRefnumExchange {
public:
    // Never asked for 0, which is none everywhere.
    virtual uint32_t Received(const TDR& refnumType, uint32_t refnum) = 0;  // what it is here
    virtual uint32_t Sent(const TDR& refnumType, uint32_t refnum) = 0;      // what it is there. std::bad_alloc

protected:
    ~IRefnumExchange() = default;
};
