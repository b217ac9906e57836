// A context with the linker and its units, where tests load classes from their files.
#pragma once
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/PendingClasses.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/ClassInterfaces.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "context/ContextTesting.h"
#include "data/space/CompareData.h"
#include "libraries/LibraryComponent.h"
#include "libraries/LibraryLoader.h"
#include "libraries/LibraryRefs.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "links/items/ItemKinds.h"
#include "links/StandardKinds.h"
#include "loading/KQLoadingCallbacks.h"
#include "objects/JQObjClasses.h"
#include "objects/ObjManagers.h"
#include "objects/RefObject.h"
#include "support/ClassFiles.h"
#include "support/TempRoot.h"
#include "types/kinds/TestDatum.h"
#include "units/interfaces/ExecKQ.h"
#include "units/interfaces/GexonInterface.h"

class ClassTest : public ContextTest {
protected:
    ClassTest()
    {
        SetMeaningsOfClassFiles();
        InitLinker();
        RegisterLinkRefKinds(StandardLinkRefKinds());
        RegisterItemLinkRefKinds();
        RegisterLinkRefKinds(LibraryLinkRefKinds());
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IExecKQ>::Provide(GetExecKQ());
        Component<IJQLibrary>::Provide(GetJQLibraryInterface());
        RegisterLinkRefKinds(ClassLinkRefKinds());
        InitDispatchTableMutex();
        SetObjectManagerForTDCore(GetObjectManagerForTDCore());
        SetJQObjectManagerForTDCore(GetJQObjectManagerForTDCore());
        SetReferenceManagerForTDCore(GetReferenceManagerForTDCore());
        EXPECT_EQ(InitRefObjects(), kNoErr);
        SetCompareDataTDRProc(CompareDataTDR);
        EXPECT_EQ(ObjMgrService()->Init(), kNoErr);
        EXPECT_EQ(InitUDClassObjMgr(), kNoErr);
        ProvideClasses(true);
        m_context = Open("Cell");
    }
    ~ClassTest() override
    {
        CloseJQContextObj(&m_context);
        ProvideClasses(false);
        EXPECT_EQ(ObjMgrService()->Uninit(), kNoErr);
        UninitDispatchTableMutex();
        Component<IJQLibrary>::Provide(nullptr);
        Component<IExecKQ>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
        UnregisterLinkRefKinds();
    }

    LinkIdentity Ident(const std::string& name, const std::string& path = "") const
    {
        QualifiedName qualified;
        EXPECT_EQ(qualified.FromString(name), kNoErr);
        const PathRef itsPath = path.empty() ? PathRef() : PathRef(path, PathRef::kStringUnix);
        return LinkIdentity::LinkIdentityOrEmptyPath(qualified, m_context, path.empty() ? nullptr : &itsPath);
    }

    UDClassLibrary* LoadClass(const std::string& name)
    {
        const LinkIdentity identity = Ident(name, "/c/" + name);
        LoadState load(identity, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch);
        LinkObj* const library = LoadLibraryForRef(&m_err, identity, &load);
        return library && library->InheritsFrom(UDClassLibrary::kType) ? static_cast<UDClassLibrary*>(library) : nullptr;
    }

    TempRoot m_root;
    AlignedTypes m_types;
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLoadingCallbacks> m_callbacks;
    JQContext* m_context = nullptr;
    MgErr m_err = 9;
};
