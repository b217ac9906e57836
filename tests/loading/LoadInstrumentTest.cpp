#include "loading/LoadInstrument.h"
#include "context/ContextTesting.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/units/KQLinkerCallbacks.h"
#include "support/UnitFiles.h"
#include "types/kinds/TestDatum.h"
#include "units/ExecKQ.h"
#include "units/Gexon.h"
#include "units/GexonInterface.h"

namespace {

class LoadInstrumentTest : public ContextTest {
protected:
    LoadInstrumentTest()
    {
        InitLinker();
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IExecKQ>::Provide(GetExecKQ());
    }
    ~LoadInstrumentTest() override
    {
        Component<IExecKQ>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
    }

    AlignedTypes m_types;
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLinkerCallbacks> m_callbacks;
};

}  // namespace

TEST_F(LoadInstrumentTest, MakesAUnitOfAFile)
{
    JQContext* context = Open("Cell");
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile("addone.kq", context, &err);
    ASSERT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->Kind(), kStandardKQ);
    EXPECT_EQ(FindKQByIdentity(unit->m_identity), unit);
    EXPECT_TRUE(unit->m_execution.codeBlock && unit->m_execution.dataBlock);
    RemoveUnit(unit);
    CloseJQContextObj(&context);
}
