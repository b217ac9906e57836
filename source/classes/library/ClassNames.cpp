// Renames a class's library, and with it the class and its APIs.
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "linker/graph/LoadState.h"

void UDClassLibrary::SetLocalName(const std::string& nameOrDefault)
{
    const std::string before = LocalName();
    JQLibrary::SetLocalName(nameOrDefault);
    // Without a class, or if the name stayed the same, there is nothing to pass on. Otherwise Init
    // runs again with the same id, name and data name, so only the local name differs.
    if (!m_class || LocalName() == before)
        return;
    const TDROMId id = m_class->GetId();
    if (const MgErr err = m_class->Init(id, std::string(m_class->GetName()), LocalName(), std::string(m_class->GetDataName())))
        DBG_REPORT(kDWarn, "The class of " << Identity() << " keeps its old name, error " << err);
}

MgErr UDClassLibrary::UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action)
{
    SetClassFlags(kClassRefreshesAPIs);  // no refresh while only some of the APIs have the new name
    // A copy made of watchers, since a rename may change the list or delete an API while the loop
    // runs.
    const std::vector<LinkObjWatcher> apis(m_apis.All().begin(), m_apis.All().end());
    const MgErr err = CodeOf([&] {
        for (const LinkObjWatcher& api : apis) {
            if (!api.Get())
                continue;
            // An API's name is the library's new name with the API's file name as its last part,
            // so a library name of two parts gives three.
            QualifiedName name = newIdentity.GetName();
            OrThrow(name.InsertPart(api.Get()->Identity().FileName(), name.GetNumParts()));
            // After an error the next refresh corrects the name.
            (void)api.Get()->UpdateName(LinkIdentity::LinkIdentityRenamed(newIdentity, name), action);
        }
    });
    ClearClassFlags(kClassRefreshesAPIs);
    // If a name couldn't be built, the library itself isn't renamed here.
    return err ? err : JQLibrary::UpdateNameSelfHead(newIdentity, action);
}

MgErr UDClassLibrary::UpdateNameSelfTail(const LinkIdentity& newIdentity, ReferAction action)
{
    MgErr err = JQLibrary::UpdateNameSelfTail(newIdentity, action);
    if (m_class && !err)
        err = OMUDClassMgr::MMgr->RenameClass(m_class, Identity());
    const ScopedLoadState load(Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
    // Runs even after an error, with the flag from UpdateNameSelfHead cleared, to correct API
    // names that failed there. An earlier error takes precedence in the result.
    const MgErr refreshErr = m_apis.RefreshClassAPIs(load.Get());
    return err ? err : refreshErr;
}
