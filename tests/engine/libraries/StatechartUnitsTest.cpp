// Statecharts are files of their own kind: libraries that hold the units made for them.
#include "engine/support/RunningEngine.h"
#include "engine/support/UnitArchive.h"
#include "linker/graph/LinkTable.h"
#include "support/ClassFiles.h"

namespace {

class StatechartUnits : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        SetMeaningsOfClassFiles();
        m_objects = WatchLinkObjs(kLinkBaseType).size();
    }
    size_t m_objects = 0;
};

TEST_F(StatechartUnits, AreCalledAndGoWithTheirCallers)
{
    PutUnitArchive("Lift.jqsc", {"treads.kq"}, UNIT_FILES, kAddPlain,
                   "<?xml version='1.0' encoding='UTF-8'?><JQStatechart JQVersion='10008000'>" + ClassFile::Item("treads.kq", "JQStatechartKQItem", "", "treads.kq") +
                       "</JQStatechart>");
    Place("climbs.kq");
    for (int32_t round = 0; round < 2; round++) {
        MgErr err = kNoErr;
        Gexon* const program = LoadUnitAt("/c/climbs.kq", GetMyComputerJQContext(), &err);
        ASSERT_TRUE(program && !program->IsBad()) << err << Lines();
        EXPECT_TRUE(LinkObjFindByName(LinkIdentity(QualifiedName("Lift.jqsc"), GetMyComputerJQContext(), nullptr), kStatechartLibraryType));
        for (const int32_t number : {3, 10}) {
            Set(program, 0, number);
            RunToEnd(program);
            EXPECT_EQ(Get(program, 1), 4 * number + 2) << Lines();
        }
        RemoveUnit(program);
        RunForAWhileUntil([this] { return WatchLinkObjs(kLinkBaseType).size() == m_objects; });
        EXPECT_EQ(WatchLinkObjs(kLinkBaseType).size(), m_objects) << Lines();
    }
}

}  // namespace
