#include "loading/LoadInstrument.h"
#include "context/ContextTesting.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkerInterface.h"
#include "files/resources/ResourceManager.h"
#include "linker/units/KQLinkerCallbacks.h"
#include "loading/KQLoad.h"
#include "support/UnitFiles.h"
#include "types/kinds/TestDatum.h"
#include "units/ExecKQ.h"
#include "units/Gexon.h"
#include "units/GexonInterface.h"
#include "units/InstanceNames.h"
#include <fstream>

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

// An owner whose file holds another unit.
static void AddPartTo(const char* owner, const std::string& name)
{
    const std::string root = std::string(RootFolder()) + "/c/";
    std::ifstream file(std::string(UNIT_FILES) + "/addone.kq", std::ios::binary);
    const std::string part((std::istreambuf_iterator<char>(file)), {});
    std::string table("\0\0\0\1", 4);
    table += char(name.size());
    table += name;
    table.resize(4 + 256);
    const PathRef path(std::string("/c/") + owner, PathRef::kStringUnix);
    int32_t refnum = 0, id = 0;
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    for (const std::string& bytes : {table, part}) {
        UHandle handle = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&handle, bytes.data(), bytes.size()), kNoErr);
        ASSERT_EQ(RAdd(handle, refnum, MakeQuadChar("KQNS"), id++, nullptr), kNoErr);
    }
    ASSERT_EQ(RCloseFile(refnum), kNoErr);
}

TEST_F(LoadInstrumentTest, TakesAUnitOutOfTheFileOfItsOwner)
{
    JQContext* context = Open("Cell");
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", std::string(RootFolder()) + "/c/owner.kq");
    AddPartTo("owner.kq", "part");
    const PathRef path("/c/owner.kq", PathRef::kStringUnix);
    const LinkIdentity owner = LinkIdentity::LinkIdentityFromPath(&path, context);
    const auto load = [](const LinkIdentity& identity, Gexon** unit) {
        MgErr err = kNoErr;
        (void)GetInstHandle(identity, unit, LoadStateFlags::kNoDialog, nullptr, &err);
        return err;
    };
    Gexon *part = nullptr, *ownerUnit = nullptr, *none = nullptr;
    ASSERT_EQ(load(ComputeInstanceIdentity(owner, "part"), &part), kNoErr) << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(part->m_identity.GetDelimitedName(), "owner.kq:Instance:part");
    EXPECT_TRUE(part->m_execution.codeBlock);
    RemoveUnit(part);
    ASSERT_EQ(load(owner, &ownerUnit), kNoErr);
    EXPECT_EQ(load(ComputeInstanceIdentity(owner, "part"), &part), kNoErr);
    EXPECT_EQ(load(ComputeInstanceIdentity(owner, "other"), &none), kNotFoundErr);
    RemoveUnit(part);
    RemoveUnit(ownerUnit);
    CloseJQContextObj(&context);
}
