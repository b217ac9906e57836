// Refnums are numbers of the engine that created them; in another engine the same number may refer to another object.
// Code that reads or writes data of another engine uses this interface to translate refnums. Without it they are kept
// unchanged, so that programs can read what they have written.
#pragma once
#include "types/core/descriptors/TDR.h"

class IRefnumExchange {
public:
    // Never called for 0, which means "no object" in every engine.
    virtual uint32_t Received(const TDR& refnumType, uint32_t refnum) = 0;  // returns this engine's refnum for the other side's
    // Returns the other side's refnum for this engine's. May throw std::bad_alloc.
    virtual uint32_t Sent(const TDR& refnumType, uint32_t refnum) = 0;

protected:
    ~IRefnumExchange() = default;
};
