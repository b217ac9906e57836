#include "remotecall/client/LocalRefs.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/JQObjClasses.h"
#include "remotecall/client/ProxyApp.h"
#include "server/JQTargetRef.h"
#include "server/objects/JQObjRef.h"
#include "server/ProjRef.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"

namespace {

class LocalRefs {
public:
    LocalRefs(ProxyApp& app, ClientConnection& connection, Gexon* owner) : m_app(app), m_connection(connection), m_owner(owner) {}

    MgErr Get(int32_t classId, uint32_t server, uint32_t* local)
    {
        if (JQObjClassInherits(classId, kClassApplication))
            return GetAppRef(server, local);
        if (JQObjClassInherits(classId, kClassUnit))
            return GetKQRef(classId, server, local);
        return IsProjClassId(classId) || IsJQTargetRefClass(classId) ? kNotSupportedErr : GetObjRef(classId, server, local);
    }

private:
    // Returns this engine's number for the peer's application. One that is already known keeps its number.
    MgErr GetAppRef(uint32_t server, uint32_t* local)
    {
        *local = m_connection.jqAppRefs.FindClient(server);
        if (*local)
            return kNoErr;
        *local = m_app.NewMirroredRefnum();
        const MgErr err = *local ? m_connection.jqAppRefs.AddPair(*local, server) : kMemErr;
        if (err)
            (void)m_app.ReleaseAppRef(*local);
        return err;
    }

    MgErr GetKQRef(int32_t classId, uint32_t server, uint32_t* local)
    {
        KQRef* ref = nullptr;
        if (const MgErr err = m_owner ? m_app.MakeKQRefForOwner(m_owner, classId, &ref)
                                      : m_app.MakeProxyKQRef(m_app.SelfRef(), QualifiedName("px"), TDR(), false, &ref))
            return err;
        *local = ref->selfRef;
        const MgErr err = m_connection.kqRefs.AddPair(*local, server);
        if (err)
            (void)KQRefRelease(*local);
        return err;
    }

    MgErr GetObjRef(int32_t classId, uint32_t server, uint32_t* local)
    {
        *local = m_connection.jqObjRefs.FindClient(server);
        if (*local)
            return kNoErr;
        JQObjRef* ref = nullptr;
        if (const MgErr err = m_app.NewProxyJQObjRef(m_owner, classId, m_owner ? kObroOwnedByKQ : kObroPlain, &ref))
            return err;
        *local = ref->SelfRef();
        const MgErr err = m_connection.jqObjRefs.AddPair(*local, server);
        if (err)
            (void)ObroReleaseCore(ref);
        return err;
    }

    ProxyApp& m_app;
    ClientConnection& m_connection;
    Gexon* const m_owner;
};

}  // namespace

RefVisitor ProxifyObjRefs(ProxyApp& app, ClientConnection& connection, OrNull<Gexon*> owner)
{
    return [refs = LocalRefs(app, connection, owner)](const TDR& type, uint32_t* ref) mutable {
        uint32_t local = 0;
        const MgErr err = CodeOf([&] { return refs.Get(TDRJQObjRefnum(type).GetClassID(), *ref, &local); });
        if (err)
            DBG_REPORT(kDPrintf, "ProxifyObjRef: no reference for " << *ref << ", err=" << err);
        *ref = err ? 0 : local;
        return kNoErr;
    };
}
