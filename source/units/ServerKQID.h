// The number under which clients know a unit.
#pragma once
#include "core/Types.h"

class ServerKQID {
public:
    explicit ServerKQID(bool local);  // a unit that runs elsewhere has no number until its host gives it one
    ~ServerKQID();
    ServerKQID(const ServerKQID&) = delete;
    ServerKQID& operator=(const ServerKQID&) = delete;

    uint32_t PublishedId() const { return m_published; }  // 0: none
    void SetPublishedId(uint32_t id) { m_published = id; }

private:
    uint32_t m_cookie;
    uint32_t m_published;
};
