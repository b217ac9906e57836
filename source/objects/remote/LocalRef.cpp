#include "objects/remote/LocalRef.h"
#include "core/ByteOrder.h"
#include "core/lists/CookieJar.h"

// Made by the first object, and never disposed of: objects end until the process does.
static MCJar ServerObjs()
{
    static const MCJar jar = MCNewJar();
    return jar;
}

LocalRef::LocalRef()
{
    const LocalRef* self = this;
    m_ref = ServerObjs() ? MCNewCookie(ServerObjs(), &self) : 0;
}

LocalRef::~LocalRef()
{
    if (m_ref)
        MCDisposeCookie(ServerObjs(), m_ref, nullptr);
}

void LocalRef::Serialize(uint8_t* buffer, uint32_t* size) const
{
    if (buffer)
        WriteBE32(buffer, m_ref);
    *size = 4;
}
