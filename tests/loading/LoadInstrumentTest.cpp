#include "loading/LoadInstrument.h"
#include "context/ContextTesting.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/units/KQLinkerCallbacks.h"
#include "loading/LoadSources.h"
#include "linker/graph/LoadState.h"
#include "types/kinds/TestDatum.h"
#include "units/ExecKQ.h"
#include "units/Gexon.h"
#include "units/GexonInterface.h"
#include <filesystem>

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

    static LinkIdentity FileIdentity(const char* unit, JQContext* context)
    {
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, std::filesystem::path(RootFolder()) / "c" / unit,
                                   std::filesystem::copy_options::overwrite_existing);
        const PathRef path(std::string("/c/") + unit, PathRef::kStringUnix);
        return LinkIdentity::LinkIdentityFromPath(&path, context);
    }

    static Gexon* Load(const char* unit, JQContext* context, MgErr* err)
    {
        const LinkIdentity identity = FileIdentity(unit, context);
        LoadState load(identity, LoadStateFlags::kNoDialog);
        LoadInstrumentSource* source = nullptr;
        *err = OpenKQFileSourceAtPath(&source, identity, true);
        EXPECT_EQ(*err, kNoErr);
        return *err ? nullptr : LoadInstrument(err, identity, &source, &load);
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
    Gexon* const unit = Load("addone.kq", context, &err);
    ASSERT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->Kind(), kStandardKQ);
    EXPECT_EQ(FindKQByIdentity(unit->m_identity), unit);
    EXPECT_TRUE(unit->m_execution.codeBlock && unit->m_execution.dataBlock);
    {
        AutoCloseOperation closing(true, false, true, 0, nullptr);
        unit->m_linkObj->RemoveRecurse();
    }
    CloseJQContextObj(&context);
}
