// Data of classes that are kept while the classes themselves are replaced.
#include "classes/data/ClassMutation.h"
#include "classes/library/ReplaceClassData.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "engine/support/RunningEngine.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LoadState.h"
#include "support/ClassFiles.h"
#include "support/FailingMemory.h"

class KeptClassData : public RunningEngine {};

TEST_F(KeptClassData, ThatAreDroppedAreNamedToTheUser)
{
    InstallTexts();
    SetMeaningsOfClassFiles();
    ClassFile("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed"))).Write();
    const PathRef path("/c/Pump.jqclass", PathRef::kStringUnix);
    const LinkIdentity identity(QualifiedName("Pump.jqclass"), GetMyComputerJQContext(), &path);
    MgErr err = kNoErr;
    LinkObj* library = nullptr;
    {
        LoadState load(identity, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch);
        library = LoadLibraryForRef(&err, identity, &load);
    }
    ASSERT_TRUE(library) << err << Lines();
    OMUDClass* const pump = static_cast<UDClassLibrary*>(library)->GetClass();
    ASSERT_EQ(EnsureCurrentMutationHistory(pump), kNoErr);
    m_lines.Take();
    {
        const FailingAllocation failing(0);
        ApplyClassMutationHistory(pump, pump);
    }
    EXPECT_FALSE(pump->HistoryCache().Get());
    EXPECT_NE(Lines().find("The data of the class Pump.jqclass that are kept"), std::string::npos) << Lines();
    (void)library->MarkAndPurge(0, 1);
}
