// Gives an object a number that is valid in this process until the object is deleted.
#pragma once
#include "core/lists/CookieJar.h"

class BinDataWriter;

class LocalRef {
public:
    LocalRef();  // the number is 0 if memory runs out
    virtual ~LocalRef();
    LocalRef(const LocalRef&) = delete;
    LocalRef& operator=(const LocalRef&) = delete;

    uint32_t GetSelfRef() const { return m_ref; }
    void Serialize(BinDataWriter& writer) const;

    static CookieJar<LocalRef*> m_ServerObjs;

private:
    uint32_t m_ref;
};
