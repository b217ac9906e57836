// The number under which clients know a unit.
#pragma once
#include "objects/remote/LocalRef.h"

class ServerKQID final : public LocalRef {
public:
    // A unit that runs in another engine has no number until its host assigns one.
    explicit ServerKQID(bool local) : m_published(local ? GetSelfRef() : 0) {}

    uint32_t PublishedId() const { return m_published; }  // 0: none
    void SetPublishedId(uint32_t serverKQID) { m_published = serverKQID; }

private:
    uint32_t m_published;
};
