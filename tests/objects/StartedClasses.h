// Runs the object manager, which types ask for their classes, until the end of the scope.
#pragma once
#include "objects/JQObjClasses.h"
#include "objects/ObjManagers.h"
#include "objects/RefObject.h"
#include "support/SettingsServices.h"
#include "types/core/StartedTypes.h"

class StartedClasses {
public:
    StartedClasses()
    {
        SetObjectManagerForTDCore(GetObjectManagerForTDCore());
        SetJQObjectManagerForTDCore(GetJQObjectManagerForTDCore());
        SetReferenceManagerForTDCore(GetReferenceManagerForTDCore());
        EXPECT_EQ(InitRefObjects(), kNoErr);
        EXPECT_EQ(ObjMgrService()->Init(), kNoErr);
    }
    ~StartedClasses()
    {
        DisposeAllRefObjs();
        EXPECT_EQ(ObjMgrService()->Uninit(), kNoErr);
    }

private:
    const SettingsServices m_settings;
    const StartedTypes m_types;
};
