#include "objects/remote/LocalRef.h"
#include "text/streams/BinDataWriter.h"
#include <mutex>

constinit CookieJar<LocalRef*> LocalRef::m_ServerObjs;

static CookieJar<LocalRef*>& Jar()
{
    static std::once_flag made;
    std::call_once(made, [] { (void)LocalRef::m_ServerObjs.Create(); });  // without memory, no numbers are given out
    return LocalRef::m_ServerObjs;
}

LocalRef::LocalRef() : m_ref(Jar().NewCookie(this)) {}

LocalRef::~LocalRef()
{
    if (m_ref)
        m_ServerObjs.DisposeCookie(m_ref);
}

void LocalRef::Serialize(BinDataWriter& writer) const { writer.WriteU32(m_ref); }
