// An object with a number of its own in this process, by which messages to other engines name it.
#pragma once
#include "core/Types.h"

class LocalRef {
public:
    LocalRef();  // the number is 0 when there is no memory for it
    virtual ~LocalRef();
    LocalRef(const LocalRef&) = delete;
    LocalRef& operator=(const LocalRef&) = delete;

    uint32_t Ref() const { return m_ref; }
    // Writes the number, unless buffer is null, and how many bytes that takes.
    virtual void Serialize(uint8_t* buffer, uint32_t* size) const;

private:
    uint32_t m_ref;
};
