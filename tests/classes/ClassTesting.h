// A context with the linker and its units, where tests load classes from their files.
#pragma once
#include "context/ContextTesting.h"
#include "libraries/LibraryComponent.h"
#include "libraries/LibraryLoader.h"
#include "libraries/LibraryRefs.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "linker/items/ItemKinds.h"
#include "linker/saved/StandardKinds.h"
#include "linker/units/KQLinkerCallbacks.h"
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
        m_context = Open("Cell");
    }
    ~ClassTest() override
    {
        CloseJQContextObj(&m_context);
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

    TempRoot m_root;
    AlignedTypes m_types;
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLinkerCallbacks> m_callbacks;
    JQContext* m_context = nullptr;
    MgErr m_err = 9;
};
