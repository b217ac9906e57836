/*
 * Flattens a unit to bytes and loads them again: under the path of the unit in memory, which
 * yields that very unit, under another path, which yields a second one, and after damage, which
 * yields none.
 */
#include "panels/units/UnitReload.h"
#include "host/HostUnits.h"

namespace {

struct References : IAppServerExec {
    MgErr KQRefGetByPtr(Gexon* unit, uint32_t* ref, uint32_t, void*, void*) override { return m_unit = unit, *ref = 7, kNoErr; }
    Gexon* m_unit = nullptr;
};

class UnitReload : public HostUnitTest {};

}  // namespace

TEST_F(UnitReload, BringsAUnitBackFromItsBytes)
{
    LStrHandle bytes = nullptr;
    EXPECT_EQ(FlattenKQForReload(m_unit, 0, &bytes), kArgErr);
    ASSERT_EQ(FlattenKQForReload(m_unit, kThisPlatform, &bytes), kNoErr);
    ASSERT_GT((*bytes)->cnt, 100);

    const PathRef here("/c/panel.kq", PathRef::kStringUnix), other("/c/other.kq", PathRef::kStringUnix);
    uint32_t ref = 1;
    Gexon* unit = nullptr;
    // A reference is wanted here, but no IAppServerExec is provided yet that could supply one.
    EXPECT_EQ(LoadKQFromFlatData(m_context, bytes, nullptr, &other, &ref, &unit), kNotSupportedErr);
    Provided<IAppServerExec, References> server;
    EXPECT_EQ(LoadKQFromFlatData(m_context, bytes, nullptr, &here, &ref, &unit), kNoErr);
    EXPECT_EQ(unit, m_unit);
    EXPECT_EQ(ref, 7u);
    EXPECT_EQ(LoadKQFromFlatData(m_context, bytes, nullptr, &other, nullptr, &unit), kNoErr);
    ASSERT_TRUE(unit && unit != m_unit);
    // The name comes from the path given to the load, not from the unit that was flattened.
    EXPECT_EQ(unit->m_identity.SimpleName(), "other.kq");
    EXPECT_EQ(unit->m_dstm->GetSize(), m_unit->m_dstm->GetSize());

    (*bytes)->cnt = 40;  // damages the data
    const PathRef third("/c/third.kq", PathRef::kStringUnix);
    EXPECT_NE(LoadKQFromFlatData(m_context, bytes, nullptr, &third, nullptr, &unit), kNoErr);
    // Before this call unit still pointed to the second unit, so a failed load must reset it.
    EXPECT_EQ(unit, nullptr);
    EXPECT_EQ(LoadKQFromFlatData(m_context, nullptr, nullptr, &third, nullptr, nullptr), kArgErr);
    DSDisposeHandle(reinterpret_cast<UHandle>(bytes));
}
